/*
 * Turns log calls into lines and writes them to standard output, a file that is rotated by size,
 * and a buffer in memory. log() filters, formats and cleans the text, then submit() queues the
 * output; run_queue() carries it out on the calling thread or, with ASYNC and an io_service set,
 * on that service. m_queueLock guards the queue and the service, m_outputLock the file and the
 * memory. Where both are held, m_outputLock is taken first, and it is taken again by nested calls,
 * so it must be recursive.
 */
#include "common/xo/runtime/log_manager.h"

#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <iostream>
#include <memory>
#include <span>
#include <string_view>
#include <utility>

#include "common/osal/printf_text.h"
#include "common/xo/runtime/system_info.h"

namespace fs = std::filesystem;

namespace xo::common {
namespace {
constexpr uint64_t kMaxFile = 100 << 20;
// Besides the current file: ".1" is the newest, ".9" the oldest.
constexpr int kOldFiles = 9;
constexpr size_t kMaxMemory = 0xFFFF;
constexpr size_t kMemoryDropped = kMaxMemory / 3;

struct BitName {
  int bit;
  const char* name;
};

// Joins the names in the order of the table, such as "|LM_DEBUG||LM_ERROR|" for two bits. Bits
// without an entry are left out.
std::string names(int mask, std::span<const BitName> bits) {
  std::string text;
  for (const auto& [bit, name] : bits) {
    if (mask & bit) text += name;
  }
  return text;
}

bool is_message(Log_Priority priority, std::string_view text) {
  using namespace std::string_view_literals;
  // Line breaks at the end don't count. Text of nothing but breaks becomes empty and is no
  // message.
  const std::string_view line = text.substr(0, text.find_last_not_of('\n') + 1);
  return (priority & LM_RAW) && line.starts_with('{') &&
         line.find_first_of("\n\r\0"sv) == line.npos;
}

// Much of what is logged comes from servers. The application ends lines at NUL, CR and LF.
std::string safe_text(Log_Priority priority, std::string text) {
  // Only a raw single line that starts with a brace passes unchanged. In other text a brace at the
  // start of a line gets a space before it, so "a\n{b" becomes "a\n {b" and can't be taken for a
  // message.
  if (is_message(priority, text)) return text;
  std::string safe;
  safe.reserve(text.size() + 1);
  // Makes the first character count as the start of a line.
  char last = '\n';
  for (const char c : text) {
    if (c == '{' && last == '\n') safe += ' ';
    safe += c == '\r' || c == '\0' ? ' ' : c;
    last = c;
  }
  return safe;
}
}  // namespace

// The name is used when the file is opened, so it should be set before init().
void Log_Manager::logfile(const std::string& name) {
  const std::scoped_lock lock(m_outputLock);
  m_fileName = name;
}

int Log_Manager::init(int, char**) {
  if (state() != FINISHED) return 0;
  state(INITIALIZING);
  name("log");
  const std::scoped_lock lock(m_outputLock);
  // With a name set, standard output alone is enough to have the file written too.
  if (!m_fileName.empty() && m_destinations & (STDOUT | FILE)) open_logfile();
  state(INITIALIZED);
  return 0;
}

int Log_Manager::fini() {
  // First, so that lines still waiting in the queue reach the file before it is closed.
  io_service(nullptr);
  close_logfile();
  state(FINISHED);
  return 0;
}

// Returns -1 for a priority that is masked out. A 0 means that the line was accepted, not that it
// has been written.
int Log_Manager::log(Log_Priority priority, const char* format, ...) {
  if (!(priority & m_priorities)) return -1;
  va_list arguments;
  va_start(arguments, format);
  std::string line = safe_text(priority, prefix(priority) + PrintfText(format, arguments));
  va_end(arguments);
  // The finished text is moved into the queue, because the caller's arguments may be gone when
  // another thread writes it.
  submit([this, line = std::move(line), priority] { handle_output(line, priority); });
  return 0;
}

int Log_Manager::log(Log_Priority, const wchar_t*, ...) { return 0; }

std::string Log_Manager::prefix(Log_Priority priority) const {
  const int format = m_format;
  // Raw lines get no prefix, which keeps a message's brace in first place.
  if (priority & LM_RAW || format == 0) return {};
  std::string text = "[";
  const auto add = [&text](const std::string& part) {
    // The opening bracket is one character, so a longer text already has a part and needs a space:
    // "[erro 1234] ".
    if (text.size() > 1) text += ' ';
    text += part;
  };
  if (format & PRIORITY) add(priority_string(priority));
  if (format & TIME) add(time::time_to_string(std::time(nullptr)));
  if (format & THREAD) add(std::to_string(static_cast<int32_t>(utils::get_current_thread_id())));
  return text + "] ";
}

void Log_Manager::submit(std::function<void()> output) {
  {
    // Held through the post as well, so that the service can't be taken away between the test and
    // its use.
    const std::scoped_lock lock(m_queueLock);
    m_queue.push_back(std::move(output));
    if (m_service && m_destinations & ASYNC) {
      m_service->post([this] { run_queue(); });
      return;
    }
  }
  // Called after m_queueLock is released: run_queue() takes m_outputLock first, and the opposite
  // order here could deadlock. The caller may also write lines that others have queued.
  run_queue();
}

void Log_Manager::run_queue() {
  // Held until the line is written, so that nobody overtakes it.
  const std::scoped_lock writing(m_outputLock);
  for (;;) {
    std::function<void()> output;
    {
      const std::scoped_lock lock(m_queueLock);
      // Usual for a posted call whose line was already written by an earlier one.
      if (m_queue.empty()) return;
      output = std::move(m_queue.front());
      m_queue.pop_front();
    }
    // Runs without m_queueLock, so other threads can queue lines while this one waits for the
    // disk.
    output();
  }
}

void Log_Manager::io_service(boost::asio::io_service* service) {
  {
    const std::scoped_lock lock(m_queueLock);
    m_service = service;
  }
  // Calls posted to the former service may never run, so what they were meant to write is written
  // here.
  if (!service) run_queue();
}

void Log_Manager::leave(const boost::asio::io_service& service) {
  {
    const std::scoped_lock lock(m_queueLock);
    // The log may be using another pool's service, which must stay in place.
    if (m_service != &service) return;
  }
  io_service(nullptr);
}

void Log_Manager::handle_output(const std::string& text, Log_Priority priority) {
  const std::scoped_lock lock(m_outputLock);
  if (m_destinations & STDOUT) {
    fwrite(text.data(), 1, text.size(), stdout);
    fflush(stdout);
  }
  if (priority & LM_STDOUT_ONLY) return;
  if (m_destinations & (STDOUT | FILE) && m_file.is_open()) {
    if (m_file << text << std::flush) {
      // Counts only what was written, and the limit is tested afterwards, so a file can exceed it
      // by its last line.
      m_written += text.size();
    } else {
      m_file.clear();  // the disk may have room again for the next line
    }
    if (m_written >= kMaxFile) switch_log();
  }
  if (m_destinations & MEM) {
    m_memory += text;
    // Drops the oldest 21845 bytes at once, so 65600 become 43755 and the next lines fit without
    // another copy.
    if (m_memory.size() > kMaxMemory) m_memory = m_memory.substr(kMemoryDropped, kMaxMemory + 1);
  }
}

int Log_Manager::open_logfile() {
  const std::scoped_lock lock(m_outputLock);
  if (m_file.is_open()) return 0;
  m_file.open(m_fileName, m_destinations & APPEND ? std::ios::app : std::ios::trunc);
  std::error_code unknown;
  // An appended file brings its old content along, which counts towards the limit. If the size
  // can't be read, counting starts at 0.
  const uint64_t size = fs::file_size(m_fileName, unknown);
  m_written = unknown ? 0 : size;
  if (m_file.is_open()) return 0;
  std::cerr << "open log file error: " << m_fileName << std::endl;
  return -1;
}

int Log_Manager::close_logfile() {
  const std::scoped_lock lock(m_outputLock);
  if (!m_file.is_open()) return 0;
  m_file.close();
  // Closing flushes, so a write that fails this late shows up in the state of the stream.
  return m_file ? 0 : -1;
}

void Log_Manager::switch_log() {
  const std::scoped_lock lock(m_outputLock);
  const auto file = [this](int age) {
    return age == 0 ? m_fileName : m_fileName + "." + std::to_string(age);
  };
  std::error_code ignored;
  close_logfile();
  fs::remove(file(kOldFiles), ignored);
  // Goes from the oldest to the newest so that each target name is already free: ".8" becomes
  // ".9", and at last the current file becomes ".1". Gaps are normal while there are few files, so
  // errors are ignored.
  for (int age = kOldFiles; age > 0; --age) fs::rename(file(age - 1), file(age), ignored);
  open_logfile();
}

std::string Log_Manager::get_last_log() {
  // Shared with the queued call, which may still run after this function has given up waiting and
  // returned an empty text.
  const auto out = std::make_shared<std::promise<std::string>>();
  // Goes through the same queue as the lines, so the text includes all that were submitted before.
  submit([this, out] { on_get_last_log(*out); });
  auto text = out->get_future();
  return text.wait_for(std::chrono::seconds(1)) == std::future_status::ready ? text.get() : "";
}

void Log_Manager::on_get_last_log(std::promise<std::string>& out) {
  const std::scoped_lock lock(m_outputLock);
  out.set_value(m_memory);
}

std::string Log_Manager::priority_string(int priority) const {
  return common::priority_string(priority);
}

std::string Log_Manager::destination_mask_to_string(int mask) const {
  static constexpr BitName kNames[] = {{STDOUT, "|STDOUT|"},   {FILE, "|FILE|"},
                                       {MEM, "|MEM|"},         {SYSLOG, "|SYSLOG|"},
                                       {DEBUGER, "|DEBUGER|"}, {DEBUG_SERVER, "|DEBUG_SERVER|"},
                                       {CUSTOM, "|CUSTOM|"}};
  return names(mask, kNames);
}

std::string priority_string(int priority) {
  switch (priority) {
    case LM_DEBUG:
      return "debg";
    case LM_INFO:
      return "info";
    case LM_WARNING:
      return "warn";
    case LM_ERROR:
      return "erro";
    default:
      return "unkown";
  }
}

std::string priority_mask_to_string(int mask) {
  static constexpr BitName kNames[] = {{LM_DEBUG, "|LM_DEBUG|"},
                                       {LM_INFO, "|LM_INFO|"},
                                       {LM_WARNING, "|LM_WARNING|"},
                                       {LM_ERROR, "|LM_ERROR|"}};
  return names(mask, kNames);
}

// Writes straight to standard output, without the manager's masks, queue or file. The text is
// cleaned in the same way.
void log(Log_Priority priority, const char* format, ...) {
  std::string text = priority & LM_RAW ? "" : "[" + priority_string(priority) + "] ";
  va_list arguments;
  va_start(arguments, format);
  text = safe_text(priority, text + PrintfText(format, arguments));
  va_end(arguments);
  fwrite(text.data(), 1, text.size(), stdout);
}

}  // namespace xo::common
