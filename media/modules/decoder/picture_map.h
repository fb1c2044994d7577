#pragma once

#include <map>
#include <optional>

#include "common/foundation/a_message.h"
#include "common/osal/osal.h"
#include "media/platform/pixel_buffer.h"

struct TimedPicture {
  int64_t pts;
  sp<PixelBuffer> pixels;
};

// Decoded pictures that wait to be put out in the order of their times. Any thread may call.
class PictureMap {
 public:
  // Live streams may keep the pictures that come too late. One that is more than `jump` ticks
  // before all others then means that time has jumped back.
  void KeepLatePictures(int64_t jump);

  void Insert(TimedPicture picture);
  // The earliest, if at least `needed` are there.
  std::optional<TimedPicture> Take(size_t needed = 1);
  void Release();

 private:
  CMutex mLock;  // guards the rest
  std::map<int64_t, sp<PixelBuffer>> mPictures;
  std::optional<int64_t> mJump;
};
