#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

class ICapability;

constexpr const char* kConfigManagerTag = "configcenter";

// The bits that updates and loads answer with; several may be set.
enum ConfigError : int {
  kConfigOk = 0,
  // A video decoder's capability was refused and keeps its old value.
  kConfigEnableMissing = 1,
  kConfigSizeIncomplete = 2,
  kConfigSizeMissing = 4,
  // No H264 decoder was left, so the default one was put back.
  kConfigH264Reinstated = 8,
  kConfigNotParsed = 0x100,
  kConfigNotReadable = 0x200,
  kConfigNotWritable = 0x400,
};

enum class ConfigType { kBool, kInt32, kInt64, kFloat, kText };
using ConfigValue = std::variant<std::monostate, bool, int32_t, int64_t, float, std::string>;

// The media framework's settings by name: persistent ones, mirrored in a file, and local ones that
// hide them until the process ends. Any thread may call.
class IConfigManagerCenter {
 public:
  using UpdateListener = void (*)();

  // The one manager of the process, created on first use and never deleted. Only the call that
  // creates it decides the paths; null means "configmanager.json" and "products_config.json" in
  // the product's configuration folder.
  static IConfigManagerCenter* GetConfigManager();
  static IConfigManagerCenter* Instance(const char* readWritePath,
                                        const char* readOnlyPath = nullptr);

  IConfigManagerCenter(const IConfigManagerCenter&) = delete;
  IConfigManagerCenter& operator=(const IConfigManagerCenter&) = delete;
  virtual ~IConfigManagerCenter();

  // Takes over the scalar members of a JSON object; an empty text removes its name. Video decoder
  // capabilities are merged, always into the persistent settings. Answers ConfigError bits.
  virtual int updateConfig(const std::string& json, bool persist) = 0;

  // Without a request: the persistent settings as JSON. With a JSON object: that object, with the
  // values of the names that are set. Nothing for any other request.
  virtual std::optional<std::string> getConfig(const char* request) = 0;

  // Looks among the persistent settings only. Leaves `value` alone when the name is absent, and
  // writes `fallback` when the setting is not of `type`.
  virtual void getKeyValue(const std::string& name, ConfigType type, const ConfigValue& fallback,
                           ConfigValue* value) = 0;

  // False, with `value` untouched, when no setting of that name has the right kind.
  virtual bool getValueBool(const std::string& name, bool* value) = 0;
  virtual bool getValueInt(const std::string& name, int32_t* value) = 0;
  virtual bool getValueInt64(const std::string& name, int64_t* value) = 0;
  virtual bool getValueDouble(const std::string& name, float* value) = 0;
  virtual bool getValueString(const std::string& name, std::string* value) = 0;

  virtual bool QueryCapability(ICapability& capability, void* argument = nullptr) = 0;

  // Listeners run on the updating thread after every update that parsed. They may call the
  // manager, but must not add or remove listeners. A removed listener is no longer running.
  virtual void addUpdateListener(UpdateListener listener) = 0;
  virtual void removeUpdateListener(UpdateListener listener) = 0;

  virtual void dumpConfig() = 0;

 protected:
  IConfigManagerCenter() = default;
};
