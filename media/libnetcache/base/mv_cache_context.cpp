/*
 * Takes queues from the context's pool and works out the speed limit that a player's loads begin
 * with.
 */
#include "media/libnetcache/base/mv_cache_context.h"

std::shared_ptr<CMVCacheQueue> MVCacheContext::allocQueue(int32_t sourceId, MVSource* owner) const {
  std::shared_ptr<CMVCacheQueue> queue = pool->getQueue();
  queue->assign(sourceId, owner, config);
  return queue;
}

int32_t MVCacheContext::initialSpeed(int32_t playerId) const {
  if (playerId < 0) return -1;
  const int32_t own = players->speedSetting(playerId).value_or(-1);
  // A setting of 0 counts as unset.
  return own > 0 ? own : config.getInt32("initial_speed", -1);
}
