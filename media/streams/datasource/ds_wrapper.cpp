#include "media/streams/datasource/ds_wrapper.h"

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"
#include "media/m3u/playlist_text.h"

namespace {
constexpr const char* kTag = "da_datasource_wrapper";

CDataSourceManager& Manager() { return *CDataSourceManager::GetInstance(); }

// The URL of the playlist that a slice belongs to, if it names one.
std::string NameBlockOf(std::string_view url) {
  constexpr std::string_view kStart = "[[:filename=";
  const size_t start = url.find(kStart);
  if (start == url.npos) return {};
  url.remove_prefix(start + kStart.size());
  const size_t end = url.find(":]]");
  return end != url.npos ? m3u::unquote(url.substr(0, end)) : "";
}
}  // namespace

sp<CDataSource> ds_getDataSourceObject(int32_t id) {
  ZudLogPrint(LOG_DEBUG, kTag, "ds_getDataSourceObject");
  sp<CDataSource> source = Manager().GetDataSource(id);
  ZudLogPrint(LOG_DEBUG, kTag, "ds_getDataSourceObject id(%d), ds(%p)", id,
              static_cast<void*>(source.get()));
  return source;
}

int32_t ds_doDataSourceOpen(CDataSource* source) {
  if (!source) return 0;
  void* const address = source;
  ZudLogPrint(LOG_DEBUG, kTag, "ds_doDataSourceOpen sourcer(%p), pcontext(%p)", address, address);
  return source->Open(false);
}

int32_t ds_doDataSourceRead(CDataSource* source, int64_t offset, uint8_t* buffer, int32_t size) {
  return source ? source->ReadAt(offset, buffer, size) : 0;
}

int64_t ds_doDataSourceSeek(CDataSource* source, int64_t position) {
  if (!source) return 0;
  void* const address = source;
  ZudLogPrint(LOG_DEBUG, kTag, "ds_doDataSourceSeek sourcer(%p), pcontext(%p) pos(%ld)", address,
              address, position);
  return source->SeekTo(position);
}

int64_t ds_doDataSourceReadSeek(CDataSource* source, int64_t timeMs, int32_t flags) {
  if (!source) return 0;
  void* const address = source;
  ZudLogPrint(LOG_DEBUG, kTag, "ds_doDataSourceReadSeek sourcer(%p), pcontext(%p) timestamp(%ld)",
              address, address, timeMs);
  return source->SeekTime(timeMs, flags);
}

int64_t ds_doDataSourceGetSize(CDataSource* source) { return source ? source->GetSize() : 0; }

int32_t ds_closeDataSourceObject(CDataSource* source) {
  if (!source) return 0;
  void* const address = source;
  ZudLogPrint(LOG_DEBUG, kTag, "ds_closeDataSourceObject sourcer(%p), pcontext(%p)", address,
              address);
  source->Close();
  return 0;
}

bool ds_isStreamed(CDataSource* source) { return source && source->IsStreamed(); }

void ds_setInterruptCallback(CDataSource* source, const AVIOInterruptCB& interrupt) {
  if (source) source->SetInterruptCallback(interrupt);
}

int32_t ds_getEffectiveUrl(int32_t id, std::string* url) {
  const sp<CDataSource> source = Manager().GetDataSource(id);
  if (!source) return -1;
  AMessage query;
  source->getInfo(&query);
  AString effective;
  query.findString("effective_url", &effective);
  ZudLogPrint(LOG_DEBUG, kTag, "wrapper: effective_url: %s", LogText(effective).c_str());
  if (!effective.empty()) *url = effective.c_str();
  return 0;
}

std::string ds_getActualUrl(const std::string& internalUrl) {
  const sp<CDataSource> source = Manager().GetDataSourceByUrl(internalUrl);
  return source ? source->GetUrl() : "";
}

std::string ds_addDataSource(const std::string& url, int32_t* id) {
  ZudLogPrint(LOG_DEBUG, kTag, "ds_addDataSource, url = %s", LogText(url).c_str());
  SourceOptions options;
  if (const std::string name = NameBlockOf(url); !name.empty()) {
    ZudLogPrint(LOG_DEBUG, kTag, "ds_addDataSource, filename = %s", LogText(name).c_str());
    options.add("playlist_id", std::to_string(Manager().GetDataSourceId(name)));
  }
  const int32_t added = Manager().AddDataSource(url.c_str(), &options);
  std::string internalUrl = Manager().GetDataSourceUrl(added);
  if (!internalUrl.empty()) *id = added;
  return internalUrl;
}

void ds_preloadSource(const std::string& url) {
  ZudLogPrint(LOG_DEBUG, kTag, "ds_preloadSource: %s", LogText(url).c_str());
  if (const sp<CDataSource> source = Manager().GetDataSourceByUrl(url)) source->Open(true);
}
