#pragma once

#include <chrono>

// Ends the process without the destructors of global objects, which threads that nobody has waited
// for may still use. What must be kept is written before.
[[noreturn]] void EndProcess(int status);

// Ends it so after that time, unless it has ended by then: for a clean-up that may wait for the
// network, when nothing is left to lose.
void EndProcessWithin(std::chrono::milliseconds limit, int status);
