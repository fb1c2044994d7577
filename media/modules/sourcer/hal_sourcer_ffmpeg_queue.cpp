/*
 * Fills the packet queue from an FFmpeg format context. The reading thread reads packets, turns
 * them into samples with times in microseconds and sorts read failures into retries and ends. A
 * seek outside the queue interrupts the source, flushes the samples and posts a command, and
 * SeekContext then moves the source before the next read. A file on disk that is still being
 * written is measured again from time to time, and its length only ever rises. Track spans,
 * learned from the streams and corrected by packets and indexes, decide whether a seek follows the
 * sound or the pictures.
 */
#include "media/modules/sourcer/hal_sourcer_ffmpeg_queue.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <span>

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/rezav/base/seek_window.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/media_packet.h"
#include "media/rezav/module/sourcer.h"
#include "media/streams/catalog/stream_catalog.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/input/film_length.h"
#include "media/streams/input/key_frame_search.h"
#include "media/streams/input/media_input.h"

namespace {
constexpr std::chrono::milliseconds kRetryPause{1};
constexpr AVRational kMicroseconds{1, AV_TIME_BASE};
// Upper bound for the duration that a packet may claim, one hour, so that a damaged value can't
// distort the queue's totals.
constexpr int64_t kLongestPacketMs = 3600000;
constexpr int64_t kGrowthIntervalMs = 2000;
constexpr int32_t kReadFailedInfo = 40001;
constexpr int32_t kSeekFailedInfo = 12010;
constexpr int32_t kInvalidDataCode = 13000;
constexpr int32_t kBadFormatCode = 14002;

bool IsRetry(int32_t result) { return result == AVERROR(EAGAIN) || result == AVERROR_EXIT; }

// Here 0 means that the error has no code of its own; OnReadFailure then looks for a better one.
int32_t PlayerCode(int32_t error) { return mv_error_to_player_code(error, kReadFailedInfo); }

int32_t NetworkError(const AVFormatContext* source) {
  const HlxFFmpegData* const extra = ZudFormatContextGetExtra(source);
  return extra ? extra->network_io_error : 0;
}

int32_t SliceIndex(const AVFormatContext* source) {
  const HlxFFmpegData* const extra = ZudFormatContextGetExtra(source);
  return extra ? extra->currentSliceIndex : -1;
}

// Each way in turn, until one succeeds or is interrupted.
int SeekAnyhow(AVFormatContext* source, int64_t target, const char* tag) {
  // An interruption counts as settled, because trying the next way would only delay whoever asked
  // for it.
  const auto settled = [](int result) { return result >= 0 || result == AVERROR_EXIT; };
  int result = ZudSeekFrame(source, -1, target, AVSEEK_FLAG_BACKWARD);
  if (settled(result)) return result;
  ZudLogPrint(LOG_WARNING, tag, "Source DoSeek, normal seek failed, ret:%d. seek to any frame",
              result);
  result = ZudSeekFrame(source, -1, target, AVSEEK_FLAG_ANY);
  if (settled(result)) return result;

  // Seeking by bytes needs both a known duration and a known size; without either this stays -1
  // and the step is skipped.
  const int64_t size = source->duration >= 1 && source->pb ? avio_size(source->pb) : -1;
  if (size > 0) {
    // Assumes an even spread of data: a target of 25 s in a film of 100 s and 1,000,000 bytes
    // gives offset 250,000. av_rescale keeps the product from overflowing 64 bits.
    const int64_t offset = av_rescale(size, target, source->duration);
    ZudLogPrint(LOG_WARNING, tag, "Source DoSeek, seek to any failed, ret:%d. seek by bytes(%ld)",
                result, offset);
    result = ZudSeekFrame(source, -1, offset, AVSEEK_FLAG_BYTE);
    if (settled(result)) return result;
  }
  ZudLogPrint(LOG_WARNING, tag, "seek by bytes fail, ret =%d, seek backward any frame.", result);
  return ZudSeekFrame(source, -1, target, AVSEEK_FLAG_BACKWARD | AVSEEK_FLAG_ANY);
}

// AVI has no times for pictures. FFmpeg gives them that of the packet at which the decoder lets
// them go, which is later than their own by what it holds back.
void TakeOffDecoderDelay(const AVFormatContext& source, AVPacket& packet) {
  const AVStream& stream = *source.streams[packet.stream_index];
  // A missing frame rate would become a zero denominator once inverted. Streams without one, such
  // as sound, keep their times.
  if (std::string_view(source.iformat->name) != "avi" || stream.r_frame_rate.num <= 0) return;
  // The delay is counted in frames: 2 frames at 25 per second are 80 ms, or 2 units in a time base
  // of 1/25.
  const int64_t delay =
      av_rescale_q(stream.codecpar->video_delay, av_inv_q(stream.r_frame_rate), stream.time_base);
  // The marker for a missing time must survive unchanged, since subtracting from it would make it
  // look like a real time.
  if (packet.pts != AV_NOPTS_VALUE) packet.pts -= delay;
  if (packet.dts != AV_NOPTS_VALUE) packet.dts -= delay;
}

bool IsHls(const AVFormatContext& source) {
  return std::string_view(source.iformat->name).starts_with("hls");
}

// A film without a length, such as a browser's recording, still has a size.
bool IsLiveStream(const AVFormatContext& source) {
  // FFmpeg's marker for an unknown duration is negative, so it passes this test just as 0 does.
  // What remains is live if it is HLS, has no byte stream, or has one whose size isn't known.
  if (source.duration > 0) return false;
  return IsHls(source) || !source.pb || avio_size(source.pb) <= 0;
}

bool ShareAProgram(const AVFormatContext& source, unsigned one, unsigned other) {
  // One program that lists both streams is enough; a source without programs gives false.
  return std::ranges::any_of(std::span(source.programs, source.nb_programs), [=](auto* program) {
    const std::span streams(program->stream_index, program->nb_stream_indexes);
    return std::ranges::count(streams, one) > 0 && std::ranges::count(streams, other) > 0;
  });
}
}  // namespace

const CHalSourcerQueue::Kind CHalSourcerFFMpegQueue::kKind{
    .threadName = "HalFFmpegQue",
    .className = "CHalSourcerFFMpegQueue",
    .tag = "hal_sourcer_ffmpeg_queue",
    .impairmentText = "GetABRImpairmentConfigValue(MP4)",
    .emptyText = "Module Source ReadFrame but queue is empty.",
    .endText = "ReadFrame pkt is null",
    .adaptive = false,
    .countUnderflowsBit = 2,
    .stealRules = [](int32_t mode) -> StealTime::Rules {
      // The mode is a level here, not a set of bits: 5 turns on live and debugSwitch, and 8 adds
      // sixtySeconds.
      return {.live = mode >= 4, .sixtySeconds = mode >= 8, .debugSwitch = mode >= 4};
    }};

Owned<CHalSourcerFFMpegQueue> CHalSourcerFFMpegQueue::Create(CModuleSourcer* owner,
                                                             ZudGeneralConfig* config,
                                                             const AMessage& options) {
  return CreateObject<CHalSourcerFFMpegQueue>(owner, config, options);
}

CHalSourcerFFMpegQueue::CHalSourcerFFMpegQueue(CModuleSourcer* owner, ZudGeneralConfig* config,
                                               const AMessage& options)
    : CHalSourcerQueue(kKind, owner, config, options) {}

int32_t CHalSourcerFFMpegQueue::SetSource(AVFormatContext* source) {
  mpSource = source;
  mSliceIndex = SliceIndex(source);
  int64_t bits = 0;
  for (unsigned index = 0; index < source->nb_streams; ++index) {
    const int64_t declared = source->streams[index]->codecpar->bit_rate;
    ZudLogPrint(LOG_INFO, mTag, "Bitrate from stream%d: (%ld)", index, declared);
    // Streams that declare no rate, or a negative one, count as 0. Declared rates of 4,000,000 and
    // 128,000 bits add up to 516,000 bytes per second.
    bits += std::max(Saturated(declared), 0);
    // The position in mSpans is the stream's index. Streams that join later have no entry, which
    // is why other methods compare with the size first.
    mSpans.push_back(SpanOf(*source->streams[index]));
  }
  SetBitrate(bits / 8);
  if (IsLiveStream(*source)) Locked([&] { mLiveRefill.emplace(IsHls(*source)); });
  mLength = std::max<int64_t>(source->duration, 0);
  if (const AVFormatContext* const file = streams::FileOnDisk(*source)) {
    mSize = avio_size(file->pb);
    // Zero makes the next GetLength due at once, so growth since the file was opened is noticed
    // without waiting an interval.
    mNextGrowthLook = 0;
  }
  return ME_OK;
}

// Gives a track's extent in microseconds. A beginning of INT64_MAX means that no packet has been
// met, and QueuePacket replaces it when the first one arrives. Without a start time the defaults
// stand, and without a duration only the end does.
CHalSourcerQueue::TrackSpan CHalSourcerFFMpegQueue::SpanOf(const AVStream& stream) {
  TrackSpan span;
  // Announced, but not met by the probe.
  if (stream.codecpar->codec_type == AVMEDIA_TYPE_AUDIO && stream.codecpar->sample_rate == 0)
    return {.begin = INT64_MAX};
  if (stream.start_time == AV_NOPTS_VALUE) return span;
  span.begin = av_rescale_q(stream.start_time, stream.time_base, kMicroseconds);
  if (stream.duration > 0)
    span.end = span.begin + av_rescale_q(stream.duration, stream.time_base, kMicroseconds);
  return span;
}

CHalSourcerQueue::TrackSpan CHalSourcerFFMpegQueue::SpanOfTrack(MediaType type) const {
  // Only the first enabled track of the type counts. With none, or with one that has no span
  // recorded, the answer is a default span.
  const std::vector<int32_t> enabled = mpOwner->GetEnabledIdentities(type);
  return enabled.empty() || enabled.front() >= std::ssize(mSpans) ? TrackSpan{}
                                                                  : mSpans[enabled.front()];
}

int CHalSourcerFFMpegQueue::ReadPacket(AVPacket* packet) {
  const HlxFFmpegData* const extra = ZudFormatContextGetExtra(mpSource);
  // A named local, so that it lives until ZudReadFrame has returned; as a temporary it would be
  // gone before the read.
  const streams::ByteStream::GrowthFollower follower(extra ? extra->bytes.get() : nullptr);
  return ZudReadFrame(mpSource, packet);
}

int32_t CHalSourcerFFMpegQueue::ReadSample() {
  ZudLogPrint(LOG_VERBOSE, mTag, "av_read_frame");
  // A seek raises the interrupt before its command has run. Until SeekContext clears it, nothing
  // more is read from the old place, and no end is queued either.
  if (mpEnv->GetSourceInterrupt()) return ME_FAILED;
  // Comes before the read, because the demuxer heeds the discard flags while reading. Repeating it
  // each time lets a change of tracks take effect with the next packet.
  DiscardOtherVariants();
  sp<AVPacket> packet = NewPacket();
  int result = packet ? ReadPacket(packet.get()) : AVERROR(ENOMEM);
  ZudLogPrint(LOG_VERBOSE, mTag, "av_read_frame ret(%d)", result);
  mSliceIndex = SliceIndex(mpSource);
  // The sample may stay queued long after the next read, so its data must have a counted buffer of
  // its own. Should that fail, it is handled like a failed read.
  if (result >= 0) result = av_packet_make_refcounted(packet.get());
  if (result < 0) return OnReadFailure(result);
  TakeOffDecoderDelay(*mpSource, *packet);
  QueuePacket(std::move(packet));
  return ME_OK;
}

// Each variant of a master playlist is a download of its own. The other sound tracks of the one
// that plays stay, for a switch.
void CHalSourcerFFMpegQueue::DiscardOtherVariants() {
  if (mpSource->nb_programs < 2 || !IsHls(*mpSource)) return;
  // The playing picture decides which variant is kept, or the sound where no picture is enabled.
  // With neither, the flags stay as they are.
  std::vector<int32_t> leading = mpOwner->GetEnabledIdentities(MEDIA_VIDEO);
  if (leading.empty()) leading = mpOwner->GetEnabledIdentities(MEDIA_AUDIO);
  if (leading.empty()) return;
  for (AVStream* stream : std::span(mpSource->streams, mpSource->nb_streams)) {
    // Suppose one program has picture 0 with sounds 1 and 2, another has picture 3 with sound 4,
    // and 0 and 1 are playing. Then 2 is kept for a switch, while 3 and 4 are discarded.
    const bool wanted = mpOwner->GetIdentityMediaKind(stream->index) != MEDIA_NONE ||
                        (stream->codecpar->codec_type == AVMEDIA_TYPE_AUDIO &&
                         ShareAProgram(*mpSource, stream->index, leading.front()));
    stream->discard = wanted ? AVDISCARD_DEFAULT : AVDISCARD_ALL;
  }
}

// Another one when the input has changed its codec.
sp<AVCodecContext> CHalSourcerFFMpegQueue::CodecOf(const AVStream& stream) {
  // A reference into the map, so that the assignment below replaces the cached entry. Samples
  // already queued share the former context and keep it alive.
  sp<AVCodecContext>& codec = mCodecs[&stream];
  if (!codec || codec->codec_id != stream.codecpar->codec_id) codec = CodecContextOf(&stream);
  return codec;
}

void CHalSourcerFFMpegQueue::QueuePacket(sp<AVPacket> packet) {
  const int32_t identity = packet->stream_index;
  QueuedSample sample;
  sample.type = mpOwner->GetIdentityMediaKind(identity);
  if (sample.type == MEDIA_NONE) {
    // The queue is minutes ahead of playback: a switch of tracks has to find its sound in it.
    sample.type = MEDIA_AUDIO;
    // Marks sound that isn't selected at the moment. It is kept only if the stream is a known
    // audio track and sound is enabled; everything else is dropped below.
    sample.spare = true;
    if (mpOwner->FindTrack(identity, MEDIA_AUDIO) == kNoTrack ||
        !mpEnv->IsMediaEnabled(MEDIA_AUDIO))
      return ZudLogPrint(LOG_VERBOSE, mTag, "Read a vaild index packet:%d", identity);
  }
  const AVRational timeBase = mpSource->streams[identity]->time_base;
  // The marker for a missing time is negative, so this turns to the decoding time both for a
  // missing and for a negative presentation time.
  const int64_t stamp = packet->pts >= 0 ? packet->pts : packet->dts;
  // A packet without any time takes over that of the packet read before it, whichever track that
  // was on.
  if (stamp != AV_NOPTS_VALUE) mLastPts = av_rescale_q(stamp, timeBase, kMicroseconds);
  sample.pts = mLastPts;
  // The first packet of a track that the probe had missed settles where it begins. Spans are
  // changed under the lock because they are shared.
  if (identity < std::ssize(mSpans) && mSpans[identity].begin == INT64_MAX)
    Locked([&] { mSpans[identity].begin = sample.pts; });
  sample.duration = std::clamp<int64_t>(
      av_rescale_q(packet->duration, timeBase, kMicroseconds) / 1000, 0, kLongestPacketMs);
  // What is read must not be played beyond the film's end, where it would be over.
  if (mbGrows)
    RaiseLength(sample.pts + sample.duration * 1000 - std::max<int64_t>(mpSource->start_time, 0));
  sample.size = packet->size;
  // A packet may name another stream whose codec applies to it; a negative number means its own.
  const int32_t replaced = GetPacketOrigin(*packet).codecStream;
  sample.codecContext = CodecOf(*mpSource->streams[replaced >= 0 ? replaced : identity]);
  // Moved last, since the size and the origin are still read from the packet above.
  sample.packet = std::move(packet);
  QueueSample(std::move(sample));
}

void CHalSourcerFFMpegQueue::OnSampleQueued() {
  // Reading and clearing the flag in one step limits the message to the first packet after each
  // seek.
  if (!std::exchange(mbFirstPacketPending, false)) return;
  const int64_t elapsed = SteadyMs() - mSeek.doneTime;
  ZudLogPrint(LOG_INFO, mTag, "NotifyBufferMsg: first pkt after seek %ld", elapsed);
  SMsg first(MSG_HAL_FIRST_PACKET_AFTER_SEEK);
  first.param.setInt64("first pkt time after seek", elapsed);
  NotifyBufferMsg(std::move(first));
}

int32_t CHalSourcerFFMpegQueue::OnReadFailure(int32_t result) {
  // Demuxers report a read that was broken off as all kinds of damage.
  if (IsRetry(result) || mpEnv->GetSourceInterrupt()) {
    ZudLogPrint(LOG_VERBOSE, mTag, "Source av_read_frame()<0(ret=%d), retry.", result);
    return RetryAfter(kRetryPause);
  }
  // Live trouble is retried straight away if the buffer size may be adjusted. Otherwise it is
  // retried only when the result has no player code, as the last lines show.
  const bool liveTrouble = IsLive(mSourceType) && IsConnectionTrouble(result);
  if (liveTrouble && mpEnv->GetAdjustLiveBufferSize()) {
    ZudLogPrint(LOG_DEBUG, mTag, "Source av_read_frame()<0(ret=%d), retry for sourcetype(%d).",
                result, mSourceType);
    return RetryAfter(kRetryPause);
  }
  if (result == AVERROR(ENOEXEC)) return EndStream(kBadFormatCode);
  const int32_t code = PlayerCode(result);
  ZudLogPrint(LOG_INFO, mTag, "CHalSourcerFFMpegQueue::av_read_frame ret:%d, error:%d", result,
              code);
  // The original result is passed on, not the code: the code only tells whether the result says
  // enough by itself.
  if (code != 0) return EndStream(result);

  const int32_t error = HiddenError(result);
  // Outside live trouble the hidden error takes precedence, and the plain result serves when
  // nothing was found.
  if (!liveTrouble) return EndStream(error != 0 ? error : result);
  ZudLogPrint(LOG_DEBUG, mTag, "Source av_read_frame()<0(error=%d), retry for sourcetype(%d).",
              error, mSourceType);
  return RetryAfter(kRetryPause);
}

// What lies behind a result that says little, or 0.
int32_t CHalSourcerFFMpegQueue::HiddenError(int32_t result) const {
  const int32_t ioError = mpSource->pb ? mpSource->pb->error : 0;
  // The network's error is asked before that of the byte stream, so it wins when both have a code.
  for (const int32_t error : {NetworkError(mpSource), ioError}) {
    if (PlayerCode(error) != 0) return error;
  }
  // FFmpeg's own protocols fail with numbers that the cache doesn't know: no damage of the file.
  if (ioError < 0 && ioError != AVERROR_EOF && !IsRetry(ioError)) return ioError;
  // Invalid data is blamed on the file only after both error sources gave no explanation.
  return result == AVERROR_INVALIDDATA ? kInvalidDataCode : 0;
}

int32_t CHalSourcerFFMpegQueue::EndStream(int32_t result) {
  ZudLogReport(LOG_INFO, mTag,
               "Source(%s) av_read_frame()<0(ret=%d) (pb->error=%d) (network_error: %d)!",
               LogText(mpSource->url ? mpSource->url : "").c_str(), result,
               mpSource->pb ? mpSource->pb->error : 0, NetworkError(mpSource));
  // The error is queued behind the samples already read, so those can still be played before it is
  // reported.
  QueueEnd(result);
  return kEndOfStream;
}

// Shared by both kinds of seek. It arms the flag with which OnSampleQueued reports the first
// packet.
void CHalSourcerFFMpegQueue::FinishSeek(int64_t position) {
  setParamsAfterSeek(position, mSliceIndex);
  mbFirstPacketPending = true;
}

bool CHalSourcerFFMpegQueue::DoSeekInBuffer(int64_t position) {
  ZudLogPrint(LOG_INFO, mTag, "CHalSourcerFFMpegQueue::DoSeekInBuffer begin");
  BeginSeek(mSliceIndex);
  ZudLogPrint(LOG_INFO, mTag, "CHalSourcerFFMpegQueue DoSeek, mSeekSpeedUpMode (%d)\n",
              mSeekSpeedUpMode);
  // On failure FinishSeek is left out, so the first-packet message isn't armed for a seek that
  // DoSeekOutOfBuffer has yet to carry out.
  if (SeekBufferQueue(position) != ME_OK) {
    ZudLogPrint(LOG_INFO, mTag, "DoSeekInBuffer SeekBufferQueue failed, SeekContext");
    return false;
  }
  FinishSeek(position);
  ZudLogPrint(LOG_INFO, mTag, "CHalSourcerFFMpegQueue::DoSeekInBuffer done");
  return true;
}

// Makes a blocked read give up, so that the reading thread gets to the seek command. The interrupt
// stays up until SeekContext lowers it.
void CHalSourcerFFMpegQueue::InterruptForSeek() { mpEnv->SetSourceInterrupt(true); }

// The caller does not wait for the source: that is sought by a command of its own, which runs
// before the next read.
int32_t CHalSourcerFFMpegQueue::DoSeekOutOfBuffer(int64_t position) {
  // One lock covers all steps: no other thread can find the queue flushed without the command
  // posted, or the command without the new seek parameters.
  Locked([&] {
    BeginSeek(mSliceIndex);
    FlushBufferQueue();
    SCmd seek(CMD_HAL_SEEK_SOURCE);
    seek.param.setInt64("position", position);
    PostCmd(std::move(seek));
    FinishSeek(position);
  });
  return ME_OK;
}

// An empty optional says that the command isn't one of this class's own. A seek without a position
// is refused before the source is touched.
std::optional<int32_t> CHalSourcerFFMpegQueue::ProcessOwnCmd(const SCmd& cmd) {
  if (cmd.code == CMD_HAL_FOLLOW_GROWTH) return FollowGrowth();
  if (cmd.code != CMD_HAL_SEEK_SOURCE) return std::nullopt;
  int64_t position = 0;
  return cmd.param.findInt64("position", &position) ? SeekContext(position) : ME_NO_TARGET;
}

int64_t CHalSourcerFFMpegQueue::GetLength() {
  int64_t due = mNextGrowthLook;
  // Several threads may ask at once, but the exchange lets just one of them post the command.
  // INT64_MAX marks the look as under way and keeps later callers from posting another. Nobody
  // waits: the length known so far is returned.
  if (SteadyMs() >= due && mNextGrowthLook.compare_exchange_strong(due, INT64_MAX))
    PostCmd(SCmd(CMD_HAL_FOLLOW_GROWTH));
  return MicrosToTicks(mLength);
}

int32_t CHalSourcerFFMpegQueue::FollowGrowth() {
  const AVFormatContext* const file = streams::FileOnDisk(*mpSource);
  const int64_t size = file ? avio_size(file->pb) : 0;
  // The size is the cheap test; the length is measured only when the file has become larger.
  if (size > mSize) {
    const int64_t length = streams::MeasureLength(*file);
    if (length > mLength) {
      ZudLogPrint(LOG_INFO, mTag, "the film has grown to %ld ms", length / 1000);
      // From now on QueuePacket raises the length too, whenever a packet reaches beyond it.
      mbGrows = true;
      // Where the tracks ended at first says nothing any more.
      Locked([&] { std::ranges::for_each(mSpans, [](TrackSpan& span) { span.end = INT64_MAX; }); });
      RaiseLength(length);
    }
    // The size is remembered only if a length could be measured. After a failed attempt the next
    // look tries again, even if the file hasn't grown further.
    if (length > 0) mSize = size;
  }
  // Has to be reached on each path, because GetLength left INT64_MAX here and would otherwise
  // never ask again. A look that ends at 10,000 ms allows the next at 12,000.
  mNextGrowthLook = SteadyMs() + kGrowthIntervalMs;
  return ME_OK;
}

void CHalSourcerFFMpegQueue::RaiseLength(int64_t micros) {
  // Never shortens the film. The source's own duration is kept equal, since SeekAnyhow derives
  // byte offsets from it.
  if (micros > mLength) mpSource->duration = mLength = micros;
}

// A probe that hasn't met a track's first packet takes the film's beginning for its own. Matroska's
// index knows better. In other containers it may only hold what a search has come by.
void CHalSourcerFFMpegQueue::LearnBegin(int32_t identity) {
  if (!std::string_view(mpSource->iformat->name).starts_with("matroska")) return;
  AVStream* const stream = mpSource->streams[identity];
  const AVIndexEntry* const first = avformat_index_get_entry(stream, 0);
  // There may be no index yet, or the stream may have joined after the spans were recorded.
  if (!first || identity >= std::ssize(mSpans)) return;
  const int64_t begin = av_rescale_q(first->timestamp, stream->time_base, kMicroseconds);
  // Can only move the beginning later: a probed 0 with a first index entry at 5 s becomes
  // 5,000,000, while INT64_MAX for a track not yet met stays.
  Locked([&] { mSpans[identity].begin = std::max(mSpans[identity].begin, begin); });
}

// Where sound plays before the first picture, a seek by the pictures would skip it. An error when
// the target lies elsewhere, too.
int CHalSourcerFFMpegQueue::SeekSoundBeforePictures(int64_t target) {
  const std::vector<int32_t> video = mpOwner->GetEnabledIdentities(MEDIA_VIDEO);
  const std::vector<int32_t> audio = mpOwner->GetEnabledIdentities(MEDIA_AUDIO);
  if (video.empty() || audio.empty()) return AVERROR(EINVAL);
  LearnBegin(video.front());
  // The beginning may be INT64_MAX, from which a negative target can't be subtracted without
  // overflow, hence the saturating form.
  const int64_t empty = av_sat_sub64(SpanOfTrack(MEDIA_VIDEO).begin, target);
  // With a target of 2 s and pictures from 10 s on, 8 s are empty, and that gap has to reach
  // kEmptyAfterTarget. A smaller one is left to the ordinary seek.
  if (MicrosToTicks(empty) < kEmptyAfterTarget) return AVERROR(EINVAL);
  // Naming a stream in the seek means that the time must be in that stream's units. SeekAnyhow
  // names none and can pass microseconds.
  const AVStream& sound = *mpSource->streams[audio.front()];
  return ZudSeekFrame(mpSource, sound.index, av_rescale_q(target, kMicroseconds, sound.time_base),
                      AVSEEK_FLAG_BACKWARD);
}

int CHalSourcerFFMpegQueue::SeekStreams(int64_t target) {
  // An interruption ends the whole search here; any other error only means that the ordinary way
  // is taken.
  if (const int result = SeekSoundBeforePictures(target); result >= 0 || result == AVERROR_EXIT)
    return result;
  const std::vector<int32_t> video = mpOwner->GetEnabledIdentities(MEDIA_VIDEO);
  const int64_t start = video.empty() ? target : DecodableSeekTime(mpSource, video.front(), target);
  const int result = SeekAnyhow(mpSource, start, mTag);
  if (result < 0) return result;
  // Some containers read their index only when they are first sought.
  const int again = SeekSoundBeforePictures(target);
  // The first seek has succeeded by now, so a refused second one must not spoil it: 0 and a
  // negative error give 0. Only an interruption is passed on.
  return again == AVERROR_EXIT ? again : std::max(result, again);
}

int32_t CHalSourcerFFMpegQueue::SeekContext(int64_t position) {
  if (!ZudAssert(mpSource != nullptr, "mpSource != NULL")) return ME_NOT_EXIST;
  {
    // Checking for a later seek and lowering the interrupt must happen under one lock. Otherwise a
    // seek arriving in between would have its own interrupt cleared.
    const std::scoped_lock lock(mMutex);
    if (mSeek.waiting > 0)
      return ME_OK;  // a later seek is on its way, and the interrupt is its own
    mpEnv->SetSourceInterrupt(false);
  }
  // An interrupted read leaves its error behind, and FFmpeg would report it in place of the end.
  if (mpSource->pb) mpSource->pb->error = 0;
  const int64_t target = av_rescale(position, AV_TIME_BASE, kTicksPerSecond);
  ZudLogPrint(LOG_INFO, mTag, "[accurate]:Source DoSeek, seek_target:%lddruation:%ldms", target,
              mpSource->duration / 1000);
  const int result = SeekStreams(target);
  mSliceIndex = SliceIndex(mpSource);
  if (result >= 0) {
    // A file is read on from there, also where that is far from the target for want of an index.
    if (mpSource->pb && (mpSource->pb->seekable & AVIO_SEEKABLE_NORMAL))
      Locked([&] { mSeek.landed = true; });
    return ME_OK;
  }
  // A seek that was broken off is no failure: the player gets no message, and the flags of the
  // seek stay as they are.
  if (result == AVERROR_EXIT || mpEnv->GetSourceInterrupt()) {
    ZudLogPrint(LOG_INFO, mTag, "Source DoSeek interrupt by exit, return.");
    return ME_OK;
  }
  ZudLogReport(LOG_ERROR, mTag, "Source DoSeek, seek backward failed,ret:%d, seek error.", result);
  SMsg failure(MSG_DATASOURCE_INFO);
  failure.param.setInt32("info_code", kSeekFailedInfo);
  Locked([&] {
    mSeek.videoFound = mSeek.audioFound = true;  // reading goes on far from the target
    NotifyBufferMsg(std::move(failure));
  });
  return ME_FAILED;
}

// Duration is judged by Playable() here. Reaching nine tenths of either limit is enough to end the
// hunger.
bool CHalSourcerFFMpegQueue::DataQueueIsHungry() const {
  return Playable() < mLimits.full * 9 / 10 && Queued().Bytes() < mLimits.maxBytes * 9 / 10;
}

int32_t CHalSourcerFFMpegQueue::GetRecentBitrate() const {
  if (mDataQueue.empty()) return 0;
  const SampleTotals recent = mDataQueue.Newest(kRecentMs);
  // Fewer samples than kRecentMs give no reliable measure, so the declared rate is used, which is
  // in bytes per second as well. This also keeps an empty duration out of the division.
  const int64_t rate =
      recent.Longer() < kRecentMs ? mBitrate : recent.Bytes() * 1000 / recent.Longer();
  // Catches streams that declare no rate and have too little queued to measure.
  return rate > 0 ? Saturated(rate) : kDefaultBitrate;
}

int32_t CHalSourcerFFMpegQueue::GetParameter(AMessage* query) {
  if (Asks(*query, "duration")) {
    query->setInt64("duration", GetLength());
    return ME_OK;
  }
  // Called before the lock is taken, as in the other queue. Its result is only remembered.
  const bool answered = AnswerBufferState(query);
  const std::scoped_lock lock(mMutex);
  // The order matters: the read state is asked even if the buffer state has answered, but the
  // history only if neither has.
  if (AnswerReadState(query) || answered || AnswerHistory(query)) return ME_OK;
  if (Asks(*query, "trace route info")) mRouteTrace.Answer(query);
  return ME_OK;
}
