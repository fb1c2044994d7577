#pragma once

#include <string>

// Prints "picture_shown" at the first picture, with the milliseconds since the source was set, and
// ends.
void showFirstPicture(const std::string& url, int seconds);
// Plays one film, given by its address in two qualities. Prints one "name value" a line.
void measureSession(const std::string& low, const std::string& high, int seconds);
// Stops the server's process while the film plays: for a while, then until the session gives up.
void proveStalls(const std::string& url, int seconds, int server);
