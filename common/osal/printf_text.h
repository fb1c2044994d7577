#pragma once

#include <cstdarg>
#include <string>

// What vprintf would write, however long; empty when it cannot be written. Uses up the arguments.
std::string PrintfText(const char* format, va_list arguments);
