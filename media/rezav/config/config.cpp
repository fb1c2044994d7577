#include "media/rezav/config/config.h"

#include "common/osal/zud_log.h"
#include "media/rezav/config/config_env_context.h"
#include "media/rezav/config/playback_config_xml.h"

Owned<ZudGeneralConfig> ZudGeneralConfig::Create(const ManagerMakers& makers) {
  Owned<ZudGeneralConfig> config(new ZudGeneralConfig);
  return config->Construct(makers) == ME_OK ? std::move(config) : nullptr;
}

ZudGeneralConfig::ZudGeneralConfig() : ConfigCenterWrapper(this) {}

ZudGeneralConfig::~ZudGeneralConfig() { ZudLogPrint(LOG_VERBOSE, kNoTag, "~ZudGeneralConfig"); }

int32_t ZudGeneralConfig::Construct(const ManagerMakers& makers) {
  mpXML = CPlaybackConfigXML::Create();
  if (!ZudCheck(mpXML != nullptr, "CHECK (mpXML no NULL) failed!")) return ME_FAILED;
  mpXML->Init();
  mpXML->Dump();
  ZudLogApplyConfig();

  mpParamGetHandler.reset(new CParamGetHandler(this));
  mpParamSetHandler.reset(new CParamSetHandler);
  mpConfigHAL = CConfigHAL::Create(this);
  mpConfigEnv = CConfigEnvContext::Create(this);
  if (!ZudCheck(mpConfigEnv != nullptr, "CHECK (mpConfigEnv no NULL) failed!")) return ME_FAILED;
  mpConfigManager = CConfigManager::Create(this, makers);
  if (!ZudCheck(mpConfigManager != nullptr, "CHECK (mpConfigManager no NULL) failed!"))
    return ME_FAILED;
  mpConfigTimeStamp = CConfigTimeStamp::Create(this);
  return ME_OK;
}

void ZudGeneralConfig::Delete() {
  // Managers and their modules use the configuration until they are gone.
  if (mpConfigManager) mpConfigManager->DeleteManagers();
  CObject::Delete();
}

void* ZudGeneralConfig::QueryInterface(const InterfaceId& id) {
  if (id == IParamGetHandler::kId) return mpParamGetHandler.get();
  if (id == IParamSetHandler::kId) return mpParamSetHandler.get();
  if (id == IConfigHAL::kId) return mpConfigHAL.get();
  if (id == IConfigEnvContext::kId) return mpConfigEnv.get();
  if (id == IConfigManager::kId) return static_cast<IConfigManager*>(mpConfigManager.get());
  if (id == IConfigTimeStamp::kId) return mpConfigTimeStamp.get();
  return CObject::QueryInterface(id);
}

void ZudGeneralConfig::Dump() { mpConfigManager->DumpAllManagers(); }

int32_t ZudGeneralConfig::SetupContext(const sp<AMessage>& config) {
  if (!config) return ME_BAD_PARAM;
  {
    const std::scoped_lock lock(mLock);
    mSettings = config->duplicate();
  }
  mpConfigEnv->SetupContext(config);
  mpConfigHAL->SetupContext(config);
  mpConfigTimeStamp->SetupContext(config);
  mpConfigManager->SetupContext(config);
  return ME_OK;
}

int32_t ZudGeneralConfig::SetInt32(std::string_view name, int32_t value) {
  const std::scoped_lock lock(mLock);
  mSettings->setInt32(name, value);
  return ME_OK;
}

int32_t ZudGeneralConfig::SetFloat(std::string_view name, float value) {
  const std::scoped_lock lock(mLock);
  mSettings->setFloat(name, value);
  return ME_OK;
}

int32_t ZudGeneralConfig::SetInt64(std::string_view name, int64_t value) {
  const std::scoped_lock lock(mLock);
  mSettings->setInt64(name, value);
  return ME_OK;
}

int32_t ZudGeneralConfig::GetInt32(std::string_view name) const {
  int32_t value = 0;
  FindInt32(name, &value);
  return value;
}

bool ZudGeneralConfig::FindInt32(std::string_view name, int32_t* value) const {
  const std::scoped_lock lock(mLock);
  return mSettings->findInt32(name, value);
}

bool ZudGeneralConfig::FindFloat(std::string_view name, float* value) const {
  const std::scoped_lock lock(mLock);
  return mSettings->findFloat(name, value);
}

bool ZudGeneralConfig::FindInt64(std::string_view name, int64_t* value) const {
  const std::scoped_lock lock(mLock);
  return mSettings->findInt64(name, value);
}

bool ZudGeneralConfig::FindString(std::string_view name, AString* value) const {
  const std::scoped_lock lock(mLock);
  return mSettings->findString(name, value);
}

sp<SMediaInfo> ZudGeneralConfig::GetMediaInfo(const IObject* owner) {
  const std::scoped_lock lock(mLock);
  sp<SMediaInfo>& tracks = mMediaInfo[owner];
  if (!tracks) tracks = std::make_shared<SMediaInfo>();
  return tracks;
}

void ZudGeneralConfig::ForgetModule(const IObject* module) {
  if (mpConfigTimeStamp) mpConfigTimeStamp->RemoveTimeStampUnits(module);
  const std::scoped_lock lock(mLock);
  mMediaInfo.erase(module);
}
