extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <utility>

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"
#include "media/modules/subtitle/subtitle_sourcer.h"

namespace {
constexpr const char* kTag = kSubtitleSourcerTag;
// Subtitles that began this much before a seek's target may still be on the screen.
constexpr int64_t kSeekLeadMs = 10000;
}  // namespace

// Answers each command with what Obey returns, so the handlers only return a code and don't reply
// themselves. It runs from OnRun's loop, and for a few commands from ServeWhileWaiting in the
// middle of a read.
int32_t CModuleFFMpegSubtitleSourcer::ProcessCmd(SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer  ::ProcessCmd %d", cmd.code);
  return AckCmd(cmd, Obey(cmd));
}

int32_t CModuleFFMpegSubtitleSourcer::Obey(const SCmd& cmd) {
  switch (cmd.code) {
    case CMD_DISABLE_TRACK:
      return DoDisableTrack(cmd);
    case CMD_ENABLE_TRACK:
      return DoEnableTrack(cmd);
    case CMD_SELECT_MODULE_TRACK:
      return DoSelectTrack(cmd);
    case CMD_SEEK:
      return DoSeek(cmd);
    case CMD_SUBTITLE_SOURCE:
      return SwitchSubtitleSource(cmd);
    case CMD_SUBTITLE_OFFSET:
      DoOffsetTime(cmd);
      break;
    case CMD_MODULE_PAUSE:
      SetPending(ETYPE_PENDING_PAUSE);
      break;
    case CMD_MODULE_RESUME:
      ClearPending(ETYPE_PENDING_PAUSE);
      break;
    case CMD_FLUSH:
      DoFlush();
      break;
    case CMD_MODULE_STOP:
      mbRun = false;
      break;
    case CMD_PIPE_SPACE:
      if (IsPending(ETYPE_PENDING_WAITOUT) && HasRoomyOutputPipe())
        ClearPending(ETYPE_PENDING_WAITOUT);
      break;
    case CMD_RESET:
      ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer DoRest");
      mCurBuffer.Reset();
      break;
    case CMD_BEGIN_PLAYBACK:
      ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer DoBeginPlayback");
      ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer::CMD_BEGIN_PLAYBACK");
      break;
    case CMD_PENDING_CHANGED:  // only wakes the loop
      break;
    default:
      ZudCheck(false, "Should not be here.");
      ZudLogPrint(LOG_ERROR, kTag, "wrong cmd %d.\n", cmd.code);
  }
  return ME_OK;
}

int32_t CModuleFFMpegSubtitleSourcer::ForceStop() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer::ForceStop");
  DoFlush();
  mbRun = false;
  return ME_OK;
}

// Throws away what was read but not yet used: the pipes' contents and the buffer still held.
// Clearing the pending end lets OnRun read again, without which a seek back from the end would do
// nothing.
void CModuleFFMpegSubtitleSourcer::DoFlush() {
  for (const sp<IPipe>& pipe : GetOutputPipes(MEDIA_ANY)) pipe->ClearPipe();
  FinalDataProcess(mCurBuffer);
  if (IsPending(ETYPE_PENDING_EOS)) ClearPending(ETYPE_PENDING_EOS);
}

int32_t CModuleFFMpegSubtitleSourcer::DoDisableTrack(const SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer DoDisableTrack");
  return ChangeTrack(cmd, "disable track", "DoDisableTrack", &CModuleSourcer::DisableTrack);
}

int32_t CModuleFFMpegSubtitleSourcer::DoEnableTrack(const SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer DoEnableTrack");
  return ChangeTrack(cmd, "enable track", "DoEnableTrack", &CModuleSourcer::EnableTrack);
}

int32_t CModuleFFMpegSubtitleSourcer::DoSelectTrack(const SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegSubtitleSourcer DoSelectTrack");
  return ChangeTrack(cmd, "select track", "DoEnableTrack", &CModuleSourcer::EnableOnlyTrack);
}

// The shared path of the three track commands; item is the key of the track number, change the
// method applied at last. The track must be known and already have an output pipe, otherwise
// nothing is changed.
int32_t CModuleFFMpegSubtitleSourcer::ChangeTrack(const SCmd& cmd, const char* item,
                                                  const char* complainer,
                                                  int32_t (CModuleSourcer::*change)(int32_t,
                                                                                    MediaType)) {
  int32_t track = kNoTrack;
  ZudAssert(cmd.param.findInt32(item, &track), item);
  const int32_t identity = FindIdentity(track, cmd.mediaType);
  if (identity == kNoTrack) {
    ZudLogPrint(LOG_ERROR, kTag, "%s meet wrong track:%d", complainer, track);
    return ME_NOT_EXIST;
  }
  if (!GetIdentityOutputPipe(cmd.mediaType, identity)) {
    ZudLogPrint(LOG_ERROR, kTag, "Outpipe for track(%d) type(%d) is not exist!", track,
                cmd.mediaType);
    return ME_NOT_EXIST;
  }
  return (this->*change)(track, cmd.mediaType);
}

// Only notes the target. ReadSubtitlePacket does the seek before its next read, through SeekInput.
// A live input returns before the flush, so its packets stay in the pipes.
int32_t CModuleFFMpegSubtitleSourcer::DoSeek(const SCmd& cmd) {
  if (mbLive) {
    ZudLogPrint(LOG_INFO, kTag, "live subtitle don't seek");
    return ME_OK;
  }
  DoFlush();
  int64_t position = 0;
  if (!cmd.param.findInt64("position", &position)) return ME_NO_TARGET;
  SetReadLimit(position);  // the film may not have arrived there yet
  // Where the file should be read from, in its own time: position 90 s with an offset of 2 s gives
  // 88 s.
  mReadUntil = av_sat_sub64(position, mOffset);
  mbMustSeek = true;  // by the loop: the caller must not wait for a server that is away
  return ME_OK;
}

// To where reading stood, or the viewer has sought.
int CModuleFFMpegSubtitleSourcer::SeekInput() {
  AVFormatContext* const input = mpAVFormat.get();
  // An interrupted read leaves its error behind, and FFmpeg would report it in place of the end.
  if (input->pb) input->pb->error = 0;
  const int64_t ms = mReadUntil / kTicksPerMs;
  // The lead is taken off and the result kept in range: 88000 ms becomes 78000 ms, or 78000000
  // microseconds, and 4000 ms becomes 0. The upper bound keeps the multiplication by 1000 from
  // overflowing.
  const int64_t targetUs = std::clamp<int64_t>(ms - kSeekLeadMs, 0, INT64_MAX / 1000) * 1000;
  ZudLogPrint(LOG_INFO, kTag, "Subtile Source DoSeek, seek_target:%ld", targetUs);
  // By its time, the start of a transport stream is its first picture. Subtitles may come before.
  if (targetUs <= input->start_time && (input->iformat->flags & AVFMT_TS_DISCONT) != 0 &&
      ZudSeekFrame(input, -1, 0, AVSEEK_FLAG_BYTE) >= 0)
    return 0;
  int result = ZudSeekFrame(input, -1, targetUs, 0);
  // Without the flag a place at or after the target is sought, and near the end there may be none;
  // with it an earlier one will do.
  if (result < 0) result = ZudSeekFrame(input, -1, targetUs, AVSEEK_FLAG_BACKWARD);
  if (result < 0 && input->duration > 0) {
    // Assumes that bytes are spread evenly over time: a target of 78 s in a file of 100 s and
    // 1000000 bytes gives byte 780000.
    const int64_t byte = av_rescale(avio_size(input->pb), targetUs, input->duration);
    ZudLogPrint(LOG_WARNING, kTag,
                "seek by timestamp(%ld) fail, ret =%d, try by bytes(%ld)--duration:%ld.\n",
                targetUs, result, byte, input->duration);
    result = ZudSeekFrame(input, -1, byte, AVSEEK_FLAG_BYTE);
  }
  if (result >= 0) return 0;
  ZudLogPrint(LOG_ERROR, kTag, "seek by bytes fail, ret =%d, Seek return error.\n", result);
  return result;
}

// The present input plays on unless the new one can take its place.
int32_t CModuleFFMpegSubtitleSourcer::SwitchSubtitleSource(const SCmd& cmd) {
  AString url;
  if (!cmd.param.findString(kUrlItem, &url)) {
    ZudLogPrint(LOG_ERROR, kTag, "switch subtitle source failed, cann't find url");
    return ME_FAILED;
  }
  const std::string shown = LogText(url.c_str());
  FormatContextPtr input;
  if (const int result = OpenSubtitleInput(url.c_str(), mpConfig, &input); result < 0) {
    ZudLogPrint(LOG_ERROR, kTag, "FFMpeg does not recognize %s, err code:0x%x\n", shown.c_str(),
                -result);
    return ME_FAILED;
  }
  ZudLogPrint(LOG_INFO, kTag, "CModuleFFMpegSubtitleSourcer: %s is [%s] format\n", shown.c_str(),
              input->iformat->name);
  // These checks come before the flush, so a refused input leaves the pipes and the present input
  // as they were.
  if (!FindStreamInfo(input.get()) || !HasSameStreams(*input)) return ME_FAILED;

  DoFlush();
  mpAVFormat = std::move(input);
  // Discard flags and the pace stream's index belong to one input, so they are set anew.
  SkipOtherStreams();
  DoSeek(cmd);
  return ME_OK;
}

// Tracks and decoder stay those of the first input, and could make no sense of other packets.
bool CModuleFFMpegSubtitleSourcer::HasSameStreams(const AVFormatContext& other) {
  // Only the enabled tracks are compared, each by stream index. With a track on stream 2, an input
  // of two streams is refused. The time base must match because LoadSource hands it over once and
  // a switch doesn't repeat that.
  for (const int32_t identity : GetEnabledIdentities(MEDIA_SUBTITLE)) {
    const AVStream& present = *mpAVFormat->streams[identity];
    const AVStream* next =
        std::cmp_less(identity, other.nb_streams) ? other.streams[identity] : nullptr;
    if (next && next->codecpar->codec_id == present.codecpar->codec_id &&
        av_cmp_q(next->time_base, present.time_base) == 0)
      continue;
    ZudLogPrint(LOG_ERROR, kTag, "Reject Format, stream:%d, media:%d", identity, MEDIA_SUBTITLE);
    return false;
  }
  return true;
}

// Takes effect at the next seek or read limit; what is already in the pipes is left alone.
void CModuleFFMpegSubtitleSourcer::DoOffsetTime(const SCmd& cmd) {
  cmd.param.findInt64(kOffsetItem, &mOffset);
}
