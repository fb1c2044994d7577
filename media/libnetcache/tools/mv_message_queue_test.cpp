#include "media/libnetcache/tools/mv_message_queue.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>
#include <vector>

#include "media/libnetcache/tools/mv_thread.h"

namespace {
using namespace std::chrono_literals;

std::future<int32_t> SendAside(MVMessageQueue& queue, int32_t code) {
  return std::async(std::launch::async,
                    [&queue, code] { return queue.sendMsg(MVMessage::create(code)); });
}

TEST(MessageQueue, ASentMessageOvertakesPostedOnesWhichKeepTheirOrder) {
  MVMessageQueue queue;
  int32_t posted = 0;
  int32_t received = 0;
  queue.postMsg(MVMessage::create(posted++));
  auto reply = SendAside(queue, -5);
  // There is always a posted message waiting, so the sent one only comes by overtaking.
  for (;;) {
    queue.postMsg(MVMessage::create(posted++));
    const MVMessageRef message = queue.getMessage();
    if (message->replyExpected) break;
    ASSERT_EQ(message->msgCode, received++);
    std::this_thread::yield();
  }
  queue.replyMsg(42);
  EXPECT_EQ(reply.get(), 42);
  EXPECT_EQ(queue.peekMessage()->msgCode, received);
}

TEST(MessageQueue, EachOfManySendersGetsItsOwnReply) {
  MVMessageQueue queue;
  MVThread receiver("a name of more than fifteen characters");
  ASSERT_EQ(receiver.start([&queue] {
    while (const MVMessageRef message = queue.getMessage()) queue.replyMsg(message->msgCode * 2);
  }),
            0);
  EXPECT_EQ(receiver.start([] {}), -1);

  std::vector<std::jthread> senders;
  for (int32_t first = 0; first < 400; first += 100) {
    senders.emplace_back([&queue, first] {
      for (int32_t code = first; code < first + 100; ++code) {
        queue.postMsg(MVMessage::create(-1));  // its needless reply must reach no sender
        EXPECT_EQ(queue.sendMsg(MVMessage::create(code)), code * 2);
      }
    });
  }
  senders.clear();
  queue.quit();
}

TEST(MessageQueue, AfterQuitNothingGoesInOrComesOut) {
  MVMessageQueue queue;
  EXPECT_EQ(queue.sendMsg(nullptr), -1);
  EXPECT_EQ(queue.getMessage(1ms), nullptr);
  auto blocked = std::async(std::launch::async, [&queue] { return queue.getMessage(); });
  queue.quit();
  EXPECT_EQ(blocked.get(), nullptr);

  const MVMessageRef message = MVMessage::create(1);
  queue.postMsg(message);
  EXPECT_EQ(queue.sendMsg(message), 0);
  EXPECT_EQ(message.use_count(), 1);
  EXPECT_EQ(queue.peekMessage(), nullptr);
}

TEST(MessageQueue, MayBeDestroyedUnderABlockedSender) {
  auto queue = std::make_unique<MVMessageQueue>();
  auto reply = SendAside(*queue, 1);
  ASSERT_NE(queue->getMessage(), nullptr);
  queue.reset();
  EXPECT_EQ(reply.get(), 0);
}
}  // namespace
