#pragma once

// What a bitrate model's library provides. Without one, weak functions answer "not ready".

#include <cstdint>

bool ABRM_isReady();
// Each series has `count` values. The first five are histories, oldest first: gears, tens of
// seconds, megabytes per second, seconds, and the share of the film still to come. The last two
// list the allowed gears: the next segment's megabytes, and kbit/s. Answers one of those gears.
int32_t ABRM_predict(int32_t count, const int32_t* gears, const float* buffers, const float* speeds,
                     const float* delays, const float* remains, const float* chunkSizes,
                     const float* bitrates);
