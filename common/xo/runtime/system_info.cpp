#include "common/xo/runtime/system_info.h"

#include <unistd.h>

#include <ctime>

std::string xo::time::time_to_string(long seconds) {
  const time_t time = seconds;
  tm local{};
  char text[32];
  if (!localtime_r(&time, &local)) return {};
  return {text, strftime(text, sizeof(text), "%Y-%m-%d %H:%M:%S", &local)};
}

uint64_t xo::utils::get_current_thread_id() { return gettid(); }

int xo::utils::set_thread_name(pthread_t thread, const char* name) {
  pthread_setname_np(thread, std::string(name).substr(0, 15).c_str());  // longer ones are refused
  return 0;
}

int xo::utils::get_thread_time(pthread_t, ThreadTime& out) {
  out = {};
  return -1;
}
