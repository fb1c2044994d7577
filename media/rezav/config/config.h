#pragma once

#include <map>
#include <string_view>

#include "common/foundation/zud_heap.h"
#include "media/configcenter/manager/config_center_wrapper.h"
#include "media/rezav/base/config_manager.h"
#include "media/rezav/base/records.h"
#include "media/rezav/config/config_hal.h"
#include "media/rezav/config/env_context.h"
#include "media/rezav/config/manager_registry.h"
#include "media/rezav/config/param_handlers.h"
#include "media/rezav/config/statistics.h"
#include "media/rezav/config/time_stamp.h"

class CPlaybackConfigXML;

// The hub through which all objects of one engine reach what they share. It lives as long as its
// engine, and any thread may call it. Query finds IParamGetHandler, IParamSetHandler, IConfigHAL,
// IConfigEnvContext, IConfigManager and IConfigTimeStamp.
class ZudGeneralConfig : public virtual CObject, public ConfigCenterWrapper {
 public:
  static Owned<ZudGeneralConfig> Create(const ManagerMakers& makers);
  ZudGeneralConfig();
  ~ZudGeneralConfig() override;

  void* QueryInterface(const InterfaceId& id) override;
  void Delete() override;
  void Dump() override;

  // Hands the player's settings to all that the configuration owns, and keeps a copy: the player
  // goes on writing to its message, and empties it, while the engine's threads use theirs.
  int32_t SetupContext(const sp<AMessage>& config);

  // Items of the player's settings. Before the first SetupContext there are none but those set
  // here.
  int32_t SetInt32(std::string_view name, int32_t value);
  int32_t SetFloat(std::string_view name, float value);
  int32_t SetInt64(std::string_view name, int64_t value);
  // 0 when there is no such item.
  int32_t GetInt32(std::string_view name) const;
  bool FindInt32(std::string_view name, int32_t* value) const;
  bool FindFloat(std::string_view name, float* value) const;
  bool FindInt64(std::string_view name, int64_t* value) const;
  bool FindString(std::string_view name, AString* value) const;
  template <class T>
  int32_t SetPointer(std::string_view name, T* pointer) {
    const std::scoped_lock lock(mLock);
    mSettings->setPointer(name, pointer);
    return ME_OK;
  }
  // Null when there is no such item, or it was set as another type.
  template <class T>
  T* GetPointer(std::string_view name) const {
    const std::scoped_lock lock(mLock);
    T* pointer = nullptr;
    mSettings->findPointer(name, &pointer);
    return pointer;
  }

  // The tracks of a sourcer; an empty record at its first question.
  sp<SMediaInfo> GetMediaInfo(const IObject* owner);
  // Drops the module's tracks and time bases. Every module calls it when it goes, so that a later
  // one at the same address starts without them.
  void ForgetModule(const IObject* module);
  // A block that lives as long as the engine; null when too many were asked for.
  uint8_t* HeapNew(size_t size) { return mHeap.HeapNew(size); }

  CPlaybackConfigXML* GetPlaybackConfigXML() { return mpXML.get(); }
  StatisticsMessages* GetStatisticsMessages() { return &mStatistics; }
  // Held while modules are made and while threads are ended. The configuration never takes it.
  CLongLock& GetConfigLock() { return mConfigLock; }

  // Null when the engine has no such manager.
  template <class Manager>
  Manager* GetManager() {
    return mpConfigManager ? mpConfigManager->GetManager<Manager>() : nullptr;
  }

 private:
  int32_t Construct(const ManagerMakers& makers);

  CLongLock mConfigLock;
  ZudHeap mHeap;
  StatisticsMessages mStatistics{this};

  mutable CMutex mLock;  // guards the next two
  sp<AMessage> mSettings = std::make_shared<AMessage>();
  std::map<const IObject*, sp<SMediaInfo>> mMediaInfo;

  Owned<CPlaybackConfigXML> mpXML;
  Owned<IParamGetHandler> mpParamGetHandler;
  Owned<IParamSetHandler> mpParamSetHandler;
  Owned<IConfigHAL> mpConfigHAL;
  Owned<IConfigEnvContext> mpConfigEnv;
  Owned<IConfigTimeStamp> mpConfigTimeStamp;
  Owned<CConfigManager> mpConfigManager;
};
