/*
 * Decides whether a movie's download speed is controlled and builds the core player's list for it.
 * speedControlMode() takes a mode from the store and lets several conditions turn it to 0.
 * speedControlList() reads the mode from control.mbEnableAASC, so that has to be set first; it
 * writes the target buffers back into control and returns them among the list's values.
 */
#include <array>

#include "common/osal/number_text.h"
#include "player/session/base/session_utils.h"
#include "player/session/tuning/item_options.h"
#include "player/session/tuning/make_param.h"
#include "player/session/tuning/param_lists.h"

namespace MirvoPlayerNS {
namespace {

// Bits within the mode, so they combine with other bits: 0x31 has both this one and the next.
constexpr int kHasTimeWindow = 0x10;
constexpr int kKeepsTargetBuffer = 0x20;

int integer(Property property, int absent) {
  const std::string text = configText(property);
  return text.empty() ? absent : LeadingInt32(text);
}

float real(Property property, float absent) {
  const std::string text = configText(property);
  return text.empty() ? absent : static_cast<float>(LeadingReal(text));
}

// The fallback is for an empty text only. Otherwise the quality's own place counts, and the first
// place stands in when that is not positive: with places 45, 0, 60, index 1 gives 45 and index 2
// gives 60.
int byQuality(Property property, int absent, int hd, const char* name) {
  const std::string text = configText(property);
  std::array<int, 8> values{};
  parseLoadingTimeout(text, values.data(), static_cast<int>(values.size()));
  const int own = values[hdToBufferIndex(hd)];
  const int value = text.empty() ? absent : own > 0 ? own : values.front();
  logInfo("Speed control config: %s, %s: %d", text.c_str(), name, value);
  return value;
}

// Both ends count as inside. The start must not be later than the end, or no time matches.
bool isInTimeWindow(TimeOfDay now) {
  TimeOfDay start{0, 0};
  TimeOfDay end{24, 59};
  // The targets are listed with both hours before both minutes, not as two complete times.
  scanInts(configText("speed_control_time"), ",_,",
           {&start.hour, &end.hour, &start.minute, &end.minute});
  logInfo("enable_time: %d:%d, %d:%d", start.hour, start.minute, end.hour, end.minute);
  return now >= start && now <= end;
}

// A URL containing the loopback address is judged by the peer setting, any other by the server
// setting; a value of 1 exempts it. An empty URL is never exempt.
bool isExemptOrigin(const std::string& url) {
  const std::string peers = configText("disable_p2p_limit");
  const std::string servers = configText("disable_cdn_limit");
  logInfo("Get Vantor disable limit p2p: %s", peers.c_str());
  logInfo("Get Vantor disable limit cdn: %s", servers.c_str());
  return !url.empty() && LeadingInt32(contains(url, "127.0.0.1") ? peers : servers) == 1;
}

}  // namespace

// The conditions can only clear the mode, never swap it for another, so a nonzero result is the
// stored number with its bits intact. Without sampling the store's mode is not read.
int speedControlMode(bool sampled, const std::string& url, bool isMaster, TimeOfDay now) {
  int mode = sampled ? integer("adaptive_speed_control_enable", 0) : 0;
  if ((mode & kHasTimeWindow) && !isInTimeWindow(now)) mode = 0;
  if (mode != 0 && isExemptOrigin(url)) mode = 0;
  // "NaN" marks in the log that the store was not asked; it cannot equal "1", so it never clears
  // the mode.
  const std::string disabled =
      mode != 0 && isMaster ? configText("zeruvid_disable_speed_control") : "NaN";
  if (disabled == "1") mode = 0;
  logInfo("Enable Speed Control, Zeruvid disable speed control: %s, isMasterM3u8: %d, mode: %d",
          disabled.c_str(), isMaster, mode);
  return mode;
}

// The target buffers are set before the list is built because they are items of it. Their lookups
// cannot move into the argument list without care, as C++ does not fix the order in which
// arguments are evaluated.
Param speedControlList(SpeedControl& control, int hd) {
  control.mInitTargetBuffer = byQuality("speed_control_minbuffer", 45, hd, "minBuffer");
  control.mMaxTargetBuffer = byQuality("speed_control_maxbuffer", 300, hd, "maxBuffer");
  // Without the keep bit the current target starts over at the initial one, 45 when the store has
  // no value; with it, the target reached so far stays.
  if (!(control.mbEnableAASC & kKeepsTargetBuffer)) {
    control.mCurTargetBuffer = control.mInitTargetBuffer;
  }
  // makeParam() appends in the order written and takes each item's type from the argument, so
  // real() gives a float item and integer() an int32 one. Swapping the two helpers would change
  // the item's type.
  return makeParam(
      control.mbEnableAASC, byQuality("adaptive_speed_control_buffer", 300, hd, "target buffer"),
      integer("adaptive_speed_control_hungrygap", 20),        // hungry gap
      real("adaptive_speed_control_hungrygap_factor", 0.2f),  // its factor
      real("adaptive_speed_control_pause_download_factor",
           2.0f),                                           // factor at which the download pauses
      integer("adaptive_speed_control_window", 3),          // window
      integer("adaptive_speed_control_frequency", 3),       // frequency
      real("adaptive_speed_control_bitrate_factor", 1.2f),  // bitrate factor
      real("adaptive_speed_control_bitrate_change_factor", 0.4f),  // bitrate change factor
      real("adaptive_speed_control_buffer_factor", 0.3f),          // buffer factor
      control.mInitTargetBuffer, control.mMaxTargetBuffer,
      byQuality("speed_control_increase_rate", 15, hd, "incRate"),
      byQuality("speed_control_launch_time", 30, hd, "launchTime"),
      byQuality("speed_control_boundary_min_sec", 30, hd, "boundary min"),
      byQuality("speed_control_boundary_low_rate", 33, hd, "boundary low"),
      byQuality("speed_control_boundary_high_rate", 67, hd, "boundary high"),
      byQuality("speed_control_ratio_of_bitrate", 3, hd, "raio of bitrate"),
      real("speed_control_ai_buffer", 30.0f),       // the model's buffer
      integer("speed_control_ai_unlimit", 4),       // its "unlimit"
      real("speed_control_ai_ratio", 0.9f),         // its ratio
      integer("speed_control_ai_switch_out", 20));  // its switch-out
}

}  // namespace MirvoPlayerNS
