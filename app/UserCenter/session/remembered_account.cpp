#include "app/UserCenter/session/remembered_account.h"

#include "app/ComponentCenter/settings/credential_store.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"

namespace {

QString passwordKey(const QString& name) { return "password of " + name; }

QString storedName() {
  return THDataManager::sharedManager()
      ->exportWithObjectForKey(settings_keys::user_name)
      .toString();
}

}  // namespace

void RememberedAccount::whenKnown(QObject* context, std::function<void()> known) {
  const QString name = storedName();
  const QStringList keys = name.isEmpty() ? QStringList() : QStringList{passwordKey(name)};
  CredentialStore::sharedInstance()->whenKnown(keys, context, std::move(known));
}

RememberedAccount RememberedAccount::load() {
  const QString name = storedName();
  if (name.isEmpty()) return {};
  return {name, CredentialStore::sharedInstance()->secret(passwordKey(name))};
}

void RememberedAccount::forget() {
  const QString name = storedName();
  if (!name.isEmpty()) CredentialStore::sharedInstance()->setSecret(passwordKey(name), {});
  THDataManager::sharedManager()->importWithObject({}, settings_keys::user_name);
}

void RememberedAccount::save() const {
  forget();
  if (name.isEmpty()) return;
  THDataManager::sharedManager()->importWithObject(name.toUtf8(), settings_keys::user_name);
  CredentialStore::sharedInstance()->setSecret(passwordKey(name), password);
}
