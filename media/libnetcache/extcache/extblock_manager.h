#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <queue>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "common/osal/osal.h"
#include "media/libnetcache/extcache/dir_parser.h"
#include "media/libnetcache/extcache/memory_block.h"
#include "media/libnetcache/extcache/task_queue.h"

// A stored file, counted against the capacity.
struct using_entry_t {
  std::chrono::system_clock::time_point time;  // when it was saved or, in an earlier run, last read
  std::string path;
  int64_t size = 0;
  int32_t slice_number = 0;

  // The oldest comes first.
  bool operator<(const using_entry_t& other) const { return time > other.time; }
};

// The disk cache in one folder, the home. "using/F/N" holds block N of the media file F,
// "using/V/S" the segment S of the stream V. Any thread may call; each call reads or writes its
// file at once. Names that could lead out of the cache are refused everywhere.
class extblock_manager_t {
 public:
  ~extblock_manager_t() { finalize(); }

  // Before all others. False when the home can't be used or nobody knows the layout `version`.
  // Nothing is loaded or saved until what earlier runs left has been looked through, on the thread
  // "ext_mgr". On a disk that is nearly full, it keeps less than `capacity`.
  bool initialize(const std::string& home, int64_t capacity, int32_t version);
  // After all others. Ends the thread.
  bool finalize();
  // Until the first look through the home is done, or the time is over.
  void wait_until_ready(std::chrono::milliseconds limit) const;
  bool is_running() const { return m_running; }

  // A failed load leaves the block or the data empty.
  bool load_block(MVBlock& block, const std::string& file, int32_t index) const;
  bool save_block(const MVBlock& block, const std::string& file, int32_t index,
                  int32_t importance_level, int64_t block_offset);
  bool load_buffer(std::vector<uint8_t>& data, const std::string& stream,
                   const std::string& segment, int32_t slice_number) const;
  bool save_buffer(std::span<const uint8_t> data, const std::string& stream,
                   const std::string& segment, int32_t slice_number, int32_t tag);

  std::optional<int64_t> get_file_size(const std::string& id) const;
  // `flag` as in the size file. Waits for removals that were asked for earlier.
  bool set_file_size(const std::string& id, int64_t size, int8_t flag);
  // What is known of the versions that servers have sent; empty when nothing is.
  std::string get_versions(const std::string& id) const;
  bool set_versions(const std::string& id, const std::string& text);
  bool create_file_dir(const std::string& id);
  bool has_block(const std::string& file, int32_t index) const;
  // Any at all, beside the size.
  bool has_blocks(const std::string& file) const;
  // Where a segment is or would be; empty before the cache is ready.
  std::string get_file_path(const std::string& stream, const std::string& segment) const;
  // The numbers of a stream's stored segments, joined by commas.
  std::string get_cached_files(const std::string& stream) const;

  // Has all of one content removed, later.
  bool clean_file(const std::string& id);
  void clear_cached_files();
  // Writes a whole media file. Fails when a part is missing or something has the name already.
  bool merge(const std::string& file, const std::string& destination);

  // For tasks and visitors.
  void do_init_task();
  // The bytes that are counted now.
  int64_t add_using(using_entry_t entry);
  // Removes the oldest files, `wanted` bytes if there are as many. A save waits for this, so that
  // it ends after a share of the capacity; `at_start` there is no such limit. The bytes removed.
  int64_t recycle_blocks(int64_t wanted, bool at_start);

 private:
  enum state_t { ECIS_UNINIT, ECIS_INITIALIZING, ECIS_READY };

  bool init_home_dir();
  bool check_version();
  void background_thread();

  // Both are empty for a name that must not become a path.
  std::string content_path(const std::string& id) const;
  std::string stored_path(const std::string& id, const std::string& name) const;

  // Has a file written aside and moves it to `path` when it is whole.
  bool replace_file(const std::string& path,
                    const std::function<bool(const std::string& staged)>& write);
  // How much has to go before `size` more bytes may be stored; not above 0 when nothing has to.
  int64_t missing_room(int64_t size);
  // Makes room for `size` bytes and has a block or segment written.
  bool store(const std::string& path, int64_t size,
             const std::function<bool(blk_parser_v1_t&)>& save);

  std::string m_home;
  std::string m_using;
  int64_t m_capacity = 0;
  int32_t m_block_size = 0;
  const dir_parser_v2_t* m_parser = nullptr;
  const block_file_parser_t* m_bfparser = nullptr;

  CMutex m_using_lock;  // guards the next three
  std::priority_queue<using_entry_t> m_using_pq;
  // When each file was stored last. Earlier entries count what has been replaced since.
  std::unordered_map<std::string, std::chrono::system_clock::time_point> m_latest;
  int64_t m_using_pq_filesize = 0;

  CMutex m_merge_lock;  // one merge at a time
  CMutex m_size_lock;   // guards the sizes of streams while they grow

  std::atomic<state_t> m_state{ECIS_UNINIT};
  std::atomic<bool> m_running{true};
  task_queue_t m_tasks;
  std::unique_ptr<CThread> m_thread;
};
