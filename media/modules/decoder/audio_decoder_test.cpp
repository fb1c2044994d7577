#include <gmock/gmock.h>

#include "media/modules/decoder/test_rig.h"
#include "media/rezav/module/media_packet.h"

using support::MediaOptions;
using testing::ElementsAre;

namespace {

const SModuleRegEntry& kDecoder = kFFMpegAudioDecoderEntry;

// One channel, so that planar and packed samples look the same.
MediaOptions Sound(const char* audio = "ac3", const char* container = "mkv",
                   const char* more = "") {
  return {.seconds = 1, .video = "", .audio = audio, .container = container, .more = more};
}

const AVFrame& FrameOf(const CGBuffer& buffer) { return *buffer.GetContent<AVFrame>(); }

std::string Samples(const std::vector<CGBuffer>& frames) {
  std::string bytes;
  for (const CGBuffer& buffer : frames) {
    const AVFrame& frame = FrameOf(buffer);
    bytes.append(reinterpret_cast<const char*>(frame.data[0]),
                 frame.nb_samples * av_get_bytes_per_sample(AVSampleFormat(frame.format)));
  }
  return bytes;
}

TEST(AudioDecoder, DeliversEverySampleAlsoOfCodecsWithoutAFrameworkType) {
  const struct {
    MediaOptions sound;
    const char* format;
  } cases[] = {{Sound("aac", "mp4"), "f32le"},
               {Sound("libmp3lame", "avi"), "f32le"},
               {Sound("libopus", "webm"), "f32le"},
               {Sound("libvorbis", "webm"), "f32le"},
               {Sound("ac3", "ts"), "f32le"},
               {Sound("alac", "mov"), "s32le"},
               {Sound("pcm_s24le", "mov"), "s32le"},
               {Sound("wmav2", "asf"), "f32le"},
               {Sound("adpcm_swf", "flv", "-ar 44100"), "s16le"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.sound.audio);
    DecoderRig rig(c.sound);
    EXPECT_EQ(kDecoder.ParseModule(rig.Request()), 90);
    ASSERT_TRUE(rig.Start(kDecoder));
    rig.Feed(rig.sourcer->packets);
    rig.FeedEnd(-5);
    EXPECT_TRUE(Samples(rig.TakeUntilEnd()) == rig.Reference(std::string("-f ") + c.format));
    EXPECT_EQ(rig.last.parameter, -5);
    EXPECT_FALSE(rig.Messages(MSG_AUDIO_DRAINED).empty());
  }
}

TEST(AudioDecoder, MixesChannelsWithoutLoudspeakersForTwo) {
  const MediaOptions films[] = {
      Sound("libopus", "webm", "-af 'pan=4c|c0=c0|c1=c0' -mapping_family 2"),  // ambisonic
      Sound("pcm_s16le", "mkv", "-af asplit=10,amerge=inputs=10"),
      Sound("pcm_s16le", "wav", "-af asplit=10,amerge=inputs=10")};  // told half a layout
  for (const MediaOptions& film : films) {
    SCOPED_TRACE(film.more + film.container);
    DecoderRig rig(film);
    ASSERT_TRUE(rig.Start(kDecoder));
    const std::vector<CGBuffer> frames = rig.Decode(rig.sourcer->packets);
    ASSERT_FALSE(frames.empty());
    EXPECT_EQ(FrameOf(frames[0]).ch_layout.nb_channels, 2);
    const std::string left = Samples(frames);
    EXPECT_GT(std::ranges::count_if(left, [](char byte) { return byte != 0; }), 10000);
  }
}

TEST(AudioDecoder, StampsTheFramesOfOnePacketInTurnAndMarksOnlyTheFirst) {
  DecoderRig rig(Sound());
  ASSERT_TRUE(rig.Start(kDecoder));
  const std::vector<CGBuffer>& packets = rig.sourcer->packets;
  const int size = packets[0].PureDataSize();
  const sp<AVPacket> three = NewPacket();
  av_new_packet(three.get(), 3 * size);
  for (int i = 0; i < 3; ++i) memcpy(three->data + i * size, packets[i].PureDataPtr(), size);
  std::vector<CGBuffer> fed{packets[0], packets[3]};
  fed[0].SetContent(three);
  fed[0].pts = 1000;
  fed[0].flags = EFLAG_PLAYLIST_DISCONTINUITY;
  fed[0].parameter = 7;
  fed[1].pts = AV_NOPTS_VALUE;

  std::vector<std::tuple<int64_t, int32_t, int32_t>> seen;
  for (const CGBuffer& frame : rig.Decode(fed))
    seen.emplace_back(frame.pts, frame.flags, frame.parameter);
  EXPECT_THAT(seen, ElementsAre(std::tuple(1000, 0x10, 7), std::tuple(3880, 0, 0),
                                std::tuple(6760, 0, 0), std::tuple(9640, 0, 0)));
}

TEST(AudioDecoder, PassesSliceMarksOnEvenFromAPacketWithoutAFrame) {
  const PacketOrigin first{.sliceIndex = 0}, third{.sliceIndex = 3};
  const std::pair<int32_t, PacketOrigin> marks[] = {
      {PACKET_FLAG_SLICE_BEGIN | AV_PKT_FLAG_DISCARD, first},
      {0, first},
      {PACKET_FLAG_SLICE_END, first},
      {PACKET_FLAG_SLICE_TYPE, third},
      {0, third}};
  DecoderRig rig(Sound());
  ASSERT_TRUE(rig.Start(kDecoder));
  const auto packets = std::span(rig.sourcer->packets).first(std::size(marks));
  for (size_t i = 0; i < packets.size(); ++i) {
    packets[i].GetContent<AVPacket>()->flags |= marks[i].first;
    SetPacketOrigin(*packets[i].GetContent<AVPacket>(), marks[i].second);
  }
  std::vector<std::pair<int32_t, int32_t>> seen;
  for (const CGBuffer& frame : rig.Decode(packets))
    seen.emplace_back(frame.flags, frame.sliceIndex);
  EXPECT_THAT(seen, ElementsAre(std::pair(0x40, 0), std::pair(0x80, 0), std::pair(0x440, 3),
                                std::pair(0, 3)));
}

TEST(AudioDecoder, ChangesToTheCarriedCodecUnlessThatCannotBeOpened) {
  DecoderRig rig(Sound());
  const DecoderRig next(Sound("mp2", "mkv", "-ar 32000"));
  ASSERT_TRUE(rig.Start(kDecoder));
  std::vector<CGBuffer> packets{rig.sourcer->packets[0], rig.sourcer->packets[1],
                                next.sourcer->packets[0], next.sourcer->packets[1]};
  for (CGBuffer& packet : packets) packet.flags = EFLAG_NEW_PARAMETERS;
  packets[1].SetExtra(NewCodecContext());
  packets[2].SetExtra(CopyCodecContext(*next.sourcer->context));

  std::vector<int32_t> rates;
  for (const CGBuffer& frame : rig.Decode(packets)) rates.push_back(FrameOf(frame).sample_rate);
  EXPECT_THAT(rates, ElementsAre(48000, 48000, 32000, 32000));
}

TEST(AudioDecoder, GivesUpAtTheFifteenthFailureInARow) {
  DecoderRig rig(Sound("mp2"));
  ASSERT_TRUE(rig.Start(kDecoder));
  const CGBuffer good = rig.sourcer->packets[0];
  std::vector<CGBuffer> packets(14 + 1 + 15 + 1, Damaged(good));
  packets[14] = good;
  rig.Feed(packets);
  ASSERT_TRUE(support::waitUntil([&] { return !rig.InfoCodes().empty(); }));
  rig.Send(SCmd(CMD_MODULE_PAUSE));
  EXPECT_THAT(rig.InfoCodes(), ElementsAre(13000));
  EXPECT_EQ(rig.input->GetPipeDataCount(), 1);
  EXPECT_EQ(rig.output->GetPipeDataCount(), 1);
}

TEST(AudioDecoder, HoldsLittleForLiveSourcesAndForgetsItAtASeek) {
  DecoderRig rig(Sound());
  rig.env->GetSourceContext()->options.setInt32("datasource_live_type", 2);
  ASSERT_TRUE(rig.Start(kDecoder));
  rig.Feed(rig.sourcer->packets);
  ASSERT_TRUE(support::waitUntil([&] { return rig.output->GetPipeFreeCount() == 0; }));
  EXPECT_EQ(rig.output->GetPipeDataCount(), 6);
  rig.FlushForSeek();
  EXPECT_EQ(rig.Decode(std::span(rig.sourcer->packets).subspan(20)).at(0).pts,
            rig.sourcer->packets[20].pts);
}

TEST(AudioDecoder, BeginsAtTheTargetOfASeekInTheMiddleOfAFrame) {
  DecoderRig rig(Sound("flac"));
  ASSERT_TRUE(rig.Start(kDecoder));
  const std::span packets = std::span(rig.sourcer->packets).subspan(5, 3);
  const std::vector<CGBuffer> whole = rig.Decode(packets);
  constexpr int kCut = 480;

  rig.FlushForSeek();
  SCmd seek(CMD_SEEK);
  seek.param.setInt64("position", whole[0].pts + kCut * kTicksPerSecond / 48000);
  EXPECT_EQ(rig.Send(std::move(seek)), ME_OK);
  const std::vector<CGBuffer> rest = rig.Decode(packets);
  EXPECT_EQ(rest[0].pts, whole[0].pts + kCut * kTicksPerSecond / 48000);
  EXPECT_EQ(rest[1].pts, whole[1].pts);
  EXPECT_EQ(FrameOf(rest[0]).nb_samples, FrameOf(whole[0]).nb_samples - kCut);
  EXPECT_TRUE(Samples(whole).ends_with(Samples(rest)));
}

TEST(AudioDecoder, KeepsTheLatestOfEachDolbySettingForItsCodec) {
  DecoderRig rig(Sound());
  ASSERT_TRUE(rig.Start(kDecoder));
  const auto set = [&](int32_t code, const char* key, int32_t value) {
    SCmd cmd(code);
    cmd.param.setInt32(key, value);
    rig.Send(cmd);
  };
  set(CMD_DOLBY_DAP, "dolby dap onoff", 1);
  set(CMD_DOLBY_DIALOG_ENHANCER, "dolby dialog enhancer", 9);
  set(CMD_DOLBY_DAP, "dolby dap onoff", 0);

  const AVCodecContext& codec = *rig.sourcer->GetCurAudioInfo()->codec.context;
  std::map<std::string, size_t> settings;
  for (const AVPacketSideData& entry : std::span(codec.coded_side_data, codec.nb_coded_side_data))
    settings.emplace(reinterpret_cast<const char*>(entry.data), entry.size);
  EXPECT_EQ(settings, (decltype(settings){{"dolby dap onoff", 0}, {"dolby dialog enhancer", 9}}));
}

TEST(AudioDecoder, ReportsACodecThatItCannotOpen) {
  DecoderRig rig(Sound());
  AudioCodecInfo& codec = rig.sourcer->GetCurAudioInfo()->codec;
  codec.codecType = ETYPE_AUDIO_CODEC_NONE;
  codec.codecId = AV_CODEC_ID_NONE;
  EXPECT_EQ(kDecoder.ParseModule(rig.Request()), -90);
  EXPECT_FALSE(rig.Start(kDecoder));
  EXPECT_THAT(rig.InfoCodes(), ElementsAre(13010, 11090));
}

}  // namespace
