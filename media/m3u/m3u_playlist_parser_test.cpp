/*
 * Checks the parser through two sample playlists, one with segments and one with variants, and
 * through short texts with a single fault each. The samples are parsed whole and also in two
 * pieces, cut at every position, and both ways must give the same items. Values are compared as
 * text, so that one table can hold numbers and strings. The last test resolves addresses directly,
 * without a parser.
 */
#include "media/m3u/m3u_playlist_parser.h"

#include <gtest/gtest.h>

#include <string>

#include "media/m3u/playlist_url.h"

namespace {
// The slash in the query must not be mistaken for the end of a folder.
constexpr char kBase[] = "http://host/films/list.m3u8?sign=a/b";

// Mixes what real playlists mix: both line ends, a comma inside quotes, an empty line, ranges with
// and without an offset, relative and absolute addresses, a size without a value, and an end tag
// without a line end.
constexpr std::string_view kMedia =
    "#EXTM3U\r\n#EXT-X-TARGETDURATION: 10\n#EXT-X-MEDIA-SEQUENCE:7\n"
    "#EXT-X-MAP:URI=\"init.mp4\"\n"
    "#EXT-X-KEY:METHOD=AES-128,URI=\"/key?a=1,2\",IV=0x01,KEYFORMAT=\"x\"\n"
    "#EXTINF:2.5,title filesize=900\n#EXT-X-BYTERANGE:500@200\n0.ts\n\n"
    "#EXT-X-DISCONTINUITY\n#EXTINF:4\n#EXT-X-PRIVINF:FILESIZE=77\n#EXT-X-BYTERANGE:1000\n/1.ts\n"
    "#EXTINF:1,\n#EXT-X-PRIVINF:FILESIZE\nhttps://other/2.ts\n#EXT-X-ENDLIST";

// The variants differ in how their kinds are found: through a group, through known codecs, through
// a codec that is in no table, through a "video/" type and through nothing at all.
constexpr std::string_view kMaster =
    "#EXTM3U\n"
    "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"a\",NAME=\"en\",LANGUAGE=\"en\",URI=\"/en.m3u8\"\n"
    "#EXT-X-MEDIA:TYPE=audio,GROUP-ID=\"a\",NAME=\"own\",DEFAULT=yes\n"
    "#EXT-X-MEDIA:TYPE=CLOSED-CAPTIONS,GROUP-ID=\"cc\",NAME=\"cc\"\n"
    "#EXT-X-STREAM-INF:BANDWIDTH=800,RESOLUTION=640x360,AUDIO=\"a\",streamtype=\"hd\"\n0.m3u8\n"
    "#EXT-X-STREAM-INF:BANDWIDTH=8x,CODECS=\"avc1.4d, mp4a.40\"\n1.m3u8\n"
    "#EXT-X-STREAM-INF:CODECS=\"hvc1.1\"\n2.m3u8\n"
    "#EXT-X-STREAM-INF:CODECS=\"video/hevc,audio/aac\"\n3.m3u8\n"
    "#EXT-X-STREAM-INF:\n4.m3u8\n";

M3UPlaylistParser parsed(std::string_view text, const char* base = kBase) {
  return {base, text.data(), text.size()};
}

int32_t feed(M3UPlaylistParser& parser, std::string_view text, bool final = false) {
  return parser.parseLines(text.data(), text.size(), final);
}

std::string uriAt(const M3UPlaylistParser& parser, size_t index) {
  AString uri;
  // itemAt() clears the output for an index past the end, so such an item reads as an empty
  // string.
  parser.itemAt(index, &uri);
  return uri.c_str();
}

// The value as text, whatever its type; "-" when it is missing.
std::string valueAt(const M3UPlaylistParser& parser, size_t index, const char* key) {
  sp<AMessage> meta;
  if (!parser.itemAt(index, nullptr, &meta) || !meta) return "-";
  if (int32_t value; meta->findInt32(key, &value)) return std::to_string(value);
  if (int64_t value; meta->findInt64(key, &value)) return std::to_string(value);
  AString text = "-";
  meta->findString(key, &text);
  return text.c_str();
}

struct Value {
  size_t item;
  const char* key;
  const char* expected;
};

void expectValues(const M3UPlaylistParser& parser, std::initializer_list<Value> values) {
  for (const auto& [item, key, expected] : values) {
    EXPECT_EQ(valueAt(parser, item, key), expected) << key << " of item " << item;
  }
}

TEST(M3UPlaylistParser, TagsBelongToTheNextSegment) {
  const M3UPlaylistParser parser = parsed(kMedia);
  ASSERT_EQ(parser.initCheck(), M3U_OK);
  ASSERT_EQ(parser.size(), 3u);
  EXPECT_EQ(uriAt(parser, 0), "http://host/films/0.ts");
  // The second range names no offset and so starts at 700, where the first one, 200 plus 500,
  // ended. Key, discontinuity and size appear only on the segment that follows their line.
  expectValues(parser, {{0, "durationUs", "2500000"},
                        {0, "durationOffsetUs", "0"},
                        {0, "filesize", "900"},
                        {0, "range-offset", "200"},
                        {0, "cipher-method", "AES-128"},
                        {0, "cipher-uri", "http://host/key?a=1,2"},
                        {0, "cipher-iv", "0x01"},
                        {0, "periodIndex", "0"},
                        {1, "cipher-method", "-"},
                        {1, "discontinuity", "1"},
                        {1, "filesize", "77"},
                        {1, "range-offset", "700"},
                        {1, "range-length", "1000"},
                        {2, "discontinuity", "-"},
                        {2, "periodIndex", "1"},
                        {2, "filesize", "-"},
                        {2, "durationOffsetUs", "6500000"}});
  int32_t sequence = 0;
  EXPECT_TRUE(parser.meta()->findInt32("media-sequence", &sequence));
  EXPECT_EQ(sequence, 7);
  EXPECT_FALSE(parser.isLive());
  EXPECT_TRUE(parser.hasDiscontinuity());
  // The sample has a map line, but only a fed parser reads it.
  EXPECT_FALSE(parser.hasInitSection());
}

TEST(M3UPlaylistParser, RefusesMalformedPlaylists) {
  const std::string rendition = "#EXT-X-MEDIA:GROUP-ID=\"a\",NAME=\"n\",";
  // Every text gets a valid header in front, so the refusal must come from the lines themselves.
  // Among them are a segment without a duration, numbers out of range, mixtures of segments and
  // variants, a group that was never declared, renditions with a missing or unfit attribute, and
  // one group with two types.
  const std::string cases[] = {
      "0.ts",
      "#EXT-X-TARGETDURATION:10 ",
      "#EXT-X-MEDIA-SEQUENCE",
      "#EXTINF:nan,",
      "#EXTINF:inf,",
      "#EXTINF:1000001,",
      "#EXTINF:-1e300,",
      "#EXT-X-BYTERANGE:5@x",
      "#EXT-X-BYTERANGE:9223372036854775807@1",
      "#EXT-X-TARGETDURATION:1\n#EXT-X-STREAM-INF:BANDWIDTH=1",
      "#EXT-X-STREAM-INF:BANDWIDTH=1\n#EXTINF:1,",
      "#EXT-X-STREAM-INF:CODECS=avc1",
      "#EXT-X-STREAM-INF:AUDIO=\"unknown\"",
      rendition,
      rendition + "TYPE=SMELL",
      rendition + "TYPE=AUDIO,FORCED=NO",
      rendition + "TYPE=AUDIO,DEFAULT=maybe",
      rendition + "TYPE=AUDIO,URI=a.m3u8",
      rendition + "TYPE=AUDIO\n" + rendition + "TYPE=VIDEO",
      "#EXTINF:1,\nHTTP://M.INVALID/etc/passwd",
  };
  for (const std::string& lines : cases) {
    EXPECT_EQ(parsed("#EXTM3U\n" + lines).initCheck(), M3U_MALFORMED) << lines;
  }
  // The space makes the header unknown, the duration is then skipped with all other tags, and the
  // segment fails for want of it.
  EXPECT_EQ(parsed("#EXTM3U \n#EXTINF:1,\n0.ts").initCheck(), M3U_MALFORMED);
  // A negative duration passes as long as it isn't beyond the limits tried above.
  EXPECT_EQ(parsed("#EXTM3U\n#EXTINF:-1,\n0.ts").initCheck(), M3U_OK);
  EXPECT_EQ(parsed("").initCheck(), M3U_OK);
}

TEST(M3UPlaylistParser, TakesAByteOrderMarkAndSchemesInCapitals) {
  const M3UPlaylistParser parser = parsed("\xEF\xBB\xBF#EXTM3U\n#EXTINF:1,\nHttps://H/A.ts");
  ASSERT_EQ(parser.initCheck(), M3U_OK);
  // Only the scheme is put in small letters; host and path keep theirs.
  EXPECT_EQ(uriAt(parser, 0), "https://H/A.ts");
}

TEST(M3UPlaylistParser, AShortTextNamesNoGigabytes) {
  const std::string base = "http://h/" + std::string(4000, 'b') + "/l";
  std::string text = "#EXTM3U\n";
  while (text.size() < 500000) text += "#EXTINF:1\na\n";
  // The 500000 characters hold 41666 segments. With this base each address takes 4011 bytes, about
  // 167 million in all, which is above the limit. With the usual base it takes 19, and the same
  // text passes.
  EXPECT_EQ(parsed(text, base.c_str()).initCheck(), M3U_MALFORMED);
  EXPECT_EQ(parsed(text).initCheck(), M3U_OK);
}

TEST(M3UPlaylistParser, ReadsVariantsAndTheirKinds) {
  const M3UPlaylistParser parser = parsed(kMaster);
  ASSERT_EQ(parser.initCheck(), M3U_OK);
  // "8x" is no number, so the bandwidth is left out while the variant stays. The "video/" type is
  // stored as "vcodec" and leaves no "codecs".
  expectValues(parser, {{0, "bandwidth", "800"},
                        {0, "width", "640"},
                        {0, "height", "360"},
                        {0, "streamtype", "hd"},
                        {1, "bandwidth", "-"},
                        {1, "codecs", "avc1.4d, mp4a.40"},
                        {3, "vcodec", "hevc"},
                        {3, "codecs", "-"}});
  for (size_t index = 0; index < 5; ++index) {
    // Only variant 2 names a codec list in which no codec is known. Variants 3 and 4 have no list
    // and count as having both kinds.
    EXPECT_EQ(parser.hasType(index, "audio"), index != 2) << index;
    EXPECT_EQ(parser.hasType(index, "video"), index != 2) << index;
  }
  // Variant 0 has its picture in its own playlist and its sound in that of the group.
  EXPECT_TRUE(parser.hasSeparateRenditions());
  // Closed captions are read and checked, but they make no group.
  EXPECT_EQ(parser.mediaGroup("cc"), nullptr);
}

TEST(M3UPlaylistParser, TheSelectedRenditionGivesTheSound) {
  const M3UPlaylistParser parser = parsed(kMaster);
  const sp<MediaGroup> group = parser.mediaGroup("a");
  AString uri, language;
  EXPECT_TRUE(parser.getTypeURI(0, "audio", &uri));
  EXPECT_STREQ(uri.c_str(), "http://host/en.m3u8");

  // The address above shows that track 0 is selected already, and choosing it again is refused.
  // Index 2 lies behind the two tracks.
  EXPECT_EQ(group->selectTrack(0, true), M3U_BAD_TRACK);
  EXPECT_EQ(group->selectTrack(2, true), M3U_BAD_TRACK);
  EXPECT_EQ(group->selectTrack(1, true), M3U_OK);
  EXPECT_TRUE(parser.getTypeURI(0, "audio", &uri));
  // Track 1 has no address, so the sound comes from the variant's own playlist.
  EXPECT_STREQ(uri.c_str(), "http://host/films/0.m3u8");
  group->getTrackInfo(1)->findString("language", &language);
  // The line of this track names no language.
  EXPECT_STREQ(language.c_str(), "und");

  // Only the track that is selected at the moment can be given up. Afterwards the group has no
  // address to offer.
  EXPECT_EQ(group->selectTrack(0, false), M3U_BAD_TRACK);
  EXPECT_EQ(group->selectTrack(1, false), M3U_OK);
  EXPECT_FALSE(parser.getTypeURI(0, "audio", &uri));
}

TEST(M3UPlaylistParser, FeedingGivesEveryItemOnceWhereverTheTextIsCut) {
  for (const std::string_view text : {kMedia, kMaster}) {
    const M3UPlaylistParser whole = parsed(text);
    for (size_t cut = 1; cut < text.size(); ++cut) {
      M3UPlaylistParser fed(kBase);
      // Both M3U_OK and M3U_NEED_MORE are right here, because a master playlist counts as finished
      // whenever the cut falls behind a line end.
      ASSERT_NE(feed(fed, text.substr(0, cut)), M3U_MALFORMED) << cut;
      ASSERT_EQ(feed(fed, text.substr(cut)), M3U_OK) << cut;
      ASSERT_EQ(fed.size(), whole.size()) << cut;
      EXPECT_EQ(uriAt(fed, 1), uriAt(whole, 1));
      EXPECT_EQ(fed.hasSeparateRenditions(), whole.hasSeparateRenditions());
    }
  }
}

TEST(M3UPlaylistParser, AFedPlaylistIsReadableBeforeItsEnd) {
  M3UPlaylistParser parser(kBase);
  EXPECT_EQ(feed(parser, "#EXTM3U\n#EXT-X-MAP:URI=\"init.mp4\"\n#EXTINF:2,\n0.ts\n"),
            M3U_NEED_MORE);
  EXPECT_EQ(parser.initCheck(), M3U_NOT_PARSED);
  EXPECT_EQ(valueAt(parser, 0, "durationOffsetUs"), "-1");
  // The offsets of a fed playlist start at -1, so one segment of 2 s ends at 1999999.
  EXPECT_EQ(parser.parsedDurationUs(), 1'999'999);
  AString init;
  EXPECT_TRUE(parser.getInitSectionUrl(&init));
  EXPECT_STREQ(init.c_str(), "http://host/films/init.mp4");

  // Even as the final piece, a line without its end is held back; its four bytes stay in the
  // buffer.
  EXPECT_EQ(feed(parser, "#EXTINF:2,\n1.ts", true), M3U_NEED_MORE);
  // Four buffered bytes and 8188 new ones would make 8192, one more than is accepted. The next
  // call shows that the buffered line survives the refusal.
  EXPECT_EQ(feed(parser, std::string(8188, 'x')), M3U_MALFORMED);
  EXPECT_EQ(feed(parser, "\n", true), M3U_OK);
  EXPECT_EQ(uriAt(parser, 1), "http://host/films/1.ts");
  // Finished by the caller, not by an end tag, the playlist still counts as live.
  EXPECT_TRUE(parser.isLive());
}

TEST(PlaylistUrl, IsResolvedAgainstItsBase) {
  // An empty expectation means that the address must be refused. The rows show that a web playlist
  // can't name local files or the host reserved for local content, that a login in the base is
  // passed on only to the same host and port, that ".." stops at the root, and that a colon in a
  // file name makes no scheme.
  const struct {
    const char *base, *url, *expected;
  } cases[] = {
      {"http://h/a/b.m3u8", "c.ts", "http://h/a/c.ts"},
      {"http://h/a/", "c.ts", "http://h/a/c.ts"},
      {"https://h", "c.ts", "https://h/c.ts"},
      {"http://h/a/b.m3u8?sign=x/y", "en.m3u8", "http://h/a/en.m3u8"},
      {"http://h/a", "FILE:///etc/passwd", ""},
      {kLocalContentSentinel, "file:///films/c.ts", "file:///films/c.ts"},
      {"HTTPS://h:81/a/b", "/c.ts", "https://h:81/c.ts"},
      {"file:///a/b.m3u8", "c.ts", "file:///a/c.ts"},
      {"m3u8://h/a", "https://o/c.ts", "https://o/c.ts"},
      {"DS://h/a", "http://o/c.ts", ""},
      {kLocalContentSentinel, "/films/c.ts", "http://m.invalid/films/c.ts"},
      {"http://m.invalid/Who?/l", "c.ts", "http://m.invalid/Who?/c.ts"},
      {"https://h/a", "http://m.invalid/films/c.ts", ""},
      {"http://h/a", "//M.invalid/films/c.ts", ""},
      {"https://h/a", "file:/films/c.ts", ""},
      {"https://h/a/l", "//g/c.ts", "https://g/c.ts"},
      {"http://me:key@h/a/l", "http://h/c.ts", "http://me:key@h/c.ts"},
      {"http://me:key@h/a/l", "//h/c.ts", "http://me:key@h/c.ts"},
      {"http://me:key@h/a/l", "http://h:81/c.ts", "http://h:81/c.ts"},
      {"http://h/a/l?y", "?x=1", "http://h/a/l?x=1"},
      {"http://h/a/b/l?x=/y", "../c.ts", "http://h/a/c.ts"},
      {"http://h/a/l", "../../c.ts", "http://h/c.ts"},
      {"http://h", "c.ts?t=a:b", "http://h/c.ts?t=a:b"},
      {"http://h/a/l", "12:30.ts", "http://h/a/12:30.ts"},
      {"http://h/a/l", "Film: 1.ts", "http://h/a/Film: 1.ts"},
      {"http://m.invalid.example/a", "/../../etc/passwd", ""},
  };
  for (const auto& c : cases) {
    // Starts with a value, so that a refusal has to clear it.
    AString absolute = "old";
    EXPECT_EQ(makeAbsoluteUrl(c.base, c.url, &absolute), *c.expected != 0) << c.base;
    EXPECT_STREQ(absolute.c_str(), c.expected);
  }
  EXPECT_EQ(resolveUrl("/a/l", "c.ts"), "/a/c.ts");
}
}  // namespace
