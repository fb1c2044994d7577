/*
 * Turns the periodic play state into three things: an action that suspends or restores the
 * download speed limit, a network score from 0 to 10, and a text of net figures with a check
 * value. UpdateEvery500Ms stores the state in the player's part, decides on the limit and, if
 * there is no action, may refresh the score. The score is shared by all players, while the limit
 * and the stored state belong to one. GetNetInfo later builds its text from the stored state.
 */
#include "media/component/actions/net_info_controller.h"

#include "media/libnetcache/extcache/checksum.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/rezav/utils/u_log.h"

namespace {

// Counted from the update that suspended the limit, not from the stall that led to it.
constexpr int64_t kLimitPauseMs = 300000;
constexpr int64_t kAnalysisIntervalMs = 1000;
constexpr int32_t kMinuteMs = 60000;
constexpr const char* kMissingPart = "invalid net info context!";

int32_t NetworkTypeCode() {
  // The number is the place in this list plus one, so the order is part of the text format: "2G"
  // gives 1 and "WiFi" gives 5.
  static constexpr std::string_view kTypes[] = {"2G", "3G", "4G", "5G", "WiFi", "Ethernet"};
  // Any other gets the number after the last.
  return static_cast<int32_t>(std::ranges::find(kTypes, mvcache_get_network_type()) - kTypes) + 1;
}

int32_t ConnectionCode(const PlayInfo& info) {
  constexpr int32_t kStarting = 1;
  constexpr int32_t kSeeking = 2;
  constexpr int32_t kPlaying = 3;
  // Comes first, so a seek before anything is queued is still reported as a seek.
  if (info.seeking) return kSeeking;
  const bool starting =
      info.nothingQueuedYet || info.lastMessageCode == MSG_HAL_FIRST_PTS_AFTER_SEEK;
  return starting ? kStarting : kPlaying;
}

uint32_t CheckValue(const std::string& fields) {
  // The receiver appends the same word. It marks the format and protects nothing.
  const std::string checked = fields + "netinfo";
  uint32_t state = 0;
  mv_crc32_init(state);
  mv_crc32_update(state, checked.data(), checked.size());
  return mv_crc32_final(state);
}

}  // namespace

CPlaybackNetInfoController::CPlaybackNetInfoController(ActionServices services)
    : CActionControllerBase(std::move(services)) {
  ULogPrint(ULOG_INFO, GetName(), "construct enter!");
}

CPlaybackNetInfoController::~CPlaybackNetInfoController() {
  ULogPrint(ULOG_INFO, GetName(), "release enter!");
}

void CPlaybackNetInfoController::Attach(ActionContext* context, ZudGeneralConfig* config,
                                        const AMessage&) {
  const auto* environment = Query<IConfigEnvContext>(config);
  if (!Expect(environment != nullptr, "Attach pEnv == NULL")) return;
  NetInfoPart* part = PartOf(context, &ActionContext::netInfo, kMissingPart);
  if (!part) return;
  const DownloadSpeedControlConfig settings = environment->GetDownloadSpeedControlConfig();

  const std::scoped_lock lock(part->lock);
  // A negative setting keeps the part's value. Whether the limit is on at the moment is not
  // touched by Attach.
  if (settings.enable >= 0) part->enableCtlSpeed = settings.enable;
  if (settings.count >= 0) part->ctlSpeedCount = settings.count;
  if (settings.duration >= 0) part->ctlSpeedDuration = settings.duration;
  ULogPrint(ULOG_INFO, GetName(),
            "Attach done, id(%d), enalbeCtlSpeed(%d), ctlSpeedCount(%d), ctlSpeedDuration(%d)",
            context->id, part->enableCtlSpeed, part->ctlSpeedCount, part->ctlSpeedDuration);
}

void CPlaybackNetInfoController::Detach(ActionContext*) {
  ULogPrint(ULOG_INFO, GetName(), "Detach enter!");
}

int32_t CPlaybackNetInfoController::UpdateEvery500Ms(ActionContext* context, const PlayInfo& info) {
  NetInfoPart* part = PartOf(context, &ActionContext::netInfo, kMissingPart);
  if (!part) return 0;
  {
    const std::scoped_lock lock(part->lock);
    part->info = info;
    // The stored copy outlives this call, and GetNetInfo has no use for the function, so it is not
    // kept.
    part->info.adaptiveSpeedLimit = nullptr;
  }
  const int32_t action = ControlSpeedLimit(context->id, *part);
  // An update that returns an action leaves the score as it is; a later one refreshes it.
  if (action == 0) AnalyzeNetWorkInfo(context->id, info);
  return action;
}

int32_t CPlaybackNetInfoController::ControlSpeedLimit(int32_t id, NetInfoPart& part) {
  std::unique_lock lock(part.lock);
  if (part.enableCtlSpeed <= 0) return 0;
  const int32_t longDuration = part.ctlSpeedDuration;
  // The stalls are counted by calls that leave this class, so the lock is not held during them.
  lock.unlock();
  const int32_t stalls = GetVVLoadingCountByFlag(id);
  const int32_t longStalls = GetVVLoadingCountByDuration(id, longDuration);
  lock.lock();

  // While suspended, only time matters: the limit returns after the pause even if there were more
  // stalls in the meantime.
  if (!part.limiting) {
    const int64_t interval = Now() - part.stopTime;
    if (interval < kLimitPauseMs) return 0;
    part.limiting = true;
    ULogPrint(ULOG_INFO, GetName(), "we should enable limit speed, interval(%ld), ret(%d)!",
              interval, ACTION_ENABLE_SPEED_LIMIT);
    return ACTION_ENABLE_SPEED_LIMIT;
  }

  const bool tooMany = longStalls > 0 || stalls >= part.ctlSpeedCount;
  // Old stalls stay in the counts, so without this the first update after the pause would suspend
  // the limit again. One count that has grown since the last suspension is enough.
  const bool anyNew = part.mLastLoadCount < stalls || part.mLastLoadDurCount < longStalls;
  if (!tooMany || !anyNew) return 0;
  part.limiting = false;
  part.stopTime = Now();
  part.mLastLoadCount = stalls;
  part.mLastLoadDurCount = longStalls;
  ULogPrint(ULOG_INFO, GetName(),
            "we should disable limit speed, loadingCount(%d), loadingCountDur(%d)!", stalls,
            longStalls);
  ULogPrint(ULOG_INFO, GetName(), "mLastLoadCount(%d), mLastLoadDurCount(%d), ret(%d)!", stalls,
            longStalls, ACTION_DISABLE_SPEED_LIMIT);
  return ACTION_DISABLE_SPEED_LIMIT;
}

int32_t CPlaybackNetInfoController::AnalyzeNetWorkInfo(int32_t id, const PlayInfo& info) {
  constexpr int32_t kUsualScore = 9;
  constexpr int32_t kBestScore = 10;
  // A negative id, or a call too soon after the last analysis, returns the score as it stands.
  if (id < 0 || !TakeTurnToAnalyze()) return mScore;
  // With no stalls and a speed of 1600 at bitrate 1000 the sum is 9 + 1 + 1 = 11, which is cut to
  // 10.
  const int32_t score =
      std::clamp(kUsualScore + StallPoints() + DownloadPoints(id, info), 0, kBestScore);
  mScore = score;
  ULogPrint(ULOG_INFO, GetName(), "AnalyzeNetWorkInfo mScore(%d)!", score);
  return score;
}

bool CPlaybackNetInfoController::TakeTurnToAnalyze() {
  const int64_t now = Now();
  int64_t last = mLastAnalysisTime;
  // Players may update on different threads. If two see the same last time, the exchange succeeds
  // for one of them, and the other keeps the old score.
  return (last == 0 || now - last >= kAnalysisIntervalMs) &&
         mLastAnalysisTime.compare_exchange_strong(last, now);
}

int32_t CPlaybackNetInfoController::StallPoints() {
  const int32_t stalls = GetDeviceLoadingCountByInterval(kMinuteMs);
  if (stalls >= 5) return -3;
  if (stalls >= 3) return -2;
  if (stalls >= 1) return -1;
  // A quiet minute earns the extra point only if the two minutes before it were quiet too.
  return GetDeviceLoadingCountByInterval(3 * kMinuteMs) == 0 ? 1 : 0;
}

int32_t CPlaybackNetInfoController::DownloadPoints(int32_t id, const PlayInfo& info) const {
  const double bitrate = info.bitrate;
  const double speed = info.downloadSpeed;
  if (!Cache().IsDownloading(id)) {
    ULogPrint(ULOG_INFO, GetName(), "isnt downloading!");
    return -2;
  }
  // A bitrate of 0 has to be caught here, because any speed would pass the first comparison below
  // and earn the best points.
  if (bitrate <= 0 || speed < 0) {
    ULogPrint(ULOG_INFO, GetName(), "invalid bitrate(%f) or avgSpeed(%f)!", bitrate, speed);
    return -2;
  }
  if (speed >= 2 * bitrate) return 2;
  if (speed >= 1.5 * bitrate) return 1;
  if (speed >= bitrate) return -1;
  // Exactly half the bitrate already counts as the worst case.
  return speed > 0.5 * bitrate ? -3 : -4;
}

std::string CPlaybackNetInfoController::GetNetInfo(ActionContext* context) {
  NetInfoPart* part = PartOf(context, &ActionContext::netInfo, kMissingPart);
  if (!part) return {};
  std::unique_lock lock(part->lock);
  // Copied so that the text is built without the lock, since finding the network type can run a
  // callback of the application.
  const PlayInfo info = part->info;
  lock.unlock();

  const std::string fields =
      AString::format("%d,1,%d,%d,%ld,%ld,%d", GetIpListRetriesChanged(context->id),
                      NetworkTypeCode(), SaturatedInt32(info.bitrate),
                      int64_t{info.audioBytes} + info.videoBytes,
                      int64_t{info.audioDuration} + info.videoDuration, ConnectionCode(info))
          .c_str();
  return fields + ',' + std::to_string(CheckValue(fields));
}
