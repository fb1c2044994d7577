/*
 * Checks the playlist text from both ends: a case gives an item, the exact text expected of the
 * builder, and what the session's parser should read from that text. The builder's output goes
 * straight into the parser, so a change of the format has to be made on both sides and in the
 * cases here.
 */
#include "player/playercore/native/playlist_text.h"

#include <gtest/gtest.h>

#include "player/session/playlist/playlist_parser.h"

namespace {

using namespace MirvoPlayerNS;

MXCoreURLItems one(const char* url, double seconds, const char* type = "") {
  return {std::make_shared<MXCoreURLItem>(
      MXCoreURLItem{.url = url, .seconds = seconds, .itemType = type})};
}

// An address that is itself a whole playlist. The live case expects its line breaks to come
// through as they are, unlike those of the address in the last case.
constexpr char kMaster[] =
    "#EXT-RAW-MASTER-START\n#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1\nhttp://h/a.m3u8\n"
    "#EXT-X-ENDLIST\n#EXT-RAW-MASTER-END";

TEST(PlaylistText, TheSessionReadsBackWhatAnItemHolds) {
  // Seconds go in and milliseconds come out: slices of 10.5 and 20.25 give the target 30750.
  // Pre-rolls add nothing to it, so a feature of 9 stays 9000. A start of 118 stays 118000 in a
  // single slice of 125, but becomes 121000 where the first slice ends at 120.5 and another
  // follows.
  const struct {
    MXCoreSchemePlayerItem item;
    bool isLive;
    std::string text;  // between "TARGETDURATION:" and the end line
    // The kinds are 4 for a pre-roll, 5 for a VIP pre-roll, 11 for the quick-start slice and 0 for
    // the feature.
    const char* read;  // kind@start×slices
  } cases[] = {
      {{.videoURLs = one("http://h/a", 10.5) + one("http://h/b", 20.25, "tail"), .quality = 3},
       false,
       "30750\n#EXT-X-VERSION:2\n#EXT-X-DISCONTINUITY\n#EXTINF:10.500000 HD 0\nhttp://h/a\n"
       "#EXTINF:20.250000\nhttp://h/b\n",
       "0@0×2 "},
      {{.adStartTime = 4,
        .videoURLs = one("http://h/a", 9),
        .preAdURLs = one("http://h/p", 60.5) + one("http://h/q", 60),
        .preVipAdURLs = one("http://h/v", 5),
        .quality = 13,
        .fastPlayUrl = "http://h/f"},
       false,
       "9000\n#EXT-X-VERSION:2\n#EXTINF:60 PRE_AD 0 START_TIME 4000\nhttp://h/p\n"
       "#EXTINF:60 PRE_AD\nhttp://h/q\n#EXTINF:5 PRE_VIPAD START_TIME 4000\nhttp://h/v\n"
       "#EXTINF:0 FIRST_SLICE HD 10 START_TIME 0\nhttp://h/f\n#EXTINF:9.000000 HD 10\nhttp://h/a\n",
       "4@4000×1 4@0×1 5@4000×1 11@0×1 0@0×1 "},
      {{.startTime = 118, .videoURLs = one("http://h/a", 120.5) + one("http://h/b", 60)},
       false,
       "180500\n#EXT-X-VERSION:2\n#EXTINF:120.500000 START_TIME 121000 HD 5\nhttp://h/a\n"
       "#EXTINF:60.000000\nhttp://h/b\n",
       "0@121000×2 "},
      {{.startTime = 118, .videoURLs = one("http://h/a", 125), .quality = 26},
       false,
       "125000\n#EXT-X-VERSION:2\n#EXTINF:125.000000 START_TIME 118000 HD 3\nhttp://h/a\n",
       "0@118000×1 "},
      {{.startTime = 118, .videoURLs = one(kMaster, 0), .quality = 27},
       true,
       "0\n#EXT-X-VERSION:2\n#EXTINF:0.000000 HD -1\n" + std::string(kMaster) + "\n",
       "0@0×0 "},
      {{.videoURLs = one("http://h/a\r\n#EXTINF:9 PRE_AD\nhttp://evil/", 1)},
       false,
       "1000\n#EXT-X-VERSION:2\n#EXTINF:1.000000 HD 5\n"
       "http://h/a%0D%0A#EXTINF:9 PRE_AD%0Ahttp://evil/\n",
       "0@0×1 "},
  };
  for (const auto& c : cases) {
    const std::string text = MXCoreSoftwarePlayerBuildPlayList(c.item, c.isLive).toStdString();
    EXPECT_EQ(text, "#PLSEXTM3U\n#EXT-X-TARGETDURATION:" + c.text + "#EXT-X-ENDLIST\n");

    PlaylistItems items;
    PlaylistParser::ParseMirvoPlayList(text.c_str(), items, false, c.isLive);
    std::string read;
    for (const PlaylistItemInfo& item : items) {
      read += std::to_string(item.type) + '@' + std::to_string(item.startTime) + "×" +
              std::to_string(item.durations.size()) + ' ';
    }
    // In the last case the address holds line breaks and a tag. Reading back a single item shows
    // that neither became a line of its own.
    EXPECT_EQ(read, c.read) << text;
  }
}

}  // namespace
