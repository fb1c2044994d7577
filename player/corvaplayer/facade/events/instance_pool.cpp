#include "player/corvaplayer/facade/events/instance_pool.h"

namespace {
PlayerLog Log() { return PlayerLog::OfThread(kInterfaceTag); }
}  // namespace

InstancePool::~InstancePool() {
  Log().verbose("%s enter", "~InstancePool");
  CDataSourceManager::ReleaseInstance();
  Log().verbose("%s exit", "~InstancePool");
}

Owned<CorvaPlayerInterface> InstancePool::createPlayer(int32_t id) {
  Log().verbose("%s enter, id is:[%d]", __func__, id);
  Owned<CorvaPlayerInterface> instance = CorvaPlayerInterface::create();
  if (instance) instance->setListener(mpNotifyHandler, id);
  return instance;
}

void InstancePool::releasePlayer(Owned<CorvaPlayerInterface> instance) {
  Log().verbose("%s enter", __func__);
  if (!instance) return;
  instance->stop();
  instance->reset();
  instance->release();
}

int32_t InstancePool::addInstance(PlayerInstance record) {
  Log().verbose("%s enter", __func__);
  const int32_t id = record.id;
  const std::scoped_lock lock(mTableLock);
  if (mInstances.try_emplace(id, std::move(record)).second) return PLAYER_OK;
  Log().error("PlayerInstance alread exit(id:%d)", id);
  return PLAYER_ALREADY_EXISTS;
}

int32_t InstancePool::delInstance(int32_t id) {
  Log().verbose("%s enter", __func__);
  PlayerInstance* const record = getInstance(id);
  if (!record) {
    Log().error("No find added DataSource(id:%d), reject delDataSource.", id);
    return PLAYER_INVALID_OPERATION;
  }
  releasePlayer(std::move(record->instance));
  mpDataSourceManager->DelDataSource(id);
  const std::scoped_lock lock(mTableLock);
  mInstances.erase(id);
  return PLAYER_OK;
}

int32_t InstancePool::release() {
  Log().verbose("InstancePool::release, left count(%d)", getInstanceCount());
  const std::scoped_lock lock(mApiLock);  // the notify thread may be looking at a record
  while (!mInstances.empty()) delInstance(mInstances.begin()->first);
  return PLAYER_OK;
}

bool InstancePool::hasInstance(int32_t id) const {
  const std::scoped_lock lock(mTableLock);
  return mInstances.contains(id);
}

PlayerInstance* InstancePool::getInstance(int32_t id) {
  const std::scoped_lock lock(mTableLock);
  const auto found = mInstances.find(id);
  return found == mInstances.end() ? nullptr : &found->second;
}

PlayerInstance* InstancePool::getNextInstance(int32_t id) {
  const std::scoped_lock lock(mTableLock);
  const auto next = mInstances.upper_bound(id);
  return mInstances.contains(id) && next != mInstances.end() ? &next->second : nullptr;
}

CorvaPlayerInterface* InstancePool::getPlayer(int32_t id) {
  if (const PlayerInstance* record = getInstance(id)) return record->instance.get();
  Log().error("getPlayer failed(id:%d).", id);
  return nullptr;
}

CorvaPlayerInterface* InstancePool::getPlayerAt(int32_t index) {
  const std::scoped_lock lock(mTableLock);
  if (index < 0 || index >= std::ssize(mInstances)) return nullptr;
  return std::next(mInstances.begin(), index)->second.instance.get();
}

int32_t InstancePool::getInstanceCount() const {
  const std::scoped_lock lock(mTableLock);
  return static_cast<int32_t>(mInstances.size());
}
