#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

// First in, first out. Any thread.
template <class T>
class MVQueue {
 public:
  void push_back(T item) {
    const std::scoped_lock lock(mLock);
    mItems.push_back(std::move(item));
  }

  // Nothing when it is empty.
  std::optional<T> pop_front() {
    const std::scoped_lock lock(mLock);
    if (mItems.empty()) return std::nullopt;
    std::optional<T> item(std::move(mItems.front()));
    mItems.pop_front();
    return item;
  }

  void clear() {
    std::deque<T> dropped;  // destroyed without the lock
    const std::scoped_lock lock(mLock);
    dropped.swap(mItems);
  }

  int32_t size() const {
    const std::scoped_lock lock(mLock);
    return static_cast<int32_t>(mItems.size());
  }

 private:
  mutable std::mutex mLock;
  std::deque<T> mItems;
};
