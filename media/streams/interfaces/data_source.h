#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>

#include "common/foundation/a_message.h"
#include "media/player_types/source_options.h"
#include "media/rezav/base/object.h"

class IDataSourceListener;
class IPlayerNotify;
struct AVIOInterruptCB;
struct SMsg;

// What stands behind one media URL or playlist text. One thread reads and seeks; any thread may
// make the other calls. Reads, seeks and Open answer as FFmpeg does.
class CDataSource {
 public:
  static constexpr InterfaceId kId{{0x3d6f1a52, 0x4b7e90c4, 0x8a21d5f3, 0x64c0be17}};

  explicit CDataSource(std::string url = {}, const SourceOptions* options = nullptr,
                       const char* name = "CDataSource");
  virtual ~CDataSource();

  // With `preload`, loading only begins.
  virtual int32_t Open(bool /*preload*/) { return 0; }
  virtual int32_t Close() { return 0; }
  // The manager's farewell. The object itself goes with its last reference.
  virtual void Destroy() { Close(); }

  // The bytes read or an error; after AVERROR(EAGAIN) more may come.
  virtual int32_t ReadAt(int64_t /*offset*/, uint8_t* /*buffer*/, int32_t /*size*/) { return 0; }
  // The new position or an error.
  virtual int64_t SeekTo(int64_t /*position*/) { return 0; }
  // 0 on success.
  virtual int64_t SeekTime(int64_t /*timeMs*/, int32_t /*flags*/) { return 0; }
  // Negative when it isn't known.
  virtual int64_t GetSize() { return 0; }
  // It can't be positioned by bytes.
  virtual bool IsStreamed() { return false; }
  // Its bytes are a server's: URLs in them are not trusted.
  virtual bool IsFromNetwork() const { return false; }
  virtual void SetInterruptCallback(const AVIOInterruptCB&) {}

  virtual int32_t Config(const AMessage&) { return 0; }
  virtual int32_t Action(const AMessage&) { return 0; }
  // Fills in the items that it knows.
  virtual int32_t getInfo(AMessage*) { return ME_OK; }
  virtual int32_t SetSession(int32_t) { return ME_OK; }
  // Playback begins, with so many milliseconds of video on their way to the decoder.
  virtual int32_t BeginPlayback(int64_t) { return ME_OK; }

  // Null for none. Once this returns, the one before is not called any more.
  virtual int32_t SetListener(IDataSourceListener* listener);
  // To the listener, on this thread. A message without an identity gets this source's id.
  virtual int32_t PostMessage(SMsg& message);

  virtual std::string GetUrl() const { return mDSUrl; }
  virtual const SourceOptions* GetHeader() const { return &mHeader; }
  const char* GetName() const { return mName; }
  void SetId(int32_t id) { mId = id; }
  int32_t GetId() const { return mId; }

 protected:
  IDataSourceListener* GetListener() const { return mpListener; }

  const std::string mDSUrl;
  const SourceOptions mHeader;

 private:
  const char* const mName;
  std::atomic<int32_t> mId{0};
  CMutex mListenerLock{true};  // held while the listener runs, and to replace it
  std::atomic<IDataSourceListener*> mpListener{nullptr};
};

// One kind of data source.
struct DataSourceFactory {
  static constexpr int32_t kTakes = 100;

  const char* name;
  // May answer null. `options` may be null.
  sp<CDataSource> (*create)(const char* url, const SourceOptions* options);
  // kTakes for a URL of this kind.
  int32_t (*guess)(const char* url);
};

// What the manager needs of a player's pool of instances.
class IInstancePool {
 public:
  // Asked under the manager's listener lock, on the thread of a source that reports.
  virtual bool HoldsInstance(int32_t id) const = 0;

 protected:
  virtual ~IInstancePool() = default;
};

// The data sources of the process, by id. Any thread may call.
class CDataSourceManager {
 public:
  // Knows and takes no source before av_register_all has named a manager in the StreamMakers.
  static CDataSourceManager* GetInstance();
  // The manager lives until the process ends.
  static void ReleaseInstance() {}

  virtual ~CDataSourceManager() = default;

  // The id, counted from 0, or -1. `options` may be null.
  virtual int32_t AddDataSource(const char* /*url*/, const SourceOptions* /*options*/) {
    return -1;
  }
  // ME_NOT_EXIST for an unknown id. Waits for the source's reports that are on their way.
  virtual int32_t DelDataSource(int32_t) { return ME_NOT_EXIST; }

  // Null, -1, empty or nothing for a source that is unknown. One is found by the URL that plays it
  // and by its own.
  virtual sp<CDataSource> GetDataSource(int32_t) { return nullptr; }
  virtual sp<CDataSource> GetDataSourceByUrl(const std::string&) { return nullptr; }
  virtual int32_t GetDataSourceId(const std::string&) { return -1; }
  // The URL that plays it: "DS://id7", or a plain URL as it was added.
  virtual std::string GetDataSourceUrl(int32_t) { return {}; }
  virtual std::optional<SourceOptions> GetDataSourceHeader(int32_t) { return std::nullopt; }
  virtual size_t CountDataSources() { return 0; }

  // Who hears of the sources whose ids the pool holds. Once it returns with a null listener, the
  // one before is not called any more.
  virtual void SetListener(IInstancePool*, IPlayerNotify*) {}
  virtual IPlayerNotify* GetListener(int32_t /*id*/) { return nullptr; }
  // Hands a MSG_DATASOURCE_INFO on to the listener for its identity.
  virtual void OnDataSourceMsg(const SMsg&) {}
};
