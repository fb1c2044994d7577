#pragma once

#include <cstdint>

struct AVFrame;
struct ScreenShotInfo;

// How a decoded picture is meant to be seen; see FrameDescriptor.
struct PictureView {
  double pixelAspect = 1;
  int32_t rotation = 0;
};

// Saves the picture with the logo on it: as JPEG under a name that ends so, else as PNG. Without an
// output size it has its own. On failure there is no file.
bool WritePictureFile(const AVFrame& picture, const PictureView& view, const ScreenShotInfo& shot);
