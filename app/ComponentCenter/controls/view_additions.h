#pragma once

#include <QWidget>

class QSinglePointEvent;

// At the rectangle's least x and y, also when a side of it is negative.
inline QRectF RectWithOriginAndSize(const QRectF& rect, qreal width, qreal height) {
  return {rect.normalized().topLeft(), QSizeF(width, height)};
}
inline bool RectHasNaNComponent(const QRectF& rect) {
  return qIsNaN(rect.x()) || qIsNaN(rect.y()) || qIsNaN(rect.width()) || qIsNaN(rect.height());
}

// What pages do with any widget. Subviews are the child widgets that are no windows, in their
// stacking order from the lowest. A widget that changes its parent is not hidden by that.
namespace view {

// A view builds its interface in its constructor. The owner becomes its parent.
template <class View>
View* viewFromNibWithOwner(QWidget* owner) {
  return new View(owner);
}

// Asks the window system. Where there is an event, take the position from that.
QPoint mousePosition(const QWidget* view);
// What the widgets around it leave of it, in its own coordinates. Siblings that cover it don't
// count.
QRect visibleRect(const QWidget* view);
// Whether any of it is shown and not clipped away by the widgets around it.
bool isVisible(const QWidget* view);
// Whether the pointer is on the view or a direct subview, with nothing else in between.
// True for a view that is in no window yet.
bool isTopViewWithEvent(const QWidget* view, const QSinglePointEvent& event);

// These two cut fractions off.
void setFrameSizeWithIntegral(QWidget* view, const QSizeF& size);
void setFrameOriginWithIntegral(QWidget* view, const QPointF& origin);
// The smallest frame that holds the rectangle.
void setFrameWithIntegral(QWidget* view, const QRectF& frame);

// The edges of the frame; the far ones lie just outside of it, unlike QRect's.
inline qreal minX(const QWidget* view) { return view->x(); }
inline qreal minY(const QWidget* view) { return view->y(); }
inline qreal width(const QWidget* view) { return view->width(); }
inline qreal height(const QWidget* view) { return view->height(); }
inline qreal maxX(const QWidget* view) { return minX(view) + width(view); }
inline qreal maxY(const QWidget* view) { return minY(view) + height(view); }

QList<QWidget*> subviews(const QWidget* view);

// Mind the order: here the first widget moves, in the xui_ form the second.
void bringSubviewToFront(QWidget* view, QWidget* newSuperview);

void xui_bringSubviewToFront(QWidget* view, QWidget* subview);
void xui_sendSubviewToBack(QWidget* view, QWidget* subview);
// On top when there is no such index.
void xui_insertSubviewAtIndex(QWidget* view, QWidget* subview, qsizetype index);
void xui_insertSubviewBelowSubview(QWidget* view, QWidget* subview, QWidget* sibling);
void xui_insertSubviewAboveSubview(QWidget* view, QWidget* subview, QWidget* sibling);
void xui_exchangeSubviewAtIndex(QWidget* view, qsizetype first, qsizetype second);
// A view counts as its own descendant.
bool xui_isDescendantOfView(const QWidget* view, const QWidget* ancestor);
void xui_setNeedsDisplay(QWidget* view);
void xui_setNeedsLayout(QWidget* view);

inline constexpr auto& sendSubviewToBack = xui_sendSubviewToBack;
inline constexpr auto& insertSubviewAtIndex = xui_insertSubviewAtIndex;
inline constexpr auto& insertSubviewBelowSubview = xui_insertSubviewBelowSubview;
inline constexpr auto& insertSubviewAboveSubview = xui_insertSubviewAboveSubview;
inline constexpr auto& exchangeSubviewAtIndex = xui_exchangeSubviewAtIndex;
inline constexpr auto& isDescendantOfView = xui_isDescendantOfView;
inline constexpr auto& setNeedsDisplay = xui_setNeedsDisplay;
inline constexpr auto& setNeedsLayout = xui_setNeedsLayout;

// Both speak of the window that the view lies in.
inline QPointF convertPointFromScreen(const QWidget* view, const QPointF& point) {
  return view->window()->mapFromGlobal(point);
}
inline bool isFullScreen(const QWidget* view) { return view->window()->isFullScreen(); }

}  // namespace view
