#include "media/rezav/config/config.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "media/rezav/base/clock.h"

namespace {

using testing::ElementsAre;
using Events = std::vector<std::string>;

struct FakeModule : virtual CObject, IModuleView {
  FakeModule(const char* moduleName, int64_t value) : name(moduleName), answer(value) {}
  const char* GetModuleName() const override { return name; }
  int32_t QueryModuleInfo(AMessage* query) override {
    query->setInt64("current position", answer);
    query->setInt64("duration", answer);
    return ME_MORE;
  }

  const char* name;
  int64_t answer;
};

// What the fake managers hold, and what has happened to them.
struct Graph {
  Events events;
  std::map<std::pair<ModuleKind, MediaType>, sp<IModuleView>> modules;
  std::optional<PipelineState> audioPipeline;
};

// Serves as each of the managers.
template <class Interface>
struct FakeManager : virtual CObject, Interface {
  FakeManager(Graph& testGraph, ZudGeneralConfig* config, std::string managerName)
      : graph(testGraph), owner(config), name(std::move(managerName)) {}
  ~FakeManager() override {
    // Modules that go with their manager still use the configuration.
    EXPECT_NE(Query<IConfigEnvContext>(owner), nullptr);
    Note("gone");
  }
  int32_t Note(const char* event) {
    graph.events.push_back(name + ' ' + event);
    return ME_OK;
  }

  int32_t SetupContext(const sp<AMessage>&) { return Note("set up"); }
  int32_t SetManagers() { return Note("set up"); }
  int32_t ApplyHalSettings() { return Note("applies"); }
  int32_t SetPipesManager(IObject* pipes) { return pipes ? Note("has pipes") : ME_FAILED; }
  sp<IModuleView> FindModuleView(ModuleKind kind, MediaType type) {
    return graph.modules[{kind, type}];
  }
  bool IsVideoPipelinesEmpty() { return true; }
  bool IsAudioPipelinesEmpty() { return false; }
  int32_t GetBufferedCounts(int32_t*, int32_t*) { return 0; }
  std::optional<PipelineState> GetSiblingPipelineState(IObject*, MediaType) {
    return graph.audioPipeline;
  }

  Graph& graph;
  ZudGeneralConfig* owner;
  std::string name;
};

class EngineConfig : public testing::Test {
 protected:
  template <class Interface>
  auto Maker(const char* name) {
    return [this, name](ZudGeneralConfig* owner) {
      return Owned<Interface>(new FakeManager<Interface>(graph, owner, name));
    };
  }
  ManagerMakers Makers() {
    return {Maker<IManagerHAL>("hal"),         Maker<IManagerPipelines>("pipelines"),
            Maker<IManagerFilters>("filters"), Maker<IManagerModules>("modules"),
            Maker<IManagerSetup>("pipes"),     Maker<IManagerSetup>("monitor")};
  }
  void Add(ModuleKind kind, MediaType type, int64_t answer, const char* name = "module") {
    graph.modules[{kind, type}] = std::make_shared<FakeModule>(name, answer);
  }
  int32_t Ask() { return Query<IParamGetHandler>(config.get())->GetParam(query); }
  int64_t AskInt64(const char* item) {
    int64_t value = -1;
    query->clear();
    query->setInt64(item, value);
    EXPECT_EQ(Ask(), ME_OK);
    query->findInt64(item, &value);
    return value;
  }

  Graph graph;
  Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create(Makers());
  const sp<AMessage> query = std::make_shared<AMessage>();
};

TEST_F(EngineConfig, SetsItsManagersUpInOrderAndDeletesTheMonitorFirst) {
  auto* registry = Query<IConfigManager>(config.get());
  registry->SetComponentManager(Maker<IManagerSetup>("components")(config.get()).release());
  config->SetupContext(std::make_shared<AMessage>());
  EXPECT_THAT(std::exchange(graph.events, {}),
              ElementsAre("filters has pipes", "hal set up", "modules set up", "pipelines set up",
                          "components set up", "monitor set up"));
  for (const int32_t kind : {-1, 1, 7, 10}) EXPECT_EQ(registry->GetManager(kind), nullptr);

  config->GetManager<CManagerClock>()->SetClockSource(CClockSourceSystem::Create());
  ASSERT_EQ(config->GetManager<CManagerClock>()->Start(), ME_OK);
  config.reset();
  EXPECT_THAT(graph.events,
              ElementsAre("monitor gone", "hal gone", "pipelines gone", "filters gone",
                          "modules gone", "pipes gone", "components gone"));
}

TEST_F(EngineConfig, DoesWithoutAMonitorButNotWithoutPipes) {
  ManagerMakers makers = Makers();
  makers.qualityMonitor = [](auto*) { return nullptr; };
  EXPECT_NE(ZudGeneralConfig::Create(makers), nullptr);

  graph.events.clear();
  makers.pipes = [](auto*) { return nullptr; };
  EXPECT_EQ(ZudGeneralConfig::Create(makers), nullptr);
  EXPECT_THAT(graph.events,
              ElementsAre("hal gone", "pipelines gone", "filters gone", "modules gone"));
}

TEST_F(EngineConfig, OpenOutputsGetNewSettingsOnlyWhenAsked) {
  auto* output = Query<IConfigHAL>(config.get());
  graph.events.clear();
  output->SetHalSettings({.nightModeLevel = 2}, false);
  EXPECT_EQ(output->GetHalSettings().nightModeLevel, 2);
  output->SetHalSettings({}, true);
  EXPECT_THAT(graph.events, ElementsAre("hal applies"));
}

TEST_F(EngineConfig, ANewModuleAtAnOldAddressInheritsNothing) {
  const FakeModule module("sourcer", 0);
  auto* timeStamps = Query<IConfigTimeStamp>(config.get());
  config->GetMediaInfo(&module)->video.emplace_back();
  timeStamps->SetTimeStampUnit(&module, 1, 1000, MEDIA_VIDEO, 0);
  EXPECT_EQ(config->GetMediaInfo(&module)->video.size(), 1u);

  config->ForgetModule(&module);
  EXPECT_TRUE(config->GetMediaInfo(&module)->video.empty());
  EXPECT_EQ(timeStamps->ConvertPtsUnit(&module, 7, 0), 7);
}

TEST_F(EngineConfig, ModulesOnManyThreadsKeepTheirOwnRecordsAndBlocks) {
  constexpr int kRounds = 100;
  std::vector<uint8_t*> blocks(4 * kRounds);
  const auto work = [&](int first) {
    const FakeModule module("sourcer", 0);
    auto* timeStamps = Query<IConfigTimeStamp>(config.get());
    for (int round = 0; round < kRounds; ++round) {
      blocks[first + round] = config->HeapNew(16);
      config->GetMediaInfo(&module)->audio.emplace_back();
      timeStamps->SetTimeStampUnit(&module, 1, 1000, MEDIA_VIDEO, round);
      config->SetInt32("round", round);
      AppendStatisticString(config->GetStatisticsMessages(), "statis x", "x");
      EXPECT_EQ(timeStamps->ConvertPtsUnit(&module, 1, round), 90);
      EXPECT_EQ(config->GetMediaInfo(&module)->audio.size(), 1u);
      config->ForgetModule(&module);
    }
  };
  {
    std::vector<std::jthread> threads;
    for (int index = 0; index < 4; ++index) threads.emplace_back(work, index * kRounds);
  }
  EXPECT_EQ(std::set(blocks.begin(), blocks.end()).size(), blocks.size());
}

TEST_F(EngineConfig, QuestionsWithoutAModuleGetAStandInOrAreRefused) {
  EXPECT_EQ(AskInt64("duration"), 2147483647);
  EXPECT_EQ(AskInt64("current position"), 0);
  EXPECT_EQ(AskInt64("start position"), 0);

  const struct {
    const char* item;
    int32_t result;
    const char* shows;
  } cases[] = {{"resolution", ME_OK, "height = 0"},
               {"seekable", ME_OK, "seekable = 0"},
               {"current netsource url", ME_OK, "bad url"},
               {"capture picture", ME_NOT_EXIST, "= -1"},
               {"current target", ME_NOT_EXIST, "= -1"},
               {"current audio track", ME_NOT_EXIST, "= -1"},
               {"decoder type", ME_NOT_EXIST, "= -1"},
               {"BA count info", ME_NOT_EXIST, "= -1"},
               {"duration", ME_OK, "= -1"}};  // of the wrong type: no question
  for (const auto& c : cases) {
    query->clear();
    query->setInt32(c.item, -1);
    EXPECT_EQ(Ask(), c.result) << c.item;
    EXPECT_THAT(query->debugString().c_str(), testing::HasSubstr(c.shows));
  }
}

TEST_F(EngineConfig, TheSoundTellsThePositionUntilItsPipelineIsEmpty) {
  Add(KIND_CONSUMER, MEDIA_VIDEO, 100);
  EXPECT_EQ(AskInt64("current position"), 100);
  Add(KIND_CONSUMER, MEDIA_AUDIO, 200);
  Add(KIND_SOURCER, MEDIA_AUDIO, 0);
  const struct {
    std::optional<PipelineState> pipeline;
    int64_t position;
  } cases[] = {{std::nullopt, 200}, {{{1, 0}}, 200}, {{{0, 1}}, 200}, {{{0, 0}}, 100}};
  for (const auto& c : cases) {
    graph.audioPipeline = c.pipeline;
    EXPECT_EQ(AskInt64("current position"), c.position);
  }
}

TEST_F(EngineConfig, ForwardedQuestionsPassTheModulesResultOn) {
  Add(KIND_SOURCER, MEDIA_ANY, 0);
  query->setDouble("video frame rate", 0);
  EXPECT_EQ(Ask(), ME_MORE);
}

TEST_F(EngineConfig, TheDecodersNameTellsItsType) {
  for (const auto& [name, expected] : {std::pair("AnOmXDecoder", 2), std::pair("FFMpeg", 1)}) {
    int32_t type = 0;
    Add(KIND_DECODER, MEDIA_VIDEO, 0, name);
    query->setInt32("decoder type", type);
    Ask();
    query->findInt32("decoder type", &type);
    EXPECT_EQ(type, expected);
  }
}

TEST_F(EngineConfig, TheOmxTimeoutIsComputedOnceFromTheGraph) {
  auto* environment = Query<IConfigEnvContext>(config.get());
  Add(KIND_SOURCER, MEDIA_ANY, 0, "splitter");
  graph.audioPipeline = PipelineState{.decoderName = "OMXAudio"};
  EXPECT_EQ(environment->GetOmxTimeoutCount(), 350);
  graph.modules.clear();
  EXPECT_EQ(environment->GetOmxTimeoutCount(), 350);
}

std::string TextOf(const SMsg& report, const char* item) {
  AString text("missing");
  report.param.findString(item, &text);
  return text.c_str();
}

TEST_F(EngineConfig, TheStopReportHasPositionAndDuration) {
  Add(KIND_CONSUMER, MEDIA_VIDEO, 90);
  Add(KIND_SOURCER, MEDIA_VIDEO, 9000);
  RecordStopStatistics(config->GetStatisticsMessages());
  EXPECT_EQ(TextOf(config->GetStatisticsMessages()->TakeStopReport(), "statis stop info"),
            "stop statistics, stop position: 90file duration: 9000");
}

TEST_F(EngineConfig, ThePreparedReportDescribesTheTracksAndIsHandedOutOnce) {
  StatisticsMessages* statistics = config->GetStatisticsMessages();
  SMediaInfo tracks;
  tracks.video = {{.codec = {.width = 1920, .height = 1080, .codecType = 5}}, {}};
  tracks.audio = {{.codec = {.codecType = 0, .channels = 2, .sampleRate = 44100}}};
  RecordTrackStatistics(statistics, tracks);
  AppendStatisticString(statistics, "statis decoders", "a");
  AppendStatisticString(statistics, "statis decoders", "b");

  const SMsg report = statistics->TakePreparedReport();
  EXPECT_EQ(TextOf(report, "statis video track info"),
            "video track(0):width:1920,height:1080,codec:h264. "
            "video track(1):width:0,height:0,codec:Not Support!. ");
  EXPECT_EQ(TextOf(report, "statis audio track info"),
            "audio track(0):channel:2,samplerate:44100,codec:aac. ");
  EXPECT_EQ(TextOf(report, "statis subtitle track info"), "");
  EXPECT_EQ(TextOf(report, "statis decoders"), "a + b");

  const SMsg again = statistics->TakePreparedReport();
  EXPECT_EQ(again.code, MSG_STATISTICS_PREPARED);
  EXPECT_EQ(again.param.countEntries(), 0u);
}

}  // namespace
