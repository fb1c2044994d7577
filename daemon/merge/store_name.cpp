#include "daemon/merge/store_name.h"

#include <algorithm>
#include <filesystem>
#include <string_view>

#include "common/osal/number_text.h"
#include "common/xo/util/file_find.h"
#include "common/xo/util/files.h"

namespace mxget {
namespace {

namespace fs = std::filesystem;

// What the file system allows, less the longest ending on the way to the final file.
constexpr size_t kMaxNameSize = 255 - std::string_view(" (9999).qvx.tmp.enc").size();
constexpr size_t kMaxLabelSize = 40;  // with a playlist's id behind it

// Cuts between two UTF-8 characters, and keeps a quality label such as "_HDR 720P".
std::string shortened(const std::string& store_name) {
  const std::string name = fs::path(store_name).filename();
  if (name.size() <= kMaxNameSize) return store_name;
  const size_t mark = name.find('_', name.size() - kMaxLabelSize);
  const std::string label = mark == name.npos ? "" : name.substr(mark);
  size_t size = kMaxNameSize - label.size();
  while (size > 0 && (name[size] & 0xC0) == 0x80) --size;
  return fs::path(store_name).replace_filename(name.substr(0, size) + label);
}

// The lowest number that a file of this name leaves free.
int64_t number_after(std::string_view name) {
  // What an earlier attempt left must be found again under the same name.
  if (name.ends_with(".tmp") || name.ends_with(".tmp.enc")) return 0;
  name = name.substr(0, name.rfind('.'));
  if (name.empty()) return 0;
  if (!name.ends_with(')')) return 1;
  const size_t mark = name.rfind(" (");
  if (mark == name.npos) return 0;
  const auto number = ParseInteger(name.substr(mark + 2, name.size() - mark - 3));
  return number && *number >= 0 && *number < INT32_MAX ? *number + 1 : 0;
}

int64_t free_number(const std::string& store_name, const std::string& suffix) {
  const std::string pattern = fs::path(".") / (store_name + (suffix.empty() ? "*" : "*." + suffix));
  xo::utils::FileFind finder;
  xo::utils::FileFind::FindData found;
  int64_t number = 0;
  for (bool more = finder.findFile(pattern.c_str(), &found); more;
       more = finder.findNextFile(&found)) {
    number = std::max(number, number_after(found.fileName));
  }
  return number;
}

std::string numbered(const std::string& store_name, int64_t number) {
  return number == 0 ? store_name : store_name + " (" + std::to_string(number) + ")";
}

}  // namespace

std::string deduce_store_name(const std::string& store_name, const std::string& suffix,
                              bool overwrite, const path_test& taken) {
  int64_t number = overwrite ? 0 : free_number(store_name, suffix);
  while (taken(numbered(store_name, number))) ++number;
  return numbered(store_name, number);
}

std::string final_store_path(const std::string& store_name, const std::string& suffix,
                             bool overwrite, const path_test& reserved) {
  const auto path = [&](const std::string& name) {
    return suffix.empty() ? name : "VideoCache/" + name + ".qvx";
  };
  const auto taken = [&](const std::string& name) {
    const std::string film = path(name);
    const bool isWhole =
        xo::utils::filesystem_exists(film) && !xo::utils::filesystem_exists(film + ".tmp");
    return (!overwrite && isWhole) || (reserved && reserved(film));
  };
  return path(deduce_store_name(shortened(store_name), suffix, overwrite, taken));
}

}  // namespace mxget
