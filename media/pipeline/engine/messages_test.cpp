// What the engine makes of its graph's messages.

#include <gmock/gmock.h>

#include "media/pipeline/engine/message_items.h"
#include "tests/engine_rig/engine_rig.h"
#include "tests/support/wait_until.h"

using support::waitUntil;

namespace {

// Starts each test with a film already playing, long enough at 100000 units that it does not end
// while a test waits.
class PlayingEngine : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(rig.Play(film)); }

  // Asks for the real state. It can differ from rig.State(), which shows a buffering engine as
  // started.
  bool Runs() const { return rig->CheckState(EPB_STATE_STARTED) == ME_OK; }
  bool Shows(int32_t picture) const {
    return waitUntil([&] { return std::ranges::count(film.Numbers(MEDIA_VIDEO), picture) > 0; });
  }
  // Counts from the newest picture at the time of the call: if that was 40, it waits for 43.
  bool PlaysOn() const { return Shows(film.Numbers(MEDIA_VIDEO).back() + 3); }
  // The sender travels as a bare pointer in cp_extra, here the module that the graph is using as
  // sourcer.
  void DeliverFromSourcer(SMsg msg) {
    msg.cp_extra = rig.Module(KIND_SOURCER, MEDIA_VIDEO).get();
    rig.Deliver(std::move(msg));
  }
  void RequestAdapt(ModuleKind kind) {
    SMsg adapt(MSG_PROCESS_ADAPT);
    adapt.param.setPointer<IObject>("The module which post msg",
                                    rig.Module(kind, MEDIA_VIDEO).get());
    DeliverFromSourcer(std::move(adapt));
  }

  // Declared before the rig, so it is destroyed after it and outlives the engine that plays it.
  FakeFilm film{{.units = 100000}};
  EngineRig rig;
};

TEST_F(PlayingEngine, BuffersWithoutLookingPausedAndPlaysOnAfterwards) {
  // A buffer done without an underflow before it has nothing to end and must not be passed on.
  rig.Deliver(SMsg(MSG_DATASOURCE_BUFFERDONE));
  EXPECT_TRUE(rig.Reports(MSG_DATASOURCE_BUFFERDONE).empty());

  rig.Deliver(SMsg(MSG_DATASOURCE_UNDERFLOW));
  EXPECT_EQ(rig.Reports(MSG_DATASOURCE_UNDERFLOW).size(), 1u);
  // Inside, the engine has paused, yet the next line sees it as started, because no one asked for
  // a pause.
  EXPECT_FALSE(Runs());
  EXPECT_EQ(rig.State(), EPB_STATE_STARTED);

  rig.Deliver(SMsg(MSG_DATASOURCE_BUFFERDONE));
  EXPECT_EQ(rig.Reports(MSG_DATASOURCE_BUFFERDONE).size(), 1u);
  EXPECT_TRUE(PlaysOn());
}

TEST_F(PlayingEngine, RemembersPauseAndResumeWhileItBuffers) {
  rig.Deliver(SMsg(MSG_DATASOURCE_UNDERFLOW));
  // Sends no command while the engine buffers. The request shows its effect at the buffer done,
  // which leaves the film paused instead of resuming it.
  EXPECT_EQ(rig->PausePlay(), ME_OK);
  rig.Deliver(SMsg(MSG_DATASOURCE_BUFFERDONE));
  EXPECT_EQ(rig.State(), EPB_STATE_PAUSED);

  // The second half goes the other way: an underflow in a paused film, then a resume that may not
  // run before the data is there.
  rig.Deliver(SMsg(MSG_DATASOURCE_UNDERFLOW));
  EXPECT_EQ(rig->ResumePlay(), ME_OK);
  EXPECT_FALSE(Runs());
  rig.Deliver(SMsg(MSG_DATASOURCE_BUFFERDONE));
  EXPECT_TRUE(PlaysOn());
}

TEST_F(PlayingEngine, DoesNotResumeIntoAnUnderflowThatOvertookTheCommand) {
  rig->PausePlay();
  rig.Deliver(SMsg(MSG_DATASOURCE_UNDERFLOW));
  // Sent directly, past the checks in ResumePlay, to stand for a resume that was already queued
  // when the underflow came. HandleResume has to notice the buffering by itself.
  rig->SendCmd(SCmd(CMD_ENGINE_RESUME));
  EXPECT_FALSE(Runs());
}

TEST_F(PlayingEngine, KeepsTheLastSeekUntilTheNetworkIsBack) {
  rig.Deliver(Message(MSG_DATASOURCE_NETWORKLOST, {{"network lost", 1}}));
  for (const int32_t picture : {50000, 70000}) {
    rig->SeekPlay(picture * kFakeUnitTicks);
    // SeekPlay only posts. Waiting here has each seek handled before the next one comes, so that
    // two reports can be counted.
    rig->ResponseAck();
  }
  EXPECT_EQ(rig.Reports(MSG_SEEK_COMPLETE).size(), 2u);
  EXPECT_TRUE(PlaysOn());
  // Without the network the film keeps playing what it has at the old place; neither seek has been
  // carried out, though both were reported.
  EXPECT_LT(film.Numbers(MEDIA_VIDEO).back(), 50000);

  rig.Deliver(Message(MSG_DATASOURCE_NETWORKLOST, {{"network lost", 0}}));
  // Only the later target was kept for the return of the network.
  EXPECT_TRUE(Shows(70000));
  const std::vector<SMsg> reports = rig.Reports(MSG_STATISTICS_NETWORK);
  ASSERT_EQ(reports.size(), 2u);
  EXPECT_TRUE(IsSet(reports[0].param, "statis network disconnect"));
  EXPECT_TRUE(IsSet(reports[1].param, "statis network reconnect"));
}

// Each row gives a message, the code under which it should go up, and one item to look for. A
// server status of 404 in message 205, for instance, must arrive as 303 with the value under
// another name. A row without an item expects no report at all.
TEST_F(PlayingEngine, HandsMessagesUpAsTheyAreInAnotherFormOrNotAtAll) {
  const struct {
    SMsg given;
    int32_t report;
    const char* item;  // null where nothing goes up
    int32_t value;
  } cases[] = {
      {Message(209, {{"any", 7}}), 209, "any", 7},
      {Message(205, {{"server status", 404}}), 303, "statis network response", 404},
      {Message(206, {{"error code", -5}}), 302, "statis error io", -5},
      {SMsg(207), 302, "statis error io", 0},
      {Message(500, {{"post flag", 1}}), 500, "post flag", 1},
      {Message(15, {{"av_sync_info_type", 3}}), 15, "av_sync_info_type", 3},
      {Message(500, {{"post flag", 0}}), 500, nullptr, 0},
      {Message(201, {{"hal buffer underflow during state idle", 1}}), 201,
       "hal buffer underflow during state idle", 1},
      {SMsg(MSG_PLAYBACK_EOS), MSG_PLAYBACK_EOS, nullptr, 0},
      {SMsg(2), 2, nullptr, 0},
      {SMsg(11), 11, nullptr, 0},
      {SMsg(203), 203, nullptr, 0},
      {SMsg(400), 400, nullptr, 0},
      {SMsg(401), 401, nullptr, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.given.code);
    // The rows share one engine and some share a report code, such as 302, so growth is compared
    // and not the total.
    const size_t before = rig.Reports(c.report).size();
    rig.Deliver(c.given);
    const std::vector<SMsg> reports = rig.Reports(c.report);
    ASSERT_EQ(reports.size(), before + (c.item ? 1 : 0));
    if (!c.item) continue;
    EXPECT_EQ(FindInt32(reports.back().param, c.item), c.value);
  }
}

TEST_F(PlayingEngine, DropsOnlyInformationWhenMessagesPileUpAndAllOfThemAfterAStop) {
  // While the engine is held, eight messages pile up. The ninth is refused if it is mere
  // information, but an underflow is still taken, since losing it would upset the playback.
  rig.Hold();
  for (int i = 0; i < 8; ++i) rig->PostEngineMsg(SMsg(209));
  EXPECT_EQ(rig->PostEngineMsg(SMsg(MSG_DATASOURCE_INFO)), ME_NOT_NOW);
  EXPECT_EQ(rig->PostEngineMsg(SMsg(MSG_DATASOURCE_UNDERFLOW)), ME_OK);
  rig->PostCmd(SCmd(CMD_STOP));
  rig.Release();
  // Makes sure the stop has been handled before 210 is delivered. The held 209 messages came from
  // before the stop and must not go up; 210 comes after it and must.
  rig->ResponseAck();
  rig.Deliver(SMsg(210));
  EXPECT_THAT(rig.Order({209, 210}), testing::ElementsAre(210));
}

TEST_F(PlayingEngine, SeeksPastAPictureThatCouldNotBeDecoded) {
  SMsg error = Message(MSG_PLAYBACK_ERROR, {{"message playback error type", 0}});
  error.param.setInt64("video_current_time", 30000 * kFakeUnitTicks);
  rig.Deliver(error);
  // The error names picture 30000. Seeing 30002 proves that the film jumped there instead of
  // playing its way from the start.
  EXPECT_TRUE(Shows(30002));
  // The application did not ask for this seek, so it hears nothing of it.
  EXPECT_TRUE(rig.Reports(MSG_SEEK_COMPLETE).empty());
}

TEST_F(PlayingEngine, BeginsAgainWithANewDecoderWhenTheFirstFailsAtOnce) {
  ASSERT_TRUE(Shows(2));
  // A weak pointer watches the old decoder without keeping it alive, so expiry proves that the
  // engine let go of it.
  const std::weak_ptr<IModule> first = rig.Module(KIND_DECODER, MEDIA_VIDEO);
  rig.Deliver(
      Message(MSG_PLAYBACK_ERROR, {{"message playback error type", 0}, {"very beginning", 1}}));
  EXPECT_TRUE(first.expired());
  // Picture 2 turns up a second time only if the film began again from the start.
  EXPECT_TRUE(waitUntil([&] { return std::ranges::count(film.Numbers(MEDIA_VIDEO), 2) == 2; }));
  EXPECT_EQ(rig->Env().GetDecoderFlags(), 0u);
}

TEST_F(PlayingEngine, HandsOverToANewDecoderAndConsumerForAnotherPictureSize) {
  RequestAdapt(KIND_DECODER);
  // A playing film has five modules. The decoder's request adds a new decoder and a new consumer
  // while the old pair still works, which makes seven; the consumer's request lets the old pair
  // go.
  EXPECT_EQ(film.liveModules, 7);
  RequestAdapt(KIND_CONSUMER);
  EXPECT_EQ(film.liveModules, 5);
  const size_t shown = film.Numbers(MEDIA_VIDEO).size();
  EXPECT_TRUE(waitUntil([&] { return film.Numbers(MEDIA_VIDEO).size() > shown + 3; }));
  // The new consumer's first picture must not be announced as another beginning of the film.
  EXPECT_EQ(rig.Reports(MSG_BEGIN_PLAYBACK).size(), 1u);
}

TEST_F(PlayingEngine, ShowsPicturesAfterASeekInTheMidstOfAHandOver) {
  RequestAdapt(KIND_DECODER);
  rig->SeekPlay(50000 * kFakeUnitTicks);
  EXPECT_TRUE(Shows(50003));
  // The seek must end the hand-over: still seven modules here would mean that the old pair was
  // left behind.
  EXPECT_EQ(film.liveModules, 5);
}

TEST_F(PlayingEngine, FollowsTheNetworkAsFarAsItsPolicyAllows) {
  const struct {
    int32_t policy;
    int32_t raise;
    bool follows;
  } cases[] = {{NET_POLICY_FREE, 1, true},
               {NET_POLICY_NEVER_RAISE, 1, false},
               {NET_POLICY_NEVER_RAISE, 0, true},
               {NET_POLICY_NEVER_LOWER, 0, false},
               {NET_POLICY_FIXED_TARGET, 1, false}};
  for (const auto& c : cases) {
    // Set back for each row, because a row that follows leaves the film at 2.
    film.rendition = 1;
    ASSERT_EQ(rig->SetNetPolicy(c.policy, 1), ME_OK);
    DeliverFromSourcer(
        Message(MSG_DATASOURCE_NETADAPTION, {{"raise rate", c.raise}, {"new target", 2}}));
    EXPECT_EQ(film.rendition, c.follows ? 2 : 1) << c.policy;
  }
}

TEST_F(PlayingEngine, TakesAFixedRenditionAfterARefusedOneAndReportsItsBitRate) {
  // Renditions count from 0, so their number is the first target that does not exist. The refusal
  // must not keep the valid target on the next line from being taken.
  EXPECT_EQ(rig->SetNetPolicy(NET_POLICY_FIXED_TARGET, kFakeRenditions), ME_BAD_PARAM);
  EXPECT_EQ(rig->SetNetPolicy(NET_POLICY_FIXED_TARGET, 2), ME_OK);
  DeliverFromSourcer(SMsg(MSG_VIDEO_SIZE_CHANGED));
  const AMessage report = rig.Reports(MSG_MEDIA_CURRENT_BITRATE).back().param;
  EXPECT_EQ(FindInt32(report, "current target"), 2);
  EXPECT_EQ(FindInt64(report, "current bit rate"), 3000);
}

TEST_F(PlayingEngine, SlowsDownToFillALightBuffer) {
  AMessage speed;
  speed.setDouble("audio speed", 2.0);
  rig.Set(speed);
  rig.Deliver(SMsg(MSG_LIGHTBUFFER_PURSUE));
  EXPECT_DOUBLE_EQ(rig->Env().GetPlaySpeed(), 1.9);
  rig.Deliver(SMsg(MSG_LIGHTBUFFER_RESUME_SPEED));
  // The speed returns to the 2.0 that the application had set, not to normal speed.
  EXPECT_DOUBLE_EQ(rig->Env().GetPlaySpeed(), 2.0);
}

}  // namespace
