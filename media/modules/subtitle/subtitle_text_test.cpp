/*
 * Checks the recoding of whole subtitle files and the test for whether a file is text at all. Most
 * cases start as UTF-8 literals, are turned into another encoding by InEncoding, and must come
 * back as the same UTF-8.
 */
#include "media/modules/subtitle/subtitle_text.h"

#include <gmock/gmock.h>
#include <iconv.h>

namespace {

std::string InEncoding(const char* encoding, std::string text) {
  // Four bytes for each UTF-8 byte, and four more for the byte order mark that UTF-16 may put in
  // front. For "你好", 6 bytes, the room is 28; GB18030 fills 4, so 24 are left and the result is
  // cut to 4.
  std::string result(4 * text.size() + 4, '\0');
  char* in = text.data();
  char* out = result.data();
  size_t left = text.size(), room = result.size();
  const iconv_t converter = iconv_open(encoding, "UTF-8");
  // Zero also means that no character was replaced by a similar one, so a text that the encoding
  // cannot hold fails here.
  EXPECT_EQ(iconv(converter, &in, &left, &out, &room), 0u) << encoding;
  iconv_close(converter);
  result.resize(result.size() - room);
  return result;
}

TEST(SubtitleText, IsReadInTheEncodingsThatFilesHave) {
  const struct {
    const char* encoding;
    const char* text;
  } cases[] = {{"UTF-8", "你好，世界"},
               {"UTF-16", "你好，世界"},
               {"GB18030", "你好，世界\n第二行字幕"},
               {"GB18030", "你好"},
               {"ISO-8859-1", "für größte"},
               {"BIG5", "你好世界\n第二行字幕在這裡"},
               {"SHIFT_JIS", "こんにちは世界\nどこへ行くの"},
               {"WINDOWS-1251", "Привет мир\nКак дела, дружище?"},
               {"WINDOWS-1250", "Příliš žluťoučký kůň úpěl"},
               {"WINDOWS-1254", "“Ne olduğunu söyler misin?” Çünkü çok tehlikeli."},
               {"ISO-8859-1", "Café où ça été\nÄpfel für Größe"}};
  for (const auto& [encoding, text] : cases) {
    const std::string file = InEncoding(encoding, text);
    EXPECT_TRUE(BeginsSubtitleText(file)) << encoding;
    EXPECT_EQ(ReadableSubtitleText(file), text) << encoding;
  }
}

TEST(SubtitleText, SurvivesDamage) {
  // The last byte begins a GB18030 character that never ends. Neither it nor the stray byte may
  // cost the line between them.
  const std::string damaged = InEncoding("GB18030", "你好，世界\n第二行字幕") + "\xFF\n1 > 0\n\x81";
  EXPECT_THAT(ReadableSubtitleText(damaged), testing::HasSubstr("1 > 0"));
  EXPECT_EQ(ReadableSubtitleText("你好，世界\xFF"), "你好，世界?");
  // A UTF-16 mark with half a character behind it. The literal is split because "\xFEa" would be
  // read as one longer hex escape.
  EXPECT_EQ(ReadableSubtitleText("\xFF\xFE"
                                 "a"),
            "?");
  EXPECT_EQ(ReadableSubtitleText(""), "");
}

TEST(SubtitleText, OfWebVttKeepsTheCuesBehindAStyleSheet) {
  // The style sheet and the junk block go, the cue's name "one" stays, and a blank line ends the
  // last cue too.
  EXPECT_EQ(
      ReadableSubtitleText("\xEF\xBB\xBFWEBVTT\r\n\r\nSTYLE\r\n::cue { color: red }\r\n\r\n\r\n"
                           "one\r\n00:01.000 --> 00:02.000\r\nOne\r\n\r\njunk\r\n\r\n"
                           "00:03.000 --> 00:04.000\r\nTwo"),
      "WEBVTT\n\none\n00:01.000 --> 00:02.000\nOne\n\n00:03.000 --> 00:04.000\nTwo\n\n");
}

TEST(SubtitleText, IsNeitherAPictureNorAPlaylist) {
  // The length is given because the text would otherwise end at the zero byte.
  EXPECT_FALSE(BeginsSubtitleText(std::string_view("PG\0\1", 4)));
  EXPECT_FALSE(BeginsSubtitleText("#EXTM3U\n#EXTINF:10\na.vtt\n"));
}

}  // namespace
