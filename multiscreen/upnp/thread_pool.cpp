#include "multiscreen/upnp/thread_pool.h"

#include <algorithm>
#include <cstdio>
#include <system_error>
#include <utility>

#include "multiscreen/upnp/errors.h"
#include "multiscreen/upnp/settings.h"

namespace upnp {
namespace {

void reportOverflow(size_t queuedJobs) {
  std::fprintf(stderr, "total jobs = %ld, too many jobs", static_cast<long>(queuedJobs));
  std::printf("###job overflow\n");
  ReportError("JobMaxError", "");
}

}  // namespace

ThreadPool::ThreadPool(const ThreadPoolAttributes& attributes) : mAttributes(attributes) {
  const std::lock_guard lock(mLock);
  for (size_t i = 0; i < mAttributes.minThreads; ++i) {
    if (startWorker() || !mWorkers.empty()) continue;
    throw std::system_error(std::make_error_code(std::errc::resource_unavailable_try_again));
  }
}

int ThreadPool::add(Job job, Priority priority) {
  const bool cleanWhenFull = SettingsInForce().is_clean_queue;
  std::unique_lock lock(mLock);
  if (mStopping) return kNotStarted;

  if (const size_t queued = queuedJobs(); queued >= mAttributes.maxQueuedJobs) {
    const Queues dropped = cleanWhenFull ? std::exchange(mQueues, {}) : Queues();
    lock.unlock();
    reportOverflow(queued);
    return kOutOfMemory;
  }

  mQueues[priority].push_back({std::move(job), Clock::now()});
  growIfNeeded();
  mWakeUp.notify_one();
  Threads retired = std::exchange(mRetired, {});
  lock.unlock();
  for (std::thread& thread : retired) thread.join();
  return kSuccess;
}

void ThreadPool::shutDown() {
  std::unique_lock lock(mLock);
  mStopping = true;
  const Queues dropped = std::exchange(mQueues, {});
  Threads threads = std::exchange(mWorkers, {});
  threads.splice(threads.end(), mRetired);
  lock.unlock();
  mWakeUp.notify_all();
  for (std::thread& thread : threads) thread.join();
}

void ThreadPool::work(Threads::iterator self) {
  std::unique_lock lock(mLock);
  for (;;) {
    const bool woken = mWakeUp.wait_for(lock, mAttributes.maxIdleTime,
                                        [this] { return mStopping || queuedJobs() > 0; });
    if (mStopping) return;
    if (!woken) {
      if (mWorkers.size() <= mAttributes.minThreads) continue;
      mRetired.splice(mRetired.end(), mWorkers, self);
      return;
    }
    Job job = takeJob();
    ++mBusyWorkers;
    growIfNeeded();
    lock.unlock();
    job();
    job = nullptr;
    lock.lock();
    --mBusyWorkers;
  }
}

size_t ThreadPool::queuedJobs() const {
  return mQueues[kHigh].size() + mQueues[kMedium].size() + mQueues[kLow].size();
}

bool ThreadPool::startWorker() {
  const auto worker = mWorkers.emplace(mWorkers.end());
  try {
    *worker = std::thread(&ThreadPool::work, this, worker);
    return true;
  } catch (const std::system_error&) {
    mWorkers.erase(worker);
    return false;
  }
}

// Jobs wait for the network, so one that finds every thread busy gets a new one too.
void ThreadPool::growIfNeeded() {
  const size_t queued = queuedJobs();
  const size_t workers = mWorkers.size();
  if (queued == 0 || workers >= mAttributes.maxThreads) return;
  if (mBusyWorkers == workers || queued >= workers * mAttributes.jobsPerThread) startWorker();
}

ThreadPool::Job ThreadPool::takeJob() {
  const Clock::time_point now = Clock::now();
  for (const Priority priority : {kMedium, kLow}) {
    auto& queue = mQueues[priority];
    while (!queue.empty() && now - queue.front().since >= mAttributes.starvationTime) {
      mQueues[priority - 1].push_back({std::move(queue.front().run), now});
      queue.pop_front();
    }
  }
  auto& first = *std::ranges::find_if(mQueues, [](const auto& queue) { return !queue.empty(); });
  Job job = std::move(first.front().run);
  first.pop_front();
  return job;
}

}  // namespace upnp
