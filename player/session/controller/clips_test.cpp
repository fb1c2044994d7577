// Clips and pictures that a hidden player makes of a real film.

#include <gmock/gmock.h>

#include <array>

#include "tests/session_rig/real_viewing.h"
#include "tests/support/full_disk.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace MirvoPlayerNS {
namespace {

using support::mediaFile;
using support::runShell;
using support::waitUntil;
using testing::ElementsAre;

// Each test plays a film, awaits message 1017, gives file and range in begin and starts the work
// with end. The outcome arrives as a message: 3003 for a finished clip, 3005 for a failed one,
// 3007 for a picture. Only after that is the file read, with ffmpeg and ffprobe.
class Clips : public testing::Test {
 protected:
  bool begin(int64_t fromMs, int64_t toMs, int mode = kSnapshotClip) {
    return session.screenShotMultiFramesBegin(clip.c_str(), 160, 90, nullptr, fromMs, toMs, mode) ==
           0;
  }
  // The hidden player has to be prepared first.
  bool end(const SnapshotArea& crop = {}, const char* logo = nullptr, const SnapshotArea& at = {},
           int endType = kSnapshotFinish) {
    return waitUntil([&] {
      // The crop goes in as left, top, width, height, but the logo as width, height, left, top.
      return session.screenShotFramesEnd(3, endType, 0, 0, crop.left, crop.top, crop.width,
                                         crop.height, logo, at.width, at.height, at.left,
                                         at.top) == 0;
    });
  }
  std::string read(const std::string& options) const {
    return runShell("ffmpeg -v error -i '" + clip + "' " + options + " -");
  }
  // Milliseconds from the clip's beginning to the first white picture.
  int flash() const {
    // Each picture shrinks to one grey pixel, so the output has one byte per picture. Passthrough
    // keeps ffmpeg from adding or dropping pictures.
    const std::string pictures =
        read("-fps_mode passthrough -vf scale=1:1,format=gray -f rawvideo");
    // The bytes are taken as uint8_t because a plain char may be signed, and then no value would
    // exceed 220.
    const auto white = std::ranges::find_if(pictures, [](uint8_t grey) { return grey > 220; });
    // A picture lasts 40 ms, so a white one at index 10 gives 400. With none, the result is the
    // length of the whole clip.
    return static_cast<int>(white - pictures.begin()) * 40;
  }
  // The same for the first tone.
  int beep() const {
    const std::string sound = read("-map a -ac 1 -ar 8000 -c:a pcm_s8 -f s8");
    const auto loud =
        std::ranges::find_if(sound, [](int8_t value) { return std::abs(value) > 20; });
    // At 8000 one-byte samples a second, 8 bytes make a millisecond: byte 3200 is 400 ms.
    return static_cast<int>(loud - sound.begin()) / 8;
  }
  std::string probe(const std::string& entries) const {
    return runShell("ffprobe -v error -show_entries " + entries + " -of csv=p=0 '" + clip + "'");
  }
  // Counts whatever lies in the folder, so a leftover working file shows up as well as the clip.
  size_t files() const {
    return std::distance(std::filesystem::directory_iterator(folder.path()), {});
  }

  // Members are destroyed in reverse order, so the viewing ends before its folders are removed.
  // The two references at the end need viewing to be built before them.
  const support::TempHome home;
  const support::TempFolder folder;
  const std::string clip = folder / "clip.mp4";
  rig::RealViewing viewing;
  MirvoPlayer& session = viewing.session;
  rig::RecordingListener& heard = *viewing.heard;
};

class ClipsOfFilm : public Clips, public testing::WithParamInterface<std::string> {};
INSTANTIATE_TEST_SUITE_P(, ClipsOfFilm, testing::Values("mp4", "mkv", "silent", "hls"),
                         [](const auto& film) { return film.param; });

TEST_P(ClipsOfFilm, HoldWhatLiesBetweenTwoTimes) {
  const std::string& kind = GetParam();
  const bool isSilent = kind == "silent";
  support::MediaOptions options{.seconds = 20, .marks = true};
  if (isSilent) options.audio = "";
  // Vorbis sound has to come out as aac like the others, so this film shows that sound is
  // converted and not just copied.
  if (kind == "mkv") {
    options.audio = "libvorbis";
    options.container = "mkv";
    options.more = "-ar 44100 -ac 1";
  }
  std::string film = mediaFile(options);
  support::HttpServer server{"127.0.0.2"};
  if (kind == "hls") {
    runShell("ffmpeg -v error -i '" + film + "' -c copy -f hls -hls_time 4 film.m3u8", home.path());
    // The playlist names its segments relative to itself, so each file is served under its bare
    // name.
    for (const auto& file : std::filesystem::directory_iterator(home.path()))
      server.serve("/" + file.path().filename().string(), {.file = file.path()});
    film = server.url("/film.m3u8");
  }

  ASSERT_TRUE(viewing.play(film) && heard.await(1017));
  // The range is 2.6 s long and starts and ends away from the 4 s segment borders of the hls film,
  // crossing the one at 8 s.
  ASSERT_TRUE(begin(7'600, 10'200) && end());
  ASSERT_TRUE(heard.await(3003));
  const std::string tracks = isSilent ? "h264,160,90\n" : "h264,160,90\naac\n";
  // ffprobe prints a line for each stream and then the duration, so what follows the expected
  // tracks is the number to check.
  const std::string facts = probe("stream=codec_name,width,height:format=duration");
  ASSERT_THAT(facts, testing::StartsWith(tracks));
  EXPECT_NEAR(std::stod(facts.substr(tracks.size())), 2.6, 0.03);
  const int seen = flash();
  EXPECT_NEAR(seen, 400, 80);  // the first time stamp of some films is not that of a picture
  if (!isSilent) {
    // Compared with the flash seen and not with 400, since this checks that sound and picture stay
    // together, to about one picture of 40 ms.
    EXPECT_NEAR(beep(), seen, 45);
  }
  EXPECT_EQ(heard.all(3004).back().ext1, 100);
  // Stopping after the clip is done must not turn it into a failure.
  session.stop(false);
  EXPECT_EQ(heard.count(3005), 0u);
  EXPECT_EQ(files(), 1u);
}

TEST_F(Clips, HaveAllTheirSoundThoughThePicturesComeMuchFaster) {
  runShell(
      "ffmpeg -v error -f lavfi -i color=red:s=320x180:d=12 -f lavfi -i sine=d=12 "
      "-pix_fmt yuv420p film.mkv",
      home.path());
  ASSERT_TRUE(viewing.play(home / "film.mkv") && heard.await(1017));
  for (size_t clips = 1; clips <= 8; ++clips) {
    // Every round writes the same file, so the count matters: without it the 3003 of an earlier
    // round would end the wait too soon.
    ASSERT_TRUE(begin(3'000, 5'000) && end() && heard.await(3003, clips));
    // The sound stream's own duration is asked for, because that of the whole file could hide
    // sound that breaks off early.
    EXPECT_NEAR(std::stod(runShell("ffprobe -v error -select_streams a -show_entries "
                                   "stream=duration -of csv=p=0 '" +
                                   clip + "'")),
                2, 0.01);
  }
}

// Red on the left, blue on the right.
TEST_F(Clips, AreCutScaledAndCarryTheLogo) {
  runShell(
      "ffmpeg -v error -f lavfi -i color=red:s=320x180:d=9,drawbox=160:0:160:180:blue:fill "
      "-pix_fmt yuv420p film.mkv && "
      "ffmpeg -v error -f lavfi -i color=lime:s=64x64 -frames:v 1 logo.png",
      home.path());
  ASSERT_TRUE(viewing.play(home / "film.mkv") && heard.await(1017));
  ASSERT_TRUE(begin(2'000, 3'000));
  // The crop takes the blue right half of the 320x180 film. The logo is to lie at 100,50 with a
  // size of 40x20.
  ASSERT_TRUE(end({160, 0, 160, 180}, (home / "logo.png").c_str(), {100, 50, 40, 20}));
  ASSERT_TRUE(heard.await(3003));
  const auto colourAt = [&, pixels = read("-frames:v 1 -pix_fmt rgb24 -f rawvideo")](int x, int y) {
    // Three bytes a pixel in rows of 160: the point 5,45 starts at byte (45 * 160 + 5) * 3 =
    // 21615.
    const auto* pixel = reinterpret_cast<const uint8_t*>(&pixels.at((y * 160 + x) * 3));
    return std::array{pixel[0] > 127, pixel[1] > 127, pixel[2] > 127};
  };
  // This point would be red had the crop been ignored. The next lies outside the logo near the far
  // corner, the last at the logo's centre.
  EXPECT_THAT(colourAt(5, 45), ElementsAre(false, false, true));
  EXPECT_THAT(colourAt(155, 85), ElementsAre(false, false, true));
  EXPECT_THAT(colourAt(120, 60), ElementsAre(false, true, false));
}

TEST_F(Clips, EndWithTheFilm) {
  ASSERT_TRUE(viewing.play(mediaFile({.seconds = 20, .marks = true})) && heard.await(1017));
  // The end lies past the film's 20 s, so only 18 to 20 can be had and the clip lasts 2 s.
  ASSERT_TRUE(begin(18'000, 60'000) && end());
  ASSERT_TRUE(heard.await(3003));
  EXPECT_NEAR(std::stod(probe("format=duration")), 2, 0.1);

  // No begin comes before this: the picture takes its path from the clip job just finished, with
  // .png added.
  ASSERT_TRUE(end({}, nullptr, {}, kSnapshotTakePicture));
  ASSERT_TRUE(heard.await(3007));
  EXPECT_EQ(heard.all(3007)[0].str, clip + ".png") << "the clip stays";
  ASSERT_TRUE(begin(5'000, 6'000, kSnapshotShownFrames) && end());
  ASSERT_TRUE(heard.await(3003, 2));
  EXPECT_NEAR(std::stod(probe("format=duration")), 1, 0.05);
}

TEST_F(Clips, ThatCannotBeWrittenFailAndLeaveNoFile) {
  ASSERT_TRUE(viewing.play(mediaFile({.seconds = 20, .marks = true})) && heard.await(1017));
  size_t failures = 0;
  // A bad job is still accepted by begin and end, and the failure comes later as 3005. After it
  // the job has to be gone, which shows when a further end returns -1.
  const auto fails = [&](const std::string& path, int64_t fromMs, int64_t toMs) {
    EXPECT_EQ(session.screenShotMultiFramesBegin(path.c_str(), 160, 90, nullptr, fromMs, toMs, 1),
              0);
    EXPECT_TRUE(end());
    EXPECT_TRUE(heard.await(3005, ++failures));
    EXPECT_TRUE(waitUntil([&] {
      return session.screenShotFramesEnd(3, 1, 0, 0, 0, 0, 0, 0, nullptr, 0, 0, 0, 0) == -1;
    }));
  };
  // A folder that does not exist, a range that runs backwards, and one wholly behind the film's 20
  // s.
  fails(folder / "missing/clip.mp4", 2'000, 4'000);
  fails(clip, 4'000, 2'000);
  fails(clip, 30'000, 40'000);
  EXPECT_EQ(files(), 0u);
  support::onFullDisk(20'000, [&] {
    // The clip covers 18 of the 20 seconds, and the check below wants no part of it left behind.
    fails(clip, 1'000, 19'000);
    return 0;
  });
  EXPECT_EQ(files(), 0u);
  EXPECT_EQ(heard.count(3003), 0u);
  EXPECT_EQ(heard.order({1002, 1006, 1007, 1023}), std::vector<int>());
}

TEST_F(Clips, GiveWayToTheNextAndOutlastTheMovie) {
  const std::string film = mediaFile({.seconds = 20, .marks = true});
  ASSERT_TRUE(viewing.play(film) && heard.await(1017));
  // The second begin replaces the 20 s job. The file must last 2 s, and the count of 3003 at the
  // end of the test shows that the first job never reported success.
  ASSERT_TRUE(begin(0, 20'000) && end() && begin(5'000, 7'000) && end());
  ASSERT_TRUE(heard.await(3003));
  EXPECT_NEAR(std::stod(probe("format=duration")), 2, 0.05);
  ASSERT_TRUE(begin(0, 15'000) && end());
  // Unlike release below, stop lets a clip that has its end call run on, to its full 15 s.
  session.stop(true);
  ASSERT_TRUE(heard.await(3003, 2));
  EXPECT_NEAR(std::stod(probe("format=duration")), 15, 0.05);

  ASSERT_TRUE(viewing.play(film) && heard.await(1017, 2));
  ASSERT_TRUE(begin(0, 20'000) && end());
  session.release();
  // Still the two from before: release gives up the running job without a 3003.
  EXPECT_EQ(heard.count(3003), 2u);
  EXPECT_EQ(files(), 1u);
}

TEST_F(Clips, APictureOfAPanoramaIsMadeUnseenWithItsLogo) {
  runShell("ffmpeg -v error -f lavfi -i color=lime:s=64x64 -frames:v 1 logo.png", home.path());
  const std::string picture = folder / "picture.png";
  ASSERT_TRUE(viewing.play(mediaFile({.seconds = 20, .marks = true}), {{"videoRenderType", "1"}}) &&
              heard.await(1017));
  session.pause();
  ASSERT_EQ(session.screenShotOneFrame(picture.c_str(), 160, 90, 0, (home / "logo.png").c_str(), 20,
                                       20, 0, 0),
            0);
  ASSERT_TRUE(heard.await(3007));
  EXPECT_EQ(heard.all(3007)[0].str, picture);
  EXPECT_EQ(heard.count(3006), 1u);
  const std::string pixels =
      runShell("ffmpeg -v error -i '" + picture + "' -pix_fmt rgb24 -f rawvideo -");
  ASSERT_EQ(pixels.size(), 160u * 90 * 3);
  // The length is given because the text starts with a zero byte, which would otherwise end it at
  // once. Lime comes back as 0, 254, 0.
  EXPECT_THAT(pixels, testing::StartsWith(std::string("\0\xfe\0", 3)));
  // The picture's job is over by now, so there is nothing left to end.
  EXPECT_EQ(session.screenShotFramesEnd(3, 1, 0, 0, 0, 0, 0, 0, nullptr, 0, 0, 0, 0), -1);
}

}  // namespace
}  // namespace MirvoPlayerNS
