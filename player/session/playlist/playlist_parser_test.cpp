#include "player/session/playlist/playlist_parser.h"

#include <gmock/gmock.h>

namespace MirvoPlayerNS {
namespace {

using testing::ElementsAre;

PlaylistItems parse(const std::string& entries, bool preload = false, int live = 0) {
  PlaylistItems items;
  PlaylistParser::ParseMirvoPlayList(("#PLSEXTM3U\n" + entries).c_str(), items, preload, live);
  return items;
}

TEST(PlaylistParser, CarriesAStartTimeIntoTheNextAdAndWrapsIt) {
  const auto items = parse(
      "#EXTINF:15 PRE_AD START_TIME 20000\nhttp://h/a.mp4\n"
      "#EXTINF:15 PRE_AD COUNT_DOWN 5\nhttp://h/b.mp4\n#EXTINF:5 POST_AD\nhttp://h/c.mp4\n");
  ASSERT_EQ(items.size(), 1u);
  EXPECT_EQ(items[0].startTime, 5000);
  EXPECT_EQ(items[0].countDown, 5);
  EXPECT_EQ(
      items[0].targetUrl,
      R"(mvstream://[[:ads="1":]][[:hd="-1":]][[:singleslice="0":]][[:url="http://h/b.mp4":]])");
}

TEST(PlaylistParser, LeavesOutTheSlicesBeforeAPreloadsStart) {
  const auto items = parse(
      "#EXTINF:10.5 START_TIME 15000 HD "
      "2\nhttp://h/1.mp4\n#EXTINF:10\nhttp://h/2.mp4?disable_netcache=1\n",
      true);
  ASSERT_EQ(items.size(), 1u);
  EXPECT_THAT(items[0].durations, ElementsAre(10, 10));
  EXPECT_EQ(items[0].url, "#PLSEXTM3U\n#EXTINF:10\nhttp://h/2.mp4\n");
  EXPECT_THAT(
      PlaylistParser::sliceUrls(items[0].targetUrl),
      ElementsAre(
          R"(mvstream://[[:ads="0":]][[:hd="2":]][[:sliceid="0":]][[:duration="10":]][[:singleslice="0":]][[:url="http://h/2.mp4":]])"));
}

TEST(PlaylistParser, GivesAStreamItsOneAddressOrItsMasterList) {
  const struct {
    const char* entries;
    int live;
    int scheme;
    const char* target;
  } cases[] = {
      {"#EXTINF:9\nhttps://h/a.m3u8\n#EXTINF:9\nhttp://h/b.mp4\n", 0, kSchemeHttps,
       "https://h/a.m3u8"},
      {"#EXTINF:0\nrtsp://h/a.mp4\n#EXT-X-ENDLIST\n", 0, kSchemeRtsp, "rtsp://h/a.mp4"},
      {"#EXTINF:0\nhttp://h/a.flv\n#EXT-X-ENDLIST\n", 1, kSchemeHttp, "http://h/a.flv"},
      {"#EXTINF:9\n#EXT-RAW-MASTER-START\n#EXTM3U\nx\n#EXT-RAW-MASTER-END\n#EXT-X-ENDLIST\n", 0,
       kSchemeRawMaster, "#EXTM3U\nx\n"},
  };
  for (const auto& c : cases) {
    const auto items = parse(c.entries, false, c.live);
    ASSERT_EQ(items.size(), 1u);
    EXPECT_EQ(items[0].scheme, c.scheme);
    EXPECT_EQ(items[0].targetUrl, c.target);
  }
}

}  // namespace
}  // namespace MirvoPlayerNS
