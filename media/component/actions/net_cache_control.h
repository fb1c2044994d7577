#pragma once

#include <cstdint>

// What the action controllers have the network cache do for a player. Called on the sourcers'
// threads. For a player without a source in the cache nothing happens.
class NetCacheControl {
 public:
  virtual ~NetCacheControl() = default;

  // The loaders report the addresses in use to the player's strategy.
  virtual void ReportAddresses(int32_t playerId);
  virtual void SwitchIp(int32_t playerId, int32_t waterLevelMs);
  virtual void SwitchCdnToP2p(int32_t playerId);
  virtual void SetMaxTaskNum(int32_t playerId, int32_t tasks);
  virtual bool IsDownloading(int32_t playerId);
};
