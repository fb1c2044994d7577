// The table of ranges.

#include "daemon/net/cache_aggregation.h"

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <utility>

#include "common/xo/runtime/log_manager.h"

namespace mxget {
namespace {

constexpr size_t kGapLists = 3;
constexpr size_t kRunsPerLine = 3;

int64_t Behind(int64_t offset) { return offset == INT64_MAX ? offset : offset + 1; }

}  // namespace

cache_aggregation::Blocks::const_iterator cache_aggregation::holding(int64_t offset) const {
  const auto record = blocks.lower_bound(offset);
  return record != blocks.end() && record->second->start <= offset ? record : blocks.end();
}

// One past the records from `offset` on that have at least this status.
int64_t cache_aggregation::end_of_run(int64_t offset, int least_status) const {
  for (auto at = holding(offset); at != blocks.end() && at->second->status() >= least_status;
       ++at) {
    offset = Behind(at->first);
  }
  return offset;
}

void cache_aggregation::insert_record(int64_t from, int64_t to, int status) {
  buffer_ptr record;
  insert_cache_block_i(from, to, nullptr, 0, status, record);
}

int cache_aggregation::insert_cache_block_i(int64_t from, int64_t to, const char* data,
                                            size_t length, int status, buffer_ptr& out) {
  if (to < from) return -ERANGE;
  out = std::make_shared<buffer>(from, to, status);
  if (data) out->append({data, length});
  blocks.emplace(to, out);
  return 0;
}

// Lets a record begin at `offset`.
void cache_aggregation::split_before(int64_t offset) {
  const auto found = holding(offset);
  if (found == blocks.end() || found->second->start == offset) return;
  buffer& tail = *found->second;
  const std::string_view data = tail.view().substr(0, offset - tail.start);
  buffer_ptr head;
  insert_cache_block_i(tail.start, offset - 1, data.data(), data.size(), tail.status(), head);
  head->saved = tail.saved;
  tail.consume(data.size());
  tail.start = offset;
}

void cache_aggregation::cut_out(int64_t from, int64_t to) {
  split_before(from);
  if (to < end) split_before(to + 1);
  blocks.erase(blocks.lower_bound(from), blocks.upper_bound(to));
}

void cache_aggregation::max_offset(int64_t last) {
  const std::scoped_lock lock(blocks_mutex);
  if (last < start || (last == end && !blocks.empty())) return;
  if (blocks.empty()) {
    insert_record(start, last, buffer::MISSING);
  } else if (last < end) {
    cut_out(last + 1, end);
  } else {
    insert_record(end + 1, last, buffer::MISSING);
    int complete = COMPLETE;
    state.compare_exchange_strong(complete, IDLE);
  }
  end = last;
}

int64_t cache_aggregation::max_offset() const {
  const std::scoped_lock lock(blocks_mutex);
  return end;
}

void cache_aggregation::write_bpos(int64_t position) {
  const std::scoped_lock lock(blocks_mutex);
  write_pos = position;
}

int64_t cache_aggregation::write_bpos() const {
  const std::scoped_lock lock(blocks_mutex);
  return write_pos;
}

void cache_aggregation::begin_download() {
  int expected = IDLE;
  state.compare_exchange_strong(expected, DOWNLOADING);
}

void cache_aggregation::end_download() {
  int expected = DOWNLOADING;
  state.compare_exchange_strong(expected, IDLE);
}

int cache_aggregation::put_cache_block(const download_context* task, const buffer_list& list) {
  if (list.empty()) return -1;
  const std::scoped_lock lock(blocks_mutex);
  for (const buffer_ptr& block : list) {
    if (put_cache_block_i(task, block) < 0) continue;
    xo::common::logger().log(xo::common::LM_DEBUG,
                             "buffer::put_cache_block #%d start %" PRId64 " end %" PRId64
                             " size %zu\n",
                             segment, block->start, block->end, block->size());
    write_pos = std::max(write_pos, Behind(block->end));
  }
  return 0;
}

int cache_aggregation::put_cache_block_i(const download_context* task, const buffer_ptr& block) {
  if (!block || block->start < start || block->end > end || block->end < block->start ||
      block->status() == buffer::MISSING) {
    return -EINVAL;
  }
  if (holding(block->start) == blocks.end() || holding(block->end) == blocks.end()) return -ERANGE;

  const int64_t firstMissing = end_of_run(block->start, buffer::IN_MEMORY);
  if (firstMissing > block->end) return 0;
  block->consume(firstMissing - block->start);
  block->start = firstMissing;
  return insert_cache_block_i(task, block);
}

int cache_aggregation::insert_cache_block_i(const download_context*, const buffer_ptr& block) {
  if (!block || block->end < block->start || block->status() == buffer::MISSING) return -EINVAL;
  if (block->status() == buffer::IN_MEMORY) {
    if (std::cmp_not_equal(block->size() - 1, block->end - block->start)) return -EINVAL;
    if (const int result = save_cache_block(block); result < 0) return result;
  }
  // Joined with the stored bytes before it, so that the table stays small however long the segment.
  const auto before = holding(block->start - 1);
  const bool joins = before != blocks.end() && before->second->status() == buffer::STORED;
  const int64_t from = joins ? before->second->start : block->start;
  cut_out(from, block->end);
  insert_record(from, block->end, buffer::STORED);
  return 0;
}

int cache_aggregation::check_cache_blocks(int64_t offset, std::vector<buffer_list>& gaps,
                                          int64_t& next_pos) {
  const std::scoped_lock lock(blocks_mutex);
  gaps.assign(kGapLists, {});
  next_pos = state == COMPLETE ? Behind(end) : offset;
  if (state == COMPLETE) return 0;
  auto at = holding(offset);
  if (at == blocks.end()) return -ERANGE;

  for (; at != blocks.end() && at->second->status() != buffer::MISSING; ++at) {
    const buffer& record = *at->second;
    next_pos = Behind(record.end);
    if (record.status() == buffer::IN_MEMORY && record.saved) {
      blocks[at->first] = std::make_shared<buffer>(record.start, record.end, buffer::STORED);
    }
  }
  if (at == blocks.end()) {
    if (state != FAILED && end_of_run(start, buffer::STORED) > end) state = COMPLETE;
    return 0;
  }
  if (state != IDLE) return 0;

  while (at != blocks.end() && at->second->status() == buffer::MISSING) ++at;
  const int64_t last = at == blocks.end() ? kOpenEnd : at->second->start - 1;
  gaps[0].push_back(std::make_shared<buffer>(next_pos, last, buffer::MISSING));
  return 0;
}

int cache_aggregation::check_cache_blocks1(int64_t offset, int64_t& count) const {
  const std::scoped_lock lock(blocks_mutex);
  count = end_of_run(offset, buffer::IN_MEMORY) - offset;
  return holding(offset) == blocks.end() ? -ERANGE : 0;
}

void cache_aggregation::clear() {
  const std::scoped_lock lock(blocks_mutex);
  blocks.clear();
  insert_record(start, end, buffer::MISSING);
  write_pos = 0;
  zero_head();
}

int cache_aggregation::shrink(int64_t offset, int64_t bytes) {
  const std::scoped_lock lock(blocks_mutex);
  if (offset < start || offset > end) return -ERANGE;
  if (bytes <= 0) return -EINVAL;
  if (holding(offset) == blocks.end()) return -ERANGE;
  for (auto at = blocks.lower_bound(offset); at != blocks.end() && bytes > 0; ++at) {
    buffer_ptr& record = at->second;
    bytes -= Behind(record->end - record->start);
    if (record->status() != buffer::IN_MEMORY) continue;
    record = std::make_shared<buffer>(record->start, record->end, buffer::MISSING);
  }
  return 0;
}

uint32_t cache_aggregation::get_total_bytes() const {
  const std::scoped_lock lock(blocks_mutex);
  size_t total = 0;
  for (const auto& [last, record] : blocks) total += record->size();
  return static_cast<uint32_t>(total);
}

void cache_aggregation::dump(std::ostream& out) const {
  struct Run {
    int64_t from;
    int64_t to;
    int status;
  };
  const std::scoped_lock lock(blocks_mutex);
  std::vector<Run> runs;
  for (const auto& [last, record] : blocks) {
    if (runs.empty() || runs.back().status != record->status()) {
      runs.push_back({record->start, last, record->status()});
    }
    runs.back().to = last;
  }
  if (runs.empty()) runs.push_back({-1, -1, -1});

  out << "seg " << segment << " [" << start << ", " << end << "] st " << state << '\n';
  for (size_t i = 0; i < runs.size(); ++i) {
    if (i > 0 && i % kRunsPerLine == 0) out << '\n';
    out << runs[i].from << '-' << runs[i].to << '/' << runs[i].status << ' ';
  }
  out << '\n';
}

}  // namespace mxget
