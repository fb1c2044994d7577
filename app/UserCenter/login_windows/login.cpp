#include "app/UserCenter/login_windows/login.h"

#include <QScopedValueRollback>

#include "app/UserCenter/login_windows/account_window.h"
#include "app/UserCenter/login_windows/passport_window.h"
#include "app/UserCenter/session/user_manager.h"

bool runLoginWindow(const QString& jumpurl) {
  static bool running = false;
  if (running) return false;
  const QScopedValueRollback guard(running, true);

  const int type = UserManager::sharedInstance()->login_type;
  if (type == UserManager::kPassportLogin) {
    PSPLoginWndController passport(jumpurl);
    passport.runModal();
    return passport.loginSuccess() == PSPLoginWndController::kSignedIn;
  }
  if (type != UserManager::kAccountLogin) return false;
  LoginWndController account;
  account.runModal();
  return account.loginSuccess();
}
