/*
 * Keeps the application's callbacks in one atomic pointer each and forwards the cache's questions
 * to them, with a fixed answer where none is set. Each call copies the pointer first, so a setter
 * that runs meanwhile can't turn it null between the test and the call. A replaced callback may
 * still be running when its setter returns.
 */
#include "media/libnetcache/tools/mv_callbacks.h"

#include <atomic>

namespace {
// In KB: 256 * 1024 is 262144 KB, that is 256 MB.
constexpr int64_t kAssumedFreeMemoryKb = 256 * 1024;
constexpr int32_t kMaxPcdnAnswer = 511;

std::atomic<mvcache_httpdns_resolver> gResolver{nullptr};
std::atomic<mvcache_free_memory_callback> gFreeMemory{nullptr};
std::atomic<mvcache_network_type_callback> gNetworkType{nullptr};
std::atomic<mvcache_pcdn_command_callback> gPcdnCommand{nullptr};
std::atomic<mvcache_pcdn_query_callback> gPcdnQuery{nullptr};
}  // namespace

void mvcache_set_httpdns_resolver(mvcache_httpdns_resolver resolver) { gResolver = resolver; }

int32_t mvcache_httpdns_resolve(const char* host, char* addresses, int32_t size) {
  const mvcache_httpdns_resolver resolver = gResolver;
  return resolver ? resolver(host, addresses, size) : -1;
}

void mvcache_set_free_memory_callback(mvcache_free_memory_callback callback) {
  gFreeMemory = callback;
}

int64_t mvcache_get_free_memory_kb() {
  const mvcache_free_memory_callback callback = gFreeMemory;
  return callback ? callback() : kAssumedFreeMemoryKb;
}

void mvcache_set_network_type_callback(mvcache_network_type_callback callback) {
  gNetworkType = callback;
}

std::string mvcache_get_network_type() {
  const mvcache_network_type_callback callback = gNetworkType;
  if (!callback) return "NONE";
  // Stays empty when the callback writes nothing; "NONE" stands only for a callback that isn't
  // set.
  std::string type;
  callback(type);
  return type;
}

void mvcache_set_pcdn_callbacks(mvcache_pcdn_command_callback command,
                                mvcache_pcdn_query_callback query) {
  gPcdnCommand = command;
  gPcdnQuery = query;
}

void mvcache_pcdn_command(const char* command, const char* argument) {
  if (const mvcache_pcdn_command_callback callback = gPcdnCommand) callback(command, argument);
}

std::string mvcache_pcdn_query(const char* name, const char* parameters) {
  const mvcache_pcdn_query_callback callback = gPcdnQuery;
  if (!callback) return {};
  // 512 zeroed bytes, of which the callback is offered 511: the last one stays 0 and ends the text
  // even if the callback fills all it was offered.
  char answer[kMaxPcdnAnswer + 1] = {};
  callback(name, parameters, answer, kMaxPcdnAnswer);
  return answer;
}
