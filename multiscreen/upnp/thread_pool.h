#pragma once

#include <array>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <list>
#include <mutex>
#include <thread>

namespace upnp {

// The defaults are those of the stack's own three pools.
struct ThreadPoolAttributes {
  size_t minThreads = 2;
  size_t maxThreads = 12;
  size_t jobsPerThread = 10;  // so many queued jobs for each thread call for another thread
  std::chrono::milliseconds maxIdleTime{5000};  // then a thread above the minimum ends
  size_t maxQueuedJobs = 200;
  std::chrono::milliseconds starvationTime{500};  // then a waiting job moves up one priority
};

// Worker threads that grow and shrink with the work. Any thread may add jobs. Jobs run, and
// dropped jobs are destroyed, with no lock held.
class ThreadPool {
 public:
  enum Priority { kHigh, kMedium, kLow };
  using Job = std::function<void()>;

  // Throws std::system_error when not even one thread can be had.
  explicit ThreadPool(const ThreadPoolAttributes& attributes = {});
  ~ThreadPool() { shutDown(); }

  // kOutOfMemory when the queue is full, which is reported as "JobMaxError"; kNotStarted once the
  // pool is shut down.
  int add(Job job, Priority priority = kMedium);
  // Drops the queued jobs and waits for the running ones. Not to be called from a job.
  void shutDown();

 private:
  using Clock = std::chrono::steady_clock;
  using Threads = std::list<std::thread>;
  struct QueuedJob {
    Job run;
    Clock::time_point since;
  };
  using Queues = std::array<std::deque<QueuedJob>, 3>;  // by priority

  void work(Threads::iterator self);

  // These need the lock.
  size_t queuedJobs() const;
  bool startWorker();
  void growIfNeeded();
  Job takeJob();

  const ThreadPoolAttributes mAttributes;
  std::mutex mLock;
  std::condition_variable mWakeUp;
  Queues mQueues;
  Threads mWorkers;
  Threads mRetired;  // ended for lack of work, not yet joined
  size_t mBusyWorkers = 0;
  bool mStopping = false;
};

}  // namespace upnp
