#pragma once

#include <QWidget>

#include "app/kit/layer.h"
#include "app/kit/rows_view.h"

// The base of most views: a coloured box, white unless told otherwise. An invalid colour is clear.
class MVView : public QWidget {
 public:
  using QWidget::QWidget;

  void setBackgroundColor(const QColor& color);
  QColor backgroundColor() const { return mLayer.background; }
  void setCornerRadius(qreal radius);
  qreal cornerRadius() const { return mLayer.cornerRadius; }
  void setBorder(const QColor& color, qreal width);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  kit::Layer mLayer{.background = Qt::white};
};

// Keeps mouse events from the widgets around it, except those that it is told to pass on.
// Entering and leaving are not handed up in Qt: a parent gets its own, whatever the mask.
class BlockMouseEventView : public MVView {
 public:
  enum MouseEvent : unsigned {
    LeftMouseDown = 0x1,
    RightMouseDown = 0x2,
    OtherMouseDown = 0x4,
    LeftMouseUp = 0x8,
    RightMouseUp = 0x10,
    OtherMouseUp = 0x20,
    MouseMoved = 0x40,
    MouseDragged = 0x80,  // with the left or the right button
    ScrollWheel = 0x100,
    OtherMouseDragged = 0x400,
    MouseEntered = 0x800,
    MouseExited = 0x1000,
    CursorUpdate = 0x2000,
  };

  explicit BlockMouseEventView(QWidget* parent = nullptr);

  // The events that pass; none at first.
  void setMouseEventSuppert(unsigned mask);
  unsigned mouseEventSuppert() const { return mMouseEventSuppert; }

 protected:
  bool event(QEvent* event) override;

 private:
  unsigned mMouseEventSuppert = 0;
};

// A clear container whose subviews are placed from its upper left corner.
class FlippedView : public QWidget {
 public:
  using QWidget::QWidget;

  static constexpr bool isFlipped() { return true; }
};

// The ground of a list's row. It leaves one line clear at its top and one at its bottom.
class NUVTableRowView : public QWidget {
 public:
  using QWidget::QWidget;

  void setSelected(bool selected);
  bool isSelected() const { return mSelected; }
  bool isMouseIn() const { return mMouseIn; }

  QColor normalBackgroundColor;
  QColor selectedColor;  // lies over the other two
  QColor hoverColor;

 protected:
  void enterEvent(QEnterEvent* event) override;
  void leaveEvent(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  void fillRow(const QColor& color);

  bool mSelected = false;
  bool mMouseIn = false;
};

// Rows whose own controls take clicks and the focus. It is clear and always as high as its rows,
// to be the document of a scroll view.
class NUVSubClickableTableView : public kit::RowsView {
 public:
  explicit NUVSubClickableTableView(kit::RowsSource source, QWidget* parent = nullptr);

  // Whether a control inside a row may have the event.
  static constexpr bool validateProposedFirstResponder(const QWidget*, const QEvent*) {
    return true;
  }

 protected:
  bool eventFilter(QObject* object, QEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
};
