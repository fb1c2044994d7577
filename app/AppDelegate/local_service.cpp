#include "app/AppDelegate/local_service.h"

#include <sys/prctl.h>

#include <QCoreApplication>

#include <csignal>

#include "common/osal/service_settings.h"

namespace {

constexpr char kAddress[] = "MIRVO_SERVICE";

// A proxy elsewhere can't reach this machine's service.
void exceptFromProxies() {
  const QByteArray others =
      qgetenv(qEnvironmentVariableIsSet("no_proxy") ? "no_proxy" : "NO_PROXY");
  if (others != "*") qputenv("no_proxy", others.isEmpty() ? "127.0.0.1" : "127.0.0.1," + others);
}

}  // namespace

LocalService::~LocalService() {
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
  qputenv(kAddress, mProcess.readLine().trimmed());
  exceptFromProxies();
}
