#include "app/Launch/safe_mode.h"

#include <QDateTime>

#include "app/ComponentCenter/settings/file_helper.h"

namespace {

constexpr char kFile[] = "safe_mode_defaults";
constexpr char kSafeModeLaunchKey[] = "kSafeModeLaunchKey";
constexpr qsizetype kHarmlessStarts = 2;

QVariantList records() {
  const auto stored = NUVFileHelper::mutableDictionaryFromApplicationSupportWithFileName(kFile);
  return stored ? stored->value(kSafeModeLaunchKey).toList() : QVariantList();
}

}  // namespace

NUVSafeModeHelper* NUVSafeModeHelper::sharedInstance() {
  static NUVSafeModeHelper helper;
  return &helper;
}

void NUVSafeModeHelper::addRecord() {
  const QVariantList starts = records() << QDateTime::currentMSecsSinceEpoch() / 1000.0;
  NUVFileHelper::saveDictionaryToApplicationSupport({{kSafeModeLaunchKey, starts}}, kFile);
}

bool NUVSafeModeHelper::continuousCrashed() const { return records().size() > kHarmlessStarts; }

void NUVSafeModeHelper::cleanAllRecords() {
  NUVFileHelper::saveDictionaryToApplicationSupport({}, kFile);
}
