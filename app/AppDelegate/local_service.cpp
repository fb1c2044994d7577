#include "app/AppDelegate/local_service.h"

#include <sys/prctl.h>

#include <QCoreApplication>
#include <QTimer>
#include <QUrl>

#include <chrono>
#include <csignal>

#include "common/osal/service_settings.h"

namespace {

constexpr char kAddress[] = "MIRVO_SERVICE";
constexpr std::chrono::seconds kRestAfterEnd{1};

// A proxy elsewhere can't reach this machine's service.
void exceptFromProxies() {
  const QByteArray others =
      qgetenv(qEnvironmentVariableIsSet("no_proxy") ? "no_proxy" : "NO_PROXY");
  if (others != "*") qputenv("no_proxy", others.isEmpty() ? "127.0.0.1" : "127.0.0.1," + others);
}

}  // namespace

LocalService::~LocalService() {
  mProcess.disconnect();
  mProcess.terminate();
  mProcess.waitForFinished();
}

void LocalService::start() {
  if (qEnvironmentVariableIsSet(kAddress) || AddressOf(services::kPlayInfo)) return;
  mProcess.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGTERM); });
  mProcess.setProcessChannelMode(QProcess::ForwardedErrorChannel);
  mProcess.start(QCoreApplication::applicationDirPath() + "/mirvo_service", {},
                 QIODevice::ReadOnly);
  if (!mProcess.waitForReadyRead()) {
    return qWarning("The local service did not start: %s", qUtf8Printable(mProcess.errorString()));
  }
  // Only threads of Qt run yet, which read the environment under Qt's lock.
  const QByteArray address = mProcess.readLine().trimmed();
  qputenv(kAddress, address);
  exceptFromProxies();
  keepRunning(QUrl(QString::fromUtf8(address)).port());
}

// All that the client knows of the service has its port.
void LocalService::keepRunning(int port) {
  QObject::connect(&mProcess, &QProcess::finished, &mProcess, [this, port] {
    mProcess.setArguments({"--port", QString::number(port)});
    qWarning("The local service has ended, and starts again");
    QTimer::singleShot(kRestAfterEnd, &mProcess, [this] { mProcess.start(QIODevice::ReadOnly); });
  });
}
