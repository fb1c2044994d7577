#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

namespace mxget {

struct payload {
  static constexpr int kFlush = 1;  // the type of the marker that begins a new serial

  virtual ~payload() = default;
  /// Must not change while the payload is queued.
  virtual int size() const { return bytes; }

  int type = 0;
  int bytes = 0;
  int serial = 0;  // the queue's, when it was put with a stamp
  std::unique_ptr<char[]> data;
};

/// Hands payloads from any threads to any others.
class payload_queue {
 public:
  using payload_ptr = std::shared_ptr<payload>;

  /// 0, or -1 without a payload and while aborted.
  int put_back(payload_ptr p, bool stamp) { return put(std::move(p), stamp, /*front=*/false); }
  int put_front(payload_ptr p, bool stamp) { return put(std::move(p), stamp, /*front=*/true); }
  /// These own `p` afterwards, even when they refuse it.
  int put_back(payload* p, bool stamp) { return put_back(payload_ptr(p), stamp); }
  int put_front(payload* p, bool stamp) { return put_front(payload_ptr(p), stamp); }

  /// 1 with a payload, 0 when none came in time, -1 while aborted. A negative time has no limit.
  int get(payload_ptr& out, int timeout_ms, bool peek);
  /// 1, or 0 when it is empty.
  int pop_front();
  /// Not supported: changes nothing. 0, or -22 without a payload.
  int revoke(const payload_ptr& p);

  int get_nb() const;
  /// The sum of the payloads' sizes.
  int size() const;

  /// A value that is not 0 refuses all puts and takes, also those that wait.
  void abort_request(int value);
  /// Ends an abort and puts a flush marker.
  int start();
  int clear();

 private:
  int put(payload_ptr p, bool stamp, bool front);
  payload_ptr take_front();

  mutable std::mutex mLock;
  std::condition_variable mChanged;
  std::deque<payload_ptr> mItems;
  int mTotalSize = 0;
  int mSerial = 0;
  int mAbort = 0;
};

}  // namespace mxget
