#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <fstream>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "daemon/net/buffer.h"
#include "daemon/net/cache_owner.h"

namespace mxget {

class download_context;

/// A reader that waits for the byte at `offset`.
struct waiter {
  int64_t offset = 0;
  int tries = 0;  // failures that it has not been told of
};

/// Knows which bytes of one segment are there, and writes those that arrive to its swap file.
///
/// Any thread may call once `start`, `segment` and the owner are set. Results are 0 unless told
/// otherwise, -22 for an invalid argument and -34 for an offset outside the segment.
class cache_aggregation {
 public:
  enum State : int { IDLE = 0, DOWNLOADING = 1, COMPLETE = 2, FAILED = 3 };
  static constexpr int64_t kUnknownEnd = INT64_MAX;
  static constexpr int kOpenEnd = -1;  // the end of a gap that runs to the end of the segment

  /// The segment's last offset. What is added to the segment is missing.
  void max_offset(int64_t last);
  int64_t max_offset() const;
  /// Not owned.
  void owner_ptr(cache_owner* source) { owner = source; }
  cache_owner* owner_ptr() const { return owner; }
  void swap_fname(const std::string& name);
  std::string swap_fname() const;
  /// One past the highest byte that was put.
  void write_bpos(int64_t position);
  int64_t write_bpos() const;

  /// From IDLE to DOWNLOADING and back. Other states stay, so that a failure is not lost.
  void begin_download();
  void end_download();

  /// Writes buffers that are IN_MEMORY, and takes STORED ones for being in the file already. They
  /// may lose bytes at their front that the cache had. What cannot be written stays missing and
  /// makes the state FAILED. -1 for an empty list.
  int put_cache_block(const download_context* task, const buffer_list& list);
  /// `next_pos` is the first missing byte from `offset` on, or one past the end; when all is
  /// stored, the state becomes COMPLETE. While it is IDLE, `gaps[0]` gets that gap.
  int check_cache_blocks(int64_t offset, std::vector<buffer_list>& gaps, int64_t& next_pos);
  /// Counts the bytes that are there from `offset` on without a gap.
  int check_cache_blocks1(int64_t offset, int64_t& count) const;

  /// Copies what is there from `offset` on and returns 1. While nothing is, it waits, without a
  /// limit, for wakeup_waiter, whose negative value it returns. -2 when the file cannot be read.
  int get_cache_block(int64_t offset, char* dst, size_t len, size_t& got);
  /// Wakes the reader of an offset in this range and returns 1; with a `value` that is not 0 only
  /// the sixth time. -1 for an empty range.
  int wakeup_waiter(int64_t from, int64_t to, int value);

  /// Makes all missing and zeroes the owner's head record. The state and the file stay.
  void clear();
  /// Brings the head of an open swap file up to date, which happens only now and then by itself.
  /// From then on another cache can go on from there. 0 or -2.
  int save_head();
  /// Closes the swap file; the next block opens it again.
  void close();
  /// Makes what is only in memory missing again, for `bytes` from `offset` on.
  int shrink(int64_t offset, int64_t bytes);
  /// Of the data in memory.
  uint32_t get_total_bytes() const;
  /// Writes the leading records that are in memory to their places in the swap file. 0 or -2.
  int save_to_file();
  void dump(std::ostream& out) const;

  int64_t start = 0;
  int segment = -1;
  std::atomic<int> state = IDLE;
  /// The next opening empties the file. To be cleared for a file that is resumed.
  std::atomic<bool> truncate_on_open = true;

 protected:
  /// Keyed by their `end`. They cover the segment without gaps or overlaps.
  using Blocks = std::map<int64_t, buffer_ptr>;

  // For all these, the caller holds `blocks_mutex`.
  int put_cache_block_i(const download_context* task, const buffer_ptr& block);
  int insert_cache_block_i(const download_context* task, const buffer_ptr& block);
  int insert_cache_block_i(int64_t from, int64_t to, const char* data, size_t length, int status,
                           buffer_ptr& out);
  int save_cache_block(const buffer_ptr& block);
  void register_waiter(int64_t offset);
  void unregister_waiter(int64_t offset);

  int wait(int& value);

  Blocks blocks;

 private:
  Blocks::const_iterator holding(int64_t offset) const;
  void insert_record(int64_t from, int64_t to, int status);
  void split_before(int64_t offset);
  void cut_out(int64_t from, int64_t to);
  int64_t end_of_run(int64_t offset, int least_status) const;

  bool open_swap_file();
  bool close_swap_file();
  bool write_block(const buffer& block);
  bool update_head(const buffer& block);
  void zero_head();
  int copy_present(int64_t offset, char* dst, size_t len, size_t& got);

  cache_owner* owner = nullptr;

  mutable std::mutex blocks_mutex;  // guards `blocks` and this group; taken before `wait_mutex`
  int64_t end = kUnknownEnd;
  int64_t write_pos = 0;
  std::string swap_name;
  std::fstream swap_file;
  int meta_counter = 0;
  std::list<waiter> waiters;

  std::mutex wait_mutex;  // guards the rest
  std::condition_variable wait_cond;
  bool signalled = false;
  int wake_value = 0;
};

}  // namespace mxget
