#pragma once

#include <string>
#include <string_view>

// Turns the lines of one subtitle track into UTF-8. What is not that already is read as GB18030,
// else as Latin-1.
class TextRecoder {
 public:
  std::string ToUtf8(std::string_view text);

 private:
  bool mbChinese = false;  // an earlier line clearly was
};
