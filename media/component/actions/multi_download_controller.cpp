/*
 * Collects the buffer level at each half-second update and, when a window of samples is full,
 * compares its average with thresholds to choose between more tasks, more connections or one of
 * each. Attach loads the settings and opens the first window; Detach removes the sampler, after
 * which updates decide nothing. Decisions are made under the lock of the player's part and
 * gathered in an Outcome, then carried out without it. Loaders add their bytes to the same window
 * and ask how many connections a request may use.
 */
#include "media/component/actions/multi_download_controller.h"

#include <numeric>

#include "media/rezav/utils/component_utils.h"
#include "media/rezav/utils/u_log.h"

namespace {

using Figures = CPlaybackMultiDownloadController::Figures;

constexpr int32_t kSamplesPerSecond = 2;

// A setting outside its range is skipped and the part keeps the value it has. The two force
// settings are copied unchecked, but only the value 1 has an effect.
void TakeSettings(const MultiDownloadConfig& settings, MultiDownloadPart& part) {
  constexpr int32_t kMaxThreshold = 359999;
  const auto take = [](int32_t setting, int32_t least, int32_t most, int32_t& member) {
    if (setting >= least && setting <= most) member = setting;
  };
  part.forceMultiTask = settings.forceMultiTask;
  part.forceMultiConnection = settings.forceMultiConnection;
  take(settings.bufferWaterLow, 0, kMaxThreshold, part.lowThreshold);
  take(settings.bufferWaterNormal, 0, kMaxThreshold, part.normalThreshold);
  take(settings.bufferWaterHigh, 0, kMaxThreshold, part.highThreshold);
  // The fraction is cut off: 2.5 becomes 2, and 0.5 becomes 0, which makes the reference speed 0.
  if (settings.bitrateRatio > 0 && settings.bitrateRatio < 20)
    part.bitrateRatio = static_cast<int32_t>(settings.bitrateRatio);
  take(settings.detectSeconds, 1, 999, part.detectSeconds);
  take(settings.taskNumber, 1, 9, part.taskNumber);
  take(settings.multiConnCount, 1, 9, part.connectionCount);
  take(settings.multiConnThresholdKB, 1, 99999, part.connectionThresholdKB);
  take(settings.stableSeconds, 1, 3599, part.stableSeconds);
}

// Replaces the samples by an empty list and clears the download sums with them, so the level and
// the speed of a report describe the same window. The presence of the sampler also marks the part
// as attached.
void BeginWindow(MultiDownloadPart& part) {
  part.mBufferSampler.emplace();
  part.bytes = 0;
  part.downloadTime = 0;
}

// Needs at least one sample, because it divides by their number. The speed uses whole seconds:
// 3000 bytes in 1999 ms give 3000 per second, and less than 1000 ms gives 0.
Figures AveragesOf(const MultiDownloadPart& part) {
  const std::vector<int32_t>& samples = *part.mBufferSampler;
  const int64_t sum = std::accumulate(samples.begin(), samples.end(), int64_t{0});
  const int64_t seconds = part.downloadTime / 1000;
  return {SaturatedInt32(sum / std::ssize(samples)),
          seconds > 0 ? SaturatedInt32(part.bytes / seconds) : 0};
}

// Exactly on a threshold the mode stays.
DownloadMode ModeFor(const MultiDownloadPart& part, int32_t bufferWater) {
  if (bufferWater > part.normalThreshold) return MULTI_TASK_ONE_CONN_MODE;
  if (bufferWater < part.lowThreshold) return ONE_TASK_ONE_CONN_MODE;
  // Only levels from the low to the normal threshold get here, so this is false just on one of the
  // two.
  const bool between = bufferWater > part.lowThreshold && bufferWater < part.normalThreshold;
  return between ? ONE_TASK_MULTI_CONN_MODE : part.mode;
}

}  // namespace

CPlaybackMultiDownloadController::CPlaybackMultiDownloadController(ActionServices services)
    : CActionControllerBase(std::move(services)) {
  ULogPrint(ULOG_INFO, GetName(), "CPlaybackMultiDownloadController construct enter!");
}

CPlaybackMultiDownloadController::~CPlaybackMultiDownloadController() {
  ULogPrint(ULOG_INFO, GetName(), "CPlaybackMultiDownloadController release enter!");
}

MultiDownloadPart* CPlaybackMultiDownloadController::PartFor(ActionContext* context,
                                                             const char* complaint) const {
  // The result is not used here; callers go by the pointer that PartOf returns.
  Expect(context != nullptr, "context is NULL!");
  return PartOf(context, &ActionContext::multiDownload, complaint);
}

void CPlaybackMultiDownloadController::Attach(ActionContext* context, ZudGeneralConfig* config,
                                              const AMessage&) {
  MultiDownloadPart* part = PartFor(context, "Attach invalid config!");
  const IConfigEnvContext* environment = part ? EnvironmentOf(config) : nullptr;
  if (!environment) return;
  const MultiDownloadConfig settings = environment->GetMultiDownloadConfig();
  ULogPrint(ULOG_INFO, GetName(),
            "CPlaybackMultiDownloadController::Attach, bufferWaterLowThreshold(%d), "
            "detectSeconds(%d), bitrateRatio(%lf)",
            settings.bufferWaterLow, settings.detectSeconds, settings.bitrateRatio);

  const std::scoped_lock lock(part->lock);
  part->reporter = AppReporter::Of(*config);
  // Invalid settings leave the part's values as they are, but the window and the mode below still
  // start anew.
  if (settings.valid) TakeSettings(settings, *part);
  part->mode = ONE_TASK_ONE_CONN_MODE;
  // A switch made before this Attach must not have its result reported from the first window of
  // the new source.
  part->reportPending = false;
  part->referenceBufferWater = 0;
  part->referenceSpeed = 0;
  BeginWindow(*part);
}

void CPlaybackMultiDownloadController::Detach(ActionContext* context) {
  MultiDownloadPart* part = PartFor(context, "context is invalid!");
  if (!part) return;
  const std::scoped_lock lock(part->lock);
  // Sample finds no sampler from now on and returns an empty outcome, so a late update neither
  // sets a task number nor reports.
  part->mBufferSampler.reset();
  part->reporter = {};
}

void CPlaybackMultiDownloadController::UpdateEveryFrame(ActionContext* context, const PlayInfo&) {
  PartFor(context, "context is invalid!");
}

void CPlaybackMultiDownloadController::NotifyFirstFrame(ActionContext* context) {
  PartFor(context, "NotifyFirstFrame, context is invalid!");
}

int32_t CPlaybackMultiDownloadController::UpdateEvery500Ms(ActionContext* context,
                                                           const PlayInfo& info) {
  MultiDownloadPart* part = PartFor(context, "UpdateEvery500Ms, context is invalid!");
  if (!part) return 0;
  const Outcome outcome = Sample(*part, info);
  // Runs after Sample has released the lock. The listener of a report may call
  // GetMultiDownloadInfo, which takes that same lock. The task number goes out before the reports,
  // so the application hears of a switch after the cache does.
  if (outcome.taskNumber) Cache().SetMaxTaskNum(context->id, *outcome.taskNumber);
  for (const Statistic& report : outcome.reports) NotifyMultiStatistic(part, report);
  return 0;
}

CPlaybackMultiDownloadController::Outcome CPlaybackMultiDownloadController::Sample(
    MultiDownloadPart& part, const PlayInfo& info) const {
  const std::scoped_lock lock(part.lock);
  if (!Expect(part.mBufferSampler.has_value(), "UpdateEvery500Ms, mBufferSampler is NULL!"))
    return {};
  part.mBufferSampler->push_back(info.BufferWater());
  // With detectSeconds 10 this waits for 20 samples; until then nothing is decided.
  if (std::ssize(*part.mBufferSampler) < part.detectSeconds * kSamplesPerSecond) return {};
  const Figures average = AveragesOf(part);
  // Only after the averages have been taken, since it clears what they are made from.
  BeginWindow(part);

  Outcome outcome;
  // Handled before the mode is chosen, because a new switch below sets the flag again for its own
  // result. This report therefore always belongs to the switch of an earlier window.
  if (std::exchange(part.reportPending, false)) {
    const Figures reference{part.referenceBufferWater, part.referenceSpeed};
    outcome.reports.push_back({SWITCH_RESULT, average, reference, GetTimeMs()});
  }
  // Forced tasks win over forced connections. With only the connections forced the mode is never
  // changed, and GetMultiDownloadInfo applies the setting by itself.
  if (part.forceMultiTask == 1) {
    ForceMultiTask(part, average, outcome);
  } else if (part.forceMultiConnection != 1) {
    FollowBuffer(part, average, info.bitrate, outcome);
  }
  return outcome;
}

void CPlaybackMultiDownloadController::ForceMultiTask(MultiDownloadPart& part, Figures average,
                                                      Outcome& outcome) {
  // The mode stays in place after the first full window, so the task number is set and reported
  // once per Attach.
  if (std::exchange(part.mode, MULTI_TASK_ONE_CONN_MODE) == MULTI_TASK_ONE_CONN_MODE) return;
  part.reportPending = true;
  // Kept as the state before the switch, against which the next window's result is reported.
  part.referenceBufferWater = average.bufferWater;
  part.referenceSpeed = average.speed;
  outcome.taskNumber = part.taskNumber;
  outcome.reports.push_back({SWITCH_FORCED_MULTI_TASK, average, average, GetTimeMs()});
}

void CPlaybackMultiDownloadController::FollowBuffer(MultiDownloadPart& part, Figures average,
                                                    float bitrate, Outcome& outcome) const {
  const DownloadMode mode = ModeFor(part, average.bufferWater);
  if (std::exchange(part.mode, mode) == mode) return;
  part.reportPending = true;
  const auto change = [&](SwitchType type, int32_t taskNumber, int32_t threshold) {
    // The speed is bitrate times the whole ratio: 1000 and 2 give 2000. It only goes into the
    // report and plays no part in the choice of the mode.
    const int32_t speed = SaturatedInt32(double{bitrate} * part.bitrateRatio);
    outcome.taskNumber = taskNumber;
    outcome.reports.push_back({type, average, {threshold, speed}});
  };
  switch (mode) {
    case MULTI_TASK_ONE_CONN_MODE:
      ULogPrint(ULOG_INFO, GetName(),
                "UpdateEvery500Ms, avgBufferWater=%d, NormalThreshold=%d, switch to "
                "MULTI_TASK_ONE_CONN_MODE! taskNumber=%d",
                average.bufferWater, part.normalThreshold, part.taskNumber);
      return change(SWITCH_TO_MULTI_TASK, part.taskNumber, part.normalThreshold);
    case ONE_TASK_MULTI_CONN_MODE:
      ULogPrint(ULOG_INFO, GetName(),
                "UpdateEvery500Ms, avgBufferWater=%d, NormalThreshold=%d, LowThreshold=%d, switch "
                "to ONE_TASK_MULTI_CONN_MODE! taskNumber=1",
                average.bufferWater, part.normalThreshold, part.lowThreshold);
      return change(SWITCH_TO_MULTI_CONN, 1, part.normalThreshold);
    case ONE_TASK_ONE_CONN_MODE:
      ULogPrint(ULOG_INFO, GetName(),
                "UpdateEvery500Ms, avgBufferWater=%d, LowThreshold=%d, switch to "
                "ONE_TASK_ONE_CONN_MODE! taskNumber=1",
                average.bufferWater, part.lowThreshold);
      return change(SWITCH_TO_ONE_TASK, 1, part.lowThreshold);
  }
}

void CPlaybackMultiDownloadController::AddDownloadBytes(ActionContext* context, int32_t,
                                                        int32_t bytes, int32_t milliseconds) {
  MultiDownloadPart* part = PartFor(context, "context is invalid!");
  if (!part) return;
  const std::scoped_lock lock(part->lock);
  // Bytes and times of all loaders are summed, so downloads that overlap give the speed of one,
  // not their total: twice 1000 bytes in 1000 ms are 2000 bytes in 2 seconds, or 1000 per second.
  part->bytes += bytes;
  part->downloadTime += milliseconds;
}

void CPlaybackMultiDownloadController::GetMultiDownloadInfo(ActionContext* context,
                                                            const std::string&, int32_t length,
                                                            int32_t* connections) {
  MultiDownloadPart* part = PartFor(context, "context is invalid!");
  // Leaves `*connections` unwritten, so the caller's own starting value stands.
  if (!part) return;
  const std::scoped_lock lock(part->lock);
  // The length must exceed the threshold: at 10 KB a request of 10240 bytes still gets one
  // connection, and 10241 gets several.
  const bool worthIt =
      part->mode == ONE_TASK_MULTI_CONN_MODE && length > part->connectionThresholdKB * 1024;
  *connections = part->forceMultiConnection == 1 || worthIt ? part->connectionCount : 1;
}

void CPlaybackMultiDownloadController::NotifyMultiStatistic(MultiDownloadPart* part,
                                                            const Statistic& statistic) const {
  if (!Expect(part,
              "CPlaybackMultiDownloadController::NotifyMultiStatistic downloadContext is NULL!"))
    return;
  SMsg msg(MSG_MULTI_DOWNLOAD_SWITCH);
  msg.param.setInt32("switch type", statistic.type);
  msg.param.setInt32("average bufferWater", statistic.average.bufferWater);
  msg.param.setInt32("average speed", statistic.average.speed);
  msg.param.setInt32("reference bufferWater", statistic.reference.bufferWater);
  msg.param.setInt32("reference speed", statistic.reference.speed);
  msg.param.setInt64("switch time", statistic.switchTime);
  PostAppMsg(part, msg);
}

void CPlaybackMultiDownloadController::PostAppMsg(MultiDownloadPart* part, SMsg& msg) const {
  if (!Expect(part, "CPlaybackMultiDownloadController::PostAppMsg downloadContext is NULL!"))
    return;
  // The reporter is copied under the lock and used after its release, so the listener can call
  // back into this controller. A Detach in between clears the part's reporter but not this copy.
  std::unique_lock lock(part->lock);
  const AppReporter reporter = part->reporter;
  lock.unlock();
  Expect(reporter.Post(msg), "CPlaybackMultiDownloadController::PostAppMsg invalid post param!");
}
