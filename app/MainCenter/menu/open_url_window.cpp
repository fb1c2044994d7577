#include "app/MainCenter/menu/open_url_window.h"

#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/buttons.h"
#include "app/NUVNotification/commands.h"

using namespace command_keys;

namespace {

constexpr QSize kWindowSize(480, 156);
constexpr QMargins kMargins(20, 16, 20, 16);
constexpr int kFieldHeight = 34;

// From the first marker to the next `end` after it.
QString textAfter(const QString& text, const QString& marker, QChar end) {
  return text.section(marker, 1).section(end, 0, 0);
}

}  // namespace

OpenURLWindowController::OpenURLWindowController()
    : WindowController("打开网址", kWindowSize), urlField(new QLineEdit(window())) {
  urlField->setFixedHeight(kFieldHeight);
  urlField->setTextMargins(6, 0, 6, 0);
  // The key goes on to the dialog, which would press the button of an alert that is open by then.
  connect(urlField, &QLineEdit::returnPressed, this, &OpenURLWindowController::comfirm,
          Qt::QueuedConnection);
  auto* title = new QLabel("视频页面的网址");
  title->setBuddy(urlField);
  auto* buttons = new QHBoxLayout;
  buttons->addStretch();
  buttons->addWidget(makeButton("取消", false, [this] { cancel(); }));
  buttons->addWidget(makeButton("确定", true, [this] { comfirm(); }));

  auto* column = new QVBoxLayout(window());
  column->setContentsMargins(kMargins);
  column->setSpacing(8);
  column->addWidget(title);
  column->addWidget(urlField);
  column->addStretch();
  column->addLayout(buttons);
}

QVariantMap OpenURLWindowController::openURL() {
  retValue = false;
  mIds.clear();
  urlField->clear();
  urlField->setFocus();
  runModal();
  mIds.removeIf([](QVariantMap::iterator id) { return id->toString().isEmpty(); });
  return mIds;
}

void OpenURLWindowController::comfirm() {
  const QString text = urlField->text().remove(' ');
  if (text.contains("id_")) {
    mIds[kVid] = textAfter(text, "id_", '.');
  } else if (text.contains("show_")) {
    mIds[kShowid] = textAfter(text, "show_", '.');
  }
  if (text.contains("f=")) mIds[kFid] = textAfter(text, "f=", '&');

  retValue = mIds.contains(kVid) || mIds.contains(kShowid);
  if (retValue) return window()->accept();
  showAlertWithMessageText("输入url不合法", window());
}

void OpenURLWindowController::cancel() {
  retValue = false;
  window()->reject();
}
