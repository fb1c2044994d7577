#pragma once

#include <QString>
#include <QVariant>

#include <cstdint>
#include <functional>

// What the native player asks about this machine, and small rules of the bridge. Any thread.
struct MXCoreSoftwareUtility {
  static int64_t getTotalMemorySize();      // MiB
  static int64_t getAvailableMemorySize();  // KiB; 0 when the system does not tell
  // What the playlist text calls the quality; -1 for an unknown one.
  static int32_t hdFlagFromQuality(uint64_t quality);
  static QVariantMap parseStringToDicWithinputStr(const QString& input, const QString& separator,
                                                  const QString& assignment);
  // No rule puts a user into a bucket.
  static bool bucketSwitchWithGroupName(const QString& /*group*/, const QString& /*key*/) {
    return false;
  }
  static bool renderUseMetal() { return false; }
  static bool isCurDeviceArchaic();
  // The application has no reachability manager that could name the network.
  static QString getNetworkStatus() { return "NONE"; }
};

// Both run the block at once on the main thread. Never wait from a native thread: the main thread
// may be waiting for it.
void MXRunOnMainQueueSync(const std::function<void()>& block);
void MXRunOnMainQueueMaybeSync(const std::function<void()>& block, bool waits);

// The dotted form of an IPv4 address whose first part is the lowest byte; "-1" for 0.
QString CorvaCoreSoftIpFromIntegerValue(int64_t value);
