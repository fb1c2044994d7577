extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <fstream>

#include "common/osal/clock_time.h"
#include "common/osal/whole_file.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/modules/sourcer/source_values.h"
#include "media/modules/sourcer/test_rig.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"
#include "tests/support/nginx.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"

namespace {

using support::mediaFile;

// Twelve seconds with a key frame every two.
std::filesystem::path Film(const std::string& container = "mp4") {
  // With 25 pictures a second, -g 50 puts key frames at 0, 2000, ... 10000 ms, and -sc_threshold 0
  // keeps the encoder from adding others at scene cuts. The seek tests below calculate with these
  // positions. In mp4, faststart moves the index to the front, so that a film cut off later still
  // opens.
  return mediaFile({.seconds = 12,
                    .width = 160,
                    .height = 90,
                    .container = container,
                    .more = "-g 50 -sc_threshold 0 -bf 2" +
                            std::string(container == "mp4" ? " -movflags +faststart" : "")});
}

// The division drops fractions of a millisecond, so comparisons against the result are exact only
// where the stamps fall on whole milliseconds.
int64_t Ms(const CGBuffer& buffer) { return buffer.pts / kTicksPerMs; }

TEST(FFmpegSourcer, DeliversEveryPacketInOrderAndThenTheEnd) {
  const support::MediaOptions films[] = {
      {},
      {.container = "mkv"},
      {.container = "flv"},
      {.container = "ts"},
      {.video = "mpeg4", .audio = "libmp3lame", .container = "avi"}};
  for (const support::MediaOptions& film : films) {
    SCOPED_TRACE(film.container);
    SourcerRig rig;
    ASSERT_TRUE(rig.Open(mediaFile(film)));
    EXPECT_EQ(rig.Ask("resolution", "width"), 320);
    EXPECT_EQ(rig.Ask("display aspect ratio", "height"), 9);
    rig.Run();
    auto taken = rig.TakeAll();
    ASSERT_EQ(taken.size(), 2u);
    for (std::vector<CGBuffer>& track : taken) {
      // The end arrives as a record of its own behind the packets. It is taken off here so that
      // the counts and stamps below concern packets alone.
      EXPECT_EQ(track.back().parameter, AVERROR_EOF);
      track.pop_back();
      // Counts begin at 1 and rise by one for each packet, so a lost, doubled or swapped packet
      // shows at the first place where it happens.
      for (int32_t count = 0; const CGBuffer& buffer : track) EXPECT_EQ(buffer.count, ++count);
      // Packets come in decoding order. With B-frames the last record need not have the latest
      // stamp, so the extremes are searched for.
      const auto [first, last] = std::ranges::minmax(track, {}, &CGBuffer::pts);
      EXPECT_NEAR(Ms(last) - Ms(first), 2980, 80);
    }
    // Three seconds at 25 pictures each. The end is already gone here, whereas tests that leave it
    // in expect one more.
    EXPECT_EQ(taken[0].size(), 75u);
    EXPECT_TRUE(taken[0][0].flags & EFLAG_KEY_FRAME);
  }
}

// One track is silent for 13 of the 15 seconds, so probing must not settle for the tracks that
// show up early. For the late pictures, vfr stops ffmpeg from filling the gap with repeated
// frames. The two seconds that remain make about 50 pictures, hence the bound of 40.
TEST(FFmpegSourcer, FindsATrackThatBeginsLongAfterTheOther) {
  for (const char* late : {"-af \"aselect='gt(t,13)'\"", "-vf \"select='gt(t,13)'\" -vsync vfr"}) {
    SCOPED_TRACE(late);
    SourcerRig rig;
    ASSERT_TRUE(rig.Open(
        mediaFile({.seconds = 15, .width = 160, .height = 90, .container = "ts", .more = late})));
    EXPECT_EQ(rig.Ask("resolution", "width"), 160);
    rig.Run();
    const auto taken = rig.TakeAll();
    ASSERT_EQ(taken.size(), 2u);
    for (const std::vector<CGBuffer>& track : taken) EXPECT_GT(track.size(), 40u);
  }
}

// Two transport streams are joined byte by byte. With the same stream numbers the codec changes
// inside a track. With -streamid the second half arrives under new numbers and must still continue
// in the same two pipes.
TEST(FFmpegSourcer, GoesOnWhereATransportStreamChangesItsTracksOrTheirCodecs) {
  const std::string first = mediaFile({.seconds = 2, .container = "ts"});
  for (const std::string numbers : {"", "-streamid 0:600 -streamid 1:601 "}) {
    SCOPED_TRACE(numbers);
    // The offset of two seconds makes the stamps of the second half follow those of the first. The
    // sound can thus span about 4000 ms without a jump.
    const std::string second = mediaFile({.seconds = 2,
                                          .video = "mpeg2video",
                                          .audio = "ac3",
                                          .container = "ts",
                                          .more = numbers + "-output_ts_offset 2"});
    const support::TempFolder folder;
    support::runShell("cat " + first + " " + second + " > film.ts", folder.path());
    SourcerRig rig;
    ASSERT_TRUE(rig.Open(folder / "film.ts"));
    rig.Run();
    const auto taken = rig.TakeAll();
    ASSERT_EQ(taken.size(), 2u);
    // Twice two seconds at 25 pictures, and the end.
    EXPECT_EQ(taken[0].size(), 100u + 1);
    EXPECT_NEAR(Ms(taken[1].end()[-2]) - Ms(taken[1].front()), 4000, 100);
    for (const size_t track : {0, 1}) {
      // Each buffer carries the decoder context that belongs to it, so the codec can be checked
      // packet by packet. The last packet is at end()[-2], because the end record follows it.
      const auto codec = [&](const CGBuffer& buffer) {
        return std::any_cast<sp<AVCodecContext>>(buffer.GetExtra())->codec_id;
      };
      EXPECT_EQ(codec(taken[track].front()), track == 0 ? AV_CODEC_ID_H264 : AV_CODEC_ID_AAC);
      EXPECT_EQ(codec(taken[track].end()[-2]),
                track == 0 ? AV_CODEC_ID_MPEG2VIDEO : AV_CODEC_ID_AC3);
    }
  }
}

// A film of the default size answers 9 for the height of its shape, as the first test shows. An
// answer of 4:3 can therefore come only from the aspect that was set here, not from the size of
// the pictures.
TEST(FFmpegSourcer, TellsTheShapeOfPicturesThatOnlyTheContainerKnows) {
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(mediaFile({.seconds = 1,
                                  .video = "libvpx-vp9",
                                  .audio = "",
                                  .container = "webm",
                                  .more = "-deadline realtime -aspect 4:3"})));
  EXPECT_EQ(rig.Ask("display aspect ratio", "width"), 4);
  EXPECT_EQ(rig.Ask("display aspect ratio", "height"), 3);
}

TEST(FFmpegSourcer, LeavesOutSoundThatItsDecoderRefuses) {
  std::string film = ReadWholeFile(mediaFile({.seconds = 2})).value();
  const std::string_view lengthOfSettings("\x05\x80\x80\x80\x05");
  const size_t settings = film.find(lengthOfSettings);
  ASSERT_NE(settings, std::string::npos);
  // Two bytes replace two bytes, so the file keeps its length and the offsets stored in its index
  // still point to the right packets.
  film.replace(settings + lengthOfSettings.size(), 2, "\xf9\x46");  // xHE-AAC, at 48 kHz
  const support::TempFolder folder;
  ASSERT_TRUE(WriteWholeFile(folder / "film.mp4", film));
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(folder / "film.mp4"));
  rig.Run();
  const auto taken = rig.TakeAll();
  // The sound does not become a track, yet the source opens and its pictures play to the end: two
  // seconds at 25, and the end record.
  ASSERT_EQ(taken.size(), 1u);
  EXPECT_EQ(taken[0].size(), 50u + 1);
}

// Without pictures there are no key frames to go by, so the seek has to find its place from the
// sound itself. The last packet is checked too, because a seek must not shorten what follows.
TEST(FFmpegSourcer, PlaysSoundAloneAndSeeksAccuratelyInIt) {
  SourcerRig rig;
  rig.config->SetInt32("source enable accurate seek", 1);
  ASSERT_TRUE(
      rig.Open(mediaFile({.seconds = 14, .video = "", .audio = "libmp3lame", .container = "mp3"})));
  rig.Run();
  rig.Seek(1000);
  const auto taken = rig.TakeAll();
  ASSERT_EQ(taken.size(), 1u);
  EXPECT_NEAR(Ms(taken[0].front()), 1000, 300);
  EXPECT_GT(Ms(taken[0].end()[-2]), 13900);
}

TEST(FFmpegSourcer, AnAccurateSeekTakesThePacketOfSoundThatHoldsItsTarget) {
  SourcerRig rig;
  rig.config->SetInt32("source enable accurate seek", 1);
  // Packets of a second, for which the container tells no duration.
  ASSERT_TRUE(
      rig.Open(mediaFile({.seconds = 14, .video = "", .audio = "wavpack", .container = "mkv"})));
  rig.Run();
  rig.Seek(8500);
  // The packet that starts at 8000 lasts until 9000 and so contains 8500. Dropping each packet
  // whose stamp lies before the target would begin at 9000 and lose half a second of wanted sound.
  EXPECT_EQ(Ms(rig.TakeAll()[0].front()), 8000);
}

TEST(FFmpegSourcer, TellsHowMuchOfASilentFilmIsBuffered) {
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(mediaFile({.seconds = 12, .width = 160, .height = 90, .audio = ""})));
  rig.Run();
  // Nobody takes from the pipe here, so the amount only has to grow past 5000 of the film's 12000
  // ms. A missing sound track must not hold the answer at zero.
  EXPECT_TRUE(support::waitUntil([&] {
    AMessage query;
    // The question and its answer share one message: the key that is set selects the question, and
    // the module adds the result to the same message.
    query.setInt32("buffer state set", 0);
    rig.module->QueryModuleInfo(&query);
    int64_t buffered = 0;
    query.findInt64("buffer size in ms", &buffered);
    return buffered > 5000;
  }));
}

TEST(FFmpegSourcer, AnAccurateSeekIntoTheGapOfOneTrackLosesNoLaterSound) {
  // In the first case the pictures end after one second, and sound must begin at the target of
  // 3000. In the second the sound is missing from 1 to 13 seconds, so the next there is comes at
  // 13000. In both, the track with the gap must not decide where the other goes on.
  const struct {
    const char* gap;
    int64_t firstSound;
  } cases[] = {{"-vf trim=end=1", 3000}, {"-af 'aselect=lt(t\\,1)+gt(t\\,13)'", 13000}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.gap);
    SourcerRig rig;
    rig.config->SetInt32("source enable accurate seek", 1);
    rig.source.options.setInt32("source seek mode", 6);  // never in the buffer
    ASSERT_TRUE(rig.Open(mediaFile({.seconds = 15, .width = 160, .height = 90, .more = c.gap})));
    rig.Run();
    rig.Seek(3000);
    const auto sound = rig.TakeAll().at(1);
    ASSERT_GT(sound.size(), 1u);
    EXPECT_NEAR(Ms(sound.front()), c.firstSound, 100);
    EXPECT_GT(Ms(sound.end()[-2]), 14900);
  }
}

// The pictures begin at 5000 and the target is 1000. Going by the first key frame alone would skip
// four seconds of sound, so the sound must start at or before the target while the picture still
// starts at 5000.
TEST(FFmpegSourcer, SeeksIntoTheSoundBeforeTheFirstPicture) {
  for (const char* container : {"mp4", "mkv"}) {
    SCOPED_TRACE(container);
    SourcerRig rig;
    rig.source.options.setInt32("source seek mode", 6);  // never in the buffer
    ASSERT_TRUE(rig.Open(mediaFile({.seconds = 12,
                                    .width = 160,
                                    .height = 90,
                                    .container = container,
                                    .more = "-vf trim=start=5"})));
    rig.Run();
    rig.Seek(1000);
    const auto taken = rig.TakeAll();
    EXPECT_NEAR(Ms(taken.at(0).front()), 5000, 100);
    EXPECT_LE(Ms(taken.at(1).front()), 1000);
  }
}

TEST(FFmpegSourcer, SeeksToAKeyFrameAndAccuratelyDropsTheSoundBeforeTheTarget) {
  // Key frames lie two seconds apart. In mode 7 without accuracy the nearer one wins: 6500 goes to
  // 6000, but 7300 goes to 8000. Mode 6 takes 6000 for 7300. An accurate seek also starts its
  // pictures at the key frame before the target, as decoding needs it, and only the sound begins
  // at 7300. For 11500 no later key frame exists, and a seek outside the buffer to 10000 is
  // expected.
  const struct {
    int32_t mode;
    bool accurate;
    int64_t target, picture, sound;
    bool inBuffer;
  } cases[] = {{7, false, 6500, 6000, 6000, true},    {7, false, 7300, 8000, 8000, true},
               {6, false, 7300, 6000, 6000, false},   {7, true, 7300, 6000, 7300, true},
               {6, true, 7300, 6000, 7300, false},    {7, true, 2900, 2000, 2900, false},
               {7, false, 11500, 10000, 10000, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.mode << " " << c.accurate << " " << c.target);
    SourcerRig rig;
    rig.source.options.setInt32("source seek mode", c.mode);
    rig.config->SetInt32("source enable accurate seek", c.accurate);
    ASSERT_TRUE(rig.Open(Film()));
    // The whole film has to be queued before the seek. Otherwise it would depend on the speed of
    // reading whether a target is found in the buffer.
    ASSERT_TRUE(rig.AwaitBuffered(11900));
    rig.Run();
    // Three pictures further the key frame at two seconds has left the queue.
    ASSERT_TRUE(support::waitUntil([&] { return rig.pipes[0]->GetPipeFreeCount() == 0; }));
    // Each record must be released as well as taken, or its place in the pipe stays occupied and
    // the module cannot push the next.
    for (int i = 0; i < 3; ++i) {
      PipeRecord record;
      rig.pipes[0]->GetBuffer(record);
      rig.pipes[0]->ReleaseBuffer(record);
    }
    // Only when the pipe is full again have the three places been refilled from the queue. Without
    // this wait the key frame at 2000 might still be there, and the seek to 2900 could be served
    // from the buffer.
    ASSERT_TRUE(support::waitUntil([&] { return rig.pipes[0]->GetPipeFreeCount() == 0; }));
    rig.Seek(c.target);
    const auto taken = rig.TakeAll();
    EXPECT_EQ(rig.Ask("source seek info", "seek in buffer"), c.inBuffer);
    EXPECT_EQ(Ms(taken[0][0]), c.picture);
    EXPECT_TRUE(taken[0][0].flags & EFLAG_KEY_FRAME);
    EXPECT_NEAR(Ms(taken[1][0]), c.sound, 120);
  }
}

// Stamps in a transport stream have 33 bits at 90 kHz and wrap after about 95443.7 seconds. From
// an offset of 95423 and a first stamp of 1.44 seconds, that is some 19.3 seconds into the film.
// Stamps are expected to run on past this point as if nothing had happened.
TEST(FFmpegSourcer, ATransportStreamResumesAndSeeksWithPictureAndSoundTogether) {
  for (const int offset : {0, 1000, 95423}) {  // the last wraps after 19 seconds
    SCOPED_TRACE(offset);
    const std::string film =
        mediaFile({.seconds = 50,
                   .width = 64,
                   .height = 32,
                   .container = "ts",
                   .more = "-g 250 -sc_threshold 0 -output_ts_offset " + std::to_string(offset)});
    SourcerRig rig;
    // The start time counts from the beginning of the film, whatever its first stamp is. With -g
    // 250 key frames are ten seconds apart, so 34000 resumes at 30000.
    rig.source.options.setString("datasource_start_time_ms", "34000");
    ASSERT_TRUE(rig.Open(film));
    const int64_t firstStamp = offset * 1000 + 1440;
    const auto expectBegin = [&](int64_t milliseconds) {
      const auto taken = rig.TakeAll();
      EXPECT_TRUE(taken[0][0].flags & EFLAG_KEY_FRAME);
      EXPECT_NEAR(Ms(taken[0][0]) - firstStamp, milliseconds, 100);
      EXPECT_NEAR(Ms(taken[1][0]) - firstStamp, milliseconds, 500);
    };
    rig.Run();
    expectBegin(30000);
    // Targets are given as stamps, so the first stamp is added. The order makes each seek of the
    // film that wraps cross the wrap, backward or forward in turn. The integer division yields the
    // key frame before the target: 43000 / 10000 * 10000 is 40000.
    for (const int64_t target : {14000, 43000, 4000, 29000}) {
      rig.Seek(firstStamp + target);
      expectBegin(target / 10000 * 10000);
    }
  }
}

TEST(FFmpegSourcer, GoesOnFromTheLastOfManySeeksAlsoAfterTheEnd) {
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(Film("mkv")));
  // This seek comes before the thread runs, so the very first packet must already be from the key
  // frame at 10000.
  Query<IModuleSourcer>(rig.module.get())->SeekSource(10500 * kTicksPerMs, 1);
  rig.Run();
  EXPECT_NEAR(Ms(rig.TakeAll()[0][0]), 10000, 100);
  // The targets jump back and forth over the film: 0, 7919, 3838 and so on. None is waited for, so
  // later seeks overtake those before them.
  for (int i = 0; i < 50; ++i) rig.Seek(i * 7919 % 12000);
  rig.Seek(11900);
  rig.Seek(4500);
  const auto taken = rig.TakeAll();
  // The last seek wins. From 4500 it goes to the key frame at 4000, which leaves eight seconds of
  // 25 pictures, and the end. Packets left over from an earlier seek would raise the number.
  EXPECT_EQ(taken[0].size(), 201u);
  EXPECT_EQ(taken[0].back().parameter, AVERROR_EOF);
}

TEST(FFmpegSourcer, SwitchesToAnotherSoundTrackWhereThePictureIs) {
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(
      mediaFile({.seconds = 6, .container = "mkv", .more = "-map 0:v -map 1:a -map 1:a"})));
  auto* const sourcer = Query<IModuleSourcer>(rig.module.get());
  // The film has two sound tracks, 0 and 1, so 2 is the first index that does not exist.
  EXPECT_EQ(sourcer->CheckSelectTrack(MEDIA_AUDIO, 0), ME_PENDING);
  EXPECT_EQ(sourcer->CheckSelectTrack(MEDIA_AUDIO, 2), ME_NOT_EXIST);
  ASSERT_TRUE(rig.AwaitBuffered(5800));
  rig.Run();
  // A full picture pipe holds delivery near the start although almost the whole film is queued.
  // The switch thus happens at a position well before the end of the queue.
  ASSERT_TRUE(support::waitUntil([&] { return rig.pipes[0]->GetPipeFreeCount() == 0; }));

  SCmd select(CMD_SELECT_MODULE_TRACK);
  select.mediaType = MEDIA_AUDIO;
  select.param.setInt32("select track", 1);
  EXPECT_EQ(rig.module->SendModuleCmd(select, true), ME_NOT_EXIST);  // it has no pipe yet
  // The new track has to be named before its pipe is connected. Then the same command that was
  // refused above succeeds.
  sourcer->SetSpecifiedIdentity(1, MEDIA_AUDIO);
  rig.Connect(MEDIA_AUDIO);
  EXPECT_EQ(rig.module->SendModuleCmd(select, true), ME_OK);
  const auto taken = rig.TakeAll();
  // The new track begins within 50 ms of where the old one stopped. The bound of 2500 shows that
  // it joins at the place of delivery, not at the end of what has been read.
  EXPECT_NEAR(Ms(taken[2].front()), Ms(taken[1].end()[-2]), 50);
  EXPECT_LT(Ms(taken[2].front()), 2500);
  EXPECT_GT(Ms(taken[2].end()[-2]), 5900);
}

TEST(FFmpegSourcer, ReportsASourceThatItCannotOpen) {
  const support::TempFolder folder;
  std::ofstream(folder.path() / "noise.mp4") << std::string(5000, 'x');
  support::HttpServer server;
  server.serve("/locked.ts", support::HttpReply{.status = 401});
  // Each row needs its own code and result: a missing file, a file without a known container, an
  // unknown protocol, an address that is not served, a refused login and a port that does not
  // answer. Exactly one report may come for each.
  const struct {
    std::string url;
    int32_t live, code, result;
  } cases[] = {{folder.path() / "missing.mp4", 0, 11013, AVERROR(ENOENT)},
               {folder.path() / "noise.mp4", 0, 11017, AVERROR_INVALIDDATA},
               {"nothing://here", 0, 11011, AVERROR_PROTOCOL_NOT_FOUND},
               {server.url("/live.flv"), 1, 11013, AVERROR_HTTP_NOT_FOUND},
               {server.url("/locked.ts"), 0, 11013, mv_error_tag("H401")},
               {"rtsp://127.0.0.1:1/camera", 0, 11017, MVERR_HTTP_TIMEOUT}};
  for (const auto& c : cases) {
    SourcerRig rig;
    rig.source.options.setInt32("datasource_live_type", c.live);
    EXPECT_FALSE(rig.Open(c.url));
    const auto reports = rig.Messages(MSG_DATASOURCE_INFO);
    ASSERT_EQ(reports.size(), 1u) << c.url;
    EXPECT_EQ(Int32Or(reports[0].param, "info_code"), c.code);
    EXPECT_EQ(Int32Or(reports[0].param, "info_extend_code"), c.result);
    EXPECT_FALSE(rig.env->GetSourceInterrupt()) << "the next source must be able to open";
  }
  // Only two of the sources use this server, so the total also fixes how many requests their
  // openings make together.
  EXPECT_EQ(server.requests().size(), 4u);
}

TEST(FFmpegSourcer, TakesAFilmOnlyFromAServerWithATrustedCertificate) {
  const support::TempFolder folder;
  std::filesystem::copy(Film("ts"), folder / "film.ts");
  const support::Nginx server(folder.path(), "localhost");
  const std::string url = "https://localhost:" + server.tlsPort() + "/film.ts";
  SourcerRig stranger;
  EXPECT_FALSE(stranger.Open(url));
  const auto reports = stranger.Messages(MSG_DATASOURCE_INFO);
  EXPECT_EQ(Int32Or(reports.at(0).param, "info_extend_code"), MVERR_CERTIFICATE);
  // OpenSSL takes its authorities from this variable. It may be set only after the first attempt,
  // which would otherwise succeed as well.
  const support::ScopedVariable authorities("SSL_CERT_FILE", folder / "cert");
  EXPECT_TRUE(SourcerRig().Open(url));
}

TEST(FFmpegSourcer, EndsAFileThatIsCutOff) {
  const support::TempFolder folder;
  const auto cut = folder.path() / "cut.mp4";
  std::filesystem::copy(Film(), cut);
  // Half of the file holds about half of the 300 pictures. The wide tolerance is needed because
  // bytes are not spread evenly over the pictures.
  std::filesystem::resize_file(cut, std::filesystem::file_size(cut) / 2);
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(cut));
  rig.Run();
  EXPECT_NEAR(rig.TakeAll()[0].size(), 150, 40);
}

TEST(FFmpegSourcer, EndsAFilmOfWhichItsServerHasLessThanItSays) {
  const size_t half = std::filesystem::file_size(Film("ts")) / 2;
  support::HttpServer server;
  server.serve("/film.ts", [=](const support::HttpRequest& request) {
    const std::string range = request.header("range");  // "bytes=5-"
    const size_t start = std::stoul(range.substr(range.find('=') + 1));
    // Whatever the starting point, nothing beyond the half is sent. If the half were 1000 bytes, a
    // request from 600 would get 400 and one from 1000 or later none. Asking again therefore never
    // helps, and the film must end normally rather than wait on.
    return support::HttpReply{.file = Film("ts"), .cutAfter = half - std::min(start, half)};
  });
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(server.url("/film.ts")));
  rig.Run();
  const auto taken = rig.TakeAll();
  EXPECT_NEAR(taken[0].size(), 150, 40);
  EXPECT_EQ(taken[0].back().parameter, AVERROR_EOF);
}

TEST(FFmpegSourcer, EndsWithAnErrorWhenTheServerGoesAndAgainAfterASeek) {
  support::HttpServer server;
  server.serve("/film.mp4", [&](const support::HttpRequest&) {
    // Only the first request gets data, three quarters of the film. All later ones fail, including
    // those after the seek, so each run must finish with an error in place of the normal end.
    if (server.requests().size() > 1) return support::HttpReply{.status = 404};
    return support::HttpReply{.file = Film(),
                              .cutAfter = std::filesystem::file_size(Film()) * 3 / 4};
  });
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(server.url("/film.mp4")));
  rig.Run();
  EXPECT_EQ(rig.TakeAll()[0].back().parameter, AVERROR(EIO));
  rig.Seek(1000);
  EXPECT_EQ(rig.TakeAll()[0].back().parameter, AVERROR(EIO));
}

// In a fragmented mp4 each fragment stores a run of one track and then the matching run of the
// other. One pipe fills up while the packets the other needs still lie further on. A module that
// waited for room in the full pipe would starve the other, so it must read and deliver past it.
TEST(FFmpegSourcer, SoundAndPicturesPassEachOtherWhereTheyLieFarApart) {
  const struct {
    const char* order;
    size_t full, other;
    int32_t atLeast;
  } cases[] = {{"-map 0 -map 1", 0, 1, 30}, {"-map 1 -map 0", 1, 0, 6}};
  support::HttpServer server;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.order);
    const std::string film =
        mediaFile({.seconds = 6,
                   .width = 64,
                   .height = 32,
                   .frameRate = 60,
                   .more = c.order + std::string(" -movflags empty_moov+frag_keyframe")});
    server.serve("/film.mp4", support::HttpReply{.file = film});
    SourcerRig rig;
    // With ten records of sound at most.
    if (c.full == 1) rig.source.options.setInt32("datasource_live_type", 2);
    ASSERT_TRUE(rig.Open(c.full == 1 ? server.url("/film.mp4") : film));
    rig.Run();
    EXPECT_TRUE(support::waitUntil([&] {
      return rig.pipes[c.full]->GetPipeFreeCount() == 0 &&
             rig.pipes[c.other]->GetPipeDataCount() >= c.atLeast;
    }));
    const auto taken = rig.TakeAll();
    // Six seconds at 60 pictures, and the end. Passing one another must not cost a packet.
    EXPECT_EQ(taken[0].size(), 361u);
    for (const auto& track : taken) {
      for (int32_t count = 0; const CGBuffer& buffer : std::span(track).first(track.size() - 1))
        EXPECT_EQ(buffer.count, ++count);
    }
  }
}

TEST(FFmpegSourcer, KnowsWhenNothingOfATrackIsNear) {
  // Sound that stops at 3 seconds is far from 8000 and 11500 but present at 2500. Sound that
  // starts at 7 is far from 0. Both containers are tried with the same gap.
  const struct {
    const char* gap;
    const char* container;
    int64_t position;
    MediaType type;
    bool nothing;
  } cases[] = {{"-af atrim=end=3", "mp4", 8000, MEDIA_AUDIO, true},
               {"-af atrim=end=3", "mkv", 8000, MEDIA_AUDIO, true},
               {"-af atrim=end=3", "mkv", 2500, MEDIA_AUDIO, false},
               {"-af atrim=end=3", "mkv", 11500, MEDIA_AUDIO, true},
               {"-af atrim=start=7", "mkv", 0, MEDIA_AUDIO, true},
               {"", "mp4", 8000, MEDIA_AUDIO, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.gap << " " << c.container);
    SourcerRig rig;
    ASSERT_TRUE(rig.Open(mediaFile({.seconds = 12,
                                    .width = 64,
                                    .height = 32,
                                    .container = c.container,
                                    .more = std::string("-g 25 ") + c.gap})));
    rig.Run();
    if (c.position > 0) rig.Seek(c.position);
    auto* const sourcer = Query<IModuleSourcer>(rig.module.get());
    const auto hasNothing = [&] {
      return sourcer->HasNothingNear(c.type, c.position * kTicksPerMs);
    };
    // That nothing is near can be known only after reading far enough, hence the wait. For the
    // opposite case, sound must first have arrived, as an answer given before that would prove
    // nothing.
    if (c.nothing) {
      EXPECT_TRUE(support::waitUntil(hasNothing));
      continue;
    }
    ASSERT_TRUE(support::waitUntil([&] { return rig.pipes[1]->GetPipeDataCount() > 0; }));
    EXPECT_FALSE(hasNothing());
  }
}

TEST(FFmpegSourcer, OutlastsARestartOfTheServer) {
  constexpr int64_t kOutageMs = 7000;
  const std::filesystem::path film = Film("flv");
  support::HttpServer server;
  // The outage is measured from here, not from the moment the connection breaks. The module has to
  // keep asking through the 503 replies until seven seconds have passed.
  const int64_t began = SteadyMs();
  server.serve("/film.flv", [&](const support::HttpRequest&) {
    if (server.requests().size() == 1)
      return support::HttpReply{.file = film, .cutAfter = std::filesystem::file_size(film) * 3 / 4};
    if (SteadyMs() - began < kOutageMs) return support::HttpReply{.status = 503};
    return support::HttpReply{.file = film};
  });
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(server.url("/film.flv")));
  rig.Run();
  const auto taken = rig.TakeAll();
  EXPECT_EQ(taken[0].back().parameter, AVERROR_EOF);
  // All 300 pictures and the end: none is missing or repeated where the connection broke.
  EXPECT_EQ(taken[0].size(), 301u);
}

TEST(FFmpegSourcer, PlaysAFilmWhoseCoverIsATrackOfItsOwn) {
  for (const char* container : {"mp4", "mkv"}) {
    SourcerRig rig;
    ASSERT_TRUE(rig.Open(
        mediaFile({.container = container,
                   .more = "-filter_complex '[0:v]split[film][all];[all]trim=end_frame=1[cover]' "
                           "-map '[cover]' -map '[film]' -map 1"})));
    rig.Run();
    // The cover is mapped first and consists of one picture, which would give two records with the
    // end. The 76 show that the first pipe gets the film itself: 75 pictures and the end.
    EXPECT_EQ(rig.TakeAll()[0].size(), 76u) << container;
  }
}

TEST(FFmpegSourcer, ReadsOnWhenTheServerHasDroppedTheConnection) {
  support::HttpServer server;
  const size_t size = std::filesystem::file_size(Film());
  server.serve("/film.mp4", [&](const support::HttpRequest&) {
    support::HttpReply reply{.file = Film()};
    // Only the first reply breaks off. The second must be joined to it so that no picture is lost
    // or doubled.
    if (server.requests().size() < 2) reply.cutAfter = size / 2;
    return reply;
  });
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(server.url("/film.mp4")));
  rig.Run();
  const auto taken = rig.TakeAll();
  EXPECT_EQ(taken[0].size(), 301u);
  EXPECT_EQ(taken[0].back().parameter, AVERROR_EOF);
}

// The server sends faster than it plays, and slower than it is taken here.
TEST(FFmpegSourcer, LoadsLittleAfterAStallOfALiveStreamAndMoreOfAFilm) {
  const support::MediaOptions song = {
      .seconds = 60, .video = "", .audio = "libmp3lame", .container = "mp3"};
  const support::MediaOptions recording = {
      .seconds = 60, .video = "", .container = "mkv", .more = "-live 1"};  // has no length
  // After a stall a live stream needs just the second of startBufferSec, while a film waits for
  // the seven of loadingBufferSec. The recording tells no length itself, so there the difference
  // must come from how the server replies.
  const struct {
    support::MediaOptions media;
    bool live;
    int64_t seconds;
  } cases[] = {{song, true, 1}, {song, false, 7}, {recording, true, 1}, {recording, false, 7}};
  support::HttpServer server;
  for (const auto& [media, live, seconds] : cases) {
    SCOPED_TRACE(media.container + (live ? " live" : ""));
    const auto sound = mediaFile(media);
    // A minute of sound is sent in three seconds, twenty times as fast as it plays. For a live
    // stream the server ignores ranges and sends chunks, which carry no total length.
    server.serve("/sound", {.file = sound,
                            .bytesPerSecond = std::filesystem::file_size(sound) / 3,
                            .ignoreRange = live,
                            .chunked = live});
    SourcerRig rig;
    rig.env->SetHalBufferConfig({.startBufferSec = 1, .loadingBufferSec = 7});
    ASSERT_TRUE(rig.Open(server.url("/sound")));
    std::vector<SMsg> waits;
    const auto hasWaited = [&](size_t times) {
      waits = rig.Messages(MSG_DATASOURCE_BUFFERDONE);
      return waits.size() == times;
    };
    ASSERT_TRUE(support::waitUntil([&] { return hasWaited(1); }));
    rig.Run();
    ASSERT_TRUE(support::waitUntil([&] {
      // The pipe is emptied only until the underflow is reported. Emptying it further would take
      // away what the module is trying to gather.
      if (rig.Messages(MSG_DATASOURCE_UNDERFLOW).empty()) rig.pipes[0]->ClearPipe();
      return hasWaited(2);
    }));
    int64_t buffered = 0;
    EXPECT_TRUE(waits[1].param.findInt64("estimate buffer time in ms", &buffered));
    // Whole seconds are compared, so 1000 to 1999 ms counts as 1.
    EXPECT_EQ(buffered / 1000, seconds);
  }
}

TEST(FFmpegSourcer, SeeksAndStopsByForceWhileTheServerStalls) {
  support::HttpServer server;
  // Slower than it plays.
  const size_t size = std::filesystem::file_size(Film());
  // Twelve seconds of film take sixteen to send, so emptying the pipes is sure to lead to an
  // underflow.
  server.serve("/film.mp4", [size](const support::HttpRequest&) {
    return support::HttpReply{.file = Film(), .bytesPerSecond = size / 16};
  });
  SourcerRig rig;
  ASSERT_TRUE(rig.Open(server.url("/film.mp4")));
  rig.Run();
  ASSERT_TRUE(support::waitUntil([&] {
    for (const sp<CPipe>& pipe : rig.pipes) pipe->ClearPipe();
    return !rig.Messages(MSG_DATASOURCE_UNDERFLOW).empty();
  }));
  server.serve("/film.mp4", support::HttpReply{.file = Film(), .delay = std::chrono::hours(1)});
  // The number is noted before the seek, so that its increase proves that the module now hangs in
  // a request that will not be answered for an hour.
  const size_t before = server.requests().size();
  rig.Seek(10500);
  ASSERT_TRUE(support::waitUntil([&] { return server.requests().size() > before; }));

  // The prompt reply must be in place before the second seek. That seek has to break off the
  // hanging request and ask anew, going to the key frame at 8000.
  server.serve("/film.mp4", support::HttpReply{.file = Film()});
  rig.Seek(8500);
  const auto taken = rig.TakeAll();
  EXPECT_EQ(Ms(taken[0][0]), 8000);
  EXPECT_EQ(taken[0].back().parameter, AVERROR_EOF);
  EXPECT_FALSE(rig.Messages(MSG_DATASOURCE_BUFFERDONE).empty());

  server.serve("/film.mp4", support::HttpReply{.file = Film(), .delay = std::chrono::hours(1)});
  const size_t served = server.requests().size();
  rig.Seek(0);
  ASSERT_TRUE(support::waitUntil([&] { return server.requests().size() > served; }));
  // The stop has to return although the reading thread is stuck in a request again. Questions must
  // still be answered afterwards, with nothing buffered.
  EXPECT_EQ(Query<IActiveObject>(rig.module.get())->ForceExit(0), ME_OK);
  EXPECT_EQ(rig.Ask("buffer duration"), 0);
}

}  // namespace
