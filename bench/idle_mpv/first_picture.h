#pragma once

#include <chrono>

// Starts libmpv, waits until it is idle, and then times it from loading the film to the moment when
// its first picture can be drawn. It plays no sound, and draws nothing. Throws std::runtime_error.
std::chrono::microseconds TimeToFirstPicture(const char* address);
