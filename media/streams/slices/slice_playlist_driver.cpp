// SlicePlaylistDriver: opening and seeking.

#include "media/streams/slices/slice_playlist_driver.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "common/osal/log_text.h"
#include "common/osal/saturated.h"
#include "media/rezav/utils/component_utils.h"
#include "media/streams/datasource/ds_wrapper.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/input/dictionary.h"
#include "media/streams/input/extend_values.h"
#include "media/streams/input/film_length.h"
#include "media/streams/input/key_frame_search.h"
#include "media/streams/slices/parameter_sets.h"
#include "media/streams/slices/slice_input.h"

namespace streams {
namespace {
constexpr size_t kLongestText = 16 << 20;
constexpr int kRtmpeRetries = 3;
constexpr int kOpenAttempts = 3;
// Covers the whole row of detours: attempts 0 to 9 shift by 0 to -9 s, attempts 10 to 20 by 1 to
// 11 s.
constexpr int kSeekAttempts = 21;
constexpr int32_t kSeekFailedCode = 402;
constexpr AVRational kMicros{1, AV_TIME_BASE};

int Probe(std::string_view head) {
  return head.starts_with("#PLSEXTM3U") && head.find("#EXTINF") != head.npos ? AVPROBE_SCORE_MAX
                                                                             : 0;
}

// In seconds: first ever earlier, then ever later.
int64_t SeekDetour(int attempt) { return attempt < 10 ? -attempt : attempt - 9; }

// With several video streams the last one decides; NONE stands for a slice without video.
AVCodecID VideoCodecOf(const AVFormatContext& input) {
  AVCodecID codec = AV_CODEC_ID_NONE;
  for (const AVStream* stream : StreamsOf(input)) {
    if (stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO) codec = stream->codecpar->codec_id;
  }
  return codec;
}

const AVInputFormat kFormat = NamedFormat("#PLSEXTM3U", "Streaming format of Mirvo playlist");
}  // namespace

const InputDriverRow kSlicePlaylistDriver{
    &kFormat, Probe, [](AVFormatContext& context) -> std::unique_ptr<InputDriver> {
      return std::make_unique<SlicePlaylistDriver>(context);
    }};

SlicePlaylistDriver::SlicePlaylistDriver(AVFormatContext& parent)
    : mParent(parent), mExtra(*ZudFormatContextGetExtra(&parent)) {}

int SlicePlaylistDriver::Open(const AVDictionary* options) {
  if (mExtra.isSlice) return AVERROR_INVALIDDATA;  // it may be this very list
  const Dictionary given(options);
  // Without the option the preset negative value stays, and so the text may still set it.
  mList.startTimeMs = Saturated(given.integerOr("start time", mList.startTimeMs));
  mFirstSeek = given.integerOr("first seek", 1) != 0;

  av_log(&mParent, AV_LOG_DEBUG, "mvpl_read_header size %ld", avio_size(mParent.pb));
  std::string text;
  if (const int error = mExtra.bytes->ReadAll(&text, kLongestText)) return error;
  // Only an RTMPE list is tried again, in up to four attempts altogether. OpenFirstSlice bears the
  // repetition: the parser clears the slices first, and the streams are copied only while the
  // parent has none.
  for (int retry = 1; const int error = OpenFirstSlice(text); ++retry) {
    av_log(&mParent, AV_LOG_ERROR, "open_streams failed ret %d", error);
    if (!IsRtmpe() || retry > kRtmpeRetries) return mExtra.lastOpenResult = error;
    av_log(&mParent, AV_LOG_INFO, "s->flags is AVFMT_FLAG_MIRVO_RTMPE\n");
    av_log(&mParent, AV_LOG_INFO, "the open %d-st open retry.\n", retry);
  }
  // Read after the opening, as a lone slice may have corrected the total by then.
  mParent.duration = mList.totalDuration;
  // Needs the parent's streams, which OpenFirstSlice has made.
  ChooseInsertion();
  return 0;
}

int SlicePlaylistDriver::OpenFirstSlice(const std::string& text) {
  if (const int error = mList.parse_url_list(text)) return error;
  if (mList.startTimeMs > 0) {
    const SliceList::Place start = mList.PlaceOf(mList.startTimeMs * 1000);
    mCurrent = start.index;
    av_log(&mParent, AV_LOG_DEBUG, "mvpl_read_header c->cur_seq_no %zu, offset %ld", mCurrent,
           start.offset);
  }
  // Set before the opening, since after a failure there Open decides by IsRtmpe whether to try
  // again.
  if (mList.HoldsRtmpe()) mParent.flags |= AVFMT_FLAG_MIRVO_RTMPE;
  if (const int error = OpenCurrent()) return error;
  return mParent.nb_streams == 0 ? CopyStreams() : 0;
}

// On success mInput is the slice at mCurrent, on failure it is empty; SwitchSlice relies on that
// to tell whether to advance.
int SlicePlaylistDriver::OpenCurrent() {
  mInput.reset();
  mExtra.currentSliceIndex = static_cast<int32_t>(mCurrent);
  extend_set_cur_slice_index(mExtra.currentSliceIndex);
  av_log(&mParent, AV_LOG_DEBUG, "get_cur_idx = %d", extend_get_cur_slice_index());
  extend_set_upload_cdn_ip(0);

  FormatContextPtr input;
  if (const int error = OpenSliceInput(mParent, Current().url, mCurrent, &input)) return error;
  const AVCodecID codec = VideoCodecOf(*input);
  Current().videoCodec = codec;
  const auto before =
      static_cast<AVCodecID>(mCurrent > 0 ? mList.slices[mCurrent - 1].videoCodec : 0);
  // The comparison is with the slice before only, and is skipped while that one's codec is unknown
  // (0), as after a seek past it. A slice without video behind one with video counts as changed.
  if (before != AV_CODEC_ID_NONE && before != codec) {
    av_log(&mParent, AV_LOG_ERROR,
           "mirvo_playlist2 openstream detect different codec, codec id:%s, pre codec id:%s\n",
           avcodec_get_name(codec), avcodec_get_name(before));
    return kCodecChanged;
  }
  // Passes the slice's own first stamp and length to the list, which moves the later slices before
  // any packet of this one is placed in the film.
  mList.Learn(mCurrent, FirstStamp(*input), input->duration);
  DumpFFMpegFileInfo(input.get());
  mInput = std::move(input);
  if (OnlyFile()) mListedSize = avio_size(mInput->pb);
  mStreams.Enter();
  mInsertionPending = true;
  return 0;
}

// The tracks have the same numbers wherever the film begins, as the viewer's choice is kept by
// them.
int SlicePlaylistDriver::LearnStreams() {
  constexpr size_t kLookedAt = 2;
  const size_t count =
      SliceStreams::MayLackSome(*mInput) ? std::min(kLookedAt, mList.slices.size()) : 0;
  for (size_t index = 0; index < count; ++index) {
    FormatContextPtr other;
    // A failure here is passed over: the slice is only looked at for its tracks, and other stays
    // empty.
    if (index != mCurrent) OpenSliceInput(mParent, mList.slices[index].url, index, &other);
    if (IsInterrupted(mParent.interrupt_callback)) return AVERROR_EXIT;
    const AVFormatContext* const slice = index == mCurrent ? mInput.get() : other.get();
    if (other) mList.Learn(index, FirstStamp(*other), other->duration);
    if (const int error = slice ? mStreams.Learn(*slice) : 0) return error;
  }
  // Failed looks at other slices must not stand as the film's own error.
  mExtra.network_io_error = 0;
  return mStreams.Learn(*mInput);
}

int SlicePlaylistDriver::CopyStreams() {
  if (const int error = LearnStreams()) {
    av_log(&mParent, AV_LOG_ERROR, "HlxFFmpegData(s)->network_io_error 4");
    return error;
  }
  for (AVStream* const stream : StreamsOf(mParent)) {
    AVCodecParameters& codec = *stream->codecpar;
    if (codec.codec_type == AVMEDIA_TYPE_VIDEO && codec.format == AV_PIX_FMT_NONE) {
      av_log(&mParent, AV_LOG_INFO,
             "mirvo_playlist set default video pix_fmt to AV_PIX_FMT_YUV420P");
      codec.format = AV_PIX_FMT_YUV420P;
    }
    av_log(&mParent, AV_LOG_DEBUG, "mirvo_playlist2::copy_ctx v->ctx->streams[i]->start_time: %ld",
           stream->start_time);
    // A film that begins in a later slice has its streams start at 0; at the first slice, a stream
    // that it lacks has no known start. This must be settled before TakeStartTimeFromStreams.
    if (mCurrent > 0) {
      stream->start_time = 0;
    } else if (!mStreams.InSlice(*mInput, *stream)) {
      stream->start_time = AV_NOPTS_VALUE;
    }
  }
  TakeStartTimeFromStreams(mParent);
  mParent.flags |= AVFMT_FLAG_STREAM_INFO_COPIED;
  av_log(&mParent, AV_LOG_DEBUG, "Set stream info copyed flag.");
  return 0;
}

void SlicePlaylistDriver::ChooseInsertion() {
  if (!(mParent.flags & AVFMT_FLAG_INSERT_EXTRADATA)) return;
  for (const AVStream* stream : StreamsOf(mParent)) {
    // The first stream with a length in front of its NAL units decides for the film; 0 keeps
    // InsertParameterSets off.
    if (mNalLength == 0) mNalLength = NalLengthOf(*stream->codecpar);
  }
  av_log(&mParent, AV_LOG_DEBUG, "init_insert_extradata_to_frame, nal_length:%d, flag:%d",
         mNalLength, mNalLength > 0);
}

int SlicePlaylistDriver::Seek(int stream, int64_t timestamp, int flags) {
  mSeekFlags = flags;
  mInsertionPending = true;
  if (flags & AVSEEK_FLAG_BYTE) return AVERROR(ENOSYS);
  // After a seek back, the old stamps would make IsRepeated drop packets that are wanted again.
  mReadUpTo.clear();
  mRepeats = false;
  // A file that has grown is listed again first, so that the seek can reach its new pieces.
  if (ListsPieces() && avio_size(mInput->pb) > mListedSize) ListPiecesAnew();
  if (OnlyFile()) mList.Learn(0, Current().firstStamp, mParent.duration);
  const AVStream& sought = *mParent.streams[stream];
  // Rounding follows the direction, so that the conversion doesn't push a backward target later or
  // a forward one earlier.
  const int64_t target =
      av_rescale_q_rnd(timestamp, sought.time_base, kMicros,
                       flags & AVSEEK_FLAG_BACKWARD ? AV_ROUND_DOWN : AV_ROUND_UP);

  int result = -1;
  for (int attempt = 0; attempt < kSeekAttempts && result < 0; ++attempt) {
    // The list counts from 0, the parent from its first stamp: a target of 60 s with a first stamp
    // of 1 s is looked up on attempt 3 at 60 - 3 - 1 = 56 s.
    const auto [index, offset] = mList.PlaceOf(
        av_sat_add64(target, SeekDetour(attempt) * AV_TIME_BASE - FirstStamp(mParent)));
    if (std::exchange(mFirstSeek, false)) {
      av_log(&mParent, AV_LOG_DEBUG, "first seek, check the target seqno and cur_seq_no");
      if (index != mCurrent) av_log(&mParent, AV_LOG_INFO, "Warning!!!! start_time parse error!!!");
    }
    av_log(&mParent, AV_LOG_DEBUG,
           "prev_item_index = %zu cur_playitem_index = %zu offset = %f total_slices = %zu\n",
           mCurrent, index, static_cast<double>(offset), mList.slices.size());
    // Makes MarkSound flag the begin again, even in the same slice.
    mMarks.lastBegun = -1;
    // A slice that can't be opened ends the search; only a failed seek within it goes on to the
    // next detour.
    if (const int error = EnterForSeek(index)) return error;
    result = SeekInSlice(sought, av_sat_add64(offset, FirstStamp(*mInput)), flags);
  }
  av_log(&mParent, AV_LOG_DEBUG, "RETURN CODE IS %d\n", result);
  return result;
}

const AVFormatContext* SlicePlaylistDriver::OnlyFile() const {
  return mInput && mList.slices.size() == 1 ? FileOnDisk(*mInput) : nullptr;
}

// FFmpeg lists the pieces of an MP4 when it opens it, and never meets those that come later. They
// hold more packets than the file's head tells of.
bool SlicePlaylistDriver::ListsPieces() const {
  return OnlyFile() && std::string_view(mInput->iformat->name).starts_with("mov") &&
         std::ranges::any_of(StreamsOf(*mInput), [](const AVStream* stream) {
           return avformat_index_get_entries_count(stream) > stream->nb_frames;
         });
}

// False while it ends in half a piece that can't be opened, or after an interrupt.
bool SlicePlaylistDriver::ListPiecesAnew() {
  // Taken before the opening, so that bytes arriving meanwhile still count as new.
  const int64_t size = avio_size(mInput->pb);
  FormatContextPtr input;
  const int error = OpenSliceInput(mParent, Current().url, mCurrent, &input);
  mExtra.network_io_error = 0;
  if (IsInterrupted(mParent.interrupt_callback)) return false;
  // After an interrupt the old size stays and the same bytes are tried again; after a failed
  // opening the new size makes AwaitPieces wait for still more.
  mListedSize = size;
  if (error) return false;
  std::swap(mInput, input);
  // The very first input is kept, as AwaitPieces goes on reading through it; later ones are freed
  // on return.
  if (!mFirstOpened) mFirstOpened = std::move(input);
  mStreams.Enter();
  return true;
}

int SlicePlaylistDriver::EnterForSeek(size_t index) {
  const auto interrupted = [this] { return IsInterrupted(mParent.interrupt_callback); };
  if (index == mCurrent && mInput) return interrupted() ? AVERROR_EXIT : 0;
  mInput.reset();
  mCurrent = index;
  av_log(&mParent, AV_LOG_DEBUG, "preload target datasource: %s", LogText(Current().url).c_str());
  // A list from elsewhere may not reach other players' sources.
  if (mExtra.hlsBufferTime != 0 && mExtra.bytes->origin() == Origin::kOwnList)
    ds_preloadSource(Current().url);

  int result = 0;
  // Unlike SwitchSlice, this tries again after damage too; an interrupt ends the attempts early.
  for (int attempt = 0; attempt < kOpenAttempts && result != AVERROR_EXIT; ++attempt) {
    result = mExtra.network_io_error = interrupted() ? AVERROR_EXIT : OpenCurrent();
    if (result == 0) return 0;
    av_log(&mParent, AV_LOG_WARNING, "in seek open stream failed ret = %d", result);
  }
  if (result == AVERROR_EXIT) av_log(&mParent, AV_LOG_INFO, "buffer_read_seek interrupted");
  extend_set_http_error_code(kSeekFailedCode);
  return result;
}

// The offset is in microseconds on the slice's own stamps, not on the film's.
int SlicePlaylistDriver::SeekInSlice(const AVStream& stream, int64_t offset, int flags) {
  const int64_t end = av_sat_add64(FirstStamp(*mInput), Current().duration);
  if (offset > end) {
    av_log(&mParent, AV_LOG_DEBUG, "adjust old offset %ld new %ld", offset, end);
    offset = end;
  }
  ZudFormatContextGetExtra(mInput.get())->bytes->ClearError();
  const AVStream* const inner = mStreams.InSlice(*mInput, stream);
  if (inner && inner->codecpar->codec_type == AVMEDIA_TYPE_VIDEO && flags == AVSEEK_FLAG_BACKWARD)
    offset = DecodableSeekTime(mInput.get(), inner->index, offset);
  // When the slice lacks the stream, the seek goes by -1 and stays in microseconds; otherwise 2.5
  // s at 1/90000 is 225000 ticks.
  const int64_t ticks = av_rescale_q(offset, kMicros, inner ? inner->time_base : kMicros);
  av_log(&mParent, AV_LOG_DEBUG, "call av_seek_frame");
  const int result = ZudSeekFrame(mInput.get(), inner ? inner->index : -1, ticks, flags);
  mExtra.network_io_error = result;
  if (result < 0) {
    av_log(&mParent, AV_LOG_INFO, "in seek HlxFFmpegData(s)->network_io_error 1(%d)", result);
  } else if (IsRtmpe()) {
    // FollowRtmpe compares later packets with this place, and seeked keeps it from dropping those
    // before it.
    Current().rtmpeDts = ticks;
    Current().seeked = true;
    av_log(&mParent, AV_LOG_DEBUG, "buffer_read_seek var->rtmpe_dts = %ld", ticks);
  }
  return result;
}

}  // namespace streams
