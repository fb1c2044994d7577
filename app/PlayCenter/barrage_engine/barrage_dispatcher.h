#pragma once

#include <list>
#include <memory>

#include "sdk/kit/weak.h"

class BarrageDispatcher;
class BarrageSprite;

class BarrageDispatcherDelegate {
 public:
  virtual void willActiveSprite(BarrageSprite& sprite) = 0;
  virtual void willDeactiveSprite(BarrageSprite& sprite) = 0;
  virtual bool shouldActiveSprite(const BarrageSprite&) const { return true; }
  virtual double timeForBarrageDispatcher(const BarrageDispatcher*) const { return 0; }

 protected:
  ~BarrageDispatcherDelegate() = default;
};

// Owns the sprites, and moves them from waiting to active to dead as the delegate's time passes.
class BarrageDispatcher {
 public:
  using Sprites = std::list<std::unique_ptr<BarrageSprite>>;

  BarrageDispatcher();
  ~BarrageDispatcher();

  void setDelegate(kit::Weak<BarrageDispatcherDelegate> delegate);
  double currentTime() const;
  void addSprite(std::unique_ptr<BarrageSprite> sprite);
  // Once for each frame.
  void dispatchSprites();
  void deactiveAllSprites();

  const Sprites& waitingSprites() const { return mWaitingSprites; }
  const Sprites& activeSprites() const { return mActiveSprites; }
  const Sprites& deadSprites() const { return mDeadSprites; }

  bool cacheDeadSprites = false;  // so that they come again when the time goes back

 private:
  void advance(double now, double interval);
  void rewind(double now);
  bool activate(Sprites& from, Sprites::iterator sprite);
  void deactivate(Sprites::iterator sprite);
  void retire(Sprites& from, Sprites::iterator sprite);

  Sprites mWaitingSprites;
  Sprites mActiveSprites;
  Sprites mDeadSprites;
  double mPreviousTime = 0;
  kit::Weak<BarrageDispatcherDelegate> mDelegate;
};
