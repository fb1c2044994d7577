/*
 * Checks one configuration object from outside, through the interfaces queried from it. A fixture
 * test feeds entries into the lists of the configuration file, puts values into the player's
 * message, or does both; SetupContext then applies them, and the getters show which source won.
 * The entries and values have to be in place before that call. Tests that touch neither source
 * work on the defaults or on setters of the queried interfaces.
 */
#include <gtest/gtest.h>

#include "media/configcenter/manager/config_manager_center_interface.h"
#include "media/rezav/config/config.h"
#include "media/rezav/config/playback_config_xml.h"
#include "media/rezav/utils/codec_tables.h"
#include "tests/support/temp_folder.h"

namespace {

class Settings : public testing::Test {
 protected:
  // As if the configuration file had this entry.
  void AddToFile(const std::string& section, const char* name, const char* value) {
    // With a null value the third slot becomes null and ends the list early, so the element
    // arrives with a name and no value. That is how a test makes a malformed entry.
    const char* attributes[] = {"name", name, value ? "value" : nullptr, value, nullptr};
    file->OnStartElement(section, nullptr);
    file->OnStartElement(section + "Tag", attributes);
    // The elements close in reverse order, as in a well-formed file, so that the next entry starts
    // outside this section.
    file->OnEndElement(section + "Tag");
    file->OnEndElement(section);
  }

  // Declared first because the pointers below are taken from it while the fixture is built. They
  // borrow from it and own nothing.
  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
  CPlaybackConfigXML* const file = config->GetPlaybackConfigXML();
  IConfigEnvContext* const environment = Query<IConfigEnvContext>(config.get());
  IConfigHAL* const output = Query<IConfigHAL>(config.get());
  IConfigTimeStamp* const timeStamps = Query<IConfigTimeStamp>(config.get());
  // Has no effect on the configuration until a test passes it to SetupContext.
  const sp<AMessage> player = std::make_shared<AMessage>();
};

// The second "a" replaces the first. The entry without a value sets the error, after which "c" is
// dropped although it is well formed, while "b" from before the error stays.
TEST_F(Settings, TheFileKeepsTheLastValueOfANameAndEndsAtAMalformedEntry) {
  AddToFile("ParamConfig", "a", "1");
  AddToFile("ParamConfig", "a", "2");
  AddToFile("MiscConfig", "b", "3");
  AddToFile("MiscConfig", "no value", nullptr);
  AddToFile("MiscConfig", "c", "4");
  EXPECT_EQ(file->GetParseError(), ME_MALFORMED);
  EXPECT_EQ(file->GetParamConfig(), (CPlaybackConfigXML::List{{"a", "2"}}));
  EXPECT_EQ(file->GetMiscConfig(), (CPlaybackConfigXML::List{{"b", "3"}}));
}

// "video" stands for the video codecs without an entry of their own: H265 gets hardware from it,
// while H264 keeps its own "soft". For AAC the file says "soft" but the player's 1 wins. MP3 is
// named by neither and falls back to software.
TEST_F(Settings, ACodecsOwnEntryHoldsOverTheWildcardAndThePlayerOverBoth) {
  AddToFile("PriConfig", "video", "hw");
  AddToFile("PriConfig", "H264", "soft");
  AddToFile("PriConfig", "aac", "soft");
  AddToFile("FuncConfig", "subtitle", "disable");
  // A value other than "disable" here leaves the sound enabled.
  AddToFile("FuncConfig", "audio", "whatever");
  player->setInt32("source aac hardware decode", 1);
  config->SetupContext(player);
  EXPECT_EQ(environment->QueryVideoDecoderType(ETYPE_VIDEO_CODEC_H264), DECODER_TYPE_SOFT);
  EXPECT_EQ(environment->QueryVideoDecoderType(ETYPE_VIDEO_CODEC_H265), DECODER_TYPE_HW);
  EXPECT_EQ(environment->QueryAudioDecoderType(ETYPE_AUDIO_CODEC_AAC), DECODER_TYPE_HW);
  EXPECT_EQ(environment->QueryAudioDecoderType(ETYPE_AUDIO_CODEC_MP3), DECODER_TYPE_SOFT);
  EXPECT_FALSE(environment->IsMediaEnabled(MEDIA_SUBTITLE));
  EXPECT_TRUE(environment->IsMediaEnabled(MEDIA_AUDIO));
}

// H264 and VP9 are both announced as hardware codecs, but the file's "soft" overrules that for
// VP9. H265 is not announced and stays in software.
TEST_F(Settings, ACodecThatTheDeviceDecodesInHardwareGoesThereUnlessTheFileSaysOtherwise) {
  IConfigManagerCenter& manager = *IConfigManagerCenter::GetConfigManager();
  manager.updateConfig(R"({"hw_video_dec_h264":"enable:1,width:8,height:8",
                           "hw_video_dec_vp9":"enable:1,width:8,height:8"})",
                       false);
  AddToFile("PriConfig", "vp9", "soft");
  config->SetupContext(player);
  EXPECT_EQ(environment->QueryVideoDecoderType(ETYPE_VIDEO_CODEC_H264), DECODER_TYPE_HW);
  EXPECT_EQ(environment->QueryVideoDecoderType(ETYPE_VIDEO_CODEC_H265), DECODER_TYPE_SOFT);
  EXPECT_EQ(environment->QueryVideoDecoderType(ETYPE_VIDEO_CODEC_VP9), DECODER_TYPE_SOFT);
  // The manager is not part of the fixture, so its entries would outlast this test and change the
  // decoder choices of later ones. The checks above do not abort the test, so this line is reached
  // even when one fails.
  manager.updateConfig(R"({"hw_video_dec_h264":"enable:0","hw_video_dec_vp9":"enable:0"})", false);
}

// Two stores are compared. The items come from the latest message alone, so the missing id reads
// as 0, while the environment keeps the 7 it took from the earlier message. Before any message it
// answers -1.
TEST_F(Settings, ALaterMessageReplacesTheItemsButLeavesWhatItDoesNotName) {
  EXPECT_EQ(environment->GetDataSourceId(), -1);
  player->setInt32("data source id", 7);
  config->SetupContext(player);
  EXPECT_EQ(config->GetInt32("data source id"), 7);
  config->SetupContext(std::make_shared<AMessage>());
  EXPECT_EQ(config->GetInt32("data source id"), 0);
  EXPECT_EQ(environment->GetDataSourceId(), 7);
}

// Emptying the player's message leaves the 7 in the configuration, and the engine's new item does
// not show up in the player's message. SetupContext therefore has to copy the items, not share the
// message.
TEST_F(Settings, ThePlayerAndTheEngineDoNotWriteIntoEachOthersMessage) {
  player->setInt32("data source id", 7);
  config->SetupContext(player);
  player->clear();
  config->SetInt32("hal_buffer_state", 1);
  EXPECT_EQ(config->GetInt32("data source id"), 7);
  EXPECT_EQ(player->countEntries(), 0u);
}

// Size alone does not decide: H264 passes at 3840x2160 where H265 fails, and CAVS fails even at
// 640x480.
TEST_F(Settings, ADesktopDecodesAllButCavsAndLargeH265InSoftware) {
  const auto decodes = [&](int32_t codec, int32_t width, int32_t height) {
    return environment->IsVideoDecodeSupported(codec, width, height, 0, 0, 0);
  };
  EXPECT_TRUE(decodes(ETYPE_VIDEO_CODEC_H264, 3840, 2160));
  EXPECT_TRUE(decodes(ETYPE_VIDEO_CODEC_H265, 2560, 1080));
  EXPECT_FALSE(decodes(ETYPE_VIDEO_CODEC_H265, 3840, 2160));
  EXPECT_FALSE(decodes(ETYPE_VIDEO_CODEC_CAVS, 640, 480));
  EXPECT_FALSE(environment->IsSoftDecoderForbidden({.width = 3840, .height = 2160}));
  // Set last, because the flag lifts the H265 limit that the checks above rely on.
  environment->SetDecoderFlag(EFLAG_DECODER_FORCE_HW);
  EXPECT_TRUE(decodes(ETYPE_VIDEO_CODEC_H265, 3840, 2160));
}

// ME_OK means that the adaption is followed, ME_NOT_NOW that it is ignored. The argument true asks
// about a raise, false about a lowering.
TEST_F(Settings, TheNetPolicyDecidesWhichAdaptionsAreFollowed) {
  const struct {
    NetPolicy policy;
    int32_t raise, lower;
  } cases[] = {{NET_POLICY_FREE, ME_OK, ME_OK},
               {NET_POLICY_NEVER_RAISE, ME_NOT_NOW, ME_OK},
               {NET_POLICY_NEVER_LOWER, ME_OK, ME_NOT_NOW},
               {NET_POLICY_FIXED_TARGET, ME_NOT_NOW, ME_NOT_NOW},
               {NET_POLICY_NO_ADAPTION, ME_NOT_NOW, ME_NOT_NOW}};
  auto* net = Query<IConfigNetPolicy>(environment);
  for (const auto& c : cases) {
    net->SetNetPolicy(c.policy);
    // The policy is printed on failure, since the loop would otherwise not tell which row failed.
    EXPECT_EQ(net->IgnoreNetAdaption(true), c.raise) << c.policy;
    EXPECT_EQ(net->IgnoreNetAdaption(false), c.lower) << c.policy;
  }
}

// Promotion carries over the address, the module and the options together, and the queued context
// no longer refers to the module.
TEST_F(Settings, ThePromotedSourceIsNoLongerQueued) {
  environment->GetNextSourceContext()->url = "next.mp4";
  environment->GetNextSourceContext()->module = config.get();
  environment->GetNextSourceContext()->options.setInt32("fmp4_in_hls", 1);
  environment->PromoteNextSource();
  EXPECT_EQ(environment->GetSourceContext()->url, "next.mp4");
  EXPECT_EQ(environment->GetSourceContext()->module, config.get());
  EXPECT_EQ(environment->GetSourceContext()->options.countEntries(), 1u);
  EXPECT_EQ(environment->GetNextSourceContext()->module, nullptr);
}

// Read reports a group only when its first item, the gear control text, is in the message. The
// buffer value 5 alone is not enough, but it is picked up once the text is there.
TEST_F(Settings, ATuningGroupCountsOnceItsFirstItemHasCome) {
  ZeruvidValue8 group;
  player->setInt32("zeruvid buffer monitor safe buffer", 5);
  EXPECT_FALSE(group.Read(*player));
  EXPECT_FALSE(environment->GetZeruvidValue8());
  player->setString("zeruvid higest gear control str", std::string(300, 'x'));
  ASSERT_TRUE(group.Read(*player));
  environment->SetZeruvidValue8(group);
  // Of the 300 characters 255 are left after storing.
  EXPECT_EQ(environment->GetZeruvidValue8()->highestGearControl.size(), 255u);
  EXPECT_EQ(environment->GetZeruvidValue8()->bufferMonitorSafeBuffer, 5);

  environment->SetForcePlay(true);
  EXPECT_TRUE(environment->TakeForcePlay());
  EXPECT_FALSE(environment->TakeForcePlay());
}

// The first two checks show the defaults, before SetupContext. Then the player's "OSAL" decides
// for audio, the file's entry holds over the player's "osal" for video, and the latency goes from
// 103 to the file's 80.
TEST_F(Settings, OutputsGoToFilesUnlessThePlayerOrTheFileSaysOtherwise) {
  EXPECT_EQ(output->GetHalType(MEDIA_AUDIO), HAL_TYPE_FILE);
  EXPECT_EQ(output->GetAudioLatency(), 103);
  player->setString("audio hal type", "OSAL");
  player->setString("video hal type", "osal");
  AddToFile("PriConfig", "Video HAL type", "file");
  AddToFile("ParamConfig", "audio latency", "80");
  config->SetupContext(player);
  EXPECT_EQ(output->GetHalType(MEDIA_AUDIO), HAL_TYPE_OSAL);
  EXPECT_EQ(output->GetHalType(MEDIA_VIDEO), HAL_TYPE_FILE);
  EXPECT_EQ(output->GetHalType(MEDIA_SUBTITLE), HAL_TYPE_OWN);
  EXPECT_EQ(output->GetAudioLatency(), 80);
}

// A plain test, because the fixture would build its configuration before the body could set the
// property.
TEST(OutputSettings, APropertySetsTheAudioLatency) {
  const support::ScopedVariable latency("debug.didozeviz.audio.laten", "250");
  EXPECT_EQ(Query<IConfigHAL>(ZudGeneralConfig::Create({}).get())->GetAudioLatency(), 250);
}

// The target is 90000 ticks a second. With 1001/30000, stamp 2 is 2002/30000 seconds, hence 6006
// ticks. At one microsecond a unit, -11 gives -0.99 and -12 gives -1.08, which are cut towards
// zero to 0 and -1. A denominator of 0 leaves the stamp unchanged.
TEST_F(Settings, TimeStampsBecomeTicks) {
  const struct {
    int32_t num, den;
    int64_t stamp, ticks;
  } cases[] = {{1, 1000, 1000, 90000},
               {1, 90000, 12345, 12345},
               {1001, 30000, 2, 6006},
               {1, 1000000, -11, 0},
               {1, 1000000, -12, -1},
               {100000, 1, 1, 9000000000},                       // the unit passes 32 bits
               {1, 1000000007, 2000000014000000, 180000000000},  // the product passes 64
               {1, 1000, INT64_MIN, INT64_MIN},                  // no time stamp
               {1, 0, 5, 5}};
  for (const auto& c : cases) {
    // Each row registers the same owner and identity again, so its unit replaces the one before.
    timeStamps->SetTimeStampUnit(config.get(), c.num, c.den, MEDIA_AUDIO, 3);
    EXPECT_EQ(timeStamps->ConvertPtsUnit(config.get(), c.stamp, 3), c.ticks) << c.den;
  }
  // The audio base, unlike the unit, stays that of the first row, 1/1000.
  EXPECT_EQ(timeStamps->GetAudioTimeBase(config.get(), MEDIA_AUDIO).den, 1000);
  EXPECT_EQ(timeStamps->GetAudioTimeBase(config.get(), MEDIA_VIDEO).num, 0);
}

// The joint jump is tested first, because ResetPtsJump clears only the marks and would not bring
// the policy back from appeasement.
TEST_F(Settings, SyncRelaxesUnlessPictureAndSoundJumpTogether) {
  timeStamps->MarkPtsJump(MEDIA_AUDIO);
  timeStamps->MarkPtsJump(MEDIA_VIDEO);
  timeStamps->CheckTimeStampJump();
  EXPECT_EQ(timeStamps->GetAVSyncPolicy(), POLICY_AGGRESSIVE);
  timeStamps->ResetPtsJump();
  timeStamps->MarkPtsJump(MEDIA_AUDIO);
  timeStamps->CheckTimeStampJump();
  EXPECT_EQ(timeStamps->GetAVSyncPolicy(), POLICY_APPEASEMENT);
}

}  // namespace
