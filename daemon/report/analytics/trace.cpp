#include "daemon/report/analytics/trace.h"

#include <ctime>
#include <initializer_list>

#include "common/xo/util/process.h"
#include "daemon/report/analytics/configuration.h"
#include "daemon/report/analytics/device.h"

namespace mxget {
namespace {

constexpr time_t kCollectorZoneSeconds = 8 * 3600;

std::string CollectorTime(uint64_t milliseconds) {
  const time_t seconds = static_cast<time_t>(milliseconds / 1000) + kCollectorZoneSeconds;
  tm parts{};
  char text[32];
  if (!gmtime_r(&seconds, &parts)) return {};
  return {text, std::strftime(text, sizeof(text), "%Y-%m-%d %H:%M:%S", &parts)};
}

std::string ArgumentList(const std::map<std::string, std::string>& args) {
  std::string list;
  for (const auto& [key, value] : args) {
    if (!key.empty()) list += (list.empty() ? "" : ",") + key + "=" + value;
  }
  return list;
}

// Each with its separator behind it.
std::string Fields(std::initializer_list<std::string> values) {
  std::string text;
  for (const std::string& value : values) text += QBRestStringUtils::orDash(value) + "||";
  return text;
}

}  // namespace

std::string QBRestTraceFZ::produceTraceLog(const analytics_event& event) {
  const uint64_t now = xo::utils::get_tick_count();
  return Fields({CollectorTime(now), std::to_string(now), event.page.empty() ? "ZT" : event.page,
                 std::to_string(event.eventId), event.arg1, event.arg2, event.arg3}) +
         QBRestStringUtils::orDash(ArgumentList(event.args));
}

std::string QBRestTraceFZ::produceSessionString() {
  static const uint64_t sessionStart = xo::utils::get_tick_count();
  const QBRestDeviceInfo device = QBRestDevice::getDevice();
  const QBRestConfiguration sender = QBRestConfigData::defaultInstance().values();
  return Fields({"5.0.1", device.mImei, device.mImsi, device.mBrand, device.mCpu, device.mDeviceId,
                 device.mDeviceModel, device.mResolution, device.mCarrier, device.mAccess,
                 device.mAccessSubType, sender.channel, sender.appkey}) +
         sender.appVersion.value_or(device.mAppVersion) + "||" +  // the one field that may be empty
         Fields({"-", sender.usernick, "-", device.mCountry, device.mLanguage, device.mOsName,
                 device.mOsVersion, "iOS", "Rest1.0.0", std::to_string(sessionStart), device.mZtdid,
                 "-", "-", "-", "-"});
}

}  // namespace mxget
