/*
 * Draws the boxes that other views build on and decides which mouse events go on to the widgets
 * around them. The setters store a value and ask for a repaint, and the paint handlers draw from
 * the stored state. The blocking view sorts an event into one bit and compares that with its mask
 * before the usual handlers see it. The table view hides its scroll bars and follows the height of
 * its rows, so that a scroll view around it can do the moving.
 */
#include "app/ComponentCenter/controls/views.h"

#include <QMouseEvent>
#include <QPainter>

#include <utility>

namespace {

using Block = BlockMouseEventView;

unsigned bitOfButton(const QEvent& event, unsigned left, unsigned right, unsigned other) {
  const Qt::MouseButton button = static_cast<const QMouseEvent&>(event).button();
  if (button == Qt::LeftButton) return left;
  return button == Qt::RightButton ? right : other;
}

// The left and right buttons win when several are held: left and middle together give
// MouseDragged.
unsigned bitOfMove(Qt::MouseButtons pressed) {
  if (pressed & (Qt::LeftButton | Qt::RightButton)) return Block::MouseDragged;
  return pressed ? Block::OtherMouseDragged : Block::MouseMoved;
}

// 0 for what does not come from the mouse.
unsigned bitOf(const QEvent& event) {
  switch (event.type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick:
      return bitOfButton(event, Block::LeftMouseDown, Block::RightMouseDown, Block::OtherMouseDown);
    case QEvent::MouseButtonRelease:
      return bitOfButton(event, Block::LeftMouseUp, Block::RightMouseUp, Block::OtherMouseUp);
    case QEvent::MouseMove:
      return bitOfMove(static_cast<const QMouseEvent&>(event).buttons());
    case QEvent::ContextMenu:
      // Shares the bit of the right press, so one mask bit lets both the press and the menu
      // request through.
      return Block::RightMouseDown;
    case QEvent::Wheel:
      return Block::ScrollWheel;
    case QEvent::Enter:
      return Block::MouseEntered;
    case QEvent::Leave:
      return Block::MouseExited;
    default:
      return 0;
  }
}

}  // namespace

void MVView::setBackgroundColor(const QColor& color) {
  mLayer.background = color;
  update();
}

void MVView::setCornerRadius(qreal radius) {
  mLayer.cornerRadius = radius;
  update();
}

void MVView::setBorder(const QColor& color, qreal width) {
  mLayer.borderColor = color;
  mLayer.borderWidth = width;
  update();
}

void MVView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  mLayer.paint(painter, rect());
}

BlockMouseEventView::BlockMouseEventView(QWidget* parent) : MVView(parent) {
  setMouseTracking(true);
  // The mask is 0 already, but the call also sets the arrow cursor.
  setMouseEventSuppert(0);
}

void BlockMouseEventView::setMouseEventSuppert(unsigned mask) {
  mMouseEventSuppert = mask;
  if (mask & CursorUpdate) {
    unsetCursor();  // and so takes its parent's
  } else {
    setCursor(Qt::ArrowCursor);
  }
}

bool BlockMouseEventView::event(QEvent* event) {
  const unsigned bit = bitOf(*event);
  if (bit == 0 || (mMouseEventSuppert & bit)) return MVView::event(event);
  // Qt offers an ignored mouse event to the parent, so accepting it is what stops it here. This
  // view's own handlers don't see it either.
  event->accept();
  return true;
}

void NUVTableRowView::setSelected(bool selected) {
  mSelected = selected;
  update();
}

void NUVTableRowView::enterEvent(QEnterEvent*) {
  mMouseIn = true;
  update();
}

void NUVTableRowView::leaveEvent(QEvent*) {
  mMouseIn = false;
  update();
}

void NUVTableRowView::paintEvent(QPaintEvent*) {
  // The hover colour replaces the normal one, so an invalid hoverColor leaves the row clear under
  // the pointer.
  fillRow(mMouseIn ? hoverColor : normalBackgroundColor);
  if (mSelected) fillRow(selectedColor);
}

void NUVTableRowView::fillRow(const QColor& color) {
  // A row 30 high is filled from y = 1 for 28 lines. The painter ends with the statement, so the
  // next call can open its own.
  if (color.isValid()) QPainter(this).fillRect(rect().adjusted(0, 1, 0, -1), color);
}

NUVSubClickableTableView::NUVSubClickableTableView(kit::RowsSource source, QWidget* parent)
    : RowsView(std::move(source), parent) {
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setFocusPolicy(Qt::NoFocus);
  viewport()->setAutoFillBackground(false);
  widget()->setAutoFillBackground(false);
}

// They move the scroll view around it.
void NUVSubClickableTableView::keyPressEvent(QKeyEvent* event) { event->ignore(); }

bool NUVSubClickableTableView::eventFilter(QObject* object, QEvent* event) {
  if (object == widget() && event->type() == QEvent::Resize) setFixedHeight(widget()->height());
  return RowsView::eventFilter(object, event);
}
