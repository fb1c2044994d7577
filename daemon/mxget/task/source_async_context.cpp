#include "daemon/mxget/task/source_async_context.h"

#include <chrono>

namespace mxget {

void source_async_context::pending(bool pending) {
  std::lock_guard lock(m_lock);
  m_pending = pending;
  m_changed.notify_all();
}

int source_async_context::wait(int milliseconds) {
  const std::chrono::milliseconds limit(milliseconds < 0 ? 10 : milliseconds);
  std::unique_lock lock(m_lock);
  if (!m_changed.wait_for(lock, limit, [this] { return finished(); })) timedOut = true;
  m_signalled = false;
  return 0;
}

int source_async_context::wait() {
  std::unique_lock lock(m_lock);
  m_changed.wait(lock, [this] { return finished(); });
  m_signalled = false;
  return 0;
}

int source_async_context::wakeup() {
  std::lock_guard lock(m_lock);
  if (!m_pending) return 0;
  m_signalled = true;
  m_changed.notify_all();
  return 0;
}

}  // namespace mxget
