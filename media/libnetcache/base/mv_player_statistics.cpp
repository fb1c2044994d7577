/*
 * Keeps counters and settings per player behind one lock. Slots form a fixed table indexed by the
 * id modulo `kSlots`, so ids that differ by a multiple of it share one; records are kept by exact
 * id. Writers lock and then use `slotOf` or `recordOf`. Readers get copies from `readSlot` and
 * `readRecord`, which lock themselves and so must not be called with the lock held.
 */
#include "media/libnetcache/base/mv_player_statistics.h"

#include <utility>

#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/tools/mv_codes.h"

namespace {
constexpr CacheLogger kLog("CMVCacheManager");
}

// Needs the lock. The assignment belongs to the last operand alone: a negative id gets a spare
// slot, blanked at each use, so nothing written to it lasts.
MVPlayerStatistics::Slot& MVPlayerStatistics::slotOf(int32_t player) {
  return player >= 0 ? mSlots[player % kSlots] : mBlankSlot = {};
}

MVPlayerStatistics::Player& MVPlayerStatistics::recordOf(int32_t player) {
  return player >= 0 ? mPlayers[player] : mBlankRecord = {};
}

MVPlayerStatistics::Slot MVPlayerStatistics::readSlot(int32_t player) const {
  const std::scoped_lock lock(mLock);
  return player >= 0 ? mSlots[player % kSlots] : Slot();
}

MVPlayerStatistics::Player MVPlayerStatistics::readRecord(int32_t player) const {
  const std::scoped_lock lock(mLock);
  const auto record = mPlayers.find(player);
  return record != mPlayers.end() ? record->second : Player();
}

void MVPlayerStatistics::addBytes(int32_t player, int64_t count) {
  const std::scoped_lock lock(mLock);
  Slot& slot = slotOf(player);
  slot.periodBytes += count;
  slot.totalBytes += count;
}

int64_t MVPlayerStatistics::takePeriodBytes(int32_t player) {
  const std::scoped_lock lock(mLock);
  return std::exchange(slotOf(player).periodBytes, 0);
}

int64_t MVPlayerStatistics::totalBytes(int32_t player) const { return readSlot(player).totalBytes; }

// Overlapping downloads count once: starts at 10 and 20 with ends at 30 and 50 make 40 busy
// microseconds.
void MVPlayerStatistics::downloadStarted(int32_t player, int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  Slot& slot = slotOf(player);
  if (slot.downloads++ > 0) return;
  if (slot.busySinceUs != 0) return kLog.log(LOG_ALWAYS, "Download time comupte error at start");
  slot.busySinceUs = nowUs;
}

void MVPlayerStatistics::downloadEnded(int32_t player, int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  Slot& slot = slotOf(player);
  // A reset may have come between the start and this end.
  if (slot.downloads == 0 || --slot.downloads > 0) return;
  // `clearCounters` during a download drops the start but keeps the count, so that end adds no
  // time.
  if (slot.busySinceUs == 0) return kLog.log(LOG_ALWAYS, "Download time compute error at end");
  slot.busyUs += nowUs - std::exchange(slot.busySinceUs, 0);
}

// Cuts a running span at `nowUs` and lets it go on from there: begun at 100, it gives 50 when
// taken at 150 and 30 more at 180.
int64_t MVPlayerStatistics::takeDownloadTimeUs(int32_t player, int64_t nowUs) {
  const std::scoped_lock lock(mLock);
  Slot& slot = slotOf(player);
  if (slot.busySinceUs != 0) slot.busyUs += nowUs - std::exchange(slot.busySinceUs, nowUs);
  return std::exchange(slot.busyUs, 0);
}

void MVPlayerStatistics::setSpeed(int32_t player, double speed) {
  const std::scoped_lock lock(mLock);
  slotOf(player).speed = speed;
}

double MVPlayerStatistics::speed(int32_t player) const { return readSlot(player).speed; }

void MVPlayerStatistics::clearCounters(int32_t player) {
  const std::scoped_lock lock(mLock);
  Slot& slot = slotOf(player);
  // The number of running downloads stays, or the end of an old one could close the span of a new
  // one.
  slot = {.downloads = slot.downloads};
}

void MVPlayerStatistics::addBytesFrom(int32_t player, Origin origin, int64_t count) {
  const std::scoped_lock lock(mLock);
  // Empty until the first count, so `bytesFrom` can tell no report from a sum of 0.
  std::optional<int64_t>& bytes = recordOf(player).bytes[origin];
  bytes = bytes.value_or(0) + count;
}

std::optional<int64_t> MVPlayerStatistics::bytesFrom(int32_t player, Origin origin) const {
  return readRecord(player).bytes[origin];
}

void MVPlayerStatistics::countErrorEvent(int32_t player) {
  const std::scoped_lock lock(mLock);
  ++recordOf(player).errorEvents;
}

int32_t MVPlayerStatistics::errorEvents(int32_t player) const {
  return readRecord(player).errorEvents;
}

void MVPlayerStatistics::setSpeedSetting(int32_t player, int32_t bytesPerSecond) {
  const std::scoped_lock lock(mLock);
  recordOf(player).speedSetting = bytesPerSecond;
}

std::optional<int32_t> MVPlayerStatistics::speedSetting(int32_t player) const {
  return readRecord(player).speedSetting;
}

void MVPlayerStatistics::setTaskLimit(int32_t player, int32_t limit) {
  const std::scoped_lock lock(mLock);
  recordOf(player).taskLimit = limit;
}

int32_t MVPlayerStatistics::taskLimit(int32_t player) const { return readRecord(player).taskLimit; }

void MVPlayerStatistics::setTag(int32_t player, const std::string& text) {
  const std::scoped_lock lock(mLock);
  // Equal texts share one stored string. `tag` hands out its address, so `mTags` must keep its
  // entries, also through `reset`.
  recordOf(player).tag = mTags.insert(text).first->c_str();
}

const char* MVPlayerStatistics::tag(int32_t player) const { return readRecord(player).tag; }

// All records go, whichever player is named; counters go for that player's slot or, with
// MV_PLAYER_NONE, for every slot. Speeds stay.
void MVPlayerStatistics::reset(int32_t player) {
  const auto clear = [](Slot& slot) { slot = {.speed = slot.speed}; };
  const std::scoped_lock lock(mLock);
  mPlayers.clear();
  if (player != MV_PLAYER_NONE) return clear(slotOf(player));
  for (Slot& slot : mSlots) clear(slot);
}

void MVPlayerStatistics::setActivePlayer(int32_t player, bool active) {
  if (player == MV_PLAYER_NONE) return;
  const std::scoped_lock lock(mLock);
  mActivePlayer = player;
  mActive = active;
}

// Asking about another player also switches the flag on: after `setActivePlayer(3, false)`, 3
// gives false, then 5 gives true, and from then on 3 does too, until the next `setActivePlayer`.
bool MVPlayerStatistics::checkActivePlayer(int32_t player) {
  const std::scoped_lock lock(mLock);
  if (player == MV_PLAYER_NONE || player != mActivePlayer) mActive = true;
  return mActive;
}
