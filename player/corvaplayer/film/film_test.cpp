// What the options of play_media can't bring about.

#include "player/corvaplayer/film/film.h"

#include <gmock/gmock.h>

#include <fstream>

#include "media/component/manager/subtitle_manager.h"
#include "player/corvaplayer/facade/test_player.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"

using namespace std::chrono_literals;
using support::mediaFile;
using support::waitUntil;

namespace {
// Plays generated media files through a real player and judges it by what reaches the window, not
// just by what its calls return. The fixture is itself the window: the picture callback stores the
// time of the latest picture and the overlay callback the amount of ink per layer. Both are
// atomics, so a test can poll them with waitUntil while playback goes on. Opening a film yields
// the id that the later calls and the event queries need, so it comes first in each test.
class FilmTest : public PlayerTest, private FilmWindow {
 protected:
  int32_t Open(const Film& film) {
    AttachTo(*mPlayer);
    return PrepareFilm(*mPlayer, film);
  }
  // For half a film: else one that was slow to start waits for more.
  int32_t OpenImpatiently(const std::string& url) {
    AttachTo(*mPlayer);
    CorvaPlayer::initNetCache(mHome / "cache", 64, 4, nullptr, 0);
    const SourceOptions options{{"source_video_start_timeout_ms", "0"}};
    EXPECT_EQ(mPlayer->setDataSource(url.c_str(), &options), PLAYER_OK);
    const int32_t id = mPlayer->getActiveId();
    EXPECT_EQ(mPlayer->prepareAsync(id), PLAYER_OK);
    return id;
  }

  std::string Subtitles(const char* name, const char* text) const {
    // The one cue lasts a full minute, longer than the films here, so that its text is due at any
    // position. The temporary stream closes at the end of the statement, so the file is complete
    // before its path is handed out.
    std::ofstream(mHome / name) << "1\n00:00:00,000 --> 00:01:00,000\n" << text << "\n";
    return mHome / name;
  }

  void OnPicture(const FrameDescriptor& picture) override { mShownMs = picture.timeMs; }
  void OnOverlay(OverlayPicture& overlay) override {
    // Counts the pixels that are not 0: of 100 pixels with 97 zeros, 3 are ink. An ink of 0 thus
    // means that the layer shows nothing. The layer is used as an index and has to be 0, 1 or 2.
    mInk[overlay.layer] = std::ssize(overlay.pixels) - std::ranges::count(overlay.pixels, 0);
  }

  // Read by the callback that the server is given. It is declared ahead of mServer and so
  // destroyed after it.
  std::atomic<bool> mMayGoOn = false;
  support::HttpServer mServer;
  std::atomic<int64_t> mShownMs{-1};
  std::atomic<int64_t> mInk[3]{};  // by layer
};

TEST_F(FilmTest, APauseMadeWhileBufferingOutlastsTheBuffering) {
  const std::filesystem::path film = mediaFile({.seconds = 8, .more = "-movflags faststart"});
  mServer.serve("/film.mp4", {.file = film, .mayFinish = [this] { return mMayGoOn.load(); }});
  const int32_t id = OpenImpatiently(mServer.url("/film.mp4"));
  ASSERT_TRUE(Hears(id, kOnPrepared) && mPlayer->start(id) == PLAYER_OK);
  ASSERT_TRUE(Hears(id, MEDIA_INFO_BUFFERING_START));
  // Buffering may have ended before, so the ends heard so far are counted and one more is awaited:
  // after 1 earlier end, the second.
  const size_t done = Codes(id, {MEDIA_INFO_BUFFERING_END}).size();
  ASSERT_EQ(mPlayer->pause(id), PLAYER_OK);
  const int64_t shown = mShownMs;
  mMayGoOn = true;

  ASSERT_TRUE(Hears(id, MEDIA_INFO_BUFFERING_END, done + 1));
  // Once the buffering has ended, a new picture within half a second would mean that its end had
  // lifted the pause.
  EXPECT_FALSE(waitUntil([&] { return mShownMs != shown; }, 500ms));
  ASSERT_EQ(mPlayer->start(id), PLAYER_OK);
  EXPECT_TRUE(Hears(id, MEDIA_EVENT_PLAYBACK_COMPLETE));
}

TEST_F(FilmTest, SeeksWhilePausedAndFromTheEnd) {
  // Silent, as on a busy machine sound may set in seconds later, and the position with it.
  const int32_t id = Open({.address = mediaFile({.seconds = 8, .audio = "", .container = "ts"})});
  ASSERT_TRUE(Starts(id));
  const int64_t firstMs = mShownMs;
  // With a first picture at 0 ms this waits for one past 2400 ms, with a first at 2000 ms for one
  // past 3000 ms.
  ASSERT_TRUE(waitUntil([&] { return mShownMs > std::max<int64_t>(firstMs, 1400) + 1000; }));
  ASSERT_EQ(mPlayer->pause(id), PLAYER_OK);
  EXPECT_GT(Position(), 0);  // though nobody has asked while it played
  ASSERT_EQ(mPlayer->seekTo(7500), PLAYER_OK);
  EXPECT_EQ(Position(), 7500);
  ASSERT_EQ(mPlayer->start(id), PLAYER_OK);
  ASSERT_TRUE(Hears(id, MEDIA_EVENT_PLAYBACK_COMPLETE));
  // A completed instance counts as paused already, so the call succeeds without a command to the
  // engine.
  EXPECT_EQ(mPlayer->pause(id), PLAYER_OK);

  ASSERT_EQ(mPlayer->seekTo(3000), PLAYER_OK);
  EXPECT_EQ(Position(), 3000);
  ASSERT_EQ(mPlayer->start(id), PLAYER_OK);
  EXPECT_TRUE(waitUntil([&] { return mShownMs > 4000 && mShownMs < 8000; }));
  EXPECT_TRUE(PlaysWithin(3000, 7000));
}

TEST_F(FilmTest, TheTextOfAnAssLineKeepsItsCommas) {
  // The Format line names ten fields, so the text begins after the ninth comma of the Dialogue
  // line, and the commas beyond that belong to it.
  std::ofstream(mHome / "a.ass")
      << "[Script Info]\nScriptType: v4.00+\n\n[Events]\n"
         "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text\n"
         "Dialogue: 0,0:00:00.50,0:00:08.00,Default,,0,0,0,,One, two, and three\n";
  const int32_t id = Open({.address = mediaFile(), .subtitleFiles = {mHome / "a.ass"}});
  ASSERT_TRUE(Starts(id) && Hears(id, MEDIA_EVENT_SUBTITLE_DATA, 2));
  const std::scoped_lock lock(mLock);
  EXPECT_THAT(mTexts, testing::ElementsAre("One, two, and three"));
}

TEST_F(FilmTest, DrawnSubtitlesTakeANewStyleAndSurviveAMissingFile) {
  ASSERT_TRUE(
      Starts(Open({.address = mediaFile({.seconds = 40, .width = 160, .height = 90, .time = true}),
                   .subtitleFiles = {Subtitles("a.srt", "One"), Subtitles("b.srt", "Two")},
                   .drawSubtitles = true})));
  ASSERT_TRUE(waitUntil([&] { return mInk[1] > 0 && mInk[2] > 0; }));
  const int64_t small = mInk[1];
  {
    Param style;
    style.addInt32(1);
    style.addRecord(SubtitleStyle{.fontSize = 90});
    EXPECT_EQ(mPlayer->setParameter(KEY_PARAMETER_SUBTITLE_STYLE, style, -1), PLAYER_OK);
  }
  Param files;
  files.addInt32(INT32_MAX);  // the list ends where its data ends
  files.addInt32(1);
  files.addString(mHome / "missing.srt");
  EXPECT_EQ(mPlayer->setParameter(3302, files, -1), PLAYER_OK);
  // More than twice the earlier ink on layer 1 shows two things at once: the larger font is in
  // use, and the first file's text is still drawn after the request for the missing one.
  EXPECT_TRUE(waitUntil([&] { return mInk[1] > 2 * small; }));

  ShowFilmSubtitles(*mPlayer, false);
  // Both layers must be seen empty first, or the last wait below could be met by ink from before
  // the hiding.
  EXPECT_TRUE(waitUntil([&] { return mInk[1] == 0 && mInk[2] == 0; }));
  ShowFilmSubtitles(*mPlayer, true);
  ASSERT_EQ(mPlayer->seekTo(2000), PLAYER_OK);
  EXPECT_TRUE(waitUntil([&] { return mInk[1] > 0 && mInk[2] > 0; }));
  mPlayer = nullptr;
  EXPECT_EQ(CThread::GetThreadCount(), 0);
}
}  // namespace
