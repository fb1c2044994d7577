#pragma once

#include "player/playercore/contracts/scheme_player.h"

class MXCoreSchemeWirelesslayerDelegate;

// The scheme player that plays on a device of the local network. Its view() is the overlay that
// stands in for the picture, and stays its own.
class MXCoreCastingPlayer : public MXCoreSchemePlayerFeature {
 public:
  using SuccessBlock = std::function<void(bool success)>;

  // Calls the block before it returns.
  virtual void playWithUrl(const QString& url, const QVariantMap& deviceInfo,
                           const QVariantMap& videoInfo, double start, double end,
                           const SuccessBlock& successBlock) = 0;
  virtual void stopEx(bool) = 0;

  virtual QVariantMap currentPlayDeviceInfo() const { return {}; }
  virtual QVariantList deviceInfoList() const { return {}; }
  virtual void beginSearchDevices() {}
  virtual void endSearchDevices() {}
  virtual void clearProjState() {}
  virtual bool isNeedDisableAd() const { return false; }

  // For players that know a device by its name or address alone.
  virtual void playWithUrlOnDevice(const QString& /*url*/, const QString& /*device*/,
                                   double /*start*/, double /*end*/, const SuccessBlock&) {}
  virtual void playWithUrlAtAddress(const QString& /*url*/, const QString& /*ip*/, int64_t /*port*/,
                                    double /*start*/, double /*total*/) {}
  virtual void sendAuthenticate(const QString&) {}

  // Gets the events of casting: the playback manager, or the facade.
  kit::Weak<MXCoreSchemeWirelesslayerDelegate> wirelessDelegate;
};
