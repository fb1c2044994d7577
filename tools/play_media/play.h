#pragma once

#include <cstdio>

#include "tools/play_media/options.h"

// Plays in real time until the film is over or the options say so. Throws std::runtime_error, whose
// text is one line for the user.
void Play(const Options& options, FILE* reports);
