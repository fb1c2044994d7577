#include "daemon/source/film_note.h"

#include <algorithm>
#include <filesystem>
#include <tuple>

#include "common/osal/whole_file.h"
#include "common/xo/util/files.h"
#include "daemon/source/client_key.h"

namespace mxget {
namespace {

namespace fs = std::filesystem;
using xo::utils::filesystem_exists;

constexpr const char* kPrefix = "VideoCache/.";

}  // namespace

// The URL may hold secrets.
film_note::film_note(const std::string& task_url) : mPath(kPrefix + buffer_md5(task_url)) {}

void film_note::write(const std::string& film) const {
  std::ignore = WriteShortLivedFile(mPath, film);
}

void film_note::drop() const { xo::utils::filesystem_remove(mPath); }

std::string film_note::find(const std::vector<std::string>& segments) const {
  const std::string film = ReadWholeFile(mPath).value_or("");
  if (film.empty() || !filesystem_exists(film) || filesystem_exists(film + ".tmp")) return {};
  const auto is_left = [](const std::string& file) { return filesystem_exists(file); };
  return std::ranges::none_of(segments, is_left) ? film : "";
}

bool film_note::is_of_another(const std::string& film) const {
  const auto names_film = [&](const fs::directory_entry& file) {
    const std::string path = file.path();
    std::error_code ignored;
    return path.starts_with(kPrefix) && path != mPath && file.file_size(ignored) == film.size() &&
           ReadWholeFile(path) == film;
  };
  std::error_code none;
  return std::ranges::any_of(fs::directory_iterator("VideoCache", none), names_film);
}

}  // namespace mxget
