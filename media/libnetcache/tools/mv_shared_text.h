#pragma once

#include <mutex>
#include <string>
#include <utility>

// A text that one thread sets while others read it.
class MVSharedText {
 public:
  void set(std::string text) {
    const std::scoped_lock lock(mLock);
    mText = std::move(text);
  }
  std::string get() const {
    const std::scoped_lock lock(mLock);
    return mText;
  }

 private:
  mutable std::mutex mLock;
  std::string mText;
};
