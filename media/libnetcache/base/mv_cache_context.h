#pragma once

#include <cstdint>
#include <memory>

#include "media/libnetcache/base/mv_cache_queue.h"
#include "media/libnetcache/base/mv_player_statistics.h"
#include "media/libnetcache/extcache/external_storage.h"
#include "media/libnetcache/extcache/memory_pool.h"
#include "media/libnetcache/tools/mv_cache_config.h"
#include "media/libnetcache/url/url_parser_manager.h"

using MVMemoryPool = CMVMemoryPool<CMVCacheQueue>;

// What sources and controllers use of the cache. Whoever holds it keeps all of it alive, also when
// the cache is finished meanwhile. Any thread. A new one works as it is, without the manager: with
// the default settings, an empty pool, no parsers and storages that keep nothing.
struct MVCacheContext {
  // A queue of the pool, ready for `initQueue`. It goes back with its last reference, and must not
  // outlive this context.
  std::shared_ptr<CMVCacheQueue> allocQueue(int32_t sourceId, MVSource* owner) const;
  // The speed limit that the player's loads begin with, in bytes per second; -1 for none.
  int32_t initialSpeed(int32_t playerId) const;

  MVCacheConfig config{};
  const std::shared_ptr<MVMemoryPool> pool = std::make_shared<MVMemoryPool>();
  external_storage_t storage{};
  external_storage_t preloadStorage{};
  // These two stay from one start of the cache to the next.
  std::shared_ptr<UrlParserManager> parsers = std::make_shared<UrlParserManager>();
  std::shared_ptr<MVPlayerStatistics> players = std::make_shared<MVPlayerStatistics>();
};

using MVCacheContextRef = std::shared_ptr<MVCacheContext>;
