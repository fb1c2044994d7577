#include "media/streams/interfaces/data_source.h"

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"
#include "media/rezav/module/sourcer.h"

namespace {
constexpr const char* kTag = "DataSource";
}  // namespace

CDataSource::CDataSource(std::string url, const SourceOptions* options, const char* name)
    : mDSUrl(std::move(url)), mHeader(options ? *options : SourceOptions()), mName(name) {
  if (ZudLogLevel() < LOG_INFO) return;
  // As one text, so that the key tells whether the value is a secret.
  for (const auto& [key, value] : mHeader.entries())
    ZudLogPrint(LOG_INFO, kTag, "Dump datasource header(%s).", LogText(key + ":" + value).c_str());
}

CDataSource::~CDataSource() { ZudLogPrint(LOG_INFO, kTag, "~CDataSource(%d)", GetId()); }

int32_t CDataSource::SetListener(IDataSourceListener* listener) {
  const std::scoped_lock lock(mListenerLock);
  mpListener = listener;
  return ME_OK;
}

int32_t CDataSource::PostMessage(SMsg& message) {
  if (message.identity < 0) message.identity = GetId();
  const std::scoped_lock lock(mListenerLock);
  if (IDataSourceListener* const listener = mpListener) listener->MsgProc(message);
  return ME_OK;
}
