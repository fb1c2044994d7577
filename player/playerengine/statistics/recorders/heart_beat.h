#pragma once

#include <QVariant>

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>

class MXPlayerHeartBeatResponder {
 public:
  virtual ~MXPlayerHeartBeatResponder() = default;
  virtual void handlePlayerHeartBeat() = 0;
};

// A clock that the positions of the playing video drive: it beats at the first, and then at most
// once in each interval. Main thread only.
class MXPlayerHeartBeat {
 public:
  static MXPlayerHeartBeat* sharedInstance();

  // Does nothing while the switch is off.
  void p_startHeartBeat(std::shared_ptr<MXPlayerHeartBeatResponder> responder);
  void p_stopHeartBeat();
  void playingTimeChanged();

  // Off without a switch service.
  bool playerHeartBeatVantorSwitcher() const;
  // Only while the interval is 0.
  void reloadPlayerHeartBeatVantorInterval();

  int64_t beatInterval = 0;  // in seconds

 private:
  std::shared_ptr<MXPlayerHeartBeatResponder> mResponder;
  std::optional<int64_t> lastBeatDate;  // milliseconds of the steady clock
};

class MXPlayerHeartBeatAppMonitor {
 public:
  static bool isOpen() { return sIsOpen; }
  static void enableRealTimeMonitor(bool open) { sIsOpen = open; }
  static void commitPlayerHeartbeat(const QVariantMap& dimensions, const QVariantMap& measures);

 private:
  static inline std::atomic<bool> sIsOpen = true;
};
