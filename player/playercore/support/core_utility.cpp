/*
 * Small helpers that stand alone: running work on the main thread, naming the device, splitting
 * pairs and narrowing numbers.
 */
#include "player/playercore/support/core_utility.h"

#include <sys/utsname.h>

#include <QCoreApplication>
#include <QThread>

#include <algorithm>
#include <cmath>

#include "sdk/kit/serial_queue.h"
#include "sdk/support/device.h"

void MXRunOnMainQueue(std::function<void()> block) {
  // Without an application object qApp is null, and the block is queued whichever thread asks.
  if (qApp && QThread::currentThread() == qApp->thread()) return block();
  kit::postToMain(std::move(block));
}

QString MXCoreUtility::machine() {
  utsname system{};
  uname(&system);
  return system.machine;
}

QString MXCDevice::systemVersion() { return QString::fromStdString(SystemInfor::sysVersion()); }

QVariantMap parsePairs(const QString& text, const QString& separator, const QString& assignment) {
  QVariantMap pairs;
  for (const QString& piece : text.split(separator)) {
    const qsizetype at = piece.indexOf(assignment);
    // "=2" has its sign at 0 and "b=" has nothing after it, so both drop out; "c=3=4" splits at
    // the first sign into "c" and "3=4".
    if (at > 0 && at + 1 < piece.size()) pairs[piece.left(at)] = piece.mid(at + 1);
  }
  return pairs;
}

int32_t truncatedInt32(double value) {
  if (std::isnan(value)) return 0;
  // Clamped before the cast, since casting a double outside the range is undefined: 3e9 gives
  // 2147483647.
  return static_cast<int32_t>(std::clamp<double>(value, INT32_MIN, INT32_MAX));
}
