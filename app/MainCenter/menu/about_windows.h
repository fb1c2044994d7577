#pragma once

#include <QLabel>

#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/controls/window_controller.h"

// The button with the query code: light grey while it is held down.
class AboutCopyButtonCell : public FlatButton {
 public:
  explicit AboutCopyButtonCell(QWidget* parent = nullptr);

  static QColor highlightColor() { return Qt::gray; }
  void highlight(bool highlighted);
};

// A picture that leaves the mouse to its window, which can so be dragged by it.
class WindowMovableImageView : public QLabel {
 public:
  explicit WindowMovableImageView(const QPixmap& image, QWidget* parent = nullptr);

  static constexpr bool mouseDownCanMoveWindow() { return true; }
};

class AboutWindowController : public WindowController {
 public:
  AboutWindowController();

  // The query code, by which customer service knows the device.
  static void copyToPasterboard();
};

class ContactUsWindowController : public WindowController {
 public:
  ContactUsWindowController();
};
