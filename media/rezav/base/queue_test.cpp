/*
 * Exercises CQueue on one thread and across several. The tests cover the turns that a main queue
 * gives itself and its sub-queues, the pairing of a send with its reply, and the release of
 * waiting threads by Close, Enable and deletion. Reader stands in for a consumer that answers each
 * message. Threads borrow the queues by reference, so the order of declarations matters: a queue
 * comes before whatever uses it, and is destroyed after it.
 */
#include "media/rezav/base/queue.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>

#include "tests/support/waiting_thread.h"

using namespace std::chrono_literals;

namespace {
// Answers every number with ten times as much until it is told to stop.
class Reader {
 public:
  // The thread keeps only a reference, so the queue has to be declared before its Reader and
  // outlive it.
  explicit Reader(CQueue<int>& queue)
      : mThread(CThread::Create("reader", [&queue] {
          for (int item = 0;;) {
            queue.GetMsg(item);
            queue.Reply(item * 10);
          }
        })) {}
  // The loop has no exit of its own, so the signal has to go out before mThread is destroyed,
  // which happens after this body.
  ~Reader() { mThread->SendSignal(0, nullptr); }

 private:
  std::unique_ptr<CThread> mThread;
};
}  // namespace

TEST(Queue, OwnItemsFirstThenSubQueuesInTurn) {
  const auto queue = CQueue<std::string>::Create(nullptr, nullptr, "main");
  const std::unique_ptr<CQueue<int>> subs[] = {CQueue<int>::Create(queue.get(), nullptr, "a"),
                                               CQueue<int>::Create(queue.get(), nullptr, "b"),
                                               CQueue<int>::Create(queue.get(), nullptr, "c")};
  std::string item;
  SDataQueueReport report;
  EXPECT_EQ(queue->PeekDataMsg(&item, report), QUEUE_NONE);
  // One item in each is enough for all the turns below: a wait only reports which sub-queue has
  // data, and nothing here takes the item out.
  for (const auto& sub : subs) sub->PutData(1);

  const auto expectTurns = [&](std::initializer_list<int> turns) {
    for (const int turn : turns) {
      EXPECT_EQ(queue->WaitDataMsgCircularly(item, report), QUEUE_DATA);
      EXPECT_EQ(report.As<int>(), subs[turn].get());
    }
  };
  expectTurns({0, 1, 2, 0});
  // The sub-queues still hold data, yet the main queue's own message has to come first.
  queue->PostMsg("own");
  EXPECT_EQ(queue->WaitDataMsgCircularly(item, report), QUEUE_MSG);
  EXPECT_EQ(item, "own");

  subs[1]->Detach();
  // The last sub-queue served was 0, and without 1 the turns start at 0 again. Once 1 is back, 2
  // follows that last 0, and 1 has its old place between 0 and 2.
  expectTurns({0, 2, 0});
  subs[1]->Attach();
  expectTurns({2, 0, 1, 2});

  EXPECT_EQ(queue->WaitDataMsg(item, report), QUEUE_DATA);
  EXPECT_EQ(report.As<int>(), subs[0].get());
  // The report names a queue of int, so asking for one of another type gives null.
  EXPECT_EQ(report.As<std::string>(), nullptr);
  EXPECT_TRUE(queue->WaitDataMsgWithSpecifiedQueue(item, *subs[2]));
}

TEST(Queue, MovesToAMainQueueWithoutSubQueues) {
  const auto first = CQueue<int>::Create(nullptr, nullptr, "first");
  const auto second = CQueue<int>::Create(nullptr, nullptr, "second");
  const auto a = CQueue<int>::Create(first.get(), nullptr, "a");
  const auto b = CQueue<int>::Create(first.get(), nullptr, "b");
  a->Detach();
  EXPECT_EQ(a->Attach(second.get()), ME_OK);
  b->Detach();
  // By now `a` is attached to `second`, so `b` is refused. Its item is the probe: if `b` had been
  // attached after all, the peek at `second` would report data instead of QUEUE_NONE.
  EXPECT_EQ(b->Attach(second.get()), ME_FAILED);
  b->PutData(1);
  int item = 0;
  SDataQueueReport report;
  EXPECT_EQ(second->PeekDataMsg(&item, report), QUEUE_NONE);
}

TEST(Queue, LateReplyGoesToNobody) {
  const auto queue = CQueue<int>::Create(nullptr, nullptr, "queue");
  // Nobody reads yet, so the send gives up, but its message stays and the GetMsg below takes it.
  EXPECT_EQ(queue->SendMsgRelative(1, 1ms), ME_TIMEOUT);
  int item = 0;
  queue->GetMsg(item);
  std::jthread sender([&] { EXPECT_EQ(queue->SendMsg(2), 20); });
  while (queue->GetDataCnt() == 0) std::this_thread::yield();
  // This answers message 1, whose sender has gone, while the sender of 2 is already waiting. The
  // 10 must not reach that one: it expects 20, which only the Reader started afterwards gives.
  queue->Reply(10);
  const Reader reader(*queue);
  // The reader would be destroyed before the sender, so without this join it could stop while the
  // sender still waits for its answer.
  sender.join();
}

TEST(Queue, NextSendReplacesOneThatTimedOutUnread) {
  const auto queue = CQueue<int>::Create(nullptr, nullptr, "queue");
  queue->SendMsgRelative(1, 1ms);
  queue->PostMsg(2);
  queue->SendMsgRelative(3, 1ms);
  int item = 0;
  // The 3 takes the place of the unread 1 and comes ahead of the posted 2. After these two the
  // queue is empty, so the 1 is never seen.
  for (const int expected : {3, 2}) {
    EXPECT_TRUE(queue->PeekMsg());
    queue->GetMsg(item);
    EXPECT_EQ(item, expected);
  }
  EXPECT_EQ(queue->WaitMsgRelative(item, 1ms), ME_TIMEOUT);
}

TEST(Queue, EachSenderGetsItsOwnReply) {
  const auto queue = CQueue<int>::Create(nullptr, nullptr, "queue");
  const Reader reader(*queue);
  // Declared after the reader, so that the senders are joined while it still answers. Sender 2,
  // for example, sends 200 to 299 and expects 2000 to 2990.
  std::vector<std::jthread> senders;
  for (int sender = 0; sender < 4; ++sender) {
    senders.emplace_back([&queue, sender] {
      CMutex mutex;
      for (int i = sender * 100; i < sender * 100 + 100; ++i) {
        // SendMsg comes back with the lock released, so each round needs a new one.
        std::unique_lock lock(mutex);
        EXPECT_EQ(queue->SendMsg(i, lock), i * 10);
        EXPECT_FALSE(lock.owns_lock());
      }
    });
  }
}

TEST(Queue, CloseReleasesSendersAndEnableReaders) {
  const auto queue = CQueue<int>::Create(nullptr, nullptr, "queue");
  std::jthread sender([&] { EXPECT_EQ(queue->SendMsg(1), ME_NOT_NOW); });
  while (queue->GetDataCnt() == 0) std::this_thread::yield();
  queue->Close(ME_NOT_NOW);
  // Close gives its code to the sender that already waits and also to one that comes later.
  EXPECT_EQ(queue->SendMsg(2), ME_NOT_NOW);

  int item = 0;
  // Closing leaves a message to be read. The next reader finds none, and has to get false whether
  // it waits already or arrives after Enable(false).
  EXPECT_TRUE(queue->GetMsgEx(item));
  std::jthread reader([&] { EXPECT_FALSE(queue->GetMsgEx(item)); });
  queue->Enable(false);
}

TEST(Queue, DeletionReleasesWhoeverWaits) {
  auto unwritten = CQueue<int>::Create(nullptr, nullptr, "unwritten");
  int item = 0;
  // The lambda goes through the unique_ptr, which reset() sets to null before it deletes the
  // queue. The call must therefore have begun by then.
  const WaitingThread reader([&] { EXPECT_EQ(unwritten->GetMsg(item), ME_NOT_NOW); });
  unwritten.reset();

  auto unread = CQueue<int>::Create(nullptr, nullptr, "unread");
  const auto send = [&] { EXPECT_EQ(unread->SendMsg(1), ME_NOT_NOW); };
  // Two senders, so that one deletion has to release more than a single waiter.
  const WaitingThread first(send), second(send);
  unread.reset();
}

TEST(Queue, NothingIsLostWhenASubQueueMoves) {
  constexpr int kItems = 5000;
  const std::unique_ptr<CQueue<int>> homes[] = {CQueue<int>::Create(nullptr, nullptr, "0"),
                                                CQueue<int>::Create(nullptr, nullptr, "1")};
  const auto sub = CQueue<int>::Create(homes[0].get(), nullptr, "sub");
  std::atomic<int> taken{0};
  std::vector<std::unique_ptr<CThread>> readers;
  for (const auto& home : homes) {
    readers.push_back(CThread::Create("reader", [&] {
      int item = 0;
      // Between the report and the read, the sub-queue may move and the other reader may take the
      // item. Only a successful PeekData therefore counts.
      for (SDataQueueReport report;;)
        if (home->WaitDataMsgCircularly(item, report) == QUEUE_DATA && sub->PeekData(item)) ++taken;
    }));
  }
  std::jthread producer([&] {
    for (int i = 0; i < kItems; ++i) sub->PutData(i);
  });
  // The producer goes on while the sub-queue is between homes, so items may arrive when no main
  // queue is attached. An item that no reader got would keep `taken` below kItems, and the loop
  // would not end.
  for (int i = 0; taken < kItems; ++i) {
    sub->Detach();
    EXPECT_EQ(sub->Attach(homes[i % 2].get()), ME_OK);
  }
  for (const auto& reader : readers) reader->SendSignal(0, nullptr);
}
