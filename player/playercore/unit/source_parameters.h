#pragma once

#include <QStringList>
#include <QVariant>

#include "player/session/base/para.h"

// What a unit keeps of the user information, and the parameters that a session gets from that with
// each kind of source.
struct UnitSettings {
  using ParamMap = MirvoPlayerNS::ParamMap;

  // A missing flag or quality stays as it is, but for the two feed modes.
  void apply(const QVariantMap& userInfo);

  ParamMap forDataSource(const QVariantMap& userInfo) const;
  ParamMap forQualitySwitch(const QVariantMap& userInfo) const;
  ParamMap forPreAddedSource(const QVariantMap& userInfo) const;
  ParamMap forAdjectiveSource(const QVariantMap& params) const;
  ParamMap forBranch(double positionMs) const;
  ParamMap forMidRolls() const;

  bool livePlaying = false;
  bool hardwareEnable = false;
  bool isLocalPlay = false;
  bool isFeedMode = false;
  bool isElecFeedMode = false;
  bool isInteractiveVideo = false;
  bool isSpaceNavigationVideo = false;
  bool isNativeRenderSubtitle = true;
  uint64_t quality = 0;
  QStringList subtitleUrls;
  // -1 where none was given.
  int64_t playingBufferTime = -1;
  int64_t beforePlayBufferTime = -1;
  int64_t pursueVideoFrameType = -1;
  int64_t bufferStateInfoUploadEnable = -1;
  int64_t seiInfoUploadEnable = -1;
  int64_t seiInterval = -1;
  int64_t adInterval = -1;
};

// "1" when the device falls into one of the buckets, which are digits; else "0".
QString hitAdaptiveSpeedWithZtdid(const QString& deviceId, const QStringList& buckets);
