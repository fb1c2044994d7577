#pragma once

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "media/streams/interfaces/data_source.h"
#include "player/corvaplayer/facade/events/player_event.h"
#include "player/corvaplayer/instance/corva_player_interface.h"

// What a facade knows of one data source. Read and changed in place, under the pool's mApiLock.
struct PlayerInstance {
  enum PrepareStep : int32_t { kReportedPrepared = 1, kReportedBuffered = 2 };

  int32_t id = -1;
  std::string url{};
  Owned<CorvaPlayerInterface> instance{};  // null until the source is made active or prepared
  bool firstFrameReported = false;
  bool nextPreloaded = false;
  int32_t prepareFlags = 0;
  bool preparedByApp = false;  // until then its events are cached
  bool preparedNotified = false;
  bool preparePerformed = false;  // ahead of time, by a preload
  bool dataSourceSet = false;
  int32_t renewalsQueued = 0;  // above 0, events are those of an engine that was stopped
  int64_t cachedDuration = 0;
  std::vector<PlayerEvent> cachedEvents{};
};

// A facade's data sources by id, and its locks: mListenerLock before mApiLock before the table's.
// Records stay where they are, and are added and removed only under mApiLock.
class InstancePool final : public IInstancePool {
 public:
  // The handler outlives the instances.
  explicit InstancePool(IPlayerNotify* notifyHandler) : mpNotifyHandler(notifyHandler) {}
  ~InstancePool() override;

  // Bound to the notify handler, but in no record yet. Null when it can't be made.
  Owned<CorvaPlayerInterface> createPlayer(int32_t id);
  static void releasePlayer(Owned<CorvaPlayerInterface> instance);

  int32_t addInstance(PlayerInstance record);
  // With its instance and its data source.
  int32_t delInstance(int32_t id);
  int32_t release();

  bool hasInstance(int32_t id) const;
  // Null when there is none.
  PlayerInstance* getInstance(int32_t id);
  PlayerInstance* getNextInstance(int32_t id);
  CorvaPlayerInterface* getPlayer(int32_t id);
  CorvaPlayerInterface* getPlayerAt(int32_t index);
  int32_t getInstanceCount() const;
  CDataSourceManager* getDataSourceManager() const { return mpDataSourceManager; }

  std::recursive_mutex mApiLock;
  std::recursive_mutex mListenerLock;

 private:
  bool HoldsInstance(int32_t id) const override { return hasInstance(id); }

  CDataSourceManager* const mpDataSourceManager = CDataSourceManager::GetInstance();
  IPlayerNotify* const mpNotifyHandler;
  mutable std::mutex mTableLock;  // never held while the manager or an instance is called
  std::map<int32_t, PlayerInstance> mInstances;
};
