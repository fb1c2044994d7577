#include "app/PlayCenter/barrage_engine/barrage_sprite.h"

#include <QLineF>
#include <QRandomGenerator>

namespace {

constexpr int kLanes = 160;
constexpr int kRows = 80;

// One of the equal strips that the canvas is cut into; a sprite takes several.
struct Strip {
  bool blocked = false;
  double load = 0;
};

bool overlaps(double start, double extent, int strip, double unit) {
  return extent + unit > std::max(start + extent - strip * unit, (strip + 1) * unit - start);
}

// The first of a run of free strips that holds the extent, or else the least loaded start.
int chooseStrip(const std::vector<Strip>& strips, double extent, double unit) {
  const int count = static_cast<int>(strips.size());
  if (unit <= 0 || extent / unit > count) return 0;
  const int needed = qCeil(extent / unit);
  int lastBlocked = 0;
  int best = 0;
  for (int i = 0; i < count; ++i) {
    if (strips[i].blocked) {
      lastBlocked = i + 1;
    } else if (i - lastBlocked >= needed - 1) {
      break;
    }
    if (i <= count - needed && strips[i].load < strips[best].load) best = i;
  }
  return lastBlocked <= count - needed ? lastBlocked : best;
}

template <class Sprite>
QList<const Sprite*> goingTheSameWay(const Sprite& sprite, const BarrageSprites& others) {
  QList<const Sprite*> kept;
  for (const BarrageSprite* other : others) {
    const auto* same = dynamic_cast<const Sprite*>(other);
    if (same && same->direction == sprite.direction) kept.append(same);
  }
  return kept;
}

}  // namespace

double BarrageRandomBetween(double min, double max) {
  return min < max ? min + QRandomGenerator::global()->bounded(max - min) : min;
}

void BarrageSprite::updateWithTime(double time) {
  mValid = validWithTime(time);
  setFrame(rectWithTime(time));
}

void BarrageSprite::activeWithContext(const QVariantMap& context) {
  if (timestamp <= 0) timestamp = context[kBarrageRendererContextTimestamp].toDouble();
  removeView();
  mView = bindingView();
  configView();
  mFrame.setSize(mandatorySize.isNull() ? mView->sizeHint() : mandatorySize);
  origin = originInBounds(context[kBarrageRendererContextCanvasBounds].toRectF(),
                          context[kBarrageRendererContextRelatedSpirts].value<BarrageSprites>());
  setFrame({origin, size()});
}

void BarrageSprite::configView() {
  mView->cornerRadius = cornerRadius;
  if (border) mView->borderColor = mView->textColor();
}

QPointF BarrageSprite::originInBounds(const QRectF& bounds, const BarrageSprites&) {
  return {BarrageRandomBetween(bounds.left(), bounds.right() - size().width()),
          BarrageRandomBetween(bounds.top(), bounds.bottom() - size().height())};
}

void BarrageSprite::setFrame(const QRectF& frame) {
  mFrame = frame;
  if (mView) mView->setGeometry({frame.topLeft().toPoint(), frame.size().toSize()});
}

QRectF BarrageWalkSprite::rectWithTime(double time) const {
  const QLineF way(origin, mDestination);
  if (way.isNull()) return {origin, size()};
  // It stops at its destination, however long a frame has taken.
  return {way.pointAt(std::clamp(speed * (time - timestamp) / way.length(), 0.0, 1.0)), size()};
}

double BarrageWalkSprite::estimateActiveTime() const {
  // Rounding must not leave a sprite a hair before its destination.
  if (position() == mDestination) return 0;
  const double ahead = alongX(mDestination - position()).x();
  if (direction == kLeftToRight || direction == kDownwards) return ahead / speed;
  return direction == kRightToLeft || direction == kUpwards ? -ahead / speed : 0;
}

double BarrageWalkSprite::laneOffset(const QSizeF& canvas, const BarrageSprites& sprites) const {
  const double unit = canvas.height() / kLanes;
  const auto others = goingTheSameWay(*this, sprites);
  std::vector<Strip> lanes(kLanes);
  for (int i = 0; i < kLanes; ++i) {
    // The sprite that leaves the lane last must have cleared its start, and not be caught up with.
    double remain = 0;
    bool free = true;
    for (const BarrageWalkSprite* other : others) {
      const QSizeF extent = alongX(other->size());
      if (!overlaps(alongX(other->origin).y(), extent.height(), i, unit)) continue;
      ++lanes[i].load;
      if (other->estimateActiveTime() <= remain) continue;
      remain = other->estimateActiveTime();
      free = extent.width() < std::abs(alongX(other->position() - other->origin).x());
    }
    lanes[i].blocked = !free || remain > canvas.width() / speed;
  }
  return unit * chooseStrip(lanes, alongX(size()).height(), unit);
}

QPointF BarrageWalkSprite::originInBounds(const QRectF& bounds, const BarrageSprites& sprites) {
  walkThrough(bounds, alongX(bounds.topLeft()).y() + laneOffset(alongX(bounds.size()), sprites));
  return origin;
}

void BarrageWalkSprite::walkThrough(const QRectF& bounds, double lane) {
  const QPointF before =
      alongX(QPointF(alongX(bounds.topLeft()).x() - alongX(size()).width(), lane));
  const QPointF behind = alongX(QPointF(alongX(bounds.bottomRight()).x(), lane));
  const bool forwards = direction == kLeftToRight || direction == kDownwards;
  mCanvasWidth = alongX(bounds.size()).width();
  origin = forwards ? before : behind;
  mDestination = forwards ? behind : before;
}

// How much faster new ones of its length are there: the time to cross goes with the canvas's width.
double BarrageWalkSprite::hasteIn(const QRectF& bounds) const {
  const double length = alongX(size()).width();
  return (1 + length / alongX(bounds.size()).width()) / (1 + length / mCanvasWidth);
}

double BarrageWalkSprite::lossIn(const QRectF& bounds) const {
  return mCanvasWidth - alongX(bounds.size()).width();
}

void BarrageWalkSprite::bringInto(const QRectF& canvas, const QList<BarrageWalkSprite*>& sprites,
                                  double time) {
  double loss = 0;
  double haste = 1;  // One for all, or they would meet.
  for (const BarrageWalkSprite* sprite : sprites) {
    loss = std::max(loss, sprite->lossIn(canvas));
    haste = std::max(haste, sprite->hasteIn(canvas));
  }
  if (loss <= 0) return;
  for (BarrageWalkSprite* sprite : sprites) {
    const double walked = std::abs(sprite->alongX(sprite->position() - sprite->origin).x());
    sprite->speed *= haste;
    sprite->timestamp = time - (walked + loss - sprite->lossIn(canvas)) / sprite->speed;
    sprite->walkThrough(canvas, sprite->alongX(sprite->origin).y());
    sprite->updateWithTime(time);
  }
}

void BarrageFloatSprite::updateWithTime(double time) {
  BarrageSprite::updateWithTime(time);
  mTimeLeft = mDuration - (time - timestamp);
}

QPointF BarrageFloatSprite::originInBounds(const QRectF& bounds, const BarrageSprites& sprites) {
  const bool fromBottom = direction == kFromBottom;
  const double unit = bounds.height() / kRows;
  std::vector<Strip> rows(kRows);
  for (const BarrageFloatSprite* other : goingTheSameWay(*this, sprites)) {
    const QRectF frame(other->origin, other->size());
    const double start = fromBottom ? bounds.bottom() - frame.bottom() : frame.top() - bounds.top();
    for (int i = 0; i < kRows; ++i) {
      if (!overlaps(start, frame.height(), i, unit)) continue;
      rows[i].load = std::max(rows[i].load, other->estimateActiveTime());
      rows[i].blocked = rows[i].load > 0;
    }
  }
  const double offset = unit * chooseStrip(rows, size().height(), unit);
  return {(bounds.right() - size().width()) / 2,
          fromBottom ? bounds.bottom() - offset - size().height() : bounds.top() + offset};
}
