#pragma once

#include <span>
#include <string>

// Prints "picture_shown" at the first picture, with the milliseconds since the source was set, and
// ends.
void showFirstPicture(const std::string& url, int seconds);
// Plays one film, given by its address in two qualities. Prints one "name value" a line.
void measureSession(const std::string& low, const std::string& high, int seconds);
// Seeks to each of these seconds and prints "seek_ms": the middle one of the times until the
// picture of the target is shown.
void measureSeeks(const std::string& url, int seconds, std::span<const char* const> targets);
// Stops the server's process while the film plays: for a while, then until the session gives up.
void proveStalls(const std::string& url, int seconds, int server);
