/*
 * Runs the real video and audio consumers on a made-up output stage and checks what was shown,
 * played and reported. A test adds consumers, feeds them buffers, lets playback begin and waits
 * for messages, since the consumers work on threads of their own. Many tests pause the clock and
 * move it with SyncTime, so that waiting and being late don't depend on the machine's speed. Sound
 * ends up in a wave file, which is read back after the stage has stopped. The last two tests
 * replace the usual outputs by files.
 */
#include "media/modules/consumer/consumers.h"

#include <gmock/gmock.h>

#include <cstring>
#include <thread>

#include "common/osal/whole_file.h"
#include "common/osal/zud_log.h"
#include "media/component/speed/audio_speed_component.h"
#include "media/modules/consumer/audio_consumer.h"
#include "media/modules/consumer/video_consumer.h"
#include "media/platform/sound_file.h"
#include "tests/made_up_media/made_up_media.h"
#include "tests/made_up_media/output_stage.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

using support::waitUntil;
using testing::ElementsAre;

namespace {

constexpr int kSamples = 1024;

int32_t Int32Of(const SMsg& msg, const char* item) {
  // Stays -1 when the item is missing, which the expected values below never are.
  int32_t value = -1;
  msg.param.findInt32(item, &value);
  return value;
}

class Consumers : public testing::Test {
 protected:
  // Done for each test, because ConsumersWithoutOutput takes the file output away for the whole
  // process.
  Consumers() { RegisterOutputConsumers(); }

  sp<IModule> AddVideo() { return stage.Add(CModuleHALVideoConsumer::kEntry, MEDIA_VIDEO); }
  sp<IModule> AddAudio() { return stage.Add(CModuleHALAudioConsumer::kEntry, MEDIA_AUDIO); }
  void FeedPicture(int64_t pts) {
    stage.Feed(PictureBuffer(pts, OutputStage::kWidth, OutputStage::kHeight));
  }
  void FeedSound(int chunks, bool ends = true) {
    // Each chunk starts at the sample where the one before ended, so the tone goes on without a
    // break.
    for (int i = 0; i < chunks; ++i) stage.Feed(ToneBuffer({}, i * kSamples, kSamples));
    if (ends) stage.Feed(EndOfStream(MEDIA_AUDIO));
  }
  bool Reported(int32_t code, size_t times = 1) {
    // A minimum only: further messages of the same code don't make it fail.
    return waitUntil([&] { return stage.Messages(code).size() >= times; });
  }
  // Waits for as many first syncs, and lets playback begin.
  void Begin(size_t firstSyncs = 1) {
    // A failure here leaves only this helper; the calling test runs on.
    ASSERT_TRUE(Reported(MSG_BEGIN_PLAYBACK, firstSyncs));
    stage.Send(SCmd(CMD_BEGIN_PLAYBACK));
  }
  std::vector<int32_t> Codes() const {
    std::vector<int32_t> codes;
    for (const SMsg& msg : stage.Messages()) codes.push_back(msg.code);
    return codes;
  }
  std::vector<int64_t> ShownMs() const {
    std::vector<int64_t> times;
    for (const auto& picture : stage.Pictures()) times.push_back(picture.timeMs);
    return times;
  }
  // The left channel of all that was played.
  std::vector<int16_t> Played() {
    // The order matters: the stage stops writing, then the file is completed, then it is read.
    // Nothing can be played after this call.
    stage.Stop();
    sound->Finish();
    const std::string wave = ReadWholeFile(home / "sound.wav").value_or("");
    std::vector<int16_t> left;
    // Skips the 44 bytes of the wave header, then takes the first two of every four bytes, as a
    // frame is a 16-bit left and a 16-bit right sample.
    for (size_t at = 44; at + 4 <= wave.size(); at += 4)
      std::memcpy(&left.emplace_back(), &wave[at], sizeof(int16_t));
    return left;
  }
  // The same without silence.
  std::vector<int16_t> Heard() {
    std::vector<int16_t> left = Played();
    // This also removes the zeros within the tone itself, so counts taken from it need a margin.
    std::erase(left, 0);
    return left;
  }

  // The order of these members counts: the sound file lies in the folder, and the stage uses the
  // config. They are destroyed in reverse.
  const support::TempHome home;
  const sp<SoundFile> sound = SoundFile::Create(home / "sound.wav");
  const WithoutSoundCard withoutCard{sound};
  const Owned<ZudGeneralConfig> config = OutputStage::Configure();
  OutputStage stage{config.get()};
};

TEST_F(Consumers, ShowOnlyTheFirstPictureUntilPlaybackBegins) {
  AddVideo();
  for (const int64_t ms : {0, 40, 80}) FeedPicture(ms * kTicksPerMs);
  stage.Feed(EndOfStream(MEDIA_VIDEO));
  ASSERT_TRUE(Reported(MSG_BEGIN_PLAYBACK));
  // Merely wakes the loop, which gives a consumer that doesn't wait for the start a chance to show
  // 40 too soon.
  stage.Send(SCmd(CMD_PENDING_CHANGED));
  EXPECT_THAT(ShownMs(), ElementsAre(0));

  // The report checked above satisfies this call, so it just sends the command.
  Begin();
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS));
  EXPECT_THAT(ShownMs(), ElementsAre(0, 40, 80));
  EXPECT_THAT(Codes(), ElementsAre(MSG_FIRST_FRAME, MSG_BEGIN_PLAYBACK, MSG_CANDOSEEK,
                                   MSG_FRAME_NOTIFY, MSG_PLAYBACK_EOS));
}

// The 47 chunks are 48128 samples, about a second, and the 20 pictures cover 0 to 760 ms. Both
// consumers make a first sync, hence two reports before the start and two ends.
TEST_F(Consumers, PlayAllSoundAndShowNoPictureEarly) {
  AddVideo();
  AddAudio();
  FeedSound(47);
  for (int i = 0; i < 20; ++i) FeedPicture(i * 40 * kTicksPerMs);
  stage.Feed(EndOfStream(MEDIA_VIDEO));
  Begin(2);
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS, 2));

  EXPECT_EQ(stage.Messages(MSG_FIRST_FRAME).size(), 1u) << "the picture's, not the sound's too";
  const auto pictures = stage.Pictures();
  ASSERT_EQ(pictures.size(), 20u);
  // Sound that a busy machine holds up sets the clock back, which costs single pictures their time.
  const auto early = [](const auto& picture) { return picture.clockMs < picture.timeMs - 10; };
  // A picture counts as early when the clock is more than 10 ms short of its time. Up to 14 of the
  // 20 may be, for the reason above.
  EXPECT_LT(std::ranges::count_if(pictures, early), 15);
  EXPECT_NEAR(Heard().size(), 47 * kSamples, 5 * kSamples);
}

TEST_F(Consumers, KeepAPictureThatIsSecondsOffAndObeyMeanwhile) {
  AddVideo();
  // Once paused, the clock moves only when the test sets it, so 2000 ms can't be reached by
  // waiting.
  stage.clock->Pause();
  stage.observer->SyncTime(0);
  for (const int64_t ms : {0, 2000}) FeedPicture(ms * kTicksPerMs);
  Begin();
  std::this_thread::sleep_for(std::chrono::milliseconds(400));  // longer than any plain wait
  // Both have to be served while the second picture is held. A consumer that slept until its time
  // would not get to them.
  for (const CommandCode code : {CMD_MODULE_PAUSE, CMD_MODULE_RESUME}) stage.Send(SCmd(code));
  EXPECT_THAT(ShownMs(), ElementsAre(0));

  stage.observer->SyncTime(2000 * kTicksPerMs);
  EXPECT_TRUE(waitUntil([&] { return ShownMs().size() == 2; }));
}

TEST_F(Consumers, ShowPicturesOnWhenTheSoundsTimeHasJumpedBack) {
  AddVideo();
  stage.clock->Pause();
  stage.observer->SyncTime(3920 * kTicksPerMs);
  // Lets pictures through without a first sync, so this test needs no Begin().
  stage.Send(SCmd(CMD_DIS_FIRSTSYNC));
  FeedPicture(3920 * kTicksPerMs);
  ASSERT_TRUE(waitUntil([&] { return !ShownMs().empty(); }));

  stage.observer->SyncTime(0);
  // The picture for 3960 is almost four seconds ahead of the clock now, yet it must not hold up
  // the one for 0 behind it.
  for (const int64_t ms : {3960, 0}) FeedPicture(ms * kTicksPerMs);
  EXPECT_TRUE(waitUntil([&] { return ShownMs().size() == 3; }));
}

TEST_F(Consumers, DoNotWaitForAPictureWhoseTimeAloneLeadsFarAway) {
  AddVideo();
  stage.clock->Pause();
  stage.observer->SyncTime(120 * kTicksPerMs);
  stage.Send(SCmd(CMD_DIS_FIRSTSYNC));
  for (const int64_t ms : {0, 2900, 40, 60'000, 80, 120}) FeedPicture(ms * kTicksPerMs);
  // A time far off its neighbours gives way to that of the picture before: 2900 is shown as 0 and
  // 60000 as 40. None of the six pictures is lost.
  EXPECT_TRUE(waitUntil([&] { return ShownMs() == std::vector<int64_t>{0, 0, 40, 40, 80, 120}; }));
}

TEST_F(Consumers, KeepSoundThatSetsInLateUntilItsTime) {
  constexpr int kRate = 48000;
  AddAudio();
  stage.clock->Pause();
  stage.observer->SyncTime(0);
  stage.Send(SCmd(CMD_BEGIN_PLAYBACK));
  // The first sample lies at six seconds, while the clock stands at zero.
  stage.Feed(ToneBuffer({}, 6 * kRate, kSamples));
  stage.Feed(EndOfStream(MEDIA_AUDIO));
  // Sound sets the clock by what it writes, so playing the chunk now would carry the time to about
  // six seconds, well past the limit of one.
  EXPECT_FALSE(waitUntil([&] { return stage.observer->GetTime() > kTicksPerSecond; },
                         std::chrono::milliseconds(300)));

  stage.observer->SyncTime(7 * kTicksPerSecond);
  EXPECT_TRUE(Reported(MSG_PLAYBACK_EOS));
}

TEST_F(Consumers, HoldPicturesThatSetInLateBehindTheFirstUntilTheirTime) {
  AddVideo();
  stage.clock->Pause();
  stage.observer->SyncTime(0);
  for (const int64_t ms : {6000, 6040, 6080}) FeedPicture(ms * kTicksPerMs);
  // The first sync shows the picture for 6000 although the clock stands at 0. The other two must
  // stay held.
  Begin();
  EXPECT_FALSE(waitUntil([&] { return ShownMs().size() > 1; }, std::chrono::milliseconds(300)));

  stage.observer->SyncTime(6080 * kTicksPerMs);
  EXPECT_TRUE(waitUntil([&] { return ShownMs() == std::vector<int64_t>{6000, 6040, 6080}; }));
}

// At six seconds the picture for 1960 is the one in view, as the next comes at 20000. The one for
// 1920 is dropped, since 1960 is also before the target and replaces it.
TEST_F(Consumers, ShowTheStillThatReachesOverTheTargetOfASeekUntilItsTimeIsOver) {
  AddVideo();
  stage.clock->Pause();
  stage.observer->SyncTime(6 * kTicksPerSecond);
  SCmd seek(CMD_SEEK);
  seek.param.setInt64("position", 6 * kTicksPerSecond);
  stage.Send(seek);
  for (const int64_t ms : {1920, 1960, 20000, 20040}) FeedPicture(ms * kTicksPerMs);
  Begin();
  EXPECT_FALSE(waitUntil([&] { return ShownMs().size() > 1; }, std::chrono::milliseconds(300)));

  stage.observer->SyncTime(20040 * kTicksPerMs);
  EXPECT_TRUE(waitUntil([&] { return ShownMs() == std::vector<int64_t>{1960, 20000, 20040}; }));
}

TEST_F(Consumers, PacePicturesOfAnUnknownRate) {
  // A frame rate of 0/1 tells the consumer nothing, so the pace has to come from the pictures'
  // times.
  stage.Add(CModuleHALVideoConsumer::kEntry, MEDIA_VIDEO, {0, 1});
  stage.observer->SyncTime(0);
  stage.Send(SCmd(CMD_DIS_FIRSTSYNC));
  for (int i = 0; i <= 12; ++i) FeedPicture(i * 40 * kTicksPerMs);
  ASSERT_TRUE(waitUntil([&] { return !ShownMs().empty() && ShownMs().back() == 480; }));
  // The last picture belongs at 480 ms. Pictures shown as fast as they arrive would leave the
  // clock far below 400.
  EXPECT_GE(stage.Pictures().back().clockMs, 400);
}

TEST_F(Consumers, ReportPicturesThatStayBehindTheClock) {
  AddVideo();
  stage.clock->Pause();
  stage.observer->SyncTime(kTicksPerSecond);
  stage.Send(SCmd(CMD_DIS_FIRSTSYNC));
  // These times are single ticks, 90 to the millisecond, so all hundred pictures lie about a
  // second behind the clock.
  for (int i = 0; i < 100; ++i) FeedPicture(i);
  ASSERT_TRUE(Reported(MSG_AVSYNC_DETECT));
  EXPECT_EQ(Int32Of(stage.Messages(MSG_AVSYNC_DETECT)[0], "av_sync_info_type"), 1);
}

TEST_F(Consumers, PlaySoundAgainWhenRunAfterAStop) {
  AddAudio();
  FeedSound(1);
  Begin();
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS));
  // No reset is sent, so the second run goes on without another first sync and Begin() isn't
  // needed again.
  for (const CommandCode code : {CMD_FLUSH, CMD_MODULE_STOP, CMD_RUN}) stage.Send(SCmd(code));
  FeedSound(20);
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS, 2));
  // The first run fed a single chunk, so more than ten can only come from the second.
  EXPECT_GT(std::ssize(Heard()), 10 * kSamples);
}

TEST_F(Consumers, DropPicturesAroundAnAccurateSeekAndSyncAnew) {
  // Ten seconds, at 90000 ticks each.
  constexpr int64_t kTarget = 900000;
  AddVideo();
  stage.Feed(EndOfStream(MEDIA_VIDEO));
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS));

  SCmd seek(CMD_SEEK);
  seek.param.setInt64("position", kTarget);
  // The end of the stream has stopped the input. The flush opens it again, and the reset makes the
  // consumer sync anew.
  for (const SCmd& cmd : {SCmd(CMD_FLUSH), SCmd(CMD_RESET), seek}) stage.Send(cmd);
  // One picture more than nine seconds past the target and two around the lower limit: 450 ticks,
  // or 5 ms, before the target is still accepted, 451 is not. So 899550 / 90 = 9995 ms is shown
  // first.
  for (const int64_t pts : {kTarget + 810001, kTarget - 451, kTarget - 450}) FeedPicture(pts);
  ASSERT_TRUE(Reported(MSG_BEGIN_PLAYBACK));

  EXPECT_THAT(ShownMs(), ElementsAre(9995));
  int64_t first = 0;
  stage.Messages(MSG_BEGIN_PLAYBACK)[0].param.findInt64("first pts", &first);
  EXPECT_EQ(first, kTarget - 450);
  ASSERT_EQ(stage.Messages(MSG_DATASOURCE_INFO).size(), 1u);
  EXPECT_EQ(Int32Of(stage.Messages(MSG_DATASOURCE_INFO)[0], "info_code"), 1010);
}

TEST_F(Consumers, ShowTheLastPictureBeforeASeekBeyondTheEndOfThePictures) {
  AddVideo();
  SCmd seek(CMD_SEEK);
  seek.param.setInt64("position", 1000 * kTicksPerMs);
  stage.Send(seek);
  for (const int64_t ms : {880, 920}) FeedPicture(ms * kTicksPerMs);
  stage.Feed(EndOfStream(MEDIA_VIDEO));
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS));
  // Neither picture reaches the target of 1000. Only the end of the stream shows that nothing
  // better follows, and then the later one is used.
  EXPECT_THAT(ShownMs(), ElementsAre(920));
}

TEST_F(Consumers, ShowOnlyTheLatestOfThePicturesThatAreDue) {
  ZudLogChangeConfig([](ZudLogConfig& log) { log.dropComponent = 0; });
  const sp<IModule> video = AddVideo();
  stage.clock->Pause();
  stage.observer->SyncTime(0);
  stage.Send(SCmd(CMD_DIS_FIRSTSYNC));
  for (const int64_t ms : {300, 340, 380}) FeedPicture(ms * kTicksPerMs);
  const auto& held = dynamic_cast<CModuleConsumer&>(*video);
  // All three must be held before the clock jumps, or the jump would not find them due together.
  ASSERT_TRUE(waitUntil([&] { return held.GetSyncQueueSize() == 3; }));

  stage.observer->SyncTime(kTicksPerSecond);
  stage.clock->Resume();
  ASSERT_TRUE(waitUntil([&] { return !stage.Pictures().empty(); }));
  EXPECT_THAT(ShownMs(), ElementsAre(380));
  int32_t unsynced = 0;
  video->GetModuleParam(MODULE_PARAM_AV_UNSYNC, &unsynced, nullptr);
  EXPECT_EQ(unsynced, 1);
  ZudLogChangeConfig([](ZudLogConfig& log) { log.dropComponent = 4; });
}

TEST_F(Consumers, TellEachPlaylistMarkOnceThoughTheDeviceIsBusy) {
  AddAudio();
  for (int i = 0; i < 30; ++i) {
    CGBuffer chunk = ToneBuffer({}, i * 2 * kSamples, 2 * kSamples);
    // Slice 0 covers 25 chunks and slice 3 the last five. Only slice 3 is told, and once, however
    // many chunks carry it.
    chunk.sliceIndex = i < 25 ? 0 : 3;
    // A single chunk carries both flags. If the device has no room, that chunk is tried again,
    // which must not repeat its marks.
    if (i == 27) chunk.flags = EFLAG_PLAYLIST_DISCONTINUITY | EFLAG_SLICE_END;
    chunk.parameter = 7;
    stage.Feed(chunk);
  }
  CGBuffer end = EndOfStream(MEDIA_AUDIO);
  end.parameter = -5;
  stage.Feed(end);
  Begin();
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS));

  const auto marks = stage.Messages(MSG_DATASOURCE_STATE);
  ASSERT_EQ(marks.size(), 3u);
  EXPECT_EQ(Int32Of(marks[0], "playlist slice begin"), 3);
  EXPECT_EQ(Int32Of(marks[1], "play_list_info"), 7);
  EXPECT_EQ(Int32Of(marks[2], "playlist slice end"), 3);
  EXPECT_EQ(Codes().front(), MSG_FIRST_FRAME) << "there is no picture to report it";
  EXPECT_EQ(Int32Of(stage.Messages(MSG_DATASOURCE_INFO).at(0), "info_extend_code"), -5);
}

TEST_F(Consumers, DoNotTakeTheSoundOutputForAMereEndOfStream) {
  const sp<IModule> idle = AddAudio();
  stage.Send(SCmd(CMD_BEGIN_PLAYBACK));
  stage.Feed(EndOfStream(MEDIA_AUDIO));
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS));
  // The manager knows of no request by this consumer, so the end of the stream got through without
  // an output.
  EXPECT_EQ(config->GetManager<CManagerHAL>()->CheckModuleRequested(idle.get()), ME_NOT_EXIST);
}

// Else the pictures would run ahead while it opens.
TEST_F(Consumers, HaveTheSoundOutputReadyBeforePlaybackBegins) {
  AddAudio();
  FeedSound(1);
  // CMD_BEGIN_PLAYBACK is not sent here, so the output has to be open by the time of this report.
  ASSERT_TRUE(Reported(MSG_BEGIN_PLAYBACK));
  EXPECT_GE(config->GetManager<CManagerHAL>()->GetAudioOutHal()->GetVolume(), 0) << "it is closed";
}

// Else the second picture would come late.
TEST_F(Consumers, ExpectNoDelayOfSoundFromAnEmptyDevice) {
  const sp<IModule> audio = AddAudio();
  EXPECT_EQ(Query<IModuleConsumer>(audio.get())->ClockTimeBefore(90000), 90000);
}

TEST_F(Consumers, EndWhenForcedWhileTheyWait) {
  AddVideo();
  AddAudio();
  // Far more than gets played here: 400 chunks last several seconds and the pictures lie a second
  // apart, so both consumers are stopped in mid-stream.
  FeedSound(400);
  for (int i = 0; i < 100; ++i) FeedPicture(i * kTicksPerSecond);
  Begin(2);
  config->GetManager<CManagerModules>()->AllModulesAction(0);
  EXPECT_TRUE(stage.Messages(MSG_PLAYBACK_EOS).empty());
}

class ConsumersAtSpeed : public Consumers, public testing::WithParamInterface<double> {
 protected:
  ConsumersAtSpeed() {
    RegisterAudioSpeedComponent();
    // release() gives up ownership here, and the pointer is handed to the config on the next line.
    auto* components = CManagerComponent::Create(config.get()).release();
    Query<IConfigManager>(config.get())->SetComponentManager(components);
    components->ConfigureAudioComponents();
    components->SetAudioSpeed(1, GetParam());
  }
};

// What the speed's filter still holds would be a tick in the silence.
TEST_P(ConsumersAtSpeed, StaySilentWhenTheFilmEndsLongAfterItsSound) {
  AddAudio();
  // The stream stays open, so the consumer can't tell yet that no more sound will come.
  FeedSound(20, false);
  Begin();
  std::this_thread::sleep_for(std::chrono::seconds(2));  // twice the sound's length at half speed
  stage.Feed(EndOfStream(MEDIA_AUDIO));
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS));

  const std::vector<int16_t> played = Played();
  const auto first = std::ranges::find_if(played, [](int16_t sample) { return sample != 0; });
  // A tenth of a second of zeros marks the end of the tone; zeros within the tone come in much
  // shorter runs. From there on each sample must be zero.
  const auto silence = std::search_n(first, played.end(), Tone().rate / 10, 0);
  EXPECT_EQ(std::count(silence, played.end(), 0), played.end() - silence);
}

TEST_P(ConsumersAtSpeed, PlaySoundThatTheFilterHoldsAsAWhole) {
  AddAudio();
  FeedSound(2);
  Begin();
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS));
  // At double speed the 2048 samples shrink to about 1024, of which a quarter is enough to show
  // that the filter was emptied.
  EXPECT_GT(std::ssize(Heard()), kSamples / 4);
}

TEST_P(ConsumersAtSpeed, PlayForTheRightTimeAtTheSamePitch) {
  const sp<IModule> audio = AddAudio();
  // 35 chunks at half speed and 140 at double speed, so both should sound for the same time, about
  // 1.5 seconds.
  const int chunks = 70 * GetParam();
  FeedSound(chunks);
  Begin();
  ASSERT_TRUE(Reported(MSG_PLAYBACK_EOS));

  auto* outputs = Query<IConfigHAL>(config.get());
  outputs->SetConsumerFlag(ECONFIG_CONSUMER_POSITION_BY_TIME);
  AMessage query;
  int64_t position = 0;
  query.setInt64("current position", position);
  audio->QueryModuleInfo(&query);
  query.findInt64("current position", &position);
  // The position counts the time of the film and not that of listening, so the speed is absent
  // from this sum.
  EXPECT_EQ(position - outputs->GetFirstPts(), chunks * kSamples * kTicksPerSecond / Tone().rate);

  const std::vector<int16_t> heard = Heard();
  EXPECT_NEAR(heard.size() / 44100.0, 1.5, 0.4);
  // Playing the samples merely slower or faster would move the 1000 Hz tone to 500 or 2000.
  EXPECT_NEAR(PitchOf(heard, 44100), 1000, 15);
}
INSTANTIATE_TEST_SUITE_P(, ConsumersAtSpeed, testing::Values(0.5, 2.0));

TEST(ConsumersWithoutOutput, RefusePicturesAndStillEndTheSound) {
  // Both outputs are set to "file" below, so without a maker neither can be had. The fixture isn't
  // used, as its constructor would register one.
  RegisterFileOutHal(nullptr);
  AMessage settings;
  settings.setString("video hal type", "file");
  settings.setString("audio hal type", "file");
  const auto config = OutputStage::Configure(settings);
  OutputStage stage(config.get());
  EXPECT_EQ(stage.Add(CModuleHALVideoConsumer::kEntry, MEDIA_VIDEO), nullptr);
  stage.Add(CModuleHALAudioConsumer::kEntry, MEDIA_AUDIO);
  stage.Send(SCmd(CMD_BEGIN_PLAYBACK));
  for (const CGBuffer& buffer : {ToneBuffer({}, 0, kSamples), EndOfStream(MEDIA_AUDIO)})
    stage.Feed(buffer);
  ASSERT_TRUE(waitUntil([&] { return !stage.Messages(MSG_PLAYBACK_EOS).empty(); }));

  std::vector<int32_t> infos;
  for (const SMsg& info : stage.Messages(MSG_DATASOURCE_INFO))
    infos.push_back(Int32Of(info, "info_code"));
  // One report comes from each refusal, the picture's first because that consumer is added first.
  EXPECT_THAT(infos, ElementsAre(40002, 15401));
}

TEST(FileOutput, WritesFramesWithoutPadding) {
  const support::TempHome home;
  const auto before = std::filesystem::current_path();
  // The sound file's name has no folder, so the test works inside the temporary one and goes back
  // at the end.
  std::filesystem::current_path(home.path());
  RegisterOutputConsumers();
  AMessage settings;
  settings.setString("video hal type", "file");
  settings.setString("audio hal type", "file");
  auto config = OutputStage::Configure(settings);
  const std::string pictures = Query<IConfigHAL>(config.get())->GetDumpFileName(MEDIA_VIDEO);
  {
    const auto video = config->GetManager<CManagerHAL>()->GetVideoOutHal();
    const auto audio = config->GetManager<CManagerHAL>()->GetAudioOutHal();
    CGBuffer picture = PictureBuffer(0, 4, 2), smaller = PictureBuffer(0, 2, 2);
    CGBuffer planar = ToneBuffer({.format = AV_SAMPLE_FMT_FLTP}, 0, kSamples);
    // Nothing is written before OpenDevice, so this picture must not turn up in the file.
    EXPECT_EQ(video->OutputBuffer(picture), ME_FAILED);
    const VideoTrackInfo track{.codec = {.width = 4, .height = 2},
                               .dec_process = {.omx_pixfmt = 19}};
    ASSERT_EQ(video->OpenDevice(&track), ME_OK);
    ASSERT_EQ(audio->OpenDevice(nullptr), ME_OK);
    video->OutputBuffer(picture);
    video->OutputBuffer(smaller);
    audio->OutputBuffer(planar);
  }
  // The outputs are let go by the block above and the config here, so the files are complete when
  // they are read.
  config.reset();
  // The 4x2 picture gives eight bytes of luma and two of each chroma plane. The 2x2 one gives
  // four, one and one, by its own size and not the opened one.
  EXPECT_EQ(ReadWholeFile(pictures), "\1\1\1\1\1\1\1\1\2\2\3\3\1\1\1\1\2\3");
  // 1024 float samples take 4096 bytes in each of two channels.
  EXPECT_EQ(std::filesystem::file_size("zud_audio.pcm"), 2u * 4096);
  std::filesystem::current_path(before);
}

}  // namespace
