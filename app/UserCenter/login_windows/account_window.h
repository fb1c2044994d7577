#pragma once

#include <QList>

#include "app/ComponentCenter/controls/window_controller.h"

class QCheckBox;
class QLabel;
class QLayout;
class QLineEdit;
class QProgressBar;

// Signs in with a name and a password. The service has no request that turns these into tokens, so
// each try ends in the window's error text.
class LoginWndController : public WindowController {
 public:
  LoginWndController();

  bool loginSuccess() const { return mLoginRet; }
  void loginBtnClick();
  void remenberBtnClick();
  void auto_loginBtnClick();
  void registIdBtnClick();
  void retrievePasswordBtnClick();
  void thridBtnClick() {}
  void setWndContolEnable(bool enable);

  QLineEdit* const username_edit;
  QLineEdit* const password_edit;
  QProgressBar* const loading_control;
  QLabel* const error_info_label;
  QCheckBox* const remenber_checkbox;
  QCheckBox* const autologin_checkbox;

 private:
  void layOut();
  QLayout* makeButtonRow(const QList<std::pair<QString, void (LoginWndController::*)()>>& actions);
  void fillFromSettings();
  void storeAccount();
  void storeAutoLogin();
  void setWaiting(bool waiting);
  void showError(const QString& text);
  void loginSucceeded();
  void loginFailed();

  QList<QWidget*> mControls;
  bool mLoginRet = false;
};
