#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "media/libnetcache/manager/mv_makers.h"
#include "media/libnetcache/tools/mv_clock.h"
#include "media/libnetcache/tools/mv_message_queue.h"
#include "media/libnetcache/tools/mv_thread.h"

struct PreloadTask {
  enum UrlType : int32_t { kMedia, kPlaylist };

  int32_t sourceId = -1;
  UrlType urlType = kMedia;
  int32_t startTime = 0;  // the second whose segment follows a playlist
  int64_t timestamp = 0;  // when it was added, started or asked for again
  std::string url = {};
};

// Loads the beginnings of the videos that the user is about to scroll to. The newest requests come
// first, few tasks run at a time, and the sources of the last ones stay open for a player to take
// over. Threads as for IMVPreloadManager.
class PreloadManager final : public IMVPreloadManager {
 public:
  using Clock = std::function<int64_t()>;  // microseconds; any thread

  // `cache` outlives it.
  explicit PreloadManager(IMVCacheManager& cache, Clock now = mv_steady_us);
  ~PreloadManager() override { stop(); }

  int32_t start() override;
  void stop() override;
  int32_t addPreloadTask(const std::string& url, int64_t size) override;
  int32_t addPreloadTaskWithHeader(const std::string& url, const char* header) override;
  // For a source that is made already; the manager releases it unless a player takes it.
  int32_t addPreloadTask(int32_t sourceId, PreloadTask::UrlType urlType, int32_t startTime,
                         const std::string& url);
  int32_t delPreloadTask(int32_t sourceId, bool async) override;
  void setMaxRunning(int32_t count) override;
  // Has the worker release the sources of all running and waiting tasks. Returns 0.
  int32_t clearAll();

 private:
  class PreloadManagerListener;
  // All but kClearAll carry "source_id" and the "timestamp" of their posting.
  enum Message : int32_t { kLoadEnded, kDropped, kClearAll, kDelete };
  using Tasks = std::list<PreloadTask>;
  // Holds mLock. Releasing a source waits for its loader, so that is done on leaving.
  class Change;

  int32_t makeSource(const std::string& url, int64_t size, bool isSegment);
  void post(Message code, int32_t sourceId);

  // On the worker.
  void run();
  void processMessage(const MVMessage& message);
  void preloadSegment(const PreloadTask& playlist, const std::string& sourceUrl);
  std::string readText(int32_t sourceId);

  // These need mLock.
  std::optional<PreloadTask> onLoadEnded(int32_t sourceId);
  void onClearAll();
  void makeRoom(int64_t now);
  void drop(Tasks::iterator running);
  void enqueue(PreloadTask task);
  int32_t startNext();
  void endRunning(Tasks::iterator running);
  void keepFinished(int32_t sourceId);
  void giveBack(int32_t sourceId);
  void forget(int32_t sourceId);

  IMVCacheManager& mCache;
  const Clock mNow;
  // Shared with the listener, which lives as long as the last source.
  const std::shared_ptr<MVMessageQueue> mMessages = std::make_shared<MVMessageQueue>();
  const MVRefPtr<IMVCacheListener> mListener;
  std::unique_ptr<MVThread> mThread;

  std::mutex mLock;  // guards the rest; held while a source is opened for preloading
  Tasks mRunning;
  Tasks mWaiting;   // the next one first
  Tasks mFinished;  // the oldest first; only their ids count
  // When each source that is ours to release was made. Ids are given out again, so a message from
  // before that time is about another source.
  std::map<int32_t, int64_t> mOwnSince;
  std::vector<int32_t> mToRelease;  // by the Change that holds the lock
  int32_t mMaxRunning = 1;
  int64_t mLastAddTime = 0;
};
