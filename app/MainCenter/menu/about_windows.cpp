/*
 * Fills two small windows, one about the program and one with ways to reach customer service. Both
 * start from the same column under the logo and can be dragged by their ground, the logo included.
 * The query code joins them: the first window shows and copies it, and the second asks the user to
 * send it along with a message.
 */
#include "app/MainCenter/menu/about_windows.h"

#include <QApplication>
#include <QBoxLayout>
#include <QClipboard>
#include <QDialog>
#include <QFormLayout>

#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/network/service_call.h"
#include "app/kit/images.h"
#include "sdk/support/device.h"

namespace {

constexpr QSize kAboutSize(400, 250);
constexpr QSize kContactSize(400, 250);
constexpr QMargins kMargins(24, 32, 24, 20);
constexpr int kCodeButtonHeight = 28;

// The layout installs itself on the window, which then owns it and the widgets added to it.
// Callers only append to what is returned.
QVBoxLayout* columnUnderLogo(QDialog* window) {
  auto* column = new QVBoxLayout(window);
  column->setContentsMargins(kMargins);
  column->setSpacing(10);
  column->addWidget(new WindowMovableImageView(kit::image("mirvoLogo")), 0, Qt::AlignHCenter);
  column->addSpacing(8);
  return column;
}

// Has no parent until the caller adds it to a layout. The colour comes from the palette, so it
// stays dim in a light or dark theme.
QLabel* quietLabel(const QString& text) {
  auto* label = new QLabel(text);
  label->setForegroundRole(QPalette::PlaceholderText);
  label->setAlignment(Qt::AlignCenter);
  label->setWordWrap(true);
  return label;
}

}  // namespace

AboutCopyButtonCell::AboutCopyButtonCell(QWidget* parent) : FlatButton(parent) {
  setCornerRadius(6);
  // Qt also emits released when the pointer slides off with the button held, and pressed when it
  // comes back, so the grey goes and returns with it.
  connect(this, &QAbstractButton::pressed, this, [this] { highlight(true); });
  connect(this, &QAbstractButton::released, this, [this] { highlight(false); });
}

void AboutCopyButtonCell::highlight(bool highlighted) {
  setBackgroundColor(highlighted ? Qt::lightGray : Qt::transparent);
}

WindowMovableImageView::WindowMovableImageView(const QPixmap& image, QWidget* parent)
    : QLabel(parent) {
  setPixmap(image);
  // The press falls through to the window, which moves only because both controllers call
  // setMovableByWindowBackground.
  setAttribute(Qt::WA_TransparentForMouseEvents, mouseDownCanMoveWindow());
}

AboutWindowController::AboutWindowController() : WindowController("关于 Mirvo", kAboutSize) {
  setMovableByWindowBackground();
  auto* versionTipInfoLabel =
      new QLabel(QString::fromStdString("mirvo for Linux V " + SystemInfor::appVersion() + '(' +
                                        SystemInfor::appCFBundleVersion() + ')'));
  auto* userIDBtn = new AboutCopyButtonCell;
  userIDBtn->setTitle("复制查询码：" + ZTDevice::ztdid(),
                      MVColorManager::sharedManager()->channelSelectedTitleColor());
  userIDBtn->setCursor(Qt::PointingHandCursor);
  userIDBtn->setFixedHeight(kCodeButtonHeight);
  connect(userIDBtn, &QAbstractButton::clicked, this, copyToPasterboard);
  QLabel* copyrigthText = quietLabel("Mirvo 版权所有，保留一切权利。");

  QVBoxLayout* column = columnUnderLogo(window());
  column->addWidget(versionTipInfoLabel, 0, Qt::AlignHCenter);
  column->addWidget(userIDBtn);
  column->addStretch();
  column->addWidget(copyrigthText);
}

void AboutWindowController::copyToPasterboard() {
  // Reads the code anew instead of taking the button's title, which has a label before it. This
  // sets the clipboard proper, not the X11 selection pasted by the middle button.
  QApplication::clipboard()->setText(ZTDevice::ztdid());
}

ContactUsWindowController::ContactUsWindowController()
    : WindowController("联系我们", kContactSize) {
  setMovableByWindowBackground();
  const std::pair<const char*, QString> ways[] = {
      {"客服电话：", serviceKey(service_keys::kContactPhone)},
      {"客服邮箱：", serviceKey(service_keys::kContactEmail)},
      {"网站：", QString::fromStdString(AddressOf(services::kMainSite).base)}};
  auto* form = new QFormLayout;
  form->setFormAlignment(Qt::AlignHCenter);
  // Keeps the values at their own width, so that names and values stay together in the middle
  // instead of spreading over the window.
  form->setFieldGrowthPolicy(QFormLayout::FieldsStayAtSizeHint);
  for (const auto& [name, address] : ways) {
    // An address that is not set gets no row, or its name would stand there alone.
    if (address.isEmpty()) continue;
    auto* label = new QLabel(address);
    // Lets the address be marked and copied; a drag on it therefore selects text and does not move
    // the window.
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    form->addRow(name, label);
  }

  QVBoxLayout* column = columnUnderLogo(window());
  column->addLayout(form);
  column->addStretch();
  column->addWidget(
      quietLabel("也可以通过菜单中的“意见反馈”告诉我们。\n请附上“关于 Mirvo”中的查询码。"));
}
