// The facade's rules, on scheme players that do only what the test tells them.

#include <gmock/gmock.h>

#include <QTest>

#include "player/playercore/contracts/casting_player.h"
#include "player/playercore/contracts/core_messages.h"
#include "player/playercore/contracts/scheme_player_delegate.h"
#include "player/playercore/support/host.h"
#include "tests/player_rig/player_rig.h"

namespace {

using namespace support;
using Delegate = MXCoreSchemePlayerDelegate;

// Several rounds, because handled messages queue further work: a stop message asks for a restart,
// which itself runs from the queue.
void runQueuedWork() {
  for (int round = 0; round < 5; ++round) QCoreApplication::processEvents();
}

// A scheme player without any playback of its own. It writes the facade's calls into calls as
// text, so a test can compare their order, and it reports events just when the test posts them.
struct ScriptedPlayer : MXCoreCastingPlayer {
  // Through the way that the facade has chosen.
  template <class News, class... Arguments>
  void post(News news, Arguments... arguments) {
    // The arguments are captured by value, since sendAction may run the action after post has
    // returned.
    const auto action = [=, this](Delegate& to) { (to.*news)(this, arguments...); };
    delegate ? action(*delegate.get()) : notifyDelegate->sendAction(this, action);
  }

  void resetWithPlayerItem(const MXCoreSchemePlayerItem& next, uint64_t) override {
    ++resetCount;
    item = next;
    // A play whose item has pre-roll URLs begins in the advertisement, any other in the feature.
    // Tests that need another state overwrite showType afterwards.
    showType = item.preAdURLs.isEmpty() ? kShowFeature : kShowPreAd;
  }
  // Lets the facade keep this object for the next play, which the tests check through made.
  bool isReusable() const override { return true; }
  uint64_t currentShowType() const override { return showType; }
  double duration() override { return length; }
  // A fixed position, so that the return from a cast has a predictable result: 42 on the device
  // plus a headVideoTime of 10 gives the expected "seek 52".
  double currentTime() const override { return 42; }
  void prepare() override { calls << "prepare"; }
  void play() override { calls << "play"; }
  void pause() override { calls << "pause"; }
  using MXCoreCastingPlayer::seekToTime;
  void seekToTime(double time) override { calls << QString("seek %1").arg(time); }
  bool addPostAdURLItems(const MXCoreURLItems&) override { return true; }
  std::optional<QVariant> sendMessage(const QString& name, const QVariantMap& info) override {
    // The value is looked up under the message's own name, so a message is recorded as, for
    // example, "MXMsgEndBufferPosition 510000".
    calls << name + ' ' + QString::number(info.value(name).toLongLong());
    return QVariant();
  }
  // Reports success at once, so a cast has begun by the time this call returns.
  void playWithUrl(const QString& url, const QVariantMap&, const QVariantMap&, double start,
                   double end, const SuccessBlock& done) override {
    calls << QString("%1 from %2 to %3").arg(url).arg(start).arg(end);
    done(true);
  }
  void stopEx(bool) override {}

  MXCoreSchemePlayerItem item;
  uint64_t showType = kShowFeature;
  double length = 600;
  QStringList calls;
};

// A facade with a journal as its delegate, a scripted scheme player and an item of 600 seconds in
// four qualities. The maker it installs is static and captures this stage, so two stages must not
// live at the same time, and the destructor takes the maker back.
struct Stage {
  Stage() {
    MXCorePlayer::schemePlayerMaker = [this](const MXCoreSchemePlayerItem& first, uint64_t kind) {
      scheme = std::make_shared<ScriptedPlayer>();
      scheme->resetWithPlayerItem(first, kind);
      // Counts the players built. A reused player leaves it unchanged, while a move to another
      // scheme raises it.
      ++made;
      return scheme;
    };
    for (const uint64_t quality : {3, 4, 6, 7}) {
      item->slices[quality] = urlItem(QString("q%1").arg(quality), 600);
    }
    player.delegate = &journal;
  }
  ~Stage() { MXCorePlayer::schemePlayerMaker = nullptr; }

  void play(uint64_t kind = kSchemeSoftwareDecoding) {
    player.playWithItem(item, kind, kQualityHd2, true, false, false);
  }
  template <class... Arguments>
  void tell(Arguments... arguments) {
    scheme->post(arguments...);
    runQueuedWork();
  }
  // Brings a play to the running feature in the order the relay needs: positions that arrive
  // before the feature's start are not passed on. The position must be above 0, or it is ignored.
  void start(double position = 100) {
    tell(&Delegate::schemePlayerPrepareDone);
    tell(&Delegate::schemePlayerStartPlayVideoWithType, kShowFeature, 0);
    tell(&Delegate::schemePlayerUpdateVideoCurrentTime, position, 0);
  }
  void fail(uint64_t code) { tell(&Delegate::schemePlayerStopWithErrorCode, code, QVariantList()); }

  const std::shared_ptr<ItemInQualities> item = std::make_shared<ItemInQualities>();
  std::shared_ptr<ScriptedPlayer> scheme;
  int made = 0;
  EventJournal journal;
  // Declared last and therefore destroyed first, while the journal it points to still exists.
  MXCorePlayer player;
};

class Facade : public testing::Test, public Stage {};

// The feature has started at position 100 before showType is overwritten, so no advertisement
// index is set. That is why the pre-roll row expects "adStop 2" without a finish, while the
// mid-roll and post-roll rows expect both. The pre-roll restarts at the item's own start time 0,
// the others at 100. A failing post-roll ends as a completed play, code 100.
TEST(FacadeRules, AFailureRestartsOrEndsThePlayByWhatIsShowing) {
  const struct {
    uint64_t showType;
    uint64_t code;
    const char* told;
    int restartsAt;  // -1: no restart
  } cases[] = {
      {kShowFeature, kStopNetworkError, "stop 1008", -1},
      {kShowFeature, kStopSeekError, "", 100},
      {kShowFeature, kStopMidAdError, "", 100},
      {kShowPreAd, kStopPlayError, "adStop 2", 0},
      {kShowVipPreAd, kStopPlayError, "stop 1002", -1},
      {kShowMidAd, kStopMidAdError, "adStop 4, finish 4", 100},
      {kShowPostAd, kStopNetworkError, "adStop 5, finish 5, stop 100", -1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.told);
    Stage stage;
    stage.play();
    stage.start();
    stage.scheme->showType = c.showType;
    // One fault, two messages.
    stage.scheme->post(&Delegate::schemePlayerStopWithErrorCode, c.code, QVariantList());
    // Both messages are handled before the queued restart runs, so the second one must be
    // swallowed for the journal and the count of preparations to match.
    stage.fail(c.code);
    EXPECT_EQ(stage.journal.only({"adStop", "finish", "stop"}), c.told);
    // The play itself prepares once, so a second "prepare" is the restart.
    const bool restarted = stage.scheme->calls.count("prepare") == 2;
    EXPECT_EQ(restarted ? stage.scheme->item.startTime : -1, c.restartsAt);
  }
}

// Two failures are answered with a restart without the delegate hearing of a stop, and the third
// ends the play with its own code. No position is reported in between, as that would set the count
// of seek errors back to 0.
TEST(FacadeRules, RestartsThatDoNotHelpEndAfterTheSecond) {
  for (const auto& [kind, code] : {std::pair(kSchemeSoftwareDecoding, kStopSeekError),
                                   std::pair(kSchemePlatformPlayer, kStopPrepareError)}) {
    Stage stage;
    stage.play(kind);
    stage.fail(code);
    stage.fail(code);
    EXPECT_EQ(stage.journal.only({"stop"}), "");
    stage.fail(code);
    EXPECT_EQ(stage.journal.only({"stop"}), "stop " + std::to_string(code));
  }
}

// With head 120 and tail 500, a start at 30 moves to 120, and 300 stays. 12.9 loses its fraction.
// 595 of 600 is too near the end and becomes 0, and 495 is too near the tail and becomes 120. With
// length 0 there is no end to compare with, so 50 stays.
TEST(FacadeRules, ThePlayStartsAfterTheCreditsAndNotJustBeforeTheEnd) {
  const struct {
    double length, startTime;
    bool skips;
    int expected;
  } cases[] = {{600, 12.9, false, 12}, {600, 30, true, 120},  {600, 300, true, 300},
               {600, 595, false, 0},   {600, 495, true, 120}, {0, 50, false, 50}};
  for (const auto& c : cases) {
    Stage stage;
    stage.item->slices[kQualityHd2].first()->seconds = c.length;
    stage.item->startTime = c.startTime;
    stage.item->head = 120;
    stage.item->tail = 500;
    stage.player.enableSkip = c.skips;
    stage.play();
    EXPECT_EQ(stage.scheme->item.startTime, c.expected) << c.startTime;
  }
}

// The scheme player still shows the pre-roll of the first play when the second finds no streams.
// Handled as an ordinary failure, that would give an "adStop" and a restart, so the test expects a
// single stop and no second "prepare".
TEST_F(Facade, AQualityWithoutStreamsStopsOnceAlsoDuringAnAdvertisement) {
  item->preAdURLs = urlItem("ad", 5);
  play();
  item->slices.clear();
  play();
  runQueuedWork();
  EXPECT_EQ(journal.only({"stop", "adStop"}), "stop 1002");
  EXPECT_EQ(scheme->calls.count("prepare"), 1);
}

TEST_F(Facade, NeitherALateStopNorARestartReachesTheNextPlay) {
  play();
  start();
  // Posted without running the queue, so the message is still on its way when the next play
  // begins.
  scheme->post(&Delegate::schemePlayerStopWithErrorCode, kStopCompleted, QVariantList());
  play();
  runQueuedWork();
  EXPECT_EQ(made, 1);
  EXPECT_EQ(journal.only({"stop"}), "");

  scheme->showType = kShowPreAd;
  // The delegate stops the play while it is being told of the failed advertisement. The restart
  // already in the queue must then fall away, which leaves the two preparations of the two plays.
  journal.onEvent = [&](const QString&) { player.stop(); };
  fail(kStopPlayError);
  EXPECT_EQ(scheme->calls.count("prepare"), 2);
}

TEST_F(Facade, APlayBegunInsideTheStopKeepsItsOwnFailureCallback) {
  QStringList told;
  const auto playAs = [&](const char* name) {
    // The name is captured by value because the callback outlives this call of playAs.
    player.playWithItem(item, 0, kQualityHd2, true, false, false, {},
                        [&, name](uint64_t) { told << name; });
  };
  playAs("first");
  journal.onEvent = [&](const QString&) { playAs("second"); };
  fail(kStopCompleted);
  EXPECT_EQ(told, QStringList{"first"});
  // The release queued by the first play's end must find the second play running and leave its
  // player alone.
  EXPECT_NE(player.internalPlayer(), nullptr);
}

TEST_F(Facade, APauseAndASeekBeforeThePreparationAreMadeUpFor) {
  std::optional<bool> plays;
  player.playWithItem(item, 0, kQualityHd2, true, false, false, [&](bool on) { plays = on; });
  player.pause();
  player.seekToTime(30);
  // Drops what the play recorded so far, so the comparison covers just what the end of the
  // preparation sets off.
  scheme->calls.clear();
  tell(&Delegate::schemePlayerPrepareDone);
  EXPECT_EQ(scheme->calls, QStringList({"seek 30", "pause"}));
  EXPECT_EQ(plays, false);
}

// The buffer end is sent in milliseconds: 510000 is 10 seconds past the tail of 500, and 600000 is
// the full length. With a post-roll, a seek to the tail becomes a seek to the real end, so that
// the scheme player can go on to the advertisement. Without one, position 500 completes the play
// with code 100.
TEST_F(Facade, SkippedCreditsEndThePlayOrLeadToThePostRoll) {
  const RemoteSwitches switches({{"player_new_core", QVariantMap{{"cache_skip_video_tail", "1"}}}});
  item->tail = 500;
  player.enableSkip = true;
  play();
  start();
  EXPECT_THAT(scheme->calls, testing::Contains("MXMsgEndBufferPosition 510000"));
  player.addPostAdURLItems(urlItem("ad", 5));
  player.seekToTime(500);
  EXPECT_EQ(scheme->calls.last(2), QStringList({"MXMsgEndBufferPosition 600000", "seek 600"}));
  play();
  start(500);
  EXPECT_EQ(journal.only({"stop"}), "stop 100");
}

TEST_F(Facade, APlayThatBeginsWhileASeekTellsOfTheEndIsNeitherSoughtNorEnded) {
  struct Restarter : EventJournal {
    void corePlayerUpdateVideoCurrentTime(MXCorePlayer*, double, double) override {
      // The function is taken out before it is called, so positions told during the new play do
      // not start yet another.
      if (restart) std::exchange(restart, {})();
    }
    std::function<void()> restart;
  } listener;
  player.delegate = &listener;
  // Covers both ways to end a feature, the seek to its real end and the stop.
  for (const bool hasPostRoll : {true, false}) {
    play();
    start();
    if (hasPostRoll) player.addPostAdURLItems(urlItem("ad", 5));
    scheme->calls.clear();
    listener.restart = [&] { play(); };
    player.seekToTime(600);
    runQueuedWork();
    EXPECT_EQ(scheme->calls, QStringList("prepare"));
    EXPECT_EQ(listener.only({"stop"}), "");
  }
}

// In the journal the second number is the way of switching, 0 for immediate and 1 for smooth.
// "prepared" appears once, as preparations for a switch are not told. The last switch stays within
// the scheme and begins smoothly, then the seek turns it into an immediate one at 50. Three
// players are made: software, platform and software again.
TEST_F(Facade, AnAtmosQualityMovesToThePlatformSchemeAndBackAtTheSamePosition) {
  play();
  start();
  player.setQuality(kQualityDolby);
  EXPECT_EQ(player.scheme(), kSchemePlatformPlayer);
  EXPECT_EQ(scheme->item.startTime, 100);
  start(200);
  player.setQuality(kQualityHd3);
  EXPECT_EQ(player.scheme(), kSchemeSoftwareDecoding);
  EXPECT_EQ(scheme->item.startTime, 200);
  start();
  player.setQuality(kQualityHd2);
  player.seekToTime(50);  // gives the smooth switch up
  EXPECT_EQ(scheme->item.startTime, 50);
  EXPECT_EQ(journal.only({"prepared", "will", "did"}),
            "prepared, will 6 0, did 6 0, will 4 0, did 4 0, will 3 1, will 3 0");
  EXPECT_EQ(made, 3);
}

TEST_F(Facade, ACastAskedForInAnAdvertisementBeginsWithTheFeatureAndComesBack) {
  const auto device = std::make_shared<ScriptedPlayer>();
  PlayerHost::change([&](PlayerHost& host) { host.makeCastingPlayer = [=] { return device; }; });
  item->startTime = 300;
  item->headVideoTime = 10;
  item->tailVideoTime = 20;
  play();
  player.startAirPlayOnDeviceInfo({{"from_src", "ad"}});
  EXPECT_TRUE(player.isAirPlaying());
  EXPECT_EQ(device->calls, QStringList());
  start();
  // The feature's start at 300 becomes 290 without the head of 10, and the end is 600 less 10 and
  // 20, so 570. The cast begins in the work queued by the feature's start, before start() reports
  // position 100.
  EXPECT_EQ(device->calls, QStringList{"q3 from 290 to 570"});
  EXPECT_EQ(player.internalPlayer(), device.get());

  player.stopAirPlayBackToPlayer();
  EXPECT_EQ(scheme->calls.last(2), QStringList({"play", "seek 52"}));
  EXPECT_EQ(journal.only({"cast", "stop"}), "cast 1");
  // The host's settings outlive this test, so the device has to be taken out again.
  PlayerHost::change([](PlayerHost& host) { host.makeCastingPlayer = nullptr; });
}

}  // namespace
