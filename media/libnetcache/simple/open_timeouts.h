#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "media/libnetcache/tools/mv_cache_config.h"

// How long each try to reach one kind of server may take.
class ConnectTimeouts {
 public:
  // `list` holds seconds, separated by ','. Without any, there is one try of `fallbackMs`.
  ConnectTimeouts(std::string_view list, int64_t fallbackMs, int64_t leastMs);

  int64_t currentMs() const { return mMs[mPosition]; }
  // False when that was the last try.
  bool next();

 private:
  std::vector<int64_t> mMs;
  size_t mPosition = 0;
};

// The limits of the wait for a file's size.
struct OpenTimeouts {
  static OpenTimeouts read(const MVCacheConfig& config, bool ads);

  ConnectTimeouts scheduler;
  ConnectTimeouts cdn;  // and the proxy
  int64_t totalMs;
};
