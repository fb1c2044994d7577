// What the options of play_media can't bring about.

#include "media/modules/playback/film_player.h"

#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <mutex>

#include "media/component/manager/subtitle_manager.h"
#include "media/platform/audio_queue.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

using namespace std::chrono_literals;
using support::mediaFile;
using support::waitUntil;

namespace {
// The fixture is its own listener: reports are counted under a lock, while picture times and
// subtitle ink go through atomics, so a test can poll all three while the player is still
// delivering.
class FilmPlayerTest : public testing::Test, private FilmListener {
 protected:
  void TearDown() override { mPlayer = nullptr; }  // while its listener is whole

  void Open(Film film) { mPlayer = FilmPlayer::Open(std::move(film), *this); }

  [[nodiscard]] bool Play(Film film) {
    Open(std::move(film));
    return Reported(MSG_PLAYBACK_PREPARED) && mPlayer->Start() && Reported(MSG_BEGIN_PLAYBACK);
  }

  // Looking up a code that was never reported adds it with 0, so this is a write too and needs the
  // lock.
  int Count(int32_t code) {
    const std::scoped_lock lock(mLock);
    return mReports[code];
  }

  // Reports count from the start of the test, so an old one satisfies this at once. To wait for a
  // fresh one, take Count() beforehand and ask for one more.
  [[nodiscard]] bool Reported(int32_t code, int times = 1) {
    return waitUntil([&] { return Count(code) >= times; });
  }

  // The single cue lasts from 0 to 60 s, longer than the films it is used with. The unnamed stream
  // closes at the end of its statement, so the file is complete when its path is returned.
  std::string Subtitles(const char* name, const char* text) const {
    std::ofstream(mHome / name) << "1\n00:00:00,000 --> 00:01:00,000\n" << text << "\n";
    return mHome / name;
  }

  void OnPrepared() override {}
  void OnEnd(const std::string&) override {}
  void OnReport(const SMsg& report) override {
    const std::scoped_lock lock(mLock);
    ++mReports[report.code];
  }
  void OnPicture(const FrameDescriptor&, FilmTime time) override { mShown = time; }
  void OnOverlay(OverlayPicture& overlay) override {
    // Ink is the number of pixels that aren't 0: 100 pixels of which 90 are 0 give 10. The layer
    // must be 0, 1 or 2.
    mInk[overlay.layer] = std::ssize(overlay.pixels) - std::ranges::count(overlay.pixels, 0);
  }

  const support::TempHome mHome;
  const WithoutSoundCard mNoCard;
  support::HttpServer mServer;
  std::mutex mLock;  // guards the reports
  std::map<int32_t, int> mReports;
  std::atomic<FilmTime> mShown{-1ms};
  std::atomic<int64_t> mInk[3]{};  // by layer
  std::unique_ptr<FilmPlayer> mPlayer;
};

TEST_F(FilmPlayerTest, APauseMadeWhileBufferingOutlastsTheBuffering) {
  const std::filesystem::path film = mediaFile({.seconds = 4, .more = "-movflags faststart"});
  // At an eighth of its size a second the 4 s film needs about 8 s to arrive, so playback
  // overtakes the download and runs dry.
  mServer.serve("/film.mp4", {.file = film, .bytesPerSecond = file_size(film) / 8});
  Open({.address = mServer.url("/film.mp4")});
  ASSERT_TRUE(Reported(MSG_PLAYBACK_PREPARED) && mPlayer->Start());
  ASSERT_TRUE(Reported(MSG_DATASOURCE_UNDERFLOW));
  // Taken before the pause, so that the report awaited below is a later one and not that of the
  // start.
  const int done = Count(MSG_DATASOURCE_BUFFERDONE);
  ASSERT_TRUE(mPlayer->Pause());
  const FilmTime shown = mShown;

  ASSERT_TRUE(Reported(MSG_DATASOURCE_BUFFERDONE, done + 1));
  EXPECT_FALSE(waitUntil([&] { return mShown.load() != shown; }, 500ms));
  ASSERT_TRUE(mPlayer->Resume());
  EXPECT_TRUE(Reported(MSG_PLAYBACK_EOS));
}

TEST_F(FilmPlayerTest, AServerThatNeverAnswersHoldsUpNeitherStop) {
  mServer.serve("/film.mp4", {.delay = 1h});
  for (size_t round = 1; round <= 2; ++round) {
    Open({.address = mServer.url("/film.mp4")});
    // Requests of both rounds add up, hence the comparison with the round. The stop has to meet a
    // request that is already waiting.
    ASSERT_TRUE(waitUntil([&] { return mServer.requests().size() >= round; }));
    // Round 1 forces the engine to stop before the player goes; round 2 leaves it all to the
    // destructor.
    if (round == 1) mPlayer->Engine().ForceStop();
    mPlayer = nullptr;
    EXPECT_EQ(CThread::GetThreadCount(), 0);
  }
}

TEST_F(FilmPlayerTest, SeeksWhilePausedAndFromTheEnd) {
  ASSERT_TRUE(Play({.address = mediaFile({.seconds = 8, .container = "ts"})}));
  ASSERT_TRUE(mPlayer->Pause());
  ASSERT_TRUE(mPlayer->Seek(7500ms));
  EXPECT_EQ(mPlayer->Position(), 7500ms);
  ASSERT_TRUE(mPlayer->Resume());
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS));

  ASSERT_TRUE(mPlayer->Seek(3s));
  // The last picture shown before was near 8 s, so the upper bound keeps that old value from
  // passing as the new one.
  EXPECT_TRUE(waitUntil([&] { return mShown.load() > 3s && mShown.load() < 7s; }));
  EXPECT_TRUE(waitUntil([&] { return mPlayer->Position() > 3s && mPlayer->Position() < 7s; }));
}

TEST_F(FilmPlayerTest, ASubtitleFileLoadsAfterALaterTrackOfTheFilmWasAskedFor) {
  ASSERT_TRUE(Play({.address = mediaFile({.seconds = 40, .width = 160, .height = 90, .time = true}),
                    .drawSubtitles = true}));
  mPlayer->SelectSubtitleTrack(1);
  const auto params = std::make_shared<AMessage>();
  params->setString("source subtitle load path", Subtitles("a.srt", "One").c_str());
  mPlayer->Engine().SetPlaybackParam(params);
  EXPECT_TRUE(waitUntil([&] { return mInk[1] + mInk[2] > 0; }));
}

TEST_F(FilmPlayerTest, DrawnSubtitlesTakeANewStyleAndSurviveAMissingFile) {
  ASSERT_TRUE(Play({.address = mediaFile({.seconds = 40, .width = 160, .height = 90, .time = true}),
                    .subtitleFiles = {Subtitles("a.srt", "One"), Subtitles("b.srt", "Two")},
                    .drawSubtitles = true}));
  ASSERT_TRUE(waitUntil([&] { return mInk[1] > 0 && mInk[2] > 0; }));
  const int64_t small = mInk[1];

  const SubtitleStyle large{.fontSize = 90};
  const auto params = std::make_shared<AMessage>();
  // The message carries an address, so large stays in scope until the player is dropped below.
  params->setPointer("subtitle set style", &large);
  params->setString("source subtitle path1", (mHome / "missing.srt").c_str());
  mPlayer->Engine().SetPlaybackParam(params);
  EXPECT_TRUE(waitUntil([&] { return mInk[1] > 2 * small; }));

  mPlayer->ShowSubtitles(false);
  EXPECT_TRUE(waitUntil([&] { return mInk[1] == 0 && mInk[2] == 0; }));
  mPlayer->ShowSubtitles(true);
  ASSERT_TRUE(mPlayer->Seek(2s));
  EXPECT_TRUE(waitUntil([&] { return mInk[1] > 0 && mInk[2] > 0; }));
  mPlayer = nullptr;
  EXPECT_EQ(CThread::GetThreadCount(), 0);
}
}  // namespace
