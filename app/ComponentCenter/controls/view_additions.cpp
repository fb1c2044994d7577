/*
 * Lets widgets be handled as subviews with an order from back to front, where index 0 is the
 * rearmost. Everything with an index relies on subviews(), since Qt keeps the children in stacking
 * order. The insertions all end in xui_insertSubviewBelowSubview, which first brings the widget to
 * the front of its new parent and then lowers it.
 */
#include "app/ComponentCenter/controls/view_additions.h"

#include <QCoreApplication>
#include <QLayout>
#include <QSinglePointEvent>

namespace view {
namespace {

// Positions are counted without the moved widget, or its old place would shift the target.
QList<QWidget*> subviewsWithout(const QWidget* view, QWidget* subview) {
  QList<QWidget*> others = subviews(view);
  others.removeOne(subview);
  return others;
}

}  // namespace

QPoint mousePosition(const QWidget* view) { return view->mapFromGlobal(QCursor::pos()); }

QRect visibleRect(const QWidget* view) {
  if (!view->isVisible()) return {};
  QRect visible = view->rect();
  // Clips the rectangle by each ancestor on the way up to the window, then moves it back into the
  // view's coordinates. A view 50 wide at x = -10 in its window keeps 0 to 40 there, which is 10
  // to 50 in its own terms. Siblings that cover it don't count.
  for (const QWidget* inner = view; !inner->isWindow(); inner = inner->parentWidget()) {
    visible = visible.translated(inner->pos()) & inner->parentWidget()->rect();
  }
  return visible.isEmpty() ? QRect() : visible.translated(-view->mapTo(view->window(), QPoint()));
}

bool isVisible(const QWidget* view) { return !visibleRect(view).isEmpty(); }

bool isTopViewWithEvent(const QWidget* view, const QSinglePointEvent& event) {
  const QWidget* window = view->window();
  if (window == view || !window->windowHandle()) return true;
  // childAt finds the deepest widget, so a hit on a direct child counts for the view, but one
  // further down doesn't.
  const QWidget* hit = window->childAt(window->mapFromGlobal(event.globalPosition()).toPoint());
  return hit && (hit == view || hit->parentWidget() == view);
}

void setFrameSizeWithIntegral(QWidget* view, const QSizeF& size) {
  view->resize(int(size.width()), int(size.height()));
}

void setFrameOriginWithIntegral(QWidget* view, const QPointF& origin) {
  view->move(int(origin.x()), int(origin.y()));
}

void setFrameWithIntegral(QWidget* view, const QRectF& frame) {
  // Grows outwards to whole numbers, unlike the two above, which cut fractions off: x = 0.5 with a
  // width of 10 becomes 0 to 11.
  view->setGeometry(frame.toAlignedRect());
}

QList<QWidget*> subviews(const QWidget* view) {
  auto children = view->findChildren<QWidget*>(Qt::FindDirectChildrenOnly);
  children.removeIf([](const QWidget* child) { return child->isWindow(); });
  return children;
}

void bringSubviewToFront(QWidget* view, QWidget* newSuperview) {
  xui_bringSubviewToFront(newSuperview, view);
}

void xui_bringSubviewToFront(QWidget* view, QWidget* subview) {
  // A new widget is hidden as well until it is shown; the attribute tells that from a call of
  // hide(). This is read first because setParent hides the widget.
  const bool hiddenOnPurpose =
      subview->isHidden() && subview->testAttribute(Qt::WA_WState_ExplicitShowHide);
  if (subview->parentWidget() != view) subview->setParent(view);
  subview->raise();
  subview->setHidden(hiddenOnPurpose);
}

void xui_sendSubviewToBack(QWidget* view, QWidget* subview) {
  xui_insertSubviewAtIndex(view, subview, 0);
}

void xui_insertSubviewAtIndex(QWidget* view, QWidget* subview, qsizetype index) {
  // An index out of range gives a null sibling, and the widget stays in front.
  xui_insertSubviewBelowSubview(view, subview, subviewsWithout(view, subview).value(index));
}

void xui_insertSubviewBelowSubview(QWidget* view, QWidget* subview, QWidget* sibling) {
  xui_bringSubviewToFront(view, subview);
  subview->stackUnder(sibling);
}

void xui_insertSubviewAboveSubview(QWidget* view, QWidget* subview, QWidget* sibling) {
  const qsizetype index = subviewsWithout(view, subview).indexOf(sibling);
  // An unknown sibling must stay at -1, which means the front; adding 1 would send the widget to
  // the back.
  xui_insertSubviewAtIndex(view, subview, index < 0 ? index : index + 1);
}

void xui_exchangeSubviewAtIndex(QWidget* view, qsizetype first, qsizetype second) {
  QList<QWidget*> order = subviews(view);
  if (!order.value(first) || !order.value(second)) return;
  order.swapItemsAt(first, second);
  // Raising all of them from back to front rebuilds the stack in the new order.
  for (QWidget* subview : order) subview->raise();
}

bool xui_isDescendantOfView(const QWidget* view, const QWidget* ancestor) {
  return ancestor && ancestor->isAncestorOf(view);
}

void xui_setNeedsDisplay(QWidget* view) { view->update(); }

void xui_setNeedsLayout(QWidget* view) {
  if (view->layout()) view->layout()->invalidate();
  // The layout is done later, from the event loop, which also deletes the event.
  QCoreApplication::postEvent(view, new QEvent(QEvent::LayoutRequest));
}

}  // namespace view
