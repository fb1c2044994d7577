#include "media/component/actions/ip_table_controller.h"

#include "media/rezav/utils/u_log.h"

CPlaybackIpTableController::CPlaybackIpTableController(ActionServices services)
    : CActionControllerBase(std::move(services)) {
  ULogPrint(ULOG_INFO, GetName(), "CPlaybackIpTableController construct enter!");
}

CPlaybackIpTableController::~CPlaybackIpTableController() {
  ULogPrint(ULOG_INFO, GetName(), "CPlaybackIpTableController release enter!");
}

void CPlaybackIpTableController::Attach(ActionContext* context, ZudGeneralConfig* config,
                                        const AMessage&) {
  if (!context) return;
  {
    const std::scoped_lock lock(mLock);
    sp<CIpStrategyInterface>& strategy = mIpStrategyInterface[context->id];
    if (!strategy) strategy = std::make_shared<CIpStrategyInterface>(context->id);
  }
  if (!PartOf(context, &ActionContext::ipTable, "Attach invalid config!")) return;
  if (const IConfigEnvContext* environment = EnvironmentOf(config))
    mTimeoutCoefficient = environment->GetIpTableTimeoutCoef();
}

void CPlaybackIpTableController::Detach(ActionContext* context) {
  if (!context) return;
  const std::scoped_lock lock(mLock);
  mIpStrategyInterface.erase(context->id);
}

void CPlaybackIpTableController::UpdateEveryFrame(ActionContext* context, const PlayInfo&) {
  PartOf(context, &ActionContext::ipTable, "context is invalid!");
}

int32_t CPlaybackIpTableController::UpdateEvery500Ms(ActionContext* context, const PlayInfo&) {
  PartOf(context, &ActionContext::ipTable, "UpdateEvery500Ms, context is invalid!");
  return 0;
}

void CPlaybackIpTableController::NotifyFirstFrame(ActionContext* context) {
  PartOf(context, &ActionContext::ipTable, "NotifyFirstFrame, context is invalid!");
}

int32_t CPlaybackIpTableController::GetProperty(int32_t key, ActionContext* context,
                                                AMessage& items) {
  Expect(context != nullptr, "GetProperty invalid context!");
  if (!PartOf(context, &ActionContext::ipTable, "NotifyFirstFrame, context is invalid!")) return 0;
  if (key == PROPERTY_IP_LIST_RETRIES_CHANGED) {
    items.setInt32(action_item::kRetriesChanged, IsIpListRetriesChanged(context->id));
  } else {
    ULogPrintForward(ULOG_ERROR, GetName(), "GetProperty invalid key(%d)!", key);
  }
  return 0;
}

sp<CIpStrategyInterface> CPlaybackIpTableController::Find(int32_t id) const {
  const std::scoped_lock lock(mLock);
  const auto found = mIpStrategyInterface.find(id);
  return found != mIpStrategyInterface.end() ? found->second : nullptr;
}

void CPlaybackIpTableController::UpdateIpStrategy(ActionContext*, int32_t id,
                                                  const actions::IpInfoUpdate& report) {
  if (const auto strategy = Find(id)) strategy->UpdateIpStrategy(id, report);
}

void CPlaybackIpTableController::NotifyIpStrategy(int32_t id) {
  if (const auto strategy = Find(id)) strategy->NotifyIpStrategy(id);
}

bool CPlaybackIpTableController::QueryIpStrategy(int32_t id) const {
  const auto strategy = Find(id);
  return strategy && strategy->QueryIpStrategy(id);
}

bool CPlaybackIpTableController::IsIpListRetriesChanged(int32_t id) const {
  const auto strategy = Find(id);
  return strategy && strategy->IsIpListRetriesChanged(id);
}

std::string CPlaybackIpTableController::GetIpStrategyList(int32_t id, const std::string& url,
                                                          const std::string& host,
                                                          std::string* proxyIps, bool isProxyUrl) {
  const auto strategy = Find(id);
  return strategy ? strategy->GetIpStrategyList(id, url, host, proxyIps, isProxyUrl) : "";
}

int32_t CPlaybackIpTableController::GetIpList(ActionContext* context, int32_t id,
                                              const std::string& host, int32_t count,
                                              int32_t timeoutFactor, std::vector<std::string>* ips,
                                              int32_t* timeout) {
  const auto strategy = Find(id);
  if (!strategy) {
    ULogPrintForward(ULOG_ERROR, GetName(),
                     "CPlaybackIpTableController::GetIpList mIpStrategyInterface is NULL, id=%d",
                     id);
    return 0;
  }
  IpTablePart* part = PartOf(context, &ActionContext::ipTable, "context is invalid!");
  if (!part) return 0;
  bool replaced = part->replaced;
  const int32_t result =
      strategy->GetIpList(&replaced, id, host, count, timeoutFactor, ips, timeout);
  part->replaced = replaced;
  return result;
}
