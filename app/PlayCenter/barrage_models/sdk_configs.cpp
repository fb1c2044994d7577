#include "app/PlayCenter/barrage_models/sdk_configs.h"

#include "app/PlayCenter/barrage_models/barrage_util.h"
#include "sdk/support/device.h"

MVBarrageSDKConfigs* MVBarrageSDKConfigs::sharedInstance() {
  static auto* const instance = new MVBarrageSDKConfigs;
  return instance;
}

void MVBarrageSDK::setAppConfigs(const MVBarrageAppConfigs& configs) {
  MVBarrageSDKConfigs::sharedInstance()->appConfigs = configs;
}

bool MVBarrageLogger::debugLogEnabled() {
  return MVBarrageSDKConfigs::sharedInstance()->appConfigs.buildType ==
         MVBarrageAppConfigs::kDebugBuild;
}

void MVBarrageLogger::log(const QString& text) {
  if (debugLogEnabled() && !text.isNull()) qInfo("%s", qUtf8Printable(text));
}

QString MVBarrageDeviceModel::UDID() { return ZTDevice::ztdid(); }

QString MVBarrageDeviceModel::systemVersion() {
  return QString::fromStdString(SystemInfor::sysVersion());
}

bool MVBarrageDeviceModel::isInIphoneX() {
  return MVBarrageUtil::mainScreenPortraitBounds().size() == QSizeF(375, 812);
}
