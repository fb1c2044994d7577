#include "app/AppDelegate/local_service.h"

#include <sys/prctl.h>

#include <QCoreApplication>
#include <QTimer>
#include <QUrl>

#include <algorithm>
#include <chrono>
#include <csignal>

#include "common/osal/service_settings.h"

namespace {

constexpr char kAddress[] = "MIRVO_SERVICE";
constexpr std::chrono::seconds kShortestRest{1};
constexpr std::chrono::seconds kLongestRest{60};
constexpr qint64 kLastedWellMs = 10'000;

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
  mStarted.start();
  QObject::connect(&mProcess, &QProcess::finished, &mProcess, [this, port] {
    mProcess.setArguments({"--port", QString::number(port)});  // Refused while it runs.
    startAgain();
  });
}

// While another program holds the port, the tries become rare.
void LocalService::startAgain() {
  if (mStarted.hasExpired(kLastedWellMs)) mRest = {};
  mRest = std::clamp(2 * mRest, kShortestRest, kLongestRest);
  qWarning("The local service has ended, and starts again in %d s",
           static_cast<int>(mRest.count()));
  QTimer::singleShot(mRest, &mProcess, [this] {
    mStarted.start();
    mProcess.start(QIODevice::ReadOnly);
  });
}
