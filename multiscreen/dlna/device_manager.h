#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "multiscreen/dlna/device_delegate.h"
#include "multiscreen/dlna/device_timer.h"
#include "multiscreen/dlna/dmr_device.h"

namespace dlna {

// The latest cast. It is never cleared.
struct PlayingMedia {
  enum State : int32_t {
    kRecorded = 0,   // "SetAVTransportURI" is about to be sent
    kRequested = 1,  // it is under way
    kCompleted = 2,  // it has ended, well or not
  };

  std::string uri;
  int32_t state = kRecorded;
  int64_t duration = 0;  // seconds; 0 when not known
};

// The renderers that are there, the one that is cast to, the last few that were seen, and what is
// being cast. Any thread may call. No two of its locks are held together, and none while the
// delegate, the history's writer or the stack is called. The int results are always 0.
class DmrDeviceManager {
 public:
  static constexpr size_t kMostDevices = 16;
  static constexpr size_t kMostRemembered = 4;

  // The one that the control point uses. It is never destroyed.
  static DmrDeviceManager* GetInstance();

  // Not owned. It must outlive the calls that are under way.
  void SetDelegate(DlnaDeviceDelegeate* delegate) { mDelegate = delegate; }
  DlnaDeviceDelegeate* GetDelegate() const { return mDelegate; }

  // Lists a renderer, or updates the entry it has.
  int AddDevice(DmrDevice renderer);
  // Remembers it too.
  int AddDeviceFromText(const std::string& deviceText, int32_t origin);

  std::optional<DmrDevice> FindDevice(const std::string& udn) const;
  std::optional<DmrDevice> FindDeviceByName(const std::string& friendlyName) const;
  bool IsLocationKnown(const std::string& location) const;
  std::vector<DmrDevice> CopyDevices() const;
  // To read the list in place. No other operation may be called in between.
  void Lock() const { mListLock.lock(); }
  const std::vector<DmrDevice>& LockedDevices() const { return mDevices; }
  void Unlock() const { mListLock.unlock(); }

  // Each removes the first that matches, reports it, and ends its being the current renderer.
  void RemoveDeviceByUdn(const std::string& udn);
  void RemoveDeviceByControlUrl(const std::string& url);
  int RemoveDevice(const DmrDevice& renderer);
  // These three leave the current renderer alone.
  void RemoveDeviceByAddress(const std::string& ip, const std::string& port);
  void RemoveStaleDevices(int64_t now = WallClockSeconds());
  // Reports nothing.
  void ClearDevices();

  // The current renderer is a copy: it does not follow its entry. False, and no change, when the
  // UDN is not listed.
  bool SetCurrentDevice(const std::string& udn);
  void SetCurrentDeviceRecord(const DmrDevice* renderer);
  std::optional<DmrDevice> CopyCurrentDevice() const;

  // Without a uri the old one stays. A duration of 0 keeps the old one too, unless the call records
  // a new cast: a uri with kRecorded.
  void SetPlayingMedia(const std::optional<std::string>& uri, int32_t state, int64_t duration);
  // Stores kCompleted, unless another cast has been recorded meanwhile.
  void CompletePlayingMedia(const std::string& uri);
  PlayingMedia GetPlayingMedia() const;

  int RememberDevice(const DmrDevice* renderer);
  // Nothing for null. Otherwise remembers the entries of the text and probes the history.
  int LoadHistory(const char* text);
  // Those that answer are listed.
  int ProbeHistoryDevices();
  // An empty history gives the empty text and is not written, so that a saved one survives.
  std::string SaveHistory();
  void ClearHistory();

  // Switching off waits for the timer's thread.
  void EnableAutoClean(bool on);
  // Those that take no connection are removed.
  void ProbeListedDevices();

 private:
  using Match = std::function<bool(const DmrDevice&)>;
  struct Reports {
    std::optional<DmrDeviceInfo> removed = {};
    std::optional<DmrDeviceInfo> added = {};
  };
  enum class Current { kFollowsRemoval, kStays };

  // Needs the list lock.
  Reports insertOrUpdate(DmrDevice renderer);
  std::optional<DmrDevice> findFirst(const Match& matches) const;
  void removeFirst(const Match& matches, Current current = Current::kFollowsRemoval);
  void report(const Reports& reports) const;
  std::vector<DmrDevice> copyHistory() const;

  std::atomic<DlnaDeviceDelegeate*> mDelegate = nullptr;

  mutable std::mutex mListLock;
  std::vector<DmrDevice> mDevices;  // one that is seen again moves to the end
  std::optional<DmrDevice> mCurrent;

  mutable std::mutex mHistoryLock;
  std::vector<DmrDevice> mHistory;  // oldest first

  mutable std::mutex mPlayingLock;
  PlayingMedia mPlaying;

  std::mutex mTimerLock;
  std::unique_ptr<DlnaDeviceTimer> mTimer;  // last: its thread uses the others
};

}  // namespace dlna
