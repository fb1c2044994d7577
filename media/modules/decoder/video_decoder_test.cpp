/*
 * Runs the software and the hardware video decoder over short generated films and compares what
 * comes out with the raw pictures of the ffmpeg program. Most tests follow one path: make a film,
 * change its packets or its description, start the rig, feed, then take pictures until the end
 * record. Changes to the description have to precede Start, as the decoder is created there.
 * Pictures are checked in three ways that complement each other: by number, by content and by the
 * distance of their stamps.
 */
#include <gmock/gmock.h>

#include "media/modules/decoder/test_rig.h"
#include "media/platform/pixel_buffer.h"
#include "media/rezav/module/decoder.h"

extern "C" {
#include <libavutil/imgutils.h>
}

using support::MediaOptions;
using testing::ElementsAre;

namespace {

// The films have 25 pictures a second, and 90000 / 25 = 3600 ticks.
constexpr int64_t kFrameTicks = 3600;
constexpr const char* kQuietX265 = "-preset ultrafast -x265-params log-level=error";
const SModuleRegEntry& kSoftware = kFFMpegVideoDecoderEntry;
const SModuleRegEntry& kHardware = kVTBVideoDecoderEntry;

// Fifty pictures, a key frame at least every 25.
MediaOptions Film(const char* video = "libx264", const char* container = "mp4",
                  const char* more = "-bf 3 -b_strategy 0") {
  // By default three B pictures stand between the others, and -b_strategy 0 keeps the encoder from
  // choosing fewer, so packets come in another order than pictures. The empty audio leaves a
  // single stream, as FilmSourcer needs.
  return {.seconds = 2,
          .width = 176,
          .height = 144,
          .video = video,
          .audio = "",
          .container = container,
          .more = more};
}

std::string Pixels(const CGBuffer& picture) {
  // A shallow copy: format and plane pointers can be changed here without touching the picture,
  // but the data still belongs to it.
  AVFrame view = *picture.GetContent<AVFrame>();
  if (picture.GetDataType() == ETYPE_BUFFER_DATA_HARDWARE) {
    const auto* pixels = static_cast<const PixelBuffer*>(view.opaque);
    view.format = AV_PIX_FMT_YUV420P;
    for (int plane = 0; plane < PixelBuffer::kPlanes; ++plane) {
      view.data[plane] = pixels->GetBaseAddressOfPlane(plane);
      view.linesize[plane] = pixels->GetBytesPerRowOfPlane(plane);
    }
  }
  const auto format = static_cast<AVPixelFormat>(view.format);
  // An alignment of 1 leaves out the padding at the end of each row, as the rawvideo output of
  // ffmpeg does.
  std::string bytes(av_image_get_buffer_size(format, view.width, view.height, 1), 0);
  av_image_copy_to_buffer(reinterpret_cast<uint8_t*>(bytes.data()), static_cast<int>(bytes.size()),
                          view.data, view.linesize, format, view.width, view.height, 1);
  return bytes;
}

// Whether these are the film's last pictures, byte for byte.
bool EndsLikeReference(const DecoderRig& rig, std::span<const CGBuffer> pictures) {
  std::string bytes;
  for (const CGBuffer& picture : pictures) bytes += Pixels(picture);
  // Every string ends with an empty one, so no pictures must count as a failure. Pictures lost at
  // the front go unnoticed here, which is why tests check the number as well. -vsync 0 keeps
  // ffmpeg from doubling or dropping pictures.
  return !bytes.empty() && rig.Reference("-vsync 0 -f rawvideo").ends_with(bytes);
}

bool AreEvenlySpaced(std::span<const CGBuffer> pictures) {
  // Looks for the first pair with a wrong distance; reaching the end means that there is none.
  // Fewer than two pictures always pass.
  return std::ranges::adjacent_find(pictures, [](const CGBuffer& a, const CGBuffer& b) {
           return b.pts - a.pts != kFrameTicks;
         }) == pictures.end();
}

struct FilmCase {
  const char* name;
  const SModuleRegEntry* decoder;
  MediaOptions film;
};

// GoogleTest finds this by its name and prints the film's name for a failed case instead of its
// bytes.
void PrintTo(const FilmCase& film, std::ostream* out) { *out << film.name; }

// The containers differ in what they hand over. H.264 comes with length prefixes in MP4, FLV and
// Matroska but with start codes in TS and in the bare stream, and AVI stores no presentation
// times, so there FilmSourcer falls back on the dts.
const FilmCase kFilms[] = {
    {"H264InMp4", &kSoftware, Film()},
    {"H264InTs", &kSoftware, Film("libx264", "ts")},
    {"H264InFlv", &kSoftware, Film("libx264", "flv")},
    {"H264InAvi", &kSoftware, Film("libx264", "avi")},
    {"H265InMkv", &kSoftware, Film("libx265", "mkv", kQuietX265)},
    {"Mpeg2InTs", &kSoftware, Film("mpeg2video", "ts", "-bf 2")},
    {"Mpeg2InProgramStream", &kSoftware, Film("mpeg2video", "mpg", "-bf 2 -q:v 31")},
    {"H264WithoutContainer", &kSoftware, Film("libx264", "h264")},
    {"Mpeg4InAvi", &kSoftware, Film("mpeg4", "avi", "-bf 2")},
    {"Vp9InWebm", &kSoftware, Film("libvpx-vp9", "webm", "-deadline realtime -cpu-used 8")},
    {"Av1InWebm", &kSoftware, Film("libaom-av1", "webm", "-usage realtime -cpu-used 8")},
    {"ProResInMov", &kSoftware, Film("prores_ks", "mov", "-pix_fmt yuv444p10le")},
    {"RawInAvi", &kSoftware, Film("rawvideo", "avi", "-pix_fmt yuyv422")},
    {"QtRleInMov", &kSoftware, Film("qtrle", "mov", "-pix_fmt rgb24")},
    {"HardwareH264InMp4", &kHardware, Film()},
    {"HardwareH264InTs", &kHardware, Film("libx264", "ts")},
    {"HardwareH265WithLongExtradata", &kHardware, Film("libx265", "mp4", kQuietX265)},
    {"HardwareH265InTs", &kHardware, Film("libx265", "ts", kQuietX265)},
};

class WholeFilm : public testing::TestWithParam<FilmCase> {};

TEST_P(WholeFilm, ComesOutByteForByteAndOnTimeUpToTheLastPicture) {
  DecoderRig rig(GetParam().film);
  ASSERT_TRUE(rig.Start(*GetParam().decoder));
  const std::vector<CGBuffer> pictures = rig.Decode(rig.sourcer->packets);
  // The number is needed beside the content: fifty pictures that match the end of the reference
  // are the whole film.
  EXPECT_EQ(pictures.size(), 50u);
  EXPECT_TRUE(EndsLikeReference(rig, pictures));
  EXPECT_TRUE(AreEvenlySpaced(pictures));
}

INSTANTIATE_TEST_SUITE_P(VideoDecoder, WholeFilm, testing::ValuesIn(kFilms));

TEST(VideoDecoder, TakesSeveralThreadsForA4kFilmAndLosesNoPictureInThem) {
  const FilmCase films[] = {{"H264InTs", &kSoftware, Film("libx264", "ts")},
                            {"H264InAvi", &kSoftware, Film("libx264", "avi")},
                            {"H265InMkv", &kSoftware, Film("libx265", "mkv", kQuietX265)},
                            {"HardwareH264InMp4", &kHardware, Film()}};
  for (const FilmCase& c : films) {
    SCOPED_TRACE(c.name);
    DecoderRig rig(c.film);
    VideoTrackInfo& video = *rig.sourcer->GetCurVideoInfo();
    video.codec.width = 3840;  // as the source tells; the pictures are small
    video.codec.height = 2160;
    ASSERT_TRUE(rig.Start(*c.decoder));
    // A decoder that leaves no codec context here passes the next check, and so does a machine
    // with a single core, where more threads are not to be expected.
    const auto* codec = static_cast<const AVCodecContext*>(video.dec_process.context);
    EXPECT_TRUE(!codec || codec->thread_count > 1 || std::thread::hardware_concurrency() == 1);
    // The second round shows that the decoder can start over after an end of stream and that its
    // threads have kept nothing from the first.
    for (int round = 0; round < 2; ++round) {
      const std::vector<CGBuffer> pictures = rig.Decode(rig.sourcer->packets);
      EXPECT_EQ(pictures.size(), 50u);
      EXPECT_TRUE(EndsLikeReference(rig, pictures));
      EXPECT_TRUE(AreEvenlySpaced(pictures));
      rig.FlushForSeek();
    }
  }
}

TEST(VideoDecoder, ShowsTheLastPicturesBeforeAnotherQualityTakesOver) {
  for (const SModuleRegEntry* entry : {&kSoftware, &kHardware}) {
    SCOPED_TRACE(entry->name);
    DecoderRig rig(Film());
    ASSERT_TRUE(rig.Start(*entry));
    rig.Feed(rig.sourcer->packets);
    CGBuffer change;
    change.SetBufferType(ETYPE_BUFFER_HANDLE);
    // No end record follows, so it is this handle that must drive out the pictures the codec still
    // holds for reordering. They come before the handle itself, at which the count stops.
    change.flags = EFLAG_PASS_ADAPT;
    rig.Feed({&change, 1});
    size_t pictures = 0;
    while (rig.Take().GetBufferType() == ETYPE_BUFFER_DATA) ++pictures;
    EXPECT_EQ(pictures, 50u);
  }
}

TEST(VideoDecoder, ShowsNothingOldAfterASeekAlsoFromTheEnd) {
  for (const SModuleRegEntry* entry : {&kSoftware, &kHardware}) {
    SCOPED_TRACE(entry->name);
    DecoderRig rig(Film());
    ASSERT_TRUE(rig.Start(*entry));
    const std::span<const CGBuffer> packets = rig.sourcer->packets;
    // The second half can be decoded alone only if it begins with a key frame.
    ASSERT_TRUE(packets[25].flags & EFLAG_KEY_FRAME);
    rig.Feed(packets);
    // With the output full, old pictures are sure to lie in the pipe when the flush comes.
    ASSERT_TRUE(support::waitUntil([&] { return rig.output->GetPipeFreeCount() == 0; }));

    // The first seek interrupts a running film, the second comes after the end of the stream.
    for (int round = 0; round < 2; ++round) {
      rig.FlushForSeek();
      const std::vector<CGBuffer> pictures = rig.Decode(packets.subspan(25));
      ASSERT_EQ(pictures.size(), 25u);
      EXPECT_EQ(pictures[0].pts, 25 * kFrameTicks);
      EXPECT_TRUE(EndsLikeReference(rig, pictures));
    }
  }
}

TEST(VideoDecoder, LosesNoPictureFromTheTargetOfASeekOnThoughItHurriesThere) {
  for (const MediaOptions& film :
       {Film(), Film("libx264", "ts"), Film("libx265", "mkv", kQuietX265)}) {
    SCOPED_TRACE(film.video + " " + film.container);
    DecoderRig rig(film);
    ASSERT_TRUE(rig.Start(kSoftware));
    rig.FlushForSeek();
    // Counted from the first packet, since a TS film need not begin at 0.
    const int64_t target = rig.sourcer->packets[0].pts + 12 * kFrameTicks;
    SCmd seek(CMD_SEEK);
    seek.param.setInt64("position", target);
    ASSERT_EQ(rig.Send(seek), ME_OK);
    std::vector<CGBuffer> pictures = rig.Decode(rig.sourcer->packets);
    // Fewer than fifty show that pictures before the target were left out. From the target on all
    // must be there: 50 - 12 = 38.
    EXPECT_LT(pictures.size(), 50u);
    std::erase_if(pictures, [&](const CGBuffer& picture) { return picture.pts < target; });
    EXPECT_EQ(pictures.size(), 38u);
    EXPECT_TRUE(AreEvenlySpaced(pictures) && EndsLikeReference(rig, pictures));
  }
}

TEST(VideoDecoder, KeepsPicturesInOrderWhenTimeJumpsBackSoonAfterTheStart) {
  DecoderRig rig(Film());
  ASSERT_TRUE(rig.Start(kSoftware));
  // Pictures 25 to 49 come first and then the whole film, so time falls from 49 back to 0. If the
  // last fifty are evenly spaced, none of the first part was sorted in among them.
  rig.Feed(std::span(rig.sourcer->packets).subspan(25));
  const std::vector<CGBuffer> pictures = rig.Decode(rig.sourcer->packets);
  ASSERT_EQ(pictures.size(), 75u);
  EXPECT_TRUE(AreEvenlySpaced(std::span(pictures).last(50)));
}

TEST(VideoDecoder, KeepsTheLastPicturesThroughALongWaitForRoom) {
  DecoderRig rig(Film());
  ASSERT_TRUE(rig.Start(kSoftware));
  rig.Feed(std::span(rig.sourcer->packets).first(7));  // the sixth picture is a drained one
  rig.FeedEnd();
  // Nobody has taken a picture yet, so the decoder has to wait for room with pictures still in
  // hand.
  ASSERT_TRUE(support::waitUntil([&] { return rig.output->GetPipeFreeCount() == 0; }));
  std::this_thread::sleep_for(std::chrono::milliseconds(700));  // beyond the drain's limit
  EXPECT_EQ(rig.TakeUntilEnd().size(), 7u);
}

TEST(VideoDecoder, FollowsAChangeOfCodecWhoseLastPicturesFillTheOutput) {
  DecoderRig rig(Film("mpeg2video", "ts", ""));  // each picture comes with the next packet
  const DecoderRig second(Film("libx264", "ts", "-bf 0"));
  ASSERT_TRUE(rig.Start(kSoftware));
  rig.Feed(std::span(rig.sourcer->packets).first(6));
  for (CGBuffer packet : second.sourcer->packets) {
    // The context travels with each packet and tells the decoder which codec it belongs to. The
    // loop works on copies, so the records in the second sourcer stay as they are.
    packet.SetExtra(second.sourcer->context);
    rig.Feed({&packet, 1});
  }
  rig.FeedEnd();
  // A count below zero means that pictures were forced into a full pipe. In the end all are there:
  // 6 + 50 = 56.
  EXPECT_TRUE(support::waitUntil([&] { return rig.output->GetPipeFreeCount() < 0; }));
  EXPECT_EQ(rig.TakeUntilEnd().size(), 56u);
}

TEST(VideoDecoder, PlaysOnPastDamagedPackets) {
  for (const SModuleRegEntry* entry : {&kSoftware, &kHardware}) {
    SCOPED_TRACE(entry->name);
    DecoderRig rig(Film());
    ASSERT_TRUE(rig.Start(*entry));
    std::vector<CGBuffer> packets = rig.sourcer->packets;
    // Going from back to front keeps the smaller positions valid while packets are inserted. Seven
    // failures in a row are one fewer than make the decoder give up, and the good packets in
    // between end each row.
    for (const int at : {40, 30, 20, 10})
      packets.insert(packets.begin() + at, 7, Damaged(packets[at]));
    const std::vector<CGBuffer> pictures = rig.Decode(packets);
    // At most one picture may be lost, and as the others must match the end of the reference, it
    // can only be the first.
    EXPECT_GE(pictures.size(), 49u);
    EXPECT_TRUE(EndsLikeReference(rig, pictures));
    EXPECT_THAT(rig.InfoCodes(), ElementsAre());
  }
}

TEST(VideoDecoder, SurvivesRandomDamageAndRecoversAtTheNextKeyFrame) {
  for (const SModuleRegEntry* entry : {&kSoftware, &kHardware}) {
    DecoderRig rig(Film("libx264", "ts"));
    ASSERT_TRUE(rig.Start(*entry));
    // The fixed seed gives the same damage in each run. The bytes are changed in the packets
    // themselves, so each decoder gets a rig of its own. Packets 1 to 20 are hit; the key frame at
    // 25 and all after it stay whole, hence the check of the last 25 pictures.
    for (unsigned seed = 1; const CGBuffer& buffer : std::span(rig.sourcer->packets).subspan(1, 20))
      for (int i = 0; i < 4; ++i)
        buffer.PureDataPtr()[rand_r(&seed) % buffer.PureDataSize()] ^= 0x5a;
    const std::vector<CGBuffer> pictures = rig.Decode(rig.sourcer->packets);
    ASSERT_GE(pictures.size(), 25u);
    EXPECT_TRUE(EndsLikeReference(rig, std::span(pictures).last(25))) << entry->name;
  }
}

TEST(VideoDecoder, GivesUpAtTheEighthFailureInARowAndStillAnswers) {
  DecoderRig rig(Film());
  ASSERT_TRUE(rig.Start(kSoftware));
  rig.Feed(std::vector(9, Damaged(rig.sourcer->packets[0])));
  ASSERT_TRUE(support::waitUntil([&] { return !rig.InfoCodes().empty(); }));
  // An answer, even a refusal, shows that commands are still served after the decoder has given
  // up.
  EXPECT_EQ(rig.Send(SCmd(CMD_SEEK)), ME_NO_TARGET);
  EXPECT_THAT(rig.InfoCodes(), ElementsAre(13100));
  // Of nine packets eight were taken; the ninth stays behind because the decoder no longer reads.
  EXPECT_EQ(rig.input->GetPipeDataCount(), 1);
}

TEST(VideoDecoder, SkipsOnlyUnreferencedPicturesWhenItFallsBehind) {
  DecoderRig rig(Film());
  // Has to come after the rig, whose constructor sets this to 1.
  ZudLogChangeConfig([](ZudLogConfig& log) { log.dropComponent = 4; });
  // A million pictures a second leave one microsecond for each.
  rig.sourcer->GetCurVideoInfo()->codec.frameRate = {1000000, 1};  // no decoder keeps up
  ASSERT_TRUE(rig.Start(kSoftware));
  std::vector<CGBuffer> pictures;
  // How soon the backlog leads to a skip depends on the machine, so the film is played again until
  // a picture is absent.
  ASSERT_TRUE(support::waitUntil(
      [&] {
        rig.Send(SCmd(CMD_FLUSH));
        pictures = rig.Decode(rig.sourcer->packets);
        return pictures.size() < 50;
      },
      std::chrono::seconds(100)));

  const std::string reference = rig.Reference("-vsync 0 -f rawvideo");
  const size_t size = reference.size() / 50;
  // With gaps, comparing the end is not enough, so each picture is looked up by its stamp: 7200 /
  // 3600 = 2 leads to the third picture of the reference. Had a referenced picture been skipped,
  // those built on it would differ.
  for (const CGBuffer& picture : pictures)
    EXPECT_TRUE(Pixels(picture) == reference.substr(picture.pts / kFrameTicks * size, size));
}

TEST(VideoDecoder, LeavesOutPicturesOfAnyFormatThatReachTheScreenTooLate) {
  const struct {
    int64_t lateTicks;
    size_t fewest, most;
  } cases[] = {{0, 50, 50}, {20000, 15, 40}, {200000, 26, 26}};
  for (const auto& c : cases) {
    DecoderRig rig(Film("libx265", "mkv", kQuietX265));
    ZudLogChangeConfig([](ZudLogConfig& log) { log.dropComponent = 4; });
    ASSERT_TRUE(rig.Start(kSoftware));
    // Paused, so that the lateness is known before the first packet is decoded.
    rig.Send(SCmd(CMD_MODULE_PAUSE));
    rig.Feed(rig.sourcer->packets);
    rig.FeedEnd();
    // 20000 ticks are between five and six pictures, which can be made up; 200000 are more than
    // the whole film with its 50 * 3600 = 180000.
    Query<IModuleDecoder>(rig.decoder.get())->NoteLateness(c.lateTicks);
    rig.Send(SCmd(CMD_MODULE_RESUME));
    const std::vector<CGBuffer> pictures = rig.TakeUntilEnd();
    EXPECT_GE(pictures.size(), c.fewest) << c.lateTicks;
    EXPECT_LE(pictures.size(), c.most) << c.lateTicks;
    // A slow start is made good without a loss.
    const bool slow = c.lateTicks < 100000;
    // The tenth picture has the stamp 9 * 3600 = 32400 only if none before it was left out.
    EXPECT_EQ(pictures[9].pts == 9 * kFrameTicks, slow) << c.lateTicks;
  }
}

TEST(VideoDecoder, HardwareFollowsAChangeOfSizeWithoutLosingAPicture) {
  for (const char* container : {"ts", "mp4"}) {
    DecoderRig rig(Film("libx264", container));
    MediaOptions larger = Film("libx264", container);
    larger.width = 320;
    const DecoderRig second(larger);
    std::vector<CGBuffer> packets = rig.sourcer->packets;
    for (CGBuffer packet : second.sourcer->packets) {
      // Moves the second film behind the first, so that the stamps go on rising.
      packet.pts += 50 * kFrameTicks;
      packets.push_back(packet);
    }
    const ByteSpan extradata =
        SpanOf(second.sourcer->context->extradata, second.sourcer->context->extradata_size);
    // MP4 keeps the parameter sets outside the packets, so the first packet of the second film
    // must bring them as side data for the decoder to learn the new size.
    std::ranges::copy(extradata,
                      av_packet_new_side_data(packets[50].GetContent<AVPacket>(),
                                              AV_PKT_DATA_NEW_EXTRADATA, extradata.size()));
    ASSERT_TRUE(rig.Start(kHardware));
    const std::vector<CGBuffer> pictures = rig.Decode(packets);
    ASSERT_EQ(pictures.size(), 100u) << container;
    // The two halves differ in size, so each is compared with the reference of its own film.
    EXPECT_TRUE(EndsLikeReference(rig, std::span(pictures).first(50)));
    EXPECT_TRUE(EndsLikeReference(second, std::span(pictures).last(50)));
  }
}

TEST(VideoDecoder, HardwareFollowsChangesOfCodec) {
  DecoderRig rig(Film("libx264", "ts"));
  MediaOptions larger = Film("mpeg2video", "ts", "-bf 2 -q:v 1");
  larger.width = 720;
  larger.height = 480;
  const DecoderRig second(larger), third(Film("libx265", "ts", kQuietX265));
  std::vector<CGBuffer> packets = rig.sourcer->packets;
  for (const DecoderRig* part : {&second, &third}) {
    // Taken before the inner loop, as packets grows in it: 50 * 3600 = 180000 for the second film
    // and 360000 for the third.
    const int64_t start = static_cast<int64_t>(packets.size()) * kFrameTicks;
    for (CGBuffer packet : part->sourcer->packets) {
      packet.pts += start;
      packet.SetExtra(part->sourcer->context);
      packets.push_back(packet);
    }
  }
  ASSERT_TRUE(rig.Start(kHardware));
  const std::vector<CGBuffer> pictures = rig.Decode(packets);
  // The first film is covered by this number only; the other two are also compared byte for byte.
  ASSERT_EQ(pictures.size(), 150u);
  EXPECT_TRUE(EndsLikeReference(second, std::span(pictures).subspan(50, 50)));
  EXPECT_TRUE(EndsLikeReference(third, std::span(pictures).last(50)));
}

TEST(VideoDecoder, HardwareShowsEveryOtherPictureOfAVeryFastFilm) {
  MediaOptions fast = Film();
  fast.seconds = 1;
  fast.frameRate = 120;
  DecoderRig rig(fast);
  ASSERT_TRUE(rig.Start(kHardware));
  // Half of the 120 pictures would be 60; anything from 58 to 66 passes.
  EXPECT_NEAR(rig.Decode(rig.sourcer->packets).size(), 62, 4);
}

TEST(VideoDecoder, AnswersHandleRecords) {
  DecoderRig rig(Film());
  ASSERT_TRUE(rig.Start(kSoftware));
  std::vector<CGBuffer> handles(2);
  for (CGBuffer& handle : handles) handle.SetBufferType(ETYPE_BUFFER_HANDLE);
  handles[0].flags = EFLAG_REQUEST_ADAPT;
  handles[1].flags = EFLAG_PASS_ADAPT;
  rig.Feed(handles);
  // The first handle is not passed on, so the first record to come out is the second one. It is
  // posted after the messages, so they can be read without waiting.
  EXPECT_EQ(rig.Take().flags, EFLAG_PASS_ADAPT);

  int32_t width = 0;
  int64_t rate = 0;
  IObject* sender = nullptr;
  rig.Messages(MSG_VIDEO_SIZE_CHANGED).at(0).param.findInt32("new width", &width);
  rig.Messages(MSG_MEDIA_CURRENT_BITRATE).at(0).param.findInt64("current bit rate", &rate);
  rig.Messages(MSG_PROCESS_ADAPT).at(0).param.findPointer("The module which post msg", &sender);
  EXPECT_EQ(width, 176);
  EXPECT_EQ(rate, 4711);
  EXPECT_EQ(sender, rig.decoder.get());
}

TEST(VideoDecoder, CanBeStoppedByForceInTheMiddleOfItsWork) {
  for (const SModuleRegEntry* entry : {&kSoftware, &kHardware}) {
    DecoderRig rig(Film());
    ASSERT_TRUE(rig.Start(*entry));
    rig.Feed(rig.sourcer->packets);
    // A picture in hand proves that decoding has begun. After the forced exit the rig's destructor
    // sends no stop command.
    EXPECT_TRUE(rig.Take().HasContent());
    EXPECT_EQ(Query<IActiveObject>(rig.decoder.get())->ForceExit(0), ME_OK);
  }
}

TEST(VideoDecoder, BidsByTheWishForHardwareAndByTheStream) {
  DecoderRig rig(Film());
  const auto bids = [&] {
    // ParseModule is asked directly; no decoder is started for a bid.
    return std::pair(kSoftware.ParseModule(rig.Request()), kHardware.ParseModule(rig.Request()));
  };
  EXPECT_EQ(bids(), std::pair(100, 90));
  rig.env->SetDecoderFlag(EFLAG_DECODER_FORCE_HW);
  EXPECT_EQ(bids(), std::pair(90, 100));
  // Without "ffmpeg" in the sourcer's name both decline with -100. The name stays wrong below, yet
  // the answer becomes -90, because the codec is looked at first.
  rig.sourcer->GetModuleSpec()->name = "another sourcer";
  EXPECT_EQ(bids(), std::pair(-100, -100));
  rig.sourcer->GetCurVideoInfo()->codec.codecType = ETYPE_VIDEO_CODEC_NONE;
  EXPECT_EQ(bids(), std::pair(-90, -90));
}

TEST(VideoDecoder, IsNotMadeForAStreamThatItCannotDecode) {
  DecoderRig rig(Film("mpeg4", "avi", "-bf 2"));
  EXPECT_FALSE(rig.Start(kHardware));
  rig.sourcer->GetCurVideoInfo()->codec.extraSize = -1;
  EXPECT_FALSE(rig.Start(kSoftware));
  // Both starts are refused, but only one of the refusals leaves a message.
  EXPECT_THAT(rig.InfoCodes(), ElementsAre(11110));
}

TEST(VideoDecoder, FitsAResizedOutputIntoFullHd) {
  const struct {
    int32_t width, height;
    ZudRational aspect;
    std::pair<int32_t, int32_t> expected;
  } cases[] = {{1440, 1080, {4, 3}, {1920, 1080}},
               {720, 576, {1, 1}, {1360, 1080}},
               {1920, 800, {1, 1}, {1920, 800}},
               {720, 576, {0, 0}, {720, 576}}};
  for (const auto& c : cases) {
    DecoderRig rig(Film());
    VideoTrackInfo& video = *rig.sourcer->GetCurVideoInfo();
    video.codec.width = c.width;
    video.codec.height = c.height;
    video.codec.sampleAspectRatio = c.aspect;
    video.ext.resize = true;
    ASSERT_TRUE(rig.Start(kSoftware));
    // 1440 * 4 / 3 gives 1920. 720x576 grows to a height of 1080, and 720 * 1080 / 576 = 1350
    // becomes 1360, the next multiple of 16. 1920x800 already has the full width, and an aspect of
    // 0/0 leaves the size alone.
    EXPECT_EQ(std::pair(video.ext.outputWidth, video.ext.outputHeight), c.expected);
  }
}

}  // namespace
