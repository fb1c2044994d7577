#include "common/xo/util/file_find.h"

#include <strings.h>

#include <algorithm>
#include <filesystem>
#include <vector>

#include "common/xo/util/paths.h"

namespace fs = std::filesystem;

namespace xo::utils {
namespace {

// Follows all ways through the name at once: titles become patterns, and trying one way after the
// other takes for ever with many wildcards.
bool Matches(std::string_view name, std::string_view pattern) {
  std::vector<bool> reached(name.size() + 1);  // where the pattern so far can end
  reached[0] = true;
  for (size_t i = 0; i < pattern.size(); ++i) {
    const char sign = pattern[i];
    if (sign == '*') {
      std::fill(std::find(reached.begin(), reached.end(), true), reached.end(), true);
    } else if (sign != '?') {
      for (size_t at = name.size(); at > 0; --at) {
        reached[at] = reached[at - 1] && strncasecmp(&name[at - 1], &sign, 1) == 0;
      }
      reached[0] = false;
    } else if (pattern.find_first_not_of('?', i) != pattern.npos) {
      for (size_t at = name.size(); at > 0; --at) reached[at] = reached[at] || reached[at - 1];
    }
  }
  return reached.back();
}

}  // namespace

bool FileFind::checkWildCard(std::string_view name, std::string_view pattern) {
  return !name.empty() && Matches(name, pattern);
}

bool FileFind::findFile(const char* pattern, FindData* out) {
  findClose();
  std::string folder;
  std::string wildcard;
  if (!pattern || !parse_file_name(pattern, folder, wildcard)) return false;
  std::error_code error;
  for (fs::directory_iterator at(folder, error); at != fs::end(at); at.increment(error)) {
    std::error_code gone;
    const std::string name = at->path().filename();
    if (at->is_regular_file(gone) && checkWildCard(name, wildcard)) mMatches.push_back({name});
  }
  if (error) findClose();
  return findNextFile(out);
}

bool FileFind::findNextFile(FindData* out) {
  if (mMatches.empty()) return false;
  if (out) *out = mMatches.front();
  mMatches.pop_front();
  return true;
}

}  // namespace xo::utils
