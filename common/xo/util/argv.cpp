#include "common/xo/util/argv.h"

#include <string_view>

#include "common/xo/util/text.h"

namespace xo::utils {
namespace {

constexpr auto npos = std::string_view::npos;

void AppendWords(std::string_view text, std::vector<std::string>& words) {
  split(std::string(text), words, " \t\r\n");
}

std::vector<std::string> Split(std::string_view text, std::string_view quotes) {
  std::vector<std::string> words;
  for (size_t open; (open = text.find_first_of(quotes)) != npos;) {
    const size_t close = text.find(text[open], open + 1);
    if (close == npos) break;
    AppendWords(text.substr(0, open), words);
    words.emplace_back(text.substr(open + 1, close - open - 1));
    text.remove_prefix(close + 1);
  }
  AppendWords(text, words);
  return words;
}

bool FindValue(std::string_view text, std::string_view key, std::string_view end,
               std::string& value) {
  const size_t at = text.find(key);
  if (at == npos) return false;
  text.remove_prefix(at + key.size());
  value = text.substr(0, text.find(end));
  return true;
}

}  // namespace

int ARGV::string_to_argv(const char* text) {
  mWords = Split(text ? text : "", mQuotes);
  mPointers.clear();
  for (std::string& word : mWords) mPointers.push_back(word.data());
  mPointers.push_back(nullptr);
  argv = mWords.empty() ? nullptr : mPointers.data();
  argc = static_cast<int>(mWords.size());
  return argc;
}

std::string ARGV::argv_to_string(int count, char** words) {
  std::string text;
  for (int i = 0; i < count; ++i) text.append(words[i]).append(" ");
  return text;
}

std::string ARGV::get_value(const std::string& text, const std::string& key,
                            const std::string& end) {
  std::string value;
  FindValue(text, key, end, value);
  const std::string trimmed = trim(value.c_str(), ' ');
  return trimmed.empty() ? value : trimmed;
}

bool ARGV::get_value(const char* text, const char* key, const char* end, std::string& out) {
  if (!FindValue(text, key, end, out)) return false;
  out.erase(0, out.find_first_not_of(" ="));
  out.erase(out.find_last_not_of(' ') + 1);
  return true;
}

std::string ARGV::trim(const char* text, char ch) {
  std::string trimmed = text;
  trimmed.erase(0, trimmed.find_first_not_of(ch));
  trimmed.erase(trimmed.find_last_not_of(ch) + 1);
  return trimmed;
}

}  // namespace xo::utils
