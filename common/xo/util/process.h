#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "common/xo/runtime/system_info.h"  // thread ids, names and times

namespace xo::utils {

/// Milliseconds since 1970, for what servers read. Not for measuring: the clock can be set.
uint64_t get_tick_count();
/// Both ends included. Not for secrets.
int get_random_int_between(int low, int high);
void thread_sleep(int milliseconds);

/// Returns what `run` returns. SIGINT, SIGQUIT and SIGTERM call `stop` inside the signal handler,
/// so it should do no more than set an atomic flag.
int run_program_until_stop(const std::function<int()>& run, std::function<void()> stop);
/// Starts the program, without a shell, and doesn't wait for it. 0 or -1.
int run_program(const std::string& program, const std::string& argument);

// What only other platforms offer or need.
inline int open_console_window() { return 0; }
inline int close_console_window() { return 0; }
inline int set_console_title(const std::string& /*title*/) { return 0; }
inline int run_program(const std::wstring& /*program*/, const std::wstring&) { return -1; }
inline int run_program_with_admin(const std::string& /*program*/, const std::string&) { return -1; }

}  // namespace xo::utils
