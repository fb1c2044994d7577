#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "media/component/manager/managers.h"
#include "media/pipeline/filter/sourcer_filter.h"
#include "media/rezav/config/config.h"

// The five real filters with their managers, and in the engine's place one that only notes what it
// is told. The test's thread drives it; any thread may look at the messages.
class FilterGraph : public virtual CObject, public IMsgSink {
 public:
  explicit FilterGraph(const ManagerMakers& makers = GraphManagerMakers());
  ~FilterGraph() override;

  void* QueryInterface(const InterfaceId& id) override;
  int32_t PostMsg(SMsg msg, int64_t = 0) override { return MsgProc(msg); }
  int32_t SendMsg(SMsg msg) override { return MsgProc(msg); }
  int32_t MsgProc(SMsg& msg) override;
  std::vector<SMsg> Messages(int32_t code) const;

  int32_t Prepare(const std::string& url);
  // Runs the clock and the modules. They then wait for Begin.
  void Start();
  bool AllConsumers(FilterFlag flag) const;
  void Begin();
  void Pause();
  void Resume();
  // While paused. The consumers then wait for Begin again.
  void Seek(int64_t position);
  void Stop();
  void ForceStop();

  // To every filter, consumers first.
  void SendToAll(const SCmd& cmd);
  sp<IFilter> Filter(ModuleKind kind, MediaType type) const;
  sp<IModule> Sourcer() const { return sourcer->GetModule(0); }
  sp<CPipeline> Pipeline(MediaType type) const {
    return pipelines->FindSiblingPipeline(Sourcer().get(), type);
  }

  const Owned<ZudGeneralConfig> config;
  IConfigEnvContext* const env = Query<IConfigEnvContext>(config.get());
  CManagerClock* const clock = config->GetManager<CManagerClock>();
  CManagerFilters* const filters = config->GetManager<CManagerFilters>();
  CManagerModules* const modules = config->GetManager<CManagerModules>();
  CManagerPipelines* const pipelines = config->GetManager<CManagerPipelines>();
  CGeneralSourcerFilter* sourcer = nullptr;  // null once the graph is stopped

 private:
  template <class Made>
  Made* Add(MediaType type);

  mutable std::mutex mLock;
  std::vector<SMsg> mMessages;
  const Owned<CMsgSys> mMsgSys = CMsgSys::Create(config.get());
};
