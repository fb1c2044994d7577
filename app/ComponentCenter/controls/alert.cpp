#include "app/ComponentCenter/controls/alert.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QPainter>
#include <QPushButton>

#include <algorithm>
#include <utility>

#include "app/ComponentCenter/controls/theme.h"

namespace {

constexpr char kNoticeTitle[] = "提示";
constexpr char kPlainOkTitle[] = "确定";

constexpr int kTextWidth = 300;
constexpr int kPadding = 24;
constexpr int kSpacing = 10;
constexpr int kTitleSize = 16;
constexpr int kTextSize = 13;

// Flat like the pages' buttons.
constexpr char kButtonLook[] = R"(
  QPushButton { background: rgba(128, 128, 128, 50); border: none; border-radius: 6px;
                min-width: 56px; padding: 6px 12px; outline: none; }
  QPushButton:hover { background: rgba(128, 128, 128, 90); }
  QPushButton:default { background: palette(highlight); color: palette(highlighted-text); }
)";

// A frameless sheet: a title, a text, and buttons that are added from right to left.
class Alert : public QDialog {
 public:
  Alert(QWidget* window, const QString& title, const QString& text)
      : QDialog(window, Qt::Dialog | Qt::FramelessWindowHint) {
    setAttribute(Qt::WA_DeleteOnClose);
    setStyleSheet(kButtonLook);
    setWindowTitle(title);
    mColumn->setSizeConstraint(QLayout::SetFixedSize);
    mColumn->setContentsMargins(kPadding, kPadding, kPadding, kPadding);
    mColumn->setSpacing(kSpacing);
    addText(title, mv_yaheiBoldFontWithSize(kTitleSize));
    addText(text, mv_pingfangRegularFontWithSize(kTextSize));
    mColumn->addSpacing(kSpacing);
    mColumn->addLayout(mButtons);
    mButtons->addStretch();
  }

  // The first is the default. The last also answers for Escape and for closing the window.
  void addAnswer(const QString& title, std::function<void()> handler) {
    auto* button = new QPushButton(QString(title).replace('&', "&&"));
    mButtons->insertWidget(1, button);
    button->setDefault(!mLastButton);
    if (!mLastButton) button->setFocus();
    mLastButton = button;
    connect(button, &QPushButton::clicked, this, [this, handler = std::move(handler)] {
      accept();
      if (handler) handler();
    });
  }

  void reject() override { mLastButton->click(); }

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.setPen(kHairlineColor);
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
  }

 private:
  void addText(const QString& text, const QFont& font) {
    if (text.isEmpty()) return;
    auto* label = new QLabel;
    label->setTextFormat(Qt::PlainText);
    label->setText(text);
    label->setFont(font);
    label->setWordWrap(true);
    label->setFixedSize(kTextWidth, label->heightForWidth(kTextWidth));
    mColumn->addWidget(label);
  }

  QVBoxLayout* const mColumn = new QVBoxLayout(this);
  QHBoxLayout* const mButtons = new QHBoxLayout;
  QPushButton* mLastButton = nullptr;
};

// While another program is in front no window is active, and an alert without one would open
// behind ours.
QWidget* windowInFront() {
  if (QWidget* active = QApplication::activeWindow()) return active;
  const QWidgetList all = QApplication::topLevelWidgets();
  const auto shown = std::ranges::find_if(all, [](const QWidget* widget) {
    return widget->isVisible() && widget->windowType() == Qt::Window;
  });
  return shown == all.end() ? nullptr : *shown;
}

}  // namespace

QWidget* showAlertWithMessageText(const QString& message, QWidget* window) {
  return showAlertWithMessageText(kNoticeTitle, message, {}, {}, window, nullptr, nullptr);
}

QWidget* showAlertWithMessageText(const QString& message, const QString& informativeText,
                                  const QString& cancelTitle, const QString& okTitle,
                                  QWidget* window, std::function<void()> cancleCompletionHandler,
                                  std::function<void()> okCompletionHandler) {
  auto* alert = new Alert(window ? window->window() : windowInFront(), message, informativeText);
  if (!okTitle.isNull() || cancelTitle.isNull()) {
    alert->addAnswer(okTitle.isNull() ? kPlainOkTitle : okTitle, std::move(okCompletionHandler));
  }
  if (!cancelTitle.isNull()) alert->addAnswer(cancelTitle, std::move(cancleCompletionHandler));
  alert->open();
  return alert;
}
