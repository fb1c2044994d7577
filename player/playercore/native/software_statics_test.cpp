/*
 * Checks the cache size and the clearing on a real folder that holds a file of its own, a nested
 * file and a link leading out of it.
 */
#include "player/playercore/native/software_statics.h"

#include <gtest/gtest.h>

#include "common/osal/whole_file.h"
#include "tests/support/temp_folder.h"

namespace {

TEST(FileCache, ClearingEmptiesItsFoldersAndFollowsNoLink) {
  const support::TempFolder folder;
  const auto root = folder.path() / "cache";
  MXCoreSoftwarePlayerStatics::configMirvoFileCacheSystem(root.c_str(), 0, 16);
  create_directories(root / "films/deep");
  create_directories(folder.path() / "precious");
  create_directory_symlink(folder.path() / "precious", root / "link");
  for (const auto& file : {root / "own", root / "films/deep/a", root / "link/kept"}) {
    ASSERT_TRUE(WriteWholeFile(file, std::string(1 << 20, 'x')));
  }
  // Three files of 1 MiB were written, but the one behind the link does not count, so 2 are left.
  EXPECT_EQ(MXCoreSoftwarePlayerStatics::getMirvoFileCacheSize(), 2);

  MXCoreSoftwarePlayerStatics::clearMirvoFileCache();
  EXPECT_TRUE(std::filesystem::is_empty(root / "films"));
  EXPECT_TRUE(exists(root / "own"));
  // Written through the link, so it would be gone if clearing had followed it.
  EXPECT_TRUE(exists(folder.path() / "precious/kept"));
}

}  // namespace
