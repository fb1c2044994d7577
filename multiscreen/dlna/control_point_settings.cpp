/*
 * Changes the stack's settings by reading the stored ones, or the defaults when none are stored,
 * altering some fields and storing the whole again. Fields that a call doesn't name thus keep
 * their values. The text form is driven by two tables, so a further key of either kind needs only
 * a row there.
 */
#include "common/osal/number_text.h"
#include "multiscreen/dlna/control_point.h"
#include "multiscreen/dlna/json.h"
#include "multiscreen/upnp/settings.h"

namespace dlna {
namespace {

using upnp::DlnaSettings;

// Both bounds are allowed values, and a number outside them is ignored, not clamped. For
// proj_timeout "999" is stored, while "1000" leaves the former value. The two timeouts may be
// negative, discover_type may not.
constexpr struct {
  const char* key;
  int32_t DlnaSettings::*field;
  int32_t least;
  int32_t most;
} kNumbers[] = {
    {"proj_timeout", &DlnaSettings::proj_timeout, INT32_MIN, 999},
    {"upnp_connect_timeout", &DlnaSettings::upnp_connect_timeout, INT32_MIN, 999},
    {"discover_type", &DlnaSettings::discover_type, 0, INT32_MAX},
};

constexpr struct {
  const char* key;
  bool DlnaSettings::*field;
} kFlags[] = {
    {"is_clean_queue", &DlnaSettings::is_clean_queue},
    {"is_support_chinese", &DlnaSettings::is_support_chinese},
    {"is_check_des", &DlnaSettings::is_check_des},
    {"support_xml_error", &DlnaSettings::support_xml_error},
    {"discover_only_mediarender", &DlnaSettings::discover_only_mediarender},
};

}  // namespace

void DlnaControlPoint::SetVantorData(int32_t retryCount, int32_t projectionTimeout) {
  DlnaSettings settings = upnp::StoredSettings().value_or(DlnaSettings());
  // Both numbers are stored as given; the bounds of kNumbers hold for the text form only.
  settings.connect_retry_count = retryCount;
  settings.proj_timeout = projectionTimeout;
  upnp::StoreSettings(settings);
}

void DlnaControlPoint::SetVantorStrData(const char* text) {
  if (!text) return;
  DlnaSettings settings = upnp::StoredSettings().value_or(DlnaSettings());
  const Json given = Json::parse(text);
  for (const auto& [key, field, least, most] : kNumbers) {
    const auto value = given[key].text();
    if (!value) continue;
    const int32_t number = LeadingInt32(*value);
    if (number >= least && number <= most) settings.*field = number;
  }
  for (const auto& [key, field] : kFlags) {
    // The comparison is exact: "True", "1" and "false" all leave the flag as it was.
    if (given[key].text() == "true") settings.*field = true;
  }
  upnp::StoreSettings(settings);
}

void DlnaControlPoint::SetVantorDataAndAutoClean(int32_t retryCount, int32_t projectionTimeout,
                                                 bool autoClean) {
  SetVantorData(retryCount, projectionTimeout);
  EnableAutoClean(autoClean);
}

void DlnaControlPoint::EnableUpnpNoblockingConnect(int32_t timeoutSeconds, int32_t on) {
  // Goes directly to the stack and leaves the stored settings alone.
  upnp::UpnpSetNoblockingConnect(timeoutSeconds, on);
}

}  // namespace dlna
