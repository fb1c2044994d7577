#pragma once

// What a speed model's library provides. Without one, weak functions answer "not ready".

#include <cstdint>

bool SMARTSPEED_isReady();
// Each series has `count` values, oldest first. Answers a class of speed ratios, 0 to 13.
int32_t SMARTSPEED_predict(int32_t count, const float* buffers, const float* factualRatios,
                           const float* predictedClasses, const float* sizeRatios,
                           const float* bufferDiffs, const float* largestDrops,
                           const float* chunkCounts);
