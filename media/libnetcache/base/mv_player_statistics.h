#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "media/libnetcache/tools/mv_clock.h"

// What the cache knows of each player: loaders report, players read. Any thread. Reports for a
// negative id are ignored, and it reads like a player that has reported nothing.
class MVPlayerStatistics {
 public:
  enum Origin { kStorage, kDirect, kPeer };

  // These are kept in 128 slots: ids that differ by a multiple of that share one.
  void addBytes(int32_t player, int64_t count);
  int64_t takePeriodBytes(int32_t player);
  int64_t totalBytes(int32_t player) const;
  void downloadStarted(int32_t player, int64_t nowUs = mv_steady_us());
  void downloadEnded(int32_t player, int64_t nowUs = mv_steady_us());
  // How long at least one download ran since this was last asked.
  int64_t takeDownloadTimeUs(int32_t player, int64_t nowUs = mv_steady_us());
  void setSpeed(int32_t player, double speed);
  double speed(int32_t player) const;
  // All of the above but the number of running downloads.
  void clearCounters(int32_t player);

  // These are kept by the whole id.
  void addBytesFrom(int32_t player, Origin origin, int64_t count);
  std::optional<int64_t> bytesFrom(int32_t player, Origin origin) const;
  void countErrorEvent(int32_t player);
  int32_t errorEvents(int32_t player) const;
  void setSpeedSetting(int32_t player, int32_t bytesPerSecond);
  std::optional<int32_t> speedSetting(int32_t player) const;
  void setTaskLimit(int32_t player, int32_t limit);
  int32_t taskLimit(int32_t player) const;
  void setTag(int32_t player, const std::string& text);
  // What the player wants added to the user agent; null for nothing. Valid as long as this object.
  const char* tag(int32_t player) const;

  // Forgets what is kept by id, for all players, and the player's slot but for its speed. With -1,
  // that of every slot.
  void reset(int32_t player);

  // Whether the player's last transfer went through the peer-assisted proxy. One player is
  // remembered; asking for another gives true and makes it true for the remembered one as well.
  void setActivePlayer(int32_t player, bool active);
  bool checkActivePlayer(int32_t player);

 private:
  struct Slot {
    int64_t periodBytes = 0;
    int64_t totalBytes = 0;
    double speed = 0;
    int32_t downloads = 0;  // that run now
    int64_t busyUs = 0;
    int64_t busySinceUs = 0;  // 0 while idle
  };
  struct Player {
    std::array<std::optional<int64_t>, kPeer + 1> bytes;  // by Origin
    int32_t errorEvents = 0;
    std::optional<int32_t> speedSetting;
    int32_t taskLimit = 1;
    const char* tag = nullptr;  // in mTags
  };
  static constexpr int32_t kSlots = 128;

  // These need mLock. A negative id gets a blank that nobody reads.
  Slot& slotOf(int32_t player);
  Player& recordOf(int32_t player);
  // These take it.
  Slot readSlot(int32_t player) const;
  Player readRecord(int32_t player) const;

  mutable std::mutex mLock;  // guards all others
  std::array<Slot, kSlots> mSlots;
  std::map<int32_t, Player> mPlayers;
  Slot mBlankSlot;
  Player mBlankRecord;
  std::set<std::string> mTags;  // only grows: callers keep pointers into it
  int32_t mActivePlayer = -1;
  bool mActive = true;
};
