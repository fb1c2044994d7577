#pragma once

#include <curl/curl.h>

#include <map>
#include <string>

// Run by the first dl_is_initialised(), when the log is ready for it, and when the program exits.
void dl_global_init();
void dl_global_cleanup();
bool dl_is_initialised();

// The cookies of all transfers, until the program ends: a playlist's answer may bring the one that
// its segments need. Any thread.
CURLSH* dl_cookie_jar();

// Scheme in lower case -> default port.
const std::map<std::string, std::string>& DLPortMap();

// Held by each handle. A program may exit while transfers run; libcurl then stays as it is.
class DLLibraryUse {
 public:
  DLLibraryUse();
  ~DLLibraryUse();
  DLLibraryUse(const DLLibraryUse&) = delete;
  DLLibraryUse& operator=(const DLLibraryUse&) = delete;
};
