/*
 * Hands tasks from any thread to the one that runs them, smallest priority number first, with a
 * null task as the end mark.
 */
#include "media/libnetcache/extcache/task_queue.h"

#include <mutex>
#include <utility>

void task_queue_t::push(std::unique_ptr<task_t> task) {
  {
    const std::scoped_lock lock(m_lock);
    const int32_t priority = task->priority();
    m_tasks.emplace(priority, std::move(task));
  }
  m_changed.SignalAll();
}

void task_queue_t::wait() {
  CCondition::Lock lock(m_lock);
  m_changed.Wait(lock, [this] { return m_tasks.empty() && !m_busy; });
}

std::unique_ptr<task_t> task_queue_t::take() {
  CCondition::Lock lock(m_lock);
  // Coming back for more is what tells wait() that the task taken before is done.
  m_busy = false;
  m_changed.SignalAll();
  m_changed.Wait(lock, [this] { return !m_tasks.empty(); });
  std::unique_ptr<task_t> task = std::move(m_tasks.extract(m_tasks.begin()).mapped());
  m_busy = task != nullptr;
  return task;
}

void task_queue_t::stop() {
  {
    const std::scoped_lock lock(m_lock);
    m_tasks.clear();
    m_tasks.emplace(0, nullptr);
  }
  m_changed.SignalAll();
}
