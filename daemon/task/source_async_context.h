#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>

namespace mxget {

/// Goes along with one asynchronous operation of a source, and lets its caller wait for the end.
/// The source writes all other members before `wakeup`; the caller reads them after the wait.
class source_async_context {
 public:
  virtual ~source_async_context() = default;

  /// Whether an operation is outstanding. Without one, nobody waits and wake-ups are lost.
  void pending(bool pending);
  /// Sets `timedOut` when the time passes without a wake-up. Negative: 10 ms.
  int wait(int milliseconds);
  int wait();
  int wakeup();

  std::atomic<int> result{0};  // negative after a failure
  std::atomic<bool> timedOut{false};

 private:
  bool finished() const { return !mPending || mSignalled; }

  std::mutex mLock;
  std::condition_variable mChanged;
  bool mPending = false;
  bool mSignalled = false;
};

struct source_async_open_ctx : source_async_context {
  std::string resourceName;
};

/// One range of one segment. Positions are bytes within the segment.
struct source_async_read_ctx : source_async_context {
  int nth = 0;
  int64_t first = 0;
  int64_t last = -1;  // -1: to the end of the segment
  int64_t rd = 0;     // of the next byte to arrive
  std::string real_uri;
  bool got_first_data = false;
  int redirections = 0;  // on the way to `real_uri`
};

struct source_async_close_ctx : source_async_context {};

struct source_async_check_cache_ctx : source_async_context {
  int segment = 0;
  int64_t position = 0;
  int count = 0;  // bytes that are there without a gap
};

}  // namespace mxget
