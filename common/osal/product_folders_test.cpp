#include "common/osal/product_folders.h"

#include <gtest/gtest.h>

#include <fstream>

#include "tests/support/temp_folder.h"

using support::ScopedVariable;
using enum ProductFolder;

TEST(ProductFolders, MirvoHomeMovesThemAll) {
  const support::TempHome home;
  for (const ProductFolder folder : {kData, kConfig, kCache, kLog, kMovies, kWorking}) {
    EXPECT_EQ(FolderPath(folder).parent_path(), home.path());
  }
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(home.path()), {}), 6);
}

TEST(ProductFolders, ARelativeHomeStaysTheSameForAProgramStartedElsewhere) {
  const char* const inherited = std::getenv("MIRVO_HOME");
  const bool anchored = inherited && inherited == std::filesystem::current_path() / "near";
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // starts this program anew
  const ScopedVariable home("MIRVO_HOME", "near");
  EXPECT_EXIT(std::_Exit(anchored ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(ProductFolders, FollowTheDesktopOtherwise) {
  const support::TempFolder user;
  const ScopedVariable environment[] = {{"MIRVO_HOME", std::nullopt},
                                        {"HOME", user.path()},
                                        {"XDG_CONFIG_HOME", user.path()},
                                        {"XDG_CACHE_HOME", "relative"},
                                        {"XDG_DATA_HOME", std::nullopt}};
  EXPECT_EQ(FolderPath(kConfig), user / "mirvo");
  EXPECT_EQ(FolderPath(kCache), user / ".cache/mirvo");
  EXPECT_EQ(FolderPath(kData), user / ".local/share/mirvo");
  EXPECT_EQ(FolderPath(kMovies), user / "Videos");

  std::ofstream(user / "user-dirs.dirs") << "# comment\nXDG_VIDEOS_DIR=\"$HOME/Meine Filme\"\n";
  EXPECT_EQ(FolderPath(kMovies), user / "Meine Filme");

  std::ofstream(user / "user-dirs.dirs") << "XDG_VIDEOS_DIR=\"$HOME/\"\n";
  EXPECT_EQ(FolderPath(kMovies), user / "Videos");
}
