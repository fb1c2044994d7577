#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace service {

// Folders that are made once and kept, until those longest unused must give way to the limit.
// Any number of threads and processes may share one cache.
class FileCache {
 public:
  // Fills the empty folder that it is given; false when it can't.
  using Maker = std::function<bool(const std::filesystem::path&)>;

  FileCache(std::filesystem::path folder, uint64_t limitBytes);

  // The first to ask for a name makes its folder, others wait for that. Nothing when it can't be
  // made; the next call tries again.
  std::optional<std::filesystem::path> get(const std::string& name, const Maker& make) const;

 private:
  void removeIfDamaged(const std::filesystem::path& entry) const;
  bool makeOnce(const std::filesystem::path& entry, const Maker& make) const;
  void count(const std::filesystem::path& added) const;
  uint64_t trim(const std::filesystem::path& spared) const;

  const std::filesystem::path mFolder;
  const uint64_t mLimitBytes;

  mutable std::mutex mLookLock;
  mutable std::set<std::filesystem::path> mLookedAt;

  mutable std::mutex mLock;
  // What the folders take; nothing before they are first looked through. What other processes add
  // counts from the next time on.
  mutable std::optional<uint64_t> mBytes;
};

}  // namespace service
