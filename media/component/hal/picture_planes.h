#pragma once

#include "media/component/hal/render_events.h"

class PixelBuffer;

void PointAt(const PixelBuffer& pixels, FrameDescriptor* picture);

// Gives a picture of 10 bits planes of 8, which it owns, and leaves any other as it is. False when
// memory is short.
bool ToEightBits(FrameDescriptor* picture);
