/*
 * Keeps data sources under integer ids and passes their notices to the player that holds the id.
 * AddDataSource lets the first factory that takes a URL create the source, and Store gives it an
 * id and the URL that plays it. Lookups go by id, by that URL or by the source's own. A notice
 * comes in through OnDataSourceMsg, which asks the registered pools who holds the id. Sources and
 * listeners have separate locks, and no function here takes both.
 */
#include "media/streams/datasource/data_source_registry.h"

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"
#include "media/streams/datasource/default_data_source.h"
#include "media/streams/datasource/info_relay.h"
#include "media/streams/datasource/mv_stream_data_source.h"
#include "media/streams/datasource/playlist_data_source.h"

namespace {
constexpr const char* kTag = "DataSourceManager";

// Only the exact value "true" counts. AddDataSource then returns the id of a source that already
// has the URL instead of creating another.
bool IsChainPreload(const SourceOptions* options) {
  const char* const value = options ? options->valueOf("datasource_chain_play_preload") : nullptr;
  if (!value) return false;
  ZudLogPrint(LOG_INFO, kTag, "AddDataSource chain preload header");
  if (value != std::string_view("true")) return false;
  ZudLogPrint(LOG_INFO, kTag, "AddDataSource chain preload header find repeatAdd");
  return true;
}

// The key goes in first with 0, because a source such as DefaultDataSource answers only the keys
// it finds in the query. If the source leaves it alone, 0 comes back and the answer is false.
bool WantsOwnUrl(CDataSource& source) {
  AMessage query;
  int32_t bypass = 0;
  query.setInt32("datasource_bypass_urls", bypass);
  source.getInfo(&query);
  return query.findInt32("datasource_bypass_urls", &bypass) && bypass != 0;
}
}  // namespace

DataSourceRegistry::DataSourceRegistry(std::vector<DataSourceFactory> first)
    : mFactories(std::move(first)) {
  // The order matters: DefaultDataSource takes every URL, so a factory after it would never be
  // asked.
  mFactories.insert(mFactories.end(),
                    {{"PlaylistDataSource", PlaylistDataSource::create, PlaylistDataSource::guess},
                     {"MVStreamDataSource", MVStreamDataSource::create, MVStreamDataSource::guess},
                     {"DefaultDataSource", DefaultDataSource::create, DefaultDataSource::guess}});
}

// Goes through DelDataSource, highest id first, so that each source is detached from this listener
// and destroyed while the maps and locks still exist.
DataSourceRegistry::~DataSourceRegistry() {
  while (!mSources.empty()) DelDataSource(mSources.rbegin()->first);
}

sp<CDataSource> DataSourceRegistry::CreateDataSource(const char* url,
                                                     const SourceOptions* options) const {
  for (const DataSourceFactory& factory : mFactories) {
    // The first taker is final: if its create returns null, no other factory is tried.
    if (factory.guess(url) != DataSourceFactory::kTakes) continue;
    ZudLogPrint(LOG_INFO, kTag, "CreateDataSource find factory %s",
                factory.name ? factory.name : "NULL");
    return factory.create(url, options);
  }
  ZudLogPrint(LOG_ERROR, kTag, "CreateDataSource no factory found");
  return nullptr;
}

int32_t DataSourceRegistry::AddDataSource(const char* url, const SourceOptions* options) {
  if (!url) {
    ZudLogPrint(LOG_ERROR, kTag, "AddDataSource receive null url!");
    return -1;
  }
  const bool onlyOnce = IsChainPreload(options);
  // Every slice of a film is added, and each search reads all the others.
  const int32_t existing = onlyOnce || ZudLogLevel() >= LOG_INFO ? GetDataSourceId(url) : -1;
  ZudLogPrint(LOG_INFO, kTag, "CDataSourceManager::AddDataSource id %d, repeatedly add: %s",
              existing, onlyOnce ? "false" : "true");
  if (existing >= 0) {
    ZudLogPrint(LOG_INFO, kTag, "DataSource(%s) add repeatedly, accpet and create a new id.",
                LogText(url).c_str());
    // Without the preload option the search served the log only, and the same URL gets a second
    // source with an id of its own.
    if (onlyOnce) return existing;
  }
  if (const sp<CDataSource> source = CreateDataSource(url, options)) return Store(source);
  ZudLogPrint(LOG_ERROR, kTag, "Create DataSource(%s) failed!", LogText(url).c_str());
  return -1;
}

int32_t DataSourceRegistry::Store(const sp<CDataSource>& source) {
  source->SetListener(this);
  const bool ownUrl = WantsOwnUrl(*source);

  const std::scoped_lock lock(mSourceLock);
  const int32_t id = mNextId;
  // Starts again at 0 after INT32_MAX, as one more would overflow and negative ids mean failure.
  mNextId = id == INT32_MAX ? 0 : id + 1;
  source->SetId(id);
  const Entry& entry =
      mSources[id] = {source, ownUrl ? source->GetUrl() : "DS://id" + std::to_string(id)};
  if (ZudLogLevel() >= LOG_INFO) {
    ZudLogPrint(LOG_INFO, kTag, "CDataSourceManager::AddDataSource intra.url %s",
                LogText(entry.url).c_str());
    DumpTable();
  }
  return id;
}

void DataSourceRegistry::DumpTable() const {
  ZudLogPrint(LOG_INFO, kTag, "============= DataSourceManager dump start =============");
  ZudLogPrint(LOG_INFO, kTag, "DataSource Count(%zu).", mSources.size());
  int index = 0;
  for (const auto& [id, entry] : mSources) {
    ZudLogPrint(LOG_INFO, kTag, "Source[%s], index(%d), url(%s), id(%d)", entry.source->GetName(),
                index++, LogText(entry.url).c_str(), id);
  }
  ZudLogPrint(LOG_INFO, kTag, "============= DataSourceManager dump end =============");
}

// The pointer is good only while the entry is in the map, so use it before letting go of the
// source lock.
const DataSourceRegistry::Entry* DataSourceRegistry::Find(int32_t id) const {
  if (const auto found = mSources.find(id); found != mSources.end()) return &found->second;
  ZudLogPrint(LOG_WARNING, kTag, "No find DataSource by id(%d)!", id);
  return nullptr;
}

int32_t DataSourceRegistry::DelDataSource(int32_t id) {
  ZudLogPrint(LOG_INFO, kTag, "DelDataSource id(%d).", id);
  std::unique_lock lock(mSourceLock);
  if (!Find(id)) return ME_NOT_EXIST;
  // Once extracted, the entry can't be found by other threads, while this pointer keeps the object
  // alive for the calls below.
  const sp<CDataSource> source = std::move(mSources.extract(id).mapped().source);
  // A redirect notice of this source may be waiting for the lock, and closing waits for that.
  lock.unlock();
  // Detached first, so that what the source still reports while closing doesn't come here.
  source->SetListener(nullptr);
  source->Destroy();
  return ME_OK;
}

// The caller shares ownership, so the object outlives a DelDataSource, though it has been
// destroyed by then in the sense of Destroy().
sp<CDataSource> DataSourceRegistry::GetDataSource(int32_t id) {
  const std::scoped_lock lock(mSourceLock);
  const Entry* const entry = Find(id);
  if (entry && ZudLogLevel() >= LOG_INFO) {
    ZudLogPrint(LOG_INFO, kTag, "Find DataSource by id(%d) index %td!", id,
                std::distance(mSources.begin(), mSources.find(id)));
  }
  return entry ? entry->source : nullptr;
}

// An unknown URL gives -1, which no source has, and so null. The lock is free between the two
// steps, so a source deleted in that moment gives null too.
sp<CDataSource> DataSourceRegistry::GetDataSourceByUrl(const std::string& url) {
  return GetDataSource(GetDataSourceId(url));
}

// The playing URLs of all entries are compared before the sources' own, so a match there wins even
// with a higher id. Among equal URLs the lowest id wins.
int32_t DataSourceRegistry::GetDataSourceId(const std::string& url) {
  if (url.empty()) return -1;
  const std::scoped_lock lock(mSourceLock);
  for (const auto& [id, entry] : mSources) {
    if (entry.url == url) return id;
  }
  for (const auto& [id, entry] : mSources) {
    if (entry.source->GetUrl() == url) return id;
  }
  return -1;
}

std::string DataSourceRegistry::GetDataSourceUrl(int32_t id) {
  const std::scoped_lock lock(mSourceLock);
  const Entry* const entry = Find(id);
  return entry ? entry->url : "";
}

// Returns a copy made under the lock, since the header belongs to the source and could go with it.
std::optional<SourceOptions> DataSourceRegistry::GetDataSourceHeader(int32_t id) {
  const std::scoped_lock lock(mSourceLock);
  const Entry* const entry = Find(id);
  const SourceOptions* const header = entry ? entry->source->GetHeader() : nullptr;
  return header ? std::optional(*header) : std::nullopt;
}

size_t DataSourceRegistry::CountDataSources() {
  const std::scoped_lock lock(mSourceLock);
  return mSources.size();
}

void DataSourceRegistry::SetListener(IInstancePool* pool, IPlayerNotify* listener) {
  // OnDataSourceMsg holds this lock while a listener runs, so removal from another thread waits
  // for it, and the listener isn't called from there afterwards.
  const std::scoped_lock lock(mListenerLock);
  if (listener) {
    mListeners[pool] = listener;
    ZudLogPrint(LOG_INFO, kTag, "SetListener for player(%p), listener size(%zu).",
                static_cast<void*>(pool), mListeners.size());
    return;
  }
  const auto found = mListeners.find(pool);
  ZudLogPrint(LOG_INFO, kTag, "Remove player instacepool index(%td).",
              found != mListeners.end() ? std::distance(mListeners.begin(), found) : -1);
  mListeners.erase(pool);
}

// The bare pointer is protected only while the lock is held. OnDataSourceMsg therefore keeps the
// lock over both this lookup and the call, which is why the mutex is recursive.
IPlayerNotify* DataSourceRegistry::GetListener(int32_t id) {
  const std::scoped_lock lock(mListenerLock);
  for (const auto& [pool, listener] : mListeners) {
    if (pool->HoldsInstance(id)) return listener;
  }
  return nullptr;
}

void DataSourceRegistry::OnDataSourceMsg(const SMsg& message) {
  const int32_t id = message.identity;
  if (id < 0)
    return ZudLogPrint(LOG_WARNING, kTag, "cannot find datasource id (aka playerid) (%d)", id);
  const std::scoped_lock lock(mListenerLock);
  IPlayerNotify* const listener = GetListener(id);
  if (!listener)
    return ZudLogPrint(LOG_INFO, kTag, "cannot find playerlistener for id (aka playerid) (%d)", id);
  // Other codes are dropped, even when a listener was found.
  if (message.code == MSG_DATASOURCE_INFO) RelayDataSourceInfo(*listener, id, message.param);
}

int32_t DataSourceRegistry::MsgProc(SMsg& message) {
  OnDataSourceMsg(message);
  return ME_OK;
}
