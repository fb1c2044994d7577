#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <ostream>
#include <string>
#include <tuple>
#include <vector>

#include "daemon/task/daemon_lines.h"
#include "daemon/task/source.h"
#include "daemon/task/task_codes.h"
#include "daemon/task/task_host.h"

struct cJSON;

namespace mxget {

/// One download: owns its source, keeps its status and tells the application about both.
///
/// `timer` runs on the main pool; any thread may call the rest. The task's lock comes before the
/// source's: a source that holds its own may use the errors, the notifications and the reports, and
/// may read the status, but must not set it.
class download_context : public std::enable_shared_from_this<download_context> {
 public:
  static std::shared_ptr<download_context> create_download_context(task_host& host);
  /// A task that is DL_ERRONEOUS when no source accepts the URL.
  static std::shared_ptr<download_context> create_download_context(task_host& host,
                                                                   const std::string& url,
                                                                   bool encrypt);
  virtual ~download_context() = default;

  /// The step of every second; does nothing for another interval than 1000.
  virtual int timer(int64_t milliseconds);
  /// Takes the status from the source's state, as each step does. For the main pool.
  void follow_source();
  virtual int dump(std::vector<std::string>& words, std::ostream& out);

  /// Both answer kNotNow when the status doesn't allow them.
  int start();
  int pause();
  /// For a task that is deleted: `stop`, then `clear`, which removes its files. Neither waits.
  int stop();
  int clear();

  dl_status status() const { return mStatus; }
  /// Writes the task line too.
  void status(dl_status status);
  /// The same, but only from `expected`, so that a pause made meanwhile holds.
  bool change_status(dl_status expected, dl_status status);
  const char* status_string() const;
  /// Whether the task is on its way, or waits for its turn.
  bool has_run_permit() const;
  /// Whether it counts against the limit of concurrent tasks. One that waits for its server leaves
  /// its place to the next, and takes it back with the first bytes.
  bool takes_slot() const;
  bool should_terminate() const { return mStatus == DL_SUCCEEDED; }
  /// Whether the task is being deleted.
  bool stopped() const { return mStopped; }
  /// Whether the source may begin a transfer now.
  bool may_download() const;

  task_host& host() const { return mHost; }
  /// Null when no source accepted the URL.
  const std::shared_ptr<source>& get_source() const { return mSource; }
  uint64_t id() const { return mId; }
  void id(uint64_t id) { mId = id; }
  /// Set before each tick: whether the tasks ahead of this one have left it a slot.
  void run_slot(bool granted) { mRunSlot = granted; }

  /// Anything but 0 fails the source at its next tick.
  int error_code() const { return mErrorCode; }
  void error_code(int code) { mErrorCode = code; }
  /// Takes one of the constants of task_codes.h.
  void error_class(const char* code) { mErrorClass = code; }
  bool error_reported() const { return mErrorReported; }
  /// True at the fourth failure in a row, when the task is to fail.
  [[nodiscard]] bool count_connection_failure();
  void reset_connection_failures();

  /// These fill `*node`, which they create when it is null; the caller deletes it.
  int status_info(cJSON** node) const;
  int progress_info(cJSON** node);
  int simple_info(cJSON** node) const;
  int cache_info(cJSON** node) const;
  int error_info(cJSON** node, const std::string& description) const;
  int connect_info(cJSON** node, int itype, const std::string& address,
                   const step_result& result) const;

  void print_info();
  void notify_error(const std::string& description);
  /// Writes nothing when it would repeat the last such line.
  void notify_connect(int itype, const std::string& address, const step_result& result);

  /// Records for the statistics collector; only for a task with a source.
  void report_ups_data(const std::string& unused, const std::string& logType) const;
  void report_ups_error(const std::string& errorClass, int code, const std::string& url) const;
  void report_ckey_err(const std::string& message, const std::string& vid) const;

 private:
  explicit download_context(task_host& host) : mHost(host) {}

  void begin_download();

  task_host& mHost;
  std::shared_ptr<source> mSource;  // set once, at creation
  std::atomic<uint64_t> mId{0};

  // Held for each change of status together with its line, so that the lines keep their order.
  mutable std::recursive_mutex mLock;
  std::atomic<dl_status> mStatus{DL_INITIAL};
  int64_t mLastOffset = 0;

  std::atomic<bool> mRunSlot{false};
  std::atomic<bool> mStopped{false};
  bool mHeld = false;  // the source was told to hold on for want of a slot; main pool only

  std::atomic<int> mErrorCode{0};
  std::atomic<const char*> mErrorClass{" "};
  std::atomic<bool> mErrorReported{false};

  std::mutex mConnectionLock;  // guards the rest
  int mConnectionFailures = 0;
  std::tuple<int, std::string, step_result> mLastConnect;
};

}  // namespace mxget
