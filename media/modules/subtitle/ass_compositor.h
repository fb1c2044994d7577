#pragma once

#include <cstdint>
#include <vector>

struct ass_image;

// Blends libass's list of masks into one picture: red, green, blue and straight alpha. Each track
// lies one line higher than the one before; when that leaves the picture, it is transparent.
std::vector<uint8_t> CompositeAssImages(const ass_image& first, int32_t width, int32_t height,
                                        int32_t trackIndex);
