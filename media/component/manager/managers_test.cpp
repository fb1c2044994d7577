/*
 * Checks the rules of the graph's managers on a graph whose film has video but no audio track. The
 * first two tests enter bare modules into the module table by hand and prepare no film. The last
 * two also prepare the film, so that connected modules exist, and then read flags, look-ups and
 * pipe counts. Steps within a test build on each other, so their order matters.
 */
#include "media/component/manager/managers.h"

#include <gtest/gtest.h>

#include "tests/fake_modules/fake_film.h"
#include "tests/fake_modules/filter_graph.h"
#include "tests/support/wait_until.h"

namespace {
class Bare : public CModule {
 public:
  explicit Bare(ModuleKind kind) : CModule({}) { DescribeModule("bare", kind, {{MEDIA_VIDEO, 1}}); }
};

sp<IModule> MakeBare(ModuleKind kind) { return Owned<Bare>(new Bare(kind)); }

class Managers : public testing::Test {
 protected:
  FakeFilm film{{.units = 1000, .audioTracks = 0}};
  FilterGraph graph;
};

TEST_F(Managers, AnEngineTakesOnlySoManyModulesInItsLife) {
  // Each pass takes its module out again, so the table never holds more than one. The limit is
  // still reached, because it counts additions and not the modules present.
  for (int32_t added = 0; added < CManagerModules::kMaxModules; ++added) {
    const sp<IModule> module = MakeBare(KIND_SOURCER);
    ASSERT_EQ(graph.modules->AddModule(graph.sourcer, module), ME_OK);
    ASSERT_EQ(graph.modules->RemoveModule(module.get()), ME_OK);
    ASSERT_EQ(graph.modules->RemoveModule(module.get()), ME_NOT_EXIST);
  }
  EXPECT_EQ(graph.modules->AddModule(graph.sourcer, MakeBare(KIND_SOURCER)), ME_NOT_NOW);
}

TEST_F(Managers, KindFlagsReachOnlyLaterModulesOfThoseKinds) {
  graph.modules->SetKindFlag(CManagerModules::kKindOuter, 3);
  // Consumers go from 3 to 3 & ~2 = 1, sourcers keep 3, and decoders were not part of kKindOuter,
  // so they stay at 0.
  graph.modules->ClearKindFlag(KIND_CONSUMER, 2);
  const std::pair<ModuleKind, uint32_t> cases[] = {
      {KIND_SOURCER, 3}, {KIND_DECODER, 0}, {KIND_CONSUMER, 1}};
  for (const auto& [kind, flags] : cases) {
    const sp<IModule> module = MakeBare(kind);
    graph.modules->AddModule(graph.Filter(kind, MEDIA_VIDEO).get(), module);
    EXPECT_EQ(module->GetModuleSpec()->flags, flags);
    // A module added to a consumer filter starts out bound, so the search for unbound ones passes
    // it over.
    EXPECT_EQ(graph.modules->FindUnboundModule(kind, MEDIA_ANY) != nullptr, kind != KIND_CONSUMER);
    EXPECT_EQ(graph.modules->FindModule(kind, MEDIA_AUDIO), nullptr);
    EXPECT_EQ(graph.config->GetManager<CManagerPipes>()
                  ->CreateModulePipe(module.get(), MEDIA_VIDEO)
                  ->GetBufferCnt(),
              48);
  }
}

TEST_F(Managers, FlagsCountOnlyOnFiltersThatHaveModules) {
  CManagerFilters& filters = *graph.filters;
  const sp<IFilter> video = graph.Filter(KIND_CONSUMER, MEDIA_VIDEO);
  const sp<IFilter> audio = graph.Filter(KIND_CONSUMER, MEDIA_AUDIO);
  filters.SetFilterFlag(audio.get(), EFLAG_FILTER_CAN_SEEK);
  // No filter has modules yet, and a query over none is true.
  EXPECT_TRUE(filters.QueryFilterFlag(KIND_CONSUMER, EFLAG_FILTER_EOS));
  ASSERT_EQ(graph.Prepare(film.Url()), ME_OK);
  EXPECT_FALSE(filters.QueryFilterFlag(KIND_CONSUMER, EFLAG_FILTER_EOS));
  EXPECT_FALSE(filters.HasFilterFlag(KIND_CONSUMER, EFLAG_FILTER_CAN_SEEK));

  filters.SetFilterFlag(video.get(), EFLAG_FILTER_EOS | EFLAG_FILTER_CAN_SEEK);
  EXPECT_TRUE(filters.QueryFilterFlag(KIND_CONSUMER, EFLAG_FILTER_EOS));
  filters.ClearFilterFlags(KIND_CONSUMER, EFLAG_FILTER_CAN_SEEK);
  uint32_t flags = 0;
  filters.GetFilterFlags(video.get(), &flags);
  EXPECT_EQ(flags, EFLAG_FILTER_EOS);
  // Without an audio track this filter got no modules, so clearing by kind passed it by and its
  // flag is still set.
  filters.GetFilterFlags(audio.get(), &flags);
  EXPECT_EQ(flags, EFLAG_FILTER_CAN_SEEK);
  EXPECT_EQ(filters.SetFilterFlag(&graph, 1), ME_NOT_EXIST);
}

TEST_F(Managers, APipelineCountsAndFlushesItsPipes) {
  ASSERT_EQ(graph.Prepare(film.Url()), ME_OK);
  EXPECT_EQ(graph.modules->FindUnboundModule(KIND_SOURCER, MEDIA_ANY), nullptr);
  EXPECT_EQ(graph.Pipeline(MEDIA_AUDIO), nullptr);
  const sp<CPipeline> pipeline = graph.Pipeline(MEDIA_VIDEO);
  pipeline->RunPipeline(SELECT_SOURCER | SELECT_DECODER);
  // Without a consumer at work, both pipes fill up.
  ASSERT_TRUE(support::waitUntil([&] {
    return pipeline->GetPipeDataCount(SELECT_DECODER) == 4 &&
           pipeline->GetPipeDataCount(SELECT_SOURCER) > 0;
  }));
  // The counts below are compared with each other, so the data must stand still first.
  pipeline->PausePipeline(SELECT_ALL);
  // With both bits given, the expected number is that of the sourcer's pipe alone: the total is
  // four higher, and a flush that keeps the source data leaves exactly this many.
  const int32_t waiting = pipeline->GetPipeDataCount(SELECT_SOURCER | SELECT_DECODER);
  int32_t video = 0;
  int32_t audio = 0;
  graph.pipelines->GetBufferedCounts(&video, &audio);
  EXPECT_EQ(video, waiting + 4);

  pipeline->FlushPipeline(SELECT_DOWNSTREAM, PIPELINE_KEEP_SOURCE_DATA);
  EXPECT_EQ(pipeline->GetPipeDataCount(SELECT_SOURCER), waiting);
  pipeline->FlushPipeline(SELECT_DOWNSTREAM);
  EXPECT_TRUE(graph.pipelines->IsVideoPipelinesEmpty());
  EXPECT_EQ(pipeline->RefreshPipeline(SELECT_DECODER), ME_NOT_NOW);

  pipeline->RetireDownstream();
  // The reference held here keeps the retired pipeline usable for this call, although the look-up
  // no longer finds it.
  EXPECT_EQ(pipeline->RunPipeline(SELECT_ALL), ME_FAILED);
  EXPECT_EQ(graph.Pipeline(MEDIA_VIDEO), nullptr);
}
}  // namespace
