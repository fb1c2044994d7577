#pragma once

#include <QString>

#include <functional>

class QObject;

// What the account window remembers: the name in the settings, the password in the keyring.
struct RememberedAccount {
  // Calls from the event loop once the keyring has answered, unless the context dies first.
  static void whenKnown(QObject* context, std::function<void()> known);
  // Without the password until then.
  static RememberedAccount load();
  static void forget();

  // Takes the place of the one before.
  void save() const;
  bool isComplete() const { return !name.isEmpty() && !password.isEmpty(); }

  QString name;
  QString password;
};
