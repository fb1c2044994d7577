#include "daemon/merge/store_name.h"

#include <gtest/gtest.h>

#include "common/osal/whole_file.h"
#include "tests/support/temp_folder.h"

namespace mxget {
namespace {

namespace fs = std::filesystem;

TEST(StoreName, ANewFilmReplacesNoOther) {
  const struct {
    std::vector<const char*> existing;
    const char* suffix;
    bool overwrite;
    const char* expected;
  } cases[] = {
      {{}, "mp4", false, "VideoCache/Clip.qvx"},
      {{"Clip.mp4"}, "mp4", false, "VideoCache/Clip (1).qvx"},
      {{"Clip.mp4", "Clip (3).mp4"}, "mp4", false, "VideoCache/Clip (4).qvx"},
      {{"Clip(3).mp4", "Clip.flv", "Other.mp4"}, "mp4", false, "VideoCache/Clip.qvx"},
      {{"VideoCache/Clip.qvx", "VideoCache/Clip (1).qvx"}, "mp4", false, "VideoCache/Clip (2).qvx"},
      {{"VideoCache/Clip.qvx", "VideoCache/Clip.qvx.tmp"}, "mp4", false, "VideoCache/Clip.qvx"},
      {{"VideoCache/Clip.qvx", "Clip.mp4"}, "mp4", true, "VideoCache/Clip.qvx"},
      {{"CLIP.MP4"}, "mp4", false, "VideoCache/Clip (1).qvx"},
      {{"Clip"}, "", false, "Clip (1)"},
      {{"Clip.tmp"}, "", false, "Clip"},
  };
  const fs::path before = fs::current_path();
  for (const auto& c : cases) {
    const support::TempFolder folder;
    fs::current_path(folder.path());
    fs::create_directory("VideoCache");
    for (const char* name : c.existing) EXPECT_TRUE(WriteWholeFile(folder / name, ""));
    EXPECT_EQ(final_store_path("Clip", c.suffix, c.overwrite), c.expected);
  }
  fs::current_path(before);
}

TEST(StoreName, ALongTitleLosesWholeCharactersAndKeepsItsQuality) {
  std::string title = "a";
  for (int i = 0; i < 100; ++i) title += "影";
  const std::string name = fs::path(final_store_path(title + "_超清 720P", "mp4", true)).filename();
  EXPECT_LE((name + " (99).tmp.enc").size(), 255u);
  EXPECT_TRUE(name.ends_with("影影_超清 720P.qvx")) << name;
}

}  // namespace
}  // namespace mxget
