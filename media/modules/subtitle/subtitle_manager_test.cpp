/*
 * Plays small made-up subtitle files through a CManagerSubtitle and checks what reaches the output
 * stage: messages with text, or the pixels of overlay layers once native rendering is configured.
 * The fixture shows one picture and then moves the clock by hand, so minutes of film pass at once.
 * Files come from a temporary folder or from a local HTTP server that can delay, slow down or cut
 * its answers. Results arrive some time after the call that causes them, so most checks wait for a
 * state instead of reading it once.
 */
#include "media/modules/subtitle/subtitle_manager.h"

#include <gmock/gmock.h>

#include <future>

#include "common/osal/number_text.h"
#include "common/osal/whole_file.h"
#include "media/modules/consumer/video_consumer.h"
#include "media/modules/subtitle/subtitle_sourcer.h"
#include "tests/made_up_media/made_up_media.h"
#include "tests/made_up_media/output_stage.h"
#include "tests/support/http_server.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

using support::waitUntil;
using testing::HasSubstr;

namespace {

// The three start at 100, 200 and 300 s and last 5 s each; the clock times in the tests refer to
// these.
constexpr const char* kSrt =
    "1\n00:01:40,000 --> 00:01:45,000\nOne, two\n\n"
    "2\n00:03:20,000 --> 00:03:25,000\nThree\n\n"
    "3\n00:05:00,000 --> 00:05:05,000\nFour\n\n";
// Lasts from 100 s to 150.5 s, so it starts together with the first subtitle of kSrt and outlasts
// it. The text goes beyond ASCII to show that it arrives unchanged.
constexpr const char* kAss =
    "[Script Info]\nScriptType: v4.00+\nPlayResX: 384\nPlayResY: 288\n\n[V4+ Styles]\n"
    "Format: Name, Fontname, Fontsize, PrimaryColour, OutlineColour, Outline, Alignment\n"
    "Style: Green,Sans,20,&H0000FF00,&H00000000,1,2\n\n[Events]\n"
    "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text\n"
    "Dialogue: 1,0:01:40.00,0:02:30.50,Green,,0,0,0,,Grün 字幕\n";

// A sign at its place, and a line of dialogue.
constexpr const char* kSigns =
    "[Script Info]\nScriptType: v4.00+\nPlayResX: 1920\nPlayResY: 1080\n\n[V4+ Styles]\n"
    "Format: Name, Fontname, Fontsize, PrimaryColour, OutlineColour, Outline, Alignment\n"
    "Style: Green,Sans,60,&H0000FF00,&H00000000,1,2\n"
    "Style: Red,Sans,60,&H000000FF,&H00000000,1,2\n\n[Events]\n"
    "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text\n"
    "Dialogue: 1,0:01:40.00,0:02:30.50,Green,,0,0,0,,Dialogue\n"
    "Dialogue: 1,0:01:40.00,0:02:30.50,Red,,0,0,0,,"
    "{\\an7\\pos(200,900)\\bord0\\p1}m 0 0 l 90 0 90 90 0 90\n"
    "Dialogue: 1,0:01:40.00,0:02:30.50,Red,,0,0,0,,"
    "{\\an7\\pos(900,300)\\1c&HFF0000&\\bord0\\fry-60\\p1}m 0 0 l 200 0 200 400 0 400\n";

// The cast keeps the low eight bits of each value, so callers can pass a shifted number without
// masking it.
std::string Bytes(std::initializer_list<int> values) {
  std::string bytes;
  for (const int value : values) bytes += static_cast<char>(value);
  return bytes;
}

// The time goes out in units of 1/90000 s, highest byte first: 100 s are 9,000,000, or the bytes
// 0, 0x89, 0x54 and 0x40. The high byte of the length is fixed at 0, so the content must stay
// below 256 bytes.
std::string SupPart(int second, int type, const std::string& content) {
  const int time = second * 90'000;
  return "PG" +
         Bytes({time >> 24, time >> 16, time >> 8, time, 0, 0, 0, 0, type, 0,
                static_cast<int>(content.size())}) +
         content;
}

// As discs have them: a green bar of 120 x 8 at the top of 200 x 100, from 100 s to 110 s.
std::string SupFile() {
  constexpr int kPage = 0x16, kWindows = 0x17, kPalette = 0x14, kObject = 0x15, kEnd = 0x80;
  std::string rows;
  // Eight rows of six bytes make 48. The object below states 48 + 4, because the four bytes of its
  // width and height count as well.
  for (int row = 0; row < 8; ++row) rows += Bytes({0, 0xC0, 120, 1, 0, 0});
  const std::string window = Bytes({1, 0, 0, 0, 0, 0, 0, 120, 0, 8});
  return SupPart(100, kPage,
                 Bytes({0, 200, 0, 100, 0x10, 0, 0, 0x80, 0, 0, 1,  //
                        0, 0, 0, 0, 0, 0, 0, 0})) +
         SupPart(100, kWindows, window) +
         SupPart(100, kPalette, Bytes({0, 0, 1, 145, 34, 54, 255})) +
         SupPart(
             100, kObject,
             Bytes({0, 0, 0, 0xC0, 0, 0, static_cast<int>(rows.size()) + 4, 0, 120, 0, 8}) + rows) +
         SupPart(100, kEnd, "") +
         SupPart(110, kPage, Bytes({0, 200, 0, 100, 0x10, 0, 1, 0, 0, 0, 0})) +
         SupPart(110, kWindows, window) + SupPart(110, kEnd, "");
}

// A main sourcer that has a subtitle track.
struct FilmSourcer : CModuleFFMpegSubtitleSourcer {
  using CModuleFFMpegSubtitleSourcer::CModuleFFMpegSubtitleSourcer;
  const char* GetModuleName() const override { return "Film"; }
};

struct Text {
  int32_t track = -1;
  int32_t start = -1;
  int32_t duration = -1;
  std::string line;
};

// The subtitles lie minutes apart, and the test sets the clock to them.
class Subtitles : public testing::Test {
 protected:
  // Waits for the picture to come out, so that each test begins with an output that already runs.
  Subtitles() {
    SetClock(0);
    stage.Add(CModuleHALVideoConsumer::kEntry, MEDIA_VIDEO);
    stage.Feed(PictureBuffer(0, OutputStage::kWidth, OutputStage::kHeight));
    EXPECT_TRUE(waitUntil([&] { return !stage.Pictures().empty(); }));
  }

  std::string File(const char* name, const std::string& content) {
    EXPECT_TRUE(WriteWholeFile(home / name, content));
    return home / name;
  }
  // The track index is the place in the list, from 0. In the tests that draw, the first path
  // appears on layer 1 and the second on layer 2.
  void Play(const std::vector<std::string>& paths) {
    for (int32_t id = 0; const std::string& path : paths)
      ASSERT_EQ(manager->AddSubtitleSource(path.c_str(), id++), ME_OK);
    manager->DriveSubtitlePipeline();
    manager->StartSubtitlePipeline();
    manager->BeginSubtitlePlayback(-1);
  }
  // The clock runs on from the time that is set here, so a test can set it shortly before a
  // subtitle and wait.
  void SetClock(double seconds) { stage.observer->SyncTime(seconds * kTicksPerSecond); }
  // The clock moves while the pipeline is paused and flushed. Were it set after the resume, the
  // subtitles at the target would be judged by the old time.
  void Seek(double seconds) {
    manager->PauseSubtitlePipeline();
    manager->FlushSubtitlePipeline();
    manager->RefreshSubtitlePipeline();
    SetClock(seconds);
    manager->SeekSubtitlePipeline(seconds * kTicksPerSecond);
    manager->ResumeSubtitlePipeline();
    manager->BeginSubtitlePlayback(-1);
  }

  // Gives the subtitles by default and the headers of the tracks with 1. A number that a message
  // lacks stays at -1.
  std::vector<Text> Texts(int32_t headers = 0) const {
    std::vector<Text> texts;
    for (const SMsg& msg : stage.Messages(MSG_SUBTITLE_CONTEXT)) {
      int32_t header = 0;
      // A message without the flag counts as a subtitle, since the 0 then stays.
      if (msg.param.findInt32("subtitle header flag", &header); header != headers) continue;
      Text& text = texts.emplace_back();
      AString line;
      msg.param.findInt32("subtitle track index", &text.track);
      msg.param.findInt32("subtitle start time", &text.start);
      msg.param.findInt32("subtitle duration time", &text.duration);
      msg.param.findString("subtitle context", &line);
      text.line = line.c_str();
    }
    return texts;
  }
  // Counts from 1, over all tracks and from the beginning of the test. If the text never comes,
  // at() throws and ends the test instead of reading past the end.
  Text AwaitText(size_t number) const {
    EXPECT_TRUE(waitUntil([&] { return Texts().size() >= number; })) << number;
    return Texts().at(number - 1);
  }

  // Those that wait for their time.
  int32_t HeldTexts() const {
    // Needs a source that plays, because the consumer must exist.
    const sp<IModule> consumer = modules->FindModule(KIND_CONSUMER, MEDIA_SUBTITLE);
    return dynamic_cast<CModuleConsumer&>(*consumer).GetSyncQueueSize();
  }

  // How many opaque pixels of this colour the layer shows now.
  int Pixels(int32_t layer, uint32_t rgb) const {
    const OverlayPicture picture = stage.Overlay(layer);
    // The layer's bytes are red, green, blue and opacity: 0x00ff00 becomes 0, 255, 0, 255. Blended
    // pixels at the edge of a letter do not match.
    const uint8_t wanted[] = {uint8_t(rgb >> 16), uint8_t(rgb >> 8), uint8_t(rgb), 255};
    int count = 0;
    for (size_t at = 0; at < picture.pixels.size(); at += 4)
      count += picture.pixels[at + 3] == 255 && std::equal(wanted, wanted + 4, &picture.pixels[at]);
    return count;
  }
  // The first and the last row with such a pixel.
  std::pair<int, int> Rows(int32_t layer, uint32_t rgb) const {
    const OverlayPicture picture = stage.Overlay(layer);
    const uint8_t wanted[] = {uint8_t(rgb >> 16), uint8_t(rgb >> 8), uint8_t(rgb), 255};
    // Stays at -1 for both when no pixel matches.
    std::pair<int, int> rows(-1, -1);
    for (size_t at = 0; at < picture.pixels.size(); at += 4) {
      if (!std::equal(wanted, wanted + 4, &picture.pixels[at])) continue;
      // Four bytes make a pixel: in a layer 1920 wide, offset 7680 is pixel 1920 and so row 1.
      rows.second = static_cast<int>(at / 4 / picture.width);
      if (rows.first < 0) rows.first = rows.second;
    }
    return rows;
  }
  // The threshold asks for real shapes, not for a few stray pixels of that colour.
  bool Shows(int32_t layer, uint32_t rgb) const {
    return waitUntil([&] { return Pixels(layer, rgb) > 500; });
  }
  bool Hides(int32_t layer) const {
    return waitUntil([&] { return stage.Overlay(layer).pixels.empty(); });
  }

  const support::TempHome home;
  const Owned<ZudGeneralConfig> config = OutputStage::Configure();
  OutputStage stage{config.get()};
  CManagerModules* const modules = config->GetManager<CManagerModules>();
  // Declared last and so destroyed first, while the stage and the configuration that it points to
  // still exist.
  Owned<IManagerSubtitle> manager = CManagerSubtitle::Create(&stage, config.get());
};

TEST_F(Subtitles, OfTwoFilesComeAtTheirTimes) {
  Play({File("a.srt", kSrt), "file://" + File("b.ass", kAss)});
  // Both headers must be there before the next check, or the absence of texts would only show that
  // nothing has arrived yet.
  ASSERT_TRUE(waitUntil([&] { return Texts(1).size() == 2; }));
  for (const Text& header : Texts(1))
    EXPECT_THAT(header.line, testing::StartsWith("[Script Info]"));
  EXPECT_TRUE(Texts().empty());

  SetClock(99.7);
  AwaitText(2);
  // Set to 99.7 s, the clock must have moved on by at least a tenth of a second: the texts may
  // come slightly early, but not at once.
  EXPECT_GE(stage.observer->GetTime(), 99.8 * kTicksPerSecond);
  std::vector<Text> texts = Texts();
  // Both are due at 100 s, and either track may be the first to deliver.
  std::ranges::sort(texts, {}, &Text::track);
  ASSERT_EQ(texts.size(), 2u);
  EXPECT_EQ(texts[0].line, "Dialogue: 0,0:01:40.00,0:01:45.00,Default,,0,0,0,,One, two\r\n");
  EXPECT_EQ(texts[1].line, "Dialogue: 1,0:01:40.00,0:02:30.50,Green,,0,0,0,,Grün 字幕\r\n");
  // The start counts milliseconds from the subtitle's own beginning and the duration is what
  // remains, so their sum is the full length however late the text comes: 5000 here, and 50500 for
  // 100 s to 150.5 s.
  EXPECT_EQ(texts[0].start + texts[0].duration, 5000);
  EXPECT_EQ(texts[1].start + texts[1].duration, 50500);
}

TEST_F(Subtitles, ThatAreLateAreCutOrDropped) {
  Play({File("a.srt", kSrt)});
  // At 106 s the first subtitle, which ends at 105 s, is over. It must not be sent, so the first
  // text to arrive is the second subtitle.
  Seek(106);
  Seek(202);
  const Text cut = AwaitText(1);
  EXPECT_THAT(cut.line, HasSubstr("Three"));
  // At 202 s two of its five seconds have passed: the start is at least 2000, and the duration
  // shrinks by as much.
  EXPECT_GE(cut.start, 2000);
  EXPECT_EQ(cut.start + cut.duration, 5000);
  Seek(100);
  EXPECT_THAT(AwaitText(2).line, HasSubstr("One"));
  // Three seeks have not sent the header again.
  EXPECT_EQ(Texts(1).size(), 1u);
}

TEST_F(Subtitles, FollowTheOffsetAndTheSwitch) {
  Play({File("a.srt", kSrt)});
  manager->OffsetSubtitleShifting(90 * kTicksPerSecond);
  // Replaces the earlier offset and is not added to it: 100 - 50 gives 50 s, whereas a sum of 40
  // would put the subtitle at 140 s.
  manager->OffsetSubtitleShifting(-50 * kTicksPerSecond);
  SetClock(50);
  EXPECT_THAT(AwaitText(1).line, HasSubstr("One"));

  manager->SwitchSubtitle(0);
  Seek(150);
  // With the offset, the second subtitle is due at 150 s and passes unseen while the switch is
  // off. The one still held is the third, due at 300 - 50 = 250 s.
  ASSERT_TRUE(waitUntil([&] { return HeldTexts() == 1; }));
  manager->SwitchSubtitle(1);
  SetClock(250);
  EXPECT_THAT(AwaitText(2).line, HasSubstr("Four"));
}

TEST_F(Subtitles, BeginWithTheOffsetThatWasSetAndGoBackToTheirOwnTimes) {
  // Milliseconds here, whereas OffsetSubtitleShifting takes ticks.
  config->SetInt32("subtitle offset time", -50000);
  Play({File("a.srt", kSrt)});
  SetClock(50);
  EXPECT_THAT(AwaitText(1).line, HasSubstr("One"));
  manager->OffsetSubtitleShifting(0);
  SetClock(200);
  EXPECT_THAT(AwaitText(2).line, HasSubstr("Three"));
}

TEST_F(Subtitles, PlayOnAfterAFailedSwitchAndChangeWithAGoodOne) {
  Play({File("a.srt", kSrt)});
  // One file is missing, and the other is in a different format from the one that plays. The unit
  // must keep its old file after both.
  for (const std::string& unfit : {std::string(home / "missing.srt"), File("b.ass", kAss)})
    manager->LoadSubtitleUrl(0, unfit.c_str());
  SetClock(100);
  EXPECT_THAT(AwaitText(1).line, HasSubstr("One"));

  // Has the same times as the second subtitle of the old file, so only the wording tells which
  // file plays.
  manager->LoadSubtitleUrl(0, File("c.srt", "1\n00:03:20,000 --> 00:03:25,000\nDrei\n\n").c_str());
  SetClock(200);
  EXPECT_THAT(AwaitText(2).line, HasSubstr("Drei"));
}

TEST_F(Subtitles, ThatAreLiveAreDroppedWhenMinutesAhead) {
  SourceContext* source = Query<IConfigEnvContext>(config.get())->GetSourceContext();
  source->options.setInt32("datasource_live_type", 1);
  // Must come before Play: from 90 s the three lie 10, 110 and 210 s ahead, and only the last is
  // too far.
  SetClock(90);
  Play({File("a.srt", kSrt)});
  SetClock(100);
  EXPECT_THAT(AwaitText(1).line, HasSubstr("One"));
  const auto heldAll = [&] { return HeldTexts() > 1; };
  // A check that something does not happen has to sit out its whole time, hence the short limit.
  EXPECT_FALSE(waitUntil(heldAll, std::chrono::milliseconds(300))) << "the third is too far off";
  EXPECT_TRUE(waitUntil([&] { return HeldTexts() == 1; }));
}

TEST_F(Subtitles, ThatCannotBeReadLeaveNothingBehind) {
  EXPECT_EQ(manager->AddSubtitleSource(nullptr, 0), ME_BAD_PARAM);
  EXPECT_EQ(manager->AddSubtitleSource((home / "missing.srt").c_str(), 0), ME_NOT_EXIST);
  EXPECT_EQ(manager->GetUnitCount(), 0);

  // The file can be read, so AddSubtitleSource accepts it. It fails later, when the pipeline is
  // driven: a negative score is reported, and no sourcer stays behind.
  Play({File("junk.srt", "\1\2\3")});
  int32_t score = 0;
  stage.Messages(MSG_DATASOURCE_INFO).at(0).param.findInt32("subtitle statistics", &score);
  EXPECT_LT(score, 0);
  EXPECT_EQ(modules->FindModule(KIND_SOURCER, MEDIA_SUBTITLE), nullptr);
}

TEST_F(Subtitles, OfAFileNameNoOtherFiles) {
  support::HttpServer server;
  // A playlist under the name of a subtitle file. Its entry points at the test's server, so any
  // attempt to follow it would show up among the requests.
  const std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:9\n#EXTINF:9,\n" + server.url("/a.ts");
  // The same list in two-byte characters, where a search for the plain bytes would not find its
  // first line.
  const std::string wide = support::runShell("printf '" + list + "' | iconv -t UTF-16");
  for (const std::string& text : {list, wide, "#PLSEXTM3U\n#EXTINF:9\n" + server.url("/a.ts\n")})
    Play({File("a.srt", text)});
  EXPECT_EQ(modules->FindModule(KIND_SOURCER, MEDIA_SUBTITLE), nullptr);
  EXPECT_TRUE(server.requests().empty());
}

TEST_F(Subtitles, AreGivenUpWhenTheirServerDoesNotAnswer) {
  support::HttpServer server;
  // The delay is longer than the 12 s allowed below, so a Play that waited for the answer would
  // fail the test.
  server.serve("/a.srt", {.body = kSrt, .delay = std::chrono::seconds(15)});
  const auto start = std::chrono::steady_clock::now();
  Play({server.url("/a.srt")});
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(12));
}

TEST_F(Subtitles, AreShownWhenTheirServerIsSlow) {
  support::HttpServer server;
  // At 9000 bytes a second the padding takes about 6.7 s: longer than a silent server is granted,
  // but within the 15 s for the whole. Slow delivery must not be taken for silence.
  const std::string padded = kSrt + std::string(60'000, '\n');
  server.serve("/a.srt", {.body = padded, .bytesPerSecond = 9000});
  Play({server.url("/a.srt")});
  SetClock(100);
  EXPECT_THAT(AwaitText(1).line, HasSubstr("One"));
}

TEST_F(Subtitles, OfAFilmComeAgainOnceItsServerIsBack) {
  constexpr int64_t kHalf = 150'000;
  // Two subtitles of this size lie between those of the first file, at 150 s and 250 s. They push
  // the one at 300 s beyond byte 150,000, where the server breaks off.
  const std::string filler(100'000, '.');
  File("a.srt", kSrt);
  File("b.srt", "1\n00:02:30,000 --> 00:02:31,000\n" + filler +
                    "\n\n2\n00:04:10,000 --> 00:04:11,000\n" + filler + "\n\n");
  support::runShell("ffmpeg -v error -nostdin -i a.srt -i b.srt -map 0 -map 1 -c copy a.mkv",
                    home.path());
  support::HttpServer server;
  std::atomic<bool> isBack = false;
  std::atomic<int> refusals = 0;
  server.serve("/a.mkv", [&](const service::HttpRequest& request) -> support::HttpReply {
    const auto range = request.headers.find("range");
    // Skips "bytes=", so that "bytes=150000-" gives 150000. A request without a range starts at 0.
    const int64_t begin =
        range == request.headers.end() ? 0 : LeadingInteger(range->second.substr(6));
    // An answer from the first half ends at its border: from 0 it has 150,000 bytes, from 40,000
    // it has 110,000. The second half is refused until the server is back.
    if (begin < kHalf || isBack) return {.file = home / "a.mkv", .cutAfter = kHalf - begin % kHalf};
    ++refusals;
    return {.status = 503};
  });
  Play({server.url("/a.mkv")});
  ASSERT_TRUE(waitUntil([&] { return refusals > 0; }));

  // Nobody waits for the server, either.
  const auto start = std::chrono::steady_clock::now();
  // The sourcer is busy with a server that refuses it, and the pause has to break that off instead
  // of waiting for it to succeed.
  manager->PauseSubtitlePipeline();
  manager->ResumeSubtitlePipeline();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));

  isBack = true;
  // The subtitles at 100 s and 200 s are over by now, so the first text is the one from the half
  // that was refused.
  SetClock(300);
  EXPECT_THAT(AwaitText(1).line, HasSubstr("Four"));
}

TEST_F(Subtitles, AreFetchedFromTheResolvedAddress) {
  support::HttpServer server;
  server.serve("/a.srt", {.body = kSrt});
  // Static, because a lambda that becomes a plain function pointer can't capture a local variable.
  static std::string address;
  address = "127.0.0.1:" + std::to_string(server.port()) + ";192.0.2.1";
  HttpDnsResolver* resolver = [](const char*, char* addresses, int32_t size) {
    // Gives the number of characters written; copy() adds no zero at the end.
    return static_cast<int32_t>(address.copy(addresses, size));
  };
  config->SetPointer("source httpdns fp cb", resolver);
  config->SetInt32("source subtitle enable httpdns", 1);
  // The name ends in a domain that is reserved never to resolve, so the text can arrive only by
  // way of the resolver's address.
  Play({"http://subtitles.invalid/a.srt"});
  SetClock(100);
  EXPECT_THAT(AwaitText(1).line, HasSubstr("One"));
  // The connection goes to a bare address, but the request must still name the host of the URL, by
  // which a server picks its site.
  EXPECT_EQ(server.requests().at(0).headers.at("host"), "subtitles.invalid");
}

TEST_F(Subtitles, OfTheFilmTakeOverAndLeaveItsSourcerWhenTheyGo) {
  SourceContext source{.url = File("film.ass", kAss)};
  const ModuleRequest request{.owner = &stage, .config = config.get(), .source = &source};
  FilmSourcer::ParseFile(request);
  const sp<IModule> film = CreateModule<FilmSourcer>(request);
  // The film's sourcer must be among the modules before Play, as it would be when subtitles join a
  // running film.
  modules->AddModule(&stage, film);
  Play({File("a.srt", kSrt)});

  SCmd choice;
  // Here 1 stands for the added file and 0 for the film's own track.
  choice.param.setInt32("extra", 1);
  manager->RemoveSelectedSubtitleTrack(choice);
  film->SendModuleCmd(SCmd(CMD_RUN), true);
  SetClock(100);
  EXPECT_THAT(AwaitText(1).line, HasSubstr("Grün"));

  manager->SelectSubtitleTrack(choice);
  // The clock is still within the five seconds of the first subtitle, so a return to the file
  // sends it.
  EXPECT_THAT(AwaitText(2).line, HasSubstr("One")) << "the file is back";
  choice.param.setInt32("extra", 0);
  manager->SelectSubtitleTrack(choice);
  // After changing back and forth the film's sourcer must have a single pipe; a leftover one would
  // feed a second pipeline.
  EXPECT_EQ(Query<CPipeAble>(film.get())->GetOutputPipes(MEDIA_ANY).size(), 1u);

  // The film's sourcer was not made by the manager and must survive the removal, without a pipe to
  // a decoder that is gone.
  manager->RemoveSubtitlePipeline();
  EXPECT_EQ(modules->FindModule(KIND_SOURCER, MEDIA_SUBTITLE), film);
  EXPECT_EQ(modules->FindModule(KIND_DECODER, MEDIA_SUBTITLE), nullptr);
  EXPECT_TRUE(Query<CPipeAble>(film.get())->GetOutputPipes(MEDIA_ANY).empty());
}

class DrawnSubtitles : public Subtitles {
 protected:
  // The switch to native rendering has to be set before Play. The first file lasts until 180 s and
  // the second until 150.5 s, so a clock between the two tells their ends apart.
  DrawnSubtitles() {
    config->SetInt32("source subtitle native render", 1);
    Play({File("a.srt", "1\n00:01:40,000 --> 00:03:00,000\nOne, two\n\n"), File("b.ass", kAss)});
    SetClock(100);
  }
};

TEST_F(DrawnSubtitles, TakeAStyleWhilePausedAndGoAtTheirEnd) {
  ASSERT_TRUE(Shows(1, 0xffffff));
  ASSERT_TRUE(Shows(2, 0x00ff00));
  EXPECT_EQ(stage.Overlay(1).pixels.size(), 1920u * 1080 * 4);
  // Drawn subtitles are not sent as text as well.
  EXPECT_TRUE(stage.Messages(MSG_SUBTITLE_CONTEXT).empty());

  manager->PauseSubtitlePipeline();
  // With 1 the style also overrides the script's own green. The object dies at the end of this
  // statement, so a later redraw can't rely on the pointer.
  manager->SetSubtitleStyle(1, std::make_unique<SubtitleStyle>("Serif", 30, 0xff000000).get());
  EXPECT_TRUE(Shows(1, 0xff0000) && Shows(2, 0xff0000));
  // With 0 no style is needed, and the script has its own colours again.
  manager->SetSubtitleStyle(0, nullptr);
  EXPECT_TRUE(Shows(2, 0x00ff00));

  manager->SwitchSubtitle(0);
  EXPECT_TRUE(Hides(1) && Hides(2));
  manager->SwitchSubtitle(1);
  EXPECT_TRUE(Shows(1, 0xffffff));

  manager->ResumeSubtitlePipeline();
  // Past the end of the second file at 150.5 s, but before that of the first.
  SetClock(170);
  EXPECT_TRUE(Hides(2));
  EXPECT_GT(Pixels(1, 0xffffff), 0);
}

TEST_F(DrawnSubtitles, OfPlainTextAreNotStretchedWithThePicture) {
  ASSERT_TRUE(Shows(1, 0xffffff) && Shows(2, 0x00ff00));
  const int text = Pixels(1, 0xffffff), script = Pixels(2, 0x00ff00);

  // Takes the old drawings off the layers, so that the counts below can come only from the new
  // output.
  manager->SwitchSubtitle(0);
  const auto output = config->GetManager<CManagerHAL>()->GetVideoOutHal();
  output->Stop();
  // Each of the film's pixels is shown twice as wide as it is high. Plain text is drawn narrower
  // to make up for that, hence the limit of 0.7; the script is stretched with the picture and
  // keeps its count.
  const VideoTrackInfo film{.codec = {.width = 64, .height = 36, .sampleAspectRatio = {2, 1}}};
  ASSERT_EQ(output->OpenDevice(&film), ME_OK);
  manager->SwitchSubtitle(1);
  ASSERT_TRUE(Shows(1, 0xffffff) && Shows(2, 0x00ff00));
  EXPECT_LT(Pixels(1, 0xffffff), text * 0.7);
  EXPECT_EQ(Pixels(2, 0x00ff00), script);
}

TEST_F(Subtitles, ThatAreDrawnShowUntilTheyAreTakenAway) {
  config->SetInt32("source subtitle native render", 1);
  File("a.sup", SupFile());
  // With -copyts the bar keeps its 100 s; otherwise the film would begin with it.
  support::runShell("ffmpeg -v error -nostdin -copyts -i a.sup -map 0 -c copy a.mkv", home.path());
  Play({home / "a.mkv"});
  SetClock(100);
  // Starts at 3 and goes by 4, to look at the opacity of each pixel and nothing else.
  const auto opaque = [&] {
    const OverlayPicture picture = stage.Overlay(1);
    int count = 0;
    for (size_t at = 3; at < picture.pixels.size(); at += 4) count += picture.pixels[at] == 255;
    return count;
  };
  EXPECT_TRUE(waitUntil([&] { return opaque() == 120 * 8; }));
  // The layer has the width of the bitmap's own page, not the 1920 that text is drawn at.
  EXPECT_EQ(stage.Overlay(1).width, 200);
  manager->SwitchSubtitle(0);
  EXPECT_TRUE(Hides(1));
  manager->SwitchSubtitle(1);
  EXPECT_TRUE(waitUntil([&] { return opaque() == 120 * 8; }));
  // The empty page at 110 s is what ends the bar.
  SetClock(110);
  EXPECT_TRUE(Hides(1));
}

TEST_F(Subtitles, OfATransportStreamMayComeBeforeItsFirstPicture) {
  config->SetInt32("source subtitle native render", 1);
  File("a.sup", SupFile());
  // Without -copyts the times are moved to the beginning of the stream, so the bar is due within
  // the first moments and not at 100 s.
  support::runShell(
      "ffmpeg -v error -nostdin -i a.sup -f lavfi -i color=s=64x36:d=3 -map 0 -map 1 -c:s dvbsub "
      "a.ts",
      home.path());
  SetClock(1);  // the film's making has taken time
  Play({home / "a.ts"});
  EXPECT_TRUE(waitUntil([&] { return !stage.Overlay(1).pixels.empty(); }));
}

TEST_F(Subtitles, AreDrawnWithTheFontsThatTheirFilmBringsAlong) {
  // Under a name that the system does not know. Its "i" is twice as wide as any fallback's.
  std::string font = ReadWholeFile("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf").value();
  // The names in the font have a zero byte between letters, so the length has to be given: a plain
  // literal would end at the first zero.
  const std::string known("D\0e\0j\0a", 7), unknown("M\0i\0r\0a", 7);
  // Both names are 7 bytes long, so nothing in the font moves. The loop ends because the new name
  // does not contain the old one.
  for (size_t at; (at = font.find(known)) != font.npos;) font.replace(at, known.size(), unknown);
  File("own.ttf", font);
  File("a.ass",
       "[Script Info]\nScriptType: v4.00+\nPlayResX: 1920\nPlayResY: 1080\n\n[Events]\n"
       "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text\n"
       "Dialogue: 0,0:01:40.00,0:02:30.50,Default,,0,0,0,,{\\an5\\pos(960,540)\\frz90"
       "\\fnMiraVu Sans Mono\\fs100\\bord0}iiiiiiiiii\n");
  // The attachment is labelled as plain bytes and not as a font, and must be used all the same.
  support::runShell(
      "ffmpeg -v error -nostdin -i a.ass -attach own.ttf -metadata:s:t "
      "mimetype=application/octet-stream -c copy a.mkv",
      home.path());
  config->SetInt32("source subtitle native render", 1);
  Play({home / "a.mkv"});
  SetClock(100);
  ASSERT_TRUE(Shows(1, 0xffffff));
  const auto [first, last] = Rows(1, 0xffffff);
  // The line is turned by 90 degrees, so its length shows in rows. Ten letters over more than 400
  // rows means more than 40 each, which a narrower fallback font does not reach.
  EXPECT_GT(last - first, 400);
}

class Signs : public Subtitles {
 protected:
  Signs() {
    config->SetInt32("source subtitle native render", 1);
    Play({File("a.ass", kSigns)});
    SetClock(100);
  }
};

TEST_F(Signs, StayAtTheirPlacesWhileDialogueStandsAboveWhatCoversThePicture) {
  constexpr uint32_t kDialogue = 0x00ff00, kSign = 0xff0000;
  ASSERT_TRUE(Shows(1, kDialogue) && Shows(1, kSign));
  const int usual = Rows(1, kDialogue).second;
  // Near the lower edge of 1080 rows, and well below the limit of 756 that applies once the
  // picture is covered.
  EXPECT_GT(usual, 850);
  EXPECT_LT(usual, 980);
  // The second round shows that the layer is drawn anew even while playback is paused.
  for (const bool paused : {false, true}) {
    if (paused) manager->PauseSubtitlePipeline();
    stage.covered = 0.3;
    // With the lower 0.3 covered, the dialogue has to end above row 1080 x 0.7 = 756.
    EXPECT_TRUE(waitUntil([&] { return Rows(1, kDialogue).second < 1080 * 0.7; })) << paused;
    // The sign is placed at row 900 and is 90 high, so it fills rows 900 to 989 whether or not
    // they are covered.
    EXPECT_EQ(Rows(1, kSign), std::pair(900, 989));
    stage.covered = 0;
    EXPECT_TRUE(waitUntil([&] { return Rows(1, kDialogue).second == usual; })) << paused;
  }
}

// In a small film they stand further from its viewer than in a large one.
TEST_F(Signs, LeanIntoThePictureByTheFilmsOwnSize) {
  constexpr uint32_t kLeaning = 0x0000ff;
  ASSERT_TRUE(Shows(1, kLeaning));
  // Lying flat, the shape would start at row 300 and end at 699. The turn brings one edge nearer
  // and makes it taller, and the limit allows only a little of that.
  EXPECT_LT(Rows(1, kLeaning).second, 750);
}

TEST_F(DrawnSubtitles, StopWhileAnotherThreadRestylesThem) {
  ASSERT_TRUE(Shows(1, 0xffffff));
  auto restyling = std::async(std::launch::async, [&] {
    for (uint32_t size = 10; size < 60; ++size) {
      const SubtitleStyle style{.fontSize = size};
      manager->SetSubtitleStyle(1, &style);
    }
  });
  // Runs while the other thread is still sending its fifty styles. Some may reach units that are
  // already removed, and those must not draw again, so the layers are checked after the thread is
  // done.
  manager->RemoveSubtitlePipeline();
  restyling.get();
  EXPECT_TRUE(stage.Overlay(1).pixels.empty() && stage.Overlay(2).pixels.empty());
}

TEST_F(DrawnSubtitles, EndWithAForcedStop) {
  ASSERT_TRUE(Shows(1, 0xffffff));
  // Stops the modules without the manager's knowledge. Its own removal then finds them stopped,
  // and must still take the sourcer away.
  modules->AllModulesAction(0);
  EXPECT_TRUE(stage.Overlay(1).pixels.empty());
  manager.reset();
  EXPECT_EQ(modules->FindModule(KIND_SOURCER, MEDIA_SUBTITLE), nullptr);
}

}  // namespace
