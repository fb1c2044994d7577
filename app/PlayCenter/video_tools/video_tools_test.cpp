/*
 * Checks the lookup tables of qualities and languages, including texts they do not know.
 */
#include <gtest/gtest.h>

#include "app/PlayCenter/video_tools/lang_tool.h"
#include "app/PlayCenter/video_tools/quality_tool.h"

TEST(VideoQualityTool, NamesEachStreamForPlayerAndDownloads) {
  using Tool = VideoQualityTool;
  const struct {
    QString stream, param, player, download;
  } cases[] = {{"cmaf4sd", "flv", "标清 360P", "标清"},
               {"hd", "mp4", "高清 540P", "高清"},
               {"mp4hd3", "hd3", "蓝光 1080P", "1080P"},
               {"hls4hd3_sdr", "hls4hd3_sdr", "HDR 1080P", "HDR 1080P"},
               {"3gphd", "", "", ""},
               {"", "", "", ""}};
  // Each row goes from stream to parameter, then to the player's label and back, so both
  // directions must agree. "3gphd" is in no row and must give empty texts throughout.
  for (const auto& c : cases) {
    EXPECT_EQ(Tool::stream2QualityParam(c.stream), c.param);
    EXPECT_EQ(Tool::qualityParam2Quality(c.param), c.player);
    EXPECT_EQ(Tool::quality2QualityParam(c.player), c.param);
    EXPECT_EQ(Tool::stream2Quality(c.stream), c.download);
  }
  EXPECT_EQ(Tool::downloadQuality2QualityParam(""), "");
  // "x" is unknown and therefore ends up behind the lowest known quality.
  EXPECT_EQ(Tool::sortQualityParam({"flv", "x", "hd3"}, false), QStringList({"hd3", "flv", "x"}));
  EXPECT_EQ(Tool::maxDownloadQuality({"高清", "1080P", "标清"}), "1080P");
  EXPECT_EQ(Tool::filesizeToNSString(1536), "1.50K");
}

TEST(VideoLangTool, GivesTheIdsThatTheServiceKnows) {
  // "普通话" is not a name in the table, so this covers the alias for "guoyu" in the first row.
  EXPECT_EQ(VideoLangTool::transLangCode2Id(VideoLangTool::transName2langcode("普通话")), "1");
  EXPECT_EQ(VideoLangTool::transLangCode2Id("th"), "16");
  EXPECT_TRUE(VideoLangTool::transLangCode2Id("default").isNull());
}
