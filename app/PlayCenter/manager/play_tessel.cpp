/*
 * Gathers the caller's values, the device and the signed-in user into one set of parameters, and
 * sends it to the content service without waiting for a result. The answer only causes a line in
 * the log.
 */
#include "app/PlayCenter/manager/play_tessel.h"

#include "app/ComponentCenter/network/content_service.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

void NUVPlayTesselManager::requestPlayTesselWithDictionary(const QVariantMap& dictionary) {
  const auto given = [&](const char* key) { return MVHD_stringValueForKey(dictionary, key); };
  // The show and the video travel as JSON text inside "extParams", so they must be complete before
  // the parameters are built.
  QVariantMap extra;
  MVHD_setObject(extra, given("showid"), "showId");
  MVHD_setObject(extra, given("vid"), "videoId");

  QVariantMap parameters{{"extParams", toString(extra)},
                         {"sence", "nuv_play_right"},
                         {"bizCode", "home"},
                         {"systemInfo", systemInfo()},
                         {"gray", "true"}};
  MVHD_setObject(parameters, given("channel"), "channel");
  // Comes after the defaults, so that a given "bizCode" replaces "home".
  MVHD_setObject(parameters, given("bizCode"), "bizCode");
  // A guest's request has no "userId" at all.
  if (const UserManager* user = UserManager::sharedInstance(); user->isLogin())
    parameters["userId"] = user->userId();
  qDebug("dic: %s", qUtf8Printable(toString(parameters)));

  // The callback keeps its own copy of the address, as the request ends with this method.
  const http::Request request = contentRequest(parameters);
  http::send(
      request,
      [url = request.url](const http::Response&) { qDebug("request: %s\n", qUtf8Printable(url)); },
      nullptr);
}

QString NUVPlayTesselManager::systemInfo() { return contentServiceClient(); }
