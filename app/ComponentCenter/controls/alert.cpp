#include "app/ComponentCenter/controls/alert.h"

#include <QApplication>
#include <QMessageBox>
#include <QPushButton>

#include <utility>

namespace {

constexpr char kNoticeTitle[] = "提示";
constexpr char kPlainOkTitle[] = "确定";

// Flat like the pages' buttons. The border shows where no window manager draws a frame.
constexpr char kLook[] = R"(
  QMessageBox { border: 1px solid rgba(128, 128, 128, 110); }
  QPushButton { background: rgba(128, 128, 128, 50); border: none; border-radius: 6px;
                min-width: 56px; padding: 5px 12px; outline: none; }
  QPushButton:hover { background: rgba(128, 128, 128, 90); }
  QPushButton:default { background: palette(highlight); color: palette(highlighted-text); }
)";

void addAnswer(QMessageBox* alert, const QString& title, QMessageBox::ButtonRole role,
               std::function<void()> handler) {
  QPushButton* button = alert->addButton(title, role);
  if (!alert->defaultButton()) alert->setDefaultButton(button);
  alert->setEscapeButton(button);
  QObject::connect(alert, &QDialog::finished, alert, [=, handler = std::move(handler)] {
    if (handler && alert->clickedButton() == button) handler();
  });
}

}  // namespace

QWidget* showAlertWithMessageText(const QString& message, QWidget* window) {
  return showAlertWithMessageText(kNoticeTitle, message, {}, {}, window, nullptr, nullptr);
}

QWidget* showAlertWithMessageText(const QString& message, const QString& informativeText,
                                  const QString& cancelTitle, const QString& okTitle,
                                  QWidget* window, std::function<void()> cancleCompletionHandler,
                                  std::function<void()> okCompletionHandler) {
  auto* alert = new QMessageBox(window ? window->window() : QApplication::activeWindow());
  alert->setAttribute(Qt::WA_DeleteOnClose);
  alert->setStyleSheet(kLook);
  // The box guesses the format of its informative text, so both are escaped into one.
  alert->setTextFormat(Qt::RichText);
  alert->setText(QString("<p><b>%1</b></p><p style='white-space: pre-wrap'>%2</p>")
                     .arg(message.toHtmlEscaped(), informativeText.toHtmlEscaped()));
  if (!okTitle.isNull() || cancelTitle.isNull()) {
    addAnswer(alert, okTitle.isNull() ? kPlainOkTitle : okTitle, QMessageBox::AcceptRole,
              std::move(okCompletionHandler));
  }
  if (!cancelTitle.isNull()) {
    addAnswer(alert, cancelTitle, QMessageBox::RejectRole, std::move(cancleCompletionHandler));
  }
  alert->open();
  return alert;
}
