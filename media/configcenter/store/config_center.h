#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "media/configcenter/store/remote_switch_source.h"

constexpr const char* kConfigCenterTag = "ConfigCenter";

// The native player's tuning values by property number (see switch_table.h), shared by all
// sessions of the process. Texts are kept as they came: readers convert, bound and default them.
// Any thread may call. A load is no transaction, so a reader may see part of one.
class ConfigCenter {
 public:
  using Provider = std::shared_ptr<RemoteSwitchSource>;

  static constexpr int32_t kAbsentInt32 = std::numeric_limits<int32_t>::min();

  // Created empty on first use and never destroyed.
  static ConfigCenter* getInstance();

  // A number may have an integer and a text; neither affects the other.
  void setConfigInt32(int32_t number, int32_t value);
  // An empty text is refused and the old one stays.
  void setConfigString(int32_t number, const std::string& value);
  // kAbsentInt32 when there is none.
  int32_t getConfigInt32(int32_t number) const;
  // Empty when there is none.
  std::string getConfigString(int32_t number) const;
  // Removes the text; the integer only when there is no text.
  void deleteConfig(int32_t number);
  void clearConfigs();

  // One switch straight from the service, without storing it. Empty without a provider.
  std::string getRemoteConfig(const Provider& provider, const char* nameSpace,
                              const char* key) const;

  // Runs all loaders, in the form that the service asks for. A switch without a value leaves its
  // property as it was. The flags are on when not 0.
  void getConfigsFromJava(Provider provider, int isLive, int isWifi);

 private:
  ConfigCenter() = default;

  // These fetch their namespace in one call...
  void getConfigsByNs_Network(Provider provider, int isLive);
  void getConfigsByNs_ABR(Provider provider, int isWifi);
  void getConfigsNamespaceEngineBuffer(Provider provider, int isLive);
  void getConfigsNamespacePlayerMonitor(Provider provider);
  void getConfigsNamespaceMultiTask(Provider provider, int isLive);
  void getConfigsNamespaceSpeedControl(Provider provider, int isLive, int isWifi);

  // ...and these ask for each key.
  void getConfigsByKey_Network(Provider provider, int isLive);
  void getConfigsByKey_ABR(Provider provider, int isWifi);
  void getConfigsByKey_EngineBuffer(Provider provider, int isLive);
  void getConfigsByKey_PlayerMonitor(Provider provider);
  void getConfigsByKey_MultiTask(Provider provider, int isLive);
  void getConfigsByKey_SpeedControl(Provider provider, int isLive, int isWifi);

  mutable std::mutex mLock;  // both tables; nothing is called while it is held
  std::map<int32_t, int32_t> mIntegers;
  std::map<int32_t, std::string> mTexts;
};
