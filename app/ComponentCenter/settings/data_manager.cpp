/*
 * Keeps settings in a map that is loaded once and saved after each change, and passes the user's
 * tokens to the CredentialStore. Loading tries the current file, then the older place, then what
 * can be salvaged from a damaged file. The constructor then takes tokens out of the loaded map, so
 * that they do not get into the next save.
 */
#include "app/ComponentCenter/settings/data_manager.h"

#include <QFile>

#include <algorithm>

#include "app/ComponentCenter/settings/credential_store.h"
#include "app/ComponentCenter/settings/file_helper.h"
#include "sdk/kit/plist.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr char kFileName[] = "UserDefaults.plist";
constexpr const char* kTokenKeys[] = {settings_keys::user_stoken, settings_keys::user_ptoken,
                                      settings_keys::user_mvtk};

bool isTokenKey(const QString& key) {
  return std::ranges::any_of(kTokenKeys, [&](const char* token) { return key == token; });
}

QString tokenText(const QVariant& value) {
  const bool isBytes = value.typeId() == QMetaType::QByteArray;
  return isBytes ? QString::fromUtf8(value.toByteArray()) : textOf(value);
}

// Salvaging comes before the move, because it sets the damaged file aside and so frees the name
// that the older file is moved to. An older file that can be read wins over the salvaged rest.
QVariantMap loadSettings() {
  if (auto current =
          NUVFileHelper::mutableDictionaryFromApplicationSupportWithFileName(kFileName)) {
    return *current;
  }
  const QString path = NUVFileHelper::applicationSupportFileAppendingFilename(kFileName);
  QVariantMap rest;
  if (QFile::exists(path)) rest = NUVFileHelper::salvagedDictionaryAtPath(path);
  const QString olderPath = NUVFileHelper::homeDirectoryAppendingFilename(kFileName);
  const QVariant older = kit::readPlist(olderPath);
  if (isDictionary(older)) {
    NUVFileHelper::moveToApplicationSupportWithFilePath(olderPath, kFileName);
    return older.toMap();
  }
  // The damaged file no longer has its name, so the rest is saved at once instead of with the next
  // change.
  if (!rest.isEmpty()) NUVFileHelper::saveDictionaryToApplicationSupport(rest, kFileName);
  return rest;
}

}  // namespace

THDataManager* THDataManager::sharedManager() {
  static auto* manager = new THDataManager;
  return manager;
}

THDataManager::THDataManager() : mSettings(loadSettings()) { moveTokensOutOfFile(); }

void THDataManager::moveTokensOutOfFile() {
  const qsizetype before = mSettings.size();
  for (const char* key : kTokenKeys) {
    // take() removes the token from the map before the store gets it. importWithObject() returns
    // early for these keys, so the file is not saved here but once after the loop.
    if (mSettings.contains(key)) importWithObject(mSettings.take(key), key);
  }
  if (mSettings.size() != before) save();
}

void THDataManager::importWithObject(const QVariant& value, const QString& key) {
  if (key.isNull()) return;
  // Must stand before the map is touched: a token that got into it would be written to the file by
  // save().
  if (isTokenKey(key)) return CredentialStore::sharedInstance()->setSecret(key, tokenText(value));
  MVHD_safeSetObject(mSettings, value, key);
  save();
}

QVariant THDataManager::exportWithObjectForKey(const QString& key) const {
  if (!isTokenKey(key)) return MVHD_objectForKey(mSettings, key);
  const QString token = CredentialStore::sharedInstance()->secret(key);
  // Only the null text becomes an absent value; an empty token comes back as an empty text.
  return token.isNull() ? QVariant() : token;
}

void THDataManager::whenTokensAreKnown(QObject* context, std::function<void()> known) const {
  CredentialStore::sharedInstance()->whenKnown({std::begin(kTokenKeys), std::end(kTokenKeys)},
                                               context, std::move(known));
}

// Tests each entry in a map of its own, so that one that does not fit is left out without holding
// back the others. The filter works on a copy, and the entry stays in memory.
void THDataManager::save() const {
  QVariantMap storable = mSettings;
  storable.removeIf([](QVariantMap::iterator entry) {
    return !kit::fitsPlist(QVariantMap{{entry.key(), entry.value()}});
  });
  NUVFileHelper::saveDictionaryToApplicationSupport(storable, kFileName);
}
