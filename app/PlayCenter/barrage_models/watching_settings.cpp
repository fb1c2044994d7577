#include "app/PlayCenter/barrage_models/watching_settings.h"

#include "app/ComponentCenter/settings/settings_keys.h"
#include "sdk/values/safe_value.h"

using namespace settings_keys;

MVBarrageWatchingSettings* MVBarrageWatchingSettings::sharedInstance() {
  static auto* const instance = new MVBarrageWatchingSettings;
  return instance;
}

QVariantMap MVBarrageWatchingSettings::globalDefaultSettings() {
  return {{isBarrageSwitchOn, false},
          {viewingAlpha, 1.0f},
          {displayArea, 0.3f},
          {showDuration, 8.0f},
          {isFilteringTopBarrage, false},
          {isFilteringBottomBarrage, false},
          {isFilteringColorBarrage, false},
          {kMVBarrageWatchingType, kOrdinaryWatchingType}};
}

void MVBarrageWatchingSettings::setDefaultSettings(const QVariantMap& settings) {
  mDefaultSettings = globalDefaultSettings();
  mDefaultSettings.insert(settings);
}

float MVBarrageWatchingSettings::defaultTransparency() const {
  return MVHD_asFloat(mDefaultSettings[viewingAlpha]);
}

float MVBarrageWatchingSettings::defaultDensity() const {
  return MVHD_asFloat(mDefaultSettings[displayArea]);
}

float MVBarrageWatchingSettings::defaultShowDuration() const {
  return MVHD_asFloat(mDefaultSettings[showDuration]);
}

int MVBarrageWatchingSettings::defaultWatchingType() const {
  return MVHD_asInt(mDefaultSettings[kMVBarrageWatchingType]);
}
