#include "common/osal/osal.h"

#include <csignal>
#include <new>
#include <system_error>
#include <utility>

#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = "common_osal";
constexpr size_t kMaxThreadName = 15;  // longer names are refused by the kernel

int32_t mThreadCount = 0;
std::atomic<bool> mbKeyCreated{false};
thread_local CThread* tThread = nullptr;
thread_local int32_t tNoExit = 0;

// The signal only breaks off system calls. What it means is settled at the next safe point, where
// C++ code can run and locks can be given back.
void PrepareSignals() {
  static const int result = [] {
    struct sigaction action = {};
    action.sa_handler = [](int) {};
    mbKeyCreated = true;
    return sigaction(SIGUSR1, &action, nullptr);
  }();
  ZudAssert(result == 0, "err == 0");
}

void SetThreadName(const std::string& name) {
  pthread_setname_np(pthread_self(), name.substr(0, kMaxThreadName).c_str());
}
}  // namespace

std::unique_ptr<CMutex> CMutex::Create(bool recursive) {
  return std::unique_ptr<CMutex>(new (std::nothrow) CMutex(recursive));
}

CMutex::CMutex(bool recursive) {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  if (recursive) pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
  pthread_mutex_init(&mMutex, &attributes);
  pthread_mutexattr_destroy(&attributes);
}

CMutex::~CMutex() { pthread_mutex_destroy(&mMutex); }

std::unique_ptr<CThread> CThread::Create(std::string name, std::function<void()> entry) {
  PrepareSignals();
  std::unique_ptr<CThread> thread(new CThread(std::move(name)));
  try {
    thread->mThread = std::thread(&CThread::Entry, thread.get(), std::move(entry));
  } catch (const std::system_error& error) {
    ZudLogPrint(LOG_ERROR, kTag, "ERROR, pthread_create return :%d", error.code().value());
    return nullptr;
  }
  thread->mbThreadCreated = true;
  OsalAtomicInc(&mThreadCount);
  ZudLogPrint(LOG_VERBOSE, kTag, "CThread(%d, %s), mThreadCount:(%d)", thread->mId,
              thread->mName.c_str(), GetThreadCount());
  return thread;
}

CThread::~CThread() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CThread(%d, %s) ~CThread mbThreadCreated(%d)", mId, mName.c_str(),
              mbThreadCreated);
  if (mThread.joinable()) mThread.join();
  if (mbThreadCreated || mEnd.stop_requested()) OsalAtomicDec(&mThreadCount);
  ZudLogPrint(LOG_VERBOSE, kTag, "CThread(%d, %s), ~CThread, mThreadCount:(%d)", mId, mName.c_str(),
              GetThreadCount());
}

void CThread::Entry(const std::function<void()>& entry) {
  SetThreadName(mName);
  tThread = this;
  try {
    entry();
    ZudLogPrint(LOG_VERBOSE, kTag, "CThread(%d, %s) exits __Entry.", mId, mName.c_str());
  } catch (const ThreadEnd&) {
  }
}

int32_t CThread::SendSignal(int32_t value, IThreadOwner* active) {
  if (value == 0) mEnd.request_stop();  // first: what the signal breaks off asks IsEnding
  std::stop_source signal;
  {
    const std::scoped_lock lock(mSignalLock);
    if (!mpActiveObject) mpActiveObject = active;
    ZudAssert(mpActiveObject == active, "mpActiveObject == active");
    if (!mbThreadCreated) return ME_OK;
    mSignalValue = value;
    if (value == 0) mbThreadCreated = false;  // nobody else may signal or join it
    signal = mSignal;
    pthread_kill(mThread.native_handle(), SIGUSR1);
  }
  signal.request_stop();
  if (value != 0) return ME_OK;

  ZudLogPrint(LOG_VERBOSE, kTag, "CThread(%d, %s) join on forceexit.", mId, mName.c_str());
  mThread.join();
  ZudLogPrint(LOG_VERBOSE, kTag, "CThread(%d, %s) join done on forceexit.", mId, mName.c_str());
  return ME_OK;
}

void CThread::SignalHandler() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CThread(%d, %s) SignalHandler handle signo:(%d).", mId,
              mName.c_str(), SIGUSR1);
  ZudLogPrint(LOG_VERBOSE, kTag, "CThread SignalHandler handle DidOzeviz defined signal");
  int32_t value = 0;
  IThreadOwner* active = nullptr;
  {
    const std::scoped_lock lock(mSignalLock);
    value = mSignalValue;
    active = mpActiveObject;
    mSignal = std::stop_source();
  }
  if (value == 0) ++tNoExit;  // for good: clean-up may wait
  if (active) active->OnSignal(value);
  if (value == 0) throw ThreadEnd{};
}

void CThread::SafePoint() {
  if (SignalToken().stop_requested()) tThread->SignalHandler();
}

void CThread::Sleep(std::chrono::nanoseconds time) {
  CMutex mutex;
  CCondition never;
  CCondition::Lock lock(mutex);
  never.WaitRelative(lock, time, [] { return false; });
}

std::stop_token CThread::SignalToken() {
  return tThread && tNoExit == 0 ? tThread->mSignal.get_token() : std::stop_token();
}

std::stop_token CThread::EndToken() {
  return tThread ? tThread->mEnd.get_token() : std::stop_token();
}

int32_t CThread::GetThreadCount() { return std::atomic_ref(mThreadCount); }

void CThread::Terminate() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CThread Terminate mbKeyCreated %d, Thread Count%d",
              mbKeyCreated.load(), GetThreadCount());
}

CThread::NoExit::NoExit() { ++tNoExit; }
CThread::NoExit::~NoExit() { --tNoExit; }

int32_t CLightThread::Create(std::string name, std::function<void()> entry) {
  auto run = [name = std::move(name), entry = std::move(entry)] {
    if (name.find("CHalSourcerFFMpegAccept") != std::string::npos) {
      ZudLogPrint(LOG_VERBOSE, kTag, "Promote CHalSourcerFFMpegAccept thread priority");
    }
    SetThreadName(name);
    entry();
    ZudLogPrint(LOG_VERBOSE, kTag, "CLightThread(%s) exit __Entry\n", name.c_str());
  };
  try {
    std::thread(std::move(run)).detach();
  } catch (const std::system_error&) {
    return ME_NO_RESOURCE;
  }
  return ME_OK;
}

CCondition::Waiting::~Waiting() {
  if (--condition.mnWaiting == 0 && condition.mbClosed) condition.SignalAll();
}

void CCondition::Close() {
  if (mnWaiting == 0) return;
  Lock lock(*mpMutex);
  mbClosed = true;
  SignalAll();
  mCondition.wait(lock, [this] { return mnWaiting == 0; });
}

void CCondition::HandleSignals(Lock& lock) {
  if (!CThread::SignalToken().stop_requested()) return;
  // The handler may need the lock; whoever is unwound expects to hold it.
  struct Unlocked {
    Lock& lock;
    explicit Unlocked(Lock& held) : lock(held) { lock.unlock(); }
    ~Unlocked() { lock.lock(); }
  } unlocked(lock);
  CThread::SafePoint();
}

void CLongLock::lock() {
  CCondition::Lock lock(mMutex);
  mUnlocked.Wait(lock, [this] { return !mbLocked; });
  mbLocked = true;
}

void CLongLock::unlock() {
  const std::scoped_lock lock(mMutex);
  mbLocked = false;
  mUnlocked.Signal();
}

std::unique_ptr<CEvent> CEvent::Create() {
  return std::unique_ptr<CEvent>(new (std::nothrow) CEvent);
}

int32_t CEvent::Construct(std::unique_ptr<CEvent>* event) {
  *event = Create();
  return *event ? ME_OK : ME_NO_MEMORY;
}

void CEvent::Signal() {
  const std::scoped_lock lock(mLock);
  ++mCount;
  mCondition.Signal();
}

int32_t CEvent::Wait() {
  CCondition::Lock lock(mLock);
  const int32_t result = mCondition.Wait(lock, [this] { return mCount > 0; });
  if (result == ME_OK) --mCount;
  return result;
}

void CEvent::Reset() {
  const std::scoped_lock lock(mLock);
  if (mCount > 0) --mCount;
}

int32_t SetThreadPriority(int32_t priority) {
  if (priority >= -19 && priority <= 19) return ME_OK;
  ZudLogPrint(LOG_ERROR, kTag, "SetThreadPriority receive wrong priority(%d) request.", priority);
  return ME_BAD_PARAM;
}

int32_t OsalAtomicInc(int32_t* value) { return std::atomic_ref(*value).fetch_add(1); }
int32_t OsalAtomicDec(int32_t* value) { return std::atomic_ref(*value).fetch_sub(1); }
