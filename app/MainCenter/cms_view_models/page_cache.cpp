/*
 * Keeps the service pages of a channel as JSON records in the database, with a small cache of
 * parsed entries in front of it. Saving replaces a channel's entry, appending merges a further
 * page into the remembered one, and a read that misses memory loads the record and builds its view
 * models. The lock is held just for the cache accesses, so parsing and database work never block
 * another thread.
 */
#include "app/MainCenter/cms_view_models/page_cache.h"

#include <QDateTime>
#include <QJsonDocument>
#include <QJsonObject>

#include "app/DB/page_records.h"
#include "app/MainCenter/cms_data/members.h"
#include "sdk/kit/serial_queue.h"

namespace {

constexpr char kAppendError[] = "append data logic error";

RLMCMSData recordOf(const QString& channel, const QVariantMap& json, int savedPage) {
  return {channel, QJsonDocument::fromVariant(json).toJson(QJsonDocument::Compact),
          QDateTime::currentSecsSinceEpoch(), savedPage};
}

}  // namespace

// The base is copied first, so jsonData already holds the bytes when jsonDic is parsed from them.
CMSCacheData::CMSCacheData(const RLMCMSData& record)
    : RLMCMSData(record), jsonDic(QJsonDocument::fromJson(jsonData).object().toVariantMap()) {}

CMSCacheDataFetcher* CMSCacheDataFetcher::sharedInstance() {
  static auto* cache = new CMSCacheDataFetcher;
  return cache;
}

CMSCacheDataFetcher::Entry CMSCacheDataFetcher::cacheDataForChannel(const QString& channel) {
  if (Entry entry = remembered(channel)) return entry;
  const auto record = db::pageRecord(channel);
  if (!record || record->jsonData.isEmpty()) return nullptr;
  // Its view models belong to the main thread, wherever the entry is let go.
  const std::shared_ptr<CMSCacheData> entry(new CMSCacheData(*record), [](CMSCacheData* dropped) {
    // The empty lambda does its work by its capture: it owns the last reference, and the entry is
    // deleted when the main thread drops the lambda.
    kit::postToMain([last = Entry(dropped)] {});
  });
  entry->viewModels = parseCMSData(entry->jsonDic);

  const std::lock_guard lock(mLock);
  // Another thread may have saved a newer page while the record was read and parsed. That entry
  // wins, or the older record would hide it.
  if (const Entry* savedMeanwhile = mDataCache.object(channel)) return *savedMeanwhile;
  mDataCache.insert(channel, new Entry(entry));
  return entry;
}

bool CMSCacheDataFetcher::hasLocalCacheForChannel(const QString& channel) {
  return remembered(channel) || db::hasPageRecord(channel);
}

void CMSCacheDataFetcher::saveJsonDataForChannel(const QString& channel, const QVariantMap& json,
                                                 int savePage) {
  if (!Members{json}.flag("success")) return;
  const RLMCMSData record = recordOf(channel, json, savePage);
  remember(std::make_shared<CMSCacheData>(record));
  db::savePageRecord(record);
}

void CMSCacheDataFetcher::appendJsonDataForChannel(const QString& channel, const QVariantMap& json,
                                                   int savePage) {
  if (!Members{json}.flag("success")) return;
  const Entry stored = remembered(channel);
  // Merging needs the earlier page in memory; the database is not asked for it. With page 1
  // stored, page 2 is accepted once, and a second page 2 is dropped, so no module is listed twice.
  if (!stored || stored->savedPage >= savePage) return qInfo(kAppendError);
  const RLMCMSData record = recordOf(channel, combineJSON(stored->jsonDic, json), savePage);
  remember(std::make_shared<CMSCacheData>(record));
  if (!db::updatePageRecord(record)) qInfo(kAppendError);
}

// Extends the stored module list and takes over "hasNext" from the newer answer; all else stays as
// stored. A list of 10 modules and an answer with 5 give 15, the new ones last.
QVariantMap CMSCacheDataFetcher::combineJSON(QVariantMap stored, const QVariantMap& newJSON) {
  const Members added = Members{newJSON}["data"];
  QVariantMap data = stored.value("data").toMap();
  if (isArray(data.value("moduleList")))
    data["moduleList"] = data["moduleList"].toList() + added.list("moduleList");
  data["hasNext"] = added.flag("hasNext") ? "1" : "0";
  stored["data"] = data;
  return stored;
}

ModuleViewModels CMSCacheDataFetcher::parseCMSData(const QVariantMap& page) {
  const auto model = CMSModel::initWithDictionary(page);
  if (!model || !model->data) return {};
  ModuleViewModels modules = moduleViewModelsOf(*model->data);
  modules.removeIf([](const ModuleViewModel& module) { return !module->isSupported(); });
  return modules;
}

// Returns a copy made under the lock, as a later insert may delete the cache's own pointer. The
// lookup also changes the order of eviction, so even reading needs the lock.
CMSCacheDataFetcher::Entry CMSCacheDataFetcher::remembered(const QString& channel) {
  const std::lock_guard lock(mLock);
  const Entry* entry = mDataCache.object(channel);
  return entry ? *entry : nullptr;
}

void CMSCacheDataFetcher::remember(const Entry& entry) {
  const std::lock_guard lock(mLock);
  mDataCache.insert(entry->channel, new Entry(entry));
}
