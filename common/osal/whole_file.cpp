#include "common/osal/whole_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <ctime>

namespace {

enum class Sync { kNo, kYes };

// File systems without modes refuse, and have nothing to keep.
void CopyMode(const std::filesystem::path& from, FILE* to) {
  struct stat old {};
  if (stat(from.c_str(), &old) == 0) fchmod(fileno(to), old.st_mode & ALLPERMS);
}

bool Write(const std::string& path, const std::filesystem::path& replaced, std::string_view content,
           Sync sync) {
  FILE* file = std::fopen(path.c_str(), "we");
  if (!file) return false;
  CopyMode(replaced, file);
  const bool written =
      (content.empty() || std::fwrite(content.data(), content.size(), 1, file) == 1) &&
      std::fflush(file) == 0 && (sync == Sync::kNo || fsync(fileno(file)) == 0);
  return std::fclose(file) == 0 && written;
}

bool Replace(const std::filesystem::path& path, std::string_view content, Sync sync) {
  // Named after the thread, so that two writers of one file don't mix their bytes.
  const std::string staged = path.string() + ".new" + std::to_string(gettid());
  if (Write(staged, path, content, sync) && std::rename(staged.c_str(), path.c_str()) == 0)
    return true;
  std::remove(staged.c_str());
  return false;
}

}  // namespace

std::optional<std::string> ReadWholeFile(const std::filesystem::path& path) {
  FILE* file = std::fopen(path.c_str(), "re");
  if (!file) return std::nullopt;
  std::string content;
  std::array<char, 16384> piece;
  while (const size_t size = std::fread(piece.data(), 1, piece.size(), file)) {
    content.append(piece.data(), size);
  }
  const bool failed = std::ferror(file);
  std::fclose(file);
  if (failed) return std::nullopt;
  return content;
}

bool WriteWholeFile(const std::filesystem::path& path, std::string_view content) {
  return Replace(path, content, Sync::kYes);
}

bool WriteShortLivedFile(const std::filesystem::path& path, std::string_view content) {
  return Replace(path, content, Sync::kNo);
}

std::filesystem::path SetAside(const std::filesystem::path& path) {
  const time_t now = std::time(nullptr);
  tm local{};
  localtime_r(&now, &local);
  std::array<char, 64> ending{};
  strftime(ending.data(), ending.size(), ".damaged-%Y%m%d-%H%M%S", &local);
  std::filesystem::path aside = path.string() + ending.data();
  std::error_code error;
  std::filesystem::rename(path, aside, error);
  return error ? std::filesystem::path() : aside;
}
