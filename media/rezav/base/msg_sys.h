#pragma once

#include <map>
#include <memory>
#include <vector>

#include "media/rezav/base/clock.h"

// Takes messages on their way up: what filters offer their modules and the engine its filters.
class IMsgSink : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kMsgSink;

  virtual int32_t PostMsg(SMsg msg, int64_t delayMs = 0) = 0;
  // Returns once the message was handled.
  virtual int32_t SendMsg(SMsg msg) = 0;
  // Handles the message at once, on the caller's thread. Ports deliver through it.
  virtual int32_t MsgProc(SMsg& msg) = 0;
};

// What a module asks its filter for.
class IEngineMsgSink : public IMsgSink {
 public:
  static constexpr InterfaceId kId = interface_id::kEngineMsgSink;
};

// Delivers the messages of its ports on one thread, at once or after a delay of the engine's clock:
// while that is paused or not started, delayed messages wait.
class CMsgSys : public virtual CObject, public IClockListener {
 public:
  static constexpr InterfaceId kId = interface_id::kMsgSys;

  // The owner answers for IConfigManager and outlives the message system.
  static Owned<CMsgSys> Create(IObject* owner) { return CreateObject<CMsgSys>(owner); }
  explicit CMsgSys(IObject* owner) : mpOwner(owner) {}

  int32_t Construct();
  // After its ports. Messages that still wait are dropped.
  void Delete() override;
  void* QueryInterface(const InterfaceId&) override { return nullptr; }
  const char* GetObjectName() const override { return "CMsgSys"; }
  int32_t TimeNotify(int64_t now) override;

 private:
  friend class CMsgPort;

  struct Target {
    CMutex lock{true};   // held during a delivery
    IMsgSink* receiver;  // null once the port is gone
  };
  struct Envelope {
    void Deliver();

    SMsg msg{};
    const IObject* port = nullptr;
    sp<Target> target{};
    sp<int32_t> result{};  // of a synchronous sender, who waits until the envelope lets go of it
    int64_t delayMs = 0;
    int64_t dueTime = 0;
  };
  using PortQueue = CQueue<Envelope>;

  void MainLoop();
  void StartHeartBeat();
  bool TakeMessage(const SDataQueueReport& report, Envelope& envelope);
  void Dispatch(Envelope envelope);

  IObject* const mpOwner;
  CManagerClock* mpClock = nullptr;
  sp<CClockObserver> mpObserver;
  bool mbHeartBeat = false;

  CMutex mPortsLock;
  std::map<const IObject*, PortQueue*> mPorts;

  CMutex mDelayedLock;
  std::vector<Envelope> mDelayed;

  std::unique_ptr<CQueue<int32_t>> mpMainQueue;
  std::unique_ptr<CThread> mpThread;
};

// A receiver's address. Once it is deleted its handler has returned, and what still waits is
// dropped.
class CMsgPort : public virtual CObject {
 public:
  static constexpr InterfaceId kId = interface_id::kMsgPort;

  static Owned<CMsgPort> Create(IMsgSink* receiver, CMsgSys* msgSys) {
    return CreateObject<CMsgPort>(receiver, msgSys);
  }
  CMsgPort(IMsgSink* receiver, CMsgSys* msgSys);
  ~CMsgPort() override;

  int32_t Construct();
  void* QueryInterface(const InterfaceId& id) override;

  // Once it returns the handler has returned, and all further messages are dropped.
  void Close();

  int32_t PostMsg(SMsg msg, int64_t delayMs = 0);
  // Returns after the receiver has handled it; ME_NOT_NOW when the port is deleted before. Not for
  // the message thread.
  int32_t SendMsg(SMsg msg);

 private:
  CMsgSys& mMsgSys;
  const sp<CMsgSys::Target> mTarget;
  std::unique_ptr<CMsgSys::PortQueue> mpQueue;
};
