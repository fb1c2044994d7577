#pragma once

extern "C" {
#include <libavformat/avio.h>
}

#include <deque>
#include <mutex>

#include "media/libnetcache/base/mv_source.h"
#include "media/streams/datasource/message_processor.h"
#include "media/streams/interfaces/data_source.h"

// Serves "mvstream://" slices from the network cache, one after the other as one stream. A border
// between two shows as AVERROR(EAGAIN).
//
// With the option "msg_process_async" its listener is called on a thread of its own, and a slice
// that is read to its end makes way for the next; without, on the cache's threads. With
// "keep_alive" one source of the cache carries all slices.
class MVStreamDataSource : public CDataSource {
 public:
  static sp<CDataSource> create(const char* url, const SourceOptions* options);
  static int32_t guess(const char* url);

  MVStreamDataSource(const char* url, const SourceOptions* options);
  ~MVStreamDataSource() override;

  int32_t Open(bool preload) override;
  int32_t Close() override;
  // Also ends the message thread, so not for the listener.
  void Destroy() override;

  // Reads on where it stands; the offset is not looked at. The other three are the front slice's.
  int32_t ReadAt(int64_t offset, uint8_t* buffer, int32_t size) override;
  int64_t SeekTo(int64_t position) override;
  int64_t SeekTime(int64_t timeMs, int32_t flags) override;
  int64_t GetSize() override;
  bool IsStreamed() override;
  bool IsFromNetwork() const override { return true; }
  void SetInterruptCallback(const AVIOInterruptCB& interrupt) override;

  // "first slice"; "append new url" or "flush slices", with "url_type", "slice_gear_index",
  // "chunk_size" and "download timeout"; "max_segment_no", with "is_live"; "action for slice id",
  // with "cancel download" and "current buffer".
  int32_t Config(const AMessage& message) override;
  int32_t Action(const AMessage&) override;
  // Sets "effective_url" after a redirect.
  int32_t getInfo(AMessage* query) override;
  int32_t SetListener(IDataSourceListener* listener) override;
  // The first slice's real URL.
  std::string GetUrl() const override { return mActualUrl; }

 private:
  class CacheListener;

  struct Settings {
    int32_t ownerId;  // the identity of all messages
    int32_t resHd;
    int64_t preloadBytes;  // negative for none
    size_t maxTaskCount;   // slices that are open at once
    bool async;
    bool keepAlive;
    int32_t urlType;
    int32_t gearIndex;
  };

  struct Slice {
    enum Status { kQueued, kOpened, kDownloaded, kFailed };

    std::string url;
    int32_t id = 0;
    int32_t urlType = 0;
    int32_t gearIndex = -1;
    int32_t downloadTimeout = 0;

    Status status = kQueued;
    int32_t error = 0;  // with kFailed
    int32_t cacheId = -1;
    // Calls outside the lock go here: the cache gives an id out again once it is released.
    MVRefPtr<MVSource> source{};
  };

  // The last download that was reported, until the owner has answered it with a new slice.
  struct Completion {
    int64_t timeMs = 0;  // 0: none
    int32_t sliceId = 0;
    double speed = 0;
  };

  static Settings ReadSettings(const std::string& url, const SourceOptions& options);
  static std::string ParseActualUrl(const std::string& url);
  static int32_t SliceIdOf(const std::string& url, int32_t absent);
  static void Release(Slice& slice);
  static int32_t WantsToStop(void* self);

  // These need the queue lock.
  void QueueInitialSlice();
  void AddPlayerId(std::string& url) const;
  int32_t InitMVStream(bool preload);
  int32_t CreateFirstSource(Slice& slice);
  void OpenNewNetcacheItem(Slice& slice, bool preload);
  void Attach(Slice& slice);
  void CheckLateUrl();
  void AppendSlice(Slice slice, const AMessage& message);
  void FlushSlices(Slice slice, std::deque<Slice>* dropped);
  void SetLastSlice(int32_t sliceId, const AMessage& message);
  void HintCancel(int32_t sliceId, const AMessage& message);

  // Null when there is none; `operation` is for the log.
  MVRefPtr<MVSource> FrontSource(const char* operation);
  int32_t EndSlice(const MVRefPtr<MVSource>& source, int32_t result);

  void OnNotice(const MVMessage& notice);
  void OnRedirect(const std::string& url);
  void PostToSelf(SMsg message);
  void HandleMessage(SMsg& message);
  // Whether the owner is to hear of it.
  bool TakeCompletion(SMsg& message);
  void Report(SMsg& message);

  const Settings mSettings;
  const std::string mActualUrl;
  const MVRefPtr<CacheListener> mCacheListener;
  std::atomic<int32_t> mClosing{0};  // calls of Close that wait for the queue lock

  std::mutex mQueueLock;      // no notice of the cache needs it
  std::deque<Slice> mSlices;  // the front one is being read
  MVRefPtr<MVSource> mCurrentSource;
  int32_t mLastOpenResult = 0;
  bool mOpenedForPlayback = false;
  int32_t mFirstSlice = 0;
  int32_t mLastSliceId;  // negative when it isn't known
  bool mLive;
  Completion mCompletion;

  std::mutex mStateLock;
  AVIOInterruptCB mInterrupt{};
  std::string mEffectiveUrl;
  int32_t mRedirectId = -1;  // changed by notices only, which come one at a time

  std::unique_ptr<MessageProcessor> mMessages;  // with "msg_process_async"
};
