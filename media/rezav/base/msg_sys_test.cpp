/*
 * Runs a message system against an engine that has only a clock, and checks whether, when and in
 * what order messages arrive. A test posts or sends through a port, the message thread calls the
 * receiver's MsgProc, and the test reads the recorded codes under the same lock. A returned
 * SendMsg also shows that earlier undelayed posts to that port were handled. Elsewhere the tests
 * spin until enough codes are there, so a lost message shows as a hang.
 */
#include "media/rezav/base/msg_sys.h"

#include <gtest/gtest.h>

#include <mutex>
#include <thread>

#include "tests/support/waiting_thread.h"

using namespace std::chrono_literals;

namespace {
using Codes = std::vector<int32_t>;

class Receiver : public virtual CObject, public IMsgSink {
 public:
  int32_t PostMsg(SMsg, int64_t) override { return ME_NOT_SUPPORTED; }
  int32_t SendMsg(SMsg) override { return ME_NOT_SUPPORTED; }
  int32_t MsgProc(SMsg& msg) override {
    const std::scoped_lock lock(mLock);
    mCodes.push_back(msg.code);
    return ME_OK;
  }
  Codes Received() {
    const std::scoped_lock lock(mLock);
    return mCodes;
  }

 private:
  std::mutex mLock;
  Codes mCodes;
};

// An engine with nothing but a clock.
class Managers : public virtual CObject, public IConfigManager {
 public:
  void* QueryInterface(const InterfaceId& id) override { return Answer<IConfigManager>(this, id); }
  int32_t SetupContext(const sp<AMessage>&) override { return ME_OK; }
  IObject* GetManager(int32_t kind) override {
    return kind == MANAGER_CLOCK ? clock.get() : nullptr;
  }
  void DumpAllManagers() override {}
  int32_t SetSubtitleManager(IObject*) override { return ME_OK; }
  int32_t SetComponentManager(IObject*) override { return ME_OK; }
  int32_t SetQualityMonitor(IObject*) override { return ME_OK; }

  Owned<CManagerClock> clock = CManagerClock::Create();
};

class MsgSys : public testing::Test {
 protected:
  void StartClock() {
    managers.clock->SetClockSource(CClockSourceSystem::Create());
    managers.clock->Start();
  }

  // Members are destroyed in reverse order, which the message system relies on: the port goes
  // first, then its receiver, the message system, and last the owner with the clock.
  Managers managers;
  Owned<CMsgSys> msgSys = CMsgSys::Create(&managers);
  Receiver receiver;
  Owned<CMsgPort> port = CMsgPort::Create(&receiver, msgSys.get());
};
}  // namespace

TEST_F(MsgSys, DeliversInOrderAndAnswersTheSender) {
  EXPECT_EQ(Query<CMsgPort>(port.get()), port.get());
  port->PostMsg(SMsg(1));
  port->PostMsg(SMsg(2));
  EXPECT_EQ(port->SendMsg(SMsg(3)), ME_OK);
  EXPECT_EQ(receiver.Received(), (Codes{1, 2, 3}));
}

TEST_F(MsgSys, DelayRunsWithTheClock) {
  port->PostMsg(SMsg(1), 1);
  port->PostMsg(SMsg(2), 1);
  port->SendMsg(SMsg(3));
  StartClock();
  std::this_thread::sleep_for(120ms);
  // Messages 1 and 2 were queued before 3 was answered, yet a running clock alone is not expected
  // to release them. They follow message 4, and 2 comes before 1.
  EXPECT_EQ(receiver.Received(), Codes{3});
  port->PostMsg(SMsg(4));
  while (receiver.Received().size() < 4) std::this_thread::yield();
  EXPECT_EQ(receiver.Received(), (Codes{3, 4, 2, 1}));

  const auto posted = std::chrono::steady_clock::now();
  port->PostMsg(SMsg(5), 150);
  while (receiver.Received().size() < 5) std::this_thread::yield();
  EXPECT_GE(std::chrono::steady_clock::now() - posted, 149ms);
}

TEST_F(MsgSys, HandlerMayWaitForTheClockWhileAMessageFallsDue) {
  struct Pauser : Receiver {
    int32_t MsgProc(SMsg& msg) override {
      // Message 1 falls due while this handler holds the message thread. If the clock's tick
      // waited for that thread while Pause waited for the tick, the SendMsg below would never
      // return.
      if (msg.code == 2) {
        std::this_thread::sleep_for(250ms);  // two ticks
        clock->Pause();
        clock->Resume();
      }
      return Receiver::MsgProc(msg);
    }
    CManagerClock* clock = nullptr;
  } pauser;
  pauser.clock = managers.clock.get();
  const auto own = CMsgPort::Create(&pauser, msgSys.get());
  StartClock();
  own->PostMsg(SMsg(1), 1);
  EXPECT_EQ(own->SendMsg(SMsg(2)), ME_OK);
  while (pauser.Received().size() < 2) std::this_thread::yield();
}

TEST_F(MsgSys, PortTakesItsMessagesWithIt) {
  StartClock();
  for (int round = 0; round < 20; ++round) {
    Receiver gone;
    const auto shortLived = CMsgPort::Create(&gone, msgSys.get());
    // Even numbers go at once and odd ones after 1 ms, so the port is deleted with both kinds
    // possibly waiting. A late delivery would reach a receiver that has left the stack.
    for (int i = 0; i < 20; ++i) shortLived->PostMsg(SMsg(i), i % 2);
  }
  EXPECT_EQ(port->SendMsg(SMsg(1)), ME_OK);
  EXPECT_EQ(receiver.Received(), Codes{1});
}

TEST_F(MsgSys, SenderGoesOnWhenThePortIsDeleted) {
  // Keeps the message thread from delivering what is sent to another port.
  struct Deleter : Receiver {
    explicit Deleter(CMsgSys* system) : msgSys(system) {}
    int32_t MsgProc(SMsg&) override {
      auto other = CMsgPort::Create(this, msgSys);
      const WaitingThread sender([&] { EXPECT_EQ(other->SendMsg(SMsg(2)), ME_NOT_NOW); });
      // This runs on the message thread, so message 2 cannot be delivered meanwhile and only the
      // deletion can release the sender.
      other.reset();
      return ME_OK;
    }
    CMsgSys* msgSys;
  } deleter(msgSys.get());
  EXPECT_EQ(CMsgPort::Create(&deleter, msgSys.get())->SendMsg(SMsg(1)), ME_OK);
}

TEST_F(MsgSys, GoesOnWhenTheClockStops) {
  StartClock();
  port->SendMsg(SMsg(1));
  managers.clock->Stop();
  port->PostMsg(SMsg(2), 1);
  EXPECT_EQ(port->SendMsg(SMsg(3)), ME_OK);
  // Message 2 still waits for the stopped clock, but does not hold up 3, which was queued behind
  // it.
  EXPECT_EQ(receiver.Received(), (Codes{1, 3}));
}

TEST(MsgSysWithoutClock, IsNotCreated) {
  Receiver noManagers;
  EXPECT_EQ(CMsgSys::Create(&noManagers), nullptr);
}
