#include "daemon/source/swap_file_claim.h"

#include <filesystem>
#include <mutex>
#include <set>

#include "common/xo/runtime/singleton.h"

namespace mxget {
namespace {

struct claimed_files {
  static constexpr bool kOutlivesExit = true;  // a worker may hold its source until the very end

  std::mutex lock;
  std::set<std::string> paths;
  std::multiset<std::string> kept;
};

claimed_files& claimed() { return *xo::common::Singleton<claimed_files>::instance(); }

std::string resolve(const std::string& path) {
  std::error_code error;
  const std::string resolved = std::filesystem::weakly_canonical(path, error);
  return error ? path : resolved;
}

}  // namespace

std::unique_ptr<swap_file_claim> swap_file_claim::take(const std::string& path) {
  std::string resolved = resolve(path);
  const std::scoped_lock lock(claimed().lock);
  if (!claimed().paths.insert(resolved).second) return nullptr;
  return std::unique_ptr<swap_file_claim>(new swap_file_claim(std::move(resolved)));
}

swap_file_claim::~swap_file_claim() {
  const std::scoped_lock lock(claimed().lock);
  claimed().paths.erase(mPath);
}

void kept_files::add(const std::vector<std::string>& paths) {
  const std::scoped_lock lock(claimed().lock);
  for (const std::string& path : paths) {
    const auto [added, is_new] = mPaths.insert(resolve(path));
    if (is_new) claimed().kept.insert(*added);
  }
}

void kept_files::drop() {
  const std::scoped_lock lock(claimed().lock);
  for (const std::string& path : mPaths) claimed().kept.extract(path);
  mPaths.clear();
}

bool kept_files::is_of_another(const std::string& path) const {
  const std::string resolved = resolve(path);
  const std::scoped_lock lock(claimed().lock);
  return claimed().kept.count(resolved) > mPaths.count(resolved);
}

bool kept_files::allow(const std::string& path) const {
  const std::string resolved = resolve(path);
  const std::scoped_lock lock(claimed().lock);
  return mPaths.contains(resolved) || !claimed().kept.contains(resolved);
}

}  // namespace mxget
