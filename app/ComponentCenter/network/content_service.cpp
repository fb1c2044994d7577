#include "app/ComponentCenter/network/content_service.h"

#include "app/ComponentCenter/network/service_call.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "sdk/values/safe_value.h"

bool usesPreReleaseContent() {
  const QVariant value =
      THDataManager::sharedManager()->exportWithObjectForKey(settings_keys::CMSPre);
  return isNumber(value) && booleanOf(value);
}

QString contentServiceUrl() {
  return serviceUrl(usesPreReleaseContent() ? services::kContentPreRelease : services::kContent,
                    "/columnbus");
}
