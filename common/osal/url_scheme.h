#pragma once

#include <algorithm>
#include <string>

#include "common/osal/ascii_text.h"

// An address with its scheme in lower case, as FFmpeg knows it by no other. Any other text stays.
inline std::string WithLowerScheme(std::string url) {
  const size_t end = std::min(url.find_first_of(":/"), url.size());
  if (url.compare(end, 3, "://") == 0)
    std::transform(url.begin(), url.begin() + static_cast<ptrdiff_t>(end), url.begin(),
                   [](char c) { return LowerCase(c); });
  return url;
}
