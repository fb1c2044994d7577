/*
 * Checks which file a new logger continues, when it moves on, and that it writes nothing without a
 * folder. Each test logs through a temporary logger, which stops its thread and closes its file at
 * the end of the statement, so the text can be read right after.
 */
#include "media/rezav/base/file_logger.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "common/osal/whole_file.h"

namespace fs = std::filesystem;

namespace {
constexpr uintmax_t kFull = 0xF00000;

class Files : public testing::Test {
 protected:
  Files() { fs::create_directory(mFolder); }
  ~Files() override { fs::remove_all(mFolder); }

  fs::path File(int index) const { return mFolder / ("native_" + std::to_string(index) + ".log"); }
  void MakeFull(int index) const {
    std::ofstream(File(index)).flush();
    fs::resize_file(File(index), kFull);
  }
  static std::string Read(const fs::path& file) { return ReadWholeFile(file).value_or(""); }

  const fs::path mFolder = testing::TempDir() + "file_logger_" + std::to_string(getpid());
};
}  // namespace

TEST_F(Files, FirstWithRoomIsContinued) {
  MakeFull(0);
  std::ofstream(File(1)) << "before\n";
  FileLogger::Create(mFolder)->Log(5, "tag", "%s", std::string(5000, 'x').c_str());
  const std::string text = Read(File(1));
  EXPECT_TRUE(text.starts_with("before\n[20")) << text;
  // Of the 5000 characters 4095 are left, since the message buffer holds 4096 with the closing
  // null.
  EXPECT_NE(text.find(") WARN tag: " + std::string(4095, 'x')), std::string::npos);
  EXPECT_EQ(text.back(), '\n');
}

TEST_F(Files, FullOneIsFollowedByAnEmptiedOne) {
  for (const int index : {0, 1, 2}) MakeFull(index);
  FileLogger::Create(mFolder)->Log(0, "tag", "text");
  // The logger opens file 0 when all are full, but leaves it as it was and writes to file 1.
  EXPECT_EQ(fs::file_size(File(0)), kFull);
  EXPECT_TRUE(Read(File(1)).ends_with(" UNKNOWN tag: text\n"));
}

TEST_F(Files, NoFolderNoLog) {
  const fs::path missing = mFolder / "missing" / "folder";
  FileLogger::Create(missing)->Log(6, "tag", "text");
  EXPECT_FALSE(fs::exists(missing));
}
