/*
 * Runs a module pipe with two places between a writer and a reader endpoint. Buffers carry a
 * number, so the tests can follow each one from the post or send to the reader, and from its
 * release back to the writer's list. Covered are the capacity, the order of commands and records,
 * the answers to waiting senders, the interceptors, and how endpoints look up their pipes.
 */
#include "media/rezav/pipe/pipe.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "tests/support/wait_until.h"

using support::waitUntil;
using testing::ElementsAre;

namespace {
class Endpoint : public virtual CObject, public CPipeAble {
 public:
  Endpoint() : CPipeAble(nullptr) {}
  int32_t OnReleaseFromPipe(PipeRecord& record) override {
    released.push_back(std::get<CGBuffer>(record).count);
    return ME_OK;
  }
  CQueue<SCmd>* GetMainQueue() override { return queue.get(); }

  std::vector<int32_t> released;
  const std::unique_ptr<CQueue<SCmd>> queue = CQueue<SCmd>::Create(nullptr, this, "endpoint");
};

struct TakesOdd : IPipeHook {
  int32_t Intercept(PipeRecord& record) override {
    return std::get<CGBuffer>(record).count % 2 != 0 ? kPipeIntercepted : ME_OK;
  }
};

CGBuffer Numbered(int32_t number) {
  CGBuffer buffer;
  buffer.count = number;
  return buffer;
}

class Pipe : public testing::Test {
 protected:
  static sp<CPipe> Make(MediaType type) {
    const sp<CPipe> made = CPipe::CreateModulePipe(nullptr, "test", 2);
    // Has to come before any connecting, which passes the type on to the endpoint.
    made->SetMediaType(type);
    return made;
  }
  Pipe() {
    pipe->ConnectUpstream(&writer);
    pipe->ConnectDownstream(&reader);
    pipe->SetListenerMainQ(reader.GetMainQueue());
  }
  ~Pipe() override {
    // Empties the pipe, which must hold nothing when it is deleted, and then takes its pool off
    // the reader's queue while that queue still exists.
    pipe->ClearPipe();
    pipe->DisconnectDownstream();
  }
  // Leaves the release to the caller, so a sender of this record keeps waiting until then.
  int32_t Read() {
    EXPECT_EQ(reader.WaitInput(cmd, input), QUEUE_DATA);
    return std::get<CGBuffer>(input.record).count;
  }

  Endpoint writer;
  Endpoint reader;
  const sp<CPipe> pipe = Make(MEDIA_AUDIO);
  SCmd cmd;
  PipeInput input;
};

TEST_F(Pipe, WhenFullItTakesOnlyForcedRecords) {
  // A module pipe carries only CGBuffer, so a filter command is refused before the room is even
  // checked.
  EXPECT_EQ(pipe->PostToPipe(SFilterCmd()), ME_FAILED);
  EXPECT_EQ(pipe->PostToPipe(Numbered(1)), ME_OK);
  EXPECT_EQ(pipe->PostToPipe(Numbered(2)), ME_OK);
  EXPECT_EQ(pipe->PostToPipe(Numbered(3)), ME_NOT_NOW);
  // A full pipe turns a sender away at once; if it waited, this single thread would hang here.
  EXPECT_EQ(pipe->SendToPipe(Numbered(4)), ME_NOT_NOW);
  EXPECT_EQ(pipe->PostToPipe(Numbered(5), true), ME_OK);
  pipe->ClearPipe();
  // The refused 3 and 4 never entered the pool and so do not come back to the writer.
  EXPECT_THAT(writer.released, ElementsAre(1, 2, 5));
  EXPECT_EQ(pipe->GetPipeFreeCount(), 2);
}

TEST_F(Pipe, TheReaderGetsCommandsBeforeRecords) {
  pipe->PostToPipe(Numbered(7));
  reader.queue->PostMsg(SCmd(CMD_FLUSH));
  EXPECT_EQ(reader.WaitInput(cmd, input), QUEUE_MSG);
  EXPECT_EQ(Read(), 7);
  EXPECT_EQ(input.pipe, pipe);
  EXPECT_EQ(input.mediaType, MEDIA_AUDIO);
  EXPECT_EQ(reader.PeekInput(cmd, input), QUEUE_NONE);
}

TEST_F(Pipe, SendersAtOnceEachGetTheAnswerToTheirOwnRecord) {
  constexpr int32_t kEach = 200;
  const auto send = [this](int32_t first) {
    for (int32_t number = first; number < first + kEach; ++number)
      EXPECT_EQ(pipe->SendToPipe(Numbered(number)), number);
  };
  const std::jthread one(send, 1000);
  const std::jthread other(send, 2000);
  // This thread is the reader. It has to answer all 400 records before the threads are joined at
  // the end of the scope, or the join would not return.
  for (int32_t left = 2 * kEach; left > 0; --left) {
    const int32_t number = Read();
    pipe->ReleaseBuffer(input.record, number);
  }
}

TEST_F(Pipe, WithoutItsWriterItDropsRecordsAndStillAnswers) {
  CGBuffer buffer;
  auto content = std::make_shared<MemoryBlock>(nullptr, 0);
  const std::weak_ptr<MemoryBlock> watched = content;
  buffer.SetContent(std::move(content));
  auto answer = std::async(std::launch::async, [&] { return pipe->SendToPipe(std::move(buffer)); });
  // The record can be counted before its token is queued. DisconnectUpstream then needs the lock
  // that the sender holds until it waits, so the release in ClearPipe does find the token.
  ASSERT_TRUE(waitUntil([&] { return pipe->GetPipeDataCount() == 1; }));
  pipe->DisconnectUpstream();
  pipe->ClearPipe();
  EXPECT_EQ(answer.get(), ME_OK);
  EXPECT_TRUE(writer.released.empty());
  // The pipe was the last holder of the content, so without a writer the release has to free it.
  EXPECT_TRUE(watched.expired());
}

TEST_F(Pipe, InterceptorsTakeRecordsOnTheWayInAndOut) {
  TakesOdd hook;
  // Puts the pool back on the pipe's own queue, where WaitBuffer waits when there is no listener.
  pipe->DisconnectDownstream();
  pipe->PostToPipe(Numbered(1));
  Query<IPipeHooks>(pipe.get())->AddInterceptor(&hook);
  EXPECT_EQ(pipe->PostToPipe(Numbered(3)), kPipeIntercepted);
  pipe->PostToPipe(Numbered(4));
  SDataQueueReport source;
  EXPECT_EQ(pipe->WaitBuffer(cmd, input.record, source), QUEUE_DATA);
  EXPECT_EQ(std::get<CGBuffer>(input.record).count, 4);
  // 3 was taken while it was being posted; 1, queued before the hook was added, only when the
  // reader came to it. The even 4 passes both times.
  EXPECT_THAT(writer.released, ElementsAre(3, 1));
  pipe->RemoveInterceptor(&hook);
  EXPECT_EQ(pipe->PostToPipe(Numbered(5)), ME_OK);
}

TEST_F(Pipe, EndpointsKnowTheirPipesByType) {
  const sp<CPipe> second = Make(MEDIA_AUDIO);
  const sp<CPipe> video = Make(MEDIA_VIDEO);
  video->ConnectUpstream(&writer);
  second->ConnectUpstream(&writer);
  // The reader already has an audio input and refuses another, so the first pipe stays in place.
  EXPECT_EQ(second->ConnectDownstream(&reader), ME_NO_MODULE);
  EXPECT_EQ(second->SetListenerMainQ(nullptr), ME_FAILED);
  EXPECT_EQ(reader.GetInputPipe(MEDIA_AUDIO), pipe);
  // Not the order of connecting, which was pipe, video, second: the video pipe comes first, and
  // the two audio pipes keep their order.
  EXPECT_THAT(writer.GetOutputPipes(MEDIA_ANY), ElementsAre(video, pipe, second));
  EXPECT_EQ(writer.GetActiveOutputPipe(MEDIA_AUDIO), second);

  second->DisconnectUpstream();
  video->DisconnectUpstream();
  // The first audio pipe is still connected, but it does not become the active one when the second
  // leaves.
  EXPECT_EQ(writer.GetActiveOutputPipe(MEDIA_AUDIO), nullptr);
  EXPECT_EQ(writer.GetOutputPipe(MEDIA_VIDEO), nullptr);
  EXPECT_EQ(writer.RemoveOutputPipe(second), ME_NOT_EXIST);
}
}  // namespace
