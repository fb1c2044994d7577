#pragma once

#include "media/component/hal/picture_drawer.h"

// Saves a frame of the decoder with the logo on it: as JPEG under a name that ends so, else as PNG.
// Without an output size it has its own. On failure there is no file.
bool WritePictureFile(const CGBuffer& picture, const PictureView& view, const ScreenShotInfo& shot);
