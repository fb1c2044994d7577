#include "media/component/hal/output_hal.h"

#include "common/osal/zud_log.h"
#include "media/rezav/config/app_reporter.h"

void* CHAL::QueryInterface(const InterfaceId& id) {
  return Answer<IObject, CHAL, IOutputHAL>(this, id);
}

int32_t CHAL::SetDeviceDelay(int64_t ticks) {
  mDeviceDelay = ticks;
  return ME_OK;
}

int32_t CHAL::AvoidDeviceDelay() {
  const int64_t delay = mDeviceDelay;
  if (delay == 0) return ME_OK;
  ZudLogPrint(LOG_INFO, kNoTag, "CHAL::AvoidDeviceDelay, time:%ld,begin...", delay);
  CThread::Sleep(std::chrono::milliseconds(delay / kTicksPerMs));
  return ME_OK;
}

int32_t CHAL::PostAppMsg(SMsg& message) {
  if (AppReporter::Of(*mpCreator).Post(message)) return ME_OK;
  ZudLogPrint(LOG_ERROR, kNoTag, "CHAL::PostAppMsg invalid post param!");
  return ME_FAILED;
}
