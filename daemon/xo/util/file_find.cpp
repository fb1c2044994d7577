#include "daemon/xo/util/file_find.h"

#include <strings.h>

#include <algorithm>
#include <filesystem>

#include "daemon/xo/util/paths.h"

namespace fs = std::filesystem;

namespace xo::utils {
namespace {

bool Matches(std::string_view name, std::string_view pattern) {
  const std::string_view wildcards = pattern.substr(0, pattern.find_first_not_of("*?"));
  const bool anySkip = wildcards.find('*') != wildcards.npos;
  pattern.remove_prefix(wildcards.size());
  if (pattern.empty()) return anySkip || name.empty();

  const size_t letters = std::min(pattern.find_first_of("*?"), pattern.size());
  for (size_t skip = 0; (anySkip || skip <= wildcards.size()) && skip + letters <= name.size();
       ++skip) {
    if (strncasecmp(name.data() + skip, pattern.data(), letters) == 0 &&
        Matches(name.substr(skip + letters), pattern.substr(letters))) {
      return true;
    }
  }
  return false;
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
