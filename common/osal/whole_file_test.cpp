/*
 * Runs the whole-file functions against a real temporary folder: what is read must equal what was
 * last written, and a write that fails must change nothing.
 */
#include "common/osal/whole_file.h"

#include <gtest/gtest.h>

#include "tests/support/full_disk.h"
#include "tests/support/temp_folder.h"

TEST(WholeFile, ReadsWhatWasWrittenLast) {
  const support::TempFolder folder;
  // Each content is shorter than the last, so a tail left from the longer file would show. The NUL
  // bytes rule out C string handling, and an empty file must still read as a value, unlike a
  // missing one.
  for (const std::string& content : {std::string(100000, '\0'), std::string("ab"), std::string()}) {
    ASSERT_TRUE(WriteWholeFile(folder / "file", content));
    EXPECT_EQ(ReadWholeFile(folder / "file"), content);
  }
  EXPECT_FALSE(ReadWholeFile(folder / "missing"));
  EXPECT_FALSE(ReadWholeFile(folder.path()));
}

TEST(WholeFile, AReplacedFileIsReadableForNobodyElse) {
  const support::TempFolder folder;
  const auto file = folder / "file";
  ASSERT_TRUE(WriteWholeFile(file, "old"));
  permissions(file, std::filesystem::perms(0600));
  ASSERT_TRUE(WriteWholeFile(file, "new"));
  EXPECT_EQ(status(file).permissions(), std::filesystem::perms(0600));
}

TEST(WholeFile, AFailedWriteKeepsTheOldFileAndLeavesNoOther) {
  const support::TempFolder folder;
  ASSERT_TRUE(WriteWholeFile(folder / "file", "old"));

  const bool written = support::onFullDisk(
      4, [&] { return WriteWholeFile(folder / "file", "longer than the limit"); });

  EXPECT_FALSE(written);
  EXPECT_EQ(ReadWholeFile(folder / "file"), "old");
  // A temporary file left behind by the failed write would make this 2.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}
