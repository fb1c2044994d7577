#pragma once

#include <string>
#include <vector>

namespace xo::utils {

/// The words of a command line, split at white space, in the form that main gets them.
class ARGV {
 public:
  explicit ARGV(const char* text) : ARGV(text, "") {}
  ARGV(const ARGV&) = delete;
  ARGV& operator=(const ARGV&) = delete;

  /// Replaces the words. Returns argc.
  int string_to_argv(const char* text);

  /// Every word followed by a blank.
  static std::string argv_to_string(int count, char** words);
  /// What stands between the first `key` and the next `end`, without blanks around it.
  static std::string get_value(const std::string& text, const std::string& key,
                               const std::string& end);
  /// Skips "=" behind the key too. False when there is no such key.
  static bool get_value(const char* text, const char* key, const char* end, std::string& out);
  static std::string trim(const char* text, char ch);

  int argc = 0;
  char** argv = nullptr;  // owned; null without words, else ended by a null entry

 protected:
  /// What stands between two equal characters of `quotes` is one word.
  ARGV(const char* text, const char* quotes) : mQuotes(quotes) { string_to_argv(text); }

 private:
  const char* const mQuotes;
  std::vector<std::string> mWords;
  std::vector<char*> mPointers;
};

}  // namespace xo::utils

namespace npcommon {

/// Knows single and double quotes. A quote that is not closed is a character like any other.
class ARGV : public xo::utils::ARGV {
 public:
  explicit ARGV(const char* text) : xo::utils::ARGV(text, "\"'") {}
};

}  // namespace npcommon
