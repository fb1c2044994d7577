/*
 * Each position change asks whether the interval has passed since the last beat, and if so calls
 * the responder. Starting supplies the responder and the interval; stopping forgets the last beat
 * too, so the first position after a restart beats at once.
 */
#include "player/playerengine/statistics/recorders/heart_beat.h"

#include "common/osal/clock_time.h"
#include "player/playerengine/base/vantor.h"
#include "player/playerengine/statistics/monitor/engine_app_monitor.h"

namespace {
constexpr char kSwitchGroup[] = "player_common_config";
constexpr int64_t kDefaultInterval = 60;
}  // namespace

MXPlayerHeartBeat* MXPlayerHeartBeat::sharedInstance() {
  static auto* clock = new MXPlayerHeartBeat;
  return clock;
}

bool MXPlayerHeartBeat::playerHeartBeatVantorSwitcher() const {
  return MXEVantor::getConfigByGroupName(kSwitchGroup, "enable_heartbeat", "true") == "true";
}

void MXPlayerHeartBeat::reloadPlayerHeartBeatVantorInterval() {
  if (beatInterval != 0) return;
  const int64_t interval = MXEVantor::integerConfig(kSwitchGroup, "interval", kDefaultInterval);
  // A configured 0 or less falls back to 60; an interval of 0 would give a beat at every position
  // change.
  beatInterval = interval > 0 ? interval : kDefaultInterval;
}

void MXPlayerHeartBeat::p_startHeartBeat(std::shared_ptr<MXPlayerHeartBeatResponder> responder) {
  if (!playerHeartBeatVantorSwitcher()) return;
  reloadPlayerHeartBeatVantorInterval();
  if (responder) mResponder = std::move(responder);
}

void MXPlayerHeartBeat::p_stopHeartBeat() {
  mResponder.reset();
  lastBeatDate.reset();
}

void MXPlayerHeartBeat::playingTimeChanged() {
  // Whole seconds are compared: with an interval of 60, a gap of 59,999 ms counts as 59 and waits,
  // while 60,000 ms beats.
  if (!mResponder || (lastBeatDate && (SteadyMs() - *lastBeatDate) / 1000 < beatInterval)) return;
  // Set before the call, so that a responder that stops the clock leaves no beat behind.
  lastBeatDate = SteadyMs();
  mResponder->handlePlayerHeartBeat();
}

void MXPlayerHeartBeatAppMonitor::commitPlayerHeartbeat(const QVariantMap& dimensions,
                                                        const QVariantMap& measures) {
  if (isOpen()) MXEngineAppMonitor::commitFamily("playHeartbeat", dimensions, measures);
}
