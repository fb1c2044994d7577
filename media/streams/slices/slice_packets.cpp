// SlicePlaylistDriver: reading.

#include <algorithm>
#include <utility>

#include "media/rezav/module/media_packet.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/slices/parameter_sets.h"
#include "media/streams/slices/slice_playlist_driver.h"

namespace streams {
namespace {
constexpr int kOpenAttempts = 3;
constexpr int64_t kEndMarkMs = 499;
// Positive, so that it can't be taken for 0 or a negative AVERROR.
constexpr int kUnwanted = 1;
constexpr AVRational kMicros{1, AV_TIME_BASE};

// A pts of 90000 with a shift of 900000 gives 990000. When pts is missing or would end up below
// zero, the dts steps in, held at zero or above; with neither, the packet has no time.
int64_t ShiftedPts(const AVPacket& packet, int64_t shift) {
  if (packet.pts != AV_NOPTS_VALUE && av_sat_add64(packet.pts, shift) >= 0)
    return av_sat_add64(packet.pts, shift);
  if (packet.dts == AV_NOPTS_VALUE) return AV_NOPTS_VALUE;
  return std::max<int64_t>(av_sat_add64(packet.dts, shift), 0);
}
}  // namespace

int SlicePlaylistDriver::Read(AVPacket* packet) {
  // An earlier interrupt is over once reading is asked for again.
  if (mExtra.lastOpenResult == AVERROR_EXIT) mExtra.lastOpenResult = 0;
  for (;;) {
    // Without an open slice, after a failed switch or a dropped RTMPE input, EIO only leads past
    // the block below to SwitchSlice, which opens the current one.
    const int result = mInput ? ReadFromSlice(packet) : AVERROR(EIO);
    if (result == 0) return 0;
    av_packet_unref(packet);
    if (result == kUnwanted) continue;
    if (mInput) {
      // Demuxers report a failed read as an end too, so an end counts only while pb holds no
      // error.
      if (result != AVERROR_EOF || mInput->pb->error < 0) return ReadFailure(result);
      if (mCurrent + 1 == mList.slices.size()) {
        if (const int end = AwaitPieces()) return end;
        GoOnInNewPieces();
        continue;
      }
    }
    if (const int error = SwitchSlice()) return ReadFailure(error);
  }
}

// The last slice may still be growing.
int SlicePlaylistDriver::ReadOn(AVPacket* packet) {
  const bool follows = mExtra.bytes->followsGrowth() && mCurrent + 1 == mList.slices.size();
  const ByteStream::GrowthFollower follower(
      follows ? ZudFormatContextGetExtra(mInput.get())->bytes.get() : nullptr);
  return ZudReadFrame(mInput.get(), packet);
}

int SlicePlaylistDriver::ReadFromSlice(AVPacket* packet) {
  const int result = ReadOn(packet);
  if (result >= 0) {
    if (IsRepeated(*packet)) return kUnwanted;
    const AVStream& stream = *mInput->streams[packet->stream_index];
    // This filter and the one above come before MarkSound: a dropped packet would take the slice's
    // begin or end mark with it.
    if (const int error = IsRtmpe() ? FollowRtmpe(*packet, stream) : 0) return error;
    if (stream.codecpar->codec_type == AVMEDIA_TYPE_AUDIO) MarkSound(*packet, stream);
    return HandOut(*packet, stream);
  }
  if (IsRtmpe() && result != AVERROR(EAGAIN) && result != AVERROR_EOF && result != AVERROR_EXIT) {
    av_log(&mParent, AV_LOG_INFO, "mvpl_read_packet set need_seek 0");
    // With mInput gone, Read opens the same slice again instead of the next, and mNeedReseek makes
    // FollowRtmpe seek to the last dts.
    mInput.reset();
    mNeedReseek = true;
  }
  return result;
}

// Must run before HandOut, as it needs the packet's stamp in the slice's own time base. The first
// sound packet of a slice gets the begin mark, and the first one in its last 499 ms the end mark.
void SlicePlaylistDriver::MarkSound(AVPacket& packet, const AVStream& stream) {
  const auto index = static_cast<int32_t>(mCurrent);
  const int64_t ticksPerSecond = stream.time_base.den / stream.time_base.num;
  if (mMarks.lastBegun != index) {
    packet.flags |= PACKET_FLAG_SLICE_BEGIN;
    mMarks = {index, Current().start / 1000, (Current().start + Current().duration) / 1000};
    av_log(&mParent, AV_LOG_DEBUG,
           "slice begin, idx:%d start_pts:%ld end_pts:%ld audio_time_base = %ld", index,
           mMarks.startMs, mMarks.endMs, ticksPerSecond);
  }
  SetPacketOrigin(packet, {.sliceIndex = index});
  // An endMs of zero also tells that the end mark was given already.
  if (packet.pts == AV_NOPTS_VALUE || mMarks.endMs == 0) return;
  // For a slice from 10 s to 20 s whose stamps begin at 5 s, a packet at 14.6 s lies at 14600 +
  // 10000 - 5000 = 19600 ms, which is within 19501 to 19999.
  const int64_t ms =
      av_sat_add64(av_rescale_q_rnd(packet.pts, stream.time_base, {1, 1000}, AV_ROUND_ZERO),
                   mMarks.startMs - FirstStamp(*mInput) / 1000);
  if (ms < mMarks.endMs - kEndMarkMs || ms >= mMarks.endMs) return;
  packet.flags |= PACKET_FLAG_SLICE_END;
  av_log(&mParent, AV_LOG_DEBUG,
         "slice end, idx:%d start_pts:%ld end_pts:%ld pkt->pts = %ld audio_time_base = %ld", index,
         mMarks.startMs, mMarks.endMs, packet.pts, ticksPerSecond);
  mMarks.startMs = mMarks.endMs = 0;
}

// A slice that was opened again begins from its start: it is sought to where it broke off, and
// what was handed out already is dropped.
int SlicePlaylistDriver::FollowRtmpe(const AVPacket& packet, const AVStream& stream) {
  if (packet.dts == AV_NOPTS_VALUE) return 0;
  SliceList::Slice& slice = Current();
  if (std::exchange(mNeedReseek, false)) {
    av_log(&mParent, AV_LOG_DEBUG, "mvpl_read_packet v->rtmpe_dts = %ld", slice.rtmpeDts);
    const int result = ZudSeekFrame(mInput.get(), stream.index, slice.rtmpeDts, mSeekFlags);
    if (result < 0) mExtra.network_io_error = result;
  }
  // After a seek, rtmpeDts is the sought time, and packets from before it are let through.
  // Otherwise EAGAIN, unlike kUnwanted, leaves Read, and the caller has to ask again.
  if (packet.dts < slice.rtmpeDts && !slice.seeked) {
    av_log(&mParent, AV_LOG_DEBUG, "mvpl_read_packet v->isSeeked == 0 && pkt->dts < v->rtmpe_dts");
    return AVERROR(EAGAIN);
  }
  slice.rtmpeDts = packet.dts;
  av_log(&mParent, AV_LOG_TRACE, "mvpl_read_packet pkt->dts = %ld", packet.dts);
  return 0;
}

int SlicePlaylistDriver::HandOut(AVPacket& packet, const AVStream& stream) {
  if ((packet.flags & AV_PKT_FLAG_CORRUPT) && mInput->pb->error == AVERROR_EXIT)
    ZudFormatContextGetExtra(mInput.get())->bytes->ClearError();
  const AVStream* const outer = mStreams.InFilm(*mInput, packet.stream_index);
  // Many demuxers then needn't even read it.
  if (!outer || outer->discard == AVDISCARD_ALL) {
    mInput->streams[packet.stream_index]->discard = AVDISCARD_ALL;
    return kUnwanted;
  }

  packet.stream_index = outer->index;
  // PlaceInFilm is converted to the slice's ticks and added, and only then is the sum taken to the
  // film's time base: 45000 + 900000 at 1/90000 is 945000, or 10500 at 1/1000.
  packet.pts = ShiftedPts(packet, av_rescale_q(PlaceInFilm(), kMicros, stream.time_base));
  if (packet.pts != AV_NOPTS_VALUE)
    packet.pts = av_rescale_q(packet.pts, stream.time_base, outer->time_base);
  packet.duration = av_rescale_q(packet.duration, stream.time_base, outer->time_base);
  return InsertParameterSets(packet, stream);
}

int SlicePlaylistDriver::InsertParameterSets(AVPacket& packet, const AVStream& stream) {
  const AVCodecParameters& codec = *stream.codecpar;
  // Each opened slice and each seek sets mInsertionPending again; the sets go before the first
  // video key frame that follows.
  if (!mInsertionPending || mNalLength == 0 || codec.codec_type != AVMEDIA_TYPE_VIDEO ||
      !(packet.flags & AV_PKT_FLAG_KEY))
    return 0;
  mInsertionPending = false;
  // Sets whose length prefix differs from the film's would be misread, so none are inserted then.
  const std::string sets = NalLengthOf(codec) == mNalLength ? ParameterSetsOf(codec) : "";
  av_log(&mParent, AV_LOG_DEBUG,
         "do_insert_extradata_to_frame done, length:%zu, c->nal_length:%d, extradata:%p",
         sets.size(), mNalLength, static_cast<void*>(codec.extradata));
  return sets.empty() ? 0 : PrependToPacket(packet, sets);
}

bool SlicePlaylistDriver::IsRepeated(const AVPacket& packet) {
  if (packet.dts == AV_NOPTS_VALUE) return false;
  const auto [place, isFirst] = mReadUpTo.try_emplace(packet.stream_index, packet.dts);
  // Applies only after pieces were listed anew: with dts 9000 read before, 6000 and 9000 are
  // dropped and 12000 passes.
  if (!isFirst && mRepeats && packet.dts <= place->second) return true;
  place->second = packet.dts;
  return false;
}

// Behind the last listed piece, as a read of any growing file waits at its end. 0 when there is
// more.
int SlicePlaylistDriver::AwaitPieces() {
  if (!mExtra.bytes->followsGrowth() || !ListsPieces()) return AVERROR_EOF;
  if (IsInterrupted(mParent.interrupt_callback)) return AVERROR_EXIT;
  const AVFormatContext& file = mFirstOpened ? *mFirstOpened : *mInput;
  ByteStream* const bytes = ZudFormatContextGetExtra(&file)->bytes.get();
  const ByteStream::GrowthFollower follower(bytes);
  uint8_t next = 0;
  // One byte read just behind the listed size tells whether the file has grown.
  avio_seek(file.pb, mListedSize, SEEK_SET);
  const int count = avio_read(file.pb, &next, 1);
  bytes->ClearError();
  return count > 0 ? 0 : count == AVERROR_EXIT ? AVERROR_EXIT : AVERROR_EOF;
}

void SlicePlaylistDriver::GoOnInNewPieces() {
  // Read then goes on with the old input, meets its end again and comes back to AwaitPieces.
  if (!ListPiecesAnew()) return;
  int64_t from = INT64_MAX;
  // The earliest stamp counts: with pictures read up to 10.0 s and sound to 9.8 s it seeks to 9.8
  // s, and IsRepeated drops the pictures up to 10.0 s.
  for (const auto& [stream, stamp] : mReadUpTo) {
    if (stream >= static_cast<int>(mInput->nb_streams)) return;  // it is another film by now
    from = std::min(from, av_rescale_q(stamp, mInput->streams[stream]->time_base, kMicros));
  }
  mRepeats = true;
  // When that fails, it reads up to there from the beginning.
  ZudSeekFrame(mInput.get(), -1, from, AVSEEK_FLAG_BACKWARD);
}

// To the next slice, or to the current one again when that isn't open.
int SlicePlaylistDriver::SwitchSlice() {
  av_log(&mParent, AV_LOG_DEBUG,
         "mirvoplaylist open new varian new url, switch to next item, last(%zu)", mCurrent);
  if (mInput) ++mCurrent;
  mInput.reset();
  int result = 0;
  for (int attempt = 0; attempt < kOpenAttempts; ++attempt) {
    if (IsInterrupted(mParent.interrupt_callback)) {
      av_log(&mParent, AV_LOG_INFO, "mvpl_read_packet interrupted");
      return AVERROR_EXIT;
    }
    result = mExtra.network_io_error = OpenCurrent();
    if (result == 0) break;
    av_log(&mParent, AV_LOG_WARNING, "in read_packet open stream failed ret = %d, retry %d", result,
           attempt);
    // Neither damage nor a changed codec gets better with another attempt.
    if (result == AVERROR_INVALIDDATA || result == kCodecChanged) break;
  }
  return result;
}

int SlicePlaylistDriver::ReadFailure(int result) {
  // Without an input the failure counts as EIO, so the AVERROR_EXIT branch below can rely on
  // mInput.
  const int ioError = mInput ? mInput->pb->error : AVERROR(EIO);
  if (result == kCodecChanged || ioError == AVERROR(EIO)) {
    mExtra.lastOpenResult = mExtra.network_io_error = result == kCodecChanged ? result : ioError;
  } else if (ioError < 0) {
    av_log(&mParent, AV_LOG_INFO, "mvpl_read_packet v->ctx->pb->error %d", ioError);
    mExtra.lastOpenResult = ioError;
  }
  if (ioError == AVERROR_EXIT) {
    av_log(&mParent, AV_LOG_INFO, "mvpl_read_packet reset AVERROR_EXIT");
    ZudFormatContextGetExtra(mInput.get())->bytes->ClearError();
    mExtra.lastOpenResult = 0;
  }
  // Neither a failure nor an interrupt is the film's end.
  return result == AVERROR_EOF ? ioError : result;
}

}  // namespace streams
