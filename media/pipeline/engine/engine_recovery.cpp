// How playback goes on after a decoder has failed, picture and sound have parted, or the network
// was gone. These seeks are the engine's own, and are not reported. Of our modules only the picture
// consumer sends such a message, about the drift; the other two come from tests alone.

#include <algorithm>
#include <utility>

#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/engine_log.h"
#include "media/pipeline/engine/message_items.h"
#include "media/pipeline/filter/sourcer_filter.h"
#include "media/rezav/module/sourcer.h"

namespace {
constexpr int32_t kVideoDequeueError = 0;
// The kinds of drift that a seek cures.
constexpr int32_t kFirstCurableDrift = 2;
constexpr int32_t kLastCurableDrift = 4;
}  // namespace

int32_t CActivePlaybackEngine::HandleMsgPlaybackError(SMsg& msg) {
  const int32_t type = FindInt32(msg.param, "message playback error type").value_or(-1);
  ZudLogPrint(LOG_ALWAYS, kEngineTag, "Engine receive MSG_PLAYBACK_ERROR, errorType[%d]", type);
  if (type != kVideoDequeueError || !InState(kPlaying)) return ME_OK;
  if (IsSet(msg.param, "very beginning")) return FallBackToSoftDecoder(msg);

  const auto videoTime = FindInt64(msg.param, "video_current_time");
  const bool byTime =
      Query<IConfigHAL>(mpConfig.get())->GetConsumerFlags() & ECONFIG_CONSUMER_POSITION_BY_TIME;
  const int64_t played = byTime || !videoTime ? AskInt64("current position") : -1;
  ZudLogPrint(LOG_INFO, kEngineTag, "Video dequeue failed, video_current_time(%ld), passtiem(%ld).",
              videoTime.value_or(-1), played);
  HandleSeekPlay(SeekRequest(std::max<int64_t>(played != -1 ? played : videoTime.value_or(0), 0)));
  return ME_OK;
}

int32_t CActivePlaybackEngine::FallBackToSoftDecoder(const SMsg& msg) {
  const VideoCodecInfo* codec = nullptr;
  msg.param.findPointer("video codec info", &codec);
  if (codec && Env().IsSoftDecoderForbidden(*codec)) {
    ZudLogPrint(LOG_WARNING, kEngineTag,
                "Video dequeue from omx failed and Env dont allow change to soft decoder.");
    return ME_OK;
  }

  PausePlayback();
  Env().SetDecoderFlag(EFLAG_DECODER_PREFER_SOFT);
  const int32_t error = mpSourcer->ReAccept(SourcerModule().get(), MEDIA_VIDEO, {});
  Dump();
  Env().ClearDecoderFlag(EFLAG_DECODER_PREFER_SOFT);
  if (error != ME_OK) return Refuse(error, "DriveReAcceptModule Failed!\n");

  PauseAllFilters(MEDIA_ANY);  // the new modules run, and a seek needs them paused
  HandleSeekPlay(SeekRequest(0));
  // The seek has resumed, unless it waits for the network.
  if (mbNetworkLost && InState(EPB_STATE_STARTED)) ResumePlayback();
  return ME_OK;
}

int32_t CActivePlaybackEngine::HandleMsgAvSyncDetectInfo(SMsg& msg) {
  const int32_t type = FindInt32(msg.param, "av_sync_info_type").value_or(-1);
  ZudLogPrint(LOG_ALWAYS, kEngineTag, "Engine receive MSG_AVSYNC_DETECT, syncType[%d]", type);
  msg.param.setInt64("av_sync_result", -1);
  if (type < kFirstCurableDrift || type > kLastCurableDrift) return SendAppMsg(msg);

  AMessage question;
  question.setInt32("is_hls", 0);
  const auto videoTime = FindInt64(msg.param, "video_current_time");
  if (videoTime && IsSet(AskSourcer(std::move(question)), "is_hls")) {
    ZudLogPrint(LOG_INFO, kEngineTag, "HandleMsgAvSyncDetectInfo, video_current_time(%ld)",
                *videoTime);
    const int64_t target = std::max<int64_t>(*videoTime, 0);
    HandleSeekPlay(SeekRequest(target));
    msg.param.setInt64("av_sync_result", target);
  }
  return SendAppMsg(msg);
}

int32_t CActivePlaybackEngine::HandleMsgNetworkLost(SMsg& msg) {
  const auto lost = FindInt32(msg.param, "network lost");
  if (!lost) return Refuse(ME_BAD_PARAM, "get network lost param failed!");
  mbNetworkLost = *lost != 0;
  if (mbNetworkLost) return PostAppMsgCode(MSG_STATISTICS_NETWORK, "statis network disconnect", 1);
  if (const auto target = std::exchange(mPendingSeek, std::nullopt); target >= 0)
    HandleSeekPlay(SeekRequest(*target));
  return PostAppMsgCode(MSG_STATISTICS_NETWORK, "statis network reconnect", 1);
}
