/*
 * Pairs the queue and controller of a CMVGeneralSource in one object with one lifetime, and offers
 * its files a logger and a maker of messages with one entry.
 */
#pragma once

// What the files of CMVGeneralSource share.

#include "media/libnetcache/general/mv_general_load_controller.h"
#include "media/libnetcache/source/mv_general_cache_queue.h"
#include "media/libnetcache/source/mv_general_source.h"
#include "media/libnetcache/tools/cache_log.h"

constexpr CacheLogger kGeneralLog("CMVGeneralSource");

struct CMVGeneralSource::Loader {
  static constexpr int32_t kFirstQueueSizeMb = 5;

  Loader(const MVCacheContextRef& context, int32_t playerId, IMVLoadListener& source)
      : queue(context, playerId, kFirstQueueSizeMb, source),
        controller(context, playerId, queue, source) {}

  // Must stay ahead of the controller, which holds on to it: members are built in this order and
  // destroyed in reverse.
  CMVGeneralCacheQueue queue;
  CMVGeneralLoadController controller;
};

inline MVMessage MessageWith(const char* key, int32_t value) {
  MVMessage message;
  message.setInt32(key, value);
  return message;
}
