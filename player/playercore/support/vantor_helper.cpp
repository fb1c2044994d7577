/*
 * Answers questions about the remote switches, either from a snapshot or live. The constructor
 * copies the listed groups from the host, then reads from that copy whether plan B is on. Without
 * plan B the helper's answers stay as they were at its creation; with it, each question goes to
 * the host again. The two static readers ask the host in either case.
 */
#include "player/playercore/support/vantor_helper.h"

#include "player/playercore/support/host.h"
#include "player/playercore/support/log_manager.h"
#include "sdk/values/safe_value.h"

namespace {

// Without plan B only these groups can be found; one that is read through the helper must be
// listed here.
constexpr const char* kSnapshotGroups[] = {
    "player_new_core",      "player_new_core_live",      "player_subtitle_fonts",
    "network_retry_config", "network_retry_config_live", "network_retry_config_4g",
    "speed_control_config", "speed_control_config_live", "speed_control_config_4g",
    "player_engine_buffer", "adaptive_bitrate",          "adaptive_bitrate_4g",
    "network_proto_info",
};

constexpr char kNoSwitchService[] = "Not found Vantor module";

}  // namespace

MXVantorHelper::MXVantorHelper() {
  for (const char* group : kSnapshotGroups) {
    if (const QVariant value = valueForGroup(group); value.isValid()) {
      corvaCoreConfigDic[group] = value;
    }
  }
  // Must follow the loop, as the flag is read from the snapshot. It is not read again, so a later
  // change of the switch needs a new helper.
  supportCorvaCoreConfigPlanB = MVHD_boolValueForKey(corvaCoreConfigDic.value("player_new_core"),
                                                     "mx_support_corvacore_config_planb");
}

QString MXVantorHelper::valueForKey(const QString& key, const QString& group) {
  // Holding the pointer keeps the host's function alive during the call, even if another thread
  // changes the host meanwhile.
  const auto host = PlayerHost::current();
  if (host->getConfigByGroupName) return host->getConfigByGroupName(group, key, {});
  consoleLog(kNoSwitchService);
  return {};
}

QVariant MXVantorHelper::valueForGroup(const QString& group) {
  const auto host = PlayerHost::current();
  if (host->getGroupConfigByGroupName) return host->getGroupConfigByGroupName(group);
  consoleLog(kNoSwitchService);
  return {};
}

QVariant MXVantorHelper::corvaCoreValueForKey(const QString& key, const QString& group) const {
  // The snapshot keeps a value in the type the host's group gave it, while plan B yields text.
  if (!supportCorvaCoreConfigPlanB) return corvaCoreConfigsForGroup(group).toMap().value(key);
  const QString value = valueForKey(key, group);
  // A null text becomes an invalid value, which is also what the snapshot gives for a missing key.
  // An empty text that is not null remains a value.
  return value.isNull() ? QVariant() : value;
}

QVariant MXVantorHelper::corvaCoreConfigsForGroup(const QString& group) const {
  if (supportCorvaCoreConfigPlanB) return valueForGroup(group);
  return MVHD_dictionaryValueForKey(corvaCoreConfigDic, group);
}
