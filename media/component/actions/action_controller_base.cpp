#include "media/component/actions/action_controller_base.h"

#include "media/rezav/utils/u_log.h"

int32_t CActionControllerBase::GetVVLoadingCountByFlag(int32_t id) {
  return Ask(PROPERTY_LOADING_COUNT_BY_FLAG, id, AMessage(), action_item::kCountByFlag);
}

int32_t CActionControllerBase::GetVVLoadingCountByDuration(int32_t id, int32_t durationMs) {
  AMessage items;
  items.setInt32(action_item::kDuration, durationMs);
  return Ask(PROPERTY_LOADING_COUNT_BY_DURATION, id, items, action_item::kCountByDuration);
}

int32_t CActionControllerBase::GetDeviceLoadingCountByInterval(int32_t intervalMs) {
  AMessage items;
  items.setInt32(action_item::kInterval, intervalMs);
  return Ask(PROPERTY_DEVICE_LOADING_COUNT_BY_INTERVAL, 0, items,
             action_item::kDeviceCountByInterval);
}

int32_t CActionControllerBase::GetIpListRetriesChanged(int32_t id) {
  AMessage items;
  items.setInt32(action_item::kRetriesChanged, 0);
  return Ask(PROPERTY_IP_LIST_RETRIES_CHANGED, id, items, action_item::kRetriesChanged);
}

int32_t CActionControllerBase::Ask(ActionProperty key, int32_t id, AMessage items,
                                   const char* answerItem) const {
  if (!mServices.property) {
    ULogPrintForward(ULOG_ERROR, GetName(), "invalid callback(%p)", static_cast<void*>(nullptr));
    return 0;
  }
  int32_t answer = 0;
  if (mServices.property(key, id, items) == 0) items.findInt32(answerItem, &answer);
  return answer;
}

bool CActionControllerBase::Expect(bool ok, const char* complaint) const {
  if (!ok) ULogPrintForward(ULOG_ERROR, GetName(), "%s", complaint);
  return ok;
}

IConfigEnvContext* CActionControllerBase::EnvironmentOf(ZudGeneralConfig* config) const {
  if (!Expect(config != nullptr, "Attach invalid config!")) return nullptr;
  auto* environment = Query<IConfigEnvContext>(config);
  Expect(environment != nullptr, "Attach pEnv == NULL");
  return environment;
}
