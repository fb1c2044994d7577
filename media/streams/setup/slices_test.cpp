/*
 * Plays lists of slices, wrapped downloads and awkward transport streams through TestInput, and
 * checks packet counts, times and result codes. The expected counts follow from the film: 75
 * pictures in 3 seconds with a key frame each second. ListOf builds the lists, which reach the
 * input as a file, an HTTP reply or a text held by the data source manager.
 */
#include <map>
#include <set>

#include "common/osal/whole_file.h"
#include "media/streams/datasource/slice_url_writer.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/input/extend_values.h"
#include "media/streams/setup/test_films.h"

namespace {
using Slices = Streams;

// Each entry claims 3 seconds, whatever its file holds. The first entry is known by its address,
// not its text, so a list that repeats one path gets the marks only once.
std::string ListOf(const std::vector<std::string>& urls, const std::string& firstMarks = "") {
  std::string text = "#PLSEXTM3U\n#EXT-X-TARGETDURATION:9000\n";
  for (const std::string& url : urls)
    text += "#EXTINF:3.0 " + (&url == &urls[0] ? firstMarks : "") + "\n" + url + "\n";
  return text + "#EXT-X-ENDLIST\n";
}

// A text that was handed to the manager.
struct Registered {
  explicit Registered(const std::string& text) : id(manager.AddDataSource(text.c_str(), nullptr)) {}
  ~Registered() { manager.DelDataSource(id); }
  std::string url() const { return manager.GetDataSourceUrl(id); }

  CDataSourceManager& manager = *CDataSourceManager::GetInstance();
  const int32_t id;
};

TEST_F(Slices, PlayAsOneFilmFromPathsAndThroughTheCache) {
  const std::vector<std::string> paths{film(), film("flv"), film("ts")};
  std::vector<std::string> cached;
  for (int n = 0; n < 3; ++n)
    cached.push_back(EncodeMvsScheme(serve("/" + std::to_string(n), {.file = paths[n]}), n, 0, 0));
  for (const auto& urls : {paths, cached}) {
    SCOPED_TRACE(urls[0]);
    const Registered list(ListOf(urls));
    TestInput input(list.url(), AVFMT_FLAG_INSERT_EXTRADATA);
    ASSERT_EQ(input.result, 0);
    EXPECT_EQ(input.context->duration, 9000000);
    const auto all = input.Read();
    EXPECT_EQ(input.result, AVERROR_EOF);
    // Three slices of 75 pictures give 225, so index 75 opens the second slice and index 150 the
    // third, at about 6000 ms.
    ASSERT_EQ(all.size(), 225u);
    EXPECT_TRUE(rises(all));
    EXPECT_NEAR(all[150].ms, 6000, 200);
    EXPECT_EQ(all[75].bytes[4] & 31, 7) << "a sequence parameter set leads each slice";

    // 4500 ms falls back to the key frame at 4000 ms, picture 100, which leaves 225 - 100 = 125.
    ASSERT_GE(input.Seek(4500), 0);
    EXPECT_EQ(input.Read().size(), 125u);
    ASSERT_GE(input.Seek(0), 0);
    std::string marks;
    for (const auto& sound : input.Read(AVMEDIA_TYPE_AUDIO)) {
      if (sound.flags & PACKET_FLAG_SLICE_BEGIN) marks += '(';
      if (sound.flags & PACKET_FLAG_SLICE_END) marks += ')';
    }
    EXPECT_EQ(marks, "()()()");

    // 7000 ms lies in the third slice, and all 75 of its pictures are expected, not just the 50
    // from 7000 ms on.
    const Registered late(ListOf(urls, "START_TIME 7000 HD 4"));
    EXPECT_EQ(TestInput(late.url()).Read().size(), 75u);
  }
}

// The packets of a film's two sound tracks are told apart by their size.
TEST_F(Slices, KeepEachSoundTrackInItsPlace) {
  constexpr char kThin[] = " -b:a:0 64k -metadata:s:a:0 language=eng ";
  constexpr char kThick[] = " -b:a:1 192k -metadata:s:a:1 language=jpn ";
  // make() already gives the film as input 0; this adds it again as input 1, half a second late.
  // Taking the thin track from input 1 lets packets of the thick one come first, although it is
  // the second track.
  const std::string sound = "-itsoffset 0.5 -i " + film() + " -c:v mpeg2video -c:a ac3 -map 0:v ";
  make(sound + "-map 0:a -map 0:a" + kThin + kThick + "both.vob");
  make(sound + "-map 1:a -map 0:a" + kThin + kThick + "thick_comes_first.vob");
  make(sound + "-map 0:a -map 0:a" + kThin + kThick + "both.ts");
  make(sound +
       "-map 0:a -map 0:a -b:a:0 192k -b:a:1 64k -metadata:s:a:0 language=jpn "
       "-metadata:s:a:1 language=eng thick_is_first.ts");
  make(sound + "silent.vob");
  make(sound + "-map 0:a" + kThin + "thin.ts");
  const struct {
    std::vector<std::string> files;
    size_t thin, thick;
  } cases[] = {{{"both.vob", "thick_comes_first.vob", "both.vob"}, 3, 3},
               {{"both.ts", "thick_is_first.ts", "both.ts"}, 3, 3},
               {{"silent.vob", "both.vob", "silent.vob"}, 1, 1},
               {{"thin.ts", "both.ts", "thick_is_first.ts"}, 3, 2},
               {{"thin.ts", "both.vob", "both.ts"}, 3, 2}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.files[0] + ' ' + c.files[1]);
    std::vector<std::string> paths;
    for (const std::string& file : c.files) paths.push_back(mFolder / file);
    for (const char* marks : {"", "START_TIME 4000 "}) {
      TestInput input(write("list", ListOf(paths, marks)));
      ASSERT_EQ(input.result, 0);
      std::map<int, std::set<size_t>> sizes;
      // Even when the list starts at 4000 ms, in the second slice, going back to 0 must yield the
      // sound of the first one too.
      ASSERT_GE(input.Seek(0), 0);
      std::map<int, size_t> counts;
      for (const auto& packet : input.Read(AVMEDIA_TYPE_AUDIO)) {
        sizes[packet.stream].insert(packet.bytes.size());
        ++counts[packet.stream];
      }
      EXPECT_EQ(input.result, AVERROR_EOF);
      ASSERT_EQ(sizes.size(), 2u);
      // An AC-3 frame lasts 32 ms at 48 kHz: 64000 / 8 * 0.032 = 256 bytes, and 768 at 192k. A
      // single packet of the other track would add a second size to the set.
      EXPECT_EQ(sizes.begin()->second, std::set<size_t>{256});
      EXPECT_EQ(sizes.rbegin()->second, std::set<size_t>{768});
      // 3 seconds hold about 94 such frames. The tolerance of 60 is less than one slice's worth,
      // so a lost slice still shows.
      EXPECT_NEAR(counts.begin()->second, c.thin * 94, 60);
      EXPECT_NEAR(counts.rbegin()->second, c.thick * 94, 60);
    }
  }
}

// A disc's file ends when it is full, between sound and pictures that belong together.
TEST_F(Slices, GoOnWithoutAGapWhereARecordingWasCut) {
  make("-i " + film() + " -c:v mpeg2video -b:v 3M -c:a ac3 -f dvd whole.vob");
  support::runShell("split -n 2 -d whole.vob part", mFolder.path());
  TestInput whole(mFolder / "whole.vob");
  TestInput parts(write("list", ListOf({mFolder / "part00", mFolder / "part01"})));
  const auto times = [](TestInput& input, AVMediaType type) {
    std::set<int64_t> all;
    for (const auto& packet : input.Read(type)) all.insert(packet.ms);
    input.Seek(0);
    return all;
  };
  for (const AVMediaType type : {AVMEDIA_TYPE_VIDEO, AVMEDIA_TYPE_AUDIO}) {
    const std::set<int64_t> expected = times(whole, type);
    size_t met = 0;
    for (const int64_t ms : times(parts, type)) met += expected.contains(ms);
    // The times must be those of the uncut file, though the list claims 3 seconds for each half.
    // Up to two may be missing.
    EXPECT_GE(met + 2, expected.size());
  }
}

TEST_F(Slices, FollowAShortOneThoughTheirTimeStampsBeginNearItsOwn) {
  make("-i " + film() + " -t 0.8 short.ts");
  make("-i " + film() + " -output_ts_offset 0.05 next.ts");
  TestInput input(write("list", ListOf({mFolder / "short.ts", mFolder / "next.ts"})));
  const auto pictures = input.Read();
  // 0.8 seconds make 20 pictures, and 75 follow. The second file's own stamps begin before the
  // first one ends, so picture 20 comes after picture 19 only if they are shifted.
  ASSERT_EQ(pictures.size(), 95u);
  EXPECT_GT(pictures[20].ms, pictures[19].ms);
}

TEST_F(Slices, ReadTheOnlyFileOnWhereAnMp4InPiecesHasGrown) {
  make("-c copy -f mp4 -movflags empty_moov+frag_keyframe whole");
  const std::string whole = ReadWholeFile(mFolder / "whole").value();
  const size_t cut = whole.size() / 2;  // within a piece
  for (const bool seeks : {false, true}) {
    const std::string path = write("growing", whole.substr(0, cut));
    TestInput input(write("list", ListOf({path})));
    ASSERT_EQ(input.result, 0);
    const streams::ByteStream::GrowthFollower follower(
        ZudFormatContextGetExtra(input.context.get())->bytes.get());
    if (!seeks) {
      EXPECT_EQ(input.Read(AVMEDIA_TYPE_VIDEO, 20).size(), 20u);
    }
    // The temporary stream closes at the end of this statement, so the bytes are written before
    // the file's time is set; a later write would change that time again.
    std::ofstream(path, std::ios::app) << whole.substr(cut);
    std::filesystem::last_write_time(path, {});  // nobody waits for more
    input.context->duration = 3'000'000;
    if (seeks) {
      ASSERT_GE(input.Seek(2500), 0);
    }
    const auto rest = input.Read();
    EXPECT_EQ(input.result, AVERROR_EOF);
    // Without a seek, 75 - 20 = 55 pictures remain. The seek to 2500 ms starts at the key frame at
    // 2000 ms and leaves 25.
    EXPECT_EQ(rest.size(), seeks ? 25u : 55u);
    EXPECT_TRUE(rises(rest));
  }
}

TEST_F(Slices, EndWithTheReasonOfAFailure) {
  const std::string missing = EncodeMvsScheme(mServer.url("/missing"), 1, 0, 0);
  const Registered lacking(ListOf({film(), missing}));
  // A failure in the second slice shows only after the 75 pictures of the first. The last two
  // lists come over HTTP and name a local path and a data source, and both must be refused with
  // EPERM.
  const struct {
    std::string url;
    size_t pictures;
    int result;
  } cases[] = {{lacking.url(), 75, mv_error_tag("H404")},
               {write("codec", ListOf({film(), support::mediaFile({.video = "mpeg4"})})), 75, -8},
               {write("self", ListOf({mFolder / "self"})), 0, AVERROR_INVALIDDATA},
               {write("bad", "#PLSEXTM3U\n#EXTINF:x\n" + film()), 0, -1},
               {serve("/file", {.body = ListOf({film()})}), 0, AVERROR(EPERM)},
               {serve("/ds", {.body = ListOf({lacking.url()})}), 0, AVERROR(EPERM)}};
  for (const auto& c : cases) {
    TestInput input(c.url);
    EXPECT_EQ(input.Read().size(), c.pictures) << c.url;
    EXPECT_EQ(input.result, c.result) << c.url;
  }
}

TEST_F(Slices, ReportAnInterruptedSeekAndGoOnInItsSlice) {
  std::atomic<bool> stop = false;
  TestInput input(write("list", ListOf({film(), film(), film()})), 0, &stop);
  ASSERT_EQ(input.result, 0);
  // Cleared so that the 402 below can only come from the interrupted seek.
  extend_set_http_error_code(0);
  stop = true;
  EXPECT_EQ(input.Seek(7000), AVERROR_EXIT);
  EXPECT_EQ(extend_get_http_error_code(), 402);
  stop = false;
  // The interrupted seek leaves the input at the start of the third slice, hence 75 pictures; a
  // finished one would leave 50.
  EXPECT_EQ(input.Read().size(), 75u);
  EXPECT_EQ(input.result, AVERROR_EOF);
}

using Downloads = Streams;

TEST_F(Downloads, PlayLikeTheFileBehindTheirHeader) {
  using namespace std::string_literals;
  for (const std::string container : {"mp4", "flv"}) {
    const std::string media = support::runShell("cat " + film(container));
    // The s suffix keeps the zero bytes, at which a plain literal would end. 5 + 29 = 34 bytes
    // stand before the film.
    TestInput input(write("film.qvx", "MV\x22\0\1"s + std::string(29, 'x') + media));
    ASSERT_EQ(input.result, 0);
    const auto plain = TestInput(film(container)).Read();
    EXPECT_TRUE(std::ranges::equal(input.Read(), plain, {}, &TestInput::Packet::bytes,
                                   &TestInput::Packet::bytes));
    ASSERT_GE(input.Seek(2500), 0);
    EXPECT_EQ(input.Read().size(), 25u);
  }
  const struct {
    std::string bytes;
    int result;
    int32_t phase;
  } damaged[] = {{"QMV....", -1100, 0},
                 {"MV\x22\0\2...."s, AVERROR_INVALIDDATA, 11017},
                 {"MV\0\0\1...."s, -1, 11017},
                 {"MV\x22\0\1...."s, -1, 11017},
                 {std::string(3000, 'x'), AVERROR_INVALIDDATA, 11016}};
  for (const auto& c : damaged) {
    const TestInput input(write("film.qvx", c.bytes));
    EXPECT_EQ(input.result, c.result) << c.bytes;
    EXPECT_EQ(input.phase, c.phase) << c.bytes;
  }
}

using Probing = Streams;

TEST_F(Probing, DescribesTracksThatATransportStreamShowsLate) {
  const std::string recording =
      support::mediaFile({.seconds = 12, .container = "ts", .more = "-g 250 -sc_threshold 0"});
  // tail counts bytes from 1, so this drops exactly 60 packets of 188 bytes and the rest starts on
  // a packet border. With 250 pictures between key frames, they are about 10 seconds apart.
  support::runShell("tail -c +$((188 * 60 + 1)) " + recording + " > cut.ts", mFolder.path());
  const TestInput cut(mFolder / "cut.ts");
  ASSERT_GE(cut.result, 0);
  EXPECT_EQ(cut.context->streams[0]->codecpar->width, 320);

  // The sound starts 0.8 seconds in, and at 90 Mbit/s some 9 MB of pictures come before it.
  // nal-hrd cbr pads the stream so that it really has that rate.
  make("-itsoffset 0.8 -i " + film() + " -map 0:v -map 1:a -t 1.2 -c:v libx264 -preset ultrafast " +
       "-b:v 90M -maxrate 90M -bufsize 9M -nal-hrd cbr -c:a ac3 thick.ts");
  const TestInput thick(mFolder / "thick.ts");
  ASSERT_GE(thick.result, 0);
  EXPECT_GT(thick.context->streams[1]->codecpar->sample_rate, 0);
}
}  // namespace
