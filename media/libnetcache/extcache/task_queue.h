#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "common/osal/osal.h"

class extblock_manager_t;

// A piece of work for a block manager's thread.
class task_t {
 public:
  virtual ~task_t() = default;
  virtual int32_t priority() const = 0;  // the smallest number runs first
  virtual void process(extblock_manager_t& manager) = 0;
};

// Any thread may call all but take(), which is for the one that runs the tasks.
class task_queue_t {
 public:
  void push(std::unique_ptr<task_t> task);
  // Waits until all tasks are done.
  void wait();
  // Waits for a task. Null once the queue has been stopped.
  std::unique_ptr<task_t> take();
  // Drops the tasks that wait.
  void stop();

 private:
  CMutex m_lock;                                            // guards the next two
  std::multimap<int32_t, std::unique_ptr<task_t>> m_tasks;  // by priority; null for the end
  bool m_busy = false;                                      // with the task taken last
  CCondition m_changed;
};
