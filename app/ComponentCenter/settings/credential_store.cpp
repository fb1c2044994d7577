#include "app/ComponentCenter/settings/credential_store.h"

#include <qt6keychain/keychain.h>

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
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

// For libsecret, a keyring that the user leaves locked is one without the entry.
bool staysLocked(const QString& service, const QString& key) {
  using Attributes = QMap<QString, QString>;
  qDBusRegisterMetaType<Attributes>();
  auto search =
      QDBusMessage::createMethodCall("org.freedesktop.secrets", "/org/freedesktop/secrets",
                                     "org.freedesktop.Secret.Service", "SearchItems");
  search.setAutoStartService(false);
  search << QVariant::fromValue(Attributes{{"server", service}, {"user", key}});
  const QDBusMessage answer = QDBusConnection::sessionBus().call(search);
  return !qdbus_cast<QList<QDBusObjectPath>>(answer.arguments().value(1)).isEmpty();
}

bool isRefusal(const QKeychain::Job& job) {
  if (job.error() != QKeychain::EntryNotFound) return job.error() != QKeychain::NoError;
  return qobject_cast<const QKeychain::ReadPasswordJob*>(&job) &&
         staysLocked(job.service(), job.key());
}

struct Request {
  QString key = {};
  std::function<QKeychain::Job*()> makeJob = {};  // Without it the request only waits for its turn.
  bool isRemoval = false;
  std::function<void(const QString& secret, bool isRefused)> finished;
};

// Takes one request after the other. Once the user or the desktop has refused one, no other is
// tried, so that nobody is asked again for each secret. Only removals go on until one of them is
// refused too: most keyrings ask nothing for them.
class Keyring : public QObject {
 public:
  void add(Request request) {
    mWaiting.append(std::move(request));
    if (mWaiting.size() == 1) startNext();
  }

 private:
  void startNext() {
    while (!mWaiting.isEmpty()) {
      const Request& next = mWaiting.first();
      if (next.makeJob && !(next.isRemoval ? mRefusesRemovals : mIsRefused)) return start(next);
      finish({});
    }
  }

  void start(const Request& request) {
    QKeychain::Job* job = request.makeJob();  // deletes itself
    job->setKey(request.key);
    connect(job, &QKeychain::Job::finished, this, [this, job, isRemoval = request.isRemoval] {
      if (isRefusal(*job)) {
        qWarning("keyring: %s: %s", qUtf8Printable(job->key()), qUtf8Printable(job->errorString()));
        mIsRefused = true;
        mRefusesRemovals |= isRemoval;
      }
      const auto* read = qobject_cast<QKeychain::ReadPasswordJob*>(job);
      finish(read && job->error() == QKeychain::NoError ? read->textData() : QString());
      startNext();
    });
    job->start();
  }

  void finish(const QString& secret) { mWaiting.takeFirst().finished(secret, mIsRefused); }

  QList<Request> mWaiting;  // the first is at work
  bool mIsRefused = false;
  bool mRefusesRemovals = false;
};

// On a thread of its own: the keyring's library needs an event loop, and some of its calls block.
void ask(Request request) {
  static Keyring* const keyring = [] {
    auto* thread = new QThread;
    thread->setObjectName("keyring");
    auto* object = new Keyring;
    object->moveToThread(thread);
    thread->start();
    return object;
  }();
  QMetaObject::invokeMethod(keyring, [request = std::move(request)] { keyring->add(request); });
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
  const auto answered = [this, key](const QString& secret, bool) {
    kit::postToMain([=, this] { takeAnswer(key, secret); });
  };
  ask({.key = key,
       .makeJob = [service = serviceName()] { return new QKeychain::ReadPasswordJob(service); },
       .finished = answered});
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
  ask({.key = key,
       .makeJob = [service = serviceName(), secret] { return changeJob(service, secret); },
       .isRemoval = secret.isNull(),
       .finished = [done](const QString&, bool) { done->set_value(); }});
  emit knowsMore();
}

void CredentialStore::whenChangesEnd(std::function<void(bool areKept)> ended) {
  ask({.finished = [ended = std::move(ended)](const QString&, bool isRefused) {
    kit::postToMain([=] { ended(!isRefused); });
  }});
}

// A user who signs out and quits must leave no token behind.
void CredentialStore::finishChanges() {
  if (mLatestChange.valid()) mLatestChange.wait_for(kPatienceAtEnd);
}
