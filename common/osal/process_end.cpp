#include "common/osal/process_end.h"

#include <cstdio>
#include <cstdlib>
#include <thread>

void EndProcess(int status) {
  std::fflush(nullptr);
  std::quick_exit(status);
}

void EndProcessWithin(std::chrono::milliseconds limit, int status) {
  std::thread([=] {
    std::this_thread::sleep_for(limit);
    EndProcess(status);
  }).detach();
}
