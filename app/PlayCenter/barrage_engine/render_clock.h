#pragma once

#include <QTimer>

#include <chrono>
#include <functional>
#include <memory>

#include "sdk/kit/weak.h"

using BarrageInstant = std::chrono::steady_clock::time_point;
using BarrageSeconds = std::chrono::duration<double>;

class NHDisplayLink;

class NHDisplayLinkDelegate {
 public:
  virtual void displayLinkDidRequestFrameForTime(NHDisplayLink* link, BarrageInstant time) = 0;

 protected:
  ~NHDisplayLinkDelegate() = default;
};

// Asks for a frame at the screen's refresh rate, on the main thread. Late frames are not made up.
class NHDisplayLink {
 public:
  NHDisplayLink();

  void start();
  void stop();

  kit::Weak<NHDisplayLinkDelegate> delegate;

 private:
  QTimer mTimer;
};

// Seconds that run at a chosen speed. The handler hears them on every frame, also in a pause.
class BarrageClock : public QObject, public NHDisplayLinkDelegate {
 public:
  using Handler = std::function<void(double time)>;

  static std::unique_ptr<BarrageClock> clockWithHandler(Handler handler);

  // Neither this nor stop() turns the time back.
  void reset();
  // Or resumes.
  void start();
  void pause() { mSpeed = 0; }
  void stop() { reset(); }
  // Only above 0. In a pause it holds from the resumption on.
  void setSpeed(double speed);
  double speed() const { return mSpeed; }
  double time() const { return mTime; }
  bool launched() const { return mLaunched; }

  void displayLinkDidRequestFrameForTime(NHDisplayLink* link, BarrageInstant now) override;

 private:
  explicit BarrageClock(Handler handler);

  const Handler mHandler;
  NHDisplayLink mDisplayLink;
  BarrageInstant mPreviousDate;
  double mPausedSpeed = 1;
  double mSpeed = 1;
  double mTime = 0;
  bool mLaunched = false;
};
