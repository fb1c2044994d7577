#include "app/AppDelegate/single_instance.h"

#include <sys/file.h>

#include <QCryptographicHash>
#include <QDeadlineTimer>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <QLocalSocket>
#include <QStandardPaths>
#include <QThread>

#include "common/osal/product_folders.h"

namespace {

constexpr std::chrono::seconds kPatience{30};
constexpr unsigned long kRetryMs = 50;

// Not in the data folder itself, whose path may be too long for a socket.
QString socketPath() {
  const QByteArray folder =
      QFileInfo(FolderPath(ProductFolder::kData)).canonicalFilePath().toUtf8();
  const QByteArray digest = QCryptographicHash::hash(folder, QCryptographicHash::Sha256).toHex();
  return QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation) + "/mirvo-" +
         digest.first(16);
}

// One line of JSON goes over, and an empty one comes back.
bool handOver(const QStringList& files, QDeadlineTimer deadline) {
  QLocalSocket socket;
  socket.connectToServer(socketPath());
  if (!socket.waitForConnected()) return false;
  socket.write(QJsonDocument(QJsonArray::fromStringList(files)).toJson(QJsonDocument::Compact) +
               '\n');
  return socket.waitForReadyRead(static_cast<int>(deadline.remainingTime()));
}

}  // namespace

SingleInstance::Outcome SingleInstance::claim(const QStringList& files, Receiver receiver) {
  mLock.setFileName(FolderPath(ProductFolder::kData) / "running.lock");
  // A folder that can't be locked must not keep the application from starting.
  const bool canLock = mLock.open(QIODevice::Append);
  const QDeadlineTimer deadline(kPatience);
  while (canLock && flock(mLock.handle(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
    if (handOver(files, deadline)) return Outcome::kHandedOver;
    if (deadline.hasExpired()) return Outcome::kNoAnswer;
    QThread::msleep(kRetryMs);
  }
  listen(std::move(receiver));
  return Outcome::kFirst;
}

void SingleInstance::listen(Receiver receiver) {
  QLocalServer::removeServer(socketPath());  // A kill leaves it behind.
  mServer.setSocketOptions(QLocalServer::UserAccessOption);
  if (!mServer.listen(socketPath())) {
    return qWarning("Later starts can't reach this one: %s", qUtf8Printable(mServer.errorString()));
  }
  QObject::connect(&mServer, &QLocalServer::newConnection, [this, receiver] {
    QLocalSocket* socket = mServer.nextPendingConnection();
    QObject::connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
    QObject::connect(socket, &QLocalSocket::readyRead, [socket, receiver] {
      if (!socket->canReadLine()) return;
      const QStringList files =
          QJsonDocument::fromJson(socket->readLine()).toVariant().toStringList();
      socket->write("\n");
      socket->flush();
      receiver(files);
    });
  });
}
