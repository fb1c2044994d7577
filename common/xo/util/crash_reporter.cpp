#include "common/xo/util/crash_reporter.h"

#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <cstring>
#include <sstream>

#include "common/osal/whole_file.h"

namespace xo::utils {
namespace {

// A stored report is this word, the process's name, the signal and its code, each on a line of its
// own, and then the backtrace.
constexpr std::string_view kMagic = "crash-report-1";
constexpr int kFatalSignals[] = {SIGABRT, SIGBUS, SIGFPE, SIGILL, SIGSEGV, SIGSYS, SIGTRAP};
constexpr int kMaxFrames = 128;

// All that the handler needs, as it must not allocate. Never destroyed.
struct Prepared {
  std::string file;
  std::string head;
  struct sigaction previous[NSIG] = {};
  char stack[128 * 1024] = {};
  std::atomic_flag writing = {};
};
Prepared* gPrepared = nullptr;

bool WriteText(int file, std::string_view text) {
  return write(file, text.data(), text.size()) == std::ssize(text);
}

bool WriteNumber(int file, int number) {
  char digits[16];
  const char* const end = std::to_chars(std::begin(digits), std::end(digits), number).ptr;
  return WriteText(file, {digits, end}) && WriteText(file, "\n");
}

void WriteReport(int signal, int code) {
  const int file = open(gPrepared->file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
  if (file < 0) return;
  if (WriteText(file, gPrepared->head) && WriteNumber(file, signal) && WriteNumber(file, code)) {
    void* frames[kMaxFrames];
    backtrace_symbols_fd(frames, backtrace(frames, kMaxFrames), file);
  }
  close(file);
}

void OnFatalSignal(int signal, siginfo_t* info, void*) {
  if (!gPrepared->writing.test_and_set()) WriteReport(signal, info->si_code);
  sigaction(signal, &gPrepared->previous[signal], nullptr);
  raise(signal);
}

std::error_code LastError() { return {errno, std::generic_category()}; }

}  // namespace

std::optional<crash_report> crash_report::parse(const std::string& data) {
  std::istringstream in(data);
  std::string magic;
  crash_report report;
  if (!std::getline(in, magic) || magic != kMagic || !std::getline(in, report.processName) ||
      !(in >> report.signal >> report.signalCode)) {
    return std::nullopt;
  }
  std::getline(in >> std::ws, report.backtrace, '\0');
  return report;
}

std::string crash_report::format_as_text() const {
  const char* const name = sigabbrev_np(signal);
  return "Process: " + processName + "\nSignal: " + std::to_string(signal) + " (SIG" +
         (name ? name : "?") + ")\nCode: " + std::to_string(signalCode) + "\n\nBacktrace:\n" +
         backtrace;
}

bool crash_reporter::has_pending_report() const {
  std::error_code ignored;
  return std::filesystem::exists(mFile, ignored);
}

std::optional<std::string> crash_reporter::load_pending_report(std::error_code& error) const {
  auto data = ReadWholeFile(mFile);
  if (!data) error = LastError();
  return data;
}

void crash_reporter::purge_pending_report() const {
  std::error_code ignored;
  std::filesystem::remove(mFile, ignored);
}

std::error_code crash_reporter::enable(const std::string& processName) const {
  if (gPrepared) return std::make_error_code(std::errc::device_or_resource_busy);
  gPrepared = new Prepared{mFile.string(), std::string(kMagic) + "\n" + processName + "\n"};
  void* frame = nullptr;
  backtrace(&frame, 1);  // its first call loads a library, which a handler must not

  const stack_t stack{gPrepared->stack, 0, sizeof(gPrepared->stack)};
  if (sigaltstack(&stack, nullptr) != 0) return LastError();
  struct sigaction action = {};
  action.sa_sigaction = OnFatalSignal;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  for (const int signal : kFatalSignals) {
    if (sigaction(signal, &action, &gPrepared->previous[signal]) != 0) return LastError();
  }
  return {};
}

void crash_reporter::disable() {
  if (!gPrepared) return;
  for (const int signal : kFatalSignals) sigaction(signal, &gPrepared->previous[signal], nullptr);
}

}  // namespace xo::utils
