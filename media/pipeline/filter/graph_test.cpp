/*
 * Runs whole graphs of filters over fake films and checks what the consumers present. The usual
 * path is Prepare, which builds the modules, then Start, a wait for the first syncs, and Begin;
 * the film records the units presented, the graph the messages that reached its engine. Modules
 * work on threads of their own, so results are awaited with waitUntil before they are compared. A
 * film is declared ahead of its graph, so that it outlives the modules that report to it.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>
#include <thread>

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"
#include "media/rezav/module/sourcer.h"
#include "tests/fake_modules/fake_film.h"
#include "tests/fake_modules/filter_graph.h"
#include "tests/support/wait_until.h"

using support::waitUntil;
using testing::ElementsAre;
using testing::Field;

namespace {
constexpr int32_t kEndless = 1'000'000;

// Leaves out `end`, so Range(0, 0) is empty and stands for a medium that the film lacks.
std::vector<int32_t> Range(int32_t first, int32_t end) {
  std::vector<int32_t> numbers(end - first);
  std::iota(numbers.begin(), numbers.end(), first);
  return numbers;
}

// -1 means that the message has no such item, which some cases below expect.
int32_t Item(const SMsg& msg, const char* name) {
  int32_t value = -1;
  msg.param.findInt32(name, &value);
  return value;
}

bool Reaches(const FilterGraph& graph, FilterFlag flag) {
  return waitUntil([&] { return graph.AllConsumers(flag); });
}

bool Begins(FilterGraph& graph) {
  if (!Reaches(graph, EFLAG_FILTER_FIRST_SYNC)) return false;
  graph.Begin();
  return true;
}

bool Plays(FilterGraph& graph, const FakeFilm& film) {
  if (graph.Prepare(film.Url()) != ME_OK) return false;
  graph.Start();
  return Begins(graph);
}

// Whether three more units come.
bool GoesOn(const FakeFilm& film, MediaType type) {
  const size_t before = film.Presented(type).size();
  return waitUntil([&] { return film.Presented(type).size() >= before + 3; });
}

int32_t SelectTrack(FilterGraph& graph, MediaType type, int32_t track) {
  SCmd select;
  select.mediaType = type;
  select.param.setInt32("track", track);
  return graph.sourcer->SelectTrack(graph.Sourcer().get(), select);
}

// The item goes out as 0 and is read back from the same message, so 0 is also the result when the
// consumer fills in nothing.
int64_t Position(IModule& consumer) {
  AMessage query;
  query.setInt64("current position", 0);
  consumer.QueryModuleInfo(&query);
  int64_t position = 0;
  query.findInt64("current position", &position);
  return position;
}

// One sourcer, and a decoder and a consumer for each medium: 1 + 2 + 2 = 5 modules with both, 1 +
// 2 = 3 with one. Two sound tracks still make 3, as only one of them gets a pipeline.
TEST(Graph, PresentsEveryUnitOnceAndInOrder) {
  const struct {
    bool video;
    int32_t audioTracks;
    int32_t modules;
  } cases[] = {{true, 1, 5}, {true, 0, 3}, {false, 2, 3}};
  for (const auto& c : cases) {
    FakeFilm film({.units = 200, .video = c.video, .audioTracks = c.audioTracks, .paced = false});
    FilterGraph graph;
    ASSERT_TRUE(Plays(graph, film));
    EXPECT_EQ(film.liveModules, c.modules);
    graph.config->Dump();
    ASSERT_TRUE(Reaches(graph, EFLAG_FILTER_EOS));
    EXPECT_EQ(film.Numbers(MEDIA_VIDEO), Range(0, c.video ? 200 : 0));
    EXPECT_EQ(film.Numbers(MEDIA_AUDIO), Range(0, c.audioTracks > 0 ? 200 : 0));

    graph.Filter(KIND_CONSUMER, c.video ? MEDIA_VIDEO : MEDIA_AUDIO)->ClearEos();
    EXPECT_FALSE(graph.AllConsumers(EFLAG_FILTER_EOS));
    graph.Stop();
    EXPECT_EQ(film.liveModules, 0);
  }
}

TEST(Graph, SoundSetsTheClockAndPicturesFollowIt) {
  FakeFilm film({.units = kEndless});
  FilterGraph graph;
  ASSERT_EQ(graph.Prepare(film.Url()), ME_OK);
  const int64_t start = 1000 * kFakeUnitTicks;
  // Comes before Start, so the first picture has to be unit 1000, with none from the beginning of
  // the film.
  Query<IModuleSourcer>(graph.Sourcer().get())->SeekSource(start, 1);
  graph.Start();
  ASSERT_TRUE(Begins(graph));
  ASSERT_TRUE(GoesOn(film, MEDIA_AUDIO));
  EXPECT_EQ(film.Numbers(MEDIA_VIDEO).front(), 1000);
  EXPECT_GT(Position(*graph.Pipeline(MEDIA_VIDEO)->GetModule(SELECT_CONSUMER)),
            start - kTicksPerSecond);
  EXPECT_EQ(graph.pipelines->FindObserver(*graph.Pipeline(MEDIA_VIDEO)),
            graph.pipelines->FindObserver(*graph.Pipeline(MEDIA_AUDIO)));
}

TEST(Graph, EarlyPicturesWaitInTheSyncQueueAndNoneIsLost) {
  FakeFilm film({.units = 20});
  FilterGraph graph;
  ZudLogChangeConfig([](ZudLogConfig& config) { config.dropComponent = 0; });
  // EXPECT and not ASSERT, which would leave the test on failure and skip the line that restores
  // the log settings for the tests after it.
  EXPECT_TRUE(Plays(graph, film) && Reaches(graph, EFLAG_FILTER_EOS));
  ZudLogChangeConfig([](ZudLogConfig& config) { config = {}; });
  EXPECT_EQ(film.Numbers(MEDIA_VIDEO), Range(0, 20));
}

// The targets run from unit 0 in steps of 7 up to 99 * 7 = 693. Begin is left out in odd rounds,
// so that the next seek also meets a graph that has synced but not begun. The last seek goes to
// 900, after which exactly the units 900 to 999 may appear.
TEST(Graph, AfterManySeeksOnlyTheLastTargetPlays) {
  FakeFilm film({.units = 1000, .paced = false});
  FilterGraph graph;
  ASSERT_TRUE(Plays(graph, film));
  for (int32_t round = 0; round < 100; ++round) {
    graph.Pause();
    graph.Seek(round * 7 * kFakeUnitTicks);
    graph.Resume();
    ASSERT_TRUE(Reaches(graph, EFLAG_FILTER_FIRST_SYNC));
    if (round % 2 == 0) graph.Begin();
  }
  graph.Pause();
  // Counted while paused, so that the pictures of earlier rounds can be cut off below.
  const auto before = std::ssize(film.Numbers(MEDIA_VIDEO));
  graph.Seek(900 * kFakeUnitTicks);
  EXPECT_TRUE(graph.pipelines->IsVideoPipelinesEmpty());
  graph.Resume();
  ASSERT_TRUE(Begins(graph) && Reaches(graph, EFLAG_FILTER_EOS));
  const std::vector<int32_t> shown = film.Numbers(MEDIA_VIDEO);
  EXPECT_EQ(std::vector(shown.begin() + before, shown.end()), Range(900, 1000));
}

TEST(Graph, AFailedPrepareSaysWhyAndLeavesNothingBehind) {
  // The result 1 is kAcceptRefused, handed back unchanged from the filter that could make no
  // module to the caller of Prepare. A broken video decoder leaves the audio item unset, hence -1:
  // only a failing audio decoder is written to the error report.
  const struct {
    FakeSettings film;
    int32_t result;
    const char* item;
    int32_t value;
  } cases[] = {
      {{.sourcerScore = -103}, ME_NO_MODULE, "statis error source", 3},
      {{.sourcerScore = -5}, ME_NO_MODULE, "statis error source", 0},
      {{.brokenDecoder = MEDIA_AUDIO}, 1, "static error hw decoder audio no exist", 1},
      {{.brokenDecoder = MEDIA_VIDEO}, 1, "static error hw decoder audio no exist", -1},
      {{.brokenConsumer = MEDIA_AUDIO}, 1, "statis error source", -1},
  };
  for (const auto& c : cases) {
    for (const bool force : {false, true}) {
      FakeFilm film(c.film);
      FilterGraph graph;
      EXPECT_EQ(graph.Prepare(film.Url()), c.result);
      EXPECT_EQ(Item(graph.config->GetStatisticsMessages()->TakeErrorReport(), c.item), c.value);
      // Either way of stopping has to release the modules that were made before Prepare failed.
      force ? graph.ForceStop() : graph.Stop();
      EXPECT_EQ(film.liveModules, 0);
    }
  }
}

TEST(Graph, AHardwareDecoderThatFailsMakesWayForSoftware) {
  FakeFilm film({.brokenHardware = true});
  FilterGraph graph;
  ASSERT_EQ(graph.Prepare(film.Url()), ME_OK);
  // One message only: the filter reports a decoder after it has been created, so the failed
  // hardware one leaves no trace here.
  ASSERT_EQ(graph.Messages(MSG_DATASOURCE_INFO).size(), 1u);
  EXPECT_EQ(Item(graph.Messages(MSG_DATASOURCE_INFO)[0], "video is hw"), 0);
}

TEST(Graph, AConsumerThatWaitsAloneAsksToBeginWithItsLatestCheck) {
  FakeFilm film({.starved = MEDIA_AUDIO});
  FilterGraph graph;
  ASSERT_EQ(graph.Prepare(film.Url()), ME_OK);
  graph.Start();
  // Delayed messages wait for the clock, so that the second report comes before the first check.
  graph.clock->Pause();
  ASSERT_TRUE(waitUntil([&] { return graph.Messages(MSG_BEGIN_PLAYBACK).size() == 1; }));
  // A second first sync, made by hand, raises the filter's count from 0 to 1 while check 0 is
  // still held up. Check 0 then ends as outdated, and check 1 runs out of patience and asks to
  // force playback. Repeats stay inside the filter, so the engine sees just two checks.
  Query<IMsgSink>(graph.Filter(KIND_CONSUMER, MEDIA_VIDEO).get())
      ->SendMsg(SMsg(MSG_BEGIN_PLAYBACK));
  graph.clock->Resume();
  ASSERT_TRUE(waitUntil([&] { return graph.Messages(MSG_CHECK_FIRST_SYNC).size() == 2; }));
  for (const SMsg& check : graph.Messages(MSG_CHECK_FIRST_SYNC))
    EXPECT_EQ(Item(check, "Force First Sync") == 1, Item(check, "first sync count") == 1);
}

TEST(Graph, NobodyWaitsForATrackThatTheSourcerKnowsToBeFarOff) {
  EXPECT_TRUE(support::inOneOfTries([] {
    FakeFilm film({.starved = MEDIA_AUDIO, .knowsStarved = true});
    FilterGraph graph;
    EXPECT_EQ(graph.Prepare(film.Url()), ME_OK);
    graph.Start();
    EXPECT_TRUE(waitUntil([&] { return !graph.Messages(MSG_CHECK_FIRST_SYNC).empty(); }));
    const SMsg check = graph.Messages(MSG_CHECK_FIRST_SYNC).at(0);
    EXPECT_EQ(Item(check, "Force First Sync"), 1);
    int64_t since = 0;
    EXPECT_TRUE(check.param.findInt64("first sync since", &since));
    // Returned and not expected, so that a slow run counts as a failed try and not as a failed
    // test.
    return SteadyMs() - since < 1500;  // as long as for any other track
  }));
}

TEST(Graph, SwitchesSoundTracksThereAndBack) {
  FakeFilm film({.units = kEndless, .audioTracks = 2});
  FilterGraph graph;
  ASSERT_TRUE(Plays(graph, film));
  for (const int32_t track : {kFakeAudioTrack + 1, kFakeAudioTrack}) {
    ASSERT_EQ(SelectTrack(graph, MEDIA_AUDIO, track), ME_OK);
    ASSERT_TRUE(GoesOn(film, MEDIA_AUDIO));
    EXPECT_EQ(film.Last(MEDIA_AUDIO)->track, track);
    // The 5 modules of the start and a decoder and consumer for the second track. Going back to
    // the first track adds none, since its pair was kept.
    EXPECT_EQ(film.liveModules, 7);
  }
  EXPECT_TRUE(GoesOn(film, MEDIA_VIDEO));
  // Both come from the start of playback; a change of track reports no new first sync.
  EXPECT_EQ(graph.Messages(MSG_BEGIN_PLAYBACK).size(), 2u);
  EXPECT_TRUE(graph.Messages(MSG_AUDIO_DRAINED).empty());
  EXPECT_EQ(SelectTrack(graph, MEDIA_AUDIO, 9), ME_NOT_EXIST);
  EXPECT_EQ(SelectTrack(graph, MEDIA_SUBTITLE, 0), ME_NOT_NOW);
}

TEST(Graph, RebuildsThePicturesPipelineWhileSoundKeepsItsOwn) {
  for (const bool keepPipe : {false, true}) {
    FakeFilm film({.units = 500, .paced = false});
    FilterGraph graph;
    ASSERT_EQ(graph.Prepare(film.Url()), ME_OK);
    graph.Start();
    ASSERT_TRUE(Reaches(graph, EFLAG_FILTER_FIRST_SYNC));
    graph.Pause();
    const PipelineInfo old = graph.Pipeline(MEDIA_VIDEO)->GetInfo();
    ASSERT_EQ(graph.sourcer->ReAccept(graph.Sourcer().get(), MEDIA_VIDEO, {.keepPipe = keepPipe}),
              ME_OK);
    // The pipeline info holds weak pointers, so these show that the old modules are really gone
    // and not just replaced.
    EXPECT_TRUE(old.decoder_module.expired() && old.consumer_module.expired());
    EXPECT_EQ(old.source_pipe.expired(), !keepPipe);
    EXPECT_EQ(graph.pipelines->FindObserver(*graph.Pipeline(MEDIA_VIDEO)),
              graph.pipelines->FindObserver(*graph.Pipeline(MEDIA_AUDIO)));
    graph.Resume();
    graph.Begin();
    ASSERT_TRUE(Reaches(graph, EFLAG_FILTER_EOS));
    // Only the last picture is asked for, while the sound has to be complete, as its pipeline was
    // left alone.
    EXPECT_EQ(film.Last(MEDIA_VIDEO)->number, 499);
    EXPECT_EQ(film.Numbers(MEDIA_AUDIO), Range(0, 500));
  }
}

TEST(Graph, ASecondDecoderTakesOverARunningPipe) {
  FakeFilm film({.units = kEndless});
  FilterGraph graph;
  ASSERT_TRUE(Plays(graph, film));
  // The copy keeps naming the old decoder and consumer after ReAccept has put new ones into the
  // pipeline, so that they can be retired later. Until then both pairs are alive: 5 + 2 = 7
  // modules, and 5 again afterwards.
  const sp<CPipeline> discard = graph.Pipeline(MEDIA_VIDEO)->Clone();
  const sp<IPipe> pipe = discard->GetInfo().source_pipe.lock();
  pipe->DisconnectDownstream();
  ASSERT_EQ(graph.sourcer->ReAccept(graph.Sourcer().get(), MEDIA_VIDEO,
                                    {.pipe = pipe, .onlyAccept = true, .dontStart = true}),
            ME_OK);
  EXPECT_EQ(film.liveModules, 7);
  EXPECT_EQ(discard->RetireDownstream(), ME_OK);
  EXPECT_EQ(film.liveModules, 5);
  // Set before the new modules run, as no Begin follows for them.
  Query<IConfigHAL>(graph.config.get())->SetConsumerFlag(ECONFIG_CONSUMER_DISABLE_FIRST_SYNC);
  graph.Pipeline(MEDIA_VIDEO)->RunPipeline(SELECT_DOWNSTREAM);
  EXPECT_TRUE(GoesOn(film, MEDIA_VIDEO));
}

TEST(Graph, TheNextSourceHearsOfStallsAndThenTakesOver) {
  FakeFilm first({.units = 10, .paced = false});
  FakeFilm second({.units = 20, .paced = false});
  FilterGraph graph;
  ASSERT_TRUE(Plays(graph, first) && Reaches(graph, EFLAG_FILTER_EOS));
  graph.env->GetNextSourceContext()->url = second.Url();
  ASSERT_EQ(graph.sourcer->AcceptNextSource(graph.env), ME_OK);
  // The filter now holds two sourcers, the playing one and the queued one, and each reports a
  // stall. The engine hears of both, the second film of only one.
  for (const sp<IModule>& sender : graph.sourcer->GetModules()) {
    SMsg stall(MSG_DATASOURCE_UNDERFLOW);
    Query<IDataSourceListener>(sender.get())->MsgProc(stall);
  }
  ASSERT_TRUE(waitUntil([&] { return graph.Messages(MSG_DATASOURCE_UNDERFLOW).size() == 2; }));
  EXPECT_EQ(second.underflowsHeard, 1);

  // The first film has set the end-of-stream flags; left standing, they could satisfy the wait for
  // the second film's end too early.
  graph.SendToAll(SCmd(CMD_CLEAR_EOS));
  graph.pipelines->RemovePipelinesByModule(graph.Sourcer().get());
  EXPECT_EQ(first.liveModules, 0);
  graph.env->PromoteNextSource();
  ASSERT_EQ(graph.filters->DriveAcceptModule(), ME_OK);
  graph.Start();
  ASSERT_TRUE(Begins(graph) && Reaches(graph, EFLAG_FILTER_EOS));
  EXPECT_EQ(second.Numbers(MEDIA_VIDEO), Range(0, 20));
}

// The pipe is cut off from its reader and filled with blank commands, so that the accept finds no
// room and the sourcer filter has to keep it. The one live module is the sourcer: no decoder may
// be made yet.
TEST(Graph, AnAcceptWaitsForRoomInItsPipe) {
  FakeFilm film;
  FilterGraph graph;
  graph.env->GetSourceContext()->url = film.Url();
  ASSERT_EQ(graph.sourcer->AcceptSource(graph.env), ME_OK);
  const sp<IFilter> decoders = graph.Filter(KIND_DECODER, MEDIA_VIDEO);
  const sp<IPipe> pipe = graph.sourcer->GetOutputPipe(MEDIA_VIDEO);
  pipe->DisconnectDownstream();
  while (pipe->PostToPipe(SFilterCmd()) == ME_OK) continue;

  SCmd accept(CMD_ACCEPT_MODULE);
  accept.mediaType = MEDIA_VIDEO;
  graph.sourcer->PostCmd(accept);
  EXPECT_EQ(graph.sourcer->ClearEos(), ME_OK);  // other commands are served meanwhile
  EXPECT_EQ(film.liveModules, 1);

  PipeRecord record;
  while (pipe->GetBuffer(record) == ME_OK) continue;
  auto* reader = Query<CPipeAble>(decoders.get());
  // The reader is back before the release, because the release is what tells the sourcer filter of
  // room, and the accept that follows needs someone to answer it.
  pipe->ConnectDownstream(reader);
  pipe->SetListenerMainQ(reader->GetMainQueue());
  pipe->ReleaseBuffer(record);
  EXPECT_TRUE(waitUntil([&] { return graph.Pipeline(MEDIA_VIDEO) != nullptr; }));
}

TEST(Graph, AJumpOfThePicturesAloneEndsTheirFollowingTheClock) {
  FakeFilm film({.units = kEndless});
  FilterGraph graph;
  ASSERT_TRUE(Plays(graph, film));
  const auto* timeStamps = Query<IConfigTimeStamp>(graph.config.get());
  const int32_t before = timeStamps->GetAVSyncPolicy();
  SMsg jump(MSG_SOURCE_PTS_JUMP);
  // Only the pictures are said to jump; no such message is sent for the sound.
  jump.param.setInt32("media_type", MEDIA_VIDEO);
  graph.sourcer->PostMsg(jump);
  ASSERT_TRUE(waitUntil([&] { return graph.Messages(MSG_CHECK_SOURCE_PTS_JUMP).size() == 1; }));
  EXPECT_NE(timeStamps->GetAVSyncPolicy(), before);
}

TEST(Graph, TheSourcerIsToldOfPictureTracksAndANewAddress) {
  struct Listener : CModuleSourcer {
    using CModuleSourcer::CModuleSourcer;
    // Records the commands instead of carrying them out, so their order and parameters can be
    // checked.
    int32_t SendModuleCmd(SCmd cmd, bool) override {
      told.push_back(std::move(cmd));
      return ME_OK;
    }
    std::vector<SCmd> told;
  };
  FilterGraph graph;
  const auto module = std::make_shared<Listener>(ModuleRequest());
  graph.modules->AddModule(graph.sourcer, module);
  SCmd select;
  select.mediaType = MEDIA_VIDEO;
  select.param.setInt32("track", 3);
  // The same track is selected twice: "extra" 0 has to come out as an enable command, 1 as a
  // disable command that names track 3.
  for (const int32_t extra : {0, 1}) {
    select.param.setInt32("extra", extra);
    graph.sourcer->SelectTrack(module.get(), select);
  }
  graph.sourcer->ChangeSource(module.get(), "other.mp4", nullptr);

  ASSERT_THAT(module->told, ElementsAre(Field(&SCmd::code, CMD_ENABLE_TRACK),
                                        Field(&SCmd::code, CMD_DISABLE_TRACK),
                                        Field(&SCmd::code, CMD_CHANGE_MODULE_SOURCE)));
  int32_t track = kNoTrack;
  module->told[1].param.findInt32("disable track", &track);
  EXPECT_EQ(track, 3);
  const char* uri = nullptr;
  module->told[2].param.findPointer("uri", &uri);
  EXPECT_STREQ(uri, "other.mp4");
}

// ForceStop has to get through although the sourcer is blocked at unit 30, its filter is waiting
// for it and a second sourcer is queued. The inner scope destroys the graph before the threads are
// counted again.
TEST(Graph, AForcedStopEndsABlockedSourcerAndAQueuedOne) {
  const int32_t threads = CThread::GetThreadCount();
  FakeFilm film({.units = kEndless, .paced = false, .blockAtUnit = 30});
  {
    FilterGraph graph;
    ASSERT_TRUE(Plays(graph, film));
    graph.env->GetNextSourceContext()->url = film.Url();
    ASSERT_EQ(graph.sourcer->AcceptNextSource(graph.env), ME_OK);
    ASSERT_TRUE(waitUntil([&] { return film.blocked.load(); }));
    graph.sourcer->PostCmd(SCmd(CMD_MODULE_PAUSE));  // the filter now waits for the sourcer
    graph.ForceStop();
    EXPECT_EQ(film.liveModules, 0);
  }
  EXPECT_EQ(CThread::GetThreadCount(), threads);
}

TEST(Graph, AModuleThatIsStillHeldOutlivesTheStopAndMayReport) {
  FakeFilm film;
  FilterGraph graph;
  ASSERT_TRUE(Plays(graph, film));
  // This pointer keeps the consumer alive past Stop. The graph no longer finds it, and its report
  // must reach no engine.
  sp<IModule> held = graph.Pipeline(MEDIA_AUDIO)->GetModule(SELECT_CONSUMER);
  graph.Stop();
  EXPECT_EQ(graph.modules->FindModule(KIND_CONSUMER, MEDIA_ANY), nullptr);
  dynamic_cast<CModule&>(*held).NotifyEngineSync(SMsg(MSG_FRAME_NOTIFY));
  EXPECT_TRUE(graph.Messages(MSG_FRAME_NOTIFY).empty());
  held = nullptr;
  EXPECT_EQ(film.liveModules, 0);
}

void PlayWhileWatched(bool force) {
  FakeFilm film({.units = kEndless, .paced = false});
  FilterGraph graph;
  // Declared last, so it is stopped and joined before the graph and the film that it reads are
  // destroyed, even when an ASSERT leaves early.
  const std::jthread watcher([&](const std::stop_token& stop) {
    for (int32_t video = 0, audio = 0; !stop.stop_requested(); std::this_thread::yield()) {
      graph.pipelines->GetBufferedCounts(&video, &audio);
      for (const sp<IFilter>& filter : graph.filters->GetFilterByType(KIND_CONSUMER, MEDIA_AUDIO)) {
        if (const sp<IModule> consumer = filter->GetModule(0)) Position(*consumer);
      }
    }
  });
  ASSERT_TRUE(Plays(graph, film));
  std::vector<int64_t> indexes;
  for (const ModuleKind kind : {KIND_SOURCER, KIND_DECODER, KIND_CONSUMER}) {
    indexes.push_back(graph.Filter(kind, MEDIA_VIDEO)->GetFilterSpec()->index);
    indexes.push_back(graph.modules->FindModule(kind, MEDIA_VIDEO)->GetModuleSpec()->index);
  }
  // Pairs of filter and module numbers for sourcer, decoder and consumer. Each graph counts from
  // 0, even with another one running beside it.
  EXPECT_THAT(indexes, ElementsAre(0, 0, 1, 1, 2, 2));
  force ? graph.ForceStop() : graph.Stop();
}

TEST(Graph, TwoGraphsComeAndGoSideBySideWhileOthersLookIn) {
  const int32_t threads = CThread::GetThreadCount();
  for (int round = 0; round < 15; ++round) {
    // Joined at the end of each round, so two graphs at most are alive at a time.
    const std::jthread other(PlayWhileWatched, true);
    PlayWhileWatched(false);
  }
  EXPECT_EQ(CThread::GetThreadCount(), threads);
}
}  // namespace
