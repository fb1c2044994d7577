#include "app/PlayCenter/barrage_engine/barrage_renderer.h"

#include <utility>

#include "app/ComponentCenter/controls/view_additions.h"

namespace {

constexpr size_t kCrowd = 20;

BarrageInstant now() { return BarrageInstant::clock::now(); }

}  // namespace

BarrageRenderer::BarrageRenderer() : mCanvas(new BarrageCanvas) { initClock(); }

BarrageRenderer::~BarrageRenderer() { delete mCanvas; }

void BarrageRenderer::initClock() {
  mClock = BarrageClock::clockWithHandler([this](double time) {
    mTime = time;
    update();
  });
}

void BarrageRenderer::start() {
  if (mPausedTime) mPausedDuration += now() - *std::exchange(mPausedTime, std::nullopt);
  if (!mStartTime) {
    mStartTime = now();
    mPausedDuration = {};
    mRecords.clear();
    mDispatcher = std::make_unique<BarrageDispatcher>();
    mDispatcher->cacheDeadSprites = mRedisplay;
    mDispatcher->setDelegate(this);
  }
  mClock->start();
  load(std::exchange(mPreloaded, {}));
}

void BarrageRenderer::pause() {
  if (!mStartTime || mPausedTime) return;
  mClock->pause();
  mPausedTime = now();
}

void BarrageRenderer::stop() {
  mStartTime.reset();
  mClock->stop();
  if (mDispatcher) mDispatcher->deactiveAllSprites();
}

void BarrageRenderer::receive(const BarrageDescriptor& descriptor) {
  if (!mStartTime) return;
  BarrageDescriptor own = descriptor.copy();
  convertDelayTime(own);
  mDispatcher->addSprite(BarrageSpriteFactory::createSpriteWithDescriptor(own));
  if (recording) recordDescriptor(own);
}

void BarrageRenderer::load(const QList<BarrageDescriptor>& descriptors) {
  for (const BarrageDescriptor& descriptor : descriptors)
    mStartTime ? receive(descriptor) : mPreloaded.append(descriptor.copy());
}

void BarrageRenderer::setRedisplay(bool redisplay) {
  mRedisplay = redisplay;
  if (mDispatcher) mDispatcher->cacheDeadSprites = redisplay;
}

double BarrageRenderer::currentTime() const {
  if (const auto given = delegate ? delegate->timeForBarrageRenderer(this) : std::nullopt)
    return *given;
  if (!mStartTime) return 0;
  return BarrageSeconds(mPausedTime.value_or(now()) - *mStartTime - mPausedDuration).count();
}

double BarrageRenderer::pausedDuration() const {
  const BarrageSeconds present = mPausedTime ? now() - *mPausedTime : BarrageSeconds();
  return (mPausedDuration + present).count();
}

int BarrageRenderer::spritesNumberWithName(const QString& name) const {
  if (!mDispatcher) return 0;
  return static_cast<int>(
      std::ranges::count_if(mDispatcher->activeSprites(), [&](const auto& sprite) {
        return name.isNull() || BarrageSpriteFactory::isOfClass(*sprite, name);
      }));
}

void BarrageRenderer::update() {
  if (!mCanvas) return stop();
  followCanvas();
  mDispatcher->dispatchSprites();
  // One rectangle is cheaper to repaint than the ragged region of many moves.
  if (!mPausedTime && mDispatcher->activeSprites().size() >= kCrowd) mCanvas->update();
  for (const auto& sprite : mDispatcher->activeSprites()) sprite->updateWithTime(mTime);
}

void BarrageRenderer::followCanvas() {
  const QSize size = mCanvas->size();
  if (size.isEmpty() || std::exchange(mFollowedSize, size) == size) return;
  QList<BarrageWalkSprite*> walking;
  for (const auto& sprite : mDispatcher->activeSprites())
    if (auto* walk = dynamic_cast<BarrageWalkSprite*>(sprite.get())) walking.append(walk);
  BarrageWalkSprite::bringInto(mCanvas->rect(), walking, mTime);
}

void BarrageRenderer::convertDelayTime(BarrageDescriptor& descriptor) const {
  QVariant& delay = descriptor.params["delay"];
  delay = std::max(0.0, currentTime() + delay.toDouble());
}

void BarrageRenderer::recordDescriptor(const BarrageDescriptor& descriptor) {
  if (!std::ranges::count(mRecords, descriptor.identifier, &BarrageDescriptor::identifier))
    mRecords.append(descriptor);
}

qsizetype BarrageRenderer::viewIndexOfSprite(const BarrageSprite& sprite) const {
  return std::ranges::count_if(mDispatcher->activeSprites(), [&](const auto& other) {
    return !zIndex || other->z_index <= sprite.z_index;
  });
}

void BarrageRenderer::willActiveSprite(BarrageSprite& sprite) {
  BarrageSprites& related = mActiveByClass[typeid(sprite)];
  const qsizetype index = viewIndexOfSprite(sprite);
  sprite.activeWithContext({{kBarrageRendererContextCanvasBounds, QRectF(mCanvas->rect())},
                            {kBarrageRendererContextRelatedSpirts, QVariant::fromValue(related)},
                            {kBarrageRendererContextTimestamp, mTime}});
  related.append(&sprite);
  view::insertSubviewAtIndex(mCanvas, sprite.view(), index);
  sprite.view()->show();
}

void BarrageRenderer::willDeactiveSprite(BarrageSprite& sprite) {
  mActiveByClass[typeid(sprite)].removeOne(&sprite);
  sprite.removeView();
}

double BarrageRenderer::timeForBarrageDispatcher(const BarrageDispatcher* dispatcher) const {
  return dispatcher == mDispatcher.get() ? currentTime() : 0;
}
