/*
 * Keeps sources in slots whose index is the id. An id goes through `reserve`, `put`, `take` and
 * `free`, and slots are never removed, so ids stay valid. The searches work on a copy from `all`,
 * so a source may be released meanwhile, but its reference keeps it alive.
 */
#include "media/libnetcache/manager/source_table.h"

#include <algorithm>
#include <ranges>
#include <utility>

int32_t SourceTable::reserve(bool fresh) {
  const std::scoped_lock lock(mLock);
  // With slots 1 and 3 free out of 0 to 4, this finds 1; with `fresh` it appends slot 5.
  auto slot = fresh ? mSlots.end() : std::ranges::find(mSlots, false, &Slot::reserved);
  if (slot == mSlots.end()) slot = mSlots.emplace(slot);
  slot->reserved = true;
  return static_cast<int32_t>(slot - mSlots.begin());
}

void SourceTable::put(int32_t id, MVRefPtr<MVSource> source) {
  const std::scoped_lock lock(mLock);
  mSlots[id].source = std::move(source);
}

MVRefPtr<MVSource> SourceTable::take(int32_t id) {
  const std::scoped_lock lock(mLock);
  // Moving leaves the slot empty, so `get` gives null while the caller closes the source outside
  // the lock.
  return std::move(mSlots[id].source);
}

void SourceTable::free(int32_t id) {
  const std::scoped_lock lock(mLock);
  mSlots[id].reserved = false;
}

MVRefPtr<MVSource> SourceTable::get(int32_t id) const {
  const std::scoped_lock lock(mLock);
  return id >= 0 && id < std::ssize(mSlots) ? mSlots[id].source : nullptr;
}

int32_t SourceTable::size() const {
  const std::scoped_lock lock(mLock);
  return static_cast<int32_t>(mSlots.size());
}

SourceTable::Sources SourceTable::all() const {
  const std::scoped_lock lock(mLock);
  Sources sources;
  for (int32_t id = 0; id < std::ssize(mSlots); ++id) {
    if (mSlots[id].source) sources.emplace_back(id, mSlots[id].source);
  }
  return sources;
}

int32_t SourceTable::findPreloading(const std::string& fileId) const {
  const Sources sources = all();
  // Going backwards makes the newest source win when several preload the same content.
  for (const auto& [id, source] : std::views::reverse(sources)) {
    MVMessage query;
    // The preset can't be mistaken for a match if a source leaves the field alone.
    query.setInt32("playerid", MV_PLAYER_NONE);
    query.setString("fileid", "");
    if (source->getInfo(query) != 0) continue;
    if (query.int32Or("playerid", 0) == MV_PLAYER_PRELOAD && query.stringOr("fileid") == fileId)
      return id;
  }
  return -1;
}

MVRefPtr<MVSource> SourceTable::findOfPlayer(int32_t playerId) const {
  const std::vector<MVRefPtr<MVSource>> sources = allOfPlayer(playerId);
  return sources.empty() ? nullptr : sources.front();
}

std::vector<MVRefPtr<MVSource>> SourceTable::allOfPlayer(int32_t playerId) const {
  std::vector<MVRefPtr<MVSource>> found;
  for (const auto& [id, source] : all()) {
    MVMessage query;
    query.setInt32("playerid", MV_PLAYER_NONE);
    if (source->getInfo(query) == 0 && query.int32Or("playerid", 0) == playerId)
      found.push_back(source);
  }
  return found;
}

MVRefPtr<MVSource> SourceTable::findRunning(int32_t playerId) const {
  MVRefPtr<MVSource> playlist;
  for (const auto& [id, source] : all()) {
    MVMessage query;
    query.setInt32("playerid", MV_PLAYER_NONE);
    query.setInt32("is_running", 0);
    query.setInt32("is_m3u8", 0);
    if (source->getInfo(query) != 0) continue;
    if (query.int32Or("playerid", 0) != playerId || query.int32Or("is_running", 0) == 0) continue;
    if (query.int32Or("is_m3u8", 0) == 0) return source;
    // Overwritten by each later playlist, so the last one remains if no other open source turns
    // up.
    playlist = source;
  }
  return playlist;
}
