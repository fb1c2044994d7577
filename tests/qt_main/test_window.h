#pragma once

#include <gtest/gtest.h>

#include <QTest>
#include <QWidget>

namespace support {

// Runs the event loop until the condition holds, for as long as a loaded machine may need.
template <class Condition>
[[nodiscard]] bool runUntil(Condition happened) {
  return QTest::qWaitFor(happened, 30'000);
}

// What the widget shows at one point when just that point is repainted, over no background.
inline QColor colorAt(QWidget& widget, int x, int y) {
  QImage image(1, 1, QImage::Format_ARGB32_Premultiplied);
  image.fill(Qt::transparent);
  widget.render(&image, {}, QRect(x, y, 1, 1), QWidget::DrawChildren);
  return image.pixelColor(0, 0);
}

// A shown and active window whose mouse events go the way of real ones.
class TestWindow : public QWidget {
 public:
  TestWindow() {
    // A widget that appears under the real pointer is entered at once.
    QCursor::setPos(700, 700);
    resize(400, 300);
    show();
    activateWindow();
    EXPECT_TRUE(QTest::qWaitForWindowActive(this, 30'000));
    leave();
  }

  template <class Widget>
  Widget* add(const QRect& frame = {0, 0, 100, 40}, QWidget* parent = nullptr) {
    auto* widget = new Widget(parent ? parent : this);
    widget->setGeometry(frame);
    widget->show();
    return widget;
  }

  void moveTo(const QPoint& point) { QTest::mouseMove(windowHandle(), point); }
  void leave() { moveTo({399, 299}); }
  void press(const QPoint& point, Qt::MouseButton button = Qt::LeftButton) {
    QTest::mousePress(windowHandle(), button, {}, point);
  }
  void release(const QPoint& point, Qt::MouseButton button = Qt::LeftButton) {
    QTest::mouseRelease(windowHandle(), button, {}, point);
  }
  void click(const QPoint& point) { QTest::mouseClick(windowHandle(), Qt::LeftButton, {}, point); }
  // One notch downwards.
  void wheel(const QPoint& point) {
    QWheelEvent event(point, mapToGlobal(point), {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
    QSpontaneKeyEvent::setSpontaneous(&event);
    qApp->notify(childAt(point), &event);
  }
};

}  // namespace support
