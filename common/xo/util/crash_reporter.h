#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <system_error>

namespace xo::utils {

struct crash_report {
  /// Nothing for data that is no report.
  static std::optional<crash_report> parse(const std::string& data);
  std::string format_as_text() const;

  std::string processName;
  int signal = 0;
  int signalCode = 0;  // the system's reason for the signal
  std::string backtrace;
};

/// Stores a report when a fatal signal ends the process, and offers it to the next run.
class crash_reporter {
 public:
  explicit crash_reporter(std::filesystem::path file) : mFile(std::move(file)) {}

  bool has_pending_report() const;
  std::optional<std::string> load_pending_report(std::error_code& error) const;
  void purge_pending_report() const;

  /// To be called once in a process, and before other threads may crash. Only the
  /// calling thread survives an overflow of its stack long enough for a report.
  std::error_code enable(const std::string& processName) const;
  /// Gives the signals back to the handlers that they had before.
  static void disable();

 private:
  const std::filesystem::path mFile;
};

}  // namespace xo::utils
