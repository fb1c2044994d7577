#pragma once

#include <pthread.h>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_service.hpp>
#include <boost/thread/thread.hpp>
#include <cstddef>
#include <memory>
#include <mutex>
#include <vector>

#include "common/xo/runtime/module.h"

namespace xo::common {

/// A named set of io_services, kept busy until the pool stops, and of threads that run one of them
/// each. Any thread may ask for an io_service or a dump; the rest is for the owner.
class Io_Service_Pool : public Module {
 public:
  using io_service = boost::asio::io_service;

  enum Flags { VERBOSE = 1 };
  enum Stop {
    WAIT = 1,           // for the threads to end
    FINISH = 2,         // waits too, and lets all handlers run that are queued
    WAIT_A_SECOND = 4,  // for each thread at most
  };

  /// Threads that still run a handler go on without the pool.
  ~Io_Service_Pool() override;

  using Module::init;
  /// -1 unless FINISHED. There are at most as many io_services as threads, but one without threads.
  int init(int threads, int spare, int io_services, const char* name);
  int start() override;
  /// Without FINISH, queued handlers are dropped and threads interrupted: a running handler ends at
  /// its next boost::this_thread sleep or other interruption point.
  int stop(int flags) override;
  int fini() override;

  using Module::wait;
  /// Waits for each thread to end, at most this long; without limit when negative.
  int wait(int milliseconds);

  /// Runs the first io_service on the calling thread too.
  int run() override;
  /// What each thread of the pool does: runs the io_service until that is stopped or out of work,
  /// whatever its handlers throw. Does nothing unless STARTED.
  int run(std::shared_ptr<io_service> service);

  /// They take turns. Null when there is none. The hint is not used.
  io_service* get_io_service(int hint = 0);
  int get_io_service(io_service*& out, int hint);

  using Module::dump;
  /// Processor times: the sum, and above level 0 those of each thread.
  std::ostringstream& dump(std::ostringstream& out, int level) override;

 protected:
  /// `kind` begins the pool's log lines.
  Io_Service_Pool(const char* kind, int flags) : m_kind(kind), m_flags(flags) {}

 private:
  using Work = boost::asio::executor_work_guard<io_service::executor_type>;

  void leave_log();

  const char* const m_kind;
  const int m_flags;

  std::mutex m_lock;  // the owner holds it to change the next three, others to use them
  std::vector<std::shared_ptr<io_service>> m_services;
  std::vector<pthread_t> m_handles;  // of the threads
  size_t m_next = 0;

  // For the owner only.
  std::vector<Work> m_works;
  std::vector<boost::thread> m_threads;
  int m_threadCount = 0;
  int m_serviceCount = 0;
};

class Mpm : public Io_Service_Pool {
 public:
  explicit Mpm(int flags) : Io_Service_Pool("Mpm", flags) {}
};

}  // namespace xo::common

namespace npcommon {

class iosm : public xo::common::Io_Service_Pool {
 public:
  explicit iosm(int flags) : Io_Service_Pool("iosm", flags) {}
};

}  // namespace npcommon
