/*
 * Tests the pool with real threads, through iosm. The fixture installs a log manager that writes
 * to memory, so the pool's own log lines can be compared. Promises, not sleeps, tell a test when a
 * handler has begun and let it go on, which makes the states around stop() reproducible. Most
 * pools here have one thread and one loop, so handlers run in the order they were posted.
 */
#include "common/xo/runtime/io_service_pool.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <set>
#include <stdexcept>

#include "common/xo/runtime/log_manager.h"

using namespace std::chrono_literals;
using namespace xo::common;
using npcommon::iosm;
using testing::HasSubstr;

namespace {
class Pools : public testing::Test {
 protected:
  Pools() {
    m_log.priority_mask(LM_DEBUG | LM_ERROR);
    m_log.destination_mask(Log_Manager::MEM);
    Singleton<Log_Manager>::singleton_.reset(&m_log, false);
  }
  // The log manager is a member of the fixture, so the singleton has to forget it before it is
  // destroyed.
  ~Pools() override { Singleton<Log_Manager>::singleton_.reset(nullptr, false); }

  static void Start(iosm& pool) {
    EXPECT_EQ(pool.init(1, 1, 1, "pool"), 0);
    EXPECT_EQ(pool.start(), 0);
  }

  Log_Manager m_log;
};

/// Keeps a pool's thread busy until it is released, whatever becomes of the pool.
struct Task {
  // Returns only once the handler runs. From then on a pool with one thread leaves everything
  // posted later in its queue.
  explicit Task(iosm& pool) {
    pool.get_io_service()->post([this] {
      started.set_value();
      // Waiting on a std::future is no boost interruption point, so stop() can't cut this short.
      release.get_future().wait();
      ended.set_value();
    });
    started.get_future().wait();
  }
  // The handler uses this object, so it must have ended first. A test has to set release before
  // the end of the scope, or this waits forever.
  ~Task() { ended.get_future().wait(); }
  std::promise<void> started, release, ended;
};

int Threads(iosm& pool) {
  std::ostringstream text;
  const std::string dump = pool.dump(text, 0).str();
  // 13 is the length of "thread-count="; stoi skips the blanks that pad the number.
  return std::stoi(dump.substr(dump.find("thread-count=") + 13));
}
}  // namespace

TEST_F(Pools, HaveAsManyThreadsAndLoopsAsAsked) {
  // The fourth and fifth numbers of threads and loops show the limits: 0 threads still get one
  // loop, and no loops mean no threads either, even when 2 are asked for.
  const struct {
    int threads, services, expectedThreads, expectedServices;
  } cases[] = {{1, 1, 1, 1}, {3, 2, 3, 2}, {1, 4, 1, 1}, {0, 5, 0, 1}, {0, 0, 0, 0}, {2, 0, 0, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.threads << " " << c.services);
    iosm pool(iosm::VERBOSE);
    pool.init(c.threads, 1, c.services, "pool");
    pool.start();
    EXPECT_EQ(Threads(pool), c.expectedThreads);
    EXPECT_EQ(pool.state(), c.expectedServices ? Module::STARTED : Module::STARTING);

    // As many requests as there are loops must yield as many different pointers, or they wouldn't
    // be taking turns.
    std::set<boost::asio::io_service*> turns;
    for (int i = 0; i < c.expectedServices; ++i) turns.insert(pool.get_io_service());
    EXPECT_EQ(turns.size(), c.expectedServices);
    EXPECT_EQ(pool.get_io_service() != nullptr, c.expectedServices > 0);
    pool.stop(1);
  }
  EXPECT_THAT(m_log.get_last_log(),
              HasSubstr("iosm::start(pool): error config,2 thread(s) and 0 io service(s)\n"));
}

TEST_F(Pools, GoThroughTheirLifeInOrderAndAgain) {
  iosm pool(0);
  // The second round shows that fini() leaves a pool that can be set up afresh.
  for (int round = 0; round < 2; ++round) {
    Start(pool);
    EXPECT_EQ(pool.init(1, 1, 1, "other"), -1);
    pool.start();
    EXPECT_EQ(Threads(pool), 1);
    // Has no effect on a running pool: only a stopped one can be finished.
    pool.fini();
    EXPECT_EQ(pool.state(), Module::STARTED);
    pool.stop(1);
    pool.stop(1);
    EXPECT_EQ(pool.state(), Module::STOPPED);
    pool.fini();
    EXPECT_EQ(pool.state(), Module::FINISHED);
    EXPECT_EQ(pool.get_io_service(), nullptr);
  }
}

TEST_F(Pools, ServeOnAfterAHandlerThrows) {
  iosm pool(0);
  Start(pool);
  auto* const service = pool.get_io_service();
  // One exception for each catch clause of serve(), in another order than the clauses.
  service->post([] { throw std::runtime_error("bad luck"); });
  service->post([] { throw boost::asio::error::make_error_code(boost::asio::error::eof); });
  service->post([] { throw 5; });
  // 2 is FINISH: all three handlers have run before the log is read. The pool isn't verbose, so
  // the log holds nothing else.
  pool.stop(2);
  EXPECT_EQ(m_log.get_last_log(),
            "iosm::run(pool):io service throw a std::exeception,ignored bad luck\n"
            "iosm::run(pool):io service throw a system::error exeception,ignored 2, End of file\n"
            "iosm::run(pool):io service throw a exeception,ignored\n");
}

TEST_F(Pools, AreServedByTheCallingThreadToo) {
  iosm pool(iosm::VERBOSE);
  pool.init(0, 1, 1, "pool");
  // Not started yet, so this returns at once and logs nothing.
  pool.run();
  EXPECT_EQ(m_log.get_last_log(), "");
  pool.start();
  // The pool has no threads of its own, so only the run() below can execute this, and the stop
  // inside it is what lets run() return.
  pool.get_io_service()->post([&] { pool.stop(0); });
  pool.run();
  EXPECT_THAT(m_log.get_last_log(),
              HasSubstr("iosm::(pool) thread(id = " + std::to_string(gettid()) + ") started\n"));
}

TEST_F(Pools, FinishWhatIsQueuedOnlyWhenAsked) {
  for (const bool finish : {false, true}) {
    iosm pool(0);
    Start(pool);
    std::atomic<int> handled{0};
    // Takes the only thread, so the three handlers below are still queued when the pool stops.
    Task task(pool);
    for (int i = 0; i < 3; ++i) {
      pool.get_io_service()->post([&] {
        ++handled;
        throw std::runtime_error("doesn't keep the others from running");
      });
    }
    // Runs on another thread because stop() blocks until the task is released.
    auto stopped = std::async([&] { pool.stop(finish ? iosm::FINISH : iosm::WAIT); });
    while (pool.state() != Module::STOPPING) std::this_thread::yield();
    EXPECT_EQ(stopped.wait_for(50ms), std::future_status::timeout);
    // Until stop() is done, the dump must work from this thread and still count the thread, whose
    // handle stays until fini().
    task.release.set_value();
    while (stopped.wait_for(0ms) != std::future_status::ready) EXPECT_EQ(Threads(pool), 1);
    EXPECT_EQ(handled, finish ? 3 : 0);
  }
}

TEST_F(Pools, InterruptLongWorkWhenTheyStop) {
  iosm pool(0);
  Start(pool);
  std::promise<void> started;
  pool.get_io_service()->post([&] {
    started.set_value();
    // Never ends by itself: the sleep is the interruption point through which stop() gets the
    // thread back.
    for (;;) boost::this_thread::sleep_for(boost::chrono::milliseconds(10));
  });
  started.get_future().wait();
  pool.stop(1);
  EXPECT_EQ(pool.state(), Module::STOPPED);
}

TEST_F(Pools, MayGoBeforeTheirThreads) {
  // 0 doesn't wait at all. 5 is WAIT with WAIT_A_SECOND, which gives up on the blocked thread
  // after a second.
  const struct {
    int flags;
    std::chrono::milliseconds atLeast;
  } cases[] = {{0, 0ms}, {5, 1000ms}};
  for (const auto& [flags, atLeast] : cases) {
    auto pool = std::make_unique<iosm>(0);
    Start(*pool);
    Task task(*pool);
    const auto start = std::chrono::steady_clock::now();
    pool->stop(flags);
    EXPECT_GE(std::chrono::steady_clock::now() - start, atLeast);
    // The pool is destroyed while its thread is inside the handler; the thread's own reference
    // keeps the loop alive until the task is released.
    pool.reset();
    task.release.set_value();
  }
}
