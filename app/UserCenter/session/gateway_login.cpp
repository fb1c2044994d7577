#include "app/UserCenter/session/gateway_login.h"

#include "app/UserCenter/session/user_manager.h"

KGateLogin* KGateLogin::sharedInstantce() {
  static auto* module = new KGateLogin;
  return module;
}

QVariantMap KGateLogin::currentSession() const {
  const QString& stoken = UserManager::sharedInstance()->user_info.stoken;
  return stoken.isNull() ? QVariantMap() : QVariantMap{{"sid", stoken}};
}

void KGateLogin::loginWithLoginOption(int, CompletionHandler, CancelationHandler) {
  qInfo("触发登录操作");
}

bool KGateLogin::isProcessingLogin() const {
  qInfo("isProcessingLogin");
  return true;
}

void KGateLogin::markInvalidLogin() { qInfo("标识本地session已经失效"); }

void KGateLogin::logout() { qInfo("登出"); }
