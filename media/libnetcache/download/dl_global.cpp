/*
 * Sets up libcurl once for the whole process, at the first dl_is_initialised(), and cleans it up
 * at exit if no handle is left. The cookie jar and the port table are likewise made at first use,
 * but stay until the process is gone.
 */
#include "media/libnetcache/download/dl_global.h"

#include <array>
#include <atomic>
#include <cstdlib>
#include <mutex>

#include "media/libnetcache/download/dl_log.h"

namespace {
std::atomic<bool> gInitialised = false;
std::atomic<int32_t> gUses = 0;
}  // namespace

// OpenSSL 3 does its own locking.
void dl_global_init() {
  if (const CURLcode code = curl_global_init(CURL_GLOBAL_ALL)) {
    DLLog(LOG_ERROR, nullptr, "curl_global_init: %s\n", curl_easy_strerror(code));
    return;
  }
  gInitialised = true;
  DLLog(LOG_INFO, nullptr, "%s", curl_version());
}

void dl_global_cleanup() {
  // The exchange lets only one call clean up. With one handle still alive gUses is 1, and libcurl
  // is left alone.
  if (gInitialised.exchange(false) && gUses == 0) curl_global_cleanup();
}

bool dl_is_initialised() {
  // A local static runs once, and threads that arrive meanwhile wait for it. A failed set-up is
  // not tried again.
  [[maybe_unused]] static const int once = (dl_global_init(), std::atexit(dl_global_cleanup));
  return gInitialised;
}

// Never destroyed, as transfers may outlive whatever is. libcurl holds two of the locks at once.
CURLSH* dl_cookie_jar() {
  // One mutex for each curl_lock_data value, so a thread that holds one kind of lock can take
  // another without blocking itself.
  static auto& locks = *new std::array<std::mutex, CURL_LOCK_DATA_LAST>;
  static CURLSH* const jar = [] {
    CURLSH* const made = curl_share_init();
    const curl_lock_function lock = [](CURL*, curl_lock_data data, curl_lock_access, void*) {
      locks[data].lock();
    };
    const curl_unlock_function unlock = [](CURL*, curl_lock_data data, void*) {
      locks[data].unlock();
    };
    curl_share_setopt(made, CURLSHOPT_LOCKFUNC, lock);
    curl_share_setopt(made, CURLSHOPT_UNLOCKFUNC, unlock);
    curl_share_setopt(made, CURLSHOPT_SHARE, CURL_LOCK_DATA_COOKIE);
    return made;
  }();
  return jar;
}

const std::map<std::string, std::string>& DLPortMap() {
  static const auto* const ports = new std::map<std::string, std::string>{
      {"http", "80"}, {"https", "443"}, {"rtmpe", "1935"}, {"rtmp", "1935"}};
  return *ports;
}

DLLibraryUse::DLLibraryUse() { ++gUses; }

DLLibraryUse::~DLLibraryUse() { --gUses; }
