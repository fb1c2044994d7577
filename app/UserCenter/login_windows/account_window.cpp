#include "app/UserCenter/login_windows/account_window.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QProgressBar>

#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/UserCenter/session/remembered_account.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr QSize kWindowSize(380, 370);
constexpr QMargins kMargins(32, 28, 32, 24);
constexpr int kFieldHeight = 34;
constexpr int kProgressHeight = 4;

}  // namespace

LoginWndController::LoginWndController()
    : WindowController("登录", kWindowSize),
      username_edit(new QLineEdit(window())),
      password_edit(new QLineEdit(window())),
      loading_control(new QProgressBar(window())),
      error_info_label(new QLabel(window())),
      remenber_checkbox(new QCheckBox("记住密码", window())),
      autologin_checkbox(new QCheckBox("自动登录", window())),
      mControls{username_edit, password_edit, remenber_checkbox, autologin_checkbox} {
  username_edit->setPlaceholderText("账号");
  password_edit->setPlaceholderText("密码");
  password_edit->setEchoMode(QLineEdit::Password);
  for (QLineEdit* field : {username_edit, password_edit}) {
    field->setFixedHeight(kFieldHeight);
    field->setAccessibleName(field->placeholderText());
    connect(field, &QLineEdit::returnPressed, this, [this] {
      if (!username_edit->text().isEmpty() && !password_edit->text().isEmpty()) loginBtnClick();
    });
  }
  connect(remenber_checkbox, &QCheckBox::clicked, this, &LoginWndController::remenberBtnClick);
  connect(autologin_checkbox, &QCheckBox::clicked, this, &LoginWndController::auto_loginBtnClick);
  connect(window(), &QDialog::finished, this, [this] {
    storeAccount();
    storeAutoLogin();
  });
  layOut();
  fillFromSettings();
}

void LoginWndController::layOut() {
  loading_control->setRange(0, 0);
  loading_control->setFixedHeight(kProgressHeight);
  loading_control->hide();
  error_info_label->setTextFormat(Qt::PlainText);
  error_info_label->setStyleSheet("color: #ff5a5a");
  error_info_label->hide();
  auto* boxes = new QHBoxLayout;
  boxes->addWidget(remenber_checkbox, 1);
  boxes->addWidget(autologin_checkbox);
  mControls.append(makeButton("登录", true, [this] { loginBtnClick(); }));

  auto* column = new QVBoxLayout(window());
  column->setContentsMargins(kMargins);
  column->setSpacing(10);
  column->addWidget(username_edit);
  column->addWidget(password_edit);
  column->addLayout(boxes);
  column->addWidget(mControls.last());
  column->addWidget(loading_control);
  column->addWidget(error_info_label);
  column->addStretch();
  using Self = LoginWndController;
  column->addLayout(makeButtonRow(
      {{"注册账号", &Self::registIdBtnClick}, {"找回密码", &Self::retrievePasswordBtnClick}}));
  column->addLayout(makeButtonRow({{"社交账号", &Self::thridBtnClick},
                                   {"邮箱账号", &Self::thridBtnClick},
                                   {"支付账号", &Self::thridBtnClick}}));
}

QLayout* LoginWndController::makeButtonRow(
    const QList<std::pair<QString, void (LoginWndController::*)()>>& actions) {
  auto* row = new QHBoxLayout;
  for (const auto& [title, action] : actions) {
    mControls.append(makeButton(title, false, std::bind_front(action, this)));
    row->addWidget(mControls.last());
  }
  return row;
}

void LoginWndController::fillFromSettings() {
  const THDataManager* settings = THDataManager::sharedManager();
  autologin_checkbox->setChecked(
      booleanOf(settings->exportWithObjectForKey(settings_keys::user_autoLogin)));
  remenber_checkbox->setChecked(
      booleanOf(settings->exportWithObjectForKey(settings_keys::user_remenber)));
  if (!remenber_checkbox->isChecked()) return;
  const auto fill = [this] {
    const RememberedAccount account = RememberedAccount::load();
    if (!account.isComplete() || username_edit->isModified() || password_edit->isModified()) return;
    username_edit->setText(account.name);
    password_edit->setText(account.password);
  };
  fill();
  RememberedAccount::whenKnown(this, fill);
}

void LoginWndController::loginBtnClick() {
  if (username_edit->text().isEmpty()) return showError("请输入账号");
  if (password_edit->text().isEmpty()) return showError("请输入密码");
  error_info_label->hide();
  remenberBtnClick();
  setWaiting(true);
  const QPointer self(this);
  UserManager::sharedInstance()->requestLoginToken(
      {{"username", username_edit->text()}, {"password", password_edit->text()}},
      UserManager::kTimeout,
      [self](const UserAccessInfoModel&) {
        if (self) self->loginSucceeded();
      },
      [self](const QVariant&) {
        if (self) self->loginFailed();
      });
}

void LoginWndController::loginSucceeded() {
  UserManager::sharedInstance()->is_login = mLoginRet = true;
  window()->accept();
  UserManager::userInfoDetailWithCompletion();
  setWaiting(false);
}

void LoginWndController::loginFailed() {
  const QString& description = UserManager::sharedInstance()->user_info.error_description;
  showError(description.isEmpty() ? "登录异常，请重试" : description);
  setWaiting(false);
}

void LoginWndController::setWaiting(bool waiting) {
  loading_control->setVisible(waiting);
  setWndContolEnable(!waiting);
}

void LoginWndController::showError(const QString& text) {
  error_info_label->setText(text);
  error_info_label->show();
}

void LoginWndController::setWndContolEnable(bool enable) {
  for (QWidget* control : std::as_const(mControls)) control->setEnabled(enable);
}

void LoginWndController::remenberBtnClick() {
  storeAccount();
  if (remenber_checkbox->isChecked()) return;
  autologin_checkbox->setChecked(false);
  auto_loginBtnClick();
}

void LoginWndController::auto_loginBtnClick() {
  storeAutoLogin();
  if (!autologin_checkbox->isChecked()) return;
  remenber_checkbox->setChecked(true);
  remenberBtnClick();
}

void LoginWndController::storeAccount() {
  const bool remember = remenber_checkbox->isChecked();
  THDataManager::sharedManager()->importWithObject(remember, settings_keys::user_remenber);
  if (!remember) return RememberedAccount::forget();
  RememberedAccount{username_edit->text(), password_edit->text()}.save();
}

void LoginWndController::storeAutoLogin() {
  THDataManager::sharedManager()->importWithObject(autologin_checkbox->isChecked(),
                                                   settings_keys::user_autoLogin);
}

void LoginWndController::registIdBtnClick() {
  UserManager::jumpNotLoginUrl(serviceUrl(services::kSignUp, "/user/signup"));
}

void LoginWndController::retrievePasswordBtnClick() {
  UserManager::jumpNotLoginUrl(serviceUrl(services::kMainSite, "/user_getPwd/"));
}
