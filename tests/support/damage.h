#pragma once

#include <string>

namespace support {

// The bytes with a few of them changed, doubled or lost. Each run of a test program draws the same
// damage; with --gtest_repeat each repetition draws new. For one thread.
std::string damaged(std::string bytes);

}  // namespace support
