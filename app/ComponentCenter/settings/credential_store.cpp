#include "app/ComponentCenter/settings/credential_store.h"

#include <qt6keychain/keychain.h>

#include <QCoreApplication>
#include <QThread>

#include <algorithm>

#include "common/osal/product_folders.h"
#include "sdk/kit/serial_queue.h"

namespace {

using namespace std::chrono_literals;

constexpr auto kPatienceAtEnd = 3s;

// Each data folder has secrets of its own, as it has settings of its own.
QString serviceName() {
  return "Mirvo " + QString::fromStdString(FolderPath(ProductFolder::kData));
}

// The keyring's library needs an event loop, and some of its calls block.
QObject* keyringThread() {
  static QObject* const resident = [] {
    auto* thread = new QThread;
    thread->setObjectName("keyring");
    auto* object = new QObject;
    object->moveToThread(thread);
    thread->start();
    return object;
  }();
  return resident;
}

QString resultOf(QKeychain::Job* job) {
  if (job->error() == QKeychain::EntryNotFound) return {};
  if (job->error() != QKeychain::NoError) {
    qWarning("keyring: %s: %s", qUtf8Printable(job->key()), qUtf8Printable(job->errorString()));
    return {};
  }
  const auto* read = qobject_cast<QKeychain::ReadPasswordJob*>(job);
  return read ? read->textData() : QString();
}

// Jobs run in order. Both functions are called on the keyring's thread.
void startJob(const QString& key, std::function<QKeychain::Job*()> makeJob,
              std::function<void(const QString&)> finished) {
  QMetaObject::invokeMethod(keyringThread(), [=] {
    QKeychain::Job* job = makeJob();  // deletes itself
    job->setKey(key);
    QObject::connect(job, &QKeychain::Job::finished, job, [=] { finished(resultOf(job)); });
    job->start();
  });
}

QKeychain::Job* changeJob(const QString& service, const QString& secret) {
  if (secret.isNull()) return new QKeychain::DeletePasswordJob(service);
  auto* job = new QKeychain::WritePasswordJob(service);
  job->setTextData(secret);
  return job;
}

}  // namespace

CredentialStore* CredentialStore::sharedInstance() {
  static auto* store = new CredentialStore;
  return store;
}

CredentialStore::CredentialStore() {
  qAddPostRoutine([] { sharedInstance()->finishChanges(); });
}

void CredentialStore::whenKnown(const QStringList& keys, QObject* context,
                                std::function<void()> known) {
  auto* waiter = new QObject(context);
  const auto check = [=, this] {
    if (!std::ranges::all_of(keys, [&](const QString& key) { return mKnown.contains(key); }))
      return;
    const auto call = known;  // outlives the waiter, which owns this function
    delete waiter;
    call();
  };
  connect(this, &CredentialStore::knowsMore, waiter, check, Qt::QueuedConnection);
  for (const QString& key : keys) read(key);
  emit knowsMore();
}

void CredentialStore::read(const QString& key) {
  if (mKnown.contains(key) || mAsked.contains(key)) return;
  mAsked.insert(key);
  startJob(
      key, [service = serviceName()] { return new QKeychain::ReadPasswordJob(service); },
      [this, key](const QString& secret) {
        kit::postToMain([=, this] { takeAnswer(key, secret); });
      });
}

void CredentialStore::takeAnswer(const QString& key, const QString& secret) {
  if (mKnown.contains(key)) return;  // What was set meanwhile is newer.
  mKnown.insert(key, secret);
  emit knowsMore();
}

void CredentialStore::setSecret(const QString& key, const QString& secret) {
  mKnown.insert(key, secret);
  const auto done = std::make_shared<std::promise<void>>();
  mLatestChange = done->get_future();
  startJob(
      key, [service = serviceName(), secret] { return changeJob(service, secret); },
      [done](const QString&) { done->set_value(); });
  emit knowsMore();
}

// A user who signs out and quits must leave no token behind.
void CredentialStore::finishChanges() {
  if (mLatestChange.valid()) mLatestChange.wait_for(kPatienceAtEnd);
}
