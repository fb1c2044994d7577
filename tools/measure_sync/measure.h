#pragma once

#include <chrono>

// Both print their figures, and answer whether these are good enough.
// Plays for `time` before the seeks, and as long again after the pause.
bool MeasureSync(std::chrono::milliseconds time);
bool MeasureForceStop();
