/*
 * Holds the cache's tunables in one message behind one lock. The constructor fills it with the
 * defaults, changes are appended to it later, and lookups by key or by whole request read from it.
 * Since the lock is held for a complete call, a request with several keys can't mix values from
 * before and after a change.
 */
#include "media/libnetcache/tools/mv_cache_config.h"

#include <utility>

namespace {
// Keys must be spelled exactly as here, odd capitals and underscores included, or a lookup misses
// the default.
constexpr std::pair<const char*, const char*> kTextDefaults[] = {
    {"MV_STREAM_HOME_DIRECTORY", "/sdcard/mirvo"},
    {"User-Agent", "mirvo-pellano"},
    {"Domain-After-Net-Changed", ""},
};

// Times are in milliseconds.
constexpr std::pair<const char*, int32_t> kNumberDefaults[] = {
    {"Download-Threads", 8},
    {"Cache-Memory-Reserved", 16},
    {"DNS-Timeout", 3000},
    {"DNS-Retry-Times", 10},
    {"Connect-Retry-Times", 4},
    {"TCP-Connection-Timeout", 4000},
    {"TCP-Read-Timeout", 2000},
    {"TCP-Write-Timeout", 2000},
    {"DNS-Expire-Time", 600000},
    {"MVS-Read-Timeout", 200},
    {"Thread-Abort-Timeout", 4000},
    {"Mem-Alloc-Free-Ratio", 10},
    {"MV-stream-read-timeout", 1000000},
    {"Stream-Open_Timeout", 10000},
    {"Queue-Max_size", 32},
    {"KS-Open_Timeout", 10000},
    {"CDN-Conn_Timeout", 20000},
    {"CDN-Read_Timeout", 10000},
    {"Multi-CDN_Enable", 0},
    {"Multi-Task_Number", 1},
    {"BiteRate_Rate", 100},
    {"MemFree-Using_rate", 40},
    {"Download-Using_simple", 1},
    {"Download-Using_simple_rtmpe", 1},
    {"fast_mode_extarnal_size_mb", 0},
    {"buffer_control", 0},
    {"disable_limit_p2p", 0},
    {"retry_times", 60},
    {"max_redirect_times", 20},
};

// Kept out of the table above because it is stored as an int64: it has to be read with getInt64,
// and getInt32 would give the caller's fallback.
constexpr int64_t kDefaultTotalTimeoutMs = 120000;
}  // namespace

MVCacheConfig::MVCacheConfig() {
  // A stored default beats the fallback that a caller passes: getInt32("DNS-Timeout", 5000) gives
  // 3000 until setConfig changes it. The fallback counts only for keys that are in neither table
  // and were not set.
  for (const auto& [key, text] : kTextDefaults) mSettings.setString(key, text);
  for (const auto& [key, number] : kNumberDefaults) mSettings.setInt32(key, number);
  mSettings.setInt64("total_timeout_ms", kDefaultTotalTimeoutMs);
}

int32_t MVCacheConfig::getConfig(MVMessage& request) const {
  const std::scoped_lock lock(mLock);
  return request.fillFrom(mSettings);
}

int32_t MVCacheConfig::setConfig(const MVMessage& changes) {
  const std::scoped_lock lock(mLock);
  return mSettings.append(changes);
}

int32_t MVCacheConfig::getInt32(std::string_view key, int32_t fallback) const {
  const std::scoped_lock lock(mLock);
  return mSettings.int32Or(key, fallback);
}

int64_t MVCacheConfig::getInt64(std::string_view key, int64_t fallback) const {
  const std::scoped_lock lock(mLock);
  return mSettings.int64Or(key, fallback);
}

double MVCacheConfig::getDouble(std::string_view key, double fallback) const {
  const std::scoped_lock lock(mLock);
  return mSettings.doubleOr(key, fallback);
}

std::string MVCacheConfig::getString(std::string_view key, std::string fallback) const {
  const std::scoped_lock lock(mLock);
  return mSettings.stringOr(key, std::move(fallback));
}
