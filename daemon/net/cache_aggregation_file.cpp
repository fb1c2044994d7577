// The swap file and its head.

#include <cerrno>

#include "daemon/net/cache_aggregation.h"

namespace mxget {
namespace {

constexpr int kFileError = -2;
constexpr int kBlocksPerHead = 10;

}  // namespace

void cache_aggregation::swap_fname(const std::string& name) {
  const std::scoped_lock lock(blocks_mutex);
  if (name != swap_name) close_swap_file();
  swap_name = name;
}

std::string cache_aggregation::swap_fname() const {
  const std::scoped_lock lock(blocks_mutex);
  return swap_name;
}

void cache_aggregation::close() {
  const std::scoped_lock lock(blocks_mutex);
  close_swap_file();
}

bool cache_aggregation::open_swap_file() {
  if (swap_file.is_open()) return true;
  const bool anew = truncate_on_open;
  const auto mode = std::ios::in | std::ios::out | std::ios::binary;
  swap_file.open(swap_name, anew ? mode | std::ios::trunc : mode);
  if (!swap_file.is_open()) return false;
  if (anew) zero_head();
  truncate_on_open = false;
  return true;
}

bool cache_aggregation::close_swap_file() {
  if (!swap_file.is_open() || swap_file.rdbuf()->close()) return true;
  state = FAILED;
  return false;
}

void cache_aggregation::zero_head() {
  if (owner) owner->tmp_file_meta_at(segment) = {};
  meta_counter = 0;
}

// Flushed, as only then a full disk shows.
bool cache_aggregation::write_block(const buffer& block) {
  swap_file.seekp(kSwapHeadSize + block.start);
  swap_file.write(block.view().data(), static_cast<std::streamsize>(block.size()));
  return swap_file.flush().good();
}

bool cache_aggregation::update_head(const buffer& block) {
  if (!owner || end == kUnknownEnd) return true;
  source_tmp_file_meta_info& head = owner->tmp_file_meta_at(segment);
  head.segment_size = head.segment_size_again = end + 1;
  // A resume trusts the count, so it must never pass over a gap.
  head.written_count = end_of_run(start, buffer::STORED);
  if (head.written_count >= block.start) {
    head.written_count = end_of_run(block.end + 1, buffer::STORED);
  }
  head.committed_count = head.written_count;

  const bool due = meta_counter == 0 || block.end >= end || head.written_count > end;
  meta_counter = (meta_counter + 1) % kBlocksPerHead;
  return !due || (owner->save_meta_in_tmp_file(segment, swap_file) >= 0 && swap_file.flush());
}

int cache_aggregation::save_head() {
  const std::scoped_lock lock(blocks_mutex);
  if (!owner || !swap_file.is_open()) return 0;
  const bool saved = owner->save_meta_in_tmp_file(segment, swap_file) >= 0 && swap_file.flush();
  return saved ? 0 : kFileError;
}

int cache_aggregation::save_cache_block(const buffer_ptr& block) {
  if (!block) return -EINVAL;
  const bool storedBefore =
      owner && !truncate_on_open && owner->tmp_file_meta_at(segment).written_count > block->end;
  if (storedBefore) return 0;

  const bool written = open_swap_file() && write_block(*block) && update_head(*block);
  const bool staysOpen = written && block->end < end;
  const bool closed = staysOpen || close_swap_file();
  block->saved = written && closed;
  if (block->saved) return 0;
  // The record must not count the block, or it would be passed over when it comes again.
  if (owner) {
    source_tmp_file_meta_info& head = owner->tmp_file_meta_at(segment);
    head.written_count = head.committed_count = end_of_run(start, buffer::STORED);
  }
  state = FAILED;
  return kFileError;
}

int cache_aggregation::save_to_file() {
  const std::scoped_lock lock(blocks_mutex);
  const bool wasOpen = swap_file.is_open();
  if (!open_swap_file()) return kFileError;
  bool written = true;
  for (const auto& [last, record] : blocks) {
    if (record->status() == buffer::IN_MEMORY) written = written && write_block(*record);
  }
  const bool closed = (wasOpen && written) || close_swap_file();
  return written && closed ? 0 : kFileError;
}

}  // namespace mxget
