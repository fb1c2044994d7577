/*
 * Keeps integers and texts under property numbers in two separate maps for the whole process. Each
 * access to the maps takes the one lock, and logging comes before it so that no outside code runs
 * while it is held. Texts are returned as copies, so they stay valid after another thread changes
 * the entry.
 */
#include "media/configcenter/store/config_center.h"

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"

// The language makes this first initialisation happen once even when several threads arrive
// together.
ConfigCenter* ConfigCenter::getInstance() {
  // Left alive for player threads that still run while the process exits.
  static ConfigCenter* const instance = new ConfigCenter;
  return instance;
}

void ConfigCenter::setConfigInt32(int32_t number, int32_t value) {
  ZudLogPrint(LOG_INFO, kConfigCenterTag, "%s enter, %d/%d", __func__, number, value);
  const std::scoped_lock lock(mLock);
  mIntegers[number] = value;
}

void ConfigCenter::setConfigString(int32_t number, const std::string& value) {
  ZudLogPrint(LOG_INFO, kConfigCenterTag, "%s enter, %d/%s", __func__, number,
              LogText(value).c_str());
  if (value.empty()) {
    ZudLogPrint(LOG_INFO, kConfigCenterTag, "MVPlayerERROR: %s get invalid input", __func__);
    return;
  }
  const std::scoped_lock lock(mLock);
  mTexts[number] = value;
}

int32_t ConfigCenter::getConfigInt32(int32_t number) const {
  ZudLogPrint(LOG_INFO, kConfigCenterTag, "%s enter, %d", __func__, number);
  const std::scoped_lock lock(mLock);
  const auto entry = mIntegers.find(number);
  return entry == mIntegers.end() ? kAbsentInt32 : entry->second;
}

std::string ConfigCenter::getConfigString(int32_t number) const {
  ZudLogPrint(LOG_INFO, kConfigCenterTag, "%s enter, %d", __func__, number);
  const std::scoped_lock lock(mLock);
  const auto entry = mTexts.find(number);
  return entry == mTexts.end() ? "" : entry->second;
}

void ConfigCenter::deleteConfig(int32_t number) {
  ZudLogPrint(LOG_INFO, kConfigCenterTag, "%s enter, %d", __func__, number);
  const std::scoped_lock lock(mLock);
  // With both present, the first call removes the text and a second one the integer.
  if (mTexts.erase(number) == 0) mIntegers.erase(number);
}

void ConfigCenter::clearConfigs() {
  const std::scoped_lock lock(mLock);
  mIntegers.clear();
  mTexts.clear();
}

// Leaves both maps and the lock alone, so a slow provider does not hold up other threads.
std::string ConfigCenter::getRemoteConfig(const Provider& provider, const char* nameSpace,
                                          const char* key) const {
  return provider ? provider->getInfo(nameSpace, key) : "";
}
