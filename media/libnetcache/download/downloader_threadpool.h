#pragma once

#include <condition_variable>
#include <cstdint>
#include <list>
#include <mutex>
#include <thread>

class downloader_threadpool;

using downloader_task = int32_t (*)(void* argument);

// One worker. A resident waits for its next task; any other ends after the first.
class downloader_thread {
 public:
  enum State : int32_t { THREAD_INIT, THREAD_IDLE, THREAD_RUNNING, THREAD_EXIT };

  downloader_thread(downloader_threadpool& pool, int32_t id, bool resident);
  // Waits for a running task.
  ~downloader_thread();

  // 0 once the worker has taken the task; -1 when it can't.
  int32_t run_handler(downloader_task task, void* argument);
  State state() const;

 private:
  bool create_thread();
  void on_run();
  bool take_task();
  void run_task();

  downloader_threadpool& mPool;
  const int32_t mId;
  const bool mResident;

  mutable std::mutex mLock;  // guards all below
  State mState = THREAD_INIT;
  downloader_task mTask = nullptr;
  void* mArgument = nullptr;
  bool mTaken = false;  // the task last handed over
  std::condition_variable mTaskCondition;
  std::condition_variable mStartCondition;
  std::thread mThread;
};

// The threads of all asynchronous transfers. No task ever waits for another: when the residents are
// busy, a temporary thread takes it. Any thread may call.
class downloader_threadpool {
 public:
  static constexpr size_t kMaxResidents = 8;

  // Never destroyed.
  static downloader_threadpool* instance();

  downloader_threadpool();
  // Waits for the running tasks.
  ~downloader_threadpool();

  // 0 once a worker has started the task; -1 when none could.
  int32_t run(downloader_task task, void* argument);
  // A worker has started or ended its task.
  void notify(bool resident, bool started);
  size_t thread_count() const;

 private:
  using Workers = std::list<downloader_thread>;

  downloader_thread* choose_worker();
  int32_t reap();

  mutable std::mutex mLock;  // guards all below; taken before a worker's
  Workers mResidents;
  Workers mTemporaries;
  int32_t mNextId = 0;
  bool mRunning = true;
  bool mReapWanted = false;
  std::condition_variable mReaperCondition;
  downloader_thread mReaper{*this, -1, false};
};
