#pragma once

#include <QDateTime>
#include <QVariant>

#include <cstdint>

// The device's wall time, and the comment service's. Any thread may call; the difference between
// the two is loaded by the main thread's first call, and saved there.
struct MVBarrageClock {
  static QDateTime dateForUserDevice();
  static double timeForUserDeviceBySecond();
  static int64_t timeForUserDeviceByMillisecond();
  static QDateTime dateForServer();
  static double timeForServerBySecond();
  static int64_t timeForServerByMillisecond();

  static void saveServerDifferenceTime(double seconds);
  static double retrieveServerDifferenceTime();
  // A time of 0 or less changes nothing.
  static void adjustClockWithServerTime(double seconds);
  // The service's milliseconds as seconds.
  static double timeFromServerData(const QVariant& value);
};
