#include "service/films/file_cache.h"

#include <dirent.h>
#include <sys/file.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <memory>
#include <numeric>
#include <vector>

namespace service {
namespace {

namespace fs = std::filesystem;

constexpr const char* kUnfinished = ".unfinished";
constexpr const char* kSizeFile = ".size";  // tells what the others of an entry take
constexpr std::streamoff kLookedAtBytes = 64;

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

uint64_t bytesIn(const std::vector<fs::path>& files) {
  uint64_t bytes = 0;
  for (const fs::path& file : files) {
    std::error_code error;
    const uint64_t size = fs::file_size(file, error);
    if (!error) bytes += size;
  }
  return bytes;
}

bool endsInZeros(const fs::path& file) {
  std::ifstream bytes(file, std::ios::binary | std::ios::ate);
  bytes.seekg(std::max<std::streamoff>(0, bytes.tellg() - kLookedAtBytes));
  const std::string end(std::istreambuf_iterator<char>(bytes), {});
  return end.find_first_not_of('\0') == end.npos;
}

// A power cut may leave files that are shorter, or hold zeros in place of what was written last.
bool isWhole(const fs::path& entry) {
  uint64_t bytes = 0;
  if (!(std::ifstream(entry / kSizeFile) >> bytes)) return false;
  std::vector<fs::path> files = contentOf(entry);
  std::erase(files, entry / kSizeFile);
  return bytesIn(files) == bytes && std::ranges::none_of(files, endsInZeros);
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
  removeIfDamaged(entry);
  std::error_code missing;
  fs::last_write_time(entry, fs::file_time_type::clock::now(), missing);
  if (!missing) return entry;
  if (!makeOnce(entry, make)) return std::nullopt;
  count(entry);
  return entry;
}

// Looks only once, as then this process has seen or made the entry.
void FileCache::removeIfDamaged(const fs::path& entry) const {
  const std::scoped_lock lock(mLookLock);
  if (!mLookedAt.insert(entry).second) return;
  // Another process may have just removed it, and made it again.
  const FolderLock ofEntry = lockFolder(entry, LOCK_EX);
  std::error_code ignored;
  if (ofEntry && !isWhole(entry)) fs::remove_all(entry, ignored);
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
  std::ofstream(draft / kSizeFile) << bytesIn(contentOf(draft));
  fs::rename(draft, entry, error);
  return !error;
}

void FileCache::count(const fs::path& added) const {
  const std::scoped_lock lock(mLock);
  if (mBytes) *mBytes += bytesIn(contentOf(added));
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
  for (const auto& [used, entry] : entries) sizes.push_back(bytesIn(contentOf(entry)));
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
