#pragma once

#include <deque>
#include <optional>

#include "common/foundation/a_message.h"
#include "common/osal/osal.h"
#include "media/platform/pixel_buffer.h"

struct TimedPicture {
  int64_t pts;
  sp<PixelBuffer> pixels;
};

// Decoded pictures that wait to be put out. They come in the order in which they are shown and
// keep it; it is their stamps that are put in order. Any thread may call.
class PictureMap {
 public:
  // Pictures that lie no further apart count as one.
  static constexpr int64_t kSamePictureTicks = 999;

  // For live streams. A picture that is more than `jump` ticks before the last means that time has
  // jumped back, and those that wait are dropped.
  void KeepLatePictures(int64_t jump);
  // A picture without a stamp of its own follows the last by so many ticks.
  void SetInterval(int64_t interval);

  void Insert(TimedPicture picture);
  // The earliest, if at least `needed` are there.
  std::optional<TimedPicture> Take(size_t needed = 1);
  void Release();

 private:
  bool IsSmallStepBack(int64_t from, int64_t to) const;

  CMutex mLock;  // guards the rest
  std::deque<TimedPicture> mPictures;
  std::optional<int64_t> mJump;
  int64_t mInterval = 3600;
  std::optional<int64_t> mLastGiven;  // the latest stamp, as it came
  int64_t mLastInserted = 0;
  std::optional<int64_t> mLastTaken;
};
