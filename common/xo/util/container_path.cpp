#include "common/xo/util/container_path.h"

#include "common/xo/runtime/log_manager.h"
#include "common/xo/util/files.h"
#include "common/xo/util/paths.h"

namespace xo::utils {

int64_t select_container_path(int64_t size, std::string& path) {
  path = get_user_data_path(true);
  return size;
}

int64_t search_container_path(int64_t size, std::string& path) {
  using common::logger;
  const std::filesystem::path executable = get_executable_image_full_name();
  path = executable.parent_path().parent_path() / "Mirvo Files";
  if (filesystem_exists(path)) {
    logger().log(common::LM_DEBUG,
                 "utils::search_container_path: from working directory [PATH = %s].\n",
                 path.c_str());
    return size;
  }
  path = get_user_data_path(false);
  for (const char* name : {"nuvdisk\\cache_0.dat", "mirvodisk\\cache_0.dat"}) {
    if (!filesystem_exists(combine_path_name(path, name))) continue;
    logger().log(common::LM_ERROR,
                 "utils::search_container_path: from user data path: [PATH = %s].\n", path.c_str());
    return size;
  }
  logger().log(common::LM_DEBUG,
               "utils::search_container_path: find_default_container_path: "
               "find default PATH failure\n");
  path.clear();
  return 0;
}

std::string make_drive_path_from_container(const std::string& folder) {
  constexpr int kTries = 3000;
  std::string path;
  for (int n = 0; n < kTries; ++n) {
    path = combine_path_name(folder, "cache_" + std::to_string(n) + ".dat");
    if (!filesystem_exists(path)) break;
  }
  return path;
}

}  // namespace xo::utils
