#include "app/PlayCenter/cast_support/cast_defaults.h"

#include <mutex>

#include "app/ComponentCenter/settings/file_helper.h"

namespace cast_defaults {
namespace {

constexpr char kFileName[] = "Casting.plist";

std::mutex gLock;

QVariantMap load() {
  return NUVFileHelper::mutableDictionaryFromApplicationSupportWithFileName(kFileName).value_or(
      QVariantMap());
}

}  // namespace

QVariant read(const QString& key) {
  const std::lock_guard lock(gLock);
  return load().value(key);
}

void write(const QString& key, const QVariant& value) {
  const std::lock_guard lock(gLock);
  QVariantMap stored = load();
  stored[key] = value;
  NUVFileHelper::saveDictionaryToApplicationSupport(stored, kFileName);
}

}  // namespace cast_defaults
