#include "common/xo/util/support_helpers.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include "common/osal/whole_file.h"
#include "tests/support/temp_folder.h"

TEST(GZipUtil, MakesAGzipFile) {
  const support::TempFolder temp;
  const std::string data(5000, 'x');
  const std::string packed = GZipUtil::compressData(data).value();
  EXPECT_TRUE(packed.starts_with("\x1F\x8B"));
  ASSERT_TRUE(WriteWholeFile(temp / "a.gz", packed));
  std::string unpacked(6000, '\0');
  gzFile file = gzopen((temp / "a.gz").c_str(), "r");
  unpacked.resize(gzfread(unpacked.data(), 1, unpacked.size(), file));
  EXPECT_EQ(gzclose(file), Z_OK);
  EXPECT_EQ(unpacked, data);
  EXPECT_FALSE(GZipUtil::compressData(""));
}

TEST(SystemInfor, PrefersAVersionOfThreeParts) {
  EXPECT_EQ(SystemInfor::versionIn("1.2 on 6.1.0-13-amd64"), "6.1.0");
  EXPECT_EQ(SystemInfor::versionIn("6.12-rc1"), "6.12");
  EXPECT_EQ(SystemInfor::versionIn("rolling"), "0.0.0");
}
