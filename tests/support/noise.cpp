/*
 * Fills a string with the low bytes that a generator yields for the seed.
 */
#include "tests/support/noise.h"

#include <random>

namespace support {

std::string noise(size_t size, uint32_t seed) {
  std::mt19937 random(seed);
  std::string bytes(size, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

}  // namespace support
