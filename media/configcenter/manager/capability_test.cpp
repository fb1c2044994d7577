/*
 * Checks how capability texts are merged, and how queries for decoders and components are answered
 * from them. The merge is tested as a plain function on two strings. The other tests load JSON
 * into a real manager over a temporary folder, fill in a query and pass it to QueryCapability, so
 * the key tables, the parsing and the limits are tested together.
 */
#include <gtest/gtest.h>

#include "media/configcenter/manager/audio_decoder_capability.h"
#include "media/configcenter/manager/component_capability.h"
#include "media/configcenter/manager/config_manager_center.h"
#include "media/configcenter/manager/video_decoder_capability.h"
#include "tests/support/temp_folder.h"

namespace {
TEST(VideoCapability, AnUpdateIsCompletedFromTheStoredTextOrRefused) {
  const char* const stored = "enable:1,width:1920,height:1080,level:4";
  // Items come out in a fixed order whatever the order of the update. Names left out are completed
  // from the stored text, unknown ones such as colour are dropped, and enable:-7 becomes 1. White
  // space vanishes even inside a number, 19x gives way to the earlier 1920, and a number too large
  // ends at 2147483647. Refused are an update without enable, a width without a height, and a lack
  // of any size in both texts.
  const struct {
    const char* stored;
    const char* update;
    ConfigError refusal;
    const char* text;
  } cases[] = {
      {stored, "enable:0", kConfigOk, "enable:0,width:1920,height:1080,level:4"},
      {stored, "profile:+2,height:6,enable:-7,width:8,colour:1", kConfigOk,
       "enable:1,width:8,height:6,profile:2,level:4"},
      {"", "enable:1, wid th: 1 9\t2 0,width:19x,height:\n1", kConfigOk,
       "enable:1,width:1920,height:1"},
      {"", "enable:1,width:99999999999999999999999,height:1,,level,bitrate:-", kConfigOk,
       "enable:1,width:2147483647,height:1"},
      {stored, "width:640,height:480", kConfigEnableMissing, ""},
      {stored, "enable:1,width:1280", kConfigSizeIncomplete, ""},
      {"", "enable:1", kConfigSizeMissing, ""},
  };
  for (const auto& c : cases) {
    const MergedVideoCapability merged = mergeVideoCapability(c.stored, c.update);
    EXPECT_EQ(merged.refusal, c.refusal) << c.update;
    EXPECT_EQ(merged.text, c.text) << c.update;
  }
}

class Capability : public testing::Test {
 protected:
  void configure(const std::string& json) { ASSERT_EQ(mManager.updateConfig(json, true), 0); }

  // Declared before the manager, which needs its path when constructed and is destroyed first.
  support::TempFolder mFolder;
  ConfigManagerCenter mManager{(mFolder / "settings").c_str(), (mFolder / "products").c_str()};
};

TEST_F(Capability, AVideoDecoderAnswersWithinItsLimits) {
  configure(R"({"hw_video_dec_h264":"enable:1,width:1920,height:1080",
                "sw_video_dec_h265":"enable:0,width:1920,height:1080"})");
  // The hardware text for codec 5 names no bitrate, so the limit for missing names applies:
  // 16777215 passes and 16777216 does not. The width is its own limit, so 1920 passes and 1921
  // does not.
  const struct {
    int32_t codec;
    bool software;
    int32_t width, bitrate;
    bool expected;
  } cases[] = {{5, false, 0, 0, true},     {5, false, 1920, 16777215, true},
               {5, false, 1921, 0, false}, {5, false, 0, 16777216, false},
               {5, true, 1920, 0, false},  {14, true, 0, 0, false},
               {13, false, 0, 0, false},   {13, true, 9999, 0, true},
               {3, false, 0, 0, false},    {3, true, 0, 0, true}};
  for (const auto& c : cases) {
    CVideoDecoderCapability query;
    query.codecIndex = c.codec;
    query.software = c.software;
    query.width = c.width;
    query.bitrate = c.bitrate;
    // The reference c points into the array, so the difference is the number of the row.
    EXPECT_EQ(mManager.QueryCapability(query), c.expected) << "case " << &c - cases;
  }
}

TEST_F(Capability, AnAudioDecoderAnswersWithinItsLimitsOrByTheDefault) {
  configure(R"({"hw_audio_dec_aac":"channel:2","hw_audio_dec_mp3":"enable:0","hw_audio_dec_dts":1,
                "hw_audio_dec_default":true,"sw_audio_dec_default":false})");
  // A text without enable still counts as able, so only the channel limit decides for codec 0. The
  // plain number 1 for codec 5 sets no limits, and 6 channels pass. Index 99 and codec 0 in
  // software have no setting of their own and get the defaults, true and false.
  const struct {
    int32_t codec;
    bool software;
    int32_t channel;
    bool expected;
  } cases[] = {{0, false, 2, true}, {0, false, 6, false}, {2, false, 0, false},
               {5, false, 6, true}, {99, false, 6, true}, {0, true, 0, false}};
  for (const auto& c : cases) {
    CAudioDecoderCapability query;
    query.codecIndex = c.codec;
    query.software = c.software;
    query.channel = c.channel;
    EXPECT_EQ(mManager.QueryCapability(query), c.expected) << "case " << &c - cases;
  }
}

TEST_F(Capability, OnlyAConfiguredComponentDescribesItself) {
  // The value of param starts after the first colon and may contain more of them. Any enable other
  // than 0 is reported as 1, here for 5.
  configure(R"({"component_surround":"enable:5,type:audio,index:2,param:a:b"})");
  CComponentCapability query;
  for (const int32_t id : {2, CComponentCapability::kScreenshot}) {
    query.id = id;
    EXPECT_FALSE(mManager.QueryCapability(query));
  }

  query.id = CComponentCapability::kSurround;
  ASSERT_TRUE(mManager.QueryCapability(query));
  EXPECT_EQ(query.enable, 1);
  EXPECT_EQ(query.type, CComponentCapability::kAudio);
  EXPECT_EQ(query.index, 2);
  EXPECT_EQ(query.param, "a:b");
  EXPECT_EQ(query.displayName, "Audio Surround Component");
}
}  // namespace
