// How the store is filled from the remote switch service.

#include <algorithm>
#include <array>

#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
#include "media/configcenter/store/config_center.h"
#include "media/configcenter/store/switch_loader.h"

namespace {
using Form = SwitchLoader::Form;
using Provider = ConfigCenter::Provider;
using Trace = SwitchRow::Trace;
using enum SwitchRow::Lookup;

constexpr const char* kTag = kConfigCenterTag;

// The names under which loaders appear in the log; several share one.
constexpr const char* kFrameName = "getConfigsFromJava";
constexpr const char* kBufferName = "getConfigsNamespaceBuffer";
// loadMultiTask hands this name to its loader too, so entries under it do not tell the two loaders
// apart.
constexpr const char* kEngineBufferName = "getConfigsNamespaceEngineBuffer";
constexpr const char* kPlayerMonitorName = "getConfigsNamespacePlayerMonitor";

// For live play the network retry, engine buffer and multi-task loaders all read this one
// namespace.
constexpr const char* kLiveRetryNamespace = "network_retry_config_live";
constexpr const char* kCoreNamespace = "player_new_core";

// These steer the engine buffer loader and are not stored.
constexpr SwitchRow kNetCacheSizing = {0, "dynamic_netcache_size_open", Trace::kByKey};
constexpr SwitchRow kHalBufferSizing = {0, "dynamic_hal_buffer_size_open", Trace::kByKey, kSingly};
constexpr SwitchRow kMemorySize = {0, "total_memory_size", Trace::kByKey, kSingly, "internal"};

struct MemoryClass {
  int32_t leastMiB;
  const char* netCacheKey;
  const char* halBufferKey;
  const char* defaultSize;
};
// Keep the bounds falling, as the first match wins: 1100 MiB misses 1101 and takes the middle row.
// The INT32_MIN row matches every number, so the search cannot run off the end.
constexpr MemoryClass kMemoryClasses[] = {
    {1101, "high_device_netcache_size", "high_device_hal_buffer_size", "40"},
    {601, "mid_device_netcache_size", "mid_device_hal_buffer_size", "32"},
    {INT32_MIN, "low_device_netcache_size", "low_device_hal_buffer_size", "16"},
};
constexpr const char* kDefaultMemoryFreeRate = "20";

const char* retryNamespace(int isLive) {
  return isLive ? kLiveRetryNamespace : "network_retry_config";
}

const char* speedControlNamespace(int isLive, int isWifi) {
  if (isLive) return "speed_control_config_live";
  return isWifi ? "speed_control_config" : "speed_control_config_4g";
}

// Only an empty text gives `unset`, so an answer of "0" is not mistaken for no answer.
int32_t numberOr(const std::string& text, int32_t unset) {
  return text.empty() ? unset : LeadingInt32(text);
}

// Callers dereference the provider after this, so a failed check must end the load. `operation`
// only names the caller in the log.
bool isValid(const Provider& provider, const char* operation) {
  if (!provider) ZudLogPrint(LOG_INFO, kTag, "ConfigCenter::%s get invalid input", operation);
  return provider != nullptr;
}

// Without an answer the size counts as -1, which lands in the lowest class. The reference stays
// valid because the table is constant static data.
const MemoryClass& readMemoryClass(SwitchLoader& loader) {
  const int32_t memoryMiB = numberOr(loader.read(kMemorySize), -1);
  ZudLogPrint(LOG_INFO, kTag, "iMemorySize: %d", memoryMiB);
  return *std::ranges::find_if(
      kMemoryClasses, [memoryMiB](const MemoryClass& c) { return memoryMiB >= c.leastMiB; });
}

// Stores sizes that fit the device's memory. Each of the two switches counts as on when the
// service gives no answer. With 2048 MiB reported and no size from the service, netcache_size and
// hal_buffer_size both fall back to "40".
void loadDeviceSizes(SwitchLoader& loader) {
  // The class-specific key is only what the service is asked for; the value goes under the common
  // property number, so readers need not know the class.
  const auto loadSize = [&loader](int32_t number, const char* key, const char* fallback) {
    loader.loadOr({number, key, Trace::kByKey, kSingly, kCoreNamespace}, fallback);
  };

  const bool sizeNetCache = numberOr(loader.read(kNetCacheSizing), 1) != 0;
  ZudLogPrint(LOG_INFO, kTag, "bDynamicNetcacheSizeOpen: %d", sizeNetCache);
  // Read regardless of the switches, because either block below may need it.
  const MemoryClass& memory = readMemoryClass(loader);
  if (sizeNetCache) {
    loadSize(propertyNumber("netcache_size"), memory.netCacheKey, memory.defaultSize);
    loadSize(propertyNumber("netcache_memory_free_rate"), "netcache_memory_free_rate",
             kDefaultMemoryFreeRate);
  }

  const bool sizeHalBuffer = numberOr(loader.read(kHalBufferSizing), 1) != 0;
  ZudLogPrint(LOG_INFO, kTag, "bDynamicHalBufferSizeOpen: %d", sizeHalBuffer);
  if (sizeHalBuffer) {
    loadSize(propertyNumber("hal_buffer_size"), memory.halBufferKey, memory.defaultSize);
  }
}

// Takes a plain reference, so the caller has to rule out a null provider first; the loaders below
// that take a Provider check it themselves.
void loadNetwork(ConfigCenter& store, RemoteSwitchSource& source, Form form, int isLive) {
  SwitchLoader loader(store, source, form, retryNamespace(isLive), kBufferName);
  loader.load(switch_table::kNetworkRetry);
}

void loadBitrate(ConfigCenter& store, RemoteSwitchSource& source, Form form, int isWifi) {
  const char* const nameSpace = isWifi ? "adaptive_bitrate" : "adaptive_bitrate_4g";
  SwitchLoader loader(store, source, form, nameSpace, kBufferName);
  loader.load(switch_table::kAdaptiveBitrate);
}

// The device sizes go between the two tables. Where two steps set the same property the later one
// stays, so a change of order can change the result.
void loadEngineBuffer(ConfigCenter& store, const Provider& provider, Form form, int isLive) {
  if (!isValid(provider, kEngineBufferName)) return;
  const char* const nameSpace = isLive ? kLiveRetryNamespace : "player_engine_buffer";
  SwitchLoader loader(store, *provider, form, nameSpace, kEngineBufferName);
  loader.load(switch_table::kEngineTimeouts);
  loadDeviceSizes(loader);
  loader.load(switch_table::kEngineBuffer);
}

// The monitor namespace is the same for live play and for each kind of network, so no flag is
// passed.
void loadPlayerMonitor(ConfigCenter& store, const Provider& provider, Form form) {
  if (!isValid(provider, kPlayerMonitorName)) return;
  SwitchLoader loader(store, *provider, form, "player_monitor", kPlayerMonitorName);
  loader.load(switch_table::kPlayerMonitor);
}

void loadMultiTask(ConfigCenter& store, const Provider& provider, Form form, int isLive) {
  if (!isValid(provider, "getConfigsNamespaceMultiTask")) return;
  SwitchLoader loader(store, *provider, form, retryNamespace(isLive), kEngineBufferName);
  loader.load(switch_table::kMultiTask);
}

void loadSpeedControl(ConfigCenter& store, const Provider& provider, Form form, int isLive,
                      int isWifi) {
  if (!isValid(provider, "getConfigsNamespaceSpeedControl")) return;
  SwitchLoader loader(store, *provider, form, speedControlNamespace(isLive, isWifi), kBufferName);
  // The table is constant, so the swap below works on a local copy and the order for the other
  // form stays put.
  std::array rows = std::to_array(switch_table::kSpeedControl);
  // By key, the switch that enables speed control is asked for first.
  if (form == Form::kByKey) std::swap(rows[0], rows[1]);
  loader.load(rows);
}
}  // namespace

// Asks one switch for the form and then runs six loaders with the same provider and flags. A null
// provider ends the call before anything is stored.
void ConfigCenter::getConfigsFromJava(Provider provider, int isLive, int isWifi) {
  if (!isValid(provider, kFrameName)) return;

  const char* const nameSpace = retryNamespace(isLive);
  // The key is sent exactly as spelled, so editing it would ask for a different switch.
  const std::string answer = provider->getInfo(nameSpace, "get_vantor_by_namesapce");
  ZudLogPrint(LOG_INFO, kTag, "ConfigCenter::getConfigsFromJava value(%s), isAlive(%d), ns(%s)",
              LogText(answer).c_str(), isLive, nameSpace);
  // No answer counts as 1 and picks loading by namespace; only a number of 0 picks loading by key.
  const int32_t byNamespace = numberOr(answer, 1);
  ZudLogPrint(LOG_INFO, kTag, "ConfigCenter::getConfigsFromJava enableNs(%d)", byNamespace);

  // The order matters: speed control's launch time replaces that of the network retry namespace.
  if (byNamespace != 0) {
    ZudLogPrint(LOG_INFO, kTag, "ConfigCenter::getConfigsFromJava by namespace");
    getConfigsByNs_Network(provider, isLive);
    getConfigsByNs_ABR(provider, isWifi);
    getConfigsNamespaceEngineBuffer(provider, isLive);
    getConfigsNamespacePlayerMonitor(provider);
    getConfigsNamespaceMultiTask(provider, isLive);
    getConfigsNamespaceSpeedControl(provider, isLive, isWifi);
  } else {
    // This list has to match the one above: a loader added to one branch only would leave its
    // properties alone in the other form.
    ZudLogPrint(LOG_INFO, kTag, "ConfigCenter::getConfigsFromJava by key");
    getConfigsByKey_Network(provider, isLive);
    getConfigsByKey_ABR(provider, isWifi);
    getConfigsByKey_EngineBuffer(provider, isLive);
    getConfigsByKey_PlayerMonitor(provider);
    getConfigsByKey_MultiTask(provider, isLive);
    getConfigsByKey_SpeedControl(provider, isLive, isWifi);
  }
}

// The provider is checked before it is dereferenced for loadNetwork. A failed check is logged
// under this method's own name.
void ConfigCenter::getConfigsByNs_Network(Provider provider, int isLive) {
  ZudLogPrint(LOG_INFO, kTag, "ConfigCenter::getConfigsByNs_Network enter");
  if (isValid(provider, __func__)) loadNetwork(*this, *provider, Form::kByNamespace, isLive);
}

void ConfigCenter::getConfigsByKey_Network(Provider provider, int isLive) {
  if (isValid(provider, kFrameName)) loadNetwork(*this, *provider, Form::kByKey, isLive);
}

void ConfigCenter::getConfigsByNs_ABR(Provider provider, int isWifi) {
  ZudLogPrint(LOG_INFO, kTag, "ConfigCenter::getConfigsByNs_ABR enter");
  if (isValid(provider, __func__)) loadBitrate(*this, *provider, Form::kByNamespace, isWifi);
}

void ConfigCenter::getConfigsByKey_ABR(Provider provider, int isWifi) {
  if (isValid(provider, kFrameName)) loadBitrate(*this, *provider, Form::kByKey, isWifi);
}

// No check here, because loadEngineBuffer makes its own before it uses the provider.
void ConfigCenter::getConfigsNamespaceEngineBuffer(Provider provider, int isLive) {
  loadEngineBuffer(*this, provider, Form::kByNamespace, isLive);
}

void ConfigCenter::getConfigsByKey_EngineBuffer(Provider provider, int isLive) {
  loadEngineBuffer(*this, provider, Form::kByKey, isLive);
}

void ConfigCenter::getConfigsNamespacePlayerMonitor(Provider provider) {
  loadPlayerMonitor(*this, provider, Form::kByNamespace);
}

void ConfigCenter::getConfigsByKey_PlayerMonitor(Provider provider) {
  loadPlayerMonitor(*this, provider, Form::kByKey);
}

void ConfigCenter::getConfigsNamespaceMultiTask(Provider provider, int isLive) {
  loadMultiTask(*this, provider, Form::kByNamespace, isLive);
}

void ConfigCenter::getConfigsByKey_MultiTask(Provider provider, int isLive) {
  loadMultiTask(*this, provider, Form::kByKey, isLive);
}

void ConfigCenter::getConfigsNamespaceSpeedControl(Provider provider, int isLive, int isWifi) {
  loadSpeedControl(*this, provider, Form::kByNamespace, isLive, isWifi);
}

// Here loadSpeedControl swaps its first two rows before loading; the set of switches stays the
// same.
void ConfigCenter::getConfigsByKey_SpeedControl(Provider provider, int isLive, int isWifi) {
  loadSpeedControl(*this, provider, Form::kByKey, isLive, isWifi);
}
