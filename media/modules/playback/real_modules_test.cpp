// What the real modules can do, but no key of the player asks for.

#include <gmock/gmock.h>

#include <fstream>

#include "media/modules/playback/media_modules.h"
#include "media/pipeline/engine/message_items.h"
#include "media/platform/audio_queue.h"
#include "tests/engine_rig/engine_rig.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

using namespace std::chrono_literals;
using support::mediaFile;
using support::waitUntil;

namespace {
// Drives the engine without the player. What it did is read from its reports and, for sound, from
// the pitch of the samples handed to the listener.
class RealModules : public testing::Test {
 protected:
  RealModules() { RegisterMediaModules(); }

  void Open(const std::string& address) {
    AMessage settings;
    settings.setString("video hal type", "osal");
    settings.setString("audio hal type", "osal");
    settings.setFloat("set audio volume", 1);
    mRig.emplace(settings);
    mRig->engine->AddSource(address.c_str(), AMessage());
    mRig->engine->PrepareSourceAsync();
  }

  [[nodiscard]] bool Play(const std::string& address) {
    Open(address);
    return mRig->WaitFor(MSG_PLAYBACK_PREPARED) && mRig->engine->StartPlay(0) == ME_OK &&
           mRig->WaitFor(MSG_BEGIN_PLAYBACK);
  }

  std::string Subtitles(const char* name, const char* text) const {
    std::ofstream(mHome / name) << "1\n00:00:00,000 --> 00:01:00,000\n" << text << "\n";
    return mHome / name;
  }

  void LoadSubtitles(const std::string& path, std::optional<int32_t> track) {
    AMessage params;
    params.setString("source subtitle load path", path.c_str());
    if (track) params.setInt32("source subtitle track", *track);
    mRig->Set(params);
  }

  // Searches all reports kept by the rig, so a false result means that the text has not come up at
  // any time so far.
  bool Said(const char* text) const {
    return std::ranges::any_of(mRig->Reports(MSG_SUBTITLE_CONTEXT), [&](const SMsg& report) {
      return FindString(report.param, "subtitle context").value_or("").find(text) !=
             std::string::npos;
    });
  }

  // Counts the full waves of the left channel that have a track's pitch.
  void Hear(std::span<const int16_t> samples, int32_t rate) {
    // Samples are interleaved in pairs, so a step of 2 stays on the left channel.
    for (size_t i = 0; i < samples.size(); i += 2) {
      ++mWaveLength;
      // A wave ends where a negative sample is followed by one of 0 or more. The exchange stores
      // the new sample even when the loop goes on to the next.
      if (std::exchange(mLastSample, samples[i]) >= 0 || samples[i] < 0) continue;
      // A wave of 100 samples at 44100 Hz makes 441 Hz and counts as low; 48 samples at 48000 Hz
      // make 1000 Hz and count as high. Lengths are whole samples, so the bounds leave room for
      // one more or less: 45 at 44100 Hz are 980 Hz.
      const double hertz = static_cast<double>(rate) / std::exchange(mWaveLength, 0);
      mLowWaves += std::abs(hertz - 440) < 15;
      mHighWaves += std::abs(hertz - 1000) < 33;
    }
  }

  const support::TempHome mHome;
  int16_t mLastSample = 0;
  int mWaveLength = 0;
  std::atomic<int> mLowWaves{0}, mHighWaves{0};
  // Has its place between the counters and the rig: members go in reverse order, so the rig ends
  // first, then the listener, and then the fields that Hear() writes.
  const WithoutSoundCard mNoCard{
      SoundListener([this](auto samples, int32_t rate) { Hear(samples, rate); })};
  std::optional<EngineRig> mRig;
};

TEST_F(RealModules, AnotherAudioTrackPlaysAtItsOwnPitch) {
  const std::string film = mHome / "two.mkv";
  // The tracks differ in rate, and the second is made with six channels, so a switch has to cope
  // with a new sound format as well.
  support::runShell(
      "ffmpeg -v error -nostdin -i '" +
          mediaFile({.seconds = 30, .width = 160, .height = 90, .audio = ""}).string() +
          "' -f lavfi -i sine=440:r=44100:d=30 -f lavfi -i sine=1000:r=48000:d=30 -map 0 -map 1 "
          "-map 2 "
          "-c:v copy -c:a aac -ac:a:1 6 two.mkv",
      mHome.path());
  ASSERT_TRUE(Play(film));
  ASSERT_TRUE(waitUntil([&] { return mLowWaves > 400; }));
  EXPECT_NE(mRig->engine->SelectTrack(MEDIA_AUDIO, 2, false), ME_OK);
  // Waits for 1000 waves of the new track, about 1 s at 1000 Hz or 2.3 s at 440 Hz, and then tells
  // whether the old one added less than a second of its own waves since the switch was asked for.
  const auto changesWithinASecond = [&](int track, std::atomic<int>& old, std::atomic<int>& other) {
    const int oldBefore = old, otherBefore = other;
    EXPECT_EQ(mRig->engine->SelectTrack(MEDIA_AUDIO, track, false), ME_OK);
    EXPECT_TRUE(waitUntil([&] { return other > otherBefore + 1000; }));
    return old - oldBefore < (&old == &mLowWaves ? 440 : 1000);
  };
  // The second change runs only if the first was slow. It goes back to track 0, where the next try
  // expects to start.
  EXPECT_TRUE(support::inOneOfTries([&] {
    return changesWithinASecond(1, mLowWaves, mHighWaves) ||
           changesWithinASecond(0, mHighWaves, mLowWaves);
  })) << "the old track plays on";
}

// No pictures make playback begin when the sound doesn't report that it is ready.
TEST_F(RealModules, AnotherTrackOfSoundAlonePlaysToItsEnd) {
  support::runShell(
      "ffmpeg -v error -nostdin -f lavfi -i sine=440:d=4 -f lavfi -i sine=1000:d=4 "
      "-map 0 -map 1 -c:a aac two.mka",
      mHome.path());
  ASSERT_TRUE(Play(mHome / "two.mka"));
  ASSERT_EQ(mRig->engine->SelectTrack(MEDIA_AUDIO, 1, false), ME_OK);
  EXPECT_TRUE(mRig->WaitFor(MSG_PLAYBACK_EOS));
  EXPECT_GT(mHighWaves, 0);
}

TEST_F(RealModules, AFilmsOwnSubtitleTracksCanBeChosen) {
  Subtitles("a.srt", "First words");
  Subtitles("b.srt", "Other words");
  const std::string film = mHome / "own.mkv";
  // The second subtitle track starts 2 s later and is converted to ass, so the tracks differ in
  // timing and format as well as in words.
  support::runShell(
      "ffmpeg -v error -nostdin -i '" +
          mediaFile({.seconds = 40, .width = 160, .height = 90, .time = true}).string() +
          "' -i a.srt -itsoffset 2 -i b.srt -map 0 -map 1 -map 2 -c copy -c:s:1 ass own.mkv",
      mHome.path());
  ASSERT_TRUE(Play(film));
  LoadSubtitles(film, 1);
  EXPECT_TRUE(waitUntil([&] { return Said("Other words"); }));
  // Has to come before track 0 is chosen, as earlier reports stay in the search.
  EXPECT_FALSE(Said("First words"));
  LoadSubtitles(film, 0);
  EXPECT_TRUE(waitUntil([&] { return Said("First words"); }));
}

TEST_F(RealModules, ASubtitleFileLoadsAfterALaterTrackOfTheFilmWasAskedFor) {
  const std::string film = mediaFile({.seconds = 40, .width = 160, .height = 90, .time = true});
  ASSERT_TRUE(Play(film));
  LoadSubtitles(film, 1);
  LoadSubtitles(Subtitles("a.srt", "First words"), std::nullopt);
  EXPECT_TRUE(waitUntil([&] { return Said("First words"); }));
}

TEST_F(RealModules, AServerThatNeverAnswersDoesNotHoldUpAForcedStop) {
  support::HttpServer server;
  server.serve("/film.mp4", {.delay = 1h});
  Open(server.url("/film.mp4"));
  ASSERT_TRUE(waitUntil([&] { return !server.requests().empty(); }));
  mRig->engine->ForceStop();
  mRig.reset();
  EXPECT_EQ(CThread::GetThreadCount(), 0);
}
}  // namespace
