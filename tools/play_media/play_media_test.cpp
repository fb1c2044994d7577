// The whole pipeline, through the program.

#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <numeric>
#include <random>
#include <thread>

#include "common/osal/whole_file.h"
#include "tests/support/child_process.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"

using support::mediaFile;
using support::MediaOptions;
using namespace testing;

namespace support {
// GoogleTest finds this by the namespace of its argument, so it has to stay in support. Without
// it, a failing parameter would be printed in GoogleTest's fallback form.
void PrintTo(const MediaOptions& film, std::ostream* out) {
  *out << film.video << "+" << film.audio;
}
}  // namespace support

namespace {
using Lines = std::vector<std::string>;

// The tests count on 25 pictures a second unless they ask for another rate, so picture i is due at
// i * 40 ms and a time divided by 40 gives the picture's index.
constexpr int kFrameMs = 40;

// A file that does not exist gives no lines, just like an empty one. A test that expects nothing
// therefore also passes if the program wrote no file.
Lines LinesOf(const std::filesystem::path& path) {
  Lines lines;
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) lines.push_back(line);
  return lines;
}

// Entry i of both lists comes from line i of the frames file, so an index found in one holds for
// the other.
struct Pictures {
  std::vector<int> times;
  Lines sums;
};

// The left channel of a WAV file. A crowded machine leaves gaps of silence in it, so all is
// measured on what sounds.
struct Sound {
  // Stays 0 if the file is too short to hold a header.
  int rate = 0;
  std::vector<int16_t> samples;

  // The frequency of each full wave, by the rising passes through zero.
  std::vector<double> Waves() const {
    std::vector<double> waves;
    double last = 0;
    for (size_t i = 1; i < samples.size(); ++i) {
      // A pass goes from below zero to zero or above, so silence, which stays at zero, makes none.
      // It also means that the divisor in the next line is positive.
      if (samples[i - 1] >= 0 || samples[i] < 0) continue;
      // The pass lies between two samples, on the straight line through them: -100 at 4 and 300 at
      // 5 give 5 - 300 / 400 = 4.25. Whole samples would be coarse, as a wave of 440 Hz is just
      // 109 samples long at 48000.
      const double pass = i - static_cast<double>(samples[i]) / (samples[i] - samples[i - 1]);
      // The first wave is measured from the beginning of the file and one across a gap is too
      // long. Both can give odd frequencies, which SecondsOf leaves out unless they happen to be
      // near its own.
      waves.push_back(rate / (pass - std::exchange(last, pass)));
    }
    return waves;
  }

  // Each wave near the frequency lasts about 1 / hertz seconds, so 880 waves near 440 Hz make 2
  // seconds, wherever they lie in the file. Near means within a thirtieth, which for 440 is less
  // than 15 Hz to either side.
  double SecondsOf(double hertz) const {
    const auto near = [hertz](double wave) { return std::abs(wave - hertz) < hertz / 30; };
    return std::ranges::count_if(Waves(), near) / hertz;
  }
};

// Runs the program in a folder of the test's own and reads back what it has left there. Relative
// names mean the same file to the program, to FFmpeg and to Write, since they share that folder.
// The reports and errors are those of the last run, so a test has to check them before it plays
// again.
class PlayMedia : public Test {
 protected:
  // The exit status. The program's files go into the test's folder.
  int Play(Lines arguments) {
    arguments.insert(arguments.begin(), PLAY_MEDIA);
    support::ChildProcess program(arguments, mFolder.path());
    // The pointer is set only between the start of the program and the end of the wait, so outside
    // of that time IsBuffering answers false.
    mProgram = &program;
    // A wait that yields no status becomes -1, which neither ExpectPlays nor ExpectFails accepts.
    const int status = program.wait().value_or(-1);
    mProgram = nullptr;
    mReports = mErrors = {};
    for (const std::string& line : program.lines()) {
      // Whatever is not a report counts as an error, so a stray line of output makes ExpectPlays
      // fail.
      const bool report = line.starts_with("event ") || line.starts_with("pictures ");
      (report ? mReports : mErrors).push_back(line);
    }
    return status;
  }

  // Any thread may ask, while it plays.
  bool IsBuffering() const {
    // Read once, so that the test for null and the use see the same pointer even if Play clears it
    // in between.
    const support::ChildProcess* const program = mProgram;
    return program && std::ranges::any_of(program->lines(), [](const std::string& line) {
             return line.starts_with("event ") && line.find(" 701 ") != line.npos;
           });
  }

  void ExpectPlays(const Lines& arguments) {
    EXPECT_EQ(Play(arguments), 0);
    EXPECT_THAT(mErrors, IsEmpty());
  }

  // Asks for exactly one line of error, with the program's name in front, so a failure that is
  // told twice does not pass.
  void ExpectFails(const Lines& arguments, const std::string& reason) {
    EXPECT_EQ(Play(arguments), 1);
    EXPECT_THAT(mErrors, ElementsAre(AllOf(StartsWith("play_media: "), HasSubstr(reason))));
  }

  // The server breaks off in the middle, and has no film any more.
  void ExpectErrorOfADeadServer(const std::string& audio) {
    const std::filesystem::path film = mediaFile({.audio = audio, .container = "flv"});
    support::HttpServer server;
    server.serve("/film.flv", [&](const support::HttpRequest&) {
      // As soon as more than one request is on record the answer is 404, so a program that
      // connects again after the break finds nothing to go on with.
      if (server.requests().size() > 1) return support::HttpReply{.status = 404};
      return support::HttpReply{.file = film, .cutAfter = file_size(film) / 2};
    });
    ExpectFails({server.url("/film.flv")}, "breaks off");
    EXPECT_THAT(mReports, Contains(HasSubstr("event 300 320 14000")));
    // The film must also have come to its end, once, although the program reports a failure.
    EXPECT_THAT(Codes({2}), SizeIs(1));
  }

  // The option -y lets a file be overwritten without a question, which tests need that write the
  // reference sums more than once.
  void FFmpeg(const std::string& arguments) const {
    support::runShell("ffmpeg -v error -nostdin -y " + arguments, mFolder.path());
  }

  // The lines of a playlist that lead to the film, in one piece behind an init section of its own.
  std::string Fmp4Part(const MediaOptions& film, const std::string& name) const {
    // Pieces of 9 seconds are longer than the films given here, so each film fits into piece 0,
    // the only one that the returned lines name. The playlist that FFmpeg writes is not used. Two
    // calls with the same name overwrite each other's files, which does no harm for the same film.
    FFmpeg("-i " + mediaFile(film).string() + " -c copy -f hls -hls_time 9 -hls_segment_type fmp4" +
           " -hls_fmp4_init_filename " + name + ".mp4 " + name + ".m3u8");
    return "#EXT-X-DISCONTINUITY\n#EXT-X-MAP:URI=\"" + name +
           ".mp4\"\n#EXTINF:" + std::to_string(film.seconds) + ",\n" + name + "0.m4s\n";
  }

  void Write(const char* name, const std::string& bytes) const {
    std::ofstream(mFolder / name, std::ios::binary) << bytes;
  }

  // One MD5 sum for each decoded picture, in the order of display. The option -vsync 0 keeps
  // FFmpeg from doubling or dropping pictures to even out the rate. The sums depend on the pixel
  // format and the size, so they match only if the program's pictures have both in common with
  // these. A relative path is looked up in the test's folder.
  Lines SumsByFFmpeg(const std::filesystem::path& film) const {
    FFmpeg("-i '" + film.string() + "' -an -vsync 0 -pix_fmt yuv420p -f framemd5 reference");
    Lines sums;
    for (const std::string& line : LinesOf(mFolder / "reference")) {
      // Lines with a # are the header. In the others the sum is the last column, behind the last
      // space.
      if (!line.starts_with('#')) sums.push_back(line.substr(line.rfind(' ') + 1));
    }
    return sums;
  }

  Pictures ReadPictures() const {
    Pictures pictures;
    for (const std::string& line : LinesOf(mFolder / "frames")) {
      // The number ends at the first space and the sum follows it: "120 abc" gives the time 120
      // and the sum "abc". A line without a number in front makes stoi throw, which fails the
      // test.
      pictures.times.push_back(std::stoi(line));
      pictures.sums.push_back(line.substr(line.find(' ') + 1));
    }
    return pictures;
  }

  Sound ReadSound() const {
    // Fits a WAV file with the plain header of 44 bytes and two channels of 16 bits. A frame then
    // has 4 bytes, and its first two are the left sample.
    constexpr size_t kRateAt = 24, kSamplesAt = 44, kFrameBytes = 4;
    const std::string wav = ReadWholeFile(mFolder / "sound").value();
    Sound sound;
    if (wav.size() >= kSamplesAt) memcpy(&sound.rate, &wav[kRateAt], sizeof(sound.rate));
    for (size_t at = kSamplesAt; at < wav.size(); at += kFrameBytes)
      memcpy(&sound.samples.emplace_back(), &wav[at], sizeof(int16_t));
    return sound;
  }

  // Those of the reports so far that are named, in their order. An info counts by its "what".
  std::vector<int> Codes(std::initializer_list<int> wanted) const {
    std::vector<int> codes;
    for (const std::string& report : mReports) {
      // A line that is no event leaves both numbers at 0 and is passed over. For 200 and 300 the
      // second number decides, so "event 300 320 14000" counts as 320.
      int code = 0, what = 0;
      sscanf(report.c_str(), "event %d %d", &code, &what);
      if (code == 200 || code == 300) code = what;
      if (std::ranges::count(wanted, code) > 0) codes.push_back(code);
    }
    return codes;
  }

  const support::TempHome mHome;
  const support::TempFolder mFolder;
  Lines mReports;
  Lines mErrors;
  std::atomic<const support::ChildProcess*> mProgram = nullptr;  // while it runs
};

class PlayMediaFormat : public PlayMedia, public WithParamInterface<MediaOptions> {};

TEST_P(PlayMediaFormat, ShowsEveryPictureAsFFmpegDoesAndPlaysTheTone) {
  MediaOptions options = GetParam();
  // The length is set here for all formats, so the parameters need not give it, and the 2 seconds
  // of tone expected below hold for each film with sound.
  options.seconds = 2;
  const std::filesystem::path film = mediaFile(options);
  ExpectPlays({"--frames", "frames", "--sound", "sound", film});

  const Pictures pictures = ReadPictures();
  EXPECT_EQ(pictures.sums, options.video.empty() ? Lines() : SumsByFFmpeg(film));
  // Each time is compared with its place from the start and not with the picture before, so small
  // delays cannot add up unseen. Up to three pictures, 120 ms, are allowed.
  for (size_t i = 0; i < pictures.times.size(); ++i)
    EXPECT_NEAR(pictures.times[i], i * kFrameMs, 3 * kFrameMs) << i;
  EXPECT_NEAR(ReadSound().SecondsOf(440), options.audio.empty() ? 0 : 2, 0.25);
  // These three have to come once each and in this order; other reports in between do not matter.
  EXPECT_THAT(Codes({1, 306, 2}), ElementsAre(1, 306, 2));
  EXPECT_FALSE(exists(mFolder / "configmanager.json"));
}

// The films differ in codecs, container and pixel format. The size of 161 by 91 is odd both ways,
// so the halved colour planes of yuv420p have to be rounded up.
INSTANTIATE_TEST_SUITE_P(
    , PlayMediaFormat,
    Values(MediaOptions{.more = "-bf 3"},
           MediaOptions{.video = "libx265",
                        .audio = "flac",
                        .container = "mkv",
                        .more = "-x265-params log-level=none"},
           MediaOptions{.audio = "libmp3lame", .container = "flv"},
           MediaOptions{.video = "mpeg2video", .audio = "ac3", .container = "ts"},
           MediaOptions{.video = "mpeg4", .audio = "pcm_s24le", .container = "mov"},
           MediaOptions{.video = "mpeg4", .audio = "mp2", .container = "avi"},
           MediaOptions{.video = "huffyuv", .audio = "", .container = "avi"},
           MediaOptions{.width = 161,
                        .height = 91,
                        .video = "libvpx-vp9",
                        .audio = "libopus",
                        .container = "webm"},
           MediaOptions{.audio = "", .more = "-pix_fmt yuvj420p"},
           MediaOptions{.video = "", .audio = "wavpack", .container = "wv"},
           MediaOptions{.video = "", .audio = "libmp3lame", .container = "mp3"}),
    [](const TestParamInfo<MediaOptions>& film) {
      // Test names must be unique, and the container alone is not: the two films in avi become
      // avi5 and avi6.
      return film.param.container + std::to_string(film.index);
    });

TEST_F(PlayMedia, TheHardwarePathShowsEveryPictureAlsoWithoutStamps) {
  for (const char* container : {"mp4", "avi"}) {
    // With up to three B-frames in a row the pictures are stored in another order than they are
    // shown in. An AVI file has no presentation times to put them right, so their order has to
    // come from the stream itself.
    const auto film =
        mediaFile({.seconds = 2, .audio = "", .container = container, .more = "-bf 3"});
    ExpectPlays({"--hardware", "--frames", "frames", film});
    EXPECT_EQ(ReadPictures().sums, SumsByFFmpeg(film)) << container;
    EXPECT_THAT(mReports, Contains(HasSubstr("event 300 320 1012 1")));
  }
}

TEST_F(PlayMedia, ASeekInATransportStreamFindsTheFirstKeyFrameAndOneFarBack) {
  const auto film =
      mediaFile({.seconds = 20, .width = 160, .height = 90, .container = "ts", .more = "-g 500"});
  const Lines all = SumsByFFmpeg(film);
  // Half a second is played before the seek and 1.5 seconds after it, as --seconds counts both.
  // The first picture must therefore be shown twice.
  ExpectPlays({"--frames", "frames", "--at", "0.5", "seek:0", "--seconds", "2", film});
  EXPECT_EQ(std::ranges::count(ReadPictures().sums, all[0]), 2);
  // At 25 pictures a second, -g 500 allows key frames to be 20 seconds apart, so the way to second
  // 19 may begin at the very start of the film.
  ExpectPlays({"--frames", "frames", "--from", "19", film});
  EXPECT_THAT(ReadPictures().sums, Contains(all.back()));
}

TEST_F(PlayMedia, FramesAreAllWrittenHoweverLateTheyAre) {
  // The clock begins with the sound, nearly two seconds into the pictures.
  const std::string film = "'" + mediaFile({.seconds = 3}).string() + "'";
  // The second input is the same film moved by 1.8 seconds, and just its sound is taken. So 1800 /
  // 40 = 45 pictures come before the first sound, and they must be written too.
  FFmpeg("-i " + film + " -itsoffset 1.8 -i " + film + " -map 0:v -map 1:a -c copy late.mkv");
  ExpectPlays({"--frames", "frames", "late.mkv"});
  EXPECT_EQ(ReadPictures().sums, SumsByFFmpeg("late.mkv"));
}

TEST_F(PlayMedia, ShowsH265AboveFullHd) {
  const std::filesystem::path film =
      mediaFile({.seconds = 1,
                 .width = 2048,
                 .height = 1152,
                 .frameRate = 2,
                 .video = "libx265",
                 .audio = "",
                 .more = "-preset ultrafast -x265-params log-level=none"});
  // The program stops after one picture, so the comparison is with FFmpeg's first sum and not with
  // the whole list.
  ExpectPlays({"--pictures", "1", "--frames", "frames", film});
  EXPECT_THAT(ReadPictures().sums, ElementsAre(SumsByFFmpeg(film).at(0)));
}

TEST_F(PlayMedia, ThePicturesOfAnAviAreInTimeHoweverManyTheDecoderHoldsBack) {
  for (const char* video : {"mpeg4", "libx264"}) {
    const auto film = mediaFile({.video = video, .container = "avi", .more = "-bf 2"});
    ExpectPlays({"--frames", "frames", "--pictures", "4", film});
    // The times must be exact here, unlike in the test of the formats. A picture that got the time
    // of the packet that drove it out of the decoder would be late by 40 ms for every picture held
    // back.
    EXPECT_THAT(ReadPictures().times, ElementsAre(0, 40, 80, 120)) << video;
  }
}

// In a film of this container, before it begins or while it plays.
class PlayMediaSeek : public PlayMedia, public WithParamInterface<std::pair<std::string, bool>> {};
INSTANTIATE_TEST_SUITE_P(, PlayMediaSeek,
                         Values(std::pair("mp4", false), std::pair("mp4", true),
                                std::pair("mkv", true), std::pair("flv", false),
                                std::pair("ts", true)),
                         [](const auto& seek) {
                           return seek.param.first + (seek.param.second ? "WhilePlaying" : "");
                         });

TEST_P(PlayMediaSeek, BeginsWithThePictureAtItsTarget) {
  const auto& [container, isPlaying] = GetParam();
  const auto film =
      mediaFile({.seconds = 8, .container = container, .time = true, .more = "-g 100"});
  Lines arguments = isPlaying ? Lines{"--at", "0.2", "seek:7.3"} : Lines{"--from", "7.3"};
  arguments.insert(arguments.end(), {"--frames", "frames", film});
  ExpectPlays(arguments);

  const Pictures pictures = ReadPictures();
  // If the seek comes while the film plays, there are pictures from around 0.2 seconds in front.
  // The limit of 3000 ms separates them from those after the seek.
  const auto first = std::ranges::find_if(pictures.times, [](int time) { return time >= 3000; });
  ASSERT_NE(first, pictures.times.end());
  EXPECT_THAT(*first, AllOf(Ge(7300), Lt(7300 + kFrameMs)));
  const Lines all = SumsByFFmpeg(film);
  // The first picture at or after 7300 ms is the one at 7320, with index 7320 / 40 = 183. From
  // there on the pictures must be the film's own up to its last, with none missing.
  EXPECT_EQ(Lines(pictures.sums.begin() + (first - pictures.times.begin()), pictures.sums.end()),
            Lines(all.begin() + *first / kFrameMs, all.end()));
}

TEST_F(PlayMedia, ASeekIntoTheSoundLongBeforeThePicturesPlaysBoth) {
  for (const char* container : {"mp4", "mkv"}) {
    SCOPED_TRACE(container);
    // The filter drops the pictures of the first 10 seconds but keeps the times of the rest. That
    // leaves one second, or 25 pictures, beginning at 10000 ms, beside 11 seconds of sound.
    const auto film = mediaFile({.seconds = 11,
                                 .width = 160,
                                 .height = 90,
                                 .container = container,
                                 .more = "-vf trim=start=10"});
    ExpectPlays({"--speed", "2", "--from", "0.5", "--frames", "frames", "--sound", "sound", film});
    const Pictures pictures = ReadPictures();
    ASSERT_THAT(pictures.times, SizeIs(25));
    EXPECT_NEAR(pictures.times[0], 10000, kFrameMs);
    const Sound sound = ReadSound();
    // From 0.5 to 11 there are 10.5 seconds of film, which last 5.25 seconds at double speed. More
    // than 5 seconds of samples show that the sound began long before the pictures.
    EXPECT_GT(sound.samples.size(), 5.0 * sound.rate);
  }
}

TEST_F(PlayMedia, ASeekBehindALateFirstPictureShowsTheOneAtItsTarget) {
  const auto film = mediaFile({.seconds = 60,
                               .width = 320,
                               .height = 180,
                               .container = "ts",
                               .more = "-vf trim=start=10 -g 250 -b:v 1M"});
  // Playing begins at 6 and the seek is done at 7, both before the first picture at 10. The seek
  // therefore comes while no picture has been shown yet.
  ExpectPlays(
      {"--from", "6", "--at", "7", "seek:12", "--pictures", "9", "--frames", "frames", film});
  EXPECT_THAT(ReadPictures().times, Contains(AllOf(Ge(12000), Lt(12000 + kFrameMs))));
}

TEST_F(PlayMedia, ASeekLeadsOverAFileOfTheFilmThatCannotBeRead) {
  // The line break in front ends the header line that this is appended to.
  const std::string film = "\n#EXTINF:3\n" + mediaFile().string();
  Write("list", "#PLSEXTM3U\n#EXT-X-TARGETDURATION:9" + film + "\n#EXTINF:3\n/missing" + film +
                    "\n#EXT-X-ENDLIST\n");
  // The seek is done at 1, before the missing entry is due, and 7 lies one second into the third
  // entry of 3 seconds. The last picture has to be at 9000 - 40 = 8960 ms, so the missing file
  // still takes up its 3 seconds.
  ExpectPlays({"--frames", "frames", "--at", "1", "seek:7", "list"});
  const Pictures pictures = ReadPictures();
  EXPECT_THAT(pictures.times, Contains(7000));
  EXPECT_EQ(pictures.times.back(), 9000 - kFrameMs);
}

// The client plays every film as a list.
class FilmThatIsBeingRecorded : public PlayMedia, public WithParamInterface<std::string> {};
INSTANTIATE_TEST_SUITE_P(, FilmThatIsBeingRecorded, Values("file", "list"),
                         [](const auto& input) { return input.param; });

TEST_P(FilmThatIsBeingRecorded, PlaysOnToItsEnd) {
  const std::string film = ReadWholeFile(mediaFile({.seconds = 6, .container = "ts"})).value();
  const size_t third = film.size() / 3;
  // The list states 2 seconds, as much as the file holds at first. The film must play on to its 6
  // seconds all the same.
  Write("list", "#PLSEXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2\n" + (mFolder / "file").string() +
                    "\n#EXT-X-ENDLIST\n");
  Write("file", film.substr(0, third));
  const std::jthread recorder([&] {
    // About 2 seconds of film are added after each second, so the file grows faster than it is
    // played. If the size is not a multiple of three, one more round adds the last bytes: 1000 is
    // written as 333, 333, 333 and 1. A transport stream may be cut anywhere, as it has no index.
    for (size_t at = third; at < film.size(); at += third) {
      std::this_thread::sleep_for(std::chrono::seconds(1));
      std::ofstream(mFolder / "file", std::ios::binary | std::ios::app) << film.substr(at, third);
    }
  });
  ExpectPlays({"--frames", "frames", GetParam()});
  // All 6 seconds at 25 pictures each, not just the 50 that were there at the start.
  EXPECT_THAT(ReadPictures().times, SizeIs(150));
}

// As on some drives, where it is always the present one.
TEST_F(PlayMedia, AFilmWhoseFileIsAlwaysNewEnds) {
  std::filesystem::copy(mediaFile({.container = "ts"}), mFolder / "film.ts");
  const std::jthread drive([&](const std::stop_token& stop) {
    // The file is touched for up to 15 seconds, longer than the 10 allowed below, so a program
    // that waits until the file is old cannot pass. The thread stops early when the test ends, as
    // a jthread asks for that before it joins.
    for (int left = 150; left > 0 && !stop.stop_requested(); --left) {
      last_write_time(mFolder / "film.ts", std::filesystem::file_time_type::clock::now());
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
  });
  const auto start = std::chrono::steady_clock::now();
  ExpectPlays({"film.ts"});
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST_F(PlayMedia, FiftyRandomSeeksEachShowTheRightPictures) {
  const std::filesystem::path film =
      mediaFile({.seconds = 40, .width = 160, .height = 90, .time = true});
  Lines arguments = {"--frames", "frames", film};
  // The seed is fixed, so every run makes the same seeks. Their targets lie between 0 and 35.99
  // seconds.
  std::mt19937 random(7);
  for (int seek = 1; seek < 50; ++seek)
    arguments.insert(arguments.end(),
                     {"--at", "0", "seek:" + std::to_string(random() % 3600 / 100.0)});
  // The last target is fixed and near the end, so the film plays out soon after it. With this seek
  // there are 50, each due at once, so they are done one behind the other.
  arguments.insert(arguments.end(), {"--at", "0", "seek:39.5"});
  ExpectPlays(arguments);

  EXPECT_THAT(Codes({4}), SizeIs(50));
  const Pictures pictures = ReadPictures();
  const Lines all = SumsByFFmpeg(film);
  ASSERT_GT(pictures.sums.size(), 50u);
  // The time of a picture tells which one it must be: 7320 leads to index 183. This works for
  // repeated pictures and in any order. A time behind the film's end makes at() throw.
  for (size_t i = 0; i < pictures.sums.size(); ++i)
    EXPECT_EQ(pictures.sums[i], all.at(pictures.times[i] / kFrameMs)) << pictures.times[i];
  EXPECT_EQ(pictures.sums.back(), all.back());
}

TEST_F(PlayMedia, APauseLosesNothingAndTheGivenLengthEndsTheFilm) {
  const auto start = std::chrono::steady_clock::now();
  ExpectPlays({"--frames", "frames", "--sound", "sound", "--at", "0.5", "pause:1", "--seconds",
               "1.5", mediaFile({.seconds = 20})});
  // The pause adds a second to the 1.5 that are played, as the film's position decides about the
  // length. That makes 2.5 seconds, less some tolerance.
  EXPECT_GT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(2400));
  const std::vector<int> times = ReadPictures().times;
  ASSERT_THAT(times, SizeIs(Gt(20)));
  // Pictures that begin at 0 and have no gap end at (count - 1) * 40 ms. A picture lost in the
  // pause would make the last time larger than that, and one shown twice would make it smaller.
  EXPECT_EQ(times.back(), (std::ssize(times) - 1) * kFrameMs);
  EXPECT_GT(ReadSound().SecondsOf(440), 1.3);
  // The given length ends the playing before the film does, so its end must not be reported.
  EXPECT_THAT(Codes({2}), IsEmpty());
}

TEST_F(PlayMedia, BeepsComeASecondApart) {
  ExpectPlays({"--sound", "sound", mediaFile({.seconds = 5, .marks = true})});
  const Sound sound = ReadSound();
  std::vector<double> beeps;
  for (size_t i = 0; i < sound.samples.size(); ++i) {
    const double time = static_cast<double>(i) / sound.rate;
    // A beep has many loud samples but counts once, since a new one must be more than 0.8 seconds
    // behind the last.
    if (sound.samples[i] > 5000 && (beeps.empty() || time > beeps.back() + 0.8))
      beeps.push_back(time);
  }
  ASSERT_THAT(beeps, SizeIs(5));
  // Turns the times into distances in place. The first entry stays a time, which is why the search
  // for the shortest distance begins with the second.
  std::adjacent_difference(beeps.begin(), beeps.end(), beeps.begin());
  // Gaps can only lengthen the others.
  EXPECT_NEAR(*std::min_element(beeps.begin() + 1, beeps.end()), 1, 0.03);
}

TEST_F(PlayMedia, SpeedChangesTheSoundsLengthButNotItsPitch) {
  for (const double speed : {2.0, 0.5}) {
    ExpectPlays({"--speed", std::to_string(speed), "--sound", "sound", mediaFile({.seconds = 2})});
    const Sound sound = ReadSound();
    EXPECT_EQ(sound.rate, 48000);
    // At speed 2 the tone lasts 1 second and at 0.5 it lasts 4, and both times the speed give 2. A
    // changed pitch would fail as well, since tones of 880 or 220 Hz do not count as near 440.
    EXPECT_NEAR(sound.SecondsOf(440) * speed, 2, 0.25) << speed;
  }
}

TEST_F(PlayMedia, ASilentFilmFollowsTheSpeedToo) {
  const std::filesystem::path film = mediaFile({.seconds = 1, .audio = ""});
  const auto start = std::chrono::steady_clock::now();
  ExpectPlays({"--speed", "0.5", film});
  // One second of film takes two at half speed. Without sound there is no tone to measure, so the
  // real time is what shows the speed.
  EXPECT_GT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(1900));
}

// The first two texts begin within the film and the third long after its end, so that one must not
// turn up.
constexpr const char* kSrt = R"(1
00:00:00,504 --> 00:00:08,999
One, <i>two</i>

2
00:00:02,000 --> 00:00:09,500
Three

3
00:00:15,000 --> 00:00:16,000
Too late
)";

constexpr const char* kAss = R"([Script Info]
ScriptType: v4.00+

[Events]
Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text
Dialogue: 0,0:00:01.25,0:00:08.00,Default,,0,0,0,,{\b1}Eins\Nzwei
)";

TEST_F(PlayMedia, TwoSubtitleFilesBringTheirTextsWhenTheyAreDue) {
  Write("a.srt", kSrt);
  Write("b.ass", kAss);
  ExpectPlays({"--subtitle", "a.srt", "--subtitle", "b.ass", "--texts", "texts", mediaFile()});
  // Times are cut down to hundredths of a second: 504 becomes 500 and 8999 becomes 8990, not 9000.
  // Markup such as <i> and {\b1} is gone, while the line break \N stays as it was written.
  EXPECT_THAT(
      LinesOf(mFolder / "texts"),
      UnorderedElementsAre("500 8990 One, two", "1250 8000 Eins\\Nzwei", "2000 9500 Three"));
}

TEST_F(PlayMedia, SubtitleFilesOfOlderEncodingsKeepTheirLines) {
  // Neither file is valid UTF-8, and the two have different encodings, so the encoding has to be
  // found for each file by itself. The different start times tell the two texts apart.
  Write("gbk.srt", "1\n00:00:00,500 --> 00:00:09,000\n\xC4\xE3\xBA\xC3\n");
  Write("latin.srt", "1\n00:00:00,600 --> 00:00:09,000\nf\xFCr gr\xF6\xDFte\n");
  ExpectPlays(
      {"--subtitle", "gbk.srt", "--subtitle", "latin.srt", "--texts", "texts", mediaFile()});
  EXPECT_THAT(LinesOf(mFolder / "texts"),
              UnorderedElementsAre("500 9000 你好", "600 9000 für größte"));
}

TEST_F(PlayMedia, SubtitleFilesCountFromTheBeginningOfATransportStream) {
  Write("a.srt", kSrt);
  // The stamps in the stream begin at about 100 seconds, while the subtitles count from 0.
  // Compared with the raw stamps, the texts would be long past.
  const auto film = mediaFile({.container = "ts", .more = "-output_ts_offset 100"});
  ExpectPlays({"--subtitle", "a.srt", "--texts", "texts", film});
  EXPECT_THAT(LinesOf(mFolder / "texts"), ElementsAre(EndsWith(" One, two"), EndsWith(" Three")));
}

TEST_F(PlayMedia, ANameWithAColonIsNoAddress) {
  Write("Two: more.mp4", ReadWholeFile(mediaFile()).value());
  Write("Two: more.srt", kSrt);
  // Play takes a subtitle name for an address only if it contains "://", so this one is checked as
  // a local file. Two seconds are enough, as the first text is due after half a second.
  ExpectPlays(
      {"--seconds", "2", "--subtitle", "Two: more.srt", "--texts", "texts", "Two: more.mp4"});
  EXPECT_THAT(LinesOf(mFolder / "texts"), Contains(EndsWith(" One, two")));
}

TEST_F(PlayMedia, WhatCannotBePlayedEndsWithOneLine) {
  const std::string film = ReadWholeFile(mediaFile()).value();
  Write("empty.mp4", "");
  Write("text.mp4", "This is no film.");
  // Without faststart the index of an mp4 file stands at its end, so the first half has none.
  Write("cut.mp4", film.substr(0, film.size() / 2));
  const std::string indexFirst =
      ReadWholeFile(mediaFile({.seconds = 4, .more = "-movflags faststart"})).value();
  // Here the index comes first and is whole, but just about 1000 bytes of the media it describes
  // follow. The film can therefore be opened and fails later than cut.mp4 does.
  Write("head.mp4", indexFirst.substr(0, indexFirst.find("mdat") + 1000));
  Write("only.srt", kSrt);
  // The filter damages the packets but leaves the container intact, so the fault shows up in
  // decoding.
  FFmpeg("-i '" + mediaFile().string() + "' -c copy -bsf:v noise=amount=2 noise.mp4");
  const struct {
    Lines arguments;
    const char* reason;
    const char* report;
  } cases[] = {
      {{"missing.mp4"}, "No such file", "event 100 -1007"},
      {{"empty.mp4"}, "damaged", "event 100 -1007"},
      {{"text.mp4"}, "damaged", "event 100 -1007"},
      {{"cut.mp4"}, "damaged", "event 100 -1007"},
      {{"head.mp4"}, "damaged", "event 2 "},
      {{"only.srt"}, "neither pictures nor sound", "event 100 -1010"},
      {{"noise.mp4"}, "pictures are damaged", "event 300 320 13100"},
      {{"--subtitle", "missing.srt", mediaFile()}, "missing.srt", nullptr},
      {{"--pictures", "1", "--frames", "/dev/full", mediaFile()}, "can't write", nullptr},
      {{"--speed", "3", mediaFile()}, "from 0.5 to 2", nullptr},
      {{"--at", "1"}, "usage", nullptr},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(PrintToString(c.arguments));
    ExpectFails(c.arguments, c.reason);
    // A null report means that none is asked for. It must not reach HasSubstr, which would build a
    // string from it.
    if (c.report) {
      EXPECT_THAT(mReports, Contains(HasSubstr(c.report)));
    }
  }
}

TEST_F(PlayMedia, AServerThatFallsBehindMakesItBufferAndThenGoOn) {
  const std::filesystem::path film = mediaFile({.seconds = 8, .more = "-movflags faststart"});
  support::HttpServer server;
  // The server holds back the rest until the program reports 701, so the program is sure to run
  // out of data, however fast the machine is.
  server.serve("/film.mp4", {.file = film, .mayFinish = [this] { return IsBuffering(); }});
  // Live: else a film that is slow to start waits for more than its first half.
  ExpectPlays({"--live", "--frames", "frames", server.url("/film.mp4")});
  const std::vector<int> codes = Codes({701, 702, 2});
  // Iterators three before the end exist only if there are that many codes. Earlier pairs of 701
  // and 702 are allowed, and only the last three codes are compared.
  ASSERT_GE(codes.size(), 3u);
  EXPECT_THAT(std::vector(codes.end() - 3, codes.end()), ElementsAre(701, 702, 2));
  EXPECT_EQ(ReadPictures().sums, SumsByFFmpeg(film));
}

TEST_F(PlayMedia, AServerThatDiesEndsTheStreamWithAnErrorCode) { ExpectErrorOfADeadServer("aac"); }

TEST_F(PlayMedia, AServerThatDiesEndsASilentFilmToo) { ExpectErrorOfADeadServer(""); }

TEST_F(PlayMedia, TheAdaptiveExtractorShowsEveryPictureAndTellsWhyItCannot) {
  // A key frame comes exactly every 25 pictures, since -sc_threshold 0 turns off additional ones
  // at scene changes. The film can thus be cut into pieces of one second.
  const std::string film = mediaFile({.more = "-g 25 -sc_threshold 0"});
  FFmpeg("-i " + film + " -c copy -f hls -hls_time 1 s.m3u8");
  support::HttpServer server;
  for (const std::string name : {"s0.ts", "s1.ts", "s2.ts"})
    server.serve("/" + name, support::HttpReply{.file = mFolder / name});
  server.serve("/l.m3u8", {.body = "#EXTM3U\n#EXTINF:1,\ns0.ts\n#EXTINF:1,\ns1.ts\n"
                                   "#EXT-X-DISCONTINUITY\n#EXTINF:1,\ns2.ts\n#EXT-X-ENDLIST\n"});
  const Lines all = SumsByFFmpeg(film);
  ExpectPlays({"--adaptive", "--frames", "frames", server.url("/l.m3u8")});
  EXPECT_EQ(ReadPictures().sums, all);
  EXPECT_TRUE(std::ranges::is_sorted(ReadPictures().times));

  ExpectPlays({"--adaptive", "--frames", "frames", "--from", "2", "--at", "2.4", "seek:0",
               server.url("/l.m3u8")});
  const Lines shown = ReadPictures().sums;
  ASSERT_GT(shown.size(), all.size());
  // Second 2 is picture 50, but the start may be up to ten pictures early, from index 40 on. After
  // the seek to 0 the whole film must follow once more, so it is compared from the end.
  EXPECT_THAT(Lines(all.begin() + 40, all.begin() + 51), Contains(shown[0]));
  EXPECT_EQ(Lines(shown.end() - all.size(), shown.end()), all);
  ExpectFails({"--adaptive", server.url("/missing.m3u8")}, "");
}

TEST_F(PlayMedia, AnAdvertisementOfAnotherSizeInAnHlsFilmIsShownWhole) {
  const MediaOptions film = {.seconds = 2}, other = {.seconds = 2, .width = 160, .height = 90};
  std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n";
  Lines expected;
  for (const auto& part : {film, other, film}) {
    // The film comes twice under the same name, so its files are written again with the same
    // content.
    list += Fmp4Part(part, part.width == other.width ? "other" : "film");
    std::ranges::copy(SumsByFFmpeg(mediaFile(part)), std::back_inserter(expected));
  }
  Write("l.m3u8", list + "#EXT-X-ENDLIST\n");
  ExpectPlays({"--frames", "frames", "l.m3u8"});
  EXPECT_EQ(ReadPictures().sums, expected);

  // From the film into the advertisement, and on from there.
  ExpectPlays({"--frames", "frames", "--at", "0.5", "seek:2", "l.m3u8"});
  const Lines shown = ReadPictures().sums;
  ASSERT_GT(shown.size(), 100u);
  // Each part has 50 pictures, so second 2 is the first picture of the advertisement. From there
  // 100 remain: its own 50 and those of the last part.
  EXPECT_EQ(Lines(shown.end() - 100, shown.end()), Lines(expected.begin() + 50, expected.end()));
}

TEST_F(PlayMedia, ASeekLeadsOverAnAdvertisementOfAnotherCodecToAFilmWithOtherSettings) {
  const MediaOptions first = {.seconds = 1, .audio = ""};
  const MediaOptions advertisement = {.seconds = 1, .video = "libx265", .audio = ""};
  const MediaOptions last = {.seconds = 1, .width = 640, .height = 480, .audio = ""};
  Write("l.m3u8", "#EXTM3U\n#EXT-X-TARGETDURATION:1\n" + Fmp4Part(first, "a") +
                      Fmp4Part(advertisement, "b") + Fmp4Part(last, "c") + "#EXT-X-ENDLIST\n");
  const Lines expected = SumsByFFmpeg(mediaFile(last));
  // The seek leaves the first part at 0.3 and skips the whole second one, which lasts from 1 to 2.
  // It leads 0.2 seconds into the last part, where 20 pictures remain. The last 15 are compared,
  // which leaves some room for where playing begins.
  Lines arguments = {"--frames", "frames", "--at", "0.3", "seek:2.2", "l.m3u8"};
  for (const char* decoder : {"software", "hardware"}) {
    SCOPED_TRACE(decoder);
    ExpectPlays(arguments);
    // Added after the first round, so the second one uses the hardware path with otherwise equal
    // arguments.
    arguments.insert(arguments.begin(), "--hardware");
    const Lines shown = ReadPictures().sums;
    ASSERT_GT(shown.size(), 15u);
    EXPECT_EQ(Lines(shown.end() - 15, shown.end()), Lines(expected.end() - 15, expected.end()));
  }
}

TEST_F(PlayMedia, PlaysOnWhereAPlaylistChangesItsTracksAndTheirCodecs) {
  const MediaOptions parts[] = {
      {.seconds = 1, .audio = "", .container = "ts"},
      {.seconds = 1, .video = "mpeg2video", .audio = "ac3", .container = "ts"},
      {.seconds = 1, .container = "ts", .more = "-bf 0"}};
  std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n";
  for (const MediaOptions& part : parts)
    list += "#EXT-X-DISCONTINUITY\n#EXTINF:1,\n" + mediaFile(part).string() + "\n";
  Write("l.m3u8", list + "#EXT-X-ENDLIST\n");
  ExpectPlays({"--frames", "frames", "--sound", "sound", "l.m3u8"});
  // Each of the three parts brings 25 pictures. The first has no sound, so about 2 seconds of tone
  // are left for the check below.
  EXPECT_THAT(ReadPictures().times, SizeIs(75));
  EXPECT_GT(ReadSound().SecondsOf(440), 1.7);
}

TEST_F(PlayMedia, ShowsThePicturesOfATransportStreamWhoseSoundIsScrambled) {
  // The filter works on the packets of the sound alone, so each of the 25 pictures can still be
  // decoded.
  ExpectPlays({"--frames", "frames",
               mediaFile({.seconds = 1, .container = "ts", .more = "-bsf:a noise=amount=1"})});
  EXPECT_THAT(ReadPictures().times, SizeIs(25));
}

TEST_F(PlayMedia, FetchesOnlyTheVariantThatItShows) {
  const std::string film = mediaFile({.more = "-g 25 -sc_threshold 0"});
  support::HttpServer server;
  std::string master = "#EXTM3U\n";
  for (const std::string name : {"a", "b"}) {
    FFmpeg("-i " + film + " -c copy -f hls -hls_time 1 -hls_playlist_type vod " + name + ".m3u8");
    master += "#EXT-X-STREAM-INF:BANDWIDTH=1000\n" + name + ".m3u8\n";
  }
  for (const auto& file : std::filesystem::directory_iterator(mFolder.path()))
    server.serve("/" + file.path().filename().string(), support::HttpReply{.file = file});
  server.serve("/master.m3u8", {.body = master});
  ExpectPlays({"--frames", "frames", server.url("/master.m3u8")});
  EXPECT_EQ(ReadPictures().sums, SumsByFFmpeg(film));
  // The playlist and the first pieces of the second variant may be fetched, say to examine it. Its
  // last piece would be asked for only if that variant were read to the end.
  EXPECT_THAT(server.requests(), Each(Field(&support::HttpRequest::target, Ne("/b2.ts"))));
}

class PlayMediaStream : public PlayMedia, public WithParamInterface<std::string> {};
INSTANTIATE_TEST_SUITE_P(, PlayMediaStream, Values("film.qvx", "paths", "cached", "hls"),
                         [](const auto& input) {
                           // Test names may not contain a dot, so film.qvx becomes film. Where
                           // there is no dot, find gives npos and the whole name is kept.
                           return input.param.substr(0, input.param.find('.'));
                         });

TEST_P(PlayMediaStream, ShowsItsPicturesInOrderAndIsSought) {
  const std::string film = mediaFile({.more = "-g 25 -sc_threshold 0"});
  FFmpeg("-i " + film + " -c copy -f hls -hls_time 1 -hls_playlist_type vod film.m3u8");
  // Cuts fall on the first key frame after 0.9 seconds, which makes slices of one second. Each
  // slice counts its times from 0 again, so the times are in order only if the program adds the
  // lengths of the slices before.
  FFmpeg("-i " + film + " -c copy -f segment -segment_time 0.9 -reset_timestamps 1 %d.mp4");
  support::HttpServer server;
  for (const auto& file : std::filesystem::directory_iterator(mFolder.path()))
    server.serve("/" + file.path().filename().string(), support::HttpReply{.file = file});
  std::string paths = "#PLSEXTM3U\n#EXT-X-TARGETDURATION:3000\n", cached = paths;
  for (const std::string slice : {"0.mp4", "1.mp4", "2.mp4"}) {
    paths += "#EXTINF:1.0\n" + slice + "\n";
    cached +=
        "#EXTINF:1.0\nmvstream://[[:ads=\"0\":]][[:url=\"" + server.url("/" + slice) + "\":]]\n";
  }
  Write("paths", paths);
  Write("cached", cached);
  // The length of 5 is given because the literal contains a zero byte, which would otherwise end
  // the string. With the 29 spaces, 34 bytes stand before the film.
  Write("film.qvx", std::string("MV\x22\0\1", 5) + std::string(29, ' ') + *ReadWholeFile(film));

  const Lines all = SumsByFFmpeg(film);
  const std::string input = GetParam() == "hls" ? server.url("/film.m3u8") : GetParam();
  ExpectPlays({"--frames", "frames", input});
  EXPECT_EQ(ReadPictures().sums, all);
  EXPECT_TRUE(std::ranges::is_sorted(ReadPictures().times));

  ExpectPlays({"--frames", "frames", "--from", "2.5", input});
  const Lines late = ReadPictures().sums;
  // From 2.5 seconds on there are 12 pictures. Up to 25 are accepted, as playing may begin at the
  // key frame at second 2. The upper limit also keeps the iterator below within the list.
  ASSERT_THAT(late.size(), AllOf(Ge(10u), Le(25u)));
  EXPECT_EQ(late, Lines(all.end() - late.size(), all.end()));
}
}  // namespace
