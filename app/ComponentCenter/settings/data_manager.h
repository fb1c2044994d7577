#pragma once

#include <QVariant>

#include <functional>

#include "app/ComponentCenter/settings/settings_keys.h"

// The application's settings, kept in "UserDefaults.plist"; the user's tokens are kept in the
// CredentialStore instead. Main thread only.
class THDataManager {
 public:
  static THDataManager* sharedManager();
  // Loads the file. The application uses the shared one.
  THDataManager();

  // An absent value removes the key. The file is replaced a little later; a value that a property
  // list cannot hold lives in memory only.
  void importWithObject(const QVariant& value, const QString& key);
  // A token may be given as text or as UTF-8 bytes, and comes back as text. It reads as absent
  // until whenTokensAreKnown has called.
  QVariant exportWithObjectForKey(const QString& key) const;
  // Reads the tokens from the keyring and calls from the event loop when it has answered, which
  // takes as long as it stays locked. No call comes when the context dies first.
  void whenTokensAreKnown(QObject* context, std::function<void()> known) const;

 private:
  void moveTokensOutOfFile();
  void save() const;

  QVariantMap mSettings;
};
