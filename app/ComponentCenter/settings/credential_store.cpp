#include "app/ComponentCenter/settings/credential_store.h"

#include <qt6keychain/keychain.h>

#include <QThread>

#include "common/osal/product_folders.h"

namespace {

using namespace std::chrono_literals;

constexpr auto kPatience = 10s;

// Each data folder has secrets of its own, as it has settings of its own.
QString serviceName() {
  return "Mirvo " + QString::fromStdString(FolderPath(ProductFolder::kData));
}

// The keyring's library needs an event loop, and the main one must not turn inside our callers.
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

}  // namespace

CredentialStore* CredentialStore::sharedInstance() {
  static auto* store = new CredentialStore;
  return store;
}

QString CredentialStore::secret(const QString& key) {
  if (mKnown.contains(key)) return mKnown[key];
  const QString found =
      run(key, [service = serviceName()] { return new QKeychain::ReadPasswordJob(service); });
  // After a time-out the keyring, unlocked by then, is asked again.
  if (!mLatestJob.valid()) mKnown.insert(key, found);
  return found;
}

void CredentialStore::setSecret(const QString& key, const QString& secret) {
  mKnown.insert(key, secret);
  run(key, [service = serviceName(), secret]() -> QKeychain::Job* {
    if (secret.isNull()) return new QKeychain::DeletePasswordJob(service);
    auto* job = new QKeychain::WritePasswordJob(service);
    job->setTextData(secret);
    return job;
  });
}

QString CredentialStore::run(const QString& key, std::function<QKeychain::Job*()> makeJob) {
  // Jobs run in order: behind one that hangs, there is no use in waiting.
  const bool hangs = mLatestJob.valid() && mLatestJob.wait_for(0s) != std::future_status::ready;
  const auto result = std::make_shared<std::promise<QString>>();
  mLatestJob = result->get_future();
  QMetaObject::invokeMethod(keyringThread(), [key, result, makeJob = std::move(makeJob)] {
    QKeychain::Job* job = makeJob();  // deletes itself
    job->setKey(key);
    QObject::connect(job, &QKeychain::Job::finished, job,
                     [job, result] { result->set_value(resultOf(job)); });
    job->start();
  });
  if (hangs || mLatestJob.wait_for(kPatience) != std::future_status::ready) return {};
  return mLatestJob.get();
}
