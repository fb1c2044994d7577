#pragma once

#include <QVariant>

#include "app/ComponentCenter/settings/settings_keys.h"

// The application's settings, kept in "UserDefaults.plist"; the user's tokens are kept in the
// CredentialStore instead. Main thread only.
class THDataManager {
 public:
  static THDataManager* sharedManager();
  // Loads the file. The application uses the shared one.
  THDataManager();

  // An absent value removes the key. The file has been replaced when this returns; a value that a
  // property list cannot hold lives in memory only.
  void importWithObject(const QVariant& value, const QString& key);
  QVariant exportWithObjectForKey(const QString& key) const;

 private:
  void moveTokensOutOfFile();
  void save() const;

  QVariantMap mSettings;
};
