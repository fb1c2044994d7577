/*
 * Turns timer ticks into a running time. The link's timer asks its delegate, the clock, for a
 * frame; the clock adds the real time since the last one, multiplied by the speed, and passes the
 * sum to its handler. A pause only sets the speed to 0, so ticks go on, whereas a reset ends them
 * and keeps the time reached.
 */
#include "app/PlayCenter/barrage_engine/render_clock.h"

#include <QGuiApplication>
#include <QScreen>

namespace {

constexpr qreal kLeastRate = 30;
constexpr qreal kUsualRate = 60;

// Rounded down, so that no refresh goes without a frame. Some screens tell no rate.
int frameMilliseconds() {
  const QScreen* screen = QGuiApplication::primaryScreen();
  const qreal rate = screen ? screen->refreshRate() : 0;
  // 144 Hz gives 6 ms and 60 Hz gives 16; a rate below 30 counts as 60.
  return std::max(1, qFloor(1000 / (rate >= kLeastRate ? rate : kUsualRate)));
}

}  // namespace

NHDisplayLink::NHDisplayLink() {
  mTimer.setTimerType(Qt::PreciseTimer);
  mTimer.callOnTimeout([this] {
    if (delegate) delegate->displayLinkDidRequestFrameForTime(this, BarrageInstant::clock::now());
  });
}

void NHDisplayLink::start() {
  if (mTimer.isActive()) return;
  qInfo("NHDisplayLink：start");
  mTimer.start(frameMilliseconds());
}

void NHDisplayLink::stop() {
  if (!mTimer.isActive()) return;
  qInfo("NHDisplayLink：stop");
  mTimer.stop();
}

BarrageClock::BarrageClock(Handler handler) : mHandler(std::move(handler)) {
  mDisplayLink.delegate = this;
}

std::unique_ptr<BarrageClock> BarrageClock::clockWithHandler(Handler handler) {
  return std::unique_ptr<BarrageClock>(new BarrageClock(std::move(handler)));
}

void BarrageClock::reset() {
  mDisplayLink.stop();
  mSpeed = mPausedSpeed = 1;
  mLaunched = false;
}

void BarrageClock::start() {
  if (mLaunched) {
    mSpeed = mPausedSpeed;
    return;
  }
  // This also puts the speed back to 1, so a chosen speed has to be set after the launch.
  reset();
  mPreviousDate = BarrageInstant::clock::now();
  mDisplayLink.start();
  mLaunched = true;
}

void BarrageClock::setSpeed(double speed) {
  if (speed <= 0) return;
  if (mSpeed != 0) mSpeed = speed;
  mPausedSpeed = speed;
}

void BarrageClock::displayLinkDidRequestFrameForTime(NHDisplayLink*, BarrageInstant now) {
  // The date moves on in a pause too, so resuming doesn't add the time spent paused. At speed 2 a
  // frame 16 ms later adds 0.032 s.
  mTime += mSpeed * BarrageSeconds(now - std::exchange(mPreviousDate, now)).count();
  mHandler(mTime);
}
