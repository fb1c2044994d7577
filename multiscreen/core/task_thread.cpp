/*
 * Runs tasks on detached threads and lets a manager bound how many run at once. Start goes
 * straight to StartThread or through AddTask, which first waits for a slot; Run sits out the
 * delay, does the work and hands the slot back. mThread and mAbort, both under mLock, tell
 * starters and stoppers how far a task is.
 */
#include "multiscreen/core/task_thread.h"

#include <system_error>
#include <thread>

namespace multiscreen {

int MSThreadTask::Start(MSTaskManager* manager, Delay delay, bool autoDestroy) {
  {
    const std::lock_guard lock(mLock);
    mAbort = false;
    mAutoDestroy = autoDestroy;
    mDelay = delay;
    mManager = manager;
  }
  if (!manager) return StartThread();
  manager->AddTask(shared_from_this());
  return 0;
}

int MSThreadTask::StartThread() {
  // Set before the thread exists: set later, it could overwrite the state from Run and leave the
  // wait below hanging.
  setThread(Thread::kMade);
  try {
    std::thread([self = shared_from_this()] { self->Run(); }).detach();
  } catch (const std::system_error& error) {
    setThread(Thread::kNone);
    return -error.code().value();
  }
  std::unique_lock lock(mLock);
  mChanged.wait(lock, [this] { return mThread != Thread::kMade; });
  return 0;
}

int MSThreadTask::Stop(bool blocking) {
  {
    const std::lock_guard lock(mLock);
    mAbort = true;
    mChanged.notify_all();
  }
  // Called without mLock, so that an override may use AbortRequested, which takes it.
  OnAbort();
  std::unique_lock lock(mLock);
  if (!blocking || mThread == Thread::kNone) return 0;
  if (mAutoDestroy) return -1;
  mChanged.wait(lock, [this] { return mThread == Thread::kEnded; });
  return 0;
}

void MSThreadTask::Run() {
  setThread(Thread::kStarted);
  // This is also the start delay: it sleeps for mDelay at most, and a Stop in that time skips the
  // work.
  if (!AbortRequested(mDelay)) {
    Prepare();
    Execute();
  }
  if (mManager) mManager->RemoveTask(this);
  setThread(Thread::kEnded);
}

bool MSThreadTask::AbortRequested(Delay timeout) {
  std::unique_lock lock(mLock);
  return mChanged.wait_for(lock, timeout, [this] { return mAbort; });
}

void MSThreadTask::setThread(Thread state) {
  const std::lock_guard lock(mLock);
  mThread = state;
  mChanged.notify_all();
}

int MSTaskManager::StartTask(const Task& task, MSThreadTask::Delay delay, bool autoDestroy) {
  return task->Start(this, delay, autoDestroy);
}

int MSTaskManager::AddTask(const Task& task) {
  std::unique_lock lock(mLock);
  mChanged.wait(lock, [this] { return mStopping || mMaxTasks == 0 || mTasks.size() < mMaxTasks; });
  if (mStopping) return -1;
  // Under the lock, so that the task can't hand itself back before it is listed.
  const int result = task->StartThread();
  if (result == 0) mTasks.push_back(task);
  return result;
}

int MSTaskManager::RemoveTask(const MSThreadTask* task) {
  const std::lock_guard lock(mLock);
  std::erase_if(mTasks, [task](const Task& listed) { return listed.get() == task; });
  mChanged.notify_all();
  return 0;
}

int MSTaskManager::StopAllTasks() {
  std::unique_lock lock(mLock);
  mStopping = true;
  mChanged.notify_all();
  // A copy, since ending tasks need mLock in RemoveTask and shorten the list meanwhile.
  const std::vector<Task> running = mTasks;
  lock.unlock();
  for (const Task& task : running) {
    if (!task->AbortRequested({})) task->Stop(false);
  }
  lock.lock();
  mChanged.wait(lock, [this] { return mTasks.empty(); });
  return 0;
}

int MSTaskManager::ResetStopping() {
  const std::lock_guard lock(mLock);
  mStopping = false;
  return 0;
}

}  // namespace multiscreen
