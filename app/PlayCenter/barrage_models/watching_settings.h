#pragma once

#include <QVariant>

// The one default that is not also a setting of the viewer's.
inline constexpr char kMVBarrageWatchingType[] = "MVBarrageWatchingType";

// How comments are watched unless the viewer has chosen: the service's defaults for the video, laid
// over ours. The keys are those of settings_keys.h. The instance is for the main thread.
class MVBarrageWatchingSettings {
 public:
  static constexpr int kOrdinaryWatchingType = 1;

  static MVBarrageWatchingSettings* sharedInstance();

  static constexpr float minimumTransparency() { return 0; }
  static constexpr float maximumTransparency() { return 1; }
  static constexpr float minimumDensity() { return 0; }
  static constexpr float maximumDensity() { return 0.8f; }
  static constexpr float minimumVelocity() { return 0.5f; }
  static constexpr float maximumVelocity() { return 2; }
  static constexpr float velocityValueFromDuration(float duration) {
    return (duration - 4) * -0.25f + maximumVelocity();
  }
  static constexpr float durationValueFromVelocity(float velocity) {
    return (maximumVelocity() + 1 - velocity) * 4;
  }

  static QVariantMap globalDefaultSettings();
  const QVariantMap& defaultSettings() const { return mDefaultSettings; }
  // An empty map restores the global defaults.
  void setDefaultSettings(const QVariantMap& settings);

  float defaultTransparency() const;
  float defaultDensity() const;
  float defaultShowDuration() const;
  float defaultVelocity() const { return velocityValueFromDuration(defaultShowDuration()); }
  int defaultWatchingType() const;

 private:
  QVariantMap mDefaultSettings = globalDefaultSettings();
};
