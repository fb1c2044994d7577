/*
 * Builds a chain of one sourcer and a decoder and consumer each for video and sound, and steers it
 * through playback by sending commands to the filters. The constructor connects the filters and
 * sets them running; Prepare, Start and Begin then follow in that order. Messages from the filters
 * land in a list under mLock, which Messages searches. Stop and ForceStop both null the sourcer,
 * which marks the graph as taken down.
 */
#include "tests/fake_modules/filter_graph.h"

#include <algorithm>

#include "media/pipeline/filter/consumer_filter.h"
#include "media/pipeline/filter/decoder_filter.h"

template <class Made>
Made* FilterGraph::Add(MediaType type) {
  const sp<Made> filter = Made::Create(this, config.get());
  filter->SetMediaType(type);
  filters->AddFilter(filter);
  // The caller gets a bare pointer and relies on the filter manager to keep the filter alive,
  // which is why sourcer is nulled before the filters are removed.
  return filter.get();
}

FilterGraph::FilterGraph(const ManagerMakers& makers) : config(ZudGeneralConfig::Create(makers)) {
  config->SetupContext(std::make_shared<AMessage>());
  sourcer = Add<CGeneralSourcerFilter>(MEDIA_ANY);
  for (const MediaType type : {MEDIA_VIDEO, MEDIA_AUDIO}) {
    Add<CGeneralDecoderFilter>(type);
    Add<CGeneralConsumerFilter>(type);
    // Comes after both Add calls, so that the decoder and consumer of this type are there to be
    // connected.
    filters->ConnectFilterChain(sourcer, type);
  }
  SendToAll(SCmd(CMD_RUN));
}

FilterGraph::~FilterGraph() { Stop(); }

void* FilterGraph::QueryInterface(const InterfaceId& id) {
  return id == CMsgSys::kId ? mMsgSys.get() : CObject::QueryInterface(id);
}

int32_t FilterGraph::MsgProc(SMsg& msg) {
  const std::scoped_lock lock(mLock);
  mMessages.push_back(msg);
  return ME_OK;
}

std::vector<SMsg> FilterGraph::Messages(int32_t code) const {
  std::vector<SMsg> found;
  const std::scoped_lock lock(mLock);
  std::ranges::copy_if(mMessages, std::back_inserter(found),
                       [code](const SMsg& msg) { return msg.code == code; });
  return found;
}

void FilterGraph::SendToAll(const SCmd& cmd) {
  for (const ModuleKind kind : {KIND_CONSUMER, KIND_DECODER, KIND_SOURCER}) {
    for (const sp<IFilter>& filter : filters->GetFilterByType(kind, MEDIA_ANY))
      filter->SendCmd(cmd);
  }
}

sp<IFilter> FilterGraph::Filter(ModuleKind kind, MediaType type) const {
  return filters->GetFilterByType(kind, type).at(0);
}

int32_t FilterGraph::Prepare(const std::string& url) {
  env->GetSourceContext()->url = url;
  if (const int32_t error = sourcer->AcceptSource(env)) return error;
  return filters->DriveAcceptModule();
}

void FilterGraph::Start() {
  // A clock that runs already keeps its source and its time.
  if (!clock->IsRunning()) {
    clock->SetClockSource(CClockSourceSystem::Create());
    clock->Start();
  }
  filters->ApplyModuleSync();
  SendToAll(SCmd(CMD_RUN_MODULES));
}

bool FilterGraph::AllConsumers(FilterFlag flag) const {
  return filters->QueryFilterFlag(KIND_CONSUMER, flag);
}

void FilterGraph::Begin() {
  // Cleared before the command goes out, so that a flag seen afterwards belongs to this beginning
  // and not to an earlier one.
  filters->ClearFilterFlags(KIND_CONSUMER, EFLAG_FILTER_FIRST_SYNC);
  SendToAll(SCmd(CMD_BEGIN_PLAYBACK));
}

void FilterGraph::Pause() {
  clock->Pause();
  SendToAll(SCmd(CMD_MODULE_PAUSE));
}

void FilterGraph::Resume() {
  clock->Resume();
  SendToAll(SCmd(CMD_MODULE_RESUME));
}

void FilterGraph::Seek(int64_t position) {
  // Every filter gets one command before any gets the next. The flush is sent ahead of CMD_SEEK,
  // so that what was queued for the old position is not taken for the new one.
  for (const int32_t code : {CMD_CLEAR_EOS, CMD_FLUSH, CMD_RESET}) SendToAll(SCmd(code));
  filters->ClearFilterFlags(KIND_CONSUMER, EFLAG_FILTER_FIRST_SYNC);
  SCmd seek(CMD_SEEK);
  seek.param.setInt64("position", position);
  sourcer->SendCmd(std::move(seek));
}

void FilterGraph::Stop() {
  // A second call does nothing, so the destructor may follow an explicit Stop or a ForceStop.
  if (!std::exchange(sourcer, nullptr)) return;
  for (const int32_t code :
       {CMD_MODULE_PAUSE, CMD_FLUSH, CMD_MODULE_STOP, CMD_REMOVE_MODULES, CMD_STOP_RUN}) {
    SendToAll(SCmd(code));
  }
  filters->RemoveAllFilters();
  clock->Stop();
}

void FilterGraph::ForceStop() {
  const std::scoped_lock lock(config->GetConfigLock());
  // Nulled first, so that the destructor's Stop returns at once instead of sending commands to
  // filters that are gone.
  sourcer = nullptr;
  filters->ForceStopAllFilters(0);
  modules->AllModulesAction(0);
  pipelines->RemoveAllPipelines();
  filters->RemoveAllFilters();
  clock->Stop();
}
