#pragma once

#include <functional>
#include <memory>

namespace kit {

// Runs tasks one after another, in order, on threads of a pool. Tasks given before the queue goes
// away still run. Any thread may give tasks.
class SerialQueue {
 public:
  // What finishTasks() does with those that are left.
  enum class AtEnd { kFinish, kLeave };

  // Tasks that may wait for the network are to be left.
  explicit SerialQueue(AtEnd atEnd = AtEnd::kFinish);

  void async(std::function<void()> task);
  // Waits until the task is done. Never call it from a task of the same queue.
  void sync(const std::function<void()>& task);

 private:
  struct State;
  static void run(State& state);

  std::shared_ptr<State> mState;
};

// Waits, though not for ever, until the queues have done their tasks, so that what they write is on
// the disk, and none meets a Qt that goes. The application object's end calls it too.
void finishTasks();

// Runs the task on the main thread, later, also when called there. Tasks run in the order given.
// Any thread may call it. Tasks that still wait when the application ends never run.
void postToMain(std::function<void()> task);

// Runs the task on the main thread and waits until it is done; at once when already there.
// Never call it with a lock held, nor from a thread that the main thread may be waiting for.
void syncOnMain(const std::function<void()>& task);

}  // namespace kit
