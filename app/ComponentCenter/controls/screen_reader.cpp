#include "app/ComponentCenter/controls/screen_reader.h"

#include <QAccessibleWidget>
#include <QCoreApplication>
#include <QMouseEvent>
#include <QPointer>
#include <QTextDocument>

namespace {

// What a screen reader hears of our views: those that Tab leads to are buttons.
class ViewDescription : public QAccessibleWidget {
 public:
  using QAccessibleWidget::QAccessibleWidget;

  QAccessible::Role role() const override {
    return isButton() ? QAccessible::Button : QAccessibleWidget::role();
  }
  QStringList actionNames() const override {
    const QStringList others = QAccessibleWidget::actionNames();
    return isButton() ? QStringList{pressAction()} + others : others;
  }
  void doAction(const QString& action) override {
    action == pressAction() ? clickMiddle(widget()) : QAccessibleWidget::doAction(action);
  }

 private:
  // Qt may ask for the description before the view has its policy.
  bool isButton() const { return widget()->focusPolicy() == Qt::TabFocus; }
};

// Qt asks for a view's classes in turn, and for this one when nobody has described the others.
QAccessibleInterface* describeView(const QString& className, QObject* object) {
  return className == "QWidget" ? new ViewDescription(static_cast<QWidget*>(object)) : nullptr;
}

}  // namespace

void describeViewsToScreenReaders() { QAccessible::installFactory(describeView); }

void clickMiddle(QWidget* view) {
  const QPointer<QWidget> stop = view;
  const QPointF middle = QRectF(stop->rect()).center();
  const QPointF onScreen = stop->mapToGlobal(middle);
  QMouseEvent press(QEvent::MouseButtonPress, middle, onScreen, Qt::LeftButton, Qt::LeftButton, {});
  QMouseEvent release(QEvent::MouseButtonRelease, middle, onScreen, Qt::LeftButton, {}, {});
  QCoreApplication::sendEvent(stop, &press);
  if (stop) QCoreApplication::sendEvent(stop, &release);
}

void setPlainToolTip(QWidget* view, const QString& text) {
  view->setToolTip(text.isEmpty() ? text : Qt::convertFromPlainText(text, Qt::WhiteSpaceNormal));
  view->setAccessibleDescription(text);
}
