#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace xo::common {

/// Four numbers: a version, or an IPv4 address.
struct Version {
  /// Reads "1.2.3.4", "Peer 1.2.3.4 (build: x)", "word 1,2,3,4", or "1.2.3", which keeps the fourth
  /// number. 0, or -1 with the numbers that it got to changed.
  int set(const char* text);
  std::string to_string() const;

  std::array<uint16_t, 4> numbers{};
};

}  // namespace xo::common
