#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

namespace multiscreen {

class MSTaskManager;

// Work on a thread of its own, which keeps the task alive until it is done. Make tasks with
// make_shared. Any thread may call; the int results are 0 for success.
class MSThreadTask : public std::enable_shared_from_this<MSThreadTask> {
 public:
  using Delay = std::chrono::nanoseconds;

  virtual ~MSThreadTask() = default;

  // With a manager it waits for a slot there, and is 0 even when the task was refused.
  // An auto-destroy task is one that its maker lets go of: nobody can wait for it.
  int Start(MSTaskManager* manager, Delay delay, bool autoDestroy);
  // Returns once Run has begun.
  int StartThread();
  // Asks the task to end. -1 when told to wait for an auto-destroy task.
  int Stop(bool blocking);

  virtual void Run();
  virtual bool AbortRequested(Delay timeout);

 protected:
  virtual void Prepare() {}
  // On the thread that calls Stop.
  virtual void OnAbort() {}
  virtual void Execute() {}

 private:
  enum class Thread { kNone, kMade, kStarted, kEnded };

  void setThread(Thread state);

  MSTaskManager* mManager = nullptr;
  Delay mDelay{0};
  bool mAutoDestroy = false;

  std::mutex mLock;
  std::condition_variable mChanged;
  Thread mThread = Thread::kNone;
  bool mAbort = false;
};

// Bounds how many tasks run at a time. Any thread may call.
class MSTaskManager {
 public:
  using Task = std::shared_ptr<MSThreadTask>;

  // 0: no bound.
  explicit MSTaskManager(size_t maxTasks) : mMaxTasks(maxTasks) {}
  virtual ~MSTaskManager() { StopAllTasks(); }

  virtual int StartTask(const Task& task, MSThreadTask::Delay delay = {}, bool autoDestroy = true);
  // Waits for a free slot. -1 while stopping.
  int AddTask(const Task& task);
  // A task hands itself back when it is done.
  int RemoveTask(const MSThreadTask* task);
  // Waits for the running tasks, and refuses new ones until ResetStopping.
  int StopAllTasks();
  int ResetStopping();

 private:
  const size_t mMaxTasks;
  std::mutex mLock;
  std::condition_variable mChanged;
  std::vector<Task> mTasks;  // each holds one slot
  bool mStopping = false;
};

}  // namespace multiscreen
