#include "app/AppDelegate/single_instance.h"

#include <sys/file.h>

#include <QCoreApplication>
#include <QCryptographicHash>
#include <QDeadlineTimer>
#include <QFileInfo>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLocalSocket>
#include <QPointer>
#include <QStandardPaths>
#include <QThread>

#include <optional>

#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"

namespace {

using Reply = SingleInstance::Reply;

constexpr char kFiles[] = "files";
constexpr char kKind[] = "kind";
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

// What a start must share with the running application to be served by it: the programs as they
// were built, and the service that the environment names.
QString kindOfStart() {
  QString kind = qEnvironmentVariable("MIRVO_SERVICE");
  for (const char* name : {"mirvo", "mxget/mxget", "mirvo_service"}) {
    const QFileInfo program(QCoreApplication::applicationDirPath() + '/' + name);
    kind += ' ' + program.canonicalFilePath() + ' ' +
            QString::number(program.lastModified().toMSecsSinceEpoch());
  }
  return kind;
}

// The lock file tells where the running application listens. That may know another runtime folder,
// such as one that was started in a terminal of "su".
QString runningSocketPath(const QString& lockFile) {
  const QString path = QString::fromStdString(ReadWholeFile(lockFile.toStdString()).value_or(""));
  return path.isEmpty() ? socketPath() : path;
}

// One line of JSON goes over, and a line with the reply's number comes back.
std::optional<Reply> replyTo(const QByteArray& request, const QString& path,
                             QDeadlineTimer& deadline) {
  QLocalSocket socket;
  socket.connectToServer(path);
  if (!socket.waitForConnected()) return {};
  socket.write(request + '\n');
  while (socket.canReadLine() ||
         socket.waitForReadyRead(static_cast<int>(deadline.remainingTime()))) {
    if (!socket.canReadLine()) continue;
    const auto reply = static_cast<Reply>(socket.readLine().trimmed().toInt());
    if (reply != Reply::kAsks) return reply;
    qWarning("Mirvo is playing or downloading. Its window asks whether to end that.");
    deadline = QDeadlineTimer(QDeadlineTimer::Forever);
  }
  return {};
}

}  // namespace

SingleInstance::Outcome SingleInstance::claim(const QStringList& files, Receiver receiver,
                                              Successor successor) {
  const QString kind = kindOfStart();
  const QJsonObject request{{kFiles, QJsonArray::fromStringList(files)}, {kKind, kind}};
  mLock.setFileName(FolderPath(ProductFolder::kData) / "running.lock");
  // A folder that can't be locked must not keep the application from starting. A file that a start
  // as root has left gives way to the user's own.
  const bool canLock =
      mLock.open(QIODevice::Append) || (mLock.remove() && mLock.open(QIODevice::Append));
  QDeadlineTimer deadline(kPatience);
  while (canLock && flock(mLock.handle(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
    const auto reply = replyTo(QJsonDocument(request).toJson(QJsonDocument::Compact),
                               runningSocketPath(mLock.fileName()), deadline);
    if (reply == Reply::kStays) return Outcome::kHandedOver;
    if (deadline.isForever()) deadline.setRemainingTime(kPatience);  // The viewer has decided.
    if (deadline.hasExpired()) return Outcome::kNoAnswer;
    QThread::msleep(kRetryMs);
  }
  listen(kind, receiver, successor);
  return Outcome::kFirst;
}

void SingleInstance::listen(const QString& kind, const Receiver& receiver,
                            const Successor& successor) {
  QLocalServer::removeServer(socketPath());  // A kill leaves it behind.
  mServer.setSocketOptions(QLocalServer::UserAccessOption);
  if (!mServer.listen(socketPath())) {
    return qWarning("Later starts can't reach this one: %s", qUtf8Printable(mServer.errorString()));
  }
  if (mLock.isOpen() && mLock.resize(0)) {
    mLock.write(mServer.fullServerName().toUtf8());
    mLock.flush();
  }
  QObject::connect(&mServer, &QLocalServer::newConnection, [=, this] {
    QLocalSocket* socket = mServer.nextPendingConnection();
    QObject::connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
    QObject::connect(socket, &QLocalSocket::readyRead, [=] {
      if (!socket->canReadLine()) return;
      const QJsonObject request = QJsonDocument::fromJson(socket->readLine()).object();
      const auto reply = [=, asker = QPointer(socket)](Reply decision) {
        if (asker) {
          asker->write(QByteArray::number(static_cast<int>(decision)) + '\n');
          asker->flush();
        }
        if (decision == Reply::kStays) receiver(request[kFiles].toVariant().toStringList());
      };
      if (request[kKind].toString() == kind) return reply(Reply::kStays);
      successor(reply);
    });
  });
}
