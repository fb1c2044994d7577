// The player's parameters on their way to environment, outputs, monitor and subtitles.

#include <gmock/gmock.h>

#include <future>

#include "media/pipeline/engine/message_items.h"
#include "media/platform/audio_queue.h"
#include "tests/engine_rig/engine_rig.h"
#include "tests/support/wait_until.h"

using support::waitUntil;
using testing::_;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;

namespace {

// A rig without these settings has no outputs, and calls that need one answer ME_NOT_NOW.
AMessage WithRealOutputs() {
  AMessage settings;
  settings.setString("video hal type", "osal");
  settings.setString("audio hal type", "osal");
  return settings;
}

TEST(EngineParams, StoresEachAnnouncedGroupWhole) {
  EngineRig rig;
  rig.Set(Items({{"hal start buffer duration sec", 1}, {"hal max buffer size in bytes", 9}}));
  rig.Set(Items({{"hal start buffer duration sec", 3},
                 {"speed control adaptive mode", 1},
                 {"speed control ai unlimit", 4},
                 {"zeruvid min safe buffer", 5},
                 {"zeruvid seek gear index", 2},
                 {"source open retry count", 6}}));
  const IConfigEnvContext& env = rig->Env();
  EXPECT_EQ(env.GetHalBufferConfig().startBufferSec, 3);
  // The first call gave 9. The second names only the start value, so the rest of the group falls
  // back to its default of -1 instead of keeping the old 9.
  EXPECT_EQ(env.GetHalBufferConfig().maxBufferBytes, -1);
  EXPECT_EQ(env.GetSpeedControlAiConfig().unlimit, 4);
  EXPECT_EQ(env.GetZeruvidValue3().value().minSafeBuffer, 5);
  // No item of this group was given, so it stays empty rather than filled with defaults.
  EXPECT_FALSE(env.GetZeruvidValue4());
  EXPECT_EQ(env.GetSourceOpenRetryCount(), 6);
}

// One item that is handled before the screenshot and one that is handled after it go along with
// each request. The first must be stored in each row, the second only where the call was not ended
// early.
TEST(EngineParams, AScreenshotOrWatermarkEndsTheCallWithItsOwnResult) {
  const struct {
    AMessage request;
    int32_t result;
    bool endsTheCall;
  } cases[] = {
      {Items({{"picture shot trigger", 1}, {"picture shot image again", 1}}), ME_OK, true},
      {Items({{"set water mark mode", 1}}), ME_NOT_NOW, true},  // the engine has no video output
      {Items({{"picture shot trigger", 1}}), ME_OK, false},
  };
  // Copied, because the table is const and the request gets two more items.
  for (auto c : cases) {
    EngineRig rig;
    c.request.setInt32("start sei check", 1);
    c.request.setInt32("enable force play", 1);
    EXPECT_EQ(rig.Set(c.request), c.result);
    EXPECT_TRUE(rig->Env().GetStartSeiCheck());
    EXPECT_EQ(rig->Env().TakeForcePlay(), !c.endsTheCall);
  }
}

TEST(EngineParams, TheVolumeReachesTheOutputAndIsReadBack) {
  const WithoutSoundCard silence;
  EngineRig rig(WithRealOutputs());
  AMessage params;
  params.setFloat("set audio volume", 0.25f);
  // Set before the device is opened, so the volume has to be kept until the output can use it.
  rig.Set(params);
  const AudioCodecInfo sound{.channels = 2, .sampleRate = 44100};
  ASSERT_EQ(rig->mpManagerHAL->GetAudioOutHal()->OpenDevice(&sound), ME_OK);
  // The query names what it wants by an item with a placeholder. The answer comes back in the same
  // message under the same name, here as a float in place of the integer 0.
  const sp<AMessage> query = Items({{"get audio volume", 0}}).duplicate();
  EXPECT_EQ(rig->GetPlaybackParam(query), ME_OK);
  // An exact comparison works because 0.25 has an exact binary form.
  EXPECT_EQ(FindFloat(*query, "get audio volume"), 0.25f);
}

TEST(EngineParams, VideoSettingsNeedAVideoOutput) {
  const WithoutSoundCard silence;
  for (const bool output : {true, false}) {
    EngineRig rig(output ? WithRealOutputs() : AMessage());
    for (const int32_t result : {rig->SetVideoRendCutMode(1, 0, 0), rig->SetColorBlindType(1, 2)})
      EXPECT_EQ(result, output ? ME_OK : ME_NOT_NOW);
    // There is no picture yet.
    EXPECT_EQ(rig->PictureShot({.outputPath = "shot.png"}), output ? ME_FAILED : ME_NOT_NOW);
  }
}

// The fake film notes the kind and type of module that hears each command. A list with exactly one
// entry then proves both that the right module got it and that no other did.
TEST(EngineParams, EachRequestReachesItsOwnModuleAlone) {
  FakeFilm film({.units = 100000});
  EngineRig rig(Items({{"source enable accurate seek", 1}}));
  ASSERT_TRUE(rig.Play(film));
  rig.Set(Items({{"dolby dap onoff", 1}, {"download data end position", 5}}));
  rig.Deliver(Message(MSG_REQUEST_DROP_FRAME, {{"drop_frame_type", 1}, {"drop_frame_level", 2}}));
  EXPECT_EQ(rig->ResetDecoder(&film), ME_OK);
  EXPECT_EQ(rig->ChangeDataSource("elsewhere", Items({{"header", 7}})), ME_OK);
  rig->SeekPlay(0);

  const struct {
    int32_t code;
    ModuleKind kind;
    MediaType type;
  } cases[] = {{CMD_DOLBY_DAP, KIND_DECODER, MEDIA_AUDIO},
               {CMD_DOWNLOAD_END_POSITION, KIND_SOURCER, MEDIA_ANY},
               {CMD_DROP_FRAME, KIND_DECODER, MEDIA_VIDEO},
               {CMD_RESET_DECODER, KIND_DECODER, MEDIA_VIDEO},
               {CMD_CHANGE_MODULE_SOURCE, KIND_SOURCER, MEDIA_ANY}};
  for (const auto& c : cases) {
    // Commands may still be on their way to the modules when the call returns, so the test waits
    // for each one. The stream prints the code of the row that failed.
    ASSERT_TRUE(waitUntil([&] { return !film.Heard(c.code).empty(); })) << c.code;
    EXPECT_THAT(film.Heard(c.code), ElementsAre(FieldsAre(c.kind, c.type, _))) << c.code;
  }
  // The list is compared only once three entries are there; a fixed order is expected, both
  // decoders before the video consumer.
  ASSERT_TRUE(waitUntil([&] { return film.Heard(CMD_SEEK).size() == 3; }));
  EXPECT_THAT(film.Heard(CMD_SEEK), ElementsAre(FieldsAre(KIND_DECODER, MEDIA_VIDEO, _),
                                                FieldsAre(KIND_DECODER, MEDIA_AUDIO, _),
                                                FieldsAre(KIND_CONSUMER, MEDIA_VIDEO, _)));
  const AMessage change = film.Heard(CMD_CHANGE_MODULE_SOURCE)[0].cmd.param;
  const char* uri = nullptr;
  const AMessage* headers = nullptr;
  // Url and options travel as pointers inside the message, so they are read back by pointer and
  // not as a string and a nested message.
  ASSERT_TRUE(change.findPointer("uri", &uri) && change.findPointer("headers", &headers));
  EXPECT_STREQ(uri, "elsewhere");
  EXPECT_EQ(FindInt32(*headers, "header"), 7);
}

// Two requests are made, one that starts a recording and one that ends it, and each must reach
// sound first and pictures second.
TEST(EngineParams, ARecordingReachesSoundThenPicturesWithItsPathCutAndNoLogoUnasked) {
  FakeFilm film({.units = 100000});
  EngineRig rig;
  ASSERT_TRUE(rig.Play(film));
  AMessage start = Items({{"picture shot trigger", 1}});
  // At 600 characters the path is longer than the engine passes on; 511 must arrive.
  start.setString("picture shot out path", std::string(600, 'a').c_str());
  EXPECT_EQ(rig.Set(start), ME_OK);
  // Gives a logo width of 9 without asking for a logo, and no path. Both must reach the modules
  // empty, as 0 and a length of 0.
  EXPECT_EQ(rig.Set(Items({{"picture shot trigger", 1},
                           {"picture shot end type", 1},
                           {"picture shot logo width", 9}})),
            ME_OK);

  // Each entry holds the media type, the operation (1 to start, 0 to end), the length of the path
  // and the logo width.
  std::vector<std::tuple<MediaType, int32_t, size_t, int32_t>> got;
  for (const auto& [kind, type, cmd] : film.Heard(CMD_SNAPSHOT)) {
    const ScreenShotInfo* shot = nullptr;
    ASSERT_TRUE(cmd.param.findPointer("ScreenShot info", &shot));
    got.emplace_back(type, *FindInt32(cmd.param, "operate"), shot->outputPath.size(),
                     shot->logoWidth);
  }
  EXPECT_THAT(got, ElementsAre(FieldsAre(MEDIA_AUDIO, 1, 511, 0), FieldsAre(MEDIA_VIDEO, 1, 511, 0),
                               FieldsAre(MEDIA_AUDIO, 0, 0, 0), FieldsAre(MEDIA_VIDEO, 0, 0, 0)));
}

TEST(EngineParams, AnEnabledMonitorReportsOutputsThatStandStill) {
  const WithoutSoundCard silence;
  FakeFilm film({.units = 100000});  // its consumers give the outputs nothing
  EngineRig rig(WithRealOutputs());
  rig.Set(Items({{"player_monitor_enable", 1},
                 {"player_monitor_start_time", 0},
                 {"player_monitor_check_interval", 1000},
                 {"player_monitor_max_exception", 1}}));
  ASSERT_TRUE(rig.Play(film));
  // The film plays but its outputs never move, which is what the monitor has to notice and report.
  ASSERT_TRUE(rig.WaitFor(MSG_PLAYER_MONITOR));
  EXPECT_EQ(FindInt32(rig.Reports(MSG_PLAYER_MONITOR)[0].param, "player_monitor_msg_event_type"),
            2);

  // The figures are asked for after the stop, so the monitor's counts have to outlast the
  // playback.
  rig->ForceStop();
  const sp<AMessage> info = Items({{"player_monitor_info", 0}}).duplicate();
  EXPECT_EQ(rig->GetPlaybackParam(info), ME_OK);
  EXPECT_GT(FindInt32(*info, "player_monitor_msg_total_video_decode_output"), 0);
}

// Notes what it is told, and holds a port of the engine's message system as real units do.
class SubtitleLog : public CObject, public IManagerSubtitle {
 public:
  // Static, because the engine creates and owns the manager and the test has no pointer to it.
  // There is no lock: tests read the list after a command that waited for the engine's thread.
  static inline std::vector<std::string> calls;
  // Atomic, unlike the list, because a test polls it while the engine's thread is still inside
  // Stall.
  static inline std::atomic<bool> stalled{false};

  // Empties the notes of the test before, so each rig that gets a manager starts with a clean
  // list.
  static Owned<IManagerSubtitle> Create(IMsgSink* engine, ZudGeneralConfig* config) {
    calls.clear();
    stalled = false;
    return Owned<IManagerSubtitle>(new SubtitleLog(engine, config));
  }

  // Two names act specially: one blocks, one fails at once. Others are noted with the id joined
  // on, so "given" with id 1 becomes "given1" and the test sees both in one string.
  int32_t AddSubtitleSource(const char* path, int32_t id) override {
    if (path == std::string("stalling")) return Stall();
    return path == std::string("missing") ? ME_NOT_EXIST : Note(path + std::to_string(id));
  }
  int32_t DriveSubtitlePipeline() override { return Note("drive"); }
  int32_t StartSubtitlePipeline() override { return Note("start"); }
  int32_t BeginSubtitlePlayback(int64_t) override { return Note("begin"); }
  int32_t PauseSubtitlePipeline() override { return Note("pause"); }
  int32_t ResumeSubtitlePipeline() override { return Note("resume"); }
  int32_t FlushSubtitlePipeline() override { return Note("flush"); }
  int32_t RefreshSubtitlePipeline() override { return Note("refresh"); }
  int32_t SeekSubtitlePipeline(int64_t) override { return Note("seek"); }
  int32_t OffsetSubtitleShifting(int64_t) override { return Note("offset"); }
  int32_t SelectSubtitleTrack(const SCmd&) override { return Note("select"); }
  int32_t RemoveSelectedSubtitleTrack(const SCmd&) override { return Note("deselect"); }
  int32_t RemoveSubtitlePipeline() override { return Note("remove"); }
  int32_t SwitchSubtitle(int32_t) override { return Note("switch"); }
  int32_t SetSubtitleStyle(int32_t, const SubtitleStyle*) override { return Note("style"); }
  int32_t LoadSubtitleUrl(int32_t, const char*) override { return Note("url"); }
  int32_t GetUnitCount() const override { return 1; }

 private:
  // Keeps a reference to the environment inside the configuration, which must therefore outlive
  // the manager. The engine is used twice, as the receiver of messages and as the system the port
  // belongs to.
  SubtitleLog(IMsgSink* engine, ZudGeneralConfig* config)
      : mEnv(*Query<IConfigEnvContext>(config)),
        mPort(CMsgPort::Create(engine, Query<CMsgSys>(engine))) {}
  // As the open of a file whose server does not answer.
  int32_t Stall() {
    // Set before the wait begins, so a test that sees it knows the engine's thread is blocked
    // here.
    stalled = true;
    // Both interrupts are demanded, so a stop that raised only one of them would leave the open
    // hanging.
    const auto interrupted = [&] {
      return mEnv.GetSourceInterrupt() && mEnv.GetSubtitleInterrupt();
    };
    // The two errors tell the test what happened: ME_FAILED after an interrupt, ME_TIMEOUT if none
    // came and the wait ran out.
    return waitUntil(interrupted) ? ME_FAILED : ME_TIMEOUT;
  }
  static int32_t Note(std::string call) {
    calls.push_back(std::move(call));
    return ME_OK;
  }

  const IConfigEnvContext& mEnv;
  const Owned<CMsgPort> mPort;
};

TEST(EngineSubtitles, WaitForARequestWhenThePolicyForbidsLoadingThemWithTheFilm) {
  FakeFilm film({.units = 100000});
  // The manager's factory has to be registered before the rig is built. It is taken back right
  // after, so that engines of later tests do not get this fake.
  RegisterSubtitleManager(SubtitleLog::Create);
  EngineRig rig(Items({{"load subtitle policy", 1}}));
  RegisterSubtitleManager(nullptr);
  AMessage options;
  options.setString("source subtitle path1", "given");
  ASSERT_EQ(rig.Prepare(film, options), ME_OK);
  // The exchange hands over the notes and leaves an empty list, so the next check sees only what
  // came after. Nothing is noted although the options name a subtitle.
  EXPECT_THAT(std::exchange(SubtitleLog::calls, {}), IsEmpty());
  rig->AddSubtitleSource("added");
  // No start follows, because the engine is only prepared and JoinSubtitlesToPlayback leaves the
  // starting to StartGraph.
  EXPECT_THAT(SubtitleLog::calls, ElementsAre("added0", "drive"));
}

TEST(EngineSubtitles, FollowThePlaybackAndCatchUpWhenTheyComeLate) {
  FakeFilm film({.units = 100000});
  RegisterSubtitleManager(SubtitleLog::Create);
  EngineRig rig;
  RegisterSubtitleManager(nullptr);
  // Loading and seeking are only posted, so the lambda first waits for the engine's thread and
  // then takes the notes and clears them.
  const auto calls = [&] {
    rig->ResponseAck();
    return std::exchange(SubtitleLog::calls, {});
  };

  AMessage options;
  options.setString("source subtitle path2", "given");
  ASSERT_EQ(rig.Prepare(film, options), ME_OK);
  rig->StartPlay(0);
  // Waits for the first sync, as "begin" is noted only then and might otherwise be missing from
  // the list.
  ASSERT_TRUE(rig.WaitFor(MSG_BEGIN_PLAYBACK));
  // The item for path2 arrives with id 1, so the ids of given subtitles count from 0.
  EXPECT_THAT(calls(), ElementsAre("given1", "drive", "start", "begin"));

  rig->LoadSubtitleSource("loaded");
  // Loading removes what was there before, then takes the new file through the steps the film has
  // behind it.
  EXPECT_THAT(calls(), ElementsAre("remove", "loaded0", "drive", "start", "begin"));

  rig->PausePlay();
  rig->LoadSubtitleSource("another");
  // The first "pause" is the film's own. The last one comes from the new file, which is started
  // and begun even now and then halted to match the film.
  EXPECT_THAT(calls(),
              ElementsAre("pause", "remove", "another0", "drive", "start", "begin", "pause"));
  rig->AddSubtitleSource("added");
  EXPECT_THAT(calls(), ElementsAre("added0", "drive", "start", "begin", "pause"));
  // The failure reaches the caller as the result and the application as a message, once each.
  EXPECT_EQ(rig->AddSubtitleSource("missing"), ME_NOT_EXIST);
  EXPECT_EQ(rig.Reports(MSG_ADDSUBTITLE_FAILED).size(), 1u);

  rig->SeekPlay(0);
  rig->OffsetSubtitle(0);
  rig->StopPlay();
  // A seek in a paused film neither pauses nor resumes the subtitles, so just the three steps of
  // the seek are noted before the offset and the stop.
  EXPECT_THAT(calls(), ElementsAre("flush", "refresh", "seek", "offset", "remove"));

  // Sent past the state check in AddSubtitleSource, to stand for a request that was queued behind
  // the stop. HandleAddSubtitle must refuse it, as the graph is already cleared.
  rig->SendCmd(SCmd(CMD_ENGINE_ADDSUBTITLE));
  EXPECT_THAT(calls(), ElementsAre()) << "one that waited behind the stop would stay for good";
}

TEST(EngineSubtitles, AStopDoesNotWaitForAFileThatDoesNotCome) {
  FakeFilm film({.units = 100000});
  RegisterSubtitleManager(SubtitleLog::Create);
  EngineRig rig;
  RegisterSubtitleManager(nullptr);
  ASSERT_TRUE(rig.Play(film));
  // Runs on a thread of its own, because the call waits for a handler that stays blocked until the
  // stop.
  auto added = std::async(std::launch::async, [&] { return rig->AddSubtitleSource("stalling"); });
  // Without this wait the stop could come before the open has begun, and the test would prove
  // nothing.
  ASSERT_TRUE(waitUntil([] { return SubtitleLog::stalled.load(); }));
  EXPECT_EQ(rig->StopPlay(), ME_OK);
  // ME_FAILED shows that StopPlay broke off the open. Had the stop merely queued behind it, the
  // open would have run into its time limit and given ME_TIMEOUT.
  EXPECT_EQ(added.get(), ME_FAILED);
}

}  // namespace
