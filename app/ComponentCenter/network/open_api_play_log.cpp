#include <QUrl>

#include "app/ComponentCenter/network/open_api.h"
#include "app/ComponentCenter/network/open_api_request.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"

// A stoken enters the list escaped, so the query carries it escaped twice: the service expects
// that.

namespace {

constexpr char kUser[] = "user";
constexpr char kGuest[] = "guid";
constexpr char kCookieName[] = "P_sck";

V3_Param_Helper playLogList() {
  V3_Param_Helper list(V3_Param_Helper::kGet);
  list.type = V3_Param_Helper::kGet;
  list.insertParams("appkey", serviceKey(service_keys::kPlayLogAppKey));
  list.insertParams("deviceid", QString::fromStdString(SystemInfor::UUID()));
  list.insertParams("mt", "1");
  return list;
}

// With those of the fields that the record has.
V3_Param_Helper recordList(const QVariant& record, const QString& userType,
                           std::initializer_list<const char*> fields) {
  V3_Param_Helper list = playLogList();
  list.isChange = userType == kUser;  // A guest's history is on the disk.
  for (const char* field : fields) list.insertParams(field, MVHD_stringValueForKey(record, field));
  list.insertParams("os_ver", QString::fromStdString(SystemInfor::sysVersion()));
  list.insertParams("ver", QString::fromStdString(SystemInfor::appVersion()));
  return list;
}

void insertOwner(V3_Param_Helper& list, const QString& userType, const QString& stoken,
                 const QString& guestId) {
  if (userType == kGuest) return list.insertParams("nlid", guestId);
  list.insertParams("stoken", openApiEscaped(stoken));
}

}  // namespace

void MirvoOpenApi_V3::openapiUserPlaylogList(const QString&, const QString& stoken, const QString&,
                                             const QString& uid, const QString& userType,
                                             const QString& psize, Success success,
                                             Failure failure) {
  if (stoken.isNull() && userType != kGuest) return logBadArguments("openapiUserPlaylogList");
  V3_Param_Helper list = playLogList();
  for (const char* key : {"brand", "btype", "network", "os"}) list.insertParams(key, "PC");
  list.insertParams("os_ver", "os_ver");
  list.insertParams("ver", "ver3.0");
  list.insertParams("pg", "1");
  list.insertParams("pz", psize);
  insertOwner(list, userType, stoken, uid);
  openapiV3PlaylistPulish(list, serviceUrl(services::kPlayLog, "/playlog/open/get.json"), stoken,
                          userType, kTimeout, success,
                          thenLogged("openapiUserPlaylogList", failure));
}

void MirvoOpenApi_V3::openapiUsersPlaylogPush(const QString& uid, const QString& userType,
                                              const QString& stoken, const QVariant& dataInput,
                                              Success success, Failure failure) {
  if (!arePresent({uid, userType, stoken}) || !isDictionary(dataInput)) return;
  V3_Param_Helper list =
      recordList(dataInput, userType,
                 {"v", "po", "shid", "hd", "fid", "fob", "fpo", "lang", "cg", "showKind"});
  list.insertParams("tp", presentText(MVHD_stringValueForKey(dataInput, "tp")));
  list.insertParams("hwclass", "1");
  insertOwner(list, userType, stoken, ZTDevice::ztdid());
  openapiV3PlaylistPulish(list, serviceUrl(services::kPlayLog, "/playlog/open/push.json"), stoken,
                          userType, kTimeout, success,
                          thenLogged("openapiUsersPlaylogPush", failure));
}

void MirvoOpenApi_V3::openapiUsersPlaylogDele(const QString& uid, const QString& userType,
                                              const QString& stoken, const QVariant& dataInput,
                                              Success success, Failure failure) {
  if (!arePresent({uid, userType, stoken}) || !isDictionary(dataInput)) return;
  V3_Param_Helper list = recordList(dataInput, userType, {"shid", "fid", "tp", "cg", "v"});
  list.insertParams("stoken", openApiEscaped(stoken));
  if (userType == kGuest) list.insertParams("nlid", ZTDevice::ztdid());
  openapiV3PlaylistPulish(list, serviceUrl(services::kPlayLog, "/playlog/open/delete.json"), stoken,
                          userType, kTimeout, success,
                          thenLogged("openapiUsersPlaylogDele", failure));
}

void MirvoOpenApi_V3::openapiV3PlaylistPulish(V3_Param_Helper list, const QString& url,
                                              const QString& stoken, const QString& userType,
                                              double timeout, Success success, Failure failure) {
  list.url = url;
  list.signV3Param(serviceKey(service_keys::kPlayLogSecret), /*isSignPublic=*/false);
  http::Request request = openApiRequest(list, list.requestStrForplaylog(), timeout);
  if (userType == kUser) {
    const QString domain = serviceKey(service_keys::kCookieDomain);
    const http::Cookie cookie{.name = kCookieName,
                              .value = openApiEscaped(stoken),
                              .domain = domain.isEmpty() ? QUrl(url).host() : domain,
                              .secure = true};
    if (!cookie.domain.isEmpty()) http::storeCookie(cookie);
    request.headers.insert("Cookie", cookie.name + '=' + cookie.value);
  }
  start("openapi_v3_PlaylistPulish", request, success, failure);
}
