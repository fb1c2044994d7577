#include "common/xo/util/files.h"

#include <gtest/gtest.h>

#include "common/xo/util/container_path.h"
#include "common/xo/util/file_find.h"
#include "common/xo/util/paths.h"
#include "tests/support/temp_folder.h"

using namespace xo::utils;
namespace fs = std::filesystem;

TEST(Paths, SplitAtTheLastSlashAndDot) {
  const struct {
    std::string path, folder, name, ext;
  } cases[] = {{"/a/b.c.mp4", "/a/", "b.c.mp4", "mp4"},
               {"name", "", "name", ""},
               {"a.b/c", "a.b/", "c", "b/c"},
               {"a/", "a/", "a/", ""}};
  for (const auto& c : cases) {
    EXPECT_EQ(parse_file_path(c.path), c.folder);
    EXPECT_EQ(parse_file_name(c.path), c.name);
    EXPECT_EQ(get_file_ext(c.path), c.ext);
  }
  EXPECT_EQ(combine_path_name("", "b"), "/b");
  EXPECT_EQ(combine_path_name("a/", "b"), "a/b");
  EXPECT_TRUE(filesystem_equivalent(get_executable_image_path() + get_executable_image_name(),
                                    "/proc/self/exe"));
}

TEST(Paths, NamesLoseWhatFileSystemsRefuse) {
  std::string name = "\tA:\\/\xE7\x94\xB5\n?";
  xo::FixFileName(name);
  EXPECT_EQ(name, "A---\xE7\x94\xB5-");
}

TEST(Files, FoldersAreMadeAsTheUmaskAllows) {
  const support::TempFolder temp;
  ASSERT_EQ(ensure_directory_path(temp / "a/b/"), 0);
  fs::create_directory(temp / "usual");
  EXPECT_EQ(fs::status(temp / "a/b").permissions(), fs::status(temp / "usual").permissions());
  buffer_to_file("", 0, temp / "file", false);
  EXPECT_EQ(ensure_directory_path(temp / "file"), -1);
  EXPECT_EQ(ensure_directory_path(temp / "file/below"), -1);
}

TEST(Files, WholeFilesComeBackAndFailuresAreTold) {
  const support::TempFolder temp;
  const std::string path = temp / "file";
  EXPECT_EQ(buffer_to_file("a", 1, path, false), 1);
  EXPECT_EQ(buffer_to_file("bc", 2, path, true), 2);
  EXPECT_EQ(buffer_to_file("a", 1, temp / "no/folder", false), -1);
  EXPECT_EQ(buffer_to_file("a", 1, "/dev/full", false), -1);
  EXPECT_EQ(file_md5(path), "900150983CD24FB0D6963F7D28E17F72");
  EXPECT_EQ(file_md5(temp.path()), "");

  xo::common::Message_Block block;
  for (const bool append : {true, false, true}) EXPECT_EQ(file_to_buffer(path, block, append), 3);
  ASSERT_TRUE(filesystem_resize_file(path, 11 << 20));
  EXPECT_EQ(file_to_buffer(path, block, false), -1);
  EXPECT_STREQ(block.rd_ptr(), "abcabc");
  EXPECT_TRUE(filesystem_remove(path));
  EXPECT_FALSE(filesystem_remove(path));
  EXPECT_EQ(filesystem_filesize(path), 0u);
}

TEST(FileFind, WildcardsMatchWhateverTheCase) {
  const std::tuple<const char*, const char*, bool> cases[] = {
      {"abcd", "abc*", true}, {"abcd", "abc?", false},     {"ac", "a?c", true},
      {"AbC", "a?c", true},   {"abbc", "a?c", false},      {"", "*", false},
      {"abc", "ab", false},   {"a.dat.dat", "*.dat", true}};
  for (const auto& [name, pattern, matches] : cases) {
    EXPECT_EQ(FileFind::checkWildCard(name, pattern), matches) << name << " " << pattern;
  }
  std::string stars;
  for (int i = 0; i < 40; ++i) stars += "*a";
  EXPECT_FALSE(FileFind::checkWildCard(std::string(200, 'a'), stars + "b"));
}

TEST(FileFind, FindsFilesButNoFolders) {
  const support::TempFolder temp;
  buffer_to_file("", 0, temp / "CACHE_7.DAT", false);
  ensure_directory_path(temp / "cache_0.dat");
  FileFind finder;
  FileFind::FindData found;
  ASSERT_TRUE(finder.findFile((temp / "cache*.dat").c_str(), &found));
  EXPECT_STREQ(found.plainName(), "CACHE_7.DAT");
  EXPECT_FALSE(finder.findNextFile(&found));
  EXPECT_FALSE(finder.findFile((temp / "missing/*").c_str(), &found));
}

TEST(ContainerPath, IsFoundInTheUsersDataFolder) {
  const support::TempHome home;
  std::string path;
  EXPECT_EQ(search_container_path(9, path), 0);
  select_container_path(9, path);
  buffer_to_file("", 0, path + "/mirvodisk\\cache_0.dat", false);
  buffer_to_file("", 0, make_drive_path_from_container(path), false);
  EXPECT_EQ(search_container_path(9, path), 9);
  EXPECT_EQ(make_drive_path_from_container(path), path + "/cache_1.dat");
}
