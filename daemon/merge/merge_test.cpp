#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <bit>
#include <boost/thread/thread_only.hpp>
#include <fstream>
#include <future>
#include <map>
#include <sstream>

#include "common/osal/whole_file.h"
#include "daemon/merge/big_endian.h"
#include "daemon/merge/encrypt_header.h"
#include "daemon/merge/mp4_merger.h"
#include "daemon/merge/post_processing.h"
#include "service/film_cutter.h"
#include "tests/support/damage.h"
#include "tests/support/full_disk.h"
#include "tests/support/media_file.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace mxget {
namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;
using support::MediaOptions;
using testing::ElementsAre;
using testing::IsEmpty;

const MediaOptions kMp4;
const MediaOptions kFlv{.container = "flv"};

uint64_t number_at(const std::string& bytes, size_t offset, size_t width) {
  return GetBE(reinterpret_cast<const uint8_t*>(&bytes.at(offset)), width);
}

double double_at(const std::string& bytes, size_t offset) {
  return std::bit_cast<double>(number_at(bytes, offset, 8));
}

double flv_property(const std::string& flv, const std::string& name) {
  return double_at(flv, flv.find(static_cast<char>(name.size()) + name) + name.size() + 2);
}

class Merge : public testing::Test {
 protected:
  // Lays down the segment files of a film, and removes what an earlier case has made.
  void download(const MediaOptions& options, int segment_seconds = 1) {
    fs::remove_all(mFolder / "VideoCache");
    mFiles.clear();
    mFilm = support::mediaFile(options);
    const support::TempFolder cuts;
    const auto film = service::cutFilm(mFilm, cuts.path(), segment_seconds);
    for (const service::Segment& segment : film.value().segments) {
      mFiles.push_back(mFolder / segment.file.stem());
      set_media(mFiles.back(), *ReadWholeFile(segment.file));
    }
  }

  static void set_media(const std::string& file, const std::string& media) {
    ASSERT_TRUE(WriteWholeFile(file, std::string(kSwapHeadSize, '\0') + media));
  }
  static std::string media_of(const std::string& file) {
    return ReadWholeFile(file).value().substr(kSwapHeadSize);
  }

  int merge(const cancel_flag& cancelled = {}) { return merge_segments(mFiles, mDest, cancelled); }
  std::string merged() const { return ReadWholeFile(mDest).value().substr(kEncryptHeaderSize); }

  size_t segments_left() const {
    return std::ranges::count_if(mFiles, [](const auto& file) { return fs::exists(file); });
  }
  std::vector<std::string> outputs() const {
    std::vector<std::string> names;
    std::error_code no_folder;
    for (const auto& entry : fs::directory_iterator(mFolder / "VideoCache", no_folder)) {
      names.push_back(entry.path().filename());
    }
    return names;
  }

  // Of each decoded picture, and of each packet of sound.
  std::string checksums(const std::string& film) const {
    return support::runShell("ffmpeg -v error -i " + film + " -c:a copy -fps_mode passthrough" +
                             " -f framemd5 - | grep -v '^#' | cut -d, -f1,6 | sort -s -k1,1");
  }
  // Of each picture: its time, counted from the first, and whether it is a key frame.
  std::string timing(const std::string& film) const {
    return support::runShell(
        "ffprobe -v error -select_streams v -show_entries packet=pts_time,flags" +
        " -of csv=p=0 "s + film +
        R"( | awk -F, 'NR == 1 { t = $1 } NF { printf "%.2f %s\n", $1 - t, $2 }')");
  }

  // When each packet of the tracks "video" and "audio" is due, in the order of time and counted
  // from the first picture.
  static std::map<std::string, std::vector<double>> moments(const std::string& film) {
    std::istringstream lines(
        support::runShell("ffprobe -v error -show_entries packet=codec_type,pts_time -of csv=p=0 " +
                          film + " | tr , ' ' | sort -g -k2"));
    std::map<std::string, std::vector<double>> found;
    for (std::string track, time; lines >> track >> time;) found[track].push_back(std::stod(time));
    const double start = found["video"].at(0);
    for (auto& [track, times] : found) {
      for (double& time : times) time -= start;
    }
    return found;
  }

  support::TempFolder mFolder;
  const std::string mDest = mFolder / "VideoCache/film.qvx";
  std::string mFilm;
  std::vector<std::string> mFiles;
};

struct FilmKind {
  const char* name;
  MediaOptions film;
  char kind;
};
void PrintTo(const FilmKind& each, std::ostream* out) { *out << each.name; }

class EachKindOfFilm : public Merge, public testing::WithParamInterface<FilmKind> {};
INSTANTIATE_TEST_SUITE_P(
    , EachKindOfFilm,
    testing::Values(
        FilmKind{"Mp4", kMp4, 102}, FilmKind{"WithoutSound", {.audio = ""}, 102},
        FilmKind{"SoundOfOneSampleSize", {.audio = "ac3"}, 102},
        FilmKind{"OnlyKeyFrames", {.more = "-g 1"}, 102},
        FilmKind{"TimeCode", {.more = "-timecode 01:00:00:00"}, 102},
        FilmKind{"UnevenFrameTimes",
                 {.more = "-vf 'select=lt(mod(n\\,25)\\,9)+not(mod(n\\,4))+gt(mod(n\\,25)\\,21)' "
                          "-fps_mode passthrough -bf 0 -force_key_frames 1,2"},
                 102},
        FilmKind{"Flv", kFlv, 101},
        FilmKind{"FlvOfAnOlderCodec", {.video = "flv", .audio = "", .container = "flv"}, 101}),
    [](const auto& each) { return each.param.name; });

TEST_P(EachKindOfFilm, ComesOutAsItWentIn) {
  download(GetParam().film);
  ASSERT_EQ(mFiles.size(), 3u);
  ASSERT_EQ(merge(), kMergeDone);
  EXPECT_EQ(segments_left(), 0u);
  EXPECT_THAT(outputs(), ElementsAre("film.qvx"));
  EXPECT_EQ(ReadWholeFile(mDest)->substr(0, 34), "MV\x22\0\1\0\0\0\0\0\0\1\0\0\1"s +
                                                     GetParam().kind +
                                                     "\0\0\0\0\0\0\0\0\1\1\1\1\0\0\0\0\0\2"s);

  const std::string film = mFolder / ("merged." + GetParam().film.container);
  ASSERT_TRUE(WriteWholeFile(film, merged()));
  const std::string expected = checksums(mFilm);
  EXPECT_GE(std::ranges::count(expected, '\n'), 75);
  EXPECT_EQ(checksums(film), expected);
  EXPECT_EQ(timing(film), timing(mFilm));
}

TEST_F(Merge, TheSoundOfAnFlvKeepsItsPlaceBesideThePictures) {
  download(kFlv);
  const auto lead_of_sound = [&](const std::string& flv) {
    const std::string film = mFolder / "probed.flv";
    EXPECT_TRUE(WriteWholeFile(film, flv));
    return support::runShell(
        "ffprobe -v error -show_entries packet=codec_type,dts -of csv=p=0 " + film +
        R"( | awk -F, '{ last[$1] = $2 } END { print last["audio"] - last["video"] }')");
  };
  const std::string expected = lead_of_sound(media_of(mFiles.back()));
  ASSERT_EQ(merge(), kMergeDone);
  EXPECT_EQ(lead_of_sound(merged()), expected);
}

TEST_F(Merge, ThePicturesOfAnMp4StayWithTheSound) {
  const auto lead_of_sound = [](const std::string& film) {
    return std::stod(support::runShell(
        "ffprobe -v error -show_entries packet=codec_type,pts_time -of csv=p=0 " + film +
        R"( | awk -F, '!($1 in first) { first[$1] = $2 } END { print first["video"] - first["audio"] }')"));
  };
  // Reordered pictures, and sound that begins late.
  for (const char* more : {"-bf 2", "-bf 2 -af asetpts=PTS+0.4/TB"}) {
    SCOPED_TRACE(more);
    download({.more = more});
    ASSERT_EQ(merge(), kMergeDone);
    const std::string film = mFolder / "merged.mp4";
    ASSERT_TRUE(WriteWholeFile(film, merged()));
    EXPECT_NEAR(lead_of_sound(film), lead_of_sound(mFilm), 0.005);
  }
}

constexpr char kFewPictures[] =
    "-vf 'select=lt(mod(t\\,3)\\,1)+not(mod(n\\,20))' -fps_mode vfr -g 4 -bf ";
constexpr char kPauseOfTheSound[] = "-af 'aselect=lt(t\\,2)+gt(t\\,5)'";

class FilmWithPauses : public Merge, public testing::WithParamInterface<FilmKind> {};
INSTANTIATE_TEST_SUITE_P(
    , FilmWithPauses,
    testing::Values(FilmKind{"FewPictures", {.container = "mkv", .more = kFewPictures + "0"s}, 102},
                    FilmKind{"FewReorderedPictures", {.more = kFewPictures + "2"s}, 102},
                    FilmKind{"APauseOfTheSound", {.more = kPauseOfTheSound}, 102},
                    FilmKind{
                        "APauseOfAnFlvsSound", {.container = "flv", .more = kPauseOfTheSound}, 101},
                    FilmKind{"LateSound", {.more = "-af 'aselect=gt(t\\,3)'"}, 102},
                    FilmKind{"SilentCredits", {.more = "-af atrim=end=2"}, 102}),
    [](const auto& each) { return each.param.name; });

TEST_P(FilmWithPauses, KeepsAllInItsTimeOverAJoint) {
  MediaOptions options = GetParam().film;
  options.seconds = 8;
  download(options);
  ASSERT_EQ(merge(), kMergeDone);
  const std::string film = mFolder / ("merged." + options.container);
  ASSERT_TRUE(WriteWholeFile(film, merged()));
  const auto expected = moments(mFilm);
  for (const auto& [track, times] : moments(film)) {
    EXPECT_THAT(times, testing::Pointwise(testing::DoubleNear(0.03), expected.at(track))) << track;
  }
}

TEST_F(Merge, AStretchedFirstSampleDoesNotSlowTheWholeTrack) {
  download({.more = "-movflags frag_keyframe+empty_moov"});
  const std::string first = media_of(mFiles[0]);
  ASSERT_GT(number_at(first, first.rfind("stts") + 16, 4), 1024u);
  ASSERT_EQ(merge(), kMergeDone);
  const std::string mp4 = merged();
  EXPECT_NEAR(number_at(mp4, mp4.find("mvhd") + 20, 4) / 600.0, 3, 0.1);
}

TEST_F(Merge, AnMp4HasItsHeaderBeforeItsSamples) {
  download(kMp4);
  ASSERT_EQ(merge(), kMergeDone);
  const std::string mp4 = merged();
  EXPECT_EQ(mp4.substr(0, 32), "\0\0\0\30ftypiso4\0\0\0\1iso4avc1\0\0\0\10zqvo"s);
  const size_t mdat = 32 + number_at(mp4, 32, 4);
  EXPECT_EQ(mp4.substr(mdat + 4, 4), "mdat");
  EXPECT_EQ(number_at(mp4, mdat, 4), mp4.size() - mdat);
  EXPECT_EQ(number_at(mp4, mp4.find("stco") + 12, 4), mdat + 8);  // video comes first
}

TEST_F(Merge, TheMetadataOfAnFlvTellsWhereItsKeyFramesAre) {
  for (const char* codec : {"libx264", "flv"}) {
    download({.video = codec, .container = "flv"});
    ASSERT_EQ(merge(), kMergeDone);
    const std::string flv = merged();
    EXPECT_EQ(flv_property(flv, "filesize"), flv.size());
    EXPECT_EQ(flv_property(flv, "width"), 320);
    EXPECT_EQ(flv_property(flv, "height"), 180);
    EXPECT_NEAR(flv_property(flv, "duration"), 3, 0.15);

    const size_t positions = flv.find("filepositions") + 14;
    const size_t times = flv.find("\5times") + 7;
    const size_t count = number_at(flv, positions, 4);
    ASSERT_GE(count, 3u);
    for (size_t i = 0; i < count; ++i) {
      const auto tag = static_cast<size_t>(double_at(flv, positions + 5 + 9 * i));
      EXPECT_EQ(flv.at(tag), 9);
      EXPECT_EQ(flv.at(tag + 11) >> 4, 1);
      EXPECT_EQ(number_at(flv, tag + 4, 3) / 1000.0, double_at(flv, times + 5 + 9 * i));
    }
  }
}

TEST_F(Merge, AnFlvWithoutTimesHasNoInfiniteRate) {
  download(kFlv);
  for (const std::string& file : mFiles) {
    std::string media = media_of(file);
    for (size_t tag = 13; tag < media.size(); tag += 15 + number_at(media, tag + 1, 3)) {
      media.replace(tag + 4, 4, 4, '\0');
    }
    set_media(file, media);
  }
  ASSERT_EQ(merge(), kMergeDone);
  for (const char* rate : {"framerate", "videodatarate", "audiodatarate"}) {
    EXPECT_EQ(flv_property(merged(), rate), 0) << rate;
  }
}

TEST_F(Merge, ASingleSegmentIsCopied) {
  download(kFlv, 10);
  const std::string media = media_of(mFiles.at(0));
  ASSERT_EQ(merge(), kMergeDone);
  EXPECT_TRUE(merged() == media);
  EXPECT_EQ(segments_left(), 0u);
}

TEST_F(Merge, TheFilesOfADvdAreJoinedAsTheyAre) {
  const std::string media[] = {"\0\0\1\xba first"s, "second"s, "third"s};
  for (const std::string& part : media) {
    mFiles.push_back(mFolder / std::to_string(mFiles.size()));
    set_media(mFiles.back(), part);
  }
  EXPECT_EQ(merge(), kMergeDone);
  EXPECT_EQ(merged(), media[0] + media[1] + media[2]);
  EXPECT_EQ(segments_left(), 0u);
}

// A video is deleted during its copy, and added again.
TEST_F(Merge, ACopySparesANewFileInItsSegmentsPlace) {
  download(kFlv, 10);
  // The lease holds the copy up when it has found the old file.
  std::signal(SIGIO, SIG_IGN);
  file_handle leased(std::fopen(mFiles.at(0).c_str(), "re"));
  if (fcntl(fileno(leased.get()), F_SETLEASE, F_WRLCK) != 0) GTEST_SKIP() << "no leases here";
  auto copy = std::async(std::launch::async, [this] {
    return fake_merge(mFiles, mFolder / "tmp", mFolder / "film", true, kFlvMediaKind);
  });
  EXPECT_TRUE(
      support::waitUntil([&] { return fcntl(fileno(leased.get()), F_GETLEASE) != F_WRLCK; }));
  set_media(mFiles[0], "new");
  leased.reset();
  EXPECT_EQ(copy.get(), kMergeDone);
  EXPECT_EQ(segments_left(), 1u);
}

TEST_F(Merge, ADamagedSegmentFailsTheMergeAndAllSegmentsStay) {
  using Damage = std::function<void(std::string&)>;
  const auto patch = [](std::string box, size_t offset, std::string bytes) -> Damage {
    return [=](std::string& m) { m.replace(m.rfind(box) + offset, bytes.size(), bytes); };
  };
  const Damage page = [](std::string& m) { m = "<html>This page was not found.</html>"; };
  // Each sample is an eighth of the file, and each chunk lies at its beginning.
  const Damage share_bytes = [](std::string& m) {
    const std::string eighth = {0, static_cast<char>(m.size() >> 19),
                                static_cast<char>(m.size() >> 11), 0};
    for (const auto& [table, offset, value] :
         {std::tuple("stsz", 12, eighth), std::tuple("stco", 8, std::string(4, '\0'))}) {
      const size_t count = m.rfind(table) + offset;
      for (size_t i = number_at(m, count, 4); i > 0; --i) m.replace(count + 4 * i, 4, value);
    }
  };
  const struct {
    const char* what;
    const MediaOptions& film;
    Damage damage;
  } cases[] = {
      {"empty", kMp4, [](std::string& m) { m.clear(); }},
      {"cut short", kMp4, [](std::string& m) { m.resize(m.size() - 10); }},
      {"an error page", kMp4, page},
      {"a box of size 0", kMp4, [](std::string& m) { m.replace(0, 4, 4, '\0'); }},
      {"a count that wraps", kMp4, patch("ctts", 8, "\x20\0\0\0"s)},
      {"too many samples of one size", kMp4, patch("stsz", 8, "\0\1\0\0\0\xF0\0\0"s)},
      {"fewer sizes than samples", kMp4, patch("stsz", 12, "\0\0\0\1"s)},
      {"a chunk outside", kMp4, patch("stco", 12, "\x7F\0\0\0"s)},
      {"samples that share their bytes", kMp4, share_bytes},
      {"a strange track", kMp4, patch("soun", 0, "text")},
      {"empty", kFlv, [](std::string& m) { m.clear(); }},
      {"an error page", kFlv, page},
      {"no tags", kFlv, [](std::string& m) { m.resize(40); }},
  };
  const MediaOptions* downloaded = nullptr;
  std::string sound;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    if (std::exchange(downloaded, &c.film) != &c.film) {
      download(c.film);
      sound = media_of(mFiles[1]);
    }
    std::string media = sound;
    c.damage(media);
    set_media(mFiles[1], media);
    EXPECT_EQ(merge(), kMergeFailed);
    EXPECT_EQ(segments_left(), 3u);
    EXPECT_THAT(outputs(), IsEmpty());
  }
}

TEST_F(Merge, RandomDamageGivesAFilmOfPlausibleSizeOrAFailure) {
  for (const MediaOptions& options : {kMp4, kFlv}) {
    MediaOptions tiny = options;
    tiny.width = tiny.height = 16;
    tiny.more = "-b:a 8k";
    download(tiny);
    std::vector<std::string> sound;
    std::ranges::transform(mFiles, std::back_inserter(sound), media_of);
    for (size_t round = 0; round < 200; ++round) {
      size_t size = 0;
      for (size_t i = 0; i < sound.size(); ++i) {
        const std::string media = i == round % sound.size() ? support::damaged(sound[i]) : sound[i];
        std::ofstream(mFiles[i]) << std::string(kSwapHeadSize, '\0') << media;
        size += media.size();
      }
      if (merge() == kMergeDone) {
        ASSERT_LT(merged().size(), 2 * size);
      } else {
        ASSERT_EQ(segments_left(), mFiles.size());
      }
    }
  }
}

TEST_F(Merge, ExaminingTellsAWholeMp4FromOneCutShort) {
  download(kMp4);
  EXPECT_EQ(CMp4_Merger().examine_mp4(mFiles[0]), 0);
  fs::resize_file(mFiles[0], fs::file_size(mFiles[0]) - 1);
  EXPECT_EQ(CMp4_Merger().examine_mp4(mFiles[0]), -1);
}

TEST_F(Merge, AStopAtAnyPointKeepsTheSegmentsEvenWhenItIsTakenBack) {
  for (const MediaOptions& film : {kMp4, kFlv}) {
    download(film);
    int stops = 0;
    while (merge([polls = 0, stops]() mutable { return polls++ == stops; }) == kMergeStopped) {
      ASSERT_EQ(segments_left(), 3u);
      ASSERT_THAT(outputs(), IsEmpty());
      ++stops;
    }
    EXPECT_GT(stops, 4);
    ASSERT_TRUE(WriteWholeFile(mFolder / "merged", merged()));
    EXPECT_EQ(checksums(mFolder / "merged"), checksums(mFilm));
  }
}

TEST_F(Merge, AnInterruptedThreadLeavesOnlyTheSegments) {
  for (const MediaOptions& film : {kMp4, kFlv}) {
    download(film);
    boost::mutex started;
    boost::unique_lock lock(started);
    boost::thread thread([&] {
      boost::lock_guard wait(started);
      merge();
      ADD_FAILURE() << "the merge went on";
    });
    thread.interrupt();
    lock.unlock();
    thread.join();
    EXPECT_EQ(segments_left(), 3u);
    EXPECT_THAT(outputs(), IsEmpty());
  }
}

TEST_F(Merge, AFullDiskLosesNothingAndTheNextRunFinishes) {
  const std::pair<MediaOptions, int> cases[] = {{kMp4, 1}, {kFlv, 1}, {kMp4, 10}};
  for (const auto& [film, segment_seconds] : cases) {
    download(film, segment_seconds);
    ASSERT_EQ(merge(), kMergeDone);
    const size_t size = merged().size();
    const char kind = ReadWholeFile(mDest)->at(15);

    download(film, segment_seconds);
    const auto merge_within = [&](size_t bytes) {
      const support::FullDisk disk(bytes);
      return merge();
    };
    EXPECT_EQ(merge_within(size - 1), mFiles.size() == 1 ? kMergeCopyFailed : kMergeFailed);
    EXPECT_EQ(segments_left(), mFiles.size());
    EXPECT_THAT(outputs(), IsEmpty());

    EXPECT_EQ(merge_within(size), kMergeNotStored);  // no room for the header
    EXPECT_THAT(outputs(), ElementsAre("film.qvx.tmp"));

    ASSERT_EQ(merge(), kMergeDone);
    EXPECT_EQ(merged().size(), size);
    EXPECT_EQ(ReadWholeFile(mDest)->at(15), kind);
    EXPECT_THAT(outputs(), ElementsAre("film.qvx"));
  }
}

// The wrapped film outgrows the limit by its header, which ends the child in the middle of the
// copy.
TEST_F(Merge, AKillWhileTheFilmIsStoredLeavesTheSegments) {
  for (const int segment_seconds : {1, 10}) {
    download(kMp4, segment_seconds);
    ASSERT_EQ(merge(), kMergeDone);
    const size_t size = merged().size();

    download(kMp4, segment_seconds);
    const pid_t child = fork();
    if (child == 0) {
      const rlimit limit{size, size};
      setrlimit(RLIMIT_FSIZE, &limit);
      std::signal(SIGXFSZ, SIG_DFL);
      merge();
      _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
    EXPECT_EQ(segments_left(), mFiles.size());

    EXPECT_EQ(merge(), kMergeDone);
    EXPECT_EQ(merged().size(), size);
    EXPECT_THAT(outputs(), ElementsAre("film.qvx"));
  }
}

// Keeps the header of a film whose samples exist only as sizes.
class HeaderWriter : public CMp4_Merger {
 public:
  HeaderWriter(size_t samples, uint32_t sample_size) {
    mVideo.codec = "hvc1";
    mVideo.fps = 2;
    mVideo.samples.assign(samples, {.size = sample_size});
    gen_new_mp4_header();
  }
  int write_data(const void* data, int length) override {
    bytes.append(static_cast<const char*>(data), length);
    return length;
  }

  std::string bytes;
};

TEST(Mp4Header, OffsetsBecomeWideFromFourGibibytesOn) {
  constexpr uint64_t kGibibyte = 1 << 30;
  EXPECT_EQ(HeaderWriter(3, kGibibyte).bytes.find("co64"), std::string::npos);

  const std::string header = HeaderWriter(5, kGibibyte).bytes;
  EXPECT_EQ(header.substr(8, 4), "isom");
  EXPECT_EQ(32 + number_at(header, 32, 4) + 16, header.size());
  EXPECT_EQ(number_at(header, header.size() - 8, 8), 16 + 5 * kGibibyte);
  EXPECT_EQ(number_at(header, header.find("co64") + 12 + 4 * 8, 8), header.size() + 4 * kGibibyte);
}

}  // namespace
}  // namespace mxget
