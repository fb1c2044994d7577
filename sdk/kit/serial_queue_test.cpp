/*
 * Checks the order in which queues and the main thread run their tasks, and what is waited for at
 * the end. The test itself runs on the main thread, so tasks posted there run only while
 * qWaitFor() handles events.
 */
#include "sdk/kit/serial_queue.h"

#include <gmock/gmock.h>

#include <QElapsedTimer>
#include <QTest>
#include <QThread>

#include <atomic>
#include <future>
#include <numeric>
#include <thread>

TEST(SerialQueue, RunsItsTasksInOrderAndToTheEnd) {
  std::vector<int> expected(1000);
  std::iota(expected.begin(), expected.end(), 0);
  std::vector<int> seen;
  std::atomic<bool> done = false;
  {
    kit::SerialQueue queue;
    // seen needs no lock: the queue runs one task at a time, and sync() returns only after its own
    // task.
    for (const int i : expected) queue.async([&seen, i] { seen.push_back(i); });
    queue.sync([&] { EXPECT_EQ(seen, expected); });
    // The pause keeps the last task waiting while the queue object goes away; it must run all the
    // same.
    queue.async([&] { QThread::msleep(20); });
    queue.async([&] { done = true; });
  }
  EXPECT_TRUE(QTest::qWaitFor([&] { return done.load(); }));
}

TEST(SerialQueue, LetsItsTasksWaitForTheMainThread) {
  QThread* const main = QThread::currentThread();
  std::atomic<int> result = 0;
  kit::SerialQueue queue;
  queue.async([&] {
    int value = 1;
    // The inner call is already on the main thread and must run at once, or that thread would wait
    // for itself. 1 + 1 gives the 2 expected below.
    kit::syncOnMain(
        [&] { kit::syncOnMain([&] { value += QThread::currentThread() == main ? 1 : 0; }); });
    result = value;
  });
  EXPECT_TRUE(QTest::qWaitFor([&] { return result == 2; }));
}

TEST(SerialQueue, IsFinishedAtTheEndUnlessItsTasksMayWaitForTheNetwork) {
  std::promise<void> answer;
  std::atomic<bool> isWritten = false;
  kit::SerialQueue network(kit::SerialQueue::AtEnd::kLeave);
  kit::SerialQueue disk;
  // This task blocks until the end of the test, so finishTasks() would use up its 10 seconds if it
  // waited for this queue. The future is shared because std::function needs a task that can be
  // copied.
  network.async([hasCome = answer.get_future().share()] { hasCome.wait(); });
  disk.async([&] {
    QThread::msleep(20);
    isWritten = true;
  });
  QElapsedTimer span;
  span.start();
  kit::finishTasks();
  EXPECT_TRUE(isWritten);
  EXPECT_FALSE(span.hasExpired(9'000)) << "it has run out of patience";
  answer.set_value();
}

TEST(PostToMain, RunsTasksLaterAndInTheOrderGivenFromAnyThread) {
  std::vector<int> seen;
  const auto post = [&](int number) {
    kit::postToMain([&seen, number] { seen.push_back(number); });
  };
  // Joining each thread before the next post fixes the order. Tasks from other threads and from
  // this one are announced in different ways, yet each event runs the oldest task: the event for 2
  // may come first and then runs 1.
  std::thread(post, 1).join();
  post(2);
  std::thread(post, 3).join();
  EXPECT_TRUE(seen.empty());
  ASSERT_TRUE(QTest::qWaitFor([&] { return seen.size() == 3; }));
  EXPECT_EQ(seen, (std::vector{1, 2, 3}));
}
