#pragma once

#include <array>
#include <atomic>
#include <boost/asio/steady_timer.hpp>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

#include "common/xo/runtime/io_service_pool.h"
#include "common/xo/runtime/module.h"
#include "common/xo/runtime/singleton.h"
#include "daemon/net/dns_resolver.h"
#include "daemon/task/task_host.h"

struct cJSON;

namespace mxget {

class download_context;

struct command_parameters {
  std::string command;
  std::string tid;
  std::string tag;  // the client's own; comes back in the reply
};

/// Begin the reply to a command in `*reply`, which they create when it is null, and return it.
cJSON* init_command_json_tree(cJSON** reply, const char* command, const char* tid, const char* tag);
cJSON* init_command_json_tree(cJSON** reply, const char* command, const char* tag);

/// The daemon itself: owns its pools and its tasks, brings the other modules up and down, and
/// carries out the commands.
///
/// The life cycle is for the main thread, the tick runs on the main pool, and any thread may call
/// the rest. The table's lock comes before a task's.
class mxget_gctx : public xo::common::Module, public task_host {
 public:
  using task_ptr = std::shared_ptr<download_context>;
  static constexpr bool kOutlivesExit = true;  // nobody waits for the play-info workers

  // Life cycle

  using Module::init;
  virtual int init(std::vector<std::string>& options);
  int start() override;
  /// Returns once the daemon is to quit.
  int run() override;
  /// Transfers and merges end where they are; their files let a later run go on.
  int stop(int flags) override;
  int fini() override;
  virtual const char* version() const;
  void indicate_to_quit() {
    mQuit = true;
    mQuit.notify_all();
  }

  // Tasks

  /// The tick: hands out the run slots in the list's order, steps each task and drops those that
  /// have succeeded. Comes again after `milliseconds` when that is positive.
  virtual int handle_timeout(int64_t milliseconds);

  /// A task without a source.
  int make_download_context(task_ptr& task);
  /// -1 for an empty URL or list. Without `keep`, earlier tasks can't be found any more.
  int schedule_download(task_ptr& task, const std::string& url, bool encrypt, bool keep);
  int schedule_download(const std::string& url, bool keep);
  int schedule_download(const std::vector<std::string>& urls, int keep);
  /// 1: found; 0: created; -1: neither.
  int search_or_insert_download_context_by_resource_name(task_ptr& task, const std::string& url,
                                                         bool encrypt, bool create);
  /// 0: found or created; -1: neither.
  int search_or_insert_download_context_by_id(task_ptr& task, uint64_t id, bool create);
  int purge_download_context(task_ptr task);
  int schedule_start(const task_ptr& task);
  int schedule_pause(const task_ptr& task);
  /// Removes its files too.
  int schedule_delete(const task_ptr& task);
  /// These tasks become the whole schedule; others stay as they are until an order names them.
  int order_tasks(const std::vector<uint64_t>& ids);
  /// Of those that are waiting or downloading.
  int get_download_context_count() const;

  // Commands

  virtual int handle_command(std::vector<std::string>& words, std::ostringstream& out);
  /// Adds "resp" to `*reply`, which it creates when it is null; the caller deletes it.
  virtual int handle_command_in_json(const cJSON* request, cJSON** reply);

  /// Each fills `*reply` with one element of "resp", but for the last two, which have none.
  int handle_add_command(const command_parameters&, const cJSON* request, cJSON** reply);
  int handle_start_command(const command_parameters&, const cJSON* request, cJSON** reply);
  int handle_pause_command(const command_parameters&, const cJSON* request, cJSON** reply);
  int handle_delete_command(const command_parameters&, const cJSON* request, cJSON** reply);
  int handle_order_command(const command_parameters&, const cJSON* request, cJSON** reply);
  int set_max_concurrent_tasks_n(const command_parameters&, const cJSON* request, cJSON** reply);
  int set_max_download_speed(const command_parameters&, const cJSON* request, cJSON** reply);
  int set_max_concurrent_download_segs_n(const command_parameters&, const cJSON* request,
                                         cJSON** reply);
  int handle_connect_command(const command_parameters&, const cJSON* request, cJSON** reply);
  int set_auth_info(const command_parameters&, const cJSON* request, cJSON** reply);
  int set_addition_param(const command_parameters&, const cJSON* request, cJSON** reply);

  // For tasks and sources

  std::shared_ptr<source> make_source(source_kind kind) override;
  boost::asio::io_context& io_service() override { return *mMainPool.get_io_service(); }
  void post_to_main(std::function<void()> job) override { post(mMainPool, std::move(job)); }
  void post_to_merge(std::function<void()> job) override { post(mMergePool, std::move(job)); }
  bool is_heard() const override;
  auth_tokens auth_info() const override;
  std::string addition_info(VER_INFO which) const override;
  std::string get_ups_ckey(const std::string& vid, std::string& timeStamp, std::string& clientIp,
                           std::string& deviceId) override;
  void report_mac_ups_to_corva(const std::string& query) override;
  void report_mac_down_error_to_corva(const std::string& query) override;

 private:
  static constexpr int64_t kTickMilliseconds = 1000;
  using task_action = int (mxget_gctx::*)(const task_ptr&);

  int init_pools();
  int init_modules(std::vector<std::string>& options);
  int start_modules();
  int start_pools();
  void stop_pools();
  void post(npcommon::iosm& pool, std::function<void()> job);
  void accept_jobs(bool accept);

  void arm_timer(int64_t milliseconds);
  void insert(const task_ptr& task);
  void release_tasks();
  int handle_task_command(const command_parameters&, task_action action, cJSON** reply);

  npcommon::iosm mMainPool{npcommon::iosm::VERBOSE};       // ticks, sockets and cache writes
  npcommon::iosm mSecondaryPool{npcommon::iosm::VERBOSE};  // standard output and the log
  npcommon::iosm mMergePool{npcommon::iosm::VERBOSE};
  dns_resolver mResolver;
  xo::common::Smart_Pointer<boost::asio::steady_timer> mTimer;
  std::atomic<bool> mQuit{false};

  std::mutex mJobsLock;  // held while posting, so that the pool can't go meanwhile
  bool mAcceptsJobs = false;

  mutable std::recursive_mutex mTableLock;  // guards the next three
  std::map<uint64_t, task_ptr> mTasks;
  std::list<task_ptr> mSchedule;
  uint64_t mLastId = 0;  // never steps back: the application finds its videos by these ids

  mutable std::mutex mValuesLock;  // guards the next two
  auth_tokens mTokens;
  std::array<std::string, 3> mAdditions;  // by VER_INFO

  std::recursive_mutex mKeyLock;  // held while the signing library is loaded
};

}  // namespace mxget
