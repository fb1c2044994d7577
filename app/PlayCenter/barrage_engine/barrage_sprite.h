#pragma once

#include <QPointer>

#include <chrono>
#include <limits>
#include <memory>

#include "app/PlayCenter/barrage_engine/barrage_descriptor.h"
#include "app/PlayCenter/barrage_engine/sprite_view.h"

// A sprite is one comment on the canvas. Main thread only; times are seconds on the render clock.

// The keys of the context that a sprite is activated with.
inline constexpr char kBarrageRendererContextCanvasBounds[] = "kBarrageRendererContextCanvasBounds";
inline constexpr char kBarrageRendererContextRelatedSpirts[] =
    "kBarrageRendererContextRelatedSpirts";
inline constexpr char kBarrageRendererContextTimestamp[] = "kBarrageRendererContextTimestamp";

double BarrageRandomBetween(double min, double max);

// The attributes of every sprite's view.
struct BarrageViewProtocol {
  bool border = false;  // around a text, in its colour
  double cornerRadius = 0;
  QSizeF mandatorySize{0, 0};  // in place of the natural size
  // These three are only kept.
  QColor backgroundColor = Qt::transparent;
  double borderWidth = 0;
  QColor borderColor = Qt::transparent;
};

class BarrageSprite;
using BarrageSprites = QList<const BarrageSprite*>;

// Stands at a random place, for ever.
class BarrageSprite : public BarrageViewProtocol {
 public:
  BarrageSprite() = default;
  BarrageSprite(const BarrageSprite&) = delete;
  virtual ~BarrageSprite() { removeView(); }

  // Sets the attributes that the class has, by their names.
  virtual void setParams(const QVariantMap& params);
  virtual void updateWithTime(double time);
  virtual QRectF rectWithTime(double /*time*/) const { return {origin, size()}; }
  virtual bool validWithTime(double /*time*/) const { return true; }
  // Makes and places the view, which has no parent yet.
  void activeWithContext(const QVariantMap& context);
  void removeView() { delete mView; }

  QPointF position() const { return mFrame.topLeft(); }
  QSizeF size() const { return mFrame.size(); }
  bool isValid() const { return mValid; }
  BarrageSpriteView* view() const { return mView; }

  double delay = 0;  // when it is due, on the renderer's timeline
  const std::chrono::steady_clock::time_point birth = std::chrono::steady_clock::now();
  double timestamp = 0;  // of its first activation
  unsigned z_index = 0;
  QPointF origin{std::numeric_limits<float>::max(), std::numeric_limits<float>::max()};

 protected:
  void configView();
  virtual BarrageSpriteView* bindingView() const { return new BarrageSpriteView; }
  // The sprites are the active ones of the same class.
  virtual QPointF originInBounds(const QRectF& bounds, const BarrageSprites& sprites);

 private:
  void setFrame(const QRectF& frame);

  QRectF mFrame;  // finer than the view's own
  bool mValid = true;
  QPointer<BarrageSpriteView> mView;
};

// Crosses the canvas, in the first lane where it meets no other.
class BarrageWalkSprite : public BarrageSprite {
 public:
  enum Direction : unsigned { kRightToLeft = 1, kLeftToRight = 2, kDownwards = 3, kUpwards = 4 };

  void setParams(const QVariantMap& params) override;
  QRectF rectWithTime(double time) const override;
  bool validWithTime(double) const override { return estimateActiveTime() > 0; }
  double estimateActiveTime() const;
  QPointF destination() const { return mDestination; }
  // Once the canvas has become narrower than one's way, all move up by the difference. Those still
  // outside would enter among the new ones.
  static void bringInto(const QRectF& canvas, const QList<BarrageWalkSprite*>& sprites,
                        double time);

  unsigned direction = kRightToLeft;
  double speed = 30;  // points a second

 protected:
  QPointF originInBounds(const QRectF& bounds, const BarrageSprites& sprites) override;

 private:
  // Vertical walks are reckoned as horizontal ones, with the axes swapped.
  template <class Pair>
  Pair alongX(const Pair& pair) const {
    return direction == kDownwards || direction == kUpwards ? pair.transposed() : pair;
  }
  double laneOffset(const QSizeF& canvas, const BarrageSprites& sprites) const;
  // Sets both ends of its way.
  void walkThrough(const QRectF& bounds, double lane);
  double hasteIn(const QRectF& bounds) const;
  double lossIn(const QRectF& bounds) const;

  QPointF mDestination;
  double mCanvasWidth = 0;  // that it crosses; the height for vertical walks
};

// Stands in the middle of the first free row, for a while.
class BarrageFloatSprite : public BarrageSprite {
 public:
  enum Direction : unsigned { kFromTop = 1, kFromBottom = 2 };

  void setParams(const QVariantMap& params) override;
  void updateWithTime(double time) override;
  bool validWithTime(double) const override { return estimateActiveTime() > 0; }
  double estimateActiveTime() const { return mTimeLeft; }
  void setDuration(double duration) { mTimeLeft = mDuration = duration; }

  unsigned direction = kFromTop;

 protected:
  QPointF originInBounds(const QRectF& bounds, const BarrageSprites& sprites) override;

 private:
  double mDuration = 1;
  double mTimeLeft = 1;
};

class BarrageWalkTextSprite : public BarrageWalkSprite, public BarrageTextProtocol {
 public:
  BarrageWalkTextSprite();
  void setParams(const QVariantMap& params) override;

 protected:
  BarrageSpriteView* bindingView() const override { return new BarrageSpriteView(*this, true); }
};

class BarrageFloatTextSprite : public BarrageFloatSprite, public BarrageTextProtocol {
 public:
  BarrageFloatTextSprite();
  void setParams(const QVariantMap& params) override;

 protected:
  BarrageSpriteView* bindingView() const override;
};

class BarrageWalkImageSprite : public BarrageWalkSprite, public BarrageImageProtocol {
 public:
  void setParams(const QVariantMap& params) override;

 protected:
  BarrageSpriteView* bindingView() const override { return new BarrageSpriteView(image); }
};

class BarrageFloatImageSprite : public BarrageFloatSprite, public BarrageImageProtocol {
 public:
  void setParams(const QVariantMap& params) override;

 protected:
  BarrageSpriteView* bindingView() const override { return new BarrageSpriteView(image); }
};

struct BarrageSpriteFactory {
  // Null when no sprite class has the descriptor's name.
  static std::unique_ptr<BarrageSprite> createSpriteWithDescriptor(
      const BarrageDescriptor& descriptor);
  static bool isOfClass(const BarrageSprite& sprite, const QString& name);
};
