/*
 * Paints a soft shadow in the window below a popup. An event filter on the popup drives it:
 * showing, moving or resizing leads to `follow`, which places the shadow and shows it, and hiding
 * the popup hides it. Painting uses a stored picture, which is drawn anew when the size or the
 * pixel ratio has changed.
 */
#include "app/ComponentCenter/controls/popup_shadow.h"

#include <QEvent>
#include <QPainter>

#include "app/ComponentCenter/controls/popup_look.h"
#include "app/kit/desktop.h"
#include "app/kit/layer.h"
#include "app/kit/window_edge.h"

namespace {

constexpr int kDrop = 8;
constexpr int kBlur = 24;
constexpr qreal kOpacity = 0.45;
constexpr int kStep = 2;

// From the outside to the inside, each ring takes the place of what lies below.
QPixmap drawShadow(const QSize& size, qreal pixelRatio) {
  QPixmap look(size * pixelRatio);
  look.setDevicePixelRatio(pixelRatio);
  look.fill(Qt::transparent);
  QPainter painter(&look);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setCompositionMode(QPainter::CompositionMode_Source);
  // The rings reach from 24 pixels outside the shadow's box to 24 inside. Opacity rises along a
  // smooth curve: the ring at inset 0 is almost clear, the one at 24 has a depth of 25/48 and an
  // opacity of about 0.24. The corner radius shrinks from 32 to 8 and stays there.
  for (int inset = 0; inset < 2 * kBlur; inset += kStep) {
    const qreal depth = (inset + kStep / 2.0) / (2 * kBlur);
    const QRectF ring = QRectF({}, size).adjusted(inset, inset, -inset, -inset);
    const kit::Layer layer{
        .cornerRadius = std::max<qreal>(popup_look::kRadius, kBlur + popup_look::kRadius - inset)};
    painter.fillPath(layer.outline(ring),
                     QColor::fromRgbF(0, 0, 0, kOpacity * depth * depth * (3 - 2 * depth)));
  }
  return look;
}

}  // namespace

PopupShadow::PopupShadow(QWidget* popup, QWidget* window, OnScreen onScreen)
    : QWidget(window), mPopup(popup), mOnScreen(onScreen) {
  setAttribute(Qt::WA_TransparentForMouseEvents);
  // Without this the shadow would appear together with its window, before any popup.
  hide();
  popup->installEventFilter(this);
  // The shadow belongs to the window, so it would otherwise outlive its popup.
  connect(popup, &QObject::destroyed, this, &QObject::deleteLater);
}

bool PopupShadow::eventFilter(QObject*, QEvent* event) {
  const bool moves = event->type() == QEvent::Move || event->type() == QEvent::Resize;
  // Moves of a hidden popup are skipped, as showing it places the shadow anyway.
  if (event->type() == QEvent::Show || (moves && mPopup->isVisible())) follow();
  if (event->type() == QEvent::Hide) hide();
  return false;
}

void PopupShadow::follow() {
  if (mPopup->size().isEmpty()) return hide();
  const QRect box(parentWidget()->mapFromGlobal(mOnScreen(mPopup, {})), mPopup->size());
  if (mPopup->isWindow() && !kit::windowsCanBeTranslucent())
    mPopup->setMask(kit::roundedRegion(mPopup->rect(), popup_look::kRadius));
  // A popup of 200 by 100 gets a shadow of 248 by 148, which reaches out 16 pixels above it, 32
  // below and 24 at either side.
  setGeometry(box.adjusted(-kBlur, kDrop - kBlur, kBlur, kDrop + kBlur));
  // Only siblings can be stacked under one another. For any other popup the shadow goes on top of
  // the window's own views.
  if (mPopup->parentWidget() == parentWidget()) {
    stackUnder(mPopup);
  } else {
    raise();
  }
  show();
}

void PopupShadow::paintEvent(QPaintEvent*) {
  if (mLook.deviceIndependentSize() != QSizeF(size()) ||
      mLook.devicePixelRatio() != devicePixelRatioF())
    mLook = drawShadow(size(), devicePixelRatioF());
  QPainter(this).drawPixmap(0, 0, mLook);
}
