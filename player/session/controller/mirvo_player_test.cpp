/*
 * Plays whole sessions on a scripted core and checks two things: the numbered messages the
 * listener hears and the state the core's sources end in. A test builds a playlist from entries,
 * opens or plays it, waits for a message, then acts as the core by reporting errors, completions,
 * seeks and positions for a source found by name. The waits keep the order, since sources and
 * messages can appear after the call that caused them has returned. Message counts run on through
 * a test, so a repeated message is awaited by its total.
 */
#include <gmock/gmock.h>

#include "player/session/tuning/make_param.h"
#include "tests/session_rig/recording_listener.h"
#include "tests/session_rig/scripted_core.h"
#include "tests/support/wait_until.h"

namespace MirvoPlayerNS {
namespace {

using support::waitUntil;
using testing::ElementsAre;

std::string entry(const std::string& tag, const std::string& name) {
  return "#EXTINF:600 " + tag + "\nhttp://host/" + name + ".mp4\n";
}
const std::string kHead = "#PLSEXTM3U\n";
const std::string kMovie = entry("", "movie");

class Session : public testing::Test {
 protected:
  Session() { session.setListener(heard); }

  // Returns without waiting, so a test can make a source fail before preparing ends. The surface
  // only has to be a non-null pointer here, and the fixture's own address serves.
  void open(const std::string& entries) {
    session.setDataSource((kHead + entries).c_str(), {});
    session.setVideoSurface(this, nullptr);
    session.prepareAsync();
  }
  // Pass firstStart when something other than the movie begins, such as 1011 for a pre-ad. A
  // failed ASSERT leaves only this helper, and the calling test runs on.
  void play(const std::string& entries, int firstStart = 1017) {
    open(entries);
    ASSERT_TRUE(heard->await(1000));
    session.start();
    ASSERT_TRUE(heard->await(firstStart));
  }
  void playBreak(const std::string& entries) {
    session.setMidADDataSource((kHead + entries).c_str(), {});
    session.prepareMidAD();
    session.playMidADConfirm(0, 0);
    ASSERT_TRUE(heard->await(1013));
  }
  void fail(const std::string& name, int error) { core->report(core->idOf(name), 320, error); }
  // times is the total heard since the test began, not the number of new messages: the third ad of
  // a break needs 3.
  void completeOnceHeard(const std::string& name, int start, size_t times = 1) {
    ASSERT_TRUE(heard->await(start, times));
    core->complete(core->idOf(name));
  }
  bool isMuted(const std::string& name) {
    return core->source(name).parameters[KEY_PARAMETER_AUDIO_MUTE].getInt32() != 0;
  }
  // Asks for one more 2000 than already counted, so old positions cannot satisfy it. It leaves the
  // source at 1234.
  bool positionsGoOn(const std::string& name) {
    core->moveTo(core->idOf(name), 1234);
    return heard->await(2000, heard->count(2000) + 1);
  }

  // Both members stand before session because its constructor call and factory use them, and
  // because members are destroyed in reverse order, so they outlast it. The session owns the core
  // through the unique_ptr; core only points to it.
  std::shared_ptr<rig::RecordingListener> heard = std::make_shared<rig::RecordingListener>();
  rig::ScriptedCore* core = nullptr;
  MirvoPlayer session{
      [this] { return std::unique_ptr<CorvaPlayer>(core = new rig::ScriptedCore(session)); }};
};

// The volume is set before a source exists, so it has to reach each one as it comes up. The
// post-ads are added in reverse: "post" must still play before "last", which is added first with
// true.
TEST_F(Session, PlaysEveryKindOfItemInOrderAndAtTheViewersVolume) {
  session.setVolume(0.5f);
  play(entry("PRE_AD", "pre") + entry("PRE_VIPAD", "member") + entry("FIRST_SLICE", "slice") +
           kMovie,
       1011);
  session.addPostAD("http://host/last.mp4", 0, true, 5);
  session.addPostAD("http://host/post.mp4", 0, false, 5);
  for (const auto& [name, start] : {std::pair{"pre", 1011},
                                    {"member", 3011},
                                    {"movie", 1017},
                                    {"post", 1015},
                                    {"last", 3015}}) {
    ASSERT_TRUE(heard->await(start));
    EXPECT_EQ(core->source(name).parameters[3004].getFloat(), 0.5f) << name;
    core->complete(core->idOf(name));
  }
  ASSERT_TRUE(heard->await(1019));
  // 90000, which a seek out of a first slice brings, is listed only to show that it is not heard
  // here.
  EXPECT_THAT(heard->order({1012, 3012, 1001, 1018, 1016, 3016, 1019, 90000}),
              ElementsAre(1012, 3012, 1001, 1018, 1016, 3016, 1019));
  EXPECT_EQ(core->idOf("slice"), -1);
  session.stop(false);
  EXPECT_EQ(core->sourceCount(), 0u);
}

TEST_F(Session, RefusesAPlaylistWithoutAMovie) {
  open("");
  ASSERT_TRUE(heard->await(1007));
  EXPECT_EQ(heard->all(1007)[0].ext1, 11000);
}

// The failed ad holds the session at 2205 until skipAd. The later 1006 shows that having skipped
// an ad's error does not swallow the movie's own.
TEST_F(Session, GoesOnToTheFilmWhenAFailedAdIsSkippedAndStillReportsTheFilmsFailure) {
  open(entry("PRE_AD", "silent") + kMovie);
  fail("silent", 11012);
  ASSERT_TRUE(heard->await(2205));
  session.skipAd(1);
  ASSERT_TRUE(heard->await(1017));
  EXPECT_TRUE(positionsGoOn("movie"));
  fail("movie", 11010);
  EXPECT_TRUE(heard->await(1006));
}

// The switch is set before open(), so the timeout already applies when preparing begins. Its code
// is 30010, while a loading that times out gives 30020.
TEST_F(Session, TellsATimeOutOfPreparing) {
  heard->switches = {{"cdn_timeout", "1"}};
  open(entry("", "silent"));
  ASSERT_TRUE(heard->await(1010));
  EXPECT_EQ(heard->all(1010)[0].ext1, 30010);
}

// Neither an error nor the 90000 of a move from slice to movie may be heard.
TEST_F(Session, LeavesAFailedFirstSliceForTheMovieWithoutAWord) {
  open(entry("FIRST_SLICE", "silent") + kMovie);
  fail("silent", 11010);
  ASSERT_TRUE(heard->await(1017));
  EXPECT_THAT(heard->order({1006, 1007, 90000}), ElementsAre());
}

// The seek is made on the movie's source, and the slice's source is gone afterwards, which leaves
// one.
TEST_F(Session, SeeksFromTheFirstSliceIntoTheMovie) {
  play(entry("FIRST_SLICE", "slice") + kMovie);
  session.seekTo(60'000);
  ASSERT_TRUE(heard->await(90000) && heard->await(4));
  EXPECT_THAT(core->source("movie").seeks, ElementsAre(60'000));
  EXPECT_EQ(core->sourceCount(), 1u);
}

// The first 1000 goes to the core at once; the second 1000, 2000 and 3000 wait. When the first
// completes, only 3000 is sent, so the core sees 1000 and 3000, and message 4 comes once for four
// calls.
TEST_F(Session, MakesOnlyTheLastOfTheSeeksThatWaited) {
  play(kMovie);
  for (const int target : {1000, 1000, 2000, 3000}) session.seekTo(target);
  core->completeSeek(0);
  ASSERT_TRUE(waitUntil([&] { return core->source("movie").seeks.size() == 2; }));
  core->completeSeek(0);
  ASSERT_TRUE(heard->await(4));
  EXPECT_THAT(core->source("movie").seeks, ElementsAre(1000, 3000));
  EXPECT_TRUE(positionsGoOn("movie"));
  EXPECT_EQ(heard->count(4), 1u);
}

// A pause during a seek lets the source run on muted until the new picture is there, and only then
// stops it. Unmuting in between must not make that run audible; start() brings the sound back.
TEST_F(Session, GoesOnUnheardToTheSoughtPictureWhenItIsPausedOnTheWay) {
  play(kMovie);
  session.seekTo(60'000);
  session.pause();
  session.setAudioMute(false);
  EXPECT_TRUE(core->source("movie").playing);
  EXPECT_TRUE(isMuted("movie"));
  core->completeSeek(core->idOf("movie"));
  core->report(core->idOf("movie"), TYPE_MSG_BEGIN_PLAYBACK);
  ASSERT_TRUE(heard->await(4));
  EXPECT_FALSE(core->source("movie").playing);
  session.start();
  EXPECT_FALSE(isMuted("movie"));
}

// Running on muted is wrong in two cases: before the first picture, and when the target is so near
// the end, here 1000 ms, that the film could finish while it should be paused.
TEST_F(Session, PausesAtOnceDuringASeekThatCouldShowNothingOrEndTheFilm) {
  open(kMovie);
  ASSERT_TRUE(heard->await(1000));
  session.seekTo(60'000);
  session.pause();
  EXPECT_FALSE(isMuted("movie")) << "before the first picture";
  play(kMovie);
  session.seekTo(rig::ScriptedCore::kDurationMs - 1000);
  session.pause();
  EXPECT_FALSE(core->source("movie").playing);
}

// 701 begins a loading and 702 ends it. Giving up with 1003 is not final: a late 702 still brings
// 1004 and further positions.
TEST_F(Session, ForcesPlayAndThenGivesUpALoadingThatNeverEnds) {
  heard->switches = {{"cdn_timeout", "2"}};
  play(kMovie);
  core->report(0, 701);
  ASSERT_TRUE(heard->await(2004) && heard->await(1003));
  EXPECT_EQ(heard->all(2004)[0].ext1, 30020);
  EXPECT_THAT(heard->all(1003)[0].str, testing::HasSubstr("rangeDuration=600;impairmentPoint=0;"));
  core->report(0, 702);
  EXPECT_TRUE(heard->await(1004) && positionsGoOn("movie"));
}

// The movie is the first source and so has id 0, which must count as a valid id when it is
// resumed. Skipping with -1 drops the rest of the break too, so "second" leaves no source behind.
TEST_F(Session, ResumesTheMovieWithIdZeroAfterAFailedBreak) {
  play(kMovie);
  playBreak(entry("MID_AD", "first") + entry("MID_AD", "second"));
  fail("first", 13000);
  ASSERT_TRUE(heard->await(2200));
  EXPECT_FALSE(core->source("movie").playing);
  session.skipAd(-1);
  // There is no wait here: the movie must be playing by the time skipAd returns.
  EXPECT_TRUE(core->source("movie").playing);
  EXPECT_EQ(core->sourceCount(), 1u);
  EXPECT_TRUE(positionsGoOn("movie"));
}

// The break fails before the movie has started, which gives 2201 instead of the 2200 of a break
// within the movie. start() is not called, so skipAd itself has to start the movie.
TEST_F(Session, StartsTheMovieWhenABreakThatCameFirstFails) {
  session.setMidADDataSource((kHead + entry("MID_AD", "silent")).c_str(), {});
  open(kMovie);
  session.prepareMidAD();
  ASSERT_TRUE(heard->await(1000));
  fail("silent", 11010);
  ASSERT_TRUE(heard->await(2201));
  session.skipAd(-1);
  EXPECT_TRUE(core->source("movie").playing);
  EXPECT_TRUE(positionsGoOn("movie"));
}

// The backup takes the place of "first", and the break then goes on with "second". The 1013 totals
// are 1 for "first", 2 for the backup and 3 for "second"; the movie's return is the second 1017.
TEST_F(Session, ContinuesABreakThroughABackupAd) {
  play(kMovie);
  playBreak(entry("MID_AD", "first") + entry("MID_AD", "second"));
  session.playBackupAD("http://host/backup.mp4", 5);
  completeOnceHeard("backup", 1013, 2);
  completeOnceHeard("second", 1013, 3);
  ASSERT_TRUE(heard->await(1017, 2));
  EXPECT_TRUE(waitUntil([&] { return core->sourceCount() == 1; }));
}

TEST_F(Session, PlaysTheInterruptedAdOnWhenItsBackupFails) {
  heard->switches = {{"cdn_timeout_local_ad", "2"}};
  play(entry("PRE_AD", "pre") + kMovie, 1011);
  // Refused, failing to open, answering with an HTTP error, never answering.
  for (const auto& [name, error] :
       {std::pair{"refused", 0}, {"silent", 11010}, {"silent", 30000}, {"silent", 0}}) {
    session.playBackupAD((std::string("http://host/") + name).c_str(), 5);
    // With error 0 nothing is reported: the "refused" source needs no report, and the last
    // "silent" one has only the timeout to end it.
    if (error) fail(name, error);
    ASSERT_TRUE(waitUntil([&] { return core->source("pre").playing; })) << name << error;
    // The failed source must be gone, also because the next round can use the same name again.
    EXPECT_EQ(core->idOf(name), -1);
    EXPECT_TRUE(heard->await(1040, heard->count(1040) + 2));
  }
}

// The seek comes while the switch is under way. When the switch fails, the seek must not be lost
// with the new source but be made on the movie.
TEST_F(Session, MakesTheViewersSeekOnTheMovieWhenASwitchFails) {
  play(kMovie);
  session.switchDataSource("http://host/silent.mp4", {});
  session.seekTo(5000);
  fail("silent", 11300);
  ASSERT_TRUE(heard->await(1022));
  EXPECT_EQ(heard->all(1022)[0].str, "isSuccess=0;errorCode=11300;");
  EXPECT_TRUE(waitUntil([&] { return core->source("movie").seeks == std::vector{5000}; }));
  EXPECT_EQ(core->sourceCount(), 1u);
}

TEST_F(Session, EndsASwitchAtOnceWhenTheServerRefusesIt) {
  play(kMovie);
  session.pause();  // a paused switch never times out
  session.switchDataSource("http://host/silent.mp4", {});
  // As the timeout is ruled out, the 1022 awaited next can only come from this report.
  core->report(core->idOf("silent"), 320, 30000, makeParam(31404));
  ASSERT_TRUE(heard->await(1022));
  EXPECT_EQ(core->sourceCount(), 1u);
}

// The new source seeks to 5000 past the current position, and 330 tells where its key frame really
// lies. In the first round the target is 5000 and the key frame 3000, before it; in the second the
// target is 3000 + 5000 = 8000 and the key frame 3000 + 8000 = 11000, after it. The swap has to
// follow the key frame both times, not the target.
TEST_F(Session, SwapsAtTheKeyFrameWhereTheOtherQualityBegins) {
  play(kMovie);
  std::string shown = "movie";
  int position = 0;
  for (const int lead : {3000, 8000}) {
    const std::string other = "lead" + std::to_string(lead);
    session.switchDataSource(("http://host/" + other + ".mp4").c_str(), {});
    ASSERT_TRUE(
        waitUntil([&] { return core->source(other).seeks == std::vector{position + 5000}; }));
    position += lead;
    core->report(core->idOf(other), 330, position);
    core->completeSeek(core->idOf(other));
    core->moveTo(core->idOf(shown), position - 500);
    // Two more positions give the session time to see that it is still 500 short, so a swap made
    // too early would show in the next check.
    ASSERT_TRUE(heard->await(2000, heard->count(2000) + 2));
    ASSERT_FALSE(core->source(other).playing) << lead;
    core->moveTo(core->idOf(shown), position);
    ASSERT_TRUE(heard->await(1021, shown == "movie" ? 1 : 2));
    // The next round's target is counted from here, so the new source must stand at the position
    // where it took over.
    core->moveTo(core->idOf(other), position);
    shown = other;
  }
}

// The switch target is the movie's start time plus 5000, 90000 + 5000 = 95000, although the ad is
// still playing. The seek to 7000 is held until the ad completes, and only when it is done does
// the swap follow with 1021.
TEST_F(Session, LetsNeitherASwitchNorABreakPlayOverAPreAd) {
  play(entry("PRE_AD", "pre") + entry("START_TIME 90000", "movie"), 1011);
  session.switchDataSource("http://host/other.mp4", {});
  ASSERT_TRUE(waitUntil([&] { return core->source("other").seeks == std::vector{95'000}; }));
  core->completeSeek(core->idOf("other"));
  session.seekTo(7000);
  session.setMidADDataSource((kHead + entry("MID_AD", "break")).c_str(), {});
  session.prepareMidAD();
  session.playMidADConfirm(0, 0);
  ASSERT_TRUE(waitUntil([&] { return core->idOf("break") == -1; }));
  // Three more 1040 messages let time pass in which a swap or a held seek could wrongly happen.
  ASSERT_TRUE(heard->await(1040, heard->count(1040) + 3));
  EXPECT_EQ(core->source("other").seeks.size(), 1u);

  core->complete(core->idOf("pre"));
  ASSERT_TRUE(waitUntil([&] { return core->source("other").seeks.back() == 7000; }));
  core->completeSeek(core->idOf("other"));
  EXPECT_TRUE(heard->await(1021));
}

// No 701 or 702 comes between the loops, so positions must resume on the begin of playback alone.
TEST_F(Session, TellsPositionsAgainWhenALoopBeginsWithoutLoading) {
  play(kMovie);
  core->report(0, TYPE_MSG_PLAYBACK_LOOP_COMPLETE);
  core->report(0, TYPE_MSG_BEGIN_PLAYBACK);
  ASSERT_TRUE(heard->await(3200));
  EXPECT_TRUE(positionsGoOn("movie"));
}

TEST_F(Session, ReportsAMovieThatEndsFarTooEarlyAsAnError) {
  play(kMovie);
  core->moveTo(0, 30'000);
  // The completion is delivered straight to the listener interface while the position stands at
  // 30000, so the session has to judge the end by the position.
  static_cast<corvaplayer::OnCompletionListener&>(session).onCompletion(core, 0);
  ASSERT_TRUE(heard->await(1023));
  EXPECT_EQ(heard->all(1023)[0].ext1, 14001);
  EXPECT_EQ(heard->count(1001), 0u);
}

TEST_F(Session, TakesACachedSourceOnlyForItsOwnAddress) {
  session.addDataSource("http://host/10.mp4", {});
  ASSERT_TRUE(waitUntil([&] { return core->sourceCount() == 1; }));
  session.setDataSource("http://host/1", {});
  EXPECT_EQ(core->sourceCount(), 2u);
  session.stop(false);
  session.setDataSource("http://host/10.mp4", {});
  EXPECT_EQ(core->sourceCount(), 1u);
  session.stop(false);
  EXPECT_EQ(core->sourceCount(), 0u);
}

TEST_F(Session, DoesNotHearThePlayersOfTheViewingBefore) {
  open(entry("PRE_VIPAD", "silent") + entry("FIRST_SLICE", "slice") + entry("", "old"));
  // The id is taken before stop, while the source can still be found by name. The late 14000 would
  // be heard as 1023 if it were taken for the new viewing's.
  const int old = core->idOf("old");
  session.stop(true);
  core->report(old, 320, 14000);
  play(kMovie);
  EXPECT_TRUE(positionsGoOn("movie"));
  EXPECT_EQ(heard->count(1023), 0u);
  EXPECT_TRUE(waitUntil([&] { return core->sourceCount() == 1; }));
}

// A source added while "next" plays must not be taken as its successor: the session ends with
// 1019, and the total of 1017 stays at 3.
TEST_F(Session, GoesFromAnAdjectiveVideoToTheNextAndEndsThere) {
  play(kMovie);
  session.setAjectiveVideo("http://host/other.mp4", {{"isLiveSource", "1"}}, "http://host/next.mp4",
                           {{"isLiveSource", "1"}});
  completeOnceHeard("other", 1017, 2);
  ASSERT_TRUE(heard->await(1017, 3));
  session.addDataSource("http://host/episode.mp4", {});
  ASSERT_TRUE(waitUntil([&] { return core->idOf("episode") >= 0; }));
  core->complete(core->idOf("next"));
  EXPECT_TRUE(heard->await(1019));
  EXPECT_EQ(heard->count(1017), 3u);
}

// Only the first semicolon separates the key from the value; splitting at each one would cut the
// path to "/films/a".
TEST_F(Session, LoadsSubtitlesWhosePathHasASemicolon) {
  play(kMovie);
  session.setPlaybackParam(600, "subtitlePath;/films/a;b.srt");
  EXPECT_STREQ(core->source("movie").parameters[3303].getString(2), "/films/a;b.srt");
}

// A path of 512 characters is refused with -1. The clip's source gets no volume parameter 3004
// although the session has a volume, and it makes the seek to 2000 itself, while the viewer's
// later seek to 77 goes to the movie.
TEST_F(Session, RecordsAClipOnASilentPlayerOfItsOwn) {
  session.setVolume(1);
  play(kMovie);
  EXPECT_EQ(
      session.screenShotMultiFramesBegin(std::string(512, 'x').c_str(), 64, 36, nullptr, 0, 9, 1),
      -1);
  ASSERT_EQ(
      session.screenShotMultiFramesBegin("/clip", 64, 36, "http://host/shot.mp4", 2000, 5000, 1),
      0);
  ASSERT_TRUE(waitUntil([&] { return core->source("shot").parameters.contains(2102); }));
  EXPECT_FALSE(core->source("shot").parameters.contains(3004));
  EXPECT_EQ(session.screenShotFramesEnd(3, 1, 0, 0, 0, 0, 0, 0, nullptr, 0, 0, 0, 0), 0);
  EXPECT_THAT(core->source("shot").seeks, ElementsAre(2000));
  core->report(core->idOf("shot"), 320, 15403, makeParam(7));
  ASSERT_TRUE(heard->await(3005));
  EXPECT_TRUE(waitUntil([&] { return core->sourceCount() == 1; }));
  session.seekTo(77);
  EXPECT_THAT(core->source("movie").seeks, ElementsAre(77));
}

TEST_F(Session, PassesTheCoresReportsOnAsText) {
  play(kMovie);
  const struct {
    int what, extra;
    Param param;
    int message;
    const char* text;
  } cases[] = {
      {304, 420, makeParam(1, int64_t{5000}, 0, "u"), 2010, "fileFormat=0;url=u"},
      {304, 422, makeParam(1, int64_t{5000}, "v", "c"), 2014, "vid=v;ccode=c"},
      {320, 1002, makeParam(0, "1.2.3.4", "dns"), 2009,
       "CDNIP_STR=1.2.3.4;CDNIP=1.2.3.4;HTTPDNS=dns;"},
      {320, 1005, makeParam(3, 1, "u"), 2400, "URL=u;isCDN=p2p;"},
      {320, 1030, makeParam(404, "u"), 950, "URL=u;errorCode=404;"},
      {320, 14000, makeParam(-5), 1023, "-5;0;0;http://host/movie.mp4"},
  };
  // Each row compares the first message of its number, so a new row needs a message number that no
  // earlier row or play() has brought.
  for (const auto& c : cases) {
    core->report(0, c.what, c.extra, c.param);
    ASSERT_TRUE(heard->await(c.message));
    EXPECT_EQ(heard->all(c.message)[0].str, c.text);
  }
}

}  // namespace
}  // namespace MirvoPlayerNS
