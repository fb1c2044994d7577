#include "common/xo/util/payload_queue.h"

#include <cerrno>
#include <chrono>

namespace mxget {

int payload_queue::put(payload_ptr p, bool stamp, bool front) {
  if (!p) return -1;
  const std::scoped_lock lock(mLock);
  if (mAbort) return -1;
  if (p->type == payload::kFlush) ++mSerial;
  if (stamp) p->serial = mSerial;
  mTotalSize += p->size();
  mItems.insert(front ? mItems.begin() : mItems.end(), std::move(p));
  mChanged.notify_all();
  return 0;
}

int payload_queue::get(payload_ptr& out, int timeout_ms, bool peek) {
  std::unique_lock lock(mLock);
  const auto decided = [this] { return mAbort || !mItems.empty(); };
  if (timeout_ms < 0) {
    mChanged.wait(lock, decided);
  } else if (!mChanged.wait_for(lock, std::chrono::milliseconds(timeout_ms), decided)) {
    return 0;
  }
  if (mAbort) return -1;
  out = peek ? mItems.front() : take_front();
  return 1;
}

int payload_queue::pop_front() {
  const std::scoped_lock lock(mLock);
  if (mItems.empty()) return 0;
  take_front();
  return 1;
}

payload_queue::payload_ptr payload_queue::take_front() {
  payload_ptr front = std::move(mItems.front());
  mItems.pop_front();
  mTotalSize -= front->size();
  return front;
}

int payload_queue::revoke(const payload_ptr& p) { return p ? 0 : -EINVAL; }

int payload_queue::get_nb() const {
  const std::scoped_lock lock(mLock);
  return static_cast<int>(mItems.size());
}

int payload_queue::size() const {
  const std::scoped_lock lock(mLock);
  return mTotalSize;
}

void payload_queue::abort_request(int value) {
  const std::scoped_lock lock(mLock);
  mAbort = value;
  mChanged.notify_all();
}

int payload_queue::start() {
  abort_request(0);
  auto marker = std::make_shared<payload>();
  marker->type = payload::kFlush;
  put_back(std::move(marker), /*stamp=*/false);
  return 0;
}

int payload_queue::clear() {
  const std::scoped_lock lock(mLock);
  mItems.clear();
  mTotalSize = 0;
  return 0;
}

}  // namespace mxget
