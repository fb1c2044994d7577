#pragma once

#include <atomic>
#include <boost/asio/io_service.hpp>
#include <cstdint>
#include <deque>
#include <fstream>
#include <functional>
#include <future>
#include <mutex>
#include <string>

#include "common/xo/runtime/module.h"
#include "common/xo/runtime/singleton.h"

namespace xo::common {

/// Bits that may be combined.
using Log_Priority = int;
enum : Log_Priority {
  LM_DEBUG = 0x01,
  LM_INFO = 0x02,
  LM_WARNING = 0x04,
  LM_ERROR = 0x08,
  LM_RAW = 0x20,          // no prefix
  LM_STDOUT_ONLY = 0x40,  // neither in the log file nor in the memory log
};

/// Writes the process's log, and with it the replies and notifications for the application, which
/// takes every line on standard output that begins with "{" for one of them. These are LM_RAW texts
/// of one JSON object in one line. All other texts are changed where they could pass for one.
///
/// Nothing is logged before a priority mask is set. Any thread may log. Lines come out whole and in
/// the order of the calls, also when the output moves from one thread to another.
class Log_Manager : public Module {
 public:
  static constexpr bool kOutlivesExit = true;  // threads and destructors log until the very end

  enum Destination {
    STDOUT = 0x001,  // the log file too, when it is open
    APPEND = 0x002,  // continues the log file instead of emptying it
    FILE = 0x004,
    SYSLOG = 0x008,  // this and the next have no output yet
    DEBUGER = 0x010,
    MEM = 0x020,
    DEBUG_SERVER = 0x040,
    ASYNC = 0x080,  // writes on the thread of the io_service
    CUSTOM = 0x100,
  };
  enum Format { PRIORITY = 0x01, TIME = 0x02, THREAD = 0x08 };

  void priority_mask(int mask) { m_priorities = mask; }
  void destination_mask(int mask) { m_destinations = mask; }
  void format_mask(int mask) { m_format = mask; }
  /// For the next opening. Relative to the working directory.
  void logfile(const std::string& name);

  /// Opens the log file.
  int init(int argc, char** argv) override;
  /// Later lines are written by those who log them, and not to the file.
  int fini() override;

  /// The text brings its own line end. -1 when the mask rejects the priority.
  [[gnu::format(printf, 3, 4)]] virtual int log(Log_Priority priority, const char* format, ...);
  /// Writes nothing.
  virtual int log(Log_Priority priority, const wchar_t* format, ...);

  /// Whose thread writes with ASYNC; not owned. Null: the callers write, first what is still
  /// queued.
  void io_service(boost::asio::io_service* service);
  /// To be called before `service` goes. Does nothing when the output isn't there.
  void leave(const boost::asio::io_service& service);

  /// Both return 0 or -1.
  int open_logfile();
  int close_logfile();
  /// Goes on in a new file and keeps the last nine as name.1, the newest, to name.9.
  void switch_log();

  /// Writes a finished line to the outputs, at once and on the calling thread.
  void handle_output(const std::string& text, Log_Priority priority);

  /// What the memory log holds after all lines logged so far; empty when their output takes longer
  /// than a second.
  std::string get_last_log();
  /// Hands what the memory log holds now to whoever waits for it.
  void on_get_last_log(std::promise<std::string>& out);

  std::string priority_string(int priority) const;
  std::string format_mask_to_string(int /*mask*/) const { return {}; }
  std::string destination_mask_to_string(int mask) const;

 private:
  std::string prefix(Log_Priority priority) const;
  void submit(std::function<void()> output);
  void run_queue();

  std::atomic<int> m_priorities{0};
  std::atomic<int> m_destinations{0};
  std::atomic<int> m_format{0};

  std::mutex m_queueLock;  // guards the next two
  std::deque<std::function<void()>> m_queue;
  boost::asio::io_service* m_service = nullptr;

  std::recursive_mutex m_outputLock;  // held while writing; guards the rest
  std::string m_fileName;
  std::ofstream m_file;
  uint64_t m_written = 0;  // the size of the file
  std::string m_memory;
};

inline Log_Manager& logger() { return *Singleton<Log_Manager>::instance(); }

/// "debg", "info", "warn" or "erro"; "unkown" for all other values.
std::string priority_string(int priority);
std::string priority_mask_to_string(int mask);

/// Writes to standard output at once, whatever the logger's masks.
[[gnu::format(printf, 2, 3)]] void log(Log_Priority priority, const char* format, ...);

}  // namespace xo::common
