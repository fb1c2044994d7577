/*
 * Runs tasks on a limited set of resident threads, and on a temporary one when all residents are
 * busy. run() keeps the pool's lock until the chosen worker has taken its task, so no second
 * caller can pick the same worker. A temporary worker ends after its task and wakes the reaper,
 * itself a worker, which joins and deletes it. Locks are taken in the order pool, then worker; a
 * worker calls notify() without its own lock.
 */
#include "media/libnetcache/download/downloader_threadpool.h"

#include <new>
#include <system_error>
#include <utility>

#include "media/libnetcache/download/dl_log.h"

downloader_thread::downloader_thread(downloader_threadpool& pool, int32_t id, bool resident)
    : mPool(pool), mId(id), mResident(resident) {
  DLLog(LOG_INFO, nullptr, "create one downloader_thread, %p, %d", static_cast<void*>(this), mId);
}

downloader_thread::~downloader_thread() {
  {
    // Released before join(), because the thread needs it to see THREAD_EXIT. A task already
    // running is finished first.
    std::scoped_lock lock(mLock);
    mState = THREAD_EXIT;
    mTaskCondition.notify_all();
    mStartCondition.notify_all();
  }
  if (mThread.joinable()) mThread.join();
  DLLog(LOG_INFO, nullptr, "delete one downloader_thread, %p, %d", static_cast<void*>(this), mId);
}

downloader_thread::State downloader_thread::state() const {
  std::scoped_lock lock(mLock);
  return mState;
}

int32_t downloader_thread::run_handler(downloader_task task, void* argument) {
  std::unique_lock lock(mLock);
  DLLog(LOG_VERBOSE, nullptr, "run_henadler enter(%d), m_state: %d", mId, mState);
  // The thread is made with the first task. If the system refuses, the state stays THREAD_INIT and
  // a later call can try again.
  if (mState == THREAD_INIT && !create_thread()) return -1;
  if (!task) return -1;
  if (mState != THREAD_IDLE || mTask) {
    DLLog(LOG_ERROR, nullptr, "downloader thread state error: %d, id(%d)", mState, mId);
    return -1;
  }

  mTask = task;
  mArgument = argument;
  mTaken = false;
  mTaskCondition.notify_one();
  DLLog(LOG_VERBOSE, nullptr, "run_handler wait start, id(%d)", mId);
  // Waits for mTaken and not for THREAD_RUNNING: a short task may be over, and a temporary worker
  // already in THREAD_EXIT, before this thread wakes.
  mStartCondition.wait(lock, [&] { return mTaken || mState == THREAD_EXIT; });
  DLLog(LOG_VERBOSE, nullptr, "run_handler start, id(%d)", mId);
  return mTaken ? 0 : -1;
}

bool downloader_thread::create_thread() {
  DLLog(LOG_VERBOSE, nullptr, "run_handler, create pthread, id(%d)", mId);
  try {
    // run_handler() holds mLock here, so the new thread blocks in take_task() until the state is
    // THREAD_IDLE and the task is stored.
    mThread = std::thread(&downloader_thread::on_run, this);
  } catch (const std::system_error&) {
    DLLog(LOG_ERROR, nullptr, "create pthread failed, id(%d)", mId);
    return false;
  }
  mState = THREAD_IDLE;
  return true;
}

void downloader_thread::on_run() {
  while (take_task()) run_task();
  DLLog(LOG_VERBOSE, nullptr, "downloader_thread exit. %p, id(%d)", static_cast<void*>(this), mId);
}

bool downloader_thread::take_task() {
  DLLog(LOG_VERBOSE, nullptr, "downloader_thread start. %p, id(%d)", static_cast<void*>(this), mId);
  std::unique_lock lock(mLock);
  DLLog(LOG_VERBOSE, nullptr, "downloader_thread enter. %d, id(%d)", mState, mId);
  if (!mTask) DLLog(LOG_VERBOSE, nullptr, "downloader_thread::on_run wait task, id(%d)", mId);
  mTaskCondition.wait(lock, [&] { return mTask || mState == THREAD_EXIT; });
  // Exit wins over a task that is waiting; run_handler() then returns -1.
  if (mState == THREAD_EXIT) return false;

  mState = THREAD_RUNNING;
  mTaken = true;
  DLLog(LOG_VERBOSE, nullptr, "downloader_thread::on_run, notify as start, id(%d)", mId);
  mStartCondition.notify_one();
  return true;
}

// Nobody touches the task while the state is THREAD_RUNNING.
void downloader_thread::run_task() {
  mPool.notify(mResident, true);
  DLLog(LOG_VERBOSE, nullptr, "downloader_thread::on_run, run task, id(%d)", mId);
  mTask(mArgument);
  DLLog(LOG_VERBOSE, nullptr, "downloader_thread::on_run, run task end, id(%d)", mId);
  {
    std::scoped_lock lock(mLock);
    // Keeps a THREAD_EXIT that the destructor set during the task; a temporary worker exits in any
    // case.
    mState = mResident && mState == THREAD_RUNNING ? THREAD_IDLE : THREAD_EXIT;
    mTask = nullptr;
    mArgument = nullptr;
  }
  DLLog(LOG_VERBOSE, nullptr, "downloader_thread::on_run, notify as end, id(%d)", mId);
  // Must follow the change of state: a reaper woken earlier would find the worker running, pass it
  // over and perhaps never be woken for it again.
  mPool.notify(mResident, false);
}

downloader_threadpool* downloader_threadpool::instance() {
  // Never deleted, so the end of the program does not wait for running tasks.
  static auto* const pool = new downloader_threadpool;
  return pool;
}

downloader_threadpool::downloader_threadpool() {
  // reap() is a task that lasts as long as the pool, so it has a worker outside both lists.
  mReaper.run_handler([](void* pool) { return static_cast<downloader_threadpool*>(pool)->reap(); },
                      this);
  DLLog(LOG_INFO, nullptr, "create downloader thread pool");
}

downloader_threadpool::~downloader_threadpool() {
  Workers workers;  // joined without the lock, which they take at their end
  // Declared after the list, so it is released before the workers are destroyed.
  std::scoped_lock lock(mLock);
  workers.splice(workers.end(), mResidents);
  workers.splice(workers.end(), mTemporaries);
  mRunning = false;
  mReaperCondition.notify_one();
}

int32_t downloader_threadpool::run(downloader_task task, void* argument) {
  DLLog(LOG_VERBOSE, nullptr, "enter downloader_threadpool::run");
  std::scoped_lock lock(mLock);
  try {
    return choose_worker()->run_handler(task, argument);
  } catch (const std::bad_alloc&) {
    DLLog(LOG_ERROR, nullptr, "allocate thread failed");
    return -1;
  }
}

downloader_thread* downloader_threadpool::choose_worker() {
  // Until the limit is reached each call adds a resident, even if an earlier one is idle.
  if (mResidents.size() < kMaxResidents) {
    mResidents.emplace_back(*this, mNextId++, true);
    DLLog(LOG_INFO, nullptr, "no enough resident thread (%zu), allocate one", mResidents.size());
    return &mResidents.back();
  }
  for (downloader_thread& resident : mResidents) {
    const downloader_thread::State state = resident.state();
    if (state == downloader_thread::THREAD_RUNNING) continue;
    // 1: the system refused this one its thread before.
    DLLog(LOG_VERBOSE, nullptr, "%d. find an idle thread", state == downloader_thread::THREAD_INIT);
    return &resident;
  }
  DLLog(LOG_INFO, nullptr, "cannot find idle thread, allocate a temp thread");
  return &mTemporaries.emplace_back(*this, mNextId++, false);
}

void downloader_threadpool::notify(bool resident, bool started) {
  // Only the end of a temporary worker leaves something to reap.
  if (resident || started) return;
  std::scoped_lock lock(mLock);
  mReapWanted = true;
  mReaperCondition.notify_one();
}

size_t downloader_threadpool::thread_count() const {
  std::scoped_lock lock(mLock);
  return mResidents.size() + mTemporaries.size();
}

int32_t downloader_threadpool::reap() {
  DLLog(LOG_VERBOSE, nullptr, "enter downloader_threadpool");
  while (true) {
    Workers ended;  // joined without the lock
    // Destroyed before `ended` in each round. A worker being joined may still be in notify(),
    // which needs this lock.
    std::unique_lock lock(mLock);
    // The flag keeps a wake-up that comes while the reaper is joining. One pass is enough for
    // several ended workers, as it looks at all of them.
    mReaperCondition.wait(lock, [&] { return std::exchange(mReapWanted, false) || !mRunning; });
    if (!mRunning) return 0;
    for (auto next = mTemporaries.begin(); next != mTemporaries.end();) {
      // Steps on first, because splice() moves this node into the other list.
      const auto worker = next++;
      // Such a worker has ended or never got its thread. One about to start cannot be caught here,
      // as run() holds the lock until its task is taken.
      if (worker->state() != downloader_thread::THREAD_RUNNING)
        ended.splice(ended.end(), mTemporaries, worker);
    }
  }
}
