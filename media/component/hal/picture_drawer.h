#pragma once

#include <memory>
#include <utility>

#include "media/component/hal/filter_chain.h"
#include "media/component/hal/output_hal.h"
#include "media/platform/pixel_buffer.h"

// How a decoded picture is meant to be seen; see FrameDescriptor.
struct PictureView {
  double pixelAspect = 1;
  int32_t rotation = 0;
};

struct PictureArea {
  int32_t left = 0;
  int32_t top = 0;
  int32_t width = 0;
  int32_t height = 0;
};

// Makes a film's pictures into those of a file: turns them upright, cuts them, scales them, and
// lays the logo over them. For one thread at a time.
class PictureDrawer {
 public:
  struct Form {
    ScreenShotInfo shot;  // without an output size, pictures have their own
    AVPixelFormat pixels;
    const char* colours;  // options of the scaler
    PictureArea crop{};   // of the picture as it is seen; without a size, all of it
  };

  explicit PictureDrawer(Form form) : mForm(std::move(form)) {}

  // Takes a frame of the decoder, software or hardware. Null on failure.
  sp<AVFrame> Draw(const CGBuffer& picture, const PictureView& view);

 private:
  // What the filters were made for.
  struct Input {
    int width = 0;
    int height = 0;
    int format = -1;
    bool hdColours = false;
    double pixelAspect = 1;
    int32_t rotation = 0;

    bool operator==(const Input&) const = default;
  };

  sp<AVFrame> InMainMemory(const CGBuffer& picture);
  bool Prepare(const Input& input);
  AVFilterContext* AddCrop(const Input& input, AVFilterContext* last);
  AVFilterContext* AddLogo(AVFilterContext* last);

  const Form mForm;
  PixelBufferFiller mFiller;
  sp<PixelBuffer> mToned;  // the latest picture of high dynamic range, as a usual screen shows it
  int64_t mDrawn = 0;
  Input mInput;
  std::unique_ptr<FilterChain> mpFilters;
};
