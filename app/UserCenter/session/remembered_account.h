#pragma once

#include <QString>

// What the account window remembers: the name in the settings, the password in the keyring.
struct RememberedAccount {
  static RememberedAccount load();
  static void forget();

  // Takes the place of the one before.
  void save() const;
  bool isComplete() const { return !name.isEmpty() && !password.isEmpty(); }

  QString name;
  QString password;
};
