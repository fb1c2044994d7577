#pragma once

#include <map>
#include <mutex>
#include <vector>

#include "media/rezav/module/sourcer.h"
#include "media/streams/interfaces/data_source.h"

// The manager of the process's data sources. It is the first listener of each.
class DataSourceRegistry final : public CDataSourceManager,
                                 public CObject,
                                 public IDataSourceListener {
 public:
  // `first` are the kinds of higher layers; they are asked before those of this folder.
  explicit DataSourceRegistry(std::vector<DataSourceFactory> first = {});
  ~DataSourceRegistry() override;

  int32_t AddDataSource(const char* url, const SourceOptions* options) override;
  int32_t DelDataSource(int32_t id) override;
  sp<CDataSource> GetDataSource(int32_t id) override;
  sp<CDataSource> GetDataSourceByUrl(const std::string& url) override;
  int32_t GetDataSourceId(const std::string& url) override;
  std::string GetDataSourceUrl(int32_t id) override;
  std::optional<SourceOptions> GetDataSourceHeader(int32_t id) override;
  size_t CountDataSources() override;

  void SetListener(IInstancePool* pool, IPlayerNotify* listener) override;
  IPlayerNotify* GetListener(int32_t id) override;
  void OnDataSourceMsg(const SMsg& message) override;
  int32_t MsgProc(SMsg& message) override;

 private:
  struct Entry {
    sp<CDataSource> source;
    std::string url;  // that plays it
  };

  sp<CDataSource> CreateDataSource(const char* url, const SourceOptions* options) const;
  int32_t Store(const sp<CDataSource>& source);
  // These two need the source lock.
  const Entry* Find(int32_t id) const;
  void DumpTable() const;

  std::vector<DataSourceFactory> mFactories;

  std::mutex mSourceLock;  // no source is closed or destroyed under it
  std::map<int32_t, Entry> mSources;
  int32_t mNextId = 0;

  std::recursive_mutex mListenerLock;  // held while a listener runs
  std::map<IInstancePool*, IPlayerNotify*> mListeners;
};
