#include "common/osal/osal.h"

#include <gtest/gtest.h>

#include <vector>

#include "tests/support/waiting_thread.h"

using namespace std::chrono_literals;

namespace {
struct Owner : IThreadOwner {
  int32_t OnSignal(int32_t value) override {
    thread = std::this_thread::get_id();
    last = value;
    return ME_OK;
  }
  std::thread::id thread;
  std::atomic<int32_t> last{-1};
};

bool Never() { return false; }
}  // namespace

TEST(Thread, SignalInterruptsAWaitAndZeroEndsIt) {
  struct Flag {
    std::atomic<bool>& flag;
    ~Flag() { flag = true; }
  };
  CMutex mutex;
  CCondition condition;
  std::atomic<bool> unwound{false};
  std::thread::id id;
  Owner owner;
  const auto thread = CThread::Create("a name longer than the kernel takes", [&] {
    const Flag guard{unwound};
    id = std::this_thread::get_id();
    CCondition::Lock lock(mutex);
    condition.Wait(lock, Never);
  });
  EXPECT_EQ(thread->SendSignal(7, &owner), ME_OK);
  while (owner.last != 7) std::this_thread::yield();
  EXPECT_EQ(owner.thread, id);
  EXPECT_FALSE(unwound);

  EXPECT_EQ(thread->SendSignal(0, &owner), ME_OK);
  EXPECT_EQ(owner.last, 0);
  EXPECT_TRUE(unwound);
  EXPECT_TRUE(mutex.try_lock());
  mutex.unlock();
}

TEST(Thread, SignalBreaksOffABlockedSystemCall) {
  Owner owner;
  std::atomic<bool> blocked{false};
  const auto thread = CThread::Create("blocked", [&] {
    timespec hour{3600, 0};
    blocked = true;
    while (!CThread::IsEnding()) nanosleep(&hour, nullptr);
  });
  while (!blocked) std::this_thread::yield();
  std::this_thread::sleep_for(10ms);
  thread->SendSignal(0, &owner);
}

TEST(Thread, CleanUpMayWaitWhileTheThreadEnds) {
  struct CleanUp {
    CEvent& event;
    int32_t& result;
    ~CleanUp() {
      CMutex mutex;
      CCondition condition;
      CCondition::Lock lock(mutex);
      result = condition.WaitRelative(lock, 1ms, Never);
    }
  };
  CEvent event;
  int32_t result = -1;
  const auto thread = CThread::Create("clean up", [&] {
    const CleanUp cleanUp{event, result};
    event.Wait();
  });
  thread->SendSignal(0, nullptr);
  EXPECT_EQ(result, ME_TIMEOUT);
}

TEST(Thread, CountsThoseThatWereStarted) {
  const int32_t before = CThread::GetThreadCount();
  auto first = CThread::Create("first", [] {});
  const auto second = CThread::Create("second", [] {});
  first->SendSignal(0, nullptr);
  EXPECT_EQ(CThread::GetThreadCount(), before + 2);
  first.reset();
  EXPECT_EQ(CThread::GetThreadCount(), before + 1);
}

TEST(Thread, PriorityIsCheckedButNotSet) {
  const struct {
    int32_t priority, result;
  } cases[] = {{-20, ME_BAD_PARAM}, {-19, ME_OK}, {19, ME_OK}, {20, ME_BAD_PARAM}};
  for (const auto& [priority, result] : cases) EXPECT_EQ(SetThreadPriority(priority), result);
  EXPECT_EQ(CThread::Create("priority", [] {})->SetPriority(-15), ME_NOT_SUPPORTED);
}

TEST(Event, KeepsSignalsUntilTheyAreTaken) {
  const auto event = CEvent::Create();
  event->Reset();
  event->Signal();
  event->Signal();
  event->Reset();
  event->Wait();
  EXPECT_EQ(CLightThread::Create("light", [&] { event->Signal(); }), ME_OK);
  event->Wait();
}

TEST(Event, DeletionReleasesWhoeverWaits) {
  std::unique_ptr<CEvent> event;
  ASSERT_EQ(CEvent::Construct(&event), ME_OK);
  const WaitingThread waiting([&] { EXPECT_EQ(event->Wait(), ME_NOT_NOW); });
  event.reset();
}

TEST(LongLock, HolderMayEndWhoeverWaitsForIt) {
  CLongLock lock;
  const std::scoped_lock held(lock);
  const auto thread = CThread::Create("waits", [&] { const std::scoped_lock wanted(lock); });
  thread->SendSignal(0, nullptr);
}

TEST(Mutex, RecursiveOnRequest) {
  for (const bool recursive : {false, true}) {
    const auto mutex = CMutex::Create(recursive);
    const std::scoped_lock lock(*mutex);
    ASSERT_EQ(mutex->try_lock(), recursive);
    if (recursive) mutex->unlock();
  }
}
