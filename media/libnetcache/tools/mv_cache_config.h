#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "media/libnetcache/tools/mv_message.h"

// All tunables of the network cache, by name. It starts with the defaults. Any thread; a reader
// sees all of one change or nothing of it. A key is always read and written with the same type.
class MVCacheConfig {
 public:
  MVCacheConfig();

  // Overwrites the fallbacks in `request` with what is stored. -1 when no key of it is stored.
  int32_t getConfig(MVMessage& request) const;
  // Returns 0.
  int32_t setConfig(const MVMessage& changes);

  // One value, or `fallback` when none of this type is stored.
  int32_t getInt32(std::string_view key, int32_t fallback) const;
  int64_t getInt64(std::string_view key, int64_t fallback) const;
  double getDouble(std::string_view key, double fallback) const;
  std::string getString(std::string_view key, std::string fallback = {}) const;

 private:
  mutable std::mutex mLock;
  MVMessage mSettings;
};
