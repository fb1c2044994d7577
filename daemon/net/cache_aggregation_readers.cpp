// Reading, and waiting for bytes that have not come yet.

#include <algorithm>
#include <cerrno>
#include <cinttypes>

#include "common/xo/runtime/log_manager.h"
#include "daemon/net/cache_aggregation.h"

namespace mxget {
namespace {

constexpr int kUnreadable = -2;
constexpr int kFailuresHeldBack = 5;  // the scheduler tries again, and mostly succeeds

struct identical_waiter {
  int64_t offset;
  bool operator()(const waiter& each) const { return each.offset == offset; }
};

}  // namespace

int cache_aggregation::get_cache_block(int64_t offset, char* dst, size_t len, size_t& got) {
  std::unique_lock lock(blocks_mutex);
  if (!dst || offset < start || offset > end) return -ERANGE;
  if (len == 0) return 0;
  int result = 0;
  while (result >= 0 && (result = copy_present(offset, dst, len, got)) == 0) {
    register_waiter(offset);
    lock.unlock();
    xo::common::logger().log(xo::common::LM_INFO, "get_cache_block blocked #%d %" PRId64 "!!!\n",
                             segment, offset);
    wait(result);
    lock.lock();
  }
  unregister_waiter(offset);
  return result;
}

// 1 when it copied anything, 0 when the byte at `offset` is missing.
int cache_aggregation::copy_present(int64_t offset, char* dst, size_t len, size_t& got) {
  got = 0;
  auto at = holding(offset);
  if (at == blocks.end()) return -ERANGE;
  for (; got < len && at != blocks.end() && at->second->status() != buffer::MISSING; ++at) {
    const buffer& record = *at->second;
    const int64_t position = offset + static_cast<int64_t>(got);
    const size_t count = std::min<uint64_t>(len - got, record.end - position + 1);
    if (record.status() == buffer::IN_MEMORY) {
      record.view().copy(dst + got, count, position - record.start);
    } else if (!std::ifstream(swap_name, std::ios::binary)
                    .seekg(kSwapHeadSize + position)
                    .read(dst + got, static_cast<std::streamsize>(count))) {
      return kUnreadable;
    }
    got += count;
  }
  return got > 0 ? 1 : 0;
}

void cache_aggregation::register_waiter(int64_t offset) {
  if (std::ranges::none_of(waiters, identical_waiter{offset})) waiters.push_back({offset, 0});
}

void cache_aggregation::unregister_waiter(int64_t offset) {
  waiters.remove_if(identical_waiter{offset});
}

int cache_aggregation::wait(int& value) {
  std::unique_lock lock(wait_mutex);
  wake_value = 0;  // an earlier wake-up may have been meant for a reader that is gone
  wait_cond.wait(lock, [this] { return signalled; });
  value = wake_value;
  signalled = false;
  return 0;
}

int cache_aggregation::wakeup_waiter(int64_t from, int64_t to, int value) {
  if (to < from) return -1;
  const std::scoped_lock lock(blocks_mutex);
  const auto found = std::ranges::find_if(
      waiters, [&](const waiter& each) { return each.offset >= from && each.offset <= to; });
  if (found == waiters.end()) return 0;
  if (value != 0 && found->tries < kFailuresHeldBack) {
    ++found->tries;
    return 0;
  }
  const std::scoped_lock waitLock(wait_mutex);
  signalled = true;
  wake_value = value;
  wait_cond.notify_all();
  return 1;
}

}  // namespace mxget
