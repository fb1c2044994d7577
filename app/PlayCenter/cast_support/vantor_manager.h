/*
 * Holds the casting switches as plain fields, with getters for the readers and static look-ups
 * that supply the values. The constructor and each kConfigNotification run
 * updateConfigVantorValue, which writes all the fields anew. A value put directly into a field
 * therefore lasts only until the next update.
 */
#pragma once

#include <QObject>
#include <QStringList>
#include <QVariant>

#include <cstdint>

// The casting switches. The four look-ups are where a remote source would come in; as there is
// none, each switch has its default. Main thread only.
class MXWirelessVantorManager : public QObject {
 public:
  // Has all switches looked up again.
  static constexpr char kConfigNotification[] = "multiscreen_config_vantor";

  // The first call creates the manager, which loads the switches before it is returned.
  static MXWirelessVantorManager* sharedInstance();

  void onHandleMultiscreenConfigUpdate() { updateConfigVantorValue(); }
  // No signal tells of the change, so whoever keeps a copy of a switch has to ask again.
  void updateConfigVantorValue();

  // A source added here has to keep to maxValue itself, since the caller only raises values that
  // are too low.
  static uint64_t checkIntegerValue(const QString& /*key*/, uint64_t defaultValue,
                                    uint64_t /*maxValue*/) {
    return defaultValue;
  }
  static bool checkBoolValue(const QString& /*key*/, bool defaultValue) { return defaultValue; }
  static QString checkStrValue(const QString& /*key*/, const QString& /*defaultValue*/) {
    return "";
  }
  // There is no default to fall back on, so the three manufacturer lists come out empty.
  static QStringList fetchManufactureListByName(const QString& /*key*/) { return {}; }

  // The time-outs are seconds.
  uint64_t projRetryCount() const { return mProjRetryCount; }
  // 10 by default; the table allows 0 to 60.
  uint64_t projTimeout() const { return mProjTimeout; }
  // 20 by default and never below 10 after an update.
  uint64_t projReqSuccTimeout() const { return mProjReqSuccTimeout; }
  // 30 by default and never below 20 after an update.
  uint64_t projAliveTimeout() const { return mProjAliveTimeout; }
  uint64_t upnpConnectTimeout() const { return mUpnpConnectTimeout; }

  bool isShowNowbar() const { return mShowNowbar; }
  bool isNowbarDisableAdv() const { return mNowbarDisableAdv; }
  bool isMetaDataHasURL() const { return mMetaDataHasURL; }
  bool isPlayByVid() const { return mPlayByVid; }
  // True after every update, whatever the look-up says.
  bool isEnableDevAliveDetect() const { return mEnableDevAliveDetect; }
  bool isAddURLTag() const { return mAddURLTag; }
  bool isEnableHistoryDev() const { return mEnableHistoryDev; }
  bool isEnableHttpDNS() const { return mEnableHttpDNS; }
  bool isEnableUpnpUnblockConnect() const { return mEnableUpnpUnblockConnect; }
  bool isEnableGetKgateDevice() const { return mEnableGetKgateDevice; }
  bool isEnableGetHistoryDevice() const { return mEnableGetHistoryDevice; }
  bool isAddSamsungDlnaTag() const { return mAddSamsungDlnaTag; }
  bool isContinueProjDisableAdv() const { return mContinueProjDisableAdv; }
  bool isFilterKgateDeviceByGateway() const { return mFilterKgateDeviceByGateway; }
  bool isProcessMiniServerError() const { return mProcessMiniServerError; }
  bool isDisplayHistoryDevice() const { return mDisplayHistoryDevice; }
  bool isAutoDetectWifi() const { return mAutoDetectWifi; }

  // Beginnings of manufacturers' names.
  QStringList oneSegManufactureList() const { return mOneSegManufactureArr; }
  QStringList dlnaOptManufactureList() const { return mDlnaOptManufactureArr; }
  QStringList disableKMirvoUrlManufactureList() const { return mDisableKMirvoUrlManufactureList; }
  // JSON, with the control point's own settings.
  QString upnpVantorData() const { return mUpnpVantorData; }
  // An invalid QVariant, so a caller must be ready for no position at all.
  static QVariant nowbarPos() { return {}; }

  // The fields are public because the tables in the source file, which are outside the class, take
  // pointers to them. The starting values here are replaced before sharedInstance hands the
  // manager out.
  bool mShowNowbar = false;
  bool mNowbarDisableAdv = false;
  bool mMetaDataHasURL = false;
  bool mPlayByVid = false;
  bool mEnableDevAliveDetect = false;
  bool mAddURLTag = false;
  bool mEnableHistoryDev = false;
  bool mEnableHttpDNS = false;
  bool mEnableUpnpUnblockConnect = false;
  bool mEnableGetKgateDevice = false;
  bool mEnableGetHistoryDevice = false;
  bool mAddSamsungDlnaTag = false;
  bool mContinueProjDisableAdv = false;
  bool mFilterKgateDeviceByGateway = false;
  bool mProcessMiniServerError = false;
  bool mDisplayHistoryDevice = false;
  bool mAutoDetectWifi = false;
  uint64_t mProjRetryCount = 0;
  uint64_t mProjTimeout = 0;
  uint64_t mProjReqSuccTimeout = 0;
  uint64_t mProjAliveTimeout = 0;
  uint64_t mUpnpConnectTimeout = 0;
  QStringList mOneSegManufactureArr;
  QStringList mDlnaOptManufactureArr;
  QStringList mDisableKMirvoUrlManufactureList;
  QString mUpnpVantorData;

 private:
  // Private, so that sharedInstance makes the only one and the notification is observed once.
  MXWirelessVantorManager();
};
