#pragma once

#include <QCache>

#include <mutex>

#include "app/DB/records.h"
#include "app/MainCenter/cms_view_models/module_view_model.h"

// The first one or two service pages of a channel. It is never changed, only replaced.
struct CMSCacheData : RLMCMSData {
  explicit CMSCacheData(const RLMCMSData& record);

  QVariantMap jsonDic;          // empty when the bytes are no JSON object
  ModuleViewModels viewModels;  // only of an entry that was read from the database
};

// Keeps the channels' pages in the database, and the last few in memory too. cacheDataForChannel is
// for the main thread; any thread may call the others, but only one may write.
class CMSCacheDataFetcher {
 public:
  using Entry = std::shared_ptr<const CMSCacheData>;

  static CMSCacheDataFetcher* sharedInstance();

  // Null when there is no page.
  Entry cacheDataForChannel(const QString& channel);
  bool hasLocalCacheForChannel(const QString& channel);
  // These two ignore an answer without a true "success".
  void saveJsonDataForChannel(const QString& channel, const QVariantMap& json, int savePage);
  void appendJsonDataForChannel(const QString& channel, const QVariantMap& json, int savePage);

 private:
  static constexpr int kChannelsInMemory = 6;

  static QVariantMap combineJSON(QVariantMap stored, const QVariantMap& newJSON);
  static ModuleViewModels parseCMSData(const QVariantMap& page);
  Entry remembered(const QString& channel);
  void remember(const Entry& entry);

  std::mutex mLock;  // guards the cache
  QCache<QString, Entry> mDataCache{kChannelsInMemory};
};
