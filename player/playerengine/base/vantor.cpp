/*
 * Asks the current host for switches, as text or as a whole number, and reads the engine's own
 * ones under fixed group names.
 */
#include "player/playerengine/base/vantor.h"

#include "player/playercore/support/host.h"
#include "sdk/values/safe_value.h"

QString MXEVantor::getConfigByGroupName(const QString& group, const QString& key,
                                        const QString& defaultConfig) {
  const auto host = PlayerHost::current();
  if (!host || !host->getConfigByGroupName) return {};
  return host->getConfigByGroupName(group, key, defaultConfig);
}

int64_t MXEVantor::integerConfig(const QString& group, const QString& key, int64_t defaultConfig) {
  const QString value = getConfigByGroupName(group, key, QString::number(defaultConfig));
  // Without a switch service the text is null and the default holds. A text that is empty but not
  // null is still converted.
  return value.isNull() ? defaultConfig : MVHD_asLongLong(value);
}

const MXEngineVantor* MXEngineVantor::sharedInstance() {
  // Made once, at the first call, even when several threads come at the same time.
  static const MXEngineVantor instance;
  return &instance;
}

int64_t MXEngineVantor::impairmentTimeLimit() const {
  return MXEVantor::integerConfig("autoQualitySwitch", "impairmentTimeLimit", 100);
}

int64_t MXEngineVantor::playerSwitch(const char* key, int64_t defaultConfig) {
  return MXEVantor::integerConfig("player_switch_config", key, defaultConfig);
}
