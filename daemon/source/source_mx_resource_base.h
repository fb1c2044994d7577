#pragma once

#include <atomic>
#include <boost/system/error_code.hpp>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "daemon/net/cache_owner.h"
#include "daemon/source/film_note.h"
#include "daemon/source/resource_url.h"
#include "daemon/source/retry_limit.h"
#include "daemon/source/server_wait.h"
#include "daemon/source/swap_file_claim.h"
#include "daemon/task/source.h"
#include "daemon/task/task_codes.h"

namespace mxget {

class buffer;
class cache_aggregation;
class http_connection;
class http_response_parser;

/// A video that comes in segments, each into a file of its own that survives a restart. Schedules
/// the ranges that are missing and has the segments merged; a derived source finds out which
/// segments there are and where their bytes lie. Always held by a shared pointer.
///
/// The scheduler and all that touches a connection belong to the main pool. Locks are taken in this
/// order: the task's, `mLock`, a cache's, `mHeadLock`.
class source_mx_resource_base : public source,
                                public cache_owner,
                                public std::enable_shared_from_this<source_mx_resource_base> {
 public:
  using error_code = boost::system::error_code;
  using open_ctx_ptr = std::shared_ptr<source_async_open_ctx>;
  using read_ctx_ptr = std::shared_ptr<source_async_read_ctx>;
  using connection_ptr = std::shared_ptr<http_connection>;
  using segment_record = mvpn_video_info_ext::file;

  static constexpr int kAllSegments = -1;

  std::string evid() const override;
  void set_segment_nth(int index) override;
  int get_segment_nth() const override { return mCurrentSegment; }
  int get_segments_n() const override { return mSegmentCount; }
  int deduce_segment_nth(int64_t seconds) const override;
  int get_segment_meta_info(int index, segment_record& record) const override;
  mvpn_video_info_ext get_seg_info() const override;
  double seg_start_time() const override;
  double seg_start_time(double seconds) override;
  int fsize(int64_t& size) const override;
  int64_t get_total_bytes() const override;
  int64_t get_download_offset() const override;

  /// Only waits; the scheduler does the opening. No limit unless `milliseconds` is positive.
  int open(open_ctx_ptr context, int milliseconds) override;
  int read(char* destination, int length, int& got) override;
  int check_cache(int segment, int64_t position, int& count, bool) override;
  bool can_read_non_block(int have, int seconds) override;
  int close(std::shared_ptr<source_async_close_ctx> context, bool post) override;
  int clear() override;
  int hold_on(bool post) override;
  /// The scheduler: opens the source, then starts ranges until all segments are there.
  int timer(int milliseconds) override;
  bool awaits_server() const override { return mServerWait.is_long(); }

  /// In the order of the segments; one that has no file yet is left out.
  bool segment_swap_filenames(std::vector<std::string>& names) const override;
  void get_cache_name(std::vector<std::string>& names) const override;
  void keep_files(const std::vector<std::string>& names) override;
  int post_processing(bool post) override;
  void cancel_post_processing() override { ++mCancellations; }

  int dump(std::vector<std::string>& words, std::ostream& out) override;
  using source::dump_cache_to_file;
  virtual int dump_cache_to_file(int segment);
  virtual int default_dump(std::vector<std::string>& words, std::ostream& out);
  virtual int dump_meta_vinfo(std::ostream& /*out*/) { return 0; }

  virtual int set_cache_range(int segment, int64_t first, int64_t last);
  /// Gives the segment its file, and takes over what a sound head says is there. After
  /// `set_cache_range`. -1 also for a file that another segment or task has.
  virtual int set_swap_fname(int segment, const std::string& path);
  /// Empties one cache, or drops all.
  virtual int clear_cache(int segment);
  /// Creates it when it is missing.
  virtual std::shared_ptr<cache_aggregation> cache_aggregation_at(int segment);
  source_tmp_file_meta_info& tmp_file_meta_at(int segment) override;
  virtual int load_meta_in_tmp_file(int segment, const std::string& path);
  int save_meta_in_tmp_file(int segment, std::fstream& file) override;
  virtual int update_segment_size(int segment, int64_t size);
  /// The first missing byte from a position on; without one, the segment count and 0.
  virtual int check_cont_pos(int from, int64_t position, int& segment, int64_t& offset);

  virtual int open_i(open_ctx_ptr /*context*/) { return 0; }
  /// Starts one range. A negative result fails the source.
  virtual int download_i(read_ctx_ptr context) { return context && context->nth >= 0 ? 0 : -1; }
  virtual int check_cache_i(std::shared_ptr<source_async_check_cache_ctx> context);
  /// Asks for the range's bytes, where they lie.
  virtual int cdn_download(read_ctx_ptr /*context*/) { return -1; }
  /// Wakes the segment's reader, and ends the range when it has failed or its answer is over.
  virtual int download_procedure_bottom_half(const error_code& error, read_ctx_ptr context,
                                             connection_ptr connection);

  virtual int register_http_connection(int segment, const connection_ptr& connection);
  /// Without a connection, whichever the segment has.
  virtual int unregister_http_connection(int segment, const connection_ptr& connection);
  virtual int get_http_connection(int segment, connection_ptr& connection);

  virtual int retain_buffer(std::shared_ptr<buffer>& target, const std::shared_ptr<buffer>& kept);
  virtual int output_buffer(std::ostream& out, const std::shared_ptr<buffer>& bytes);

  /// The container format, such as "mp4". With one, the film is stored in "VideoCache/".
  std::string suffix() const;
  void suffix(const std::string& text);

  /// The alphabet in which the old playlist service writes file ids for this seed.
  static std::string get_cg_str(int seed);
  static std::string decrypt_fileid(const std::string& alphabet, const std::string& encoded);

 protected:
  using handler = std::function<void(const error_code&, connection_ptr)>;
  /// One GET and who hears of it.
  struct exchange {
    std::string url;
    bool wholeBody = true;
    handler onConnect;
    handler onData;
  };

  // What a service may claim at most.
  static constexpr int kMaxSegmentNumber = 10'000;
  static constexpr int64_t kMaxSegmentSize = int64_t{1} << 40;
  static constexpr int64_t kMaxSegmentSeconds = INT32_MAX;

  static constexpr int kConnectionRefused = -61;

  source_mx_resource_base();
  ~source_mx_resource_base() override;

  // Opening.
  bool may_open(const open_ctx_ptr& context) const;
  /// Takes the URL's keys that both services know. False, and the source fails, for a refused name.
  bool take_common_key(const query_item& item);
  /// Gives the task its error code, writes its "err" line and fails the source, by which the task's
  /// next tick fails too. Opening and transfers end; what they still report changes nothing.
  void fail_task(int code, const std::string& description);
  /// For each range that has ended and each opening that will be tried again. Fails the task when
  /// attempts have long brought nothing.
  void count_attempt();
  /// In its place when the server was out of reach or overloaded: for one, a task waits without
  /// end, and useless answers count anew.
  void count_missing_server();
  /// Whether its number, duration and size are within what a service may claim.
  static bool is_plausible(const segment_record& file);
  /// Whether there are records, sorted, plausible and numbered 0, 1, 2 and so on.
  static bool is_whole_list(const std::vector<segment_record>& files);
  /// `set_swap_fname` in the folder for segments, which it creates. The name comes from a service.
  int attach_segment_file(int segment, const std::string& name);
  /// The last step of reading a segment list, whose caches are set up. The caller holds `mLock`.
  void publish_segments(const mvpn_video_info_ext& video);
  /// Runs the scheduler before the next tick, if the task may download by then.
  void schedule_soon();

  // Transfers.
  /// A handler that keeps the source alive, and ends the exchange once the task is deleted.
  template <class Source, class Context>
  handler bind_handler(void (Source::*member)(const error_code&, connection_ptr, Context),
                       Context context) {
    return while_task_lives([=, this](const error_code& error, connection_ptr connection) {
      (static_cast<Source*>(this)->*member)(error, std::move(connection), context);
    });
  }
  /// Null, and no handler is called, for a URL that is of no use.
  connection_ptr start_exchange(const exchange& get,
                                std::map<std::string, std::string> headers = {});
  /// The same as a step of a range, which fails at once when it can't be started.
  int start_range_step(const read_ctx_ptr& context, const exchange& get,
                       std::map<std::string, std::string> headers = {});
  /// Asks the segment's address where its bytes are.
  int request_flash_path(const read_ctx_ptr& context, bool wholeBody, handler onConnect,
                         handler onData);
  /// Ends its first step. `failure` is a log's format for the error's text, the segment, the
  /// range's ends and the address.
  void end_flash_path_connect(const error_code& error, const connection_ptr& connection,
                              const read_ctx_ptr& context, int itype, const char* failure);
  /// Where the answer sends this range; empty when it doesn't, or has done so too often.
  static std::string next_address(source_async_read_ctx& context, http_connection& connection);
  /// Asks `real_uri` for the bytes from `rd` on.
  int request_range(const read_ctx_ptr& context, handler onConnect, handler onData);
  void end_range_connect(const error_code& error, const connection_ptr& connection,
                         const read_ctx_ptr& context, int itype);
  /// Puts what has come of a range's answer into the cache, and ends this step of the range.
  /// Follows the answer where it leads elsewhere.
  void receive_range(const error_code& error, const read_ctx_ptr& context,
                     const connection_ptr& connection);
  /// Also forgets the segment's real address. Returns -1.
  int fail_range(const error_code& error, const read_ctx_ptr& context,
                 const connection_ptr& connection, int result = -1);
  /// Whether the service may by now list another address for a range that has failed.
  bool needs_new_list(const error_code& error, const source_async_read_ctx& context,
                      const connection_ptr& connection);
  /// Empty unless the source is opened and has this segment.
  std::optional<segment_record> opened_segment(int segment) const;
  void change_segment(int segment, const std::function<void(segment_record&)>& change);
  void clear_preload_mark(int segment);
  void notify_step(int itype, http_connection& connection, const error_code& error) const;
  /// Whether an exchange has found no server, or one that is away for a while.
  static bool lacked_server(const error_code& error, const connection_ptr& connection);
  static http_response_parser& answer_of(http_connection& connection);
  static std::string answer_summary(http_connection& connection);
  /// Once for each connection.
  static void log_answer(http_connection& connection);

  mutable std::recursive_mutex mLock;  // guards the next group, and what derived sources add
  std::string mEvid;
  std::string mStreamCoding = "h264";
  std::string mStreamType;  // the definition that was chosen
  std::string mPassword;
  mvpn_video_info_ext mVideo;

 private:
  struct swap_file {
    std::shared_ptr<cache_aggregation> cache;
    std::unique_ptr<swap_file_claim> claim;
  };

  bool has_segment(int segment) const { return segment >= 0 && segment < mSegmentCount; }
  bool has_record(int segment) const { return segment >= 0 && segment < std::ssize(mVideo.files); }
  int64_t segment_size(int segment) const;

  int begin_opening();
  int schedule_ranges();
  int start_range(int segment, const buffer& gap);
  void stop_in(State state);

  handler while_task_lives(handler inner);
  bool store_body(source_async_read_ctx& context, http_response_parser& answer);
  bool accept_range_head(source_async_read_ctx& context, const http_response_parser& answer);

  bool can_resume(int segment, const std::string& path);
  /// Those that no segment uses any more.
  void remove_earlier_files();

  void merge(unsigned cancellations);
  std::string choose_destination();
  film_note note() const { return film_note(resource_name()); }
  /// The film, if an earlier run has made it and nobody heard of it; else empty.
  std::string film_made_before() const;
  void tell_success(const std::string& film);

  // Under `mLock` too.
  bool mInfoReady = false;
  int mByteRate;  // of the video, for each second
  std::map<int, swap_file> mSegments;
  std::vector<std::string> mEarlierFiles;  // of the list before this one
  kept_files mKept;
  std::vector<bool> mPreloadMarks;
  std::string mGivenName;  // the store name before it became the final path
  // Merged media that could not be given its final name, and waits beside it as ".tmp".
  struct unstored_film {
    std::string dest;
    std::unique_ptr<swap_file_claim> claim;
  };
  std::optional<unstored_film> mUnstored;
  bool mWasMadeBefore = false;  // so that there is nothing to fetch
  std::string mMergeDest;       // from the start of a merge, for as long as it may have files

  mutable std::mutex mHeadLock;  // guards the map, whose records belong to their caches, and:
  std::map<int, source_tmp_file_meta_info> mHeads;
  std::string mSuffix;

  // Their pending operations own them, and their handlers own the source.
  std::map<int, std::weak_ptr<http_connection>> mConnections;

  retry_limit mRetries;
  server_wait mServerWait;
  // How often a segment of this list was refused from this byte on. Main pool only.
  std::map<std::pair<int, int64_t>, int> mRefusals;
  std::atomic<int64_t> mReaderPosition{0};
  std::atomic<int> mWriterSegment{0};
  std::atomic<int64_t> mWriterPosition{0};
  std::atomic<unsigned> mCancellations{0};  // a merge stops when this changes
};

}  // namespace mxget
