// From the first command to the engine's deletion.

#include <gmock/gmock.h>

#include <future>
#include <numeric>
#include <random>

#include "media/pipeline/engine/message_items.h"
#include "tests/engine_rig/engine_rig.h"
#include "tests/support/wait_until.h"

using support::waitUntil;
using testing::ElementsAre;

namespace {

// Ten units with pacing off keep a test that plays to the end short. kLong is for tests that must
// still be playing while they act.
constexpr FakeSettings kShort{.units = 10, .paced = false};
constexpr FakeSettings kLong{.units = 100000};

// Half-open: Range(0, 10) is 0 to 9, the numbers of a ten-unit film. `end` must not be below
// `from`, since the difference sizes the vector.
std::vector<int32_t> Range(int32_t from, int32_t end) {
  std::vector<int32_t> numbers(end - from);
  std::iota(numbers.begin(), numbers.end(), from);
  return numbers;
}

// Polls, because pictures arrive on other threads. It looks through all that were presented, so a
// picture that has already passed still counts.
bool Shows(const FakeFilm& film, int32_t picture) {
  return waitUntil([&] { return std::ranges::count(film.Numbers(MEDIA_VIDEO), picture) > 0; });
}

// A report without a position yields -1 and keeps its place, so the list is as long as the number
// of reports.
std::vector<int64_t> SeekTargets(const EngineRig& rig) {
  std::vector<int64_t> targets;
  for (const SMsg& report : rig.Reports(MSG_SEEK_COMPLETE))
    targets.push_back(FindInt64(report.param, "position").value_or(-1));
  return targets;
}

TEST(Engine, PlaysEveryUnitAndReportsInOrder) {
  FakeFilm film({.units = 10});
  EngineRig rig;
  ASSERT_EQ(rig->AddSource(film.Url().c_str(), AMessage()), ME_OK);
  ASSERT_EQ(rig->PrepareSourceAsync(), ME_OK);
  ASSERT_TRUE(rig.WaitFor(MSG_PLAYBACK_PREPARED));
  ASSERT_EQ(rig->StartPlay(0), ME_OK);
  ASSERT_TRUE(rig.WaitFor(MSG_PLAYBACK_EOS));
  EXPECT_EQ(rig.State(), EPB_STATE_COMPLETED);
  EXPECT_EQ(rig->StopPlay(), ME_OK);
  // Checked right after StopPlay has returned: the stop itself must take the modules down, not the
  // deletion that follows.
  EXPECT_EQ(film.liveModules, 0);
  // The exit report comes from the deletion, so the engine has to go before the order is compared.
  rig.engine = nullptr;

  const std::vector<int32_t> expected = {MSG_STATISTICS_PREPARED,   MSG_MEDIA_SET_VIDEO_SIZE,
                                         MSG_MEDIA_CURRENT_BITRATE, MSG_PLAYBACK_PREPARED,
                                         MSG_DATASOURCE_BUFFERDONE, MSG_FIRST_FRAME,
                                         MSG_BEGIN_PLAYBACK,        MSG_PLAYBACK_EOS,
                                         MSG_STATISTICS_STOPED,     MSG_ENGINE_THREAD_EXIT};
  // Order picks the listed codes out of all reports as they came. A report that came twice would
  // therefore fail here as well as one that is missing or misplaced.
  EXPECT_EQ(rig.Order(expected), expected);
  EXPECT_EQ(FindInt32(rig.Reports(MSG_MEDIA_SET_VIDEO_SIZE).at(0).param, "height"), 48);
  EXPECT_EQ(film.Numbers(MEDIA_VIDEO), Range(0, 10));
  EXPECT_EQ(film.Numbers(MEDIA_AUDIO), Range(0, 10));
}

TEST(Engine, ReportsTheFirstFrameBeforeTheBeginWhenTheSoundWasReadyFirst) {
  FakeFilm film(kLong);
  EngineRig rig;
  ASSERT_EQ(rig.Prepare(film), ME_OK);
  // All three reports are handed in while the engine is held, so their order is fixed and does not
  // depend on real consumers.
  rig.Hold();
  const auto report = [&](MediaType type, int32_t code) {
    dynamic_cast<CModule&>(*rig.Module(KIND_CONSUMER, type)).NotifyEngineSync(SMsg(code));
  };
  // The sound's begin must not go out alone: the engine's own begin stands for all consumers, so
  // it has to wait for the picture's, and the first frame gets ahead of it.
  report(MEDIA_AUDIO, MSG_BEGIN_PLAYBACK);
  report(MEDIA_VIDEO, MSG_FIRST_FRAME);
  report(MEDIA_VIDEO, MSG_BEGIN_PLAYBACK);
  rig.Release();
  ASSERT_TRUE(rig.WaitFor(MSG_BEGIN_PLAYBACK));
  EXPECT_THAT(rig.Order({MSG_FIRST_FRAME, MSG_BEGIN_PLAYBACK}),
              ElementsAre(MSG_FIRST_FRAME, MSG_BEGIN_PLAYBACK));
}

TEST(Engine, PlaysFilmsOfOneStreamAndDoesNotWaitForAStarvedOne) {
  for (const FakeSettings& settings : {FakeSettings{.video = false}, FakeSettings{.audioTracks = 0},
                                       FakeSettings{.starved = MEDIA_AUDIO}}) {
    FakeFilm film(settings);
    EngineRig rig;
    ASSERT_TRUE(rig.Play(film));
    const MediaType type = settings.video ? MEDIA_VIDEO : MEDIA_AUDIO;
    // Three units, not one, show that playback runs on after the start. In the starved case the
    // picture is watched, as the sound has nothing to present.
    EXPECT_TRUE(waitUntil([&] { return film.Numbers(type).size() >= 3; }));
    EXPECT_TRUE(rig.Reports(MSG_PLAYBACK_PREPARED).empty()) << "only the posted prepare has it";
  }
}

// The prepare fails at the sourcer, at a decoder or at a consumer. Each must give one error report
// and no success, leave the engine initialized, and let a stop remove whatever modules were
// already made.
TEST(Engine, ReportsAFailedPrepareAndStillStops) {
  for (const FakeSettings& settings :
       {FakeSettings{.sourcerScore = -105}, FakeSettings{.brokenDecoder = MEDIA_AUDIO},
        FakeSettings{.brokenConsumer = MEDIA_VIDEO}}) {
    FakeFilm film(settings);
    EngineRig rig;
    EXPECT_NE(rig.Prepare(film), ME_OK);
    EXPECT_THAT(rig.Order({MSG_STATISTICS_PREPARED, MSG_STATISTICS_ERROR}),
                ElementsAre(MSG_STATISTICS_ERROR));
    EXPECT_EQ(rig.State(), EPB_STATE_INITIALIZED);
    EXPECT_EQ(rig->StopPlay(), ME_OK);
    EXPECT_EQ(film.liveModules, 0);
  }
}

TEST(Engine, ReportsNoErrorOfAPrepareThatAStopBreaksOff) {
  FakeFilm film({.sourcerScore = -105});
  EngineRig rig;
  ASSERT_EQ(rig->AddSource(film.Url().c_str(), AMessage()), ME_OK);
  rig.Hold();
  ASSERT_EQ(rig->PrepareSourceAsync(), ME_OK);
  // StopPlay waits for the engine, which is held, so it needs a thread of its own.
  auto stop = std::async(std::launch::async, [&] { return rig->StopPlay(); });
  // The interrupt shows that the stop has begun while the prepare still waits in the queue.
  // Released earlier, the prepare could fail by itself first and rightly report an error.
  ASSERT_TRUE(waitUntil([&] { return rig->Env().GetSourceInterrupt(); }));
  rig.Release();
  EXPECT_EQ(stop.get(), ME_OK);
  EXPECT_TRUE(rig.Reports(MSG_STATISTICS_ERROR).empty());
}

TEST(Engine, RefusesWhatItsStateDoesNotAllow) {
  EngineRig rig;
  EXPECT_EQ(rig->AddSource(std::string(8191, 'a').c_str(), AMessage()), ME_OK);
  // 8191 characters are the most an address may have. The refused call comes when the engine is
  // already initialized and leaves that state as it was.
  EXPECT_EQ(rig->AddSource(std::string(8192, 'a').c_str(), AMessage()), ME_FAILED);
  // The first pass runs in the initialized state and its StopPlay leads to idle, where the second
  // pass repeats the same calls. SetConfig is refused there too: a stopped engine can only be
  // deleted.
  for (const EngineState state : {EPB_STATE_INITIALIZED, EPB_STATE_IDLE}) {
    ASSERT_EQ(rig.State(), state);
    for (const int32_t result :
         {rig->StartPlay(0), rig->PausePlay(), rig->ResumePlay(), rig->SeekPlay(0),
          rig->FlushPlay(), rig->SelectTrack(MEDIA_AUDIO, 1, false),
          rig->SetConfig(std::make_shared<AMessage>())})
      EXPECT_EQ(result, ME_WRONG_STATE);
    EXPECT_EQ(rig->AddSubtitleSource("film.srt"), ME_NOT_NOW);
    EXPECT_EQ(rig->StopPlay(), ME_OK);
  }
  EXPECT_EQ(rig->PrepareSource(), ME_WRONG_STATE);
  // StopPlay succeeded twice, but the one made in idle had nothing to stop and reports nothing.
  EXPECT_EQ(rig.Reports(MSG_STATISTICS_STOPED).size(), 1u);
}

TEST(Engine, ShowsTheLastTargetAfterAHundredQuickSeeksAndPauses) {
  FakeFilm film(kLong);
  EngineRig rig;
  ASSERT_TRUE(rig.Play(film));
  // The fixed seed gives the same mix of pauses on every run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int32_t seek = 1; seek <= 100; ++seek) {
    // Targets go from unit 500 to unit 50000 in steps of 500.
    ASSERT_EQ(rig->SeekPlay(seek * 500 * kFakeUnitTicks), ME_OK);
    if (random() % 2 == 0) continue;
    ASSERT_EQ(rig.State() == EPB_STATE_PAUSED ? rig->ResumePlay() : rig->PausePlay(), ME_OK);
  }
  // An odd number of switches leaves the engine paused, and then no later picture would come.
  if (rig.State() == EPB_STATE_PAUSED) rig->ResumePlay();
  EXPECT_TRUE(Shows(film, 50000));
  // The target's own picture could come from the seek alone; five units further on prove that
  // playback continues.
  EXPECT_TRUE(Shows(film, 50005));
  EXPECT_TRUE(waitUntil([&] { return film.Numbers(MEDIA_AUDIO).back() > 50000; }));
  EXPECT_EQ(SeekTargets(rig).back(), 50000 * kFakeUnitTicks);
}

TEST(Engine, ServesOnlyTheLatestOfTheSeeksThatHavePiledUp) {
  const struct {
    int32_t seeks;
    bool thenPause;
    // Targets are 1, 2, 3 in ticks. Two waiting seeks are both served, while of three only the
    // third is. A pause behind two seeks leaves only the second; behind a single one it takes
    // nothing away.
    std::vector<int64_t> served;
  } cases[] = {{2, false, {1, 2}}, {3, false, {3}}, {1, true, {1}}, {2, true, {2}}};
  for (const auto& c : cases) {
    FakeFilm film(kLong);
    EngineRig rig;
    ASSERT_TRUE(rig.Play(film));
    rig.Hold();
    for (int32_t target = 1; target <= c.seeks; ++target) rig->SeekPlay(target);
    // PausePlay would block this thread while the engine is held. Without a pause the && ends the
    // task at once.
    auto pause = std::async(std::launch::async, [&] { return c.thenPause && rig->PausePlay(); });
    // The bool counts as one: two seeks and a pause make three commands. All must be queued before
    // the release, or the engine would not see them piled up.
    const size_t commands = c.seeks + c.thenPause;
    EXPECT_TRUE(waitUntil([&] { return rig->GetCmdQueue()->GetDataCnt() == commands; }));
    rig.Release();
    pause.wait();
    ASSERT_TRUE(rig.WaitFor(MSG_SEEK_COMPLETE, c.served.size()));
    // Waits until the whole queue is served, so a seek report too many would be in the list by
    // now.
    rig->ResponseAck();
    EXPECT_EQ(SeekTargets(rig), c.served);
    EXPECT_EQ(rig.State(), c.thenPause ? EPB_STATE_PAUSED : EPB_STATE_STARTED);
  }
}

TEST(Engine, BeginsWhereItWasSentBeforeTheStartAndPlaysAgainFromAnyPlace) {
  FakeFilm film(kShort);
  EngineRig rig;
  ASSERT_EQ(rig.Prepare(film), ME_OK);
  EXPECT_EQ(rig->SeekPlay(8 * kFakeUnitTicks), ME_OK);
  // No wait is needed: in the prepared state the seek runs on the caller's thread and has reported
  // when it returns.
  EXPECT_THAT(SeekTargets(rig), ElementsAre(8 * kFakeUnitTicks));
  // The earlier seek wins over the 0 given here, so the first pictures are 8 and 9. After the end,
  // the second start's 7 does count and gives 7, 8, 9.
  rig->StartPlay(0);
  ASSERT_TRUE(rig.WaitFor(MSG_PLAYBACK_EOS));
  EXPECT_EQ(rig->SeekPlay(0), ME_WRONG_STATE);
  rig->StartPlay(7 * kFakeUnitTicks);
  ASSERT_TRUE(rig.WaitFor(MSG_PLAYBACK_EOS, 2));
  EXPECT_THAT(film.Numbers(MEDIA_VIDEO), ElementsAre(8, 9, 7, 8, 9));
}

TEST(Engine, AnnouncesEachLoopAndEndsAfterTheLast) {
  FakeFilm film(kShort);
  EngineRig rig(Items({{"looptimes", 2}}));
  ASSERT_TRUE(rig.Play(film));
  ASSERT_TRUE(rig.WaitFor(MSG_PLAYBACK_EOS));
  EXPECT_THAT(
      rig.Order({MSG_PLAYBACK_EOS, MSG_PLAYBACK_LOOP_COMPLETE}),
      ElementsAre(MSG_PLAYBACK_LOOP_COMPLETE, MSG_PLAYBACK_LOOP_COMPLETE, MSG_PLAYBACK_EOS));
  // Two loops come on top of the first pass: 3 times 10 units.
  EXPECT_EQ(film.Numbers(MEDIA_AUDIO).size(), 30u);
}

TEST(Engine, PreparesTheQueuedSourceWhenTheFirstHasEnded) {
  FakeFilm first(kLong);
  FakeFilm second(kShort);
  EngineRig rig;
  ASSERT_TRUE(rig.Play(first));
  // A refused source must not take the place in the queue, as the next call shows. One source can
  // wait there; a further one gets ME_PENDING.
  EXPECT_EQ(rig->AddNextSource("nowhere", AMessage()), ME_FAILED);
  EXPECT_EQ(rig->AddNextSource(second.Url().c_str(), AMessage()), ME_OK);
  EXPECT_EQ(rig->AddNextSource(second.Url().c_str(), AMessage()), ME_PENDING);
  // Unit 99998, so that the long film ends soon.
  rig->SeekPlay((kLong.units - 2) * kFakeUnitTicks);
  ASSERT_TRUE(rig.WaitFor(MSG_PLAYBACK_EOS));
  // With a source queued, the end leads to prepared instead of completed. The next StartPlay needs
  // no prepare from the caller.
  EXPECT_EQ(rig.State(), EPB_STATE_PREPARED);
  EXPECT_EQ(first.liveModules, 0);

  rig->StartPlay(0);
  ASSERT_TRUE(rig.WaitFor(MSG_PLAYBACK_EOS, 2));
  EXPECT_EQ(second.Numbers(MEDIA_VIDEO), Range(0, 10));
}

TEST(Engine, SwitchesToAnotherSoundTrack) {
  FakeFilm film({.units = 100000, .audioTracks = 2});
  EngineRig rig;
  ASSERT_TRUE(rig.Play(film));
  EXPECT_EQ(rig->SelectTrack(MEDIA_AUDIO, kFakeAudioTrack, false), ME_OK);
  EXPECT_EQ(film.liveModules, 5) << "it was selected already";
  EXPECT_EQ(rig->SelectTrack(MEDIA_AUDIO, 7, false), ME_NOT_EXIST);
  EXPECT_EQ(rig->RemoveSelectedTrack(MEDIA_AUDIO, kFakeAudioTrack, false), ME_NO_MODULE);
  EXPECT_EQ(rig->SelectTrack(MEDIA_AUDIO, 2, false), ME_OK);
  // Nothing may have been presented yet, so an empty unit stands in until the new track is heard.
  EXPECT_TRUE(
      waitUntil([&] { return film.Last(MEDIA_AUDIO).value_or(PresentedUnit{}).track == 2; }));
}

TEST(Engine, ASoundTrackChosenInAPauseGoesOnFromThere) {
  FakeFilm film({.units = 100000, .audioTracks = 2});
  EngineRig rig;
  ASSERT_TRUE(rig.Play(film));
  ASSERT_TRUE(waitUntil([&] { return film.Numbers(MEDIA_AUDIO).size() > 5; }));
  ASSERT_EQ(rig->PausePlay(), ME_OK);
  const int32_t pausedAt = film.Last(MEDIA_AUDIO)->number;
  ASSERT_EQ(rig->SelectTrack(MEDIA_AUDIO, 2, false), ME_OK);
  ASSERT_EQ(rig->ResumePlay(), ME_OK);
  ASSERT_TRUE(waitUntil([&] { return film.Last(MEDIA_AUDIO)->track == 2; }));
  const auto heard = film.Presented(MEDIA_AUDIO);
  // The new track may repeat a little but must not skip: paused at unit 6, it has to begin at 7 or
  // before.
  EXPECT_LE(std::ranges::find(heard, 2, &PresentedUnit::track)->number, pausedAt + 1);
  // The switch must not show up as a seek the caller never asked for.
  EXPECT_TRUE(rig.Reports(MSG_SEEK_COMPLETE).empty());
}

TEST(Engine, ASoundTrackChosenRightAfterASeekPlaysWhereThatLed) {
  FakeFilm film({.units = 100000, .audioTracks = 2});
  EngineRig rig;
  ASSERT_TRUE(rig.Play(film));
  rig.Hold();
  rig->SeekPlay(50000 * kFakeUnitTicks);
  auto choice =
      std::async(std::launch::async, [&] { return rig->SelectTrack(MEDIA_AUDIO, 2, false); });
  // Both commands have to wait together, so that the track is chosen before any sound from the new
  // place could have set the position.
  EXPECT_TRUE(waitUntil([&] { return rig->GetCmdQueue()->GetDataCnt() == 2; }));
  rig.Release();
  EXPECT_EQ(choice.get(), ME_OK);
  ASSERT_TRUE(waitUntil([&] { return film.Last(MEDIA_AUDIO)->track == 2; }));
  EXPECT_GE(film.Last(MEDIA_AUDIO)->number, 50000);
}

TEST(Engine, EndsWithTheSelectedSoundTrackAndNotWithTheOneBefore) {
  FakeFilm film({.units = 100000, .video = false, .audioTracks = 2});
  EngineRig rig;
  ASSERT_TRUE(rig.Play(film));
  ASSERT_EQ(rig->SelectTrack(MEDIA_AUDIO, 2, false), ME_OK);
  rig->SeekPlay((100000 - 10) * kFakeUnitTicks);
  ASSERT_TRUE(rig.WaitFor(MSG_PLAYBACK_EOS));
  // The last unit is 99999, and one missing is accepted. With no picture in the film, an end taken
  // from the old track would come too early.
  EXPECT_GE(film.Last(MEDIA_AUDIO)->number, 100000 - 2);
}

TEST(Engine, TwoAtOnceLeaveNoThreadBehindHoweverTheyEnd) {
  const int32_t threadsBefore = CThread::GetThreadCount();
  const auto rounds = [](int32_t firstEnding) {
    for (int32_t round = 0; round < 100; ++round) {
      // Declared outside the block, so the film outlives the engine and can still be asked once
      // that is deleted.
      FakeFilm film(kShort);
      {
        EngineRig rig;
        ASSERT_TRUE(rig.Play(film));
        // Ending 0 plays to the end and stops, 1 stops at once, 2 forces the stop and 3 leaves it
        // all to the deletion. The threads start at 0 and 1, so equal rounds end differently.
        const int32_t ending = (firstEnding + round) % 4;
        if (ending == 0) {
          ASSERT_TRUE(rig.WaitFor(MSG_PLAYBACK_EOS));
          EXPECT_EQ(film.Numbers(MEDIA_VIDEO), Range(0, 10));
        }
        rig->SeekPlay(0);
        if (ending <= 1) rig->StopPlay();
        if (ending == 2) rig->ForceStop();
      }
      ASSERT_EQ(film.liveModules, 0);
    }
  };
  std::jthread other(rounds, 1);
  rounds(0);
  // Joined by hand, since the destructor would do so only after the threads are counted.
  other.join();
  EXPECT_EQ(CThread::GetThreadCount(), threadsBefore);
}

TEST(Engine, ForceStopEndsASourcerThatBlocksForEverAndFreesWhoeverWaits) {
  for (const bool inOpen : {true, false}) {
    const int32_t threadsBefore = CThread::GetThreadCount();
    FakeFilm film({.blockInOpen = inOpen, .blockAtUnit = 3});
    EngineRig rig;
    auto caller = std::async(std::launch::async, [&] {
      if (const int32_t error = rig.Prepare(film)) return error;
      rig->StartPlay(0);
      return waitUntil([&] { return film.blocked.load(); }) ? rig->PausePlay() : ME_TIMEOUT;
    });
    ASSERT_TRUE(waitUntil([&] { return film.blocked.load(); }));
    // The caller must really be stuck, in the prepare or in the pause, or ForceStop would have
    // nobody to free.
    ASSERT_EQ(caller.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);

    EXPECT_EQ(rig->ForceStop(), ME_OK);
    // ME_NOT_NOW is for a caller that was waiting; ME_WRONG_STATE can come when its pause arrives
    // only after the engine has gone idle.
    EXPECT_THAT(caller.get(), testing::AnyOf(ME_NOT_NOW, ME_WRONG_STATE));
    EXPECT_EQ(film.liveModules, 0);
    EXPECT_EQ(rig.State(), EPB_STATE_IDLE);
    EXPECT_EQ(rig->ResponseAck(), ME_NOT_NOW);
    EXPECT_EQ(rig->ForceStop(), ME_OK);
    rig.engine = nullptr;
    EXPECT_EQ(CThread::GetThreadCount(), threadsBefore);
    EXPECT_TRUE(rig.Order({MSG_STATISTICS_ERROR, MSG_ENGINE_THREAD_EXIT}).empty());
  }
}

TEST(Engine, ForceStopMayComeAtAnyMomentWhileOthersAsk) {
  for (int32_t round = 0; round < 100; ++round) {
    FakeFilm film(kShort);
    EngineRig rig;
    // Both threads are declared after the engine, so they are joined before it is deleted.
    const std::jthread asker([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        const auto query = std::make_shared<AMessage>();
        query->setInt64("current position", 0);
        rig->GetPlaybackParam(query);
        std::this_thread::sleep_for(std::chrono::microseconds(100));
      }
    });
    const std::jthread caller([&] {
      rig.Prepare(film);
      rig->StartPlay(0);
      rig->SeekPlay(kFakeUnitTicks);
      rig->StopPlay();
    });
    // The delay grows with the square, from 0 to 19602 microseconds, so many rounds hit the first
    // moments of the prepare and the later ones reach further.
    std::this_thread::sleep_for(std::chrono::microseconds(round * round * 2));
    rig->ForceStop();
    // Polled, because the caller may still be inside one of its calls when ForceStop returns.
    EXPECT_TRUE(waitUntil([&] { return film.liveModules == 0; }));
  }
}

}  // namespace
