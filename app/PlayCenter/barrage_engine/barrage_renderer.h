#pragma once

#include <map>
#include <typeindex>

#include "app/PlayCenter/barrage_engine/barrage_dispatcher.h"
#include "app/PlayCenter/barrage_engine/barrage_sprite.h"
#include "app/PlayCenter/barrage_engine/render_clock.h"

class BarrageRenderer;

class BarrageRendererDelegate {
 public:
  // Seconds that replace the renderer's own timeline, or nothing to leave it.
  virtual std::optional<double> timeForBarrageRenderer(const BarrageRenderer*) const { return {}; }

 protected:
  ~BarrageRendererDelegate() = default;
};

// Shows descriptors as sprites on its canvas. Main thread only. It has two times, in seconds:
// currentTime() says when a sprite is due, and time(), which follows the speed, where it stands.
class BarrageRenderer : public QObject, public BarrageDispatcherDelegate {
 public:
  BarrageRenderer();
  ~BarrageRenderer() override;

  // Or resumes.
  void start();
  void pause();
  void stop();

  // Its "delay" counts from now. It is ignored unless the renderer is started.
  void receive(const BarrageDescriptor& descriptor);
  // These wait for the start.
  void load(const QList<BarrageDescriptor>& descriptors);

  void setSpeed(double speed) { mClock->setSpeed(speed); }
  double speed() const { return mClock->speed(); }
  void setRedisplay(bool redisplay);

  // The renderer owns it. Null once a parent that it was given has died.
  QWidget* view() const { return mCanvas; }
  double time() const { return mTime; }
  double currentTime() const;
  double pausedDuration() const;
  // The active ones; of all classes when the name is null.
  int spritesNumberWithName(const QString& name = {}) const;
  QList<BarrageDescriptor> records() const { return mRecords; }

  bool zIndex = false;  // stack the views by their sprites' z_index
  bool recording = false;
  kit::Weak<BarrageRendererDelegate> delegate;

 private:
  void initClock();
  void update();
  void followCanvas();
  void convertDelayTime(BarrageDescriptor& descriptor) const;
  void recordDescriptor(const BarrageDescriptor& descriptor);
  qsizetype viewIndexOfSprite(const BarrageSprite& sprite) const;

  void willActiveSprite(BarrageSprite& sprite) override;
  void willDeactiveSprite(BarrageSprite& sprite) override;
  bool shouldActiveSprite(const BarrageSprite&) const override { return !mPausedTime; }
  double timeForBarrageDispatcher(const BarrageDispatcher* dispatcher) const override;

  const QPointer<BarrageCanvas> mCanvas;
  std::unique_ptr<BarrageClock> mClock;
  std::unique_ptr<BarrageDispatcher> mDispatcher;
  std::map<std::type_index, BarrageSprites> mActiveByClass;
  QList<BarrageDescriptor> mPreloaded;
  QList<BarrageDescriptor> mRecords;
  double mTime = 0;
  QSize mFollowedSize;  // of the canvas, when the comments were last fitted into it
  std::optional<BarrageInstant> mStartTime;    // while started
  std::optional<BarrageInstant> mPausedTime;   // while paused
  BarrageInstant::duration mPausedDuration{};  // of the pauses that have ended
  bool mRedisplay = false;
};
