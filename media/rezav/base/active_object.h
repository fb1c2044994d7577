#pragma once

#include <any>
#include <atomic>
#include <memory>

#include "media/rezav/base/object.h"
#include "media/rezav/base/queue.h"
#include "media/rezav/base/records.h"

class CWorkQueue;
class IPipe;

enum ActiveState : int32_t {
  STATE_INITIAL = 0,
  STATE_RUNNING = 1,
  STATE_BUFFER = 2,  // modules: a record in hand
  STATE_PENDING = 3,
  STATE_ERROR = 5,
};

enum PendingFlag : uint32_t {
  ETYPE_PENDING_WAITOUT = 1,  // no room in an output pipe
  ETYPE_PENDING_PAUSE = 2,
  ETYPE_PENDING_EOS = 4,
  ETYPE_PENDING_SYNC_QUEUE = 8,  // enough records wait for the clock
  ETYPE_PENDING_FIRST_SYNC = 16,
  ETYPE_PENDING_START = 64,  // until CMD_BEGIN_PLAYBACK
};

// An object that does its work on a thread of its own and is told what to do by commands.
class IActiveObject : public virtual IObject, public IThreadOwner {
 public:
  static constexpr InterfaceId kId = interface_id::kActiveObject;

  virtual const char* GetName() const = 0;
  // The run loop, entered on CMD_RUN. It answers that command itself.
  virtual void OnRun() {}
  // Gets the commands that come while no run loop is active.
  virtual void OnIdleCmd(SCmd& cmd) = 0;
  // Blocks until the object has answered. Not for the object's own thread.
  virtual int32_t SendCmd(SCmd cmd) = 0;
  virtual int32_t PostCmd(SCmd cmd) = 0;
  virtual CQueue<SCmd>* GetCmdQueue() = 0;
  virtual void GetCmd(SCmd& cmd) = 0;
  virtual bool PeekCmd(SCmd& cmd) = 0;
  virtual int32_t Reply(int32_t value) = 0;
  // Handles and answers a command of the run loop.
  virtual int32_t ProcessCmd(SCmd&) { return ME_NOT_SUPPORTED; }
  // With 0, ends the thread wherever it waits. What is left to do then is Delete.
  virtual int32_t ForceExit(int32_t flag) = 0;
  virtual bool IsForceStopped() const = 0;
  virtual int32_t SendSignal(int32_t value) = 0;
  int32_t OnSignal(int32_t) override { return ME_OK; }

 protected:
  friend class CWorkQueue;

  // Set when the run loop begins. It goes on until its stop command clears this.
  std::atomic<bool> mbRun{false};
};

// The thread and the command queue of an active object.
class CWorkQueue {
 public:
  static std::unique_ptr<CWorkQueue> Create(IActiveObject* owner);
  ~CWorkQueue() { End(); }

  // Ends the thread. The owner calls it while the thread can still reach all it uses.
  void End();

  int32_t SendCmd(int32_t code, std::any argument = {});
  int32_t PostCmd(int32_t code, std::any argument = {});
  // Whoever waits for a thread that was ended, now or later, gets ME_NOT_NOW.
  int32_t SendSignal(int32_t value);
  CQueue<SCmd>* GetCmdQueue() { return mpCmdQueue.get(); }
  CThread* GetThread() { return mpThread.get(); }

 private:
  explicit CWorkQueue(IActiveObject* owner) : mpOwner(owner) {}
  int32_t Construct();
  void Terminate();
  void MainLoop();
  void Run(const SCmd& cmd);

  IActiveObject* const mpOwner;
  std::unique_ptr<CQueue<SCmd>> mpCmdQueue;
  std::atomic<bool> mbTerminating{false};  // no run loop begins any more
  std::unique_ptr<CThread> mpThread;
};

class PendingState {
 public:
  // The pipe whose room a module is about to wait for.
  void SetWaitTarget(IPipe* pipe) { mpWaitTarget = pipe; }
  IPipe* GetWaitTarget() const { return mpWaitTarget; }

  std::atomic<uint32_t> flags{0};

 private:
  IPipe* mpWaitTarget = nullptr;
};

class CActiveObject : public virtual CObject, public IActiveObject {
 public:
  explicit CActiveObject(const char* name) : mName(name) {}

  int32_t Construct();
  void Delete() override;
  void* QueryInterface(const InterfaceId& id) override;

  const char* GetName() const override { return mName; }
  void OnIdleCmd(SCmd& cmd) override;
  int32_t SendCmd(SCmd cmd) override;
  int32_t PostCmd(SCmd cmd) override;
  CQueue<SCmd>* GetCmdQueue() override { return mpWorkQ->GetCmdQueue(); }
  void GetCmd(SCmd& cmd) override { GetCmdQueue()->GetMsg(cmd); }
  bool PeekCmd(SCmd& cmd) override { return GetCmdQueue()->PeekMsg(&cmd); }
  int32_t Reply(int32_t value) override { return GetCmdQueue()->Reply(value); }
  int32_t ForceExit(int32_t flag) override;
  bool IsForceStopped() const override { return mbForceStopped; }
  int32_t SendSignal(int32_t value) override { return mpWorkQ->SendSignal(value); }

 protected:
  // What a class has to clean up once its thread was ended by force.
  virtual int32_t ForceStop();

  // Answers the sender if it waits. Command handlers end with it.
  int32_t AckCmd(const SCmd& cmd, int32_t result);

  // The following are for the object's own thread. Any pending flag keeps the object from working;
  // commands are still served.
  int32_t SetPending(PendingFlag flag);
  int32_t ClearPending(PendingFlag flag);
  bool IsPending(PendingFlag flag) const { return (mPending.flags & flag) != 0; }
  // What a flush undoes: end of stream and everything that waits for the clock.
  int32_t ClearAllPending();
  int32_t EnterErrorState(int32_t type);

  std::unique_ptr<CWorkQueue> mpWorkQ;
  // Only the own thread changes these two; dumps read them from others.
  std::atomic<int32_t> mState{STATE_INITIAL};
  PendingState mPending;

 private:
  const char* const mName;
  std::atomic<bool> mbForceStopped{false};
  int32_t mSavedState = STATE_INITIAL;
};
