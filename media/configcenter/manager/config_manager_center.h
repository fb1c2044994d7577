#pragma once

#include <json/value.h>

#include <mutex>
#include <string>
#include <vector>

#include "media/configcenter/manager/config_manager_center_interface.h"

// Keeps the settings in two JSON objects. The persistent one starts from the device table, the
// read-write file and, on the first run only, the device's section of the read-only file.
class ConfigManagerCenter final : public IConfigManagerCenter {
 public:
  // Null takes the default path. Always rewrites the read-write file.
  ConfigManagerCenter(const char* readWritePath, const char* readOnlyPath);

  int updateConfig(const std::string& json, bool persist) override;
  std::optional<std::string> getConfig(const char* request) override;
  void getKeyValue(const std::string& name, ConfigType type, const ConfigValue& fallback,
                   ConfigValue* value) override;
  bool getValueBool(const std::string& name, bool* value) override;
  bool getValueInt(const std::string& name, int32_t* value) override;
  bool getValueInt64(const std::string& name, int64_t* value) override;
  bool getValueDouble(const std::string& name, float* value) override;
  bool getValueString(const std::string& name, std::string* value) override;
  bool QueryCapability(ICapability& capability, void* argument = nullptr) override;
  void addUpdateListener(UpdateListener listener) override;
  void removeUpdateListener(UpdateListener listener) override;
  void dumpConfig() override;

 private:
  // The sections of the read-only file that suit this device, the better one first.
  struct DeviceSections {
    std::string own;
    std::string fallback;
  };

  DeviceSections loadDeviceConfig();
  // -1 when the text does not parse. Neither saves nor tells the listeners.
  int applyConfigText(const std::string& json);

  // These answer ConfigError bits.
  int loadConfigFile(const std::string& path);
  int loadConfigFile(const std::string& path, const DeviceSections& sections);
  int saveConfigFile();
  static int saveJsonFile(const std::string& path, const Json::Value& value);
  int updateConfigValue(const Json::Value& update, bool persist);
  int reloadH264Capability();

  template <typename T>
  bool getValue(const char* operation, const std::string& name, ConfigType type, T* value);
  void callListeners();

  // With the config lock held.
  int updateMember(const std::string& name, const Json::Value& value, bool persist);
  int updateVideoCapability(const std::string& key, const Json::Value& value);
  void dumpConfigLocked() const;

  const std::string mReadWritePath;
  const std::string mReadOnlyPath;

  std::mutex mConfigLock;  // both roots and the read-write file
  Json::Value mPersistentRoot{Json::objectValue};
  Json::Value mLocalRoot{Json::objectValue};

  // Held while the listeners run. Recursive, because a listener may make an update of its own.
  std::recursive_mutex mListenerLock;
  std::vector<UpdateListener> mListeners;
};
