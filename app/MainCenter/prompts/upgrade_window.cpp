#include "app/MainCenter/prompts/upgrade_window.h"

#include <QBoxLayout>
#include <QDesktopServices>
#include <QDialog>
#include <QPlainTextEdit>

#include "app/ComponentCenter/controls/buttons.h"
#include "app/UserCenter/session/user_manager.h"

namespace {

constexpr QSize kWindowSize(480, 360);
constexpr QMargins kMargins(20, 20, 20, 16);

}  // namespace

UpgradeWndController::UpgradeWndController()
    : WindowController("版本更新", kWindowSize),
      upgradeInfo(new QPlainTextEdit(window())),
      appleStoreBtn(makeButton("应用商店", false, [this] { GoAppStore(); })) {
  upgradeInfo->setReadOnly(true);
  upgradeInfo->setFrameShape(QFrame::NoFrame);
  upgradeInfo->document()->setDocumentMargin(12);
  auto* buttons = new QHBoxLayout;
  buttons->addWidget(makeButton("以后再说", false, [this] { IgnoreTheVersion(); }));
  buttons->addStretch();
  buttons->addWidget(appleStoreBtn);
  buttons->addWidget(makeButton("前往下载", true, [this] { GoMirvoDownloadPage(); }));

  auto* column = new QVBoxLayout(window());
  column->setContentsMargins(kMargins);
  column->setSpacing(14);
  column->addWidget(upgradeInfo);
  column->addLayout(buttons);
}

void UpgradeWndController::setVersion(const QString& version) {
  window()->setWindowTitle("版本更新-" + version);
}

void UpgradeWndController::showWindow() {
  appleStoreBtn->setVisible(mShowAppleStore);
  runModal();
}

void UpgradeWndController::IgnoreTheVersion() { window()->reject(); }

void UpgradeWndController::GoMirvoDownloadPage() {
  UserManager::jumpNotLoginUrl(mDownloadUrl.isNull() ? serviceUrl(services::kDownloadPage, "/")
                                                     : mDownloadUrl);
  window()->accept();
}

void UpgradeWndController::GoAppStore() {
  QDesktopServices::openUrl(
      QString("macappstore://%1/app/id%2?mt=12")
          .arg(serviceKey(service_keys::kStoreHost), serviceKey(service_keys::kStoreNumber)));
  window()->accept();
}
