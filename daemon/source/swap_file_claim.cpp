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
};

claimed_files& claimed() { return *xo::common::Singleton<claimed_files>::instance(); }

}  // namespace

std::unique_ptr<swap_file_claim> swap_file_claim::take(const std::string& path) {
  std::error_code error;
  std::string resolved = std::filesystem::weakly_canonical(path, error);
  if (error) resolved = path;

  const std::scoped_lock lock(claimed().lock);
  if (!claimed().paths.insert(resolved).second) return nullptr;
  return std::unique_ptr<swap_file_claim>(new swap_file_claim(std::move(resolved)));
}

swap_file_claim::~swap_file_claim() {
  const std::scoped_lock lock(claimed().lock);
  claimed().paths.erase(mPath);
}

}  // namespace mxget
