/*
 * Queues preload requests, keeps a few of them running and releases the sources that fall out of
 * its lists. A request makes a source in the cache, waits, and runs as soon as there is room; the
 * ids of ended tasks go to the finished list. Callers' threads add tasks, while ends, drops and
 * asynchronous deletions travel through the message queue to one worker thread. Both sides change
 * the lists under mLock, where the sources to release are only collected.
 */
#include "media/libnetcache/preload/preload_manager.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "common/osal/number_text.h"
#include "common/osal/saturated.h"
#include "media/libnetcache/preload/playlist_segment.h"
#include "media/libnetcache/tools/cache_log.h"
#include "media/libnetcache/url/mv_scheme_parser.h"

namespace {
constexpr CacheLogger kLog("Feeds Preload");

constexpr size_t kMaxWaiting = 5;
constexpr size_t kMaxFinished = 3;
constexpr int64_t kLongestRunUs = 10 * kUsPerSecond;
constexpr int64_t kLongestWaitUs = 60 * kUsPerSecond;
// Requests that follow one another this closely come from one screen of the feed.
constexpr int64_t kBurstUs = 100 * kUsPerMs;
constexpr int64_t kDefaultPreloadSize = 4000;
constexpr int32_t kSegmentUrlType = 2;
constexpr int32_t kOnlyIfPreloading = 1;

// The fallback stands in for a missing header or key only. A key without a number behind it yields
// what LeadingInteger makes of that text.
int64_t NumberAfter(const char* header, const char* key, int64_t fallback) {
  const char* found = header ? strstr(header, key) : nullptr;
  return found ? LeadingInteger(found + strlen(key)) : fallback;
}

auto Find(std::list<PreloadTask>& tasks, int32_t sourceId) {
  return std::ranges::find(tasks, sourceId, &PreloadTask::sourceId);
}

bool Remove(std::list<PreloadTask>& tasks, int32_t sourceId) {
  return tasks.remove_if([=](const PreloadTask& task) { return task.sourceId == sourceId; }) > 0;
}

void LogTask(const char* event, const PreloadTask& task) {
  kLog.report(LOG_INFO, MV_PLAYER_PRELOAD, "%s, find in running list, id: %d, url_typ: %d, url: %s",
              event, task.sourceId, task.urlType, task.url.c_str());
}
}  // namespace

// Hands the worker the notices that end a preload.
class PreloadManager::PreloadManagerListener final : public IMVCacheListener {
 public:
  PreloadManagerListener(std::shared_ptr<MVMessageQueue> messages, Clock now)
      : mMessages(std::move(messages)), mNow(std::move(now)) {}

  // A notice may come while mLock is held for an open, so this only posts and never takes that
  // lock.
  void notify(const MVMessage& notice) override {
    constexpr std::array kEnds{MV_NOTICE_BUFFER_FULL, MV_NOTICE_COMPLETE, MV_NOTICE_SLICE_ERROR};
    if (std::ranges::count(kEnds, notice.msgCode) == 0) return;
    const MVMessageRef message = MVMessage::create(kLoadEnded);
    message->append(notice);
    message->setInt64("timestamp", mNow());
    mMessages->postMsg(message);
  }

 private:
  const std::shared_ptr<MVMessageQueue> mMessages;
  const Clock mNow;
};

// Needed around whatever may call giveBack: the ids collected meanwhile are taken out under the
// lock, and released once it is unlocked. The lock isn't recursive, so a Change must not be made
// inside another.
class PreloadManager::Change {
 public:
  explicit Change(PreloadManager& manager) : mManager(manager), mHeld(manager.mLock) {}
  ~Change() {
    const std::vector<int32_t> ids = std::exchange(mManager.mToRelease, {});
    mHeld.unlock();
    for (const int32_t id : ids) mManager.mCache.releaseSource(id, kOnlyIfPreloading);
  }

 private:
  PreloadManager& mManager;
  std::unique_lock<std::mutex> mHeld;
};

PreloadManager::PreloadManager(IMVCacheManager& cache, Clock now)
    : mCache(cache),
      mNow(std::move(now)),
      mListener(std::make_shared<PreloadManagerListener>(mMessages, mNow)) {}

int32_t PreloadManager::start() {
  if (mThread) return 0;
  mThread = std::make_unique<MVThread>("PreloadManager");
  if (mThread->start([this] { run(); }) == 0) return 0;
  mThread.reset();
  return -1;
}

void PreloadManager::stop() {
  mMessages->quit();
  if (mThread) mThread->join();
}

void PreloadManager::setMaxRunning(int32_t count) {
  const std::scoped_lock lock(mLock);
  // Counts from the next added task on: nothing is started or dropped here.
  mMaxRunning = count;
}

int32_t PreloadManager::clearAll() {
  mMessages->postMsg(MVMessage::create(kClearAll));
  return 0;
}

int32_t PreloadManager::addPreloadTask(const std::string& url, int64_t size) {
  kLog.report(LOG_INFO, MV_PLAYER_PRELOAD, "addPreloadTask, url: %s, size: %ld", url.c_str(), size);
  const int32_t id = makeSource(url, size, false);
  return id < 0 ? -1 : addPreloadTask(id, PreloadTask::kMedia, 0, url);
}

int32_t PreloadManager::addPreloadTaskWithHeader(const std::string& url, const char* header) {
  kLog.report(LOG_INFO, MV_PLAYER_PRELOAD, "addPreloadTask, url: %s, header: %s", url.c_str(),
              header ? header : "");
  const int32_t id =
      makeSource(url, NumberAfter(header, "preload_size=", kDefaultPreloadSize), false);
  if (id < 0) return -1;
  const bool isPlaylist = header && url.find("m3u8") != url.npos;
  const auto startTime = Saturated(NumberAfter(header, "start_time=", 0));
  return addPreloadTask(id, isPlaylist ? PreloadTask::kPlaylist : PreloadTask::kMedia, startTime,
                        url);
}

// -1 also when the content has a source already: that one is looked after.
int32_t PreloadManager::makeSource(const std::string& url, int64_t size, bool isSegment) {
  // The cache would take such a source for a player's, and never let us release it.
  if (size < 1) return -1;
  const std::string uri = MVSchemeParser::encode(
      url, {{"ads", "0"}, {"playerid", std::to_string(MV_PLAYER_PRELOAD)}, {"sliceid", "0"}});
  MVMessage options;
  options.setInt64("preload_source", size);
  options.setInt32("keep_alive", 1);
  if (isSegment) options.setInt32("url_type", kSegmentUrlType);
  const int32_t id = mCache.createSource(uri, &options, mListener);
  if (id < 0 || options.int32Or("reuse_source", 0) != 0) return -1;

  // Whatever is known under this id was about an earlier source.
  const std::scoped_lock lock(mLock);
  for (Tasks* tasks : {&mRunning, &mWaiting, &mFinished}) Remove(*tasks, id);
  mOwnSince[id] = mNow();
  return id;
}

int32_t PreloadManager::addPreloadTask(int32_t sourceId, PreloadTask::UrlType urlType,
                                       int32_t startTime, const std::string& url) {
  const Change change(*this);
  const int64_t now = mNow();
  // makeSource has entered its sources already, and their time stays; a source made by the caller
  // becomes ours here.
  mOwnSince.try_emplace(sourceId, now);
  if (const auto running = Find(mRunning, sourceId); running != mRunning.end()) {
    kLog.log(LOG_INFO, "already in the running task, update timestamp");
    running->timestamp = now;
    return sourceId;
  }
  Remove(mFinished, sourceId);
  // Room comes first: with the running list full, the loop below starts nothing. What it starts is
  // the front of the waiting list, which need not be the new task.
  makeRoom(now);
  enqueue({sourceId, urlType, startTime, now, url});
  while (std::ssize(mRunning) < mMaxRunning && !mWaiting.empty()) startNext();
  return sourceId;
}

// Drops the tasks that have run too long, or else the oldest unless it is of the same burst.
void PreloadManager::makeRoom(int64_t now) {
  bool full = std::ssize(mRunning) >= mMaxRunning;
  for (auto next = mRunning.begin(); next != mRunning.end();) {
    const auto task = next++;
    if (now - task->timestamp <= kLongestRunUs) continue;
    kLog.log(LOG_INFO, "running task is timeout, id(%d)", task->sourceId);
    drop(task);
    full = false;
  }
  // With one place and a task started at 1000 ms, a request at 1100 ms leaves it running, and one
  // at 1101 ms drops it.
  const auto oldest = std::ranges::min_element(mRunning, {}, &PreloadTask::timestamp);
  if (!full || oldest == mRunning.end() || now - oldest->timestamp <= kBurstUs) return;
  kLog.log(LOG_INFO, "running task clean the oldest one, id(%d)", oldest->sourceId);
  drop(oldest);
}

void PreloadManager::drop(Tasks::iterator running) {
  // The source isn't closed here; the worker puts it into the finished list, unless the same task
  // is back in a list by then.
  post(kDropped, running->sourceId);
  mRunning.erase(running);
}

// A burst keeps its order, and goes ahead of earlier ones.
void PreloadManager::enqueue(PreloadTask task) {
  const int64_t now = task.timestamp;
  kLog.log(LOG_INFO, "search waiting task");
  mWaiting.remove_if([&](const PreloadTask& waiting) {
    const bool addedAgain = waiting.sourceId == task.sourceId;
    if (!addedAgain && now - waiting.timestamp <= kLongestWaitUs) return false;
    kLog.log(LOG_INFO, "alread exit or timeout, need update waiting task, id(%d)",
             waiting.sourceId);
    if (!addedAgain) giveBack(waiting.sourceId);
    return true;
  });

  // Finds the last waiting task of the previous add; base() is the place right behind it, or the
  // front if that task has left the list. This must run before mLastAddTime is replaced below.
  // With b and c waiting from an old burst, a new one of f and g gives f b c, then f g b c.
  const auto burstMark =
      std::ranges::find(mWaiting.rbegin(), mWaiting.rend(), mLastAddTime, &PreloadTask::timestamp);
  // The gap is measured from the previous add, so requests 90 ms apart stay one burst however many
  // there are.
  const bool inBurst = now - std::exchange(mLastAddTime, now) <= kBurstUs;
  mWaiting.insert(inBurst ? burstMark.base() : mWaiting.begin(), std::move(task));
  if (mWaiting.size() <= kMaxWaiting) return;
  giveBack(mWaiting.back().sourceId);
  mWaiting.pop_back();
}

// The id of the task that was started; -1 when none waits.
int32_t PreloadManager::startNext() {
  if (mWaiting.empty()) return -1;
  // Moves the node over without copying it. Its time then becomes that of the start, from which
  // makeRoom counts the ten seconds.
  mRunning.splice(mRunning.end(), mWaiting, mWaiting.begin());
  PreloadTask& task = mRunning.back();
  task.timestamp = mNow();
  mCache.open(task.sourceId, true);
  return task.sourceId;
}

void PreloadManager::endRunning(Tasks::iterator running) {
  mRunning.erase(running);
  if (const int32_t next = startNext(); next >= 0)
    kLog.log(LOG_INFO, "pick a task from waiting queue and start it(%d)", next);
}

// An end can be told more than once, and a dropped task may have been asked for again, so an id
// that is in a list stays where it is. The fourth finished task pushes out the first.
void PreloadManager::keepFinished(int32_t sourceId) {
  if (!mOwnSince.contains(sourceId)) return;
  for (Tasks* tasks : {&mRunning, &mWaiting, &mFinished}) {
    if (Find(*tasks, sourceId) != tasks->end()) return;
  }
  mFinished.push_back({sourceId});
  if (mFinished.size() <= kMaxFinished) return;
  giveBack(mFinished.front().sourceId);
  mFinished.pop_front();
}

// Erasing the id first means that a second call, or one with an unknown id such as -1, does
// nothing. Works only inside a Change, which releases what is collected.
void PreloadManager::giveBack(int32_t sourceId) {
  if (mOwnSince.erase(sourceId) > 0) mToRelease.push_back(sourceId);
}

int32_t PreloadManager::delPreloadTask(int32_t sourceId, bool async) {
  kLog.log(LOG_INFO, "Enter delPreloadTask, id(%d)", sourceId);
  if (async) {
    // The message carries its time, so the deletion is skipped if the id has gone to a newer
    // source by the time the worker sees it.
    post(kDelete, sourceId);
    return 0;
  }
  const std::scoped_lock lock(mLock);
  forget(sourceId);
  return 0;
}

// Lets go of the source without releasing it, which is then up to whoever has taken it. A running
// place that gets free goes to the next waiting task.
void PreloadManager::forget(int32_t sourceId) {
  mOwnSince.erase(sourceId);
  Remove(mFinished, sourceId);
  if (Remove(mRunning, sourceId)) {
    startNext();
    kLog.log(LOG_INFO, "delete task done, from running queue");
  } else if (Remove(mWaiting, sourceId)) {
    kLog.log(LOG_INFO, "delete task done, from waiting queue");
  }
}

void PreloadManager::post(Message code, int32_t sourceId) {
  const MVMessageRef message = MVMessage::create(code);
  message->setInt32("source_id", sourceId);
  message->setInt64("timestamp", mNow());
  mMessages->postMsg(message);
}

void PreloadManager::run() {
  while (const MVMessageRef message = mMessages->getMessage()) {
    kLog.log(LOG_INFO, "process message(%d)", message->msgCode);
    processMessage(*message);
    kLog.log(LOG_INFO, "process message(%d) done", message->msgCode);
  }
}

void PreloadManager::processMessage(const MVMessage& message) {
  std::optional<PreloadTask> playlist;
  {
    const Change change(*this);
    if (message.msgCode == kClearAll) return onClearAll();
    const int32_t id = message.int32Or("source_id", -1);
    const auto own = mOwnSince.find(id);
    // A source made at 5 s under a reused id doesn't get a notice posted at 4 s. An id that has
    // been given back or forgotten isn't found at all.
    if (own == mOwnSince.end() || own->second > message.int64Or("timestamp", 0)) return;
    if (message.msgCode == kDelete) return forget(id);
    if (message.msgCode == kDropped) return keepFinished(id);
    playlist = onLoadEnded(id);
  }
  // Runs outside the block above, since makeSource and the Change in preloadSegment take mLock
  // themselves.
  if (playlist) preloadSegment(*playlist, message.stringOr("source_url"));
}

void PreloadManager::onClearAll() {
  for (Tasks* tasks : {&mWaiting, &mRunning}) {
    for (const PreloadTask& task : std::exchange(*tasks, {})) giveBack(task.sourceId);
  }
}

// A playlist's task isn't over yet, and comes back.
std::optional<PreloadTask> PreloadManager::onLoadEnded(int32_t sourceId) {
  if (const auto running = Find(mRunning, sourceId); running != mRunning.end()) {
    LogTask("preload end", *running);
    // The playlist keeps its running place while its text is read, so that its segment can take it
    // over.
    if (running->urlType == PreloadTask::kPlaylist) return *running;
    endRunning(running);
  }
  keepFinished(sourceId);
  return std::nullopt;
}

void PreloadManager::preloadSegment(const PreloadTask& playlist, const std::string& sourceUrl) {
  const std::string url = SegmentAt(readText(playlist.sourceId), sourceUrl, playlist.startTime);
  const int32_t id = url.empty() ? -1 : makeSource(url, kDefaultPreloadSize, true);

  const Change change(*this);
  giveBack(playlist.sourceId);
  const auto running = Find(mRunning, playlist.sourceId);
  // A newer request may have taken its place meanwhile.
  if (running == mRunning.end()) return giveBack(id);
  // No segment, or one that has a source already: the place goes to the next waiting task.
  if (id < 0) return endRunning(running);
  // The segment takes over the playlist's place with a fresh time. Its type is plain media by
  // default, so its own end finishes the task.
  mCache.open(id, true);
  *running = {.sourceId = id, .timestamp = mNow(), .url = url};
  LogTask("preload ts start", *running);
}

std::string PreloadManager::readText(int32_t sourceId) {
  std::string text;
  std::array<uint8_t, 4096> buffer;
  for (int32_t count; (count = mCache.read(sourceId, buffer)) > 0;)
    text.append(buffer.begin(), buffer.begin() + count);
  return text;
}
