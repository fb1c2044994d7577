#include "app/PlayCenter/barrage_engine/barrage_dispatcher.h"

#include "app/PlayCenter/barrage_engine/barrage_sprite.h"

namespace {

constexpr double kLatestStart = 0.5;

// The visit may take its sprite out of the list.
template <class Visit>
void walk(BarrageDispatcher::Sprites& sprites, Visit visit) {
  for (auto next = sprites.begin(); next != sprites.end();) visit(next++);
}

}  // namespace

BarrageDispatcher::BarrageDispatcher() = default;

BarrageDispatcher::~BarrageDispatcher() = default;

void BarrageDispatcher::setDelegate(kit::Weak<BarrageDispatcherDelegate> delegate) {
  mDelegate = std::move(delegate);
  mPreviousTime = currentTime();
}

double BarrageDispatcher::currentTime() const {
  return mDelegate ? mDelegate->timeForBarrageDispatcher(this) : 0;
}

void BarrageDispatcher::addSprite(std::unique_ptr<BarrageSprite> sprite) {
  if (sprite) mWaitingSprites.push_back(std::move(sprite));
}

void BarrageDispatcher::dispatchSprites() {
  walk(mActiveSprites, [this](auto sprite) {
    if (!(*sprite)->isValid()) deactivate(sprite);
  });
  const double now = currentTime();
  const double interval = now - std::exchange(mPreviousTime, now);
  interval >= 0 ? advance(now, interval) : rewind(now);
}

void BarrageDispatcher::deactiveAllSprites() {
  walk(mActiveSprites, [this](auto sprite) { deactivate(sprite); });
}

void BarrageDispatcher::advance(double now, double interval) {
  walk(mWaitingSprites, [&](auto sprite) {
    const double late = now - (*sprite)->delay;
    if (late < 0) return;
    const bool isInTime = interval > late && late <= kLatestStart;
    if (!isInTime || !activate(mWaitingSprites, sprite)) retire(mWaitingSprites, sprite);
  });
}

void BarrageDispatcher::rewind(double now) {
  walk(mDeadSprites, [&](auto sprite) {
    const double due = (*sprite)->delay;
    if (due > now) mWaitingSprites.splice(mWaitingSprites.end(), mDeadSprites, sprite);
    if (due == now) activate(mDeadSprites, sprite);
  });
}

bool BarrageDispatcher::activate(Sprites& from, Sprites::iterator sprite) {
  if (mDelegate && !mDelegate->shouldActiveSprite(**sprite)) return false;
  if (mDelegate) mDelegate->willActiveSprite(**sprite);
  mActiveSprites.splice(mActiveSprites.end(), from, sprite);
  return true;
}

void BarrageDispatcher::deactivate(Sprites::iterator sprite) {
  if (mDelegate) mDelegate->willDeactiveSprite(**sprite);
  retire(mActiveSprites, sprite);
}

void BarrageDispatcher::retire(Sprites& from, Sprites::iterator sprite) {
  if (cacheDeadSprites) return mDeadSprites.splice(mDeadSprites.end(), from, sprite);
  from.erase(sprite);
}
