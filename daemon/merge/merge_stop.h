#pragma once

#include <functional>
#include <utility>

namespace mxget {

// Asked on the merging thread between two pieces of work; true ends the merge. May be empty.
using cancel_flag = std::function<bool()>;

// Remembers that a merge was told to stop: a task that is started again at once must not take the
// partial output for a whole one.
class merge_stop {
 public:
  merge_stop() = default;
  explicit merge_stop(cancel_flag cancelled) : mCancelled(std::move(cancelled)) {}

  bool requested() {
    if (!mHappened && mCancelled) mHappened = mCancelled();
    return mHappened;
  }
  bool happened() const { return mHappened; }

 private:
  cancel_flag mCancelled;
  bool mHappened = false;
};

}  // namespace mxget
