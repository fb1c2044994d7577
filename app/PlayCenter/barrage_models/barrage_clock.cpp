/*
 * Estimates the service's time as the device's time plus a difference in seconds. The difference
 * is held in an atomic that any thread may read or set, while the settings behind it are read and
 * written on the main thread alone. Until it is loaded or learnt, other threads reckon with 0.
 */
#include "app/PlayCenter/barrage_models/barrage_clock.h"

#include <QCoreApplication>
#include <QThread>

#include <atomic>

#include "app/ComponentCenter/settings/data_manager.h"
#include "sdk/kit/serial_queue.h"
#include "sdk/values/safe_value.h"

namespace {

// A marker of its own, because 0 is a proper difference.
constexpr double kNotLoaded = std::numeric_limits<double>::lowest();

std::atomic<double> gDifference = kNotLoaded;

bool isMainThread() { return qApp && QThread::currentThread() == qApp->thread(); }

// Reads the difference when it runs, not when it is posted, so a delayed save writes the newest
// value.
void storeDifference() {
  THDataManager::sharedManager()->importWithObject(gDifference.load(),
                                                   settings_keys::MVBarrageServerDifferenceTime);
}

void loadDifference() {
  const QVariant stored = THDataManager::sharedManager()->exportWithObjectForKey(
      settings_keys::MVBarrageServerDifferenceTime);
  double expected = kNotLoaded;  // One that was learnt meanwhile is newer.
  gDifference.compare_exchange_strong(expected, MVHD_asDouble(stored));
}

}  // namespace

QDateTime MVBarrageClock::dateForUserDevice() { return QDateTime::currentDateTime(); }

double MVBarrageClock::timeForUserDeviceBySecond() {
  return static_cast<double>(timeForUserDeviceByMillisecond()) / 1000;
}

int64_t MVBarrageClock::timeForUserDeviceByMillisecond() {
  return QDateTime::currentMSecsSinceEpoch();
}

QDateTime MVBarrageClock::dateForServer() {
  return QDateTime::fromMSecsSinceEpoch(timeForServerByMillisecond());
}

double MVBarrageClock::timeForServerBySecond() {
  return timeForUserDeviceBySecond() + retrieveServerDifferenceTime();
}

int64_t MVBarrageClock::timeForServerByMillisecond() {
  return MVHD_asLongLong(timeForServerBySecond() * 1000);
}

void MVBarrageClock::saveServerDifferenceTime(double seconds) {
  // Set before the save, which reads it from here.
  gDifference = seconds;
  isMainThread() ? storeDifference() : kit::postToMain(storeDifference);
}

double MVBarrageClock::retrieveServerDifferenceTime() {
  if (gDifference == kNotLoaded && isMainThread()) loadDifference();
  const double difference = gDifference;
  return difference == kNotLoaded ? 0 : difference;
}

// A server time of 1005 against a device time of 1000 saves +5, which later calls add to the
// device's time.
void MVBarrageClock::adjustClockWithServerTime(double seconds) {
  if (seconds > 0) saveServerDifferenceTime(seconds - timeForUserDeviceBySecond());
}

double MVBarrageClock::timeFromServerData(const QVariant& value) {
  return MVHD_asDouble(value) / 1000;
}
