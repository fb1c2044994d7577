/*
 * Checks the utilities through their public functions: text and hash helpers, codec tables, chip
 * detection, dump files and the FFmpeg glue. Several of these keep state for the whole process,
 * such as the known chip, the FFmpeg callback and the report sink. Tests that touch it therefore
 * depend on the order of their own steps, and a new test in this program has to reckon with what
 * they leave behind.
 */
#include "media/rezav/utils/component_utils.h"

extern "C" {
#include <libavcodec/codec_id.h>
#include <libavutil/log.h>
#include <libavutil/macros.h>
}

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/osal/zud_log.h"
#include "media/rezav/utils/codec_tables.h"
#include "media/rezav/utils/device_info.h"
#include "media/rezav/utils/dump_file.h"
#include "media/rezav/utils/ffmpeg_glue.h"
#include "tests/support/temp_folder.h"

namespace {

using testing::ElementsAre;

TEST(ComponentUtils, TellsNetworkAddressesFromFiles) {
  const std::pair<const char*, bool> cases[] = {{"https://a/b", true}, {"rtmpe://a", true},
                                                {"HTTP://a", false},   {"/a.m3u8", true},
                                                {"/a.m3u", false},     {"", false}};
  for (const auto& [url, network] : cases) EXPECT_EQ(IsNetworkUrl(url), network) << url;
}

TEST(ComponentUtils, ReadsNumbersOfSettings) {
  // The 1 that is there beforehand shows that parsing appends and does not clear the vector.
  std::vector<int32_t> values{1};
  EXPECT_EQ(ParseIntList("500,0,abc,,-3, 1500", &values), ME_OK);
  EXPECT_THAT(values, ElementsAre(1, 500, 1500));
  EXPECT_EQ(ParseIntList(nullptr, &values), ME_BAD_PARAM);
  EXPECT_EQ(GetIntByStr(" -80ms"), -80);
  EXPECT_EQ(GetIntByStr(""), 0);
}

TEST(ComponentUtils, HashesKeysOfEveryLength) {
  // The lengths 0, 3, 4, 8 and 15 cover no input, a tail alone, one word, one word for each half,
  // and words followed by a tail.
  const std::pair<std::string, uint64_t> cases[] = {{"", 0x0},
                                                    {"abc", 0xa60d4251ce5c599d},
                                                    {"abcd", 0x605322fe8fc31704},
                                                    {"abcdefgh", 0xbb685213f4907995},
                                                    {"segment-0042.ts", 0x38e1499d15f44281}};
  for (const auto& [key, hash] : cases)
    EXPECT_EQ(MurmurHash64B(key.data(), key.size()), hash) << key;
}

TEST(CodecTables, AnswerForWhatTheyDontKnow) {
  // Plain numbers stand here instead of enumerators, so renumbering a type fails the test. Names
  // have to match as a whole: "h26" finds nothing, and "osal2" falls back to 2, the file output.
  EXPECT_EQ(GetVideoCodecTypeByName("H264"), 5);
  EXPECT_EQ(GetVideoCodecTypeByName("h26"), -1);
  EXPECT_EQ(GetHalTypeByName("OSAL"), 0);
  EXPECT_EQ(GetHalTypeByName("osal2"), 2);
  EXPECT_EQ(GetSwitchByName(""), 1);
  EXPECT_STREQ(GetVideoCodecName(7), "Not Support!");
  EXPECT_EQ(ConvertFFMpegVideoCodec(AV_CODEC_ID_AV1, 0), 23);
  EXPECT_EQ(ConvertFFMpegVideoCodec(AV_CODEC_ID_NONE, 0), -1);
  EXPECT_EQ(ConvertFFMpegAudioCodec(AV_CODEC_ID_TRUEHD), -1);
  EXPECT_EQ(ConvertFFMpegSubtitleCodec(AV_CODEC_ID_STL), -1);
}

TEST(DeviceInfo, KeepsTheFirstChipThatIsNamed) {
  const uint32_t xvid = MKTAG('x', 'v', 'i', 'd');
  // Has to come before the property is set: CHIP_NONE is not remembered, whereas the first chip
  // found stays for the process.
  EXPECT_EQ(GetChipType(), CHIP_NONE);
  EXPECT_EQ(ConvertFFMpegVideoCodec(AV_CODEC_ID_MPEG4, xvid), ETYPE_VIDEO_CODEC_MPEG4);
  // "box-MT8685" contains "mt868" when case is ignored. By the time of "rk3288" the chip is
  // already settled, so the answer stays the same.
  for (const char* name : {"box-MT8685", "rk3288"}) {
    const support::ScopedVariable hardware("ro.hardware", name);
    EXPECT_EQ(GetChipType(), CHIP_MT868);
  }
  // The same codec and tag gave MPEG4 above; the chip that is now known makes it XVID.
  EXPECT_EQ(ConvertFFMpegVideoCodec(AV_CODEC_ID_MPEG4, xvid), ETYPE_VIDEO_CODEC_XVID);
}

TEST(DumpFiles, AreReadAsTheyWereWritten) {
  const support::TempFolder folder;
  const auto writer = CFileWriter::Create();
  EXPECT_EQ(writer->Open(folder / "missing/a"), ME_FILE);
  EXPECT_EQ(writer->Write("x", 1), ME_FILE);
  ASSERT_EQ(writer->Open(folder / "a"), ME_OK);
  EXPECT_EQ(writer->Write("abcdef", 6), ME_OK);
  // Opening the second file closes the first, which brings its buffered bytes to disk before the
  // reader opens it.
  ASSERT_EQ(writer->Open(folder / "b"), ME_OK);
  EXPECT_EQ(writer->GetObjectName(), folder / "b");

  const auto reader = CFileReader::Create();
  ASSERT_EQ(reader->Open(folder / "a"), ME_OK);
  char text[8] = "";
  // Leaves the position at 3. GetSize must restore it, or the next read would not find "def".
  EXPECT_EQ(reader->ReadAt(1, text, 2), ME_OK);
  EXPECT_EQ(reader->GetSize(), 6);
  // Five bytes are asked for and three are left. They land behind "bc", and the zeroed rest of the
  // array ends the string.
  EXPECT_EQ(reader->Read(text + 2, 5), ME_NOT_NOW);
  EXPECT_STREQ(text, "bcdef");
  EXPECT_EQ(reader->ReadAt(-1, text, 1), ME_FILE);
}

TEST(FFMpegGlue, TellsTheLatestPlayerUntilThatGoes) {
  const auto note = [](void* values, SMsg& message) {
    message.param.findInt32("ffmpeg msg value",
                            &static_cast<std::vector<int32_t>*>(values)->emplace_back());
  };
  std::vector<int32_t> first, second;
  ZudFFMpegGlobalInit(note, &first);
  ZudFFMpegGlobalInit(note, &second);
  // The second player has taken over by now, so withdrawing the first must not silence it: 10
  // still arrives, 20 no longer does.
  ZudFFMpegWithdrawCallback(&first);
  ZudFFMpegPostMessage(1, 10);
  ZudFFMpegWithdrawCallback(&second);
  ZudFFMpegPostMessage(1, 20);
  EXPECT_THAT(first, ElementsAre());
  EXPECT_THAT(second, ElementsAre(10));
}

int gLines = 0;
void CountLine(const char*, const char*, ...) { ++gLines; }

TEST(FFMpegGlue, PassesOnErrorsOnly) {
  // Static, because the log keeps a pointer to the sink. The last step of the test takes that
  // pointer back.
  static const ZudReportSink sink{[] { return 0; }, CountLine, [] { return 0; }};
  ZudLogSetReportSink(&sink);
  // Called for its set-up, which routes av_log to the sink; the null callback plays no part in
  // logging.
  ZudFFMpegGlobalInit(nullptr, nullptr);
  av_log(nullptr, AV_LOG_WARNING, "odd");
  EXPECT_EQ(gLines, 0);
  av_log(nullptr, AV_LOG_ERROR, "broken");
  EXPECT_EQ(gLines, 1);
  ZudLogSetReportSink(nullptr);
}

}  // namespace
