/*
 * Moves switch values from the remote service into the store, row by row. By namespace, the
 * constructor fetches the namespace once and read() searches that copy, except for kSingly rows;
 * by key, each read asks the service.
 */
#include "media/configcenter/store/switch_loader.h"

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"
#include "media/configcenter/store/config_center.h"

// Keeps both names as bare pointers, so they must outlive the loader.
SwitchLoader::SwitchLoader(ConfigCenter& store, RemoteSwitchSource& source, Form form,
                           const char* nameSpace, const char* traceName)
    : mStore(store), mSource(source), mForm(form), mNamespace(nameSpace), mTraceName(traceName) {
  if (form == Form::kByNamespace) mFetched = source.getConfigs(nameSpace);
}

void SwitchLoader::load(std::span<const SwitchRow> rows) {
  // Declared outside the loop so that a kCopyOfPrevious row finds the value of the row before it:
  // "3" read for 21 is also stored for 231.
  std::string value;
  for (const SwitchRow& row : rows) {
    if (row.lookup != SwitchRow::Lookup::kCopyOfPrevious) value = read(row);
    // An empty value leaves what an earlier load stored.
    if (!value.empty()) mStore.setConfigString(row.number, value);
  }
}

void SwitchLoader::loadOr(const SwitchRow& row, const char* fallback) {
  const std::string value = read(row);
  mStore.setConfigString(row.number, value.empty() ? fallback : value);
}

std::string SwitchLoader::read(const SwitchRow& row) {
  const char* const nameSpace = row.ownNamespace ? row.ownNamespace : mNamespace;
  std::string value;
  if (mForm == Form::kByKey || row.lookup == SwitchRow::Lookup::kSingly) {
    value = mSource.getInfo(nameSpace, row.key);
  } else {
    const auto entry = mFetched.find(row.key);
    if (entry == mFetched.end()) return "";
    value = entry->second;
  }

  if (isTraced(row, value)) {
    ZudLogPrint(LOG_DEBUG, kConfigCenterTag, "%s ns:%s, key:%s, value:%s", mTraceName, nameSpace,
                row.key, LogText(value).c_str());
  }
  return value;
}

bool SwitchLoader::isTraced(const SwitchRow& row, const std::string& value) const {
  using enum SwitchRow::Trace;
  if (row.trace == kByNamespace) return mForm == Form::kByNamespace;
  if (row.trace == kByKey) return mForm == Form::kByKey;
  if (row.trace == kUnlessEmptyByKey) return mForm == Form::kByNamespace || !value.empty();
  return row.trace == kAlways;
}
