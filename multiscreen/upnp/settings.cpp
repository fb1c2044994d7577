/*
 * Keeps the settings record and the connect mode behind one lock. Readers get copies, so a later
 * store doesn't change what a caller already holds.
 */
#include "multiscreen/upnp/settings.h"

#include <mutex>

namespace upnp {
namespace {

std::mutex gLock;
std::optional<DlnaSettings> gSettings;
ConnectMode gConnectMode;

}  // namespace

std::optional<DlnaSettings> StoredSettings() {
  const std::lock_guard lock(gLock);
  return gSettings;
}

void StoreSettings(const std::optional<DlnaSettings>& settings) {
  const std::lock_guard lock(gLock);
  gSettings = settings;
}

DlnaSettings SettingsInForce() {
  // The default of two repeats applies without a record; a stored count of 0 stays 0.
  return StoredSettings().value_or(DlnaSettings{.connect_retry_count = 2});
}

void UpnpSetNoblockingConnect(int32_t timeoutSeconds, int32_t on) {
  const std::lock_guard lock(gLock);
  gConnectMode = {on == 1, std::chrono::seconds(timeoutSeconds)};
}

ConnectMode ConnectModeInForce() {
  const std::lock_guard lock(gLock);
  return gConnectMode;
}

}  // namespace upnp
