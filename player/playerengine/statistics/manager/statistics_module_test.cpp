// Scripted plays, and the records that they leave.

#include "player/playerengine/statistics/manager/statistics_module.h"

#include <gmock/gmock.h>

#include <QTest>

#include "player/playerengine/base/controller.h"
#include "player/playerengine/base/engine_codes.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/statistics/playlink/playlink_manager.h"
#include "sdk/http/http_client.h"
#include "tests/statistics_rig/statistics_rig.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace support;

// Stands in for both the play state and the core player, so a test can drive the module by hand
// with no real engine behind it.
struct Stage : MXEnginePlayState, MXEngineCoreReadings {
  // The controller must know its player before the module is installed, because the module is
  // handed that controller. Entering the requesting state then opens the play. The field needs its
  // class name since the method quality() below hides it.
  Stage() {
    vid = "film";
    MXEnginePlayState::quality = "mp4";
    controller.player = this;
    controller.installModule(module);
    enter(kStateRequesting);
  }
  // The body runs before the members are destroyed, so the temporary home still exists here.
  ~Stage() override { resetDiagnosis(); }

  MXEngineCoreReadings* player() override { return this; }
  uint64_t quality() const override { return 3; }
  // In seconds: the end record of an ordinary play shows it as 90'000 milliseconds, that of a live
  // play as 0.
  double tailDuration() const override { return 90; }
  QVariantMap getVideoInformation() const override { return {{"videoFrameRate", "25"}}; }

  void enter(const QString& to, const QVariantMap& info = {}) {
    // The exchange stores the new state and yields the old one, so a test names just the state to
    // enter and the chain of states stays unbroken.
    module->moduleControllerPlayerStateSwitchTo(&controller, to, std::exchange(state, to), info);
  }
  void prepare() {
    // Set before the states are entered, so that the psid is there for the records; the stall test
    // finds "p1" again.
    upsInfo = {{"ups", QVariantMap{{"psid", "p1"}}}};
    for (const QString& to : {kStateVideoInfoReady, kStateAssetReady, kStatePrepared}) enter(to);
  }
  void start() {
    prepare();
    enter(kStateVideoPlaying);
  }
  // Takes the dictionary by value, so adding the code leaves the caller's table row unchanged.
  // Going back to the initial state is what ends the play.
  void end(int code, QVariantMap info = {}) {
    info["ErrorCode"] = code;
    enter(kStateInitial, info);
  }
  void stall(int milliseconds) {
    module->enginePlayerCorvaCoreStartLoading(this, {{"param", 0}});
    // Waits with the event loop running, so the module's timers can fire; a plain sleep would hold
    // them back. With 0 the loading ends before the loop gets a turn.
    if (milliseconds > 0) QTest::qWait(milliseconds);
    module->enginePlayerCorvaCoreEndLoading(this, {{"param", 0}});
  }

  // Declared first, so the temporary home is there before the controller and the module are built
  // and goes after them.
  const TempHome home;
  QString state = kStateInitial;
  MXEngineController controller{{}};
  const std::shared_ptr<NPVIzudirEngineStatisticsModule> module =
      std::make_shared<NPVIzudirEngineStatisticsModule>();
};

// Ends with a space and kEnd does not, so the pieces join into the same form as story().
const std::string kBegin = "onePlay:begin beforePlay ";
const std::string kEnd = "onePlay:end playing playAbnormalSummary";

std::string story() { return commitNames().join(' ').toStdString(); }
// With no such commit the index is -1, for which value() gives a default Commit instead of reading
// out of bounds.
Commit last(const char* name) { return commits(name).value(commits(name).size() - 1); }

// Status 404 becomes 20000 + 404 = 20404, and from {1009, 12010, 5} the second entry names the
// point. A failure before the start is reported ahead of onePlay:begin; after the start that
// record is already out, so the failure comes later and takes the place of the plain "playing". An
// end that leads to a replay leaves no onePlay:end.
TEST(StatisticsModule, EachEndLeavesItsPoints) {
  const http::Error notFound{.code = http::kBadStatus, .userInfo = {{"status", 404}}};
  const QVariantMap decodingFailed = {{"ErrorInfo", QVariantList{1009, 12010, 5}}};
  const struct {
    bool started;
    int code;
    QVariantMap info;
    std::string points;
  } cases[] = {
      {true, 100, {}, kBegin + kEnd},
      {false, 101, {}, "onePlay:begin beforePlay"},
      {false,
       400,
       {{"UPSErrorInfo", QVariant::fromValue(notFound)}},
       "beforePlay:20404 onePlay:begin"},
      {false, -6001, {}, "beforePlay:26001 onePlay:begin beforePlay"},
      {false, -2002, {}, "onePlay:begin beforePlay"},
      {false, 1009, decodingFailed, "beforePlay:12010 onePlay:begin"},
      {true, 1009, decodingFailed, kBegin + "playing:12010 onePlay:end playAbnormalSummary"},
      {true, 1006, {{"errorHandleType", "replay"}}, "onePlay:begin beforePlay"},
  };
  for (const auto& row : cases) {
    Stage stage;
    if (row.started) stage.start();
    stage.end(row.code, row.info);
    EXPECT_EQ(story(), row.points) << row.code;
    // A play that never reached the playing state has no begin stage, hence the -1 of an unknown
    // measure.
    EXPECT_EQ(last("onePlay:begin").number("beginStage"), row.started ? 2 : -1);
    EXPECT_EQ(last("onePlay:begin").text("videoFormat"), row.started ? "超清" : "高清");
  }
}

// The same error ends a network play and a local one. Both leave the playing:12010 record, but
// just the network play may mark an entry of the shared playlink manager with an error date.
TEST(StatisticsModule, ADamagedLocalFileIsNoFailureOfTheNetwork) {
  const MadeUpPings pings;
  for (const bool isLocal : {false, true}) {
    Stage stage;
    // Clears what the previous round left in shared state, so that an old error date cannot
    // satisfy the check below.
    resetDiagnosis();
    stage.isLocalPlay = isLocal;
    MXPlaylinkManager::sharedInstance()->playlinkUpdateUPSInfo({.vid = "film"});
    stage.start();
    stage.end(1006, {{"ErrorInfo", QVariantList{1006, 12010, 5}}});
    EXPECT_EQ(last("playing:12010").text("playWay"), isLocal ? "local" : "net");
    EXPECT_EQ(std::ranges::any_of(MXPlaylinkManager::sharedInstance()->errorArray,
                                  [](auto& entry) { return entry.errorDate.isValid(); }),
              !isLocal);
  }
}

// Three loadings: one of 0 ms that leaves nothing, one of 500 ms that leaves startLoading and
// impairment, and one still open at the end that must stay silent.
TEST(StatisticsModule, OnlyALongLoadingIsAStallAndNoneIsReportedAfterTheEnd) {
  Stage stage;
  stage.start();
  stage.module->enginePlayerCorvaCoreStatisticsDataProcess(
      &stage, {{"msgId", "1004"}, {"paramStr", "netSpeed=12.5;loadingState=1;other=2"}});
  stage.stall(0);
  stage.stall(500);
  stage.module->enginePlayerCorvaCoreStartLoading(&stage, {{"param", 0}});
  stage.end(101);
  // Gives a timer left running by the open loading time to fire, which would show up in the story.
  QTest::qWait(200);
  EXPECT_EQ(story(), kBegin + "startLoading impairment " + kEnd);
  const Commit stall = last("impairment");
  // Ten milliseconds of slack below the 500 waited, as timers are not exact.
  EXPECT_GE(stall.number("impairmentDuration"), 490);
  EXPECT_EQ(stall.number("netSpeed"), 12.5);
  // Three texts in a row: loadingState "1", "missing" because "other" is no key of this point, and
  // psid "p1".
  EXPECT_EQ(stall.text("loadingState") + stall.text("other") + stall.text("psid"), "1missingp1");
  const Commit end = last("onePlay:end");
  EXPECT_EQ(end.number("impairmentFrequency"), 1);
  EXPECT_EQ(end.number("impairmentDuration"), stall.number("impairmentDuration"));
  EXPECT_EQ(end.number("videoPlayDuration"), 90'000);
  EXPECT_EQ(end.number("videoFrameRate"), 25);
  // Two texts joined, VPMIndex "4" and isFirstPlay "0", not the number forty.
  EXPECT_EQ(end.text("VPMIndex") + end.text("isFirstPlay"), "40");
}

// The seek gives type 2, from 12.3456 s, rounded to 12346 ms, to 60000 ms, with -1 for the success
// that it does not state. The quality switch gives type 0, from "mp4" to "hd3" under their display
// names, and 1 for success.
TEST(StatisticsModule, ASeekAndASwitchOfQualityAreChangesButOneOfLanguageIsNot) {
  Stage stage;
  stage.start();
  stage.currentTime = 12.3456;
  stage.seekGoalTime = 60;
  stage.module->playerStartSeekWithExtraInfo({});
  stage.module->playerEndSeekWithUserAction("waiting", {});
  // A second end after a single start; one change and a seekCount of 1 are still expected.
  stage.module->playerEndSeekWithUserAction("tune", {});
  for (const char* type : {"SwitchQuality", "SwitchLanguage"}) {
    stage.enter(kStateQualitySwitching);
    stage.enter(
        kStateVideoPlaying,
        {{"switchType", type}, {"lastQuality", "mp4"}, {"quality", "hd3"}, {"succeed", true}});
  }
  stage.end(101);
  QStringList changes;
  for (const Commit& change : commits("oneChange")) {
    for (const char* key : {"changeType", "changeStateBefore", "changeStateAfter", "isSuccess"}) {
      changes << change.text(key);
    }
  }
  EXPECT_EQ(changes.join(' ').toStdString(), "2 12346 60000 -1 0 高清 1080P 1");
  EXPECT_EQ(last("onePlay:end").number("seekCount"), 1);
  EXPECT_EQ(last("onePlay:end").number("switchCount"), 1);
}

// Stalls during an advertisement must appear as adImpairment and not as impairment. The two shows
// stall for 150 ms each, so their total is checked against 290, which is 300 less some slack. The
// second also ends with an error, whose second entry, 11000, becomes the errorCode of adError.
TEST(StatisticsModule, TwoPreRollsAddUpAndTheirStallsAreNotTheFeatures) {
  Stage stage;
  stage.prepare();
  stage.enter(kStateAdvPlaying);
  for (const int index : {0, 1}) {
    stage.module->moduleControllerStartPlayWithType(&stage.controller, 70, index, {});
    stage.stall(150);
    QVariantMap info = {{"isFinished", true}};
    if (index == 1) info.insert({{"isStopAdFlag", true}, {"ErrorInfo", QVariantList{1002, 11000}}});
    stage.module->moduleControllerEndPlayWithType(&stage.controller, 70, index, info);
  }
  // The feature begins here, which is why the advertisement records stand before onePlay:begin in
  // the story.
  stage.enter(kStateVideoPlaying);
  stage.end(100);
  const std::string ad = "adPlay playVipOpScene adImpairment ";
  EXPECT_EQ(story(), ad + ad + "adError " + kBegin + kEnd);
  EXPECT_EQ(last("adError").text("errorCode"), "11000");
  EXPECT_GE(last("onePlay:end").number("adPlayDuration"), 290);
  EXPECT_EQ(last("onePlay:end").text("beforeDurationAdtype"), "视频");
}

// The show of type 71 must leave no record at all. The values come from liveVpmDic, where the text
// "7" turns into the measure 7, while the psid set by prepare() is not used and reads -1.
TEST(StatisticsModule, ALivePlayIsDescribedByItsConfigurationAndHasNoAdvertisements) {
  Stage stage;
  stage.isLivePlay = true;
  stage.controller.configuration.liveVpmDic = {
      {"vid", "room"}, {"liveUrl", "http://live/a"}, {"cdnType", "edge"}, {"p2pCode", "7"}};
  stage.module->moduleControllerStartPlayWithType(&stage.controller, 71, 0, {});
  stage.module->moduleControllerEndPlayWithType(&stage.controller, 71, 0, {{"isFinished", true}});
  stage.start();
  stage.end(101);
  EXPECT_EQ(story(), kBegin + kEnd);
  const Commit end = last("onePlay:end");
  QStringList texts;
  for (const char* key : {"mediaType", "vid", "URL", "isCDN", "psid"}) texts << end.text(key);
  EXPECT_EQ(texts.join(' ').toStdString(), "1 room http://live/a edge -1");
  EXPECT_EQ(end.number("p2pCode"), 7);
  EXPECT_EQ(end.number("videoPlayDuration"), 0);
}

TEST(StatisticsModule, TheDolbyTimeIsTheLongestStretchInSuchAQuality) {
  Stage stage;
  stage.start();
  const auto switchQuality = [&stage](const char* from, const char* to) {
    stage.enter(kStateQualitySwitching);
    stage.enter(kStateVideoPlaying, {{"lastQuality", from}, {"quality", to}, {"succeed", true}});
  };
  // The short stretch comes second: if the last one replaced the longest, the time would fall to
  // about 0 and miss the 90 expected.
  for (const int milliseconds : {100, 0}) {
    switchQuality("hd2", "db");
    QTest::qWait(milliseconds);
    switchQuality("db", "hd2");
  }
  stage.end(101);
  EXPECT_GE(last("onePlay:end").number("DolbyTime"), 90);
  EXPECT_LE(last("onePlay:end").number("DolbyTime"), last("onePlay:end").number("duration"));
}

}  // namespace
