/*
 * Runs Boost.Asio loops on a group of threads. init() creates the loops with work guards that keep
 * idle ones from returning, start() spreads the threads over them, stop() ends or drains them, and
 * fini() empties the pool so that init() can begin again. The state is checked on the way, so
 * start() and fini() do nothing when called out of turn. Each thread stays in serve(), which goes
 * back to its loop after an exception from a handler.
 */
#include "common/xo/runtime/io_service_pool.h"

#include <algorithm>
#include <boost/format.hpp>
#include <boost/system/error_code.hpp>
#include <exception>
#include <string>
#include <utility>

#include "common/xo/runtime/log_manager.h"
#include "common/xo/runtime/system_info.h"

namespace xo::common {
namespace {
/// Holds nothing of the pool, which may be gone before its threads.
void serve(boost::asio::io_service& service, const char* kind, const std::string& pool,
           bool verbose) {
  // This also renames a thread that came in through run().
  utils::set_thread_name(pthread_self(), pool.c_str());
  if (verbose) {
    logger().log(LM_DEBUG, "%s::(%s) thread(id = %d) started\n", kind, pool.c_str(),
                 static_cast<int>(utils::get_current_thread_id()));
  }
  // After an exception the loop may simply be run again: a restart could undo a stop.
  for (;;) {
    try {
      service.run();
      // A normal return means that the loop was stopped or has run out of work.
      return;
    } catch (const boost::system::error_code& error) {
      // Reached by a bare error_code that was thrown; a system_error derives from std::exception
      // and is caught below.
      logger().log(LM_ERROR,
                   "%s::run(%s):io service throw a system::error exeception,ignored %d, %s\n", kind,
                   pool.c_str(), error.value(), error.message().c_str());
    } catch (const std::exception& error) {
      logger().log(LM_ERROR, "%s::run(%s):io service throw a std::exeception,ignored %s\n", kind,
                   pool.c_str(), error.what());
    } catch (...) {
      // An interrupted boost thread ends up here too, since boost::thread_interrupted has no
      // std::exception base. stop() stops the loops before it interrupts, so the next run()
      // returns at once.
      logger().log(LM_ERROR, "%s::run(%s):io service throw a exeception,ignored\n", kind,
                   pool.c_str());
    }
  }
}
}  // namespace

// The log must let go while the loops still exist, or it could post to one that is destroyed.
Io_Service_Pool::~Io_Service_Pool() { leave_log(); }

int Io_Service_Pool::init(int threads, int /*spare*/, int io_services, const char* name) {
  if (state() != FINISHED) return -1;
  const std::scoped_lock lock(m_lock);
  state(INITIALIZING);
  if (name) this->name(name);
  m_threadCount = threads;
  m_serviceCount = io_services;
  m_next = 0;
  // 3 threads and 2 loops asked for give 2 loops, 1 and 4 give 1, and 0 and 5 give 1 for callers
  // of run(). With no loops asked for there are none.
  for (int i = 0; i < std::min(std::max(1, threads), io_services); ++i) {
    m_services.push_back(std::make_shared<io_service>(threads));
    m_works.push_back(boost::asio::make_work_guard(*m_services.back()));
  }
  state(INITIALIZED);
  return 0;
}

int Io_Service_Pool::start() {
  if (state() != INITIALIZED) return 0;
  state(STARTING);
  const std::string pool = name();
  if (m_services.empty()) {
    logger().log(LM_ERROR, "%s::start(%s): error config,%d thread(s) and %d io service(s)\n",
                 m_kind, pool.c_str(), m_threadCount, m_serviceCount);
    // The state stays STARTING; the return value doesn't tell this case from success.
    return 0;
  }
  // Set before the first thread exists, so a handler that runs at once already finds the pool
  // started.
  state(STARTED);
  const bool verbose = m_flags & VERBOSE;
  {
    const std::scoped_lock lock(m_lock);
    m_next = 0;
    for (int i = 0; i < m_threadCount; ++i) {
      // Threads take the loops in turn: of 3 threads on 2 loops, the first and third share loop 0.
      // Each holds its own reference to the loop and a copy of the name, so it can outlast the
      // pool.
      m_threads.emplace_back([service = m_services[i % m_services.size()], kind = m_kind, pool,
                              verbose] { serve(*service, kind, pool, verbose); });
      m_handles.push_back(m_threads.back().native_handle());
    }
  }
  if (verbose) {
    logger().log(LM_DEBUG, "%s::start(%s): %zu thread(s) and %zu io service(s) started\n", m_kind,
                 pool.c_str(), m_threads.size(), m_services.size());
  }
  return 0;
}

int Io_Service_Pool::run() {
  // Only the reference is taken under the lock; serving under it would block everybody else until
  // the pool stops.
  std::shared_ptr<io_service> service;
  {
    const std::scoped_lock lock(m_lock);
    if (m_services.empty()) return 0;
    service = m_services.front();
  }
  return run(std::move(service));
}

int Io_Service_Pool::run(std::shared_ptr<io_service> service) {
  if (state() == STARTED) serve(*service, m_kind, name(), m_flags & VERBOSE);
  return 0;
}

boost::asio::io_service* Io_Service_Pool::get_io_service(int) {
  const std::scoped_lock lock(m_lock);
  if (m_services.empty()) return nullptr;
  // The pool keeps ownership. With 3 loops the callers get 0, 1, 2, 0 and so on.
  io_service* const service = m_services[m_next].get();
  m_next = (m_next + 1) % m_services.size();
  return service;
}

// Returns 0 even without a loop, so callers have to test the pointer.
int Io_Service_Pool::get_io_service(io_service*& out, int hint) {
  out = get_io_service(hint);
  return 0;
}

int Io_Service_Pool::stop(int flags) {
  if (state() == STOPPING || state() == STOPPED) return 0;
  state(STOPPING);
  try {
    if (m_flags & VERBOSE) {
      std::ostringstream text;
      logger().log(LM_DEBUG, "%s::stop: %s", m_kind, dump(text, 0).str().c_str());
    }
    // Without their guards the loops return once their queues are empty, which is all that FINISH
    // needs.
    m_works.clear();
    if (!(flags & FINISH)) {
      // The loops are stopped before the threads are interrupted, or serve() would run them again
      // after the interruption.
      for (const auto& service : m_services) service->stop();
      for (auto& thread : m_threads) thread.interrupt();
    }
    // The time limit wins over the other flags: 5, WAIT with WAIT_A_SECOND, waits 1000 ms for each
    // thread in turn, so three stuck threads take about 3 seconds.
    if (flags & (WAIT | FINISH | WAIT_A_SECOND)) wait(flags & WAIT_A_SECOND ? 1000 : -1);
    // Threads that are still running go on alone; for joined ones this does nothing.
    for (auto& thread : m_threads) thread.detach();
  } catch (...) {
    logger().log(LM_ERROR, "%s::stop(%s): throw a exeception,ignored\n", m_kind, name());
  }
  // Lines the log has queued for a stopped loop would stay unwritten; leaving writes them on this
  // thread.
  leave_log();
  state(STOPPED);
  return 0;
}

int Io_Service_Pool::wait(int milliseconds) {
  for (auto& thread : m_threads) {
    if (milliseconds < 0) {
      thread.join();
    } else {
      thread.try_join_for(boost::chrono::milliseconds(milliseconds));
    }
  }
  return 0;
}

int Io_Service_Pool::fini() {
  if (state() != STOPPED) return 0;
  m_threads.clear();
  m_works.clear();
  decltype(m_services) services;  // go after the lock: what they still hold may call the pool
  const std::scoped_lock lock(m_lock);
  // Cleared under the lock because a dump from another thread may be walking through them.
  m_handles.clear();
  m_services.swap(services);
  state(FINISHED);
  return 0;
}

/// The log may be written on one of the io_services: from now on it does without.
void Io_Service_Pool::leave_log() {
  for (const auto& service : m_services) logger().leave(*service);
}

std::ostringstream& Io_Service_Pool::dump(std::ostringstream& out, int level) {
  const std::scoped_lock lock(m_lock);
  uint64_t total = 0;
  for (const pthread_t handle : m_handles) {
    utils::ThreadTime time;
    const bool known = utils::get_thread_time(handle, time) == 0;
    total += time.user + time.kernel;
    // Level 0 leaves out the lines for the threads but still adds up their times.
    if (level <= 0) continue;
    out << boost::format("\t%x") % handle;
    if (known) {
      out << boost::format(" total-time=%16s, user-time=%16s,  kernel-time=%16s [microseconds]\n") %
                 (time.user + time.kernel) % time.user % time.kernel;
    } else {
      out << " ERROR\n";
    }
  }
  out << boost::format(
             " name=%12s, thread-count=%3d, ios-count=%3d total-time=%16s microseconds\n") %
             name() % m_handles.size() % m_services.size() % total;
  return out;
}

}  // namespace xo::common
