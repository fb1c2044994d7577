#pragma once

#include <cstdint>
#include <optional>
#include <string>

// Gives an object settings of its own: a list such as "rate:2,mute:1", kept among the local
// settings of the process's manager for as long as the object lives.
// Any thread may read; one thread at a time updates.
class ConfigCenterWrapper {
 public:
  // Only the address of `owner` is used, to name the list.
  explicit ConfigCenterWrapper(const void* owner);
  ConfigCenterWrapper(const ConfigCenterWrapper&) = delete;
  ConfigCenterWrapper& operator=(const ConfigCenterWrapper&) = delete;
  virtual ~ConfigCenterWrapper();

  // Replaces or appends one "name:value" and answers ConfigError bits. An item with a quote or a
  // backslash is refused. Nothing is saved even with `persist`: an address means nothing next run.
  virtual int updateConfig(const std::string& item, bool persist);

  // Always answer 0, and write `value` only when the item exists.
  virtual int getLocalBool(const std::string& name, bool* value);
  virtual int getLocalInt(const std::string& name, int32_t* value);
  virtual int getLocalInt64(const std::string& name, int64_t* value);
  virtual int getLocalFloat(const std::string& name, float* value);
  virtual int getLocalString(const std::string& name, std::string* value);

 private:
  std::optional<std::string> localText() const;
  int setLocalText(const std::string& text);
  template <typename T>
  int getLocal(const std::string& name, T* value) const;

  const std::string mEntryName;
};
