#include "multiscreen/upnp/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>

#include "multiscreen/upnp/errors.h"
#include "multiscreen/upnp/settings.h"
#include "tests/support/wait_until.h"

namespace upnp {
namespace {

using support::waitUntil;

ThreadPool* gPool;
std::vector<std::string> gReports;

TEST(ThreadPool, AFullPoolRefusesAndReportsWithoutItsLock) {
  for (const bool cleanQueue : {false, true}) {
    StoreSettings(DlnaSettings{.is_clean_queue = cleanQueue});
    ThreadPool pool({.minThreads = 1, .maxThreads = 1});
    std::promise<void> started, release;
    pool.add([&] {
      started.set_value();
      release.get_future().wait();
    });
    started.get_future().wait();
    const auto held = std::make_shared<int>();
    for (int i = 0; i < 200; ++i) ASSERT_EQ(pool.add([held] {}), kSuccess);

    gPool = &pool;
    gReports.clear();
    SetErrorCallback([](const char* tag, const char*) {
      SetErrorCallback(nullptr);
      gReports = {tag, std::to_string(gPool->add([] {}))};
    });
    EXPECT_EQ(pool.add([held] {}), kOutOfMemory);
    EXPECT_EQ(gReports, (std::vector<std::string>{"JobMaxError", cleanQueue ? "0" : "-104"}));
    EXPECT_EQ(held.use_count(), cleanQueue ? 1 : 201);
    release.set_value();
    pool.shutDown();
  }
  StoreSettings(std::nullopt);
}

TEST(ThreadPool, WaitingJobsGetThreadsUpToTheMaximumWhichEndWhenIdle) {
  static std::atomic<int> ended;
  struct EndOfThread {
    ~EndOfThread() { ++ended; }
  };
  ended = 0;
  std::atomic<int> running = 0;
  std::atomic<bool> release = false;
  ThreadPool pool({.maxThreads = 5, .maxIdleTime = std::chrono::milliseconds(20)});
  for (int i = 0; i < 8; ++i) {
    pool.add([&] {
      thread_local const EndOfThread end;
      ++running;
      EXPECT_TRUE(waitUntil([&] { return release.load(); }));
    });
  }
  EXPECT_TRUE(waitUntil([&] { return running == 5; }));
  release = true;
  EXPECT_TRUE(waitUntil([&] { return running == 8 && ended == 3; }));
}

}  // namespace
}  // namespace upnp
