#include "common/xo/util/version.h"

#include <cstdio>

namespace xo::common {

int Version::set(const char* text) {
  auto& [a, b, c, d] = numbers;
  const bool understood =
      text && (std::sscanf(text, "%hu.%hu.%hu.%hu", &a, &b, &c, &d) == 4 ||
               std::sscanf(text, "Peer %hu.%hu.%hu.%hu (build: %*s)", &a, &b, &c, &d) == 4 ||
               std::sscanf(text, "%*s %hu,%hu,%hu,%hu", &a, &b, &c, &d) == 4 ||
               std::sscanf(text, "%hu.%hu.%hu", &a, &b, &c) == 3);
  return understood ? 0 : -1;
}

std::string Version::to_string() const {
  std::string text;
  for (const uint16_t number : numbers) text.append(std::to_string(number)).append(".");
  text.pop_back();
  return text;
}

}  // namespace xo::common
