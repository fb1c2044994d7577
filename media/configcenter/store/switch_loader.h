#pragma once

#include <map>
#include <span>
#include <string>

#include "media/configcenter/store/switch_table.h"

class ConfigCenter;
class RemoteSwitchSource;

// Copies rows of one namespace from the service into the store. Lives for one run of a loader.
class SwitchLoader {
 public:
  enum class Form { kByNamespace, kByKey };

  // By namespace, this fetches the namespace. `traceName` starts the lines of logged rows.
  SwitchLoader(ConfigCenter& store, RemoteSwitchSource& source, Form form, const char* nameSpace,
               const char* traceName);

  // Stores every row that has a value.
  void load(std::span<const SwitchRow> rows);
  // Stores the row's value, or `fallback` when it has none.
  void loadOr(const SwitchRow& row, const char* fallback);
  // The row's value without storing it; empty when there is none.
  std::string read(const SwitchRow& row);

 private:
  bool isTraced(const SwitchRow& row, const std::string& value) const;

  ConfigCenter& mStore;
  RemoteSwitchSource& mSource;
  const Form mForm;
  const char* const mNamespace;
  const char* const mTraceName;
  std::map<std::string, std::string> mFetched;  // empty by key
};
