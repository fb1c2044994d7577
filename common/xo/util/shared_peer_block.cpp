#include "common/xo/util/shared_peer_block.h"

#include <algorithm>
#include <cstring>

namespace xo::common {

Shm_DurazOdev& Shm_DurazOdev::instance() {
  static Shm_DurazOdev accessor;
  return accessor;
}

int Shm_DurazOdev::setup(char* out, int max, const char* text) {
  const size_t length = strnlen(text, std::max(max, 0));
  std::fill_n(std::replace_copy(text, text + length, out, '|', '\0'), 2, '\0');
  return static_cast<int>(length);
}

const char* Shm_DurazOdev::get(const char* items, std::string& out) {
  for (; *items; items += std::strlen(items) + 1) out.append(items).append("|");
  return out.c_str();
}

}  // namespace xo::common
