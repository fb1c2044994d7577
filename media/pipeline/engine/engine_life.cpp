// How an engine comes by its graph, and the three ways in which it loses it: a stop, a forced stop
// and its deletion.

#include <algorithm>

#include "common/osal/log_text.h"
#include "media/component/monitor/quality_monitor.h"
#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/engine_log.h"
#include "media/pipeline/engine/message_items.h"
#include "media/pipeline/filter/consumer_filter.h"
#include "media/pipeline/filter/decoder_filter.h"
#include "media/pipeline/filter/sourcer_filter.h"

namespace {
// Adds two makers to the graph's own. SetConfigure later asks the configuration for exactly these
// two managers, so a maker that is dropped here would be missed there.
ManagerMakers EngineManagerMakers() {
  ManagerMakers makers = GraphManagerMakers();
  makers.hal = CManagerHAL::Create;
  makers.qualityMonitor = CManagerDaduzarur::Create;
  return makers;
}

// A failed creation is passed on as null, and BuildPlaybackGragh tests all its filters in one go.
template <class Filter>
sp<Filter> MakeFilter(IMsgSink* engine, ZudGeneralConfig* config, MediaType type) {
  sp<Filter> filter = Filter::Create(engine, config);
  if (filter) filter->SetMediaType(type);
  return filter;
}
}  // namespace

CActivePlaybackEngine::CActivePlaybackEngine() : CEngineControls("actplaybackeng") {
  mState = EPB_STATE_IDLE;
}

CActivePlaybackEngine::~CActivePlaybackEngine() {
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "~CActivePlaybackEngine Start.\n");
  mpDiscardPipeline = nullptr;
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "~CActivePlaybackEngine Done.\n");
}

// Each part is built on those before it: the message system and the subtitle manager both take the
// configuration. On an error the parts made so far stay, and Delete copes with those that are
// missing.
int32_t CActivePlaybackEngine::Construct() {
  ZudLogPrint(LOG_INFO, kEngineTag, "Construct ZudFramework Engine begin...");
  if (const int32_t error = CActiveEngine::Construct()) return error;
  mpConfig = ZudGeneralConfig::Create(EngineManagerMakers());
  if (!mpConfig) return ME_NO_MEMORY;
  mpMsgSys = CMsgSys::Create(mpConfig.get());
  if (!mpMsgSys) return ME_NO_MEMORY;
  // Subtitles are optional. With no maker registered the engine is complete without them and
  // mpManagerSubtitle stays null, which is why its uses test it. A registered maker that fails
  // does fail the construction.
  if (const SubtitleManagerMaker make = RegisteredSubtitleManager()) {
    mpManagerSubtitle = make(this, mpConfig.get());
    if (!mpManagerSubtitle) return Refuse(ME_NO_RESOURCE, "Create Manager Subtitle failed!");
  }
  ZudLogPrint(LOG_INFO, kEngineTag, "Construct ZudFramework Engine done.");
  return ME_OK;
}

// The message system is a separate object and answers for itself; after that come the engine's own
// interface and the base's. The pointers are borrowed, and the caller must not free them.
void* CActivePlaybackEngine::QueryInterface(const InterfaceId& id) {
  if (id == CMsgSys::kId) return mpMsgSys.get();
  void* answer = Answer<IPlaybackEngine>(this, id);
  return answer ? answer : CActiveEngine::QueryInterface(id);
}

// The lock covers only the change. The log prints the argument, so it needs no lock.
void CActivePlaybackEngine::EnterState(EngineState state) {
  {
    const std::scoped_lock lock(mStateLock);
    mState = state;
  }
  ZudLogPrint(LOG_INFO, kEngineTag, "CActivePlaybackEngine enter state %d\n", state);
}

sp<IModule> CActivePlaybackEngine::SourcerModule() const {
  return mpSourcer ? mpSourcer->GetModule(0) : nullptr;
}

int32_t CActivePlaybackEngine::SetConfig(const sp<AMessage>& config) {
  // EndSession leaves the state at EPB_STATE_IDLE too, so the state alone cannot tell a fresh
  // engine from one whose graph was cleared. The flag does.
  if (!Admits(mbGraphCleared ? 0 : EPB_STATE_IDLE, "SetConfig")) return ME_WRONG_STATE;
  if (const int32_t error = SetConfigure(config)) {
    ZudLogPrint(LOG_ERROR, kEngineTag, "SetConfigure Failed!Config Message:%s",
                config ? LogText(config->debugString()).c_str() : "");
    return error;
  }
  // Comes after SetConfigure because the filters are created on the configuration. If either
  // fails, the state is not advanced to EPB_STATE_INITIALIZED.
  if (const int32_t error = BuildPlaybackGragh()) return error;

  ZudLogPrint(LOG_INFO, kEngineTag, "Engine WorkQ goto running...");
  mpWorkQ->SendCmd(CMD_RUN);
  if (const AppReporter callback = GetAppCallback(); callback.proc && callback.context)
    callback.StoreIn(*mpConfig);
  EnterState(EPB_STATE_INITIALIZED);
  return ME_OK;
}

// Collects the managers from the configuration and hands it those that the engine made, before the
// message itself is applied in SetupContext.
int32_t CActivePlaybackEngine::SetConfigure(const sp<AMessage>& config) {
  if (!config) return ME_BAD_PARAM;
  auto* registry = Query<IConfigManager>(mpConfig.get());
  mpManagerHAL = registry->GetManager<CManagerHAL>();
  mpManagerMonitor = registry->GetManager<CManagerDaduzarur>();
  registry->SetSubtitleManager(mpManagerSubtitle.get());
  ZudLogPrint(LOG_INFO, kEngineTag, "From config JustFun:%d",
              FindInt32(*config, "justfun").value_or(0));
  ZudLogPrint(LOG_INFO, kEngineTag, "From config loopcount:%d",
              FindInt32(*config, "looptimes").value_or(0));

  // A speed of 1.5 is taken over, while a missing one, 0 or a negative one leaves mAudioSpeed as
  // it was.
  if (double speed = 0; config->findDouble("audio speed", &speed) && speed > 0) {
    const std::scoped_lock lock(mSpeedLock);
    mAudioSpeed = speed;
  }

  // A manager left from an earlier attempt that failed later on is used again instead of being
  // made twice. Failure here is not fatal: the pointer stays null, and SetAudioSurround and
  // SetAudioSpeed then answer ME_FAILED.
  if (!mpManagerComponent) mpManagerComponent = CManagerComponent::Create(mpConfig.get()).release();
  if (!mpManagerComponent) ZudLogPrint(LOG_ERROR, kEngineTag, "Create Manager Component failed!");
  registry->SetComponentManager(mpManagerComponent);  // which owns it from here on
  return mpConfig->SetupContext(config);
}

int32_t CActivePlaybackEngine::BuildPlaybackGragh() {
  ZudLogPrint(LOG_ALWAYS, kEngineTag, "BuildPlaybackGragh(No Subtitle) Start.");
  ZudGeneralConfig* const config = mpConfig.get();
  mpSourcer = MakeFilter<CGeneralSourcerFilter>(this, config, MEDIA_ANY);
  mpDecoderVideo = MakeFilter<CGeneralDecoderFilter>(this, config, MEDIA_VIDEO);
  mpDecoderAudio = MakeFilter<CGeneralDecoderFilter>(this, config, MEDIA_AUDIO);
  mpConsumerVideo = MakeFilter<CGeneralConsumerFilter>(this, config, MEDIA_VIDEO);
  mpConsumerAudio = MakeFilter<CGeneralConsumerFilter>(this, config, MEDIA_AUDIO);
  const sp<IFilter> filters[] = {mpSourcer, mpDecoderVideo, mpDecoderAudio, mpConsumerVideo,
                                 mpConsumerAudio};
  // Tested before any filter is added, so a partial set never enters the graph.
  if (std::ranges::count(filters, nullptr) > 0) return ME_FAILED;

  for (const sp<IFilter>& filter : filters) Filters().AddFilter(filter);
  // One sourcer heads both chains, so each is connected from it, once for video and once for
  // audio.
  Filters().ConnectFilterChain(mpSourcer.get(), MEDIA_VIDEO);
  Filters().ConnectFilterChain(mpSourcer.get(), MEDIA_AUDIO);
  RunAllFilters();
  Dump();
  ZudLogPrint(LOG_ALWAYS, kEngineTag, "BuildPlaybackGragh(No Subtitle) done.");
  return ME_OK;
}

void CActivePlaybackEngine::Dump() {
  // The address is copied into a string under the lock, and the lock is released before the many
  // lines of logging.
  std::unique_lock lock(mStateLock);
  const std::string next = LogText(Env().GetNextSourceContext()->url);
  lock.unlock();
  ZudLogPrint(LOG_ALWAYS, kEngineTag, "=======================Dump Start========================");
  ZudLogPrint(LOG_ALWAYS, kEngineTag, "\t\t------------Engine Info---------------");
  ZudLogPrint(LOG_ALWAYS, kEngineTag, "       curSource:NULL, nextSource:%s mbRun:%d.\n",
              next.c_str(), mbRun.load());
  ZudLogPrint(LOG_ALWAYS, kEngineTag, "\t\t------------Engine Info Done---------------");
  mpConfig->Dump();
  ZudLogPrint(LOG_ALWAYS, kEngineTag, "=======================Dump End========================");
}

// The clock tells of a start that was broken off before the state changed.
bool CActivePlaybackEngine::MayModulesRun() const {
  return !InState(kNotYetStarted) || Clock().IsRunning();
}

// A subtitle file gives up only for both: either alone comes with every seek or pause.
void CActivePlaybackEngine::InterruptSources() {
  Env().SetSourceInterrupt(true);
  Env().SetSubtitleInterrupt(true);
}

// Takes both locks in one step, which cannot deadlock against another holder of the two. The state
// is set directly, because EnterState would take mStateLock again while it is held here.
void CActivePlaybackEngine::EndSession() {
  const std::scoped_lock lock(mPlayLock, mStateLock);
  mPlayFlags = {};
  mbGraphCleared = true;
  ++mSessionId;
  mState = EPB_STATE_IDLE;
}

// The orderly stop: the report goes out first, then the clock is paused, the subtitles, monitor
// and filters are stopped, and last the values of the session are reset.
int32_t CActivePlaybackEngine::ClearPlaybackGraph(SCmd&) {
  if (mbGraphCleared) return ME_OK;  // two callers have stopped at once
  StatisticsMessages* const statistics = mpConfig->GetStatisticsMessages();
  RecordStopStatistics(statistics);
  PostAppMsg(statistics->TakeStopReport());

  // Asked once and remembered, because pausing and stopping the clock can change the answer, and
  // the later steps have to follow the same choice.
  const bool running = MayModulesRun();
  if (running) Clock().Pause();
  ZudLogPrint(LOG_INFO, kEngineTag, "=== Clear Playback Graph State(%d)===", mState.load());
  if (mpManagerSubtitle) mpManagerSubtitle->RemoveSubtitlePipeline();
  if (mpManagerMonitor) mpManagerMonitor->Stop();
  running ? StopAllFilters() : StopIdleFilters();
  ZudLogPrint(LOG_INFO, kEngineTag, "=== Clear Playback Graph Done! ===");
  if (running) Clock().Stop();

  mpDiscardPipeline = nullptr;
  mPendingSeek.reset();
  mSeekTarget.reset();
  mbNetworkLost = false;
  {
    // A speed from the configuration or set later does not outlast the session; both factors
    // return to 1.0.
    const std::scoped_lock lock(mSpeedLock);
    mAudioSpeed = mLightBufferFactor = 1.0;
  }
  EndSession();
  EnterState(EPB_STATE_IDLE);
  return ME_OK;
}

// Holds the configuration's lock for the whole teardown. Unlike ClearPlaybackGraph it posts no
// stop report.
int32_t CActivePlaybackEngine::ForceStop() {
  const std::scoped_lock lock(mpConfig->GetConfigLock());
  ZudLogPrint(LOG_INFO, kEngineTag, "Enter engine forcestop flow...");
  ForceExit(0);  // answers whoever waits for the engine, too
  DismantleGraph();
  return ME_OK;
}

// Shared by ForceStop and by the release of an engine that was never stopped.
void CActivePlaybackEngine::DismantleGraph() {
  // Read before the clock is put into its error state, since a running clock is part of the
  // answer.
  const bool running = MayModulesRun();
  if (Clock().IsRunning()) Clock().EnterError();
  InterruptSources();  // removing the subtitles waits for their sourcers
  if (mpManagerSubtitle) mpManagerSubtitle->RemoveSubtitlePipeline();

  ZudLogPrint(LOG_INFO, kEngineTag, "ForceStop, filter and modules");
  Filters().ForceStopAllFilters(0);
  // Modules that may run are told to act and their pipelines removed; those of an engine not yet
  // started are only removed by force.
  if (running) {
    Modules().AllModulesAction(0);
    Pipelines().RemoveAllPipelines();
  } else {
    ZudLogPrint(LOG_INFO, kEngineTag, "ForceStop on state%d", mState.load());
    ForceRemoveAllModules();
  }
  RemoveAllFilters();
  if (Clock().IsRunning()) Clock().Stop();
  // Also marks the graph as cleared, so that a later ClearPlaybackGraph returns at once and
  // ReleaseParts does not dismantle it again.
  EndSession();
}

// Stops the engine through its own queue if it still runs and was not forced to stop, then ends
// the queue, and only then releases the parts that its commands work on.
void CActivePlaybackEngine::Delete() {
  ZudLogPrint(LOG_INFO, kEngineTag, "CActivePlaybackEngine Delete");
  if (mbRun && !IsForceStopped()) {
    InterruptSources();  // a prepare may still be under way
    mpWorkQ->SendCmd(CMD_STOP_RUN);
  }
  if (mpWorkQ) mpWorkQ->End();
  // There is no configuration if construction failed early, and then there are no parts to release
  // either.
  if (mpConfig) ReleaseParts();
  CActiveEngine::Delete();
  ZudLogPrint(LOG_INFO, kEngineTag, "CActivePlaybackEngine Delete done.");
}

// Each goes before what it uses: filters hold ports of the message system, and all of them the
// configuration.
void CActivePlaybackEngine::ReleaseParts() {
  if (mpManagerMonitor) mpManagerMonitor->Stop();  // it may hold a module, and so its filter
  // True for a graph that was built but never stopped. Without a sourcer none was built, and a
  // cleared one needs no second pass.
  if (mpSourcer && !mbGraphCleared) DismantleGraph();
  // The configuration knows the subtitle manager only by a plain pointer, which has to be
  // withdrawn before the manager goes.
  Query<IConfigManager>(mpConfig.get())->SetSubtitleManager(nullptr);
  mpManagerSubtitle = nullptr;
  // The filters go against the flow of data, from the consumers back to the sourcer.
  mpConsumerAudio = mpConsumerVideo = nullptr;
  mpDecoderAudio = mpDecoderVideo = nullptr;
  mpSourcer = nullptr;
  mpMsgSys = nullptr;
  mpConfig = nullptr;
}
