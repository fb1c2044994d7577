#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "common/http_server/http_request.h"

namespace service {

struct ByteRange {
  size_t first;
  size_t end;  // behind the last byte
};

// What a request gets of a body.
struct Selection {
  int status;  // 200, 206 or 416
  ByteRange part;
  std::string contentRange = {};  // empty for the whole body
};

// Follows the "Range" header for a body of this size. One that isn't understood counts as none.
Selection selectPart(const HttpRequest& request, size_t size);

// The status line, the header lines and the blank line.
std::string answerHead(int status, const std::vector<std::string>& lines);

}  // namespace service
