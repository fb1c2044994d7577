/*
 * Plays small generated films through a whole session and checks what comes out on the window, as
 * sound and at the listener. A test serves its films from a local HTTP server, at a chosen rate,
 * after a delay or held back by a gate, joins their addresses to a playlist text and hands it to
 * the rig. Results come some time after a call, so the tests await a listener's code or poll a
 * condition before they compare. The picture list and the listener's counts run on through a test,
 * which is why several tests note a count before they act and look only at what follows it.
 */
#include "tests/session_rig/real_viewing.h"

#include <gmock/gmock.h>

#include <atomic>
#include <fstream>
#include <random>
#include <thread>

#include "tests/support/http_server.h"
#include "tests/support/media_file.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace MirvoPlayerNS {
namespace {

using rig::playlistHead;
using support::waitUntil;
using testing::ElementsAre;

// Each item has its own height, which tells it from the others on screen.
class RealSession : public testing::Test {
 protected:
  // Makes a film twice as wide as high and serves it under the next number, so a test's first film
  // is "/1.mp4". Where several calls stand in one expression C++ leaves their order open, and then
  // the height tells the films apart but the number does not. A film of 60 s or more is sent at a
  // tenth of its size per second and so takes about ten seconds to arrive.
  std::string url(int height, int seconds, const std::string& keyFrames = "-g 25") {
    const std::string path = "/" + std::to_string(++mServed) + ".mp4";
    const auto file =
        support::mediaFile({.seconds = seconds,
                            .width = height * 2,
                            .height = height,
                            .more = "-preset ultrafast -movflags +faststart " + keyFrames});
    // Too slow for a player to have all of a long film before it seeks.
    server.serve(path, {.file = file, .bytesPerSecond = seconds < 60 ? 0 : file_size(file) / 10});
    return server.url(path);
  }
  std::string entry(const std::string& tag, int height, int seconds) {
    return "#EXTINF:" + std::to_string(seconds) + " " + tag + "\n" + url(height, seconds) + "\n";
  }
  // Joins neighbouring pictures of one height: 40, 40, 50, 90, 90 becomes 40, 50, 90. Two items of
  // equal height in a row count as one, while a return to an earlier height is listed again.
  std::vector<int> heightsShown() const {
    std::vector<int> heights;
    for (const auto& picture : viewing.pictures()) {
      if (heights.empty() || heights.back() != picture.height) heights.push_back(picture.height);
    }
    return heights;
  }

  // Members are destroyed in reverse order, so the temporary home and the server are there before
  // the session is built and outlast it.
  support::TempHome home;
  support::HttpServer server{"127.0.0.2"};
  rig::RealViewing viewing;
  // Both references reach into viewing and must be declared after it.
  MirvoPlayer& session = viewing.session;
  rig::RecordingListener& heard = *viewing.heard;

 private:
  int mServed = 0;
};

TEST_F(RealSession, PlaysTwoAdsAndAMovieOfTwoSlices) {
  session.setVolume(1);
  ASSERT_TRUE(viewing.play(playlistHead(4) + entry("PRE_AD", 40, 2) + entry("PRE_AD", 50, 2) +
                           entry("", 90, 2) + entry("", 90, 2)));
  // This is also the last code in the order expected below, so the lists are complete when they
  // are compared.
  ASSERT_TRUE(heard.await(1019));
  EXPECT_THAT(heard.order({50004, 1000, 1012, 1001, 1018, 1019}),
              ElementsAre(50004, 1000, 1012, 1012, 1001, 1018, 1019));
  EXPECT_THAT(heard.order({1011, 1017}), ElementsAre(1011, 1011, 1017));
  // Both slices of the movie are 90 high and therefore show as one entry.
  EXPECT_THAT(heightsShown(), ElementsAre(40, 50, 90));
  // Equal neighbours pass, so the value may be told twice but must not rise.
  EXPECT_TRUE(std::ranges::is_sorted(heard.all(1040), std::greater{}, &Para::ext1));
  EXPECT_TRUE(std::ranges::is_sorted(heard.all(2000), {}, &Para::ext1));
  // Without one of the four items at most 6 s could be heard, so 6.2 proves that a part of each
  // was played and still leaves room for losses where they join.
  EXPECT_GT(viewing.secondsHeard(), 6.2) << "of eight; the shortest item has two";
  EXPECT_GT(heard.count(1040), 2u);
  EXPECT_GT(heard.count(2000), 0u);
  // One slice lasts 2000 ms, so a last picture beyond 3000 shows that the second slice goes on
  // from the first instead of counting from zero.
  EXPECT_GT(viewing.pictures().back().timeMs, 3000);
}

TEST_F(RealSession, TellsThePicturesTimeInATransportStreamWithFewKeyFrames) {
  // The offset of 1000 s given to ffmpeg makes 1,000,000 ms; the other 1,400 ms are the start that
  // its transport stream muxer adds by default.
  constexpr int64_t kFirstStampMs = 1'001'400;
  server.serve(
      "/film.m2t",
      {.file = support::mediaFile({.seconds = 50,
                                   .width = 64,
                                   .height = 32,
                                   .container = "ts",
                                   .more = "-g 250 -sc_threshold 0 -output_ts_offset 1000"})});
  // Where the pictures go on after a jump; the position must be theirs.
  size_t seen = 0;
  // Waits for the next jump in the picture times, then checks where it led. `seen` lives outside
  // the lambda, so each call goes on behind the pictures that earlier calls have looked at.
  const auto goesOnAt = [&](int64_t expectedMs) {
    int64_t firstMs = -1;
    EXPECT_TRUE(waitUntil([&] {
      const auto pictures = viewing.pictures();
      for (; firstMs < 0 && seen < pictures.size(); ++seen) {
        // Pictures of steady play lie far closer together than 5000 ms, so a larger step marks a
        // seek or a new start. The very first picture has no neighbour and counts as a jump too.
        if (seen == 0 || std::abs(pictures[seen].timeMs - pictures[seen - 1].timeMs) > 5000)
          firstMs = pictures[seen].timeMs - kFirstStampMs;
      }
      int64_t position = 0;
      session.getCurrentPosition(position);
      // The position is compared with the newest picture in the same poll, because both move on
      // during play. The film's first stamp is taken off, since the position counts from the
      // film's beginning.
      return firstMs >= 0 && std::abs(pictures.back().timeMs - kFirstStampMs - position) < 500;
    }));
    // The window reaches from 500 ms before the expected place to 2500 ms behind it, so 10,000
    // accepts 9,500 to 12,500 and cannot be mistaken for 16,000.
    EXPECT_NEAR(firstMs, expectedMs + 1000, 1500);
  };
  // With a key frame every 10 s, a plain seek to 16,000 lands on the one at 10,000, an accurate
  // one on 16,000 itself. The start at 34,000 goes back to the key frame at 30,000 in both rounds,
  // since accurate seeking alone does not make the start exact.
  for (const auto& [accurate, landing] : {std::pair("0", 10'000), {"1", 16'000}}) {
    SCOPED_TRACE(accurate);
    heard.switches["enable_accurate_seek"] = accurate;
    ASSERT_TRUE(viewing.play(playlistHead(50) + "#EXTINF:50 START_TIME 34000\n" +
                             server.url("/film.m2t") + "\n"));
    goesOnAt(30'000);
    session.seekTo(16'000);
    goesOnAt(landing);
    session.stop(false);
  }
}

TEST_F(RealSession, GoesOnExactlyWhereTheViewerSeeks) {
  heard.switches = {{"enable_accurate_seek", "1"}};
  server.serve("/film.mkv", {.file = support::mediaFile({.seconds = 50,
                                                         .width = 64,
                                                         .height = 32,
                                                         .container = "mkv",
                                                         .more = "-g 250 -sc_threshold 0"})});
  ASSERT_TRUE(viewing.play(playlistHead(50) + "#EXTINF:50\n" + server.url("/film.mkv") + "\n"));
  // A position has been told, so the first seek comes during play and not during the opening.
  ASSERT_TRUE(heard.await(MEDIA_INFO_CURRENT_POSITION_UPDATE));
  // The second argument of await is a total since the beginning, so the seeks are counted along.
  size_t seeks = 0;
  // The targets lie between two key frames, just before the one at 40,000, and behind the present
  // place, so that the last seek goes backwards.
  for (const int targetMs : {17'000, 39'900, 8'010}) {
    SCOPED_TRACE(targetMs);
    const size_t before = viewing.pictures().size();
    session.seekTo(targetMs);
    ASSERT_TRUE(heard.await(MEDIA_SEEK_COMPLETE, ++seeks));
    // The count so far is also the index of the next position: with seven told, index 7 is the
    // first one after the seek's end.
    const size_t told = heard.count(MEDIA_INFO_CURRENT_POSITION_UPDATE);
    ASSERT_TRUE(heard.await(MEDIA_INFO_CURRENT_POSITION_UPDATE, told + 2));
    EXPECT_GE(heard.all(MEDIA_INFO_CURRENT_POSITION_UPDATE)[told].ext1, targetMs);
    // Pictures from before the seek may still arrive after `before` was taken. They lie more than
    // 5 s from the target and are passed over.
    const auto isThere = [&](auto& picture) { return std::abs(picture.timeMs - targetMs) < 5000; };
    ASSERT_TRUE(waitUntil([&] {
      const auto shown = viewing.pictures();
      return shown.size() > before && isThere(shown.back());
    }));
    const auto pictures = viewing.pictures();
    const auto first = std::find_if(pictures.begin() + before, pictures.end(), isThere);
    // For 17,000 this accepts 16,995 to 17,045, about one picture's length of 40 ms at 25 pictures
    // a second. The key frame at 10,000 would be far outside.
    EXPECT_NEAR(first->timeMs, targetMs + 20, 25);
  }
}

// As after a change of language. The key frames lie 10 s apart.
TEST_F(RealSession, BeginsExactlyWhereItIsAskedTo) {
  heard.switches = {{"enable_accurate_seek", "1"}};
  const auto film = support::mediaFile({.seconds = 50,
                                        .width = 64,
                                        .height = 32,
                                        .more = "-g 250 -sc_threshold 0 -movflags +faststart"});
  // Copying leaves the key frames where they are, and their distance of 10 s fits the wanted
  // segment length, so both forms of the film have equally few places to start from.
  support::runShell("ffmpeg -v error -i " + film.string() +
                        " -c copy -f hls -hls_time 10 -hls_list_size 0 film.m3u8",
                    home.path());
  // The list names its segments relative to itself, so they must be served beside it under their
  // own names.
  for (const auto& file : std::filesystem::directory_iterator(home.path())) {
    if (file.is_regular_file()) server.serve("/" + file.path().filename().string(), {.file = file});
  }
  server.serve("/film.mp4", {.file = film});
  for (const char* path : {"/film.m3u8", "/film.mp4"}) {
    SCOPED_TRACE(path);
    const size_t before = viewing.pictures().size();
    // 17,000 lies 7 s behind the nearest earlier key frame, so a start from there without dropping
    // pictures would miss the tolerance by far.
    ASSERT_TRUE(
        viewing.play(playlistHead(50) + "#EXTINF:50 START_TIME 17000\n" + server.url(path) + "\n",
                     {{"exact_start", "1"}}));
    ASSERT_TRUE(waitUntil([&] { return viewing.pictures().size() > before + 10; }));
    // Index `before` is the first picture of this round. A later one could hide that pictures from
    // ahead of the start were shown.
    EXPECT_NEAR(viewing.pictures()[before].timeMs, 17'000, 100);
    session.stop(false);
  }
}

TEST_F(RealSession, TellsThatASeekWaitsForDataAndGivesUpInTheEnd) {
  heard.switches = {{"cdn_timeout", "2"}, {"cdn_read_timeout", "2"}, {"enable_accurate_seek", "1"}};
  // At a tenth of the film per second, its end has not arrived yet when the movie begins, so the
  // seek has to ask the server again.
  ASSERT_TRUE(viewing.play(playlistHead(90) + entry("", 90, 90)) && heard.await(1017));
  // The path is that of the film above, the first one url() served in this test. A request made
  // from now on gets no answer within the test.
  server.serve("/1.mp4", {.delay = std::chrono::minutes(10)});
  // Codes from the start of play are forgotten, so what is counted below belongs to the seek.
  heard.clear();
  session.seekTo(80'000);
  ASSERT_TRUE(heard.await(MEDIA_INFO_BUFFERING_START));
  EXPECT_EQ(heard.count(MEDIA_SEEK_COMPLETE), 0u);
  EXPECT_TRUE(waitUntil([&] {
    // Either of the two codes will do as the end of the waiting.
    return !heard.order({MEDIA_INFO_LOADING_TIMEOUT, MEDIA_INFO_PLAYING_NET_ERROR}).empty();
  }));
}

TEST_F(RealSession, PlaysSoundThatComesHardlyFasterThanItPlays) {
  constexpr int kSeconds = 60;
  const auto sound = support::mediaFile({.seconds = kSeconds,
                                         .video = "",
                                         .audio = "libmp3lame",
                                         .container = "mp3",
                                         .more = "-b:a 320k"});
  // The rate is 21/20 of what playing uses up, so the 60 s arrive in about 57 s and the buffer
  // gains a mere twentieth of a second per second. Multiplying comes first because 21 / 20 alone
  // would be 1 in whole numbers.
  server.serve("/radio", {.file = sound,
                          .delay = std::chrono::seconds(1),
                          .bytesPerSecond = file_size(sound) * 21 / 20 / kSeconds});
  session.setVolume(1);
  ASSERT_TRUE(viewing.play(playlistHead(kSeconds) + "#EXTINF:60\n" + server.url("/radio") + "\n",
                           {{"zplayer_buffertime_before_play", "2"}}));
  EXPECT_TRUE(waitUntil([&] { return viewing.secondsHeard() > 3; }));
}

TEST_F(RealSession, SavesThePictureOnScreenAndTellsItsName) {
  const std::string path = home / "picture.png";
  ASSERT_TRUE(viewing.play(playlistHead(30) + entry("", 90, 30)) && heard.await(1017));
  session.pause();
  ASSERT_EQ(session.screenShotOneFrame(path.c_str(), 0, 0, 0, nullptr, 0, 0, 0, 0), 0);
  ASSERT_TRUE(heard.await(3007));
  EXPECT_EQ(heard.all(3007)[0].str, path);
  EXPECT_EQ(heard.count(3006), 1u);
  // The saved picture has the film's own size: 90 high and, as url() makes it, twice as wide.
  EXPECT_EQ(
      support::runShell("ffprobe -v error -show_entries stream=width,height -of csv=p=0 " + path),
      "180,90\n");
}

TEST_F(RealSession, ShowsTheMovieButWaitsAfterAPauseBehindTheAdvertisement) {
  // Atomic, because the server may read it while the test writes it.
  std::atomic<bool> mayCome = false;
  // Its index comes last, and so does the preparation's end.
  server.serve("/slow.mp4", {.file = support::mediaFile({.seconds = 4, .width = 180, .height = 90}),
                             .mayFinish = [&] { return mayCome.load(); }});
  ASSERT_TRUE(viewing.play(playlistHead(4) + entry("PRE_AD", 40, 2) + "#EXTINF:4\n" +
                           server.url("/slow.mp4") + "\n") &&
              heard.await(1012));
  // The pause falls into the time when the movie cannot be ready yet, as the server still holds
  // back the end of its file.
  session.pause();
  mayCome = true;
  ASSERT_TRUE(heard.await(1017));
  const auto lastTime = [&] { return viewing.pictures().back().timeMs; };
  // The wait is meant to run out. The movie's first picture may appear, but its time must not pass
  // 500 ms during the pause.
  EXPECT_FALSE(waitUntil([&] { return lastTime() > 500; }, std::chrono::milliseconds(1500)));
  EXPECT_THAT(heightsShown(), ElementsAre(40, 90));
  session.start();
  EXPECT_TRUE(heard.await(1019));
  // The movie lasts 4000 ms, so it went on to its end after the start and was not cut off.
  EXPECT_GT(lastTime(), 3500);
}

TEST_F(RealSession, GoesFromTheFirstSliceIntoTheMovieWithOneStart) {
  ASSERT_TRUE(viewing.play(playlistHead(4) + entry("FIRST_SLICE", 40, 2) + entry("", 90, 4)));
  ASSERT_TRUE(heard.await(1019));
  // Two items are played, yet the first code must come once, ahead of the second.
  EXPECT_THAT(heard.order({1017, 90000}), ElementsAre(1017, 90000));
  EXPECT_THAT(heightsShown(), ElementsAre(40, 90));
  const auto pictures = viewing.pictures();
  // The slice has shown the first 2 s, so the movie must join near 2000 ms and not begin anew;
  // half a second is allowed for the change.
  EXPECT_GE(std::ranges::find(pictures, 90, &rig::RealViewing::Picture::height)->timeMs, 1500);
}

TEST_F(RealSession, SwitchesQualityWhereTheMovieStands) {
  // 59 s stays just below the length from which url() slows a film down, while the other
  // qualities, with 60 s, are slowed.
  ASSERT_TRUE(viewing.play(playlistHead(59) + entry("", 90, 59)) && heard.await(1017));
  session.seekTo(24'000);
  ASSERT_TRUE(waitUntil([&] { return viewing.pictures().back().timeMs >= 24'000; }));
  int height = 90;
  // The first change meets a film with a key frame every 10 s, the second one with a key frame
  // every second. The heights become 180 and then 360.
  for (const char* keyFrames : {"-g 250 -sc_threshold 0", "-g 25"}) {
    SCOPED_TRACE(keyFrames);
    height *= 2;
    ASSERT_EQ(session.switchDataSource(url(height, 60, keyFrames).c_str(), {}), 0);
    ASSERT_TRUE(waitUntil([&] { return viewing.pictures().back().height == height; }));
    const auto pictures = viewing.pictures();
    // Each round has a new height, so the first match is where the change happened, and the
    // element before it is the last picture of the former quality.
    const auto first = std::ranges::find(pictures, height, &rig::RealViewing::Picture::height);
    EXPECT_NEAR(first->timeMs, first[-1].timeMs, 1500);
    EXPECT_TRUE(heard.await(2000, heard.count(2000) + 1));
  }
  EXPECT_THAT(heightsShown(), ElementsAre(90, 180, 360));
}

TEST_F(RealSession, PlaysOnWhenTheOtherQualityIsMissingOrNoMedia) {
  server.serve("/text.mp4", {.body = std::string(5000, 'x')});
  ASSERT_TRUE(viewing.play(playlistHead(30) + entry("", 90, 30)) && heard.await(1017));
  size_t failures = 0;
  for (const char* path : {"/missing.mp4", "/text.mp4"}) {
    session.switchDataSource(server.url(path).c_str(), {});
    // What is awaited is the failure's code and not the return value; the total goes up by one for
    // each address.
    ASSERT_TRUE(heard.await(1022, ++failures)) << path;
    // One more position than before shows that the old quality still plays after the failure.
    EXPECT_TRUE(heard.await(2000, heard.count(2000) + 1));
  }
  // Near the end of the 30 s, so that the film can finish soon and show that the failures left the
  // session whole.
  session.seekTo(29'000);
  EXPECT_TRUE(heard.await(1019));
  EXPECT_EQ(heard.count(1022), failures);
}

TEST_F(RealSession, ResumesTheMovieWhereTheBreakStoppedIt) {
  const std::string ads = playlistHead(0) + entry("MID_AD", 40, 2) + entry("MID_AD", 50, 2);
  // Two positions have been told, so the break interrupts a movie that is already moving.
  ASSERT_TRUE(viewing.play(playlistHead(30) + entry("", 90, 30)) && heard.await(2000, 2));
  session.setMidADDataSource(ads.c_str(), {});
  session.prepareMidAD();
  session.playMidADConfirm(0, 0);
  ASSERT_TRUE(heard.await(1017, 2));
  ASSERT_TRUE(waitUntil([&] { return viewing.pictures().back().height == 90; }));
  EXPECT_THAT(heightsShown(), ElementsAre(90, 40, 50, 90));
  auto pictures = viewing.pictures();
  // With the advertisements' pictures gone, the last one before the break and the first one after
  // it become neighbours, and a step of more than 1900 ms either way fails.
  std::erase_if(pictures, [](auto& picture) { return picture.height != 90; });
  for (size_t i = 1; i < pictures.size(); ++i)
    EXPECT_NEAR(pictures[i].timeMs, pictures[i - 1].timeMs, 1900);
}

TEST_F(RealSession, APauseHoldsForABreakThatIsStillLoading) {
  std::atomic<bool> mayCome = false;
  server.serve("/slow.mp4", {.file = support::mediaFile({.seconds = 2, .width = 80, .height = 40}),
                             .mayFinish = [&] { return mayCome.load(); }});
  const std::string ads = playlistHead(0) + "#EXTINF:2 MID_AD\n" + server.url("/slow.mp4") + "\n";
  ASSERT_TRUE(viewing.play(playlistHead(30) + entry("", 90, 30)) && heard.await(2000, 2));
  session.setMidADDataSource(ads.c_str(), {});
  session.prepareMidAD();
  session.playMidADConfirm(0, 0);
  // The break is confirmed but its file is still held back, so the pause must be kept until the
  // advertisement can be shown.
  session.pause();
  mayCome = true;
  ASSERT_TRUE(heard.await(1013));
  // The wait is meant to run out. The advertisement lasts 2 s, so without the pause it would be
  // over within these 3 s.
  EXPECT_FALSE(waitUntil([&] { return heard.count(1014) > 0; }, std::chrono::milliseconds(3000)));
  EXPECT_THAT(heightsShown(), ElementsAre(90, 40));
  session.start();
  // The third entry is the movie again, behind the movie and the advertisement.
  EXPECT_TRUE(waitUntil([&] { return heightsShown().size() == 3; }));
}

TEST_F(RealSession, ShowsWhereASeekLedThoughItWasPausedOnTheWay) {
  heard.switches = {{"enable_accurate_seek", "1"}};
  ASSERT_TRUE(viewing.play(playlistHead(30) + entry("", 90, 30)) && heard.await(2000, 2));
  const auto lastTime = [&] { return viewing.pictures().back().timeMs; };
  int target = 10'000;
  // The seek may be over before the pause comes.
  EXPECT_TRUE(support::inOneOfTries([&] {
    // Takes back the pause of the try before, if there was one.
    session.start();
    // Every try has a new target, 13,000 and then 16,000, so a picture left from an earlier try
    // cannot pass for this one's.
    session.seekTo(target += 3000);
    session.pause();
    return waitUntil([&] { return lastTime() >= target - 100; }, std::chrono::seconds(5));
  }));
  // The wait is meant to run out: after the seek has landed, the pause must still hold the film
  // near the target.
  EXPECT_FALSE(waitUntil([&] { return lastTime() > target + 2000; }, std::chrono::seconds(4)));
  session.start();
  EXPECT_TRUE(waitUntil([&] { return lastTime() > target + 2000; }));
}

TEST_F(RealSession, GoesOnAtTheLastOfManySeeks) {
  ASSERT_TRUE(viewing.play(playlistHead(30) + entry("", 90, 30)) && heard.await(1017));
  for (int i = 0; i < 20; ++i) {
    // The first nineteen targets are whole seconds of at most 14,000, such as 7,000, 14,000 and
    // 6,000 for i = 1, 2 and 3. A position beyond 20,000 therefore proves that the last seek won.
    session.seekTo(i == 19 ? 20'000 : i * 7 % 15 * 1000);
    // The gaps grow from 0 to 133 ms, so the seeks overtake one another at different stages.
    std::this_thread::sleep_for(std::chrono::milliseconds(i * 7));
  }
  ASSERT_TRUE(heard.await(4));
  EXPECT_TRUE(waitUntil(
      [&] {
        const auto positions = heard.all(2000);
        return !positions.empty() && positions.back().ext1 > 20'000;
      },
      std::chrono::seconds(15)));
}

TEST_F(RealSession, TellsPositionsOfSlicesWhoseLengthIsNotListed) {
  // Both the head and the entries give a length of 0, yet a position must be told.
  const std::string slices = "#EXTINF:0\n" + url(90, 2) + "\n#EXTINF:0\n" + url(90, 30) + "\n";
  ASSERT_TRUE(viewing.play(playlistHead(0) + slices));
  EXPECT_TRUE(heard.await(2000));
}

TEST_F(RealSession, SkipsAdsOfEveryPlaceAndPlaysABackupInPlaceOfOne) {
  const auto awaitHeight = [&](int height) {
    return waitUntil([&] { return !heightsShown().empty() && heightsShown().back() == height; });
  };
  // Apart from the last one, the items here last 30 s, so that moving on comes from a skip and not
  // from an item's end.
  const std::string ads = playlistHead(0) + entry("MID_AD", 60, 30) + entry("MID_AD", 70, 30);
  // The films are made before play begins, since making them takes time in which the session would
  // run on.
  const std::string backup = url(50, 30), post = url(80, 30), last = url(40, 2);
  ASSERT_TRUE(viewing.play(playlistHead(30) + entry("PRE_AD", 40, 30) + entry("", 90, 30)));
  ASSERT_TRUE(heard.await(1011) && session.playBackupAD(backup.c_str(), 30) == 0);
  ASSERT_TRUE(heard.await(1011, 2) && session.skipAd(1) == 0 && heard.await(1017));
  session.setMidADDataSource(ads.c_str(), {});
  session.prepareMidAD();
  session.playMidADConfirm(0, 0);
  ASSERT_TRUE(heard.await(1013) && session.skipAd(-1) == 0 && awaitHeight(90));
  session.addPostAD(post.c_str(), 0, false, 30);
  session.addPostAD(last.c_str(), 0, true, 2);
  session.seekTo(29'000);
  ASSERT_TRUE(heard.await(1015) && session.skipAd(1) == 0 && heard.await(1019));
  // 40 gives way to its backup 50, then the movie follows. skipAd(-1) leaves the whole break, so
  // 70 does not appear behind 60, whereas skipAd(1) leaves 80 for the last film, which is 40 high
  // again.
  EXPECT_THAT(heightsShown(), ElementsAre(40, 50, 90, 60, 90, 80, 40));
}

TEST_F(RealSession, KeepsASnapshotPlayerOutOfTheWindow) {
  // Its height differs from the movie's, so a single picture of it in the window would show in the
  // list of heights.
  const std::string other = url(40, 2);
  ASSERT_TRUE(viewing.play(playlistHead(30) + entry("", 90, 30)) && heard.await(1017));
  ASSERT_EQ(session.screenShotMultiFramesBegin("/clip", 64, 36, other.c_str(), 0, 1000, 1), 0);
  ASSERT_TRUE(heard.await(2000, 3));
  EXPECT_EQ(heard.count(3005), 0u);
  EXPECT_THAT(heightsShown(), ElementsAre(90));
}

TEST_F(RealSession, EndsATextThatIsNoFilmWithAnError) {
  viewing.open("no playlist");
  EXPECT_TRUE(waitUntil([&] { return !heard.order({1006, 1007, 1111}).empty(); }));
}

TEST_F(RealSession, IsStoppedAtAnyMomentWithoutGrowing) {
  // Counts the entries of a folder; under /proc/self these are the process's threads and open
  // descriptors.
  const auto entries = [](const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
  };
  const std::string playlist = playlistHead(2) + entry("PRE_AD", 40, 2) + entry("", 90, 2);
  ASSERT_TRUE(viewing.play(playlist) && heard.await(1017));
  // Both counts are taken during play, so they include what one running session needs.
  const auto threads = entries("/proc/self/task");
  const auto descriptors = entries("/proc/self/fd");
  // Asks from another thread throughout, even during release(). It started after the threads were
  // counted, so it takes up one place of that count in the check below. Its destructor asks it to
  // stop and joins it at the end of the test.
  const std::jthread asker([&](std::stop_token stop) {
    for (int64_t ms = 0; !stop.stop_requested();
         std::this_thread::sleep_for(std::chrono::milliseconds(3))) {
      session.getCurrentPosition(ms);
      session.getVideoWidth();
      session.getPlayerInfoByKey(ZPLAYER_INFO_KEY_ALL);
    }
  });
  // A fixed seed gives the same pauses in each run.
  std::mt19937 random(1);
  for (int i = 0; i < 30; ++i) {
    session.stop(true);
    viewing.open(playlist);
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 60));
    session.start();
    if (i % 3 == 0) session.skipAd(-1);
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 60));
  }
  session.stop(true);
  EXPECT_TRUE(waitUntil([&] { return entries("/proc/self/task") <= threads; }));
  // The cache keeps a few connections for later.
  EXPECT_TRUE(waitUntil([&] { return entries("/proc/self/fd") <= descriptors + 12; }));
  session.release();
}

// A live stream whose first key frame in every other second carries the next text, behind an id.
std::filesystem::path liveStream(const std::string& folder, const std::vector<std::string>& texts) {
  std::ofstream list(folder + "/parts");
  for (size_t i = 0; i < texts.size(); ++i) {
    // One run of ffmpeg takes one text, so each text gets a part of its own. NAL type 6 is SEI in
    // H.264: what the encoder wrote there is removed before the text goes in. The index fills the
    // last digit of the id, which limits the list to ten texts.
    const auto part = support::mediaFile(
        {.seconds = 2,
         .width = 180,
         .height = 90,
         .container = "flv",
         .more = "-ar 44100 -g 50 -bsf:v filter_units=remove_types=6,h264_metadata=sei_user_data="
                 "086f3693b7b34f2c965321492feee5b8+00000000-0000-0000-0000-00000000000" +
                 std::to_string(i) + texts[i]});
    list << "file '" << part.string() << "'\n";
  }
  // Flushes the list to disk before ffmpeg reads it.
  list.close();
  support::runShell("cd " + folder +
                    " && ffmpeg -v error -f concat -safe 0 -i parts -c copy live.flv");
  return folder + "/live.flv";
}

TEST_F(RealSession, GoesOverToTheVideoThatALiveStreamCallsFor) {
  // Sends a file within the given seconds: the six parts of 2 s make 12 s and arrive in 8, so the
  // stream keeps ahead of play.
  const auto serveLive = [&](const std::string& path, const std::filesystem::path& file,
                             int seconds) {
    server.serve(path, {.file = file, .bytesPerSecond = file_size(file) / seconds});
    return server.url(path);
  };
  // The text comes again while the other video is being opened.
  const std::string stream = serveLive(
      "/live.flv", liveStream(home / "", {"before", "now", "now", "now", "now", "after"}), 8);
  const std::string other = serveLive(
      "/other.flv",
      support::mediaFile(
          {.seconds = 20, .width = 80, .height = 40, .container = "flv", .more = "-ar 44100"}),
      15);
  const ParamMap live = {{"isLiveSource", "1"}};
  ASSERT_TRUE(viewing.play(stream, live) && heard.await(1017));
  session.setAjectiveVideo(other.c_str(), {{"isLiveSource", "1"}, {"LiveSEIInfo", "now"}}, nullptr,
                           {});
  ASSERT_TRUE(heard.await(1000, 2));
  session.start();  // as the application does whenever something is prepared
  ASSERT_TRUE(heard.await(1130) && heard.await(2000, heard.count(2000) + 1));
  EXPECT_EQ(heard.all(2012).back().str, "now");
  EXPECT_THAT(heightsShown(), ElementsAre(90, 40));
  // None of these codes may come at any time in the test.
  EXPECT_THAT(heard.order({1006, 1007, 1131}), ElementsAre());
}

}  // namespace
}  // namespace MirvoPlayerNS
