#pragma once

#include <chrono>
#include <string>
#include <vector>

// Starts libmpv, waits until it is idle, and then times it from loading the film to the moment when
// its first picture can be drawn. It plays no sound, and draws nothing. Throws std::runtime_error.
std::chrono::microseconds TimeToFirstPicture(const char* address);

// Plays the film, seeks exactly to each of these seconds, and returns the middle one of the times
// from the seek until it plays there.
std::chrono::microseconds TimeToSeek(const char* address, const std::vector<std::string>& seconds);
