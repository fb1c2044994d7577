#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "media/libnetcache/base/mv_source.h"

// The cache's sources by id. Any thread; sources are asked without the lock.
class SourceTable {
 public:
  // Keeps the lowest free id, or with `fresh` one that was never used, for `put` or `free`.
  int32_t reserve(bool fresh);
  void put(int32_t id, MVRefPtr<MVSource> source);
  // The id stays reserved, so that what a closing source reports isn't taken for another's.
  MVRefPtr<MVSource> take(int32_t id);
  void free(int32_t id);

  // Null for a bad id.
  MVRefPtr<MVSource> get(int32_t id) const;
  int32_t size() const;

  // The id of the last source that preloads this content, or -1.
  int32_t findPreloading(const std::string& fileId) const;
  // These give null when there is none.
  MVRefPtr<MVSource> findOfPlayer(int32_t playerId) const;
  std::vector<MVRefPtr<MVSource>> allOfPlayer(int32_t playerId) const;
  // The player's first open source that isn't a playlist's, else its last open one.
  MVRefPtr<MVSource> findRunning(int32_t playerId) const;

 private:
  struct Slot {
    bool reserved = false;
    MVRefPtr<MVSource> source{};
  };

  using Sources = std::vector<std::pair<int32_t, MVRefPtr<MVSource>>>;

  // By id. Each playlist ever fetched has left a gap, so these are few among many slots.
  Sources all() const;

  mutable std::mutex mLock;
  std::vector<Slot> mSlots;
};
