#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

// Process-wide settings. They outlive the stack's finish; any thread may read and write them.
namespace upnp {

struct DlnaSettings {
  int32_t connect_retry_count = 0;   // repeats of a failed blocking connect
  int32_t proj_timeout = 0;          // only kept
  int32_t upnp_connect_timeout = 0;  // only kept: UpnpSetNoblockingConnect sets the one in force
  bool is_clean_queue = false;       // a full thread pool drops all its queued jobs
  bool is_support_chinese = false;   // message heads may hold bytes above 126
  bool is_check_des = false;         // the description of a listed renderer isn't fetched again
  int32_t discover_type = 0;         // 1: search root devices; 2: renderers, then root devices
  bool support_xml_error = false;    // a bare "&" in XML is the character
  bool discover_only_mediarender = false;
};

// None until somebody stores a record.
std::optional<DlnaSettings> StoredSettings();
void StoreSettings(const std::optional<DlnaSettings>& settings);
// The stored record; without one, all is off and a failed connect is repeated twice.
DlnaSettings SettingsInForce();

struct ConnectMode {
  bool nonBlocking = false;  // one attempt within the time-out, in place of repeated patient ones
  std::chrono::seconds timeout{10};
};

// Non-blocking connecting is on exactly when `on` is 1.
void UpnpSetNoblockingConnect(int32_t timeoutSeconds, int32_t on);
ConnectMode ConnectModeInForce();

}  // namespace upnp
