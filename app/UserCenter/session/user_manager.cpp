#include "app/UserCenter/session/user_manager.h"

#include "app/ComponentCenter/network/site_cookies.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/NUVNotification/commands.h"
#include "sdk/support/device.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/url_encode.h"

UserManager* UserManager::sharedInstance() {
  static auto* manager = new UserManager;
  return manager;
}

UserManager::UserManager() {
  mRefreshTimer.setInterval(std::chrono::minutes(1));
  mRefreshTimer.callOnTimeout([this] { refreshToken(); });
}

QString UserManager::userId() const {
  return is_login ? access_my_info.userid : QString::fromStdString(SystemInfor::peerid());
}

bool UserManager::mayBePowerVip() const {
  if (isPowerVip() || mKnowsLevel) return isPowerVip();
  const auto* settings = THDataManager::sharedManager();
  return is_login || booleanOf(settings->exportWithObjectForKey(settings_keys::user_autoLogin));
}

void UserManager::reSet() {
  UserManager& user = *sharedInstance();
  ++user.mSession;
  loginOut();
  user.is_login = false;
  user.user_info.reSet();
  user.access_my_info.reSet();
  user.vipIconURLString.clear();
  user.mmid = user.vipExptime = "";
  user.mKnowsLevel = false;
  user.myticketsNum = 0;
  removeStoredSession();
}

void UserManager::loginOut() {
  UserManager& user = *sharedInstance();
  user.mRefreshTimer.stop();
  user.mRenewal = {};
  user.mCrossLogin = {};
  clearLoginCookies();
}

void UserManager::removeStoredSession() {
  using namespace settings_keys;
  for (const char* key : {user_stoken, user_ptoken, user_id, user_mvtk, user_autoLogin}) {
    THDataManager::sharedManager()->importWithObject({}, key);
  }
}

void UserManager::loadCooike() {
  const UserAccessInfoModel& tokens = sharedInstance()->user_info;
  const auto store = [](const char* name, const QString& value, bool isToken) {
    if (!value.isNull()) http::storeCookie(siteCookie(name, value, isToken));
  };
  store(token_cookies::kStoken, UrlEncode::encodeString(tokens.stoken, false, true), true);
  store(token_cookies::kPtoken, UrlEncode::encodeString(tokens.ptoken, false, true), true);
  store("__mvsuid", QString::fromStdString(SystemInfor::address()), false);
  store("hw_mac", QString::fromStdString(SystemInfor::address()), false);
  store("ztdid", ZTDevice::ztdid(), false);
  if (tokens.stoken.isNull() && tokens.ptoken.isNull()) return;
  NUVNotification::syncPostNotify(commands::kLoadCookieAfterLogin);
}

void UserManager::clearLoginCookies() {
  http::removeCookies([](const http::Cookie& cookie) {
    using namespace token_cookies;
    return cookie.name == kStoken || cookie.name == kPtoken || cookie.name == kMvtk;
  });
  NUVNotification::syncPostNotify(commands::kCleanCookieAfterLogout);
}

void UserManager::clearAllLoaclCookies() { http::removeAllCookies(); }
