#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <ostream>
#include <string>
#include <vector>

#include "daemon/task/source_async_context.h"
#include "daemon/task/task_host.h"
#include "daemon/task/video_info.h"

namespace mxget {

class download_context;

extern const std::map<std::string, int> definition_lut;
/// 0 for a text that names no quality.
int stream_type_to_mv_definition(const std::string& streamType);

/// Ties a source to its task and to the daemon's pools.
class download_context_closure {
 public:
  /// Null once the task is deleted, which a worker or a merge may outlive: they then end quietly.
  std::shared_ptr<download_context> task() const { return mTask.lock(); }
  task_host& host() const { return *mHost; }

 protected:
  std::weak_ptr<download_context> mTask;
  task_host* mHost = nullptr;
};

/// Where the bytes of a task come from. Results are 0 or negative unless stated.
///
/// `timer` runs on the main pool. `open`, `read`, `check_cache` and a posted `close` wait for that
/// pool and must not be called on it. Any thread may call the rest. The task calls with its own
/// lock held, so a source that holds a lock must not change the task's status.
class source : public download_context_closure {
 public:
  enum State { IDLE, OPENING, OPENED, OPEN_FAILED, FAILED, FETCHED };
  enum Comparison { LOWER, AT_LEAST, INCOMPARABLE };

  /// Null when the URL names neither service; `out` then stays as it is.
  static source* create_source(const std::shared_ptr<download_context>& task,
                               const std::string& url, bool encrypt, std::shared_ptr<source>& out);
  virtual ~source() = default;

  virtual void desired_quality(const std::string& quality);
  virtual std::string desired_quality() const;
  virtual std::string evid() const { return {}; }
  virtual const void* vid() const { return nullptr; }
  virtual int end_of_segment() const { return mEndOfSegment; }
  virtual void end_of_segment(int flag) { mEndOfSegment = flag; }
  virtual void set_segment_nth(int /*index*/) {}
  virtual int get_segment_nth() const { return 0; }
  virtual int get_segments_n() const { return 1; }
  virtual int deduce_segment_nth(int64_t /*seconds*/) const { return 0; }
  virtual int get_segment_meta_info(int /*index*/, mvpn_video_info_ext::file&) const { return -1; }
  /// A copy, since a worker may be filling the record.
  virtual mvpn_video_info_ext get_seg_info() const { return {}; }
  virtual double seg_start_time() const { return 0; }
  virtual double seg_start_time(double seconds) { return seconds; }

  virtual int open(std::shared_ptr<source_async_open_ctx>, int /*milliseconds*/) { return 0; }
  virtual int read(char* buffer, int length, int& got);
  virtual int check_cache(int /*segment*/, int64_t /*position*/, int& /*count*/, bool) { return 0; }
  virtual int close(std::shared_ptr<source_async_close_ctx>, bool /*post*/) { return 0; }
  /// Removes the cached and temporary files.
  virtual int clear() { return 0; }
  /// Stops the transfers and keeps their data.
  virtual int hold_on(bool /*post*/) { return 0; }
  virtual int fsize(int64_t& size) const;
  virtual int ftell(int64_t& position) const;
  virtual int dump_cache_to_file() { return 0; }
  virtual int dump(std::vector<std::string>& /*words*/, std::ostream&) { return 0; }
  virtual int timer(int /*milliseconds*/) { return 0; }
  /// Whether nothing has come for some time, as the server is away.
  virtual bool awaits_server() const { return false; }
  virtual bool can_read_non_block(int /*have*/, int /*seconds*/) { return true; }
  virtual int64_t get_total_bytes() const { return 0; }
  virtual int64_t get_download_offset() const { return 0; }
  virtual bool if_local_resource() const { return false; }
  virtual bool segment_swap_filenames(std::vector<std::string>&) const { return false; }

  virtual bool overwrite_existing_destfile() const { return mOverwrite; }
  virtual void overwrite_existing_destfile(bool overwrite) { mOverwrite = overwrite; }
  /// A text that says neither yes nor no changes nothing.
  virtual void overwrite_existing_destfile(const std::string& text);
  void overwrite_existing_destfile(const char*) = delete;  // would be taken for true

  virtual void get_cache_name(std::vector<std::string>&) const {}
  /// Those that an earlier daemon's task for this video had. They are no other task's, from before
  /// the first start on.
  virtual void keep_files(const std::vector<std::string>&) {}
  virtual Comparison quality_ge(const std::string&, const std::string&) const {
    return INCOMPARABLE;
  }
  virtual int post_processing(bool /*post*/) { return 0; }
  /// Makes the merges posted so far stop and keep the segments.
  virtual void cancel_post_processing() {}

  const std::string& resource_name() const { return mResourceName; }
  bool encrypt() const { return mEncrypt; }

  State state() const { return mState; }
  void state(State state) { mState = state; }
  /// Ends OPENING, unless the source has failed meanwhile.
  void end_opening(State outcome) {
    State opening = OPENING;
    mState.compare_exchange_strong(opening, outcome);
  }

  std::string temp_folder() const;
  void temp_folder(const std::string& path);
  std::string store_name() const;
  /// The destination. -22 when it is empty.
  int store_name(const std::string& path);

  /// Selector 0 is the time of the first open, in seconds since 1970; there are no others.
  int64_t timestamp(int selector) const { return selector == 0 ? mStartTime.load() : 0; }
  void timestamp(int selector, int64_t seconds);

 protected:
  /// Takes the name as it is, for the final path of a finished file.
  void replace_store_name(const std::string& path);

  std::atomic<int> mCurrentSegment{0};
  std::atomic<int> mSegmentCount{1};

 private:
  std::string mResourceName;
  bool mEncrypt = false;
  std::atomic<State> mState{IDLE};
  std::atomic<bool> mOverwrite{false};
  std::atomic<int> mEndOfSegment{0};
  std::atomic<int64_t> mStartTime{0};

  mutable std::mutex mTextLock;  // guards the rest
  std::string mStoreName;
  std::string mTempFolder;
  std::string mDesiredQuality;
};

}  // namespace mxget
