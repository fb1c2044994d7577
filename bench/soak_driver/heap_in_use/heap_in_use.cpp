// Preloaded into the client, writes every second how many bytes of heap it has in use, to the file
// that HEAP_IN_USE names. What it has returned but the allocator keeps is not counted.

#include <malloc.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string_view>
#include <thread>

// Only there under a sanitizer, which has an allocator of its own.
extern "C" size_t __sanitizer_get_current_allocated_bytes() __attribute__((weak));

namespace {

size_t heapInUse() {
  if (__sanitizer_get_current_allocated_bytes) return __sanitizer_get_current_allocated_bytes();
  const auto info = mallinfo2();
  return info.uordblks + info.hblkhd;
}

// The programs that start the client, and those that it starts, load this too.
const bool kStarted = [] {
  const char* file = std::getenv("HEAP_IN_USE");
  if (!file || std::string_view(program_invocation_short_name) != "mirvo") return false;
  std::thread([file = std::string(file)] {
    for (;; std::this_thread::sleep_for(std::chrono::seconds(1))) {
      std::ofstream(file + ".new") << heapInUse();
      std::rename((file + ".new").c_str(), file.c_str());
    }
  }).detach();
  return true;
}();

}  // namespace
