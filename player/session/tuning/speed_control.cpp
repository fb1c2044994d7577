#include <array>

#include "common/osal/number_text.h"
#include "player/session/base/session_utils.h"
#include "player/session/tuning/item_options.h"
#include "player/session/tuning/make_param.h"
#include "player/session/tuning/param_lists.h"

namespace MirvoPlayerNS {
namespace {

constexpr int kHasTimeWindow = 0x10;
constexpr int kKeepsTargetBuffer = 0x20;

int integer(int key, int absent) {
  const std::string text = configText(key);
  return text.empty() ? absent : LeadingInt32(text);
}

float real(int key, float absent) {
  const std::string text = configText(key);
  return text.empty() ? absent : static_cast<float>(LeadingReal(text));
}

int byQuality(int key, int absent, int hd, const char* name) {
  const std::string text = configText(key);
  std::array<int, 8> values{};
  parseLoadingTimeout(text, values.data(), static_cast<int>(values.size()));
  const int own = values[hdToBufferIndex(hd)];
  const int value = text.empty() ? absent : own > 0 ? own : values.front();
  logInfo("Speed control config: %s, %s: %d", text.c_str(), name, value);
  return value;
}

bool isInTimeWindow(TimeOfDay now) {
  TimeOfDay start{0, 0};
  TimeOfDay end{24, 59};
  scanInts(configText(122), ",_,", {&start.hour, &end.hour, &start.minute, &end.minute});
  logInfo("enable_time: %d:%d, %d:%d", start.hour, start.minute, end.hour, end.minute);
  return now >= start && now <= end;
}

bool isExemptOrigin(const std::string& url) {
  const std::string peers = configText(143);
  const std::string servers = configText(334);
  logInfo("Get Vantor disable limit p2p: %s", peers.c_str());
  logInfo("Get Vantor disable limit cdn: %s", servers.c_str());
  return !url.empty() && LeadingInt32(contains(url, "127.0.0.1") ? peers : servers) == 1;
}

}  // namespace

int speedControlMode(bool sampled, const std::string& url, bool isMaster, TimeOfDay now) {
  int mode = sampled ? integer(54, 0) : 0;
  if ((mode & kHasTimeWindow) && !isInTimeWindow(now)) mode = 0;
  if (mode != 0 && isExemptOrigin(url)) mode = 0;
  const std::string disabled = mode != 0 && isMaster ? configText(186) : "NaN";
  if (disabled == "1") mode = 0;
  logInfo("Enable Speed Control, Zeruvid disable speed control: %s, isMasterM3u8: %d, mode: %d",
          disabled.c_str(), isMaster, mode);
  return mode;
}

Param speedControlList(SpeedControl& control, int hd) {
  control.mInitTargetBuffer = byQuality(132, 45, hd, "minBuffer");
  control.mMaxTargetBuffer = byQuality(133, 300, hd, "maxBuffer");
  if (!(control.mbEnableAASC & kKeepsTargetBuffer)) {
    control.mCurTargetBuffer = control.mInitTargetBuffer;
  }
  return makeParam(
      control.mbEnableAASC, byQuality(55, 300, hd, "target buffer"), integer(64, 20),  // hungry gap
      real(65, 0.2f),                                                                  // its factor
      real(66, 2.0f),  // factor at which the download pauses
      integer(56, 3),  // window
      integer(57, 3),  // frequency
      real(58, 1.2f),  // bitrate factor
      real(59, 0.4f),  // bitrate change factor
      real(60, 0.3f),  // buffer factor
      control.mInitTargetBuffer, control.mMaxTargetBuffer, byQuality(134, 15, hd, "incRate"),
      byQuality(137, 30, hd, "launchTime"), byQuality(209, 30, hd, "boundary min"),
      byQuality(210, 33, hd, "boundary low"), byQuality(211, 67, hd, "boundary high"),
      byQuality(212, 3, hd, "raio of bitrate"), real(187, 30.0f),  // the model's buffer
      integer(188, 4),                                             // its "unlimit"
      real(189, 0.9f),                                             // its ratio
      integer(190, 20));                                           // its switch-out
}

}  // namespace MirvoPlayerNS
