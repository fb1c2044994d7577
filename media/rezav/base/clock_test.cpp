/*
 * Runs the engine's clock on a tick counter that the tests set by hand, and checks pauses,
 * restarts, the error state, the media time of observers, notify times and the change of the main
 * listener. The fixture starts the clock on that counter before each of its tests and stops it
 * afterwards. Listeners are called from the clock's own thread, so a test spins until a call has
 * come, or sleeps to give a wrong call time to show. The first test alone uses the real system
 * source.
 */
#include "media/rezav/base/clock.h"

#include <gtest/gtest.h>

#include <thread>

using namespace std::chrono_literals;

namespace {
// Atomic because the clock's thread reads it while a test writes it.
std::atomic<int64_t> gTicks{0};
std::atomic<int> gReads{0};

// Keeps the time base handling of the system source and replaces only its start and its reading,
// so time stands until a test moves it.
struct TestSource : CClockSourceSystem {
  void Start() override { gTicks = 0; }
  int64_t GetTime() override {
    ++gReads;
    return gTicks;
  }
};

// Listener and consumer in one object, so that the observer can get from the listener to its
// consumer.
class Listener : public virtual CObject, public IClockListener, public IModuleConsumer {
 public:
  void* QueryInterface(const InterfaceId& id) override {
    void* answer = Answer<IClockListener, IModuleConsumer>(this, id);
    return answer ? answer : CObject::QueryInterface(id);
  }
  int32_t TimeNotify(int64_t now) override {
    // Set before the count goes up, so a test that has seen the call also finds its time here.
    last = now;
    ++calls;
    return ME_OK;
  }
  int32_t SetClockObserver(sp<CClockObserver> observer) override {
    mObserver = std::move(observer);
    return mObserver->AddListener(this);
  }
  sp<CClockObserver> GetClockObserver() override { return mObserver; }
  int32_t PermitMainObserver() override { return mObserver->PermitMainListener(this); }
  int32_t DemoteMainObserver() override { return mObserver->DemoteMainListener(this); }
  int64_t ClockTimeBefore(int64_t next) override { return next; }

  std::atomic<int64_t> last{-1};
  std::atomic<int> calls{0};

 private:
  sp<CClockObserver> mObserver;
};

class Clock : public testing::Test {
 protected:
  // The member initialiser below has already made the clock when this body runs.
  Clock() {
    clock->SetClockSource(Owned<TestSource>(new TestSource));
    clock->Start();
  }
  ~Clock() override { clock->Stop(); }

  Owned<CManagerClock> clock = CManagerClock::Create();
};
}  // namespace

TEST(ClockSource, CountsInItsTimeBase) {
  const auto source = CClockSourceSystem::Create();
  ZudRational base;
  source->GetTimeBase(&base);
  EXPECT_EQ(base.num, 1);
  EXPECT_EQ(base.den, 90000);
  source->Start();
  std::this_thread::sleep_for(20ms);
  EXPECT_GE(source->GetTime(), 20 * 90);
  source->SetTimeBase({0, 1});
  source->SetTimeBase({1, 1000});
  // At a thousandth of a second per tick, 20 ms are at least 20 ticks. A source still counting in
  // 1/90000 would be at 1800 or more, as the check above has shown.
  EXPECT_GE(source->GetTime(), 20);
  EXPECT_LT(source->GetTime(), 20 * 90);
}

TEST_F(Clock, StandsWhilePaused) {
  EXPECT_EQ(clock->Resume(), ME_OK);
  gTicks = 1000;
  EXPECT_EQ(clock->Pause(), ME_OK);
  gTicks = 5000;
  // The second pause is answered with ME_PENDING and leaves the time of the first, 1000, in force.
  EXPECT_EQ(clock->Pause(), ME_PENDING);
  EXPECT_EQ(clock->GetCurrentTime(), 1000);
  EXPECT_EQ(clock->Resume(), ME_OK);
  gTicks = 5500;
  // The pause went from 1000 to 5000, so 5500 less 4000 gives 1500.
  EXPECT_EQ(clock->GetCurrentTime(), 1500);
  EXPECT_EQ(clock->QueryTime(), 1500);
}

TEST_F(Clock, StartsAnewAfterAPausedStop) {
  gTicks = 1000;
  clock->Pause();
  clock->Stop();
  EXPECT_FALSE(clock->IsRunning());
  // A stop during a pause leaves no paused time behind: the new run shows the source's 70
  // unchanged, and Pause succeeds instead of answering ME_PENDING.
  EXPECT_EQ(clock->Start(), ME_OK);
  gTicks = 70;
  EXPECT_EQ(clock->GetCurrentTime(), 70);
  EXPECT_EQ(clock->Pause(), ME_OK);
}

TEST_F(Clock, ObeysOnlyStopAfterAnError) {
  EXPECT_EQ(clock->EnterError(), ME_OK);
  EXPECT_EQ(clock->Pause(), ME_FAILED);
  EXPECT_EQ(clock->QueryTime(), 0);
  EXPECT_TRUE(clock->IsRunning());
  EXPECT_EQ(clock->Stop(), ME_OK);
  EXPECT_FALSE(clock->IsRunning());
}

TEST_F(Clock, CallsAListenerOnceAtItsTime) {
  Listener listener;
  const auto observer = clock->CreateObserver();
  gTicks = 50;
  // Before the first SyncTime the observer shows the manager's time as it is.
  EXPECT_EQ(observer->GetCurrentTime(), 50);
  EXPECT_EQ(observer->AddListener(&listener), ME_OK);
  EXPECT_EQ(observer->AddListener(&listener), ME_ALREADY_ADDED);
  EXPECT_EQ(observer->SetNotifyTime(&listener, 100), ME_WRONG_STATE);

  // Media time 90000 now belongs to tick 50, so 90100 is due at tick 150, and at 149 the listener
  // must still wait.
  observer->SyncTime(90000);
  EXPECT_EQ(observer->SetNotifyTime(&listener, 90100), ME_OK);
  gTicks = 149;
  std::this_thread::sleep_for(20ms);
  EXPECT_EQ(listener.calls, 0);
  EXPECT_EQ(observer->GetNotifyTime(&listener), 90100);
  gTicks = 150;
  while (listener.calls == 0) std::this_thread::yield();
  gTicks = 200;
  std::this_thread::sleep_for(20ms);
  EXPECT_EQ(listener.calls, 1);
  EXPECT_EQ(listener.last, 90100);
  // The call has used up the notify time; a further one would have to be set anew.
  EXPECT_EQ(observer->GetNotifyTime(&listener), -1);
  EXPECT_EQ(observer->RemoveListener(&listener), ME_OK);
  EXPECT_EQ(observer->RemoveListener(&listener), ME_NOT_EXIST);
}

TEST_F(Clock, RunsAtTheSpeedOfTheFilm) {
  Listener listener;
  const auto observer = clock->CreateObserver();
  observer->AddListener(&listener);
  observer->SyncTime(1000);
  gTicks = 100;
  // The new speed counts from here: 1100 stays, the next 100 ticks add 200 to make 1300, and 1500
  // is due at tick 300.
  observer->SetSpeed(2);
  EXPECT_EQ(observer->GetTime(), 1100);
  gTicks = 200;
  EXPECT_EQ(observer->GetTime(), 1300);
  observer->SetNotifyTime(&listener, 1500);
  gTicks = 300;
  while (listener.calls == 0) std::this_thread::yield();
  EXPECT_EQ(listener.last, 1500);
  // The clock keeps the observer until the fixture stops it, which is after this local listener
  // has gone.
  observer->RemoveListener(&listener);
}

TEST_F(Clock, RestsUntilAListenerIsDue) {
  Listener listener;
  const auto observer = clock->CreateObserver();
  observer->AddListener(&listener);
  observer->SyncTime(0);
  observer->SetNotifyTime(&listener, 10 * kTicksPerSecond);
  const int before = gReads;
  std::this_thread::sleep_for(100ms);
  // With two reads for each beat, fewer than 20 reads mean fewer than ten beats in the 100 ms.
  EXPECT_LT(gReads - before, 20);  // twice for each beat
  // The ticks never move in this test, so only this jump can make the listener due, and it has to
  // end the clock's rest.
  observer->SyncTime(10 * kTicksPerSecond);
  while (listener.calls == 0) std::this_thread::yield();
  observer->RemoveListener(&listener);
}

TEST_F(Clock, CommandsDoNotHoldUpListeners) {
  Listener listener;
  const auto observer = clock->CreateObserver();
  observer->AddListener(&listener);
  observer->SyncTime(0);
  observer->SetNotifyTime(&listener, 0);
  // Lets the test fail rather than hang if the stream of queries keeps the beat from coming.
  const auto late = std::chrono::steady_clock::now() + 2s;
  while (listener.calls == 0 && std::chrono::steady_clock::now() < late) clock->QueryTime();
  EXPECT_EQ(listener.calls, 1);
  observer->RemoveListener(&listener);
}

TEST_F(Clock, MainListenerSwitchesThroughItsConsumer) {
  Listener video, audio, stranger;
  const auto observer = clock->CreateObserver();
  video.SetClockObserver(observer);
  audio.SetClockObserver(observer);
  EXPECT_EQ(observer->SwitchMainListener(&stranger), ME_NOT_EXIST);
  EXPECT_EQ(observer->SwitchMainListener(&video), ME_OK);
  EXPECT_EQ(observer->SwitchMainListener(&audio), ME_OK);
  // Audio has taken over from video, so video has nothing left to give up.
  EXPECT_EQ(observer->DemoteMainListener(&video), ME_NOT_NOW);
  EXPECT_EQ(observer->DemoteMainListener(&audio), ME_OK);

  EXPECT_EQ(clock->FindObserverOfListener(&audio), observer);
  EXPECT_EQ(clock->FindObserverOfListener(&stranger), nullptr);
}

TEST_F(Clock, RemovedListenerMayGo) {
  const auto observer = clock->CreateObserver();
  observer->SyncTime(0);
  for (int i = 0; i < 20; ++i) {
    Listener listener;
    observer->AddListener(&listener);
    observer->SetNotifyTime(&listener, 0);
    // Even turns remove the listener after its call; odd ones do so when the call may be just
    // about to come or under way. The listener dies at the end of each turn, so RemoveListener
    // must not return during a call.
    if (i % 2 == 0)
      while (listener.calls == 0) std::this_thread::yield();
    observer->RemoveListener(&listener);
  }
}

TEST_F(Clock, ObserverMayOutliveIt) {
  const auto observer = clock->CreateObserver();
  observer->SyncTime(500);
  gTicks = 20;
  clock->Stop();
  gTicks = 40;
  clock.reset();
  // 500 plus the 20 ticks up to the stop; the move to 40 came too late to count.
  EXPECT_EQ(observer->GetTime(), 520);
  // The fixture's destructor calls Stop through this pointer, so it needs a clock again.
  clock = CManagerClock::Create();
}
