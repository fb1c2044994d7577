#include "app/ComponentCenter/controls/alert.h"

#include <QApplication>
#include <QBoxLayout>
#include <QDialog>
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QScreen>
#include <QWindow>

#include <algorithm>
#include <utility>

#include "app/ComponentCenter/controls/popup_look.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/kit/desktop.h"
#include "app/kit/layer.h"
#include "app/kit/window_edge.h"

namespace {

constexpr char kNoticeTitle[] = "提示";
constexpr char kPlainOkTitle[] = "确定";

constexpr int kTextWidth = 300;
constexpr int kPadding = 24;
constexpr int kSpacing = 10;
constexpr int kTitleSize = 16;
constexpr int kTextSize = 13;
constexpr int kRadius = 10;
constexpr QColor kVeilColor(0, 0, 0, 102);

// Flat like the pages' buttons.
constexpr char kButtonLook[] = R"(
  QPushButton { background: rgba(128, 128, 128, 50); border: none; border-radius: 6px;
                min-width: 56px; padding: 6px 12px; outline: none; }
  QPushButton:hover { background: rgba(128, 128, 128, 90); }
  QPushButton:pressed { background: rgba(128, 128, 128, 35); }
  QPushButton:default { background: palette(highlight); color: palette(highlighted-text); }
  QPushButton:default:hover { background: #3a9bff; }
  QPushButton:default:pressed { background: #1070d4; }
)";

// Dims the window that an alert blocks.
class Veil : public QWidget {
 public:
  explicit Veil(QWidget* window) : QWidget(window) {
    window->installEventFilter(this);
    resize(window->size());
    show();
  }

 protected:
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() == QEvent::Resize) resize(parentWidget()->size());
    return false;
  }
  void paintEvent(QPaintEvent* event) override {
    QPainter(this).fillRect(event->rect(), kVeilColor);
  }
};

// A frameless sheet: a title, a text, and buttons that are added from right to left.
class Alert : public QDialog {
 public:
  Alert(QWidget* window, const QString& title, const QString& text)
      : QDialog(window, Qt::Dialog | Qt::FramelessWindowHint) {
    // A play window that stays on top would hide the alerts of the main window.
    setWindowFlag(Qt::WindowStaysOnTopHint, kit::hasWindowOnTop());
    setAttribute(Qt::WA_DeleteOnClose);
    setAttribute(Qt::WA_TranslucentBackground);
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

  // Qt would leave room for a title bar, and so miss the window's middle.
  void openOver(QWidget* window) {
    adjustSize();
    if (window) {
      const QRect screen = window->screen()->availableGeometry();
      const QPoint corner = window->mapToGlobal(window->rect().center()) - rect().center();
      move(
          std::clamp(corner.x(), screen.left(), std::max(screen.left(), screen.right() - width())),
          std::clamp(corner.y(), screen.top(), std::max(screen.top(), screen.bottom() - height())));
      connect(this, &QDialog::finished, new Veil(window), &QObject::deleteLater);
    }
    kit::openOverParent(this);
  }

 protected:
  void resizeEvent(QResizeEvent* event) override {
    QDialog::resizeEvent(event);
    if (!kit::windowsCanBeTranslucent()) setMask(kit::roundedRegion(rect(), kRadius));
  }
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    kit::Layer{.background = popup_look::ground(),
               .borderColor = popup_look::line(),
               .borderWidth = 1,
               .cornerRadius = kRadius}
        .paint(painter, rect());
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

// Of a popover it is the window below, which stays when the popover closes.
QWidget* windowOf(QWidget* view) {
  QWidget* window = view ? view->window() : QApplication::activeWindow();
  const bool isPopover = window && window->windowType() == Qt::Tool && window->windowHandle();
  const QWindow* below = isPopover ? window->windowHandle()->transientParent() : nullptr;
  if (window && !below) return window;
  // While another program is in front no window is active, and an alert without one would open
  // behind ours.
  const QWidgetList all = QApplication::topLevelWidgets();
  const auto found = std::ranges::find_if(all, [below](const QWidget* widget) {
    if (below) return widget->windowHandle() == below;
    return widget->isVisible() && widget->windowType() == Qt::Window;
  });
  return found == all.end() ? window : *found;
}

}  // namespace

QWidget* showAlertWithMessageText(const QString& message, QWidget* window) {
  return showAlertWithMessageText(kNoticeTitle, message, {}, {}, window, nullptr, nullptr);
}

QWidget* showAlertWithMessageText(const QString& message, const QString& informativeText,
                                  const QString& cancelTitle, const QString& okTitle,
                                  QWidget* window, std::function<void()> cancleCompletionHandler,
                                  std::function<void()> okCompletionHandler) {
  QWidget* const blocked = windowOf(window);
  auto* alert = new Alert(blocked, message, informativeText);
  if (!okTitle.isNull() || cancelTitle.isNull()) {
    alert->addAnswer(okTitle.isNull() ? kPlainOkTitle : okTitle, std::move(okCompletionHandler));
  }
  if (!cancelTitle.isNull()) alert->addAnswer(cancelTitle, std::move(cancleCompletionHandler));
  alert->openOver(blocked);
  return alert;
}
