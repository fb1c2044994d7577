/*
 * Passes the calls of one cache client on to the manager, with the player id given in Attach.
 * Before Attach and after Detach there is no manager: calls then do nothing or answer with an
 * empty text or 0, and leave their out parameters as they were. The lock is held through each
 * call, so the calls of one client run one at a time.
 */
#include "media/component/actions/manager_actions_client.h"

#include "media/component/actions/manager_actions.h"

void CManagerActionsClient::Install() {
  mv_set_actions_client_maker([]() -> std::unique_ptr<IMVActionsClient> {
    return std::make_unique<CManagerActionsClient>();
  });
}

// Remembers the id and borrows the manager, which is made if there is none. It doesn't attach the
// player there.
void CManagerActionsClient::Attach(int32_t instanceId) {
  const std::scoped_lock lock(mLock);
  mId = instanceId;
  mpManager = CManagerActions::CreateInstance();
}

// Waits for a call under way, so once it returns this client no longer uses the manager. It has to
// come before DeleteInstance, which frees the manager.
void CManagerActionsClient::Detach() {
  const std::scoped_lock lock(mLock);
  mpManager = nullptr;
}

void CManagerActionsClient::NotifyIpStrategy() {
  const std::scoped_lock lock(mLock);
  if (mpManager) mpManager->NotifyIpStrategy(mId);
}

void CManagerActionsClient::UpdateIpStrategy(const MVIpReport& report) {
  const std::scoped_lock lock(mLock);
  if (!mpManager) return;
  // A session is named by the time at which it began.
  mpManager->UpdateIpStrategy(mId, {.ip = report.ip,
                                    .changeTime = report.sessionId,
                                    .speed = report.speed,
                                    .resetInterval = report.validitySeconds,
                                    .host = report.host,
                                    .error = report.failed ? actions::IpInfoUpdate::kFailed : 0,
                                    .tag = report.started});
}

std::string CManagerActionsClient::GetIpStrategyList(const std::string& url,
                                                     const std::string& host, std::string* proxyIps,
                                                     bool isProxyUrl) {
  const std::scoped_lock lock(mLock);
  return mpManager ? mpManager->GetIpStrategyList(mId, url, host, proxyIps, isProxyUrl) : "";
}

// `sliceSize` becomes the manager's timeoutFactor. The lock is held until the addresses are there,
// so a Detach meanwhile waits that long.
int32_t CManagerActionsClient::GetIpList(const std::string& host, int32_t count, int32_t sliceSize,
                                         std::vector<std::string>* ips, int32_t* timeout) {
  const std::scoped_lock lock(mLock);
  return mpManager ? mpManager->GetIpList(mId, host, count, sliceSize, ips, timeout) : 0;
}

void CManagerActionsClient::GetMultiDownloadInfo(const std::string& host, int32_t sliceSize,
                                                 int32_t* connections) {
  const std::scoped_lock lock(mLock);
  if (mpManager) mpManager->GetMultiDownloadInfo(mId, host, sliceSize, connections);
}

void CManagerActionsClient::AddMultiDownloadBytes(int32_t bytes, int32_t milliseconds) {
  const std::scoped_lock lock(mLock);
  if (mpManager) mpManager->AddMultiDownloadBytes(mId, 0, bytes, milliseconds);
}

std::string CManagerActionsClient::GetNetInfo() {
  const std::scoped_lock lock(mLock);
  return mpManager ? mpManager->GetNetInfo(mId) : "";
}
