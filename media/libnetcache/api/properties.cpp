/*
 * Turns a numbered property and its text into a change of one named setting. SettingOfProperty
 * finds the key's row in kProperties, and the row's type decides whether the value is stored as
 * text, as a real or, through SetNumber, as a whole number. The row also holds the fallback,
 * factor and limits of such a number. PreloadTaskNumOf shares only the reading of digits, since
 * its key has no row. Nothing is kept between calls.
 */
#include "media/libnetcache/api/properties.h"

#include <algorithm>

#include "common/osal/number_text.h"
#include "media/libnetcache/tools/mv_string.h"

namespace {
// Many rows list their values without names, so the order of the first four fields must stay as it
// is.
struct Property {
  int32_t key;
  const char* setting;
  MVMessage::EntryType type;
  // For a value that is no number. Without one, such a value is refused.
  std::optional<int32_t> fallback = {};
  // Applied to the fallback too: for key 61 a value of "-1" has no leading digit, so -1 * 1024 =
  // -1024 is stored.
  int32_t factor = 1;
  // The limits hold for the number after the factor. For key 31 "25" becomes 10 and "0" becomes 1.
  int32_t least = INT32_MIN;
  int32_t most = INT32_MAX;
};

using enum MVMessage::EntryType;
// The search takes the first row with a key, so a key must stand here once only. Fallback, factor
// and limits have no effect on kString and kDouble rows.
constexpr Property kProperties[] = {
    {1, "KS_Conn_Retry", kString},
    {2, "CDN_Conn_Retry", kString},
    {.key = 3, .setting = "CDN-Read_Timeout", .type = kInt32, .factor = 1000},
    {10, "Queue-Max_size", kInt32},
    {30, "Multi-CDN_Enable", kInt32},
    {.key = 31, .setting = "Multi-Task_Number", .type = kInt32, .least = 1, .most = 10},
    {32, "BiteRate_Rate", kInt32},
    {33, "MemFree-Using_rate", kInt32},
    {35, "Download-Using_simple", kInt32},
    {36, "Download-Using_simple_rtmpe", kInt32},
    {38, "KS_Default_Ip", kString},
    {43, "speedMaxPlay", kString},
    {44, "speedMaxPreload", kString},
    {45, "speedMinPlay", kString},
    {46, "speedMinPreload", kString},
    {.key = 61, .setting = "initial_speed", .type = kInt32, .fallback = -1, .factor = 1024},
    {72, "disable_p2p_playbegin", kInt32, 0},
    {73, "ip_validity_duration", kInt64, 360},
    {74, "enable_use_current_speed", kInt32, 0},
    {75, "ip_speed_check_duration", kInt32, 3000},
    {76, "enable_ip_fast_switch", kInt32, 0},
    {77, "switch_speed_multiple", kDouble},
    {kSwitchToCdnProperty, "enable_p2p_switch_to_cdn", kInt32, 1},
    {104, "parse_content_length", kInt32, 1},
    {106, "enable_ipv6", kInt32, 0},
    {123, "fast_mode_extarnal_size_mb", kInt32, 0},
    {138, "buffer_control", kInt32, 0},
    {143, "disable_limit_p2p", kInt32, 0},
    {178, "jitter_duration_threshold", kInt32, 10000},
    {179, "jitter_low_threshold", kInt32, 100},
    {221, "enable_reset_handle", kInt32, 1},
    {239, "delete_preload_task_async", kInt32, 1},
    {308, "total_timeout_ms", kInt64, 120000},
    {309, "retry_times", kInt32, 60},
    {310, "TCP-Connection-Timeout", kInt32, 4000},
    {390, "enable_cached_duration_update", kInt32, 0},
    {438, "first_packet_timeout", kInt32, 0},
    {439, "data_receive_timeout", kInt32, 0},
    {440, "complete_timeout_init", kInt32, 0},
    {441, "complete_timeout_max", kInt32, 0},
    {442, "complete_timeout_inc", kInt32, 0},
    {454, "max_redirect_times", kInt32, 20},
    {480, "tcp_proto_info_upload_on", kInt32, 0},
    {481, "tcp_proto_info_network", kString},
};

// No setting needs more than 32 bits, and the loaders multiply them.
std::optional<int32_t> NumberOf(std::string_view value) {
  const std::optional<int64_t> number = mv_leading_digits(value);
  if (!number) return std::nullopt;
  // Capped while still 64 bits wide, as the narrowing to 32 bits could otherwise change the value.
  return std::min<int64_t>(*number, INT32_MAX);
}

bool SetNumber(const Property& property, std::string_view value, MVMessage& changes) {
  std::optional<int32_t> number = NumberOf(value);
  if (!number) number = property.fallback;
  if (!number) return false;
  // Multiplied in 64 bits: for key 3 the largest number gives 2,147,483,647,000, which the limit
  // then brings back to INT32_MAX.
  const int64_t stored =
      std::clamp<int64_t>(int64_t{*number} * property.factor, property.least, property.most);
  if (property.type == kInt64) {
    changes.setInt64(property.setting, stored);
  } else {
    changes.setInt32(property.setting, static_cast<int32_t>(stored));
  }
  return true;
}
}  // namespace

std::optional<MVMessage> SettingOfProperty(int32_t key, std::string_view value) {
  const Property* property = std::ranges::find(kProperties, key, &Property::key);
  if (property == std::end(kProperties)) return std::nullopt;
  MVMessage changes;
  // Texts and reals are stored whatever the value; a refusal can come only from SetNumber.
  if (property->type == kString) {
    changes.setString(property->setting, value);
  } else if (property->type == kDouble) {
    changes.setDouble(property->setting, LeadingReal(value));
  } else if (!SetNumber(*property, value, changes)) {
    return std::nullopt;
  }
  return changes;
}

// 1 when the value begins with no digit. A "0" stays 0.
int32_t PreloadTaskNumOf(std::string_view value) { return NumberOf(value).value_or(1); }
