#include "app/ComponentCenter/network/content_service.h"

#include "app/ComponentCenter/network/service_call.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

bool usesPreReleaseContent() {
  const QVariant value =
      THDataManager::sharedManager()->exportWithObjectForKey(settings_keys::CMSPre);
  return isNumber(value) && booleanOf(value);
}

QString contentServiceUrl() {
  return serviceUrl(usesPreReleaseContent() ? services::kContentPreRelease : services::kContent,
                    "/columnbus");
}

QString contentServiceClient() {
  const auto text = [](const std::string& value) {
    return presentText(QString::fromStdString(value));
  };
  return toString({{"apppackagekey", "com.mirvo.dazuvu"},
                   {"ztdid", presentText(ZTDevice::ztdid())},
                   {"guid", text(SystemInfor::peerid())},
                   {"os", text(SystemInfor::osType())},
                   {"device", "mvmac"},
                   {"rid", text(SystemInfor::randomID())},
                   {"ver", text(SystemInfor::appVersion())}});
}

http::Request contentRequest(const QVariantMap& parameters) {
  return {.url = http::withQuery(contentServiceUrl(), parameters),
          .timeout = std::chrono::seconds(30),
          .acceptedContentTypes = {"text/html", "application/json"}};
}
