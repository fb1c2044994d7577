#include "service/films/file_cache.h"

#include <dirent.h>
#include <sys/file.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <numeric>
#include <vector>

namespace service {
namespace {

namespace fs = std::filesystem;

constexpr const char* kUnfinished = ".unfinished";

// Locked for as long as it is open, and no longer than its process lives.
using FolderLock = std::unique_ptr<DIR, int (*)(DIR*)>;

FolderLock lockFolder(const fs::path& folder, int mode) {
  FolderLock lock(opendir(folder.c_str()), closedir);
  while (lock && flock(dirfd(lock.get()), mode) != 0) {
    if (errno != EINTR) lock.reset();
  }
  return lock;
}

// Others may remove what is being looked at, so errors count as nothing there.
std::vector<fs::path> contentOf(const fs::path& folder) {
  std::vector<fs::path> content;
  std::error_code error;
  for (fs::directory_iterator each(folder, error); !error && each != end(each);
       each.increment(error)) {
    content.push_back(*each);
  }
  return content;
}

uint64_t bytesIn(const fs::path& folder) {
  uint64_t bytes = 0;
  for (const fs::path& file : contentOf(folder)) {
    std::error_code error;
    const uint64_t size = fs::file_size(file, error);
    if (!error) bytes += size;
  }
  return bytes;
}

void empty(const fs::path& folder) {
  std::error_code ignored;
  for (const fs::path& file : contentOf(folder)) fs::remove_all(file, ignored);
}

}  // namespace

FileCache::FileCache(fs::path folder, uint64_t limitBytes)
    : mFolder(fs::absolute(folder)), mLimitBytes(limitBytes) {}

std::optional<fs::path> FileCache::get(const std::string& name, const Maker& make) const {
  const fs::path entry = mFolder / name;
  std::error_code missing;
  fs::last_write_time(entry, fs::file_time_type::clock::now(), missing);
  if (!missing) return entry;
  if (!makeOnce(entry, make)) return std::nullopt;
  count(entry);
  return entry;
}

bool FileCache::makeOnce(const fs::path& entry, const Maker& make) const {
  const fs::path draft = entry.string() + kUnfinished;
  std::error_code error;
  fs::create_directories(draft, error);
  const FolderLock lock = lockFolder(draft, LOCK_EX);
  if (fs::exists(entry, error)) return true;
  if (!lock) return false;

  empty(draft);  // of what a killed process has left
  if (!make(draft)) {
    empty(draft);
    return false;
  }
  fs::rename(draft, entry, error);
  return !error;
}

void FileCache::count(const fs::path& added) const {
  const std::scoped_lock lock(mLock);
  if (mBytes) *mBytes += bytesIn(added);
  if (!mBytes || *mBytes > mLimitBytes) mBytes = trim(added);
}

// Gives what is left.
uint64_t FileCache::trim(const fs::path& spared) const {
  std::error_code ignored;
  std::vector<std::pair<fs::file_time_type, fs::path>> entries;
  for (const fs::path& entry : contentOf(mFolder)) {
    entries.emplace_back(fs::last_write_time(entry, ignored), entry);
  }
  std::ranges::sort(entries, std::greater());

  std::vector<uint64_t> sizes;
  for (const auto& [used, entry] : entries) sizes.push_back(bytesIn(entry));
  uint64_t bytes = std::reduce(sizes.begin(), sizes.end());
  if (bytes <= mLimitBytes) return bytes;
  // With some room, so that not each new entry makes us look again.
  for (size_t i = entries.size(); i-- > 0 && bytes > mLimitBytes / 8 * 7;) {
    const fs::path& entry = entries[i].second;
    // One that is locked is still being made.
    const auto lock =
        entry == spared ? FolderLock(nullptr, closedir) : lockFolder(entry, LOCK_EX | LOCK_NB);
    if (!lock) continue;
    fs::remove_all(entry, ignored);
    bytes -= sizes[i];
  }
  return bytes;
}

}  // namespace service
