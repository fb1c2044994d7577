#pragma once

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>

#include "common/osal/zud_types.h"

class CMutex {
 public:
  static std::unique_ptr<CMutex> Create(bool recursive);

  explicit CMutex(bool recursive = false);
  ~CMutex();
  CMutex(const CMutex&) = delete;
  CMutex& operator=(const CMutex&) = delete;

  // For std::scoped_lock and std::unique_lock.
  void lock() { pthread_mutex_lock(&mMutex); }
  void unlock() { pthread_mutex_unlock(&mMutex); }
  bool try_lock() { return pthread_mutex_trylock(&mMutex) == 0; }

 private:
  pthread_mutex_t mMutex;
};

// Unwinds a thread that was told to end. Thrown by framework waits; only CThread catches it.
struct ThreadEnd {};

// Whoever a thread works for.
class IThreadOwner {
 public:
  // Runs on the signalled thread, which ends right after it when the value is 0.
  virtual int32_t OnSignal(int32_t value) = 0;

 protected:
  virtual ~IThreadOwner() = default;
};

class CThread {
 public:
  // Null when the system refuses another thread.
  static std::unique_ptr<CThread> Create(std::string name, std::function<void()> entry);
  // Waits for the entry to return: tell it to first.
  ~CThread();
  CThread(const CThread&) = delete;
  CThread& operator=(const CThread&) = delete;

  // Interrupts what the thread is blocked in; its next framework wait calls `active`. With value 0
  // the thread unwinds there, and SendSignal returns once it has ended. Not for the thread itself.
  int32_t SendSignal(int32_t value, IThreadOwner* active);
  // Threads run with the system's priorities: refused.
  int32_t SetPriority(int32_t) { return ME_NOT_SUPPORTED; }

  // Logs what is left of the framework's threads.
  static void Terminate();
  static int32_t GetThreadCount();

  // Asked to stop once the calling thread must end, for whoever has to break something off then.
  static std::stop_token EndToken();
  // The same as a question: blocking library calls poll it in their interrupt callback.
  static bool IsEnding() { return EndToken().stop_requested(); }
  // What every framework wait does first. For loops that work without waiting.
  static void SafePoint();
  // A framework wait for nothing but time.
  static void Sleep(std::chrono::nanoseconds time);

  // While one lives, the calling thread is not interrupted. For destructors that wait and for
  // callbacks from C code, which must not be unwound.
  class NoExit {
   public:
    NoExit();
    ~NoExit();
    NoExit(const NoExit&) = delete;
    NoExit& operator=(const NoExit&) = delete;
  };

 private:
  friend class CCondition;

  explicit CThread(std::string name) : mName(std::move(name)) {}
  void Entry(const std::function<void()>& entry);
  void SignalHandler();
  static std::stop_token SignalToken();

  const int32_t mId = -1;
  const std::string mName;
  bool mbThreadCreated = false;

  CMutex mSignalLock;  // guards the next three
  std::stop_source mSignal;
  int32_t mSignalValue = 0;
  IThreadOwner* mpActiveObject = nullptr;

  std::stop_source mEnd;
  std::thread mThread;
};

class CLightThread {
 public:
  // Runs `entry` on a detached thread. ME_NO_RESOURCE when the system refuses one.
  static int32_t Create(std::string name, std::function<void()> entry);
};

// A condition variable on the monotonic clock. Every wait is a point where signals take effect.
// Waits return ME_NOT_NOW when the condition is closed or deleted meanwhile.
class CCondition {
 public:
  using Lock = std::unique_lock<CMutex>;

  CCondition() = default;
  ~CCondition() { Close(); }

  template <class Ready>
  int32_t Wait(Lock& lock, Ready ready) {
    return WaitUntil(lock, Clock::time_point::max(), ready);
  }
  // ME_TIMEOUT when the time ran out first.
  template <class Ready>
  int32_t WaitRelative(Lock& lock, std::chrono::nanoseconds time, Ready ready) {
    return WaitUntil(lock, Clock::now() + time, ready);
  }

  void Signal() { mCondition.notify_one(); }
  void SignalAll() { mCondition.notify_all(); }
  // Releases whoever waits and returns once they have given the lock back, so that what they used
  // may be deleted. Not for those who hold the lock.
  void Close();
  int32_t GetWaiting() const { return mnWaiting; }

 private:
  using Clock = std::chrono::steady_clock;

  // Takes whoever waits off the count, however the wait ends.
  struct Waiting {
    CCondition& condition;
    ~Waiting();
  };

  template <class Ready>
  int32_t WaitUntil(Lock& lock, Clock::time_point deadline, Ready ready) {
    mpMutex = lock.mutex();
    ++mnWaiting;
    const Waiting waiting{*this};
    const auto done = [&] { return mbClosed || ready(); };
    do {
      HandleSignals(lock);
      if (mCondition.wait_until(lock, CThread::SignalToken(), deadline, done))
        return mbClosed ? ME_NOT_NOW : ME_OK;
    } while (Clock::now() < deadline);
    return ME_TIMEOUT;
  }
  static void HandleSignals(Lock& lock);

  std::condition_variable_any mCondition;
  std::atomic<int32_t> mnWaiting{0};
  CMutex* mpMutex = nullptr;  // the one that everybody waits with
  bool mbClosed = false;
};

// A lock for those who call or wait for others while they hold it. Waiting for it is a framework
// wait, so that its holder may end the threads that want it.
class CLongLock {
 public:
  void lock();
  void unlock();

 private:
  CMutex mMutex;
  bool mbLocked = false;
  CCondition mUnlocked;
};

// Counts signals until somebody waits for them.
class CEvent {
 public:
  static std::unique_ptr<CEvent> Create();
  // Puts a new one into `event`.
  static int32_t Construct(std::unique_ptr<CEvent>* event);

  void Signal();
  // ME_NOT_NOW when the event is deleted meanwhile.
  int32_t Wait();
  // Takes one signal if there is one.
  void Reset();

 private:
  CMutex mLock;
  int32_t mCount = 0;
  CCondition mCondition;
};

// Accepts -19 to 19, without effect.
int32_t SetThreadPriority(int32_t priority);

// Both return the value before.
int32_t OsalAtomicInc(int32_t* value);
int32_t OsalAtomicDec(int32_t* value);
