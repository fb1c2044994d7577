#include "common/osal/printf_text.h"

#include <cstdio>

std::string PrintfText(const char* format, va_list arguments) {
  char buffer[2048];
  va_list again;
  va_copy(again, arguments);
  const int length = vsnprintf(buffer, sizeof(buffer), format, arguments);
  std::string text;
  if (length >= static_cast<int>(sizeof(buffer))) {
    text.resize(length);
    vsnprintf(text.data(), text.size() + 1, format, again);
  } else if (length > 0) {
    text.assign(buffer, length);
  }
  va_end(again);
  return text;
}
