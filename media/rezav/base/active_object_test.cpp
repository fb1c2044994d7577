/*
 * Drives an active object from outside through a Worker that turns commands into calls of the
 * protected state functions and returns their results as replies. Since SendCmd blocks until the
 * reply, the tests can check states step by step without locks. The later tests delete or end the
 * worker at awkward moments: while it runs, before it has started, after its stop command and
 * while its deleter is being ended.
 */
#include "media/rezav/base/active_object.h"

#include <gtest/gtest.h>

#include <thread>

using namespace std::chrono_literals;

namespace {
enum { CMD_HOLD = 900, CMD_GO_ON, CMD_FLUSH_PENDING, CMD_GET_STATE, CMD_GET_CHANGES, CMD_BLOCK };

class Worker : public CActiveObject {
 public:
  static Owned<Worker> Create() { return CreateObject<Worker>(); }

  Worker() : CActiveObject("Worker") {}

  void OnRun() override {
    // The sender may go on before mState is set, but its next command is fetched only in the loop
    // below, so CMD_GET_STATE sees STATE_RUNNING.
    Reply(ME_OK);
    mState = STATE_RUNNING;
    for (SCmd cmd; mbRun;) {
      GetCmd(cmd);
      ProcessCmd(cmd);
    }
  }

  int32_t ProcessCmd(SCmd& cmd) override {
    const int32_t result = Perform(cmd);
    AckCmd(cmd, result);
    return result;
  }

  std::atomic<bool> blocked{false};
  std::atomic<int32_t> signal{-1};

 private:
  int32_t OnSignal(int32_t value) override { return signal = value; }
  // A value of its own shows that ForceExit hands on the result of the override and not that of
  // the base class.
  int32_t ForceStop() override { return 77; }

  int32_t Perform(SCmd& cmd) {
    int32_t flag = 0;
    cmd.param.findInt32("flag", &flag);
    switch (cmd.code) {
      case CMD_HOLD:
        return SetPending(static_cast<PendingFlag>(flag));
      case CMD_GO_ON:
        return ClearPending(static_cast<PendingFlag>(flag));
      case CMD_FLUSH_PENDING:
        return ClearAllPending();
      case CMD_PENDING_CHANGED:
        // A plain int is enough, as the worker's thread alone touches it; the tests read it by
        // CMD_GET_CHANGES.
        return ++mChanges;
      case CMD_GET_CHANGES:
        return mChanges;
      case CMD_GET_STATE:
        return mState;
      case CMD_BLOCK:
        blocked = true;
        // Waits with the sender of CMD_BLOCK still unanswered, the situation that ForceExit has to
        // resolve.
        GetCmd(cmd);
        return ME_OK;
      case CMD_STOP_RUN:
        mbRun = false;
        return ME_OK;
      default:
        return CActiveObject::ProcessCmd(cmd);
    }
  }

  int32_t mChanges = 0;
};

SCmd WithFlag(int32_t code, PendingFlag flag) {
  SCmd cmd(code);
  cmd.param.setInt32("flag", static_cast<int32_t>(flag));
  return cmd;
}
}  // namespace

// The order of the rows matters. Before CMD_RUN and after CMD_STOP_RUN the idle handler answers
// CMD_GET_STATE with ME_OK; in between Perform answers it with the state.
TEST(ActiveObject, ServesCommandsBetweenRunAndStop) {
  const auto worker = Worker::Create();
  EXPECT_EQ(Query<IActiveObject>(worker.get()), worker.get());
  const struct {
    int32_t code, reply;
  } cases[] = {
      {CMD_GET_STATE, ME_OK},  // nobody at work yet
      {CMD_STOP_RUN, ME_OK},     {CMD_RUN, ME_OK},      {CMD_GET_STATE, STATE_RUNNING},
      {12345, ME_NOT_SUPPORTED}, {CMD_STOP_RUN, ME_OK}, {CMD_GET_STATE, ME_OK},
  };
  for (const auto& [code, reply] : cases) EXPECT_EQ(worker->SendCmd(SCmd(code)), reply) << code;
}

// The flags add up row by row. The second flush removes EOS but not WAITOUT or PAUSE, so the
// worker stays pending until both are cleared one at a time.
TEST(ActiveObject, GoesOnWhenNothingIsPending) {
  const auto worker = Worker::Create();
  worker->SendCmd(SCmd(CMD_RUN));
  const struct {
    SCmd cmd;
    int32_t reply, state;
  } cases[] = {
      {SCmd(CMD_FLUSH_PENDING), ME_OK, STATE_RUNNING},
      {WithFlag(CMD_HOLD, ETYPE_PENDING_WAITOUT), ME_OK, STATE_PENDING},
      {WithFlag(CMD_HOLD, ETYPE_PENDING_WAITOUT), ME_PENDING, STATE_PENDING},
      {WithFlag(CMD_HOLD, ETYPE_PENDING_PAUSE), ME_OK, STATE_PENDING},
      {WithFlag(CMD_HOLD, ETYPE_PENDING_EOS), ME_OK, STATE_PENDING},
      {SCmd(CMD_FLUSH_PENDING), ME_OK, STATE_PENDING},
      {WithFlag(CMD_GO_ON, ETYPE_PENDING_WAITOUT), ME_PENDING, STATE_PENDING},
      {WithFlag(CMD_GO_ON, ETYPE_PENDING_PAUSE), ME_OK, STATE_RUNNING},
  };
  for (const auto& [cmd, reply, state] : cases) {
    EXPECT_EQ(worker->SendCmd(cmd), reply) << cmd.code;
    EXPECT_EQ(worker->SendCmd(SCmd(CMD_GET_STATE)), state) << cmd.code;
  }
  // One change each for EOS, WAITOUT and PAUSE; the first flush found nothing pending and posted
  // none. Each change is posted before its command is answered, so it is in the queue ahead of
  // this question.
  EXPECT_EQ(worker->SendCmd(SCmd(CMD_GET_CHANGES)), 3);
}

TEST(ActiveObject, ForceExitFreesWhoeverWaits) {
  const auto worker = Worker::Create();
  worker->SendCmd(SCmd(CMD_RUN));
  // Declared after the worker, so it is joined before the worker goes.
  std::jthread sender([&] { EXPECT_EQ(worker->SendCmd(SCmd(CMD_BLOCK)), ME_NOT_NOW); });
  while (!worker->blocked) std::this_thread::yield();
  EXPECT_EQ(worker->ForceExit(1), ME_OK);
  EXPECT_FALSE(worker->IsForceStopped());
  EXPECT_EQ(worker->ForceExit(0), 77);
  EXPECT_EQ(worker->signal, 0);
  EXPECT_EQ(worker->SendCmd(SCmd(CMD_RUN)), ME_NOT_NOW);
}

// The first worker has answered CMD_RUN, so mbRun is set and Terminate signals it. The posted ones
// are deleted with the command still queued, just begun or running; the repeats give each order a
// chance. An unchanged thread count shows that their threads ended.
TEST(ActiveObject, MayBeDeletedWhileItRunsOrIsAboutTo) {
  const int32_t before = CThread::GetThreadCount();
  Worker::Create()->SendCmd(SCmd(CMD_RUN));
  for (int i = 0; i < 100; ++i) Worker::Create()->PostCmd(SCmd(CMD_RUN));
  EXPECT_EQ(CThread::GetThreadCount(), before);
}

// The stop command clears mbRun while OnRun still has work to do. Terminate must then send
// CMD_TERMINATE and wait for OnRun to return, not signal the thread.
TEST(ActiveObject, FinishesItsStoppedRunLoopBeforeItGoes) {
  struct Finisher : Worker {
    explicit Finisher(bool& flag) : finished(flag) {}
    void OnRun() override {
      Worker::OnRun();
      std::this_thread::sleep_for(10ms);
      CThread::SafePoint();
      finished = true;
    }
    bool& finished;
  };
  bool finished = false;
  auto worker = CreateObject<Finisher>(finished);
  worker->SendCmd(SCmd(CMD_RUN));
  worker->SendCmd(SCmd(CMD_STOP_RUN));
  worker.reset();
  EXPECT_TRUE(finished);
}

// Busy never finishes its command by itself, so the deleting thread hangs in Terminate. Signalling
// that thread fires its stop callback, which passes the signal on to the worker and frees both.
TEST(ActiveObject, EndsWithTheThreadThatDeletesIt) {
  struct Busy : Worker {
    void OnIdleCmd(SCmd&) override {
      while (!CThread::IsEnding()) std::this_thread::yield();
    }
  };
  auto worker = CreateObject<Busy>();
  worker->PostCmd(SCmd(CMD_BLOCK));
  const auto thread = CThread::Create("deletes", [&] { worker.reset(); });
  thread->SendSignal(0, nullptr);
}
