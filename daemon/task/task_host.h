#pragma once

#include <functional>
#include <memory>
#include <string>

namespace boost::asio {
class io_context;
}

namespace mxget {

class source;

enum VER_INFO { APP_VERSION, OS_VERSION, PID_VALUE };

struct auth_tokens {
  std::string auth_mvtk;
  std::string auth_stoken;
  std::string auth_ptoken;
};

/// What tasks and their sources need of the daemon's global context. It outlives them and their
/// worker threads. Any thread may call.
class task_host {
 public:
  enum class source_kind { main_service, sister_service };

  virtual std::shared_ptr<source> make_source(source_kind kind) = 0;

  /// Of the main pool, for sockets and timers; only for those who run on that pool.
  virtual boost::asio::io_context& io_service() = 0;
  /// Both drop the job once the daemon stops, so a worker that ends late touches no pool.
  virtual void post_to_main(std::function<void()> job) = 0;
  virtual void post_to_merge(std::function<void()> job) = 0;

  /// Whether the application still takes note of what tasks tell.
  virtual bool is_heard() const { return true; }

  virtual auth_tokens auth_info() const = 0;
  virtual std::string addition_info(VER_INFO which) const = 0;
  /// The client key for a play-info request, and the values that it covers. A result that is
  /// empty or contains "er" is a failure.
  virtual std::string get_ups_ckey(const std::string& vid, std::string& timeStamp,
                                   std::string& clientIp, std::string& deviceId) = 0;

  /// Both queue a record for the statistics collector and return at once.
  virtual void report_mac_ups_to_corva(const std::string& query) = 0;
  virtual void report_mac_down_error_to_corva(const std::string& query) = 0;

 protected:
  virtual ~task_host() = default;
};

}  // namespace mxget
