// The end of a viewing and of the session.

#include <thread>

#include "media/configcenter/store/config_center.h"
#include "player/session/base/session_utils.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/controller/mirvo_player_event.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {
namespace {

// 200 ms in microseconds. A release that follows an asynchronous stop may have to wait this long
// before the destruction even begins.
constexpr int64_t kDestroyDelayUs = 200'000;
constexpr std::chrono::milliseconds kDestroyPoll{5};
constexpr int kMaxSliceIndex = 128;

}  // namespace

// A barrier, not a guard: mApiLock is taken and given back at once, which waits for the operation
// in progress but does not hold off the next. mLock is free again by then, as that operation may
// need it to finish. Callers must not hold mLock yet.
void MirvoPlayer::awaitRunningOperation() {
  if (const std::scoped_lock lock(mLock); !mSettings.mEnableIOSReleaseLock) return;
  const std::scoped_lock barrier(mApiLock);
}

int MirvoPlayer::stop(bool asynchronous) {
  awaitRunningOperation();
  const std::scoped_lock lock(mLock);
  logTagged("MirvoPlayer::stop enter, async:%s, state:%d", boolText(asynchronous), mState);
  // In this state a release is under way on another thread.
  if (mState == MIRVOPLAYER_STATE_STOPPING || lacksCore(__func__)) return 0;
  // An idle session can still own players that were added but never prepared; those are torn down
  // like any others.
  if (mState == MIRVOPLAYER_STATE_IDLE && playersOfViewing().empty()) return 0;
  endViewing(asynchronous);
  logTagged("MirvoPlayer::stop exit");
  return 0;
}

// The caller holds mLock. mState is MIRVOPLAYER_STATE_STOPPING throughout and becomes idle only
// when every member has been reset.
void MirvoPlayer::endViewing(bool asynchronous) {
  mCorvaPlayer->pause(mCurPlayerId);
  mState = MIRVOPLAYER_STATE_STOPPING;
  // Without running queues the posted event would not be carried out, so the players are then
  // destroyed right here.
  if (asynchronous && mQueuesStarted) {
    logInfo("movieID:%d,curplayerID:%d,switchID:%d", mMovieId, sessionLogId(),
            mSwitchPlayItem.playerid);
    const std::vector<int> ids = playersOfViewing();
    // Callbacks and ids go at once, and only the costly destruction waits. From here on
    // destroyPlayer ignores these ids, so the resets below cannot destroy them a second time.
    for (const int id : ids) forgetPlayer(id);
    const Para para{.str = joinValues(ids, ',')};
    // Counted before the event is posted, so that release() cannot see 0 while a destruction is
    // still ahead.
    ++mAsyncDestroyCount;
    mEventQueue.postEventWithDelay(
        std::make_shared<MirvoPlayerEvent>(this, &MirvoPlayer::onAsyncDestroyPlayer, &para),
        kDestroyDelayUs);
  } else {
    resetPlayers();
  }
  resetEvents();
  mMsgQueue.clearEvents();
  mZudMsgQueue.clearEvents();
  if (mStart.mFailedPlayerId != -1) {
    logDebug("MirvoPlayer::stop clean cache, id:%d", mStart.mFailedPlayerId);
    // Has to come before resetMembers, since the files are found through the playlist item of this
    // id.
    cleanCacheFiles(mStart.mFailedPlayerId, kAllSlices);
  }
  resetMembers();
  mState = MIRVOPLAYER_STATE_IDLE;
}

// Without mLock, so that the next viewing need not wait. release() keeps the facade until the count
// is 0.
int MirvoPlayer::onAsyncDestroyPlayer(Para& para) {
  logInfo("MirvoPlayer::onAsyncDestroyPlayer enter, id %s", para.str.c_str());
  std::vector<int> ids;
  splitIntList(para.str, ids);
  for (const int id : ids) {
    logInfo("MirvoPlayer::onAsyncDestroyPlayer destroy %d begin", id);
    // Not destroyPlayer: endViewing has already taken these ids out of mPlayers, so that would do
    // nothing.
    destroySource(*mCorvaPlayer, id);
    logInfo("MirvoPlayer::onAsyncDestroyPlayer destroy %d done", id);
  }
  // Comes last, because release() takes the core away as soon as the count is 0.
  --mAsyncDestroyCount;
  return 0;
}

// The threads that end here may be waiting for mLock, so it is held only in between.
int MirvoPlayer::release() {
  logInfo("MirvoPlayer::release enter");
  awaitRunningOperation();
  {
    const std::scoped_lock lock(mLock);
    mState = MIRVOPLAYER_STATE_STOPPING;
    // From here on endViewing would post no further destruction, so the count awaited below can
    // only fall.
    mQueuesStarted = false;
    resetEvents();
  }
  // Must finish before the queues stop: a destruction still waiting in a stopped queue would never
  // lower the count.
  while (mAsyncDestroyCount > 0) {
    logInfo("waiting async destroy");
    std::this_thread::sleep_for(kDestroyPoll);
  }
  for (auto* queue : {&mEventQueue, &mZudMsgQueue, &mCachedSourceQueue}) queue->stop(false);
  // The core has left the member under mLock, but its listeners are cleared without it, as their
  // setters wait for running callbacks. The core itself is destroyed at the end of this statement.
  if (const auto core = takeCore()) clearCoreListeners(*core);
  mMsgQueueStarted = false;
  // Stopped after the core's listeners are gone, when no core callback can add a message any more.
  mMsgQueue.stop(false);

  const std::scoped_lock lock(mLock);
  mState = MIRVOPLAYER_STATE_END;
  if (mStart.mFailedPlayerId != -1) {
    logDebug("MirvoPlayer::release clean cache, id:%d", mStart.mFailedPlayerId);
    cleanCacheFiles(mStart.mFailedPlayerId, kAllSlices);
  }
  resetMembers();
  ConfigCenter::getInstance()->clearConfigs();
  logInfo("MirvoPlayer::release exit");
  return 0;
}

// Also destroys what stop() leaves alone, the snapshot player and the cached movies. Afterwards
// mCorvaPlayer is null, so later steps of release() must do without a core.
std::unique_ptr<CorvaPlayer> MirvoPlayer::takeCore() {
  const std::scoped_lock lock(mLock);
  if (!mCorvaPlayer) return nullptr;
  if (mSnapshotId >= 0) stopSnapshotVideo(mSnapCtx.fmt, kSnapshotAbort);
  releaseSnapshotPlayer();
  resetPlayers();
  for (const Item& movie : mCachedMoviePlayItems) {
    logTagged("MirvoPlayer::resetPlayers destroy cached movie:%d", movie.playerid);
    destroyPlayer(movie.playerid);
    logTagged("MirvoPlayer::resetPlayers destroy cached movie complete");
  }
  // Cleared only after resetPlayers, because playersOfViewing recognizes cached movies by this
  // list.
  mCachedMoviePlayItems.clear();
  return std::move(mCorvaPlayer);
}

// For callers without a lock. endViewing and release() hold mLock already and call cleanCacheFiles
// directly.
bool MirvoPlayer::clean_cache_file(int id, int index) {
  const OperationLock lock(*this);
  return cleanCacheFiles(id, index);
}

// True means that at least one URL was found to clean, not that a file was really removed. A
// negative id, an id without an item or an item type not handled below gives false.
bool MirvoPlayer::cleanCacheFiles(int id, int index) {
  logTagged("enter clean_cache_file: id(%d) index(%d)", id, index);
  if (id < 0) {
    logInfo("Invalid input, return.");
    return false;
  }
  // An index up to 128 is taken as it is; 129 or more is replaced by the current one.
  if (index != kAllSlices && index > kMaxSliceIndex) index = mReports.mCurIndex;
  const Item* item = getPlaylistItemByID(id);
  if (!item) {
    logInfo("MirvoPlayer::clean_cache_file find item failed for id(%d)", id);
    return false;
  }
  std::vector<std::string> urls;
  if (item->type == kItemPreAd || item->type == kItemMidAd || item->type == kItemPostAd) {
    urls = {item->targetUrl};
  } else if (item->type == kItemMovie || item->type == kItemSwitchTarget) {
    const auto slices = PlaylistParser::sliceUrls(item->targetUrl);
    if (index == kAllSlices) urls = slices;
    // With three slices, index 2 cleans the last one and index 3 matches none, so the result is
    // false.
    if (index >= 0 && index < std::ssize(slices)) urls = {slices[index]};
  } else {
    logInfo("MirvoPlayer::clean_cache_file unknown id(%d), playerADType(%d)", id, item->type);
  }
  for (const std::string& url : urls) CorvaPlayer::cleanCacheFile(url);
  logInfo("quit clean_cache_file: id(%d) index(%d)", id, index);
  if (urls.empty()) logTagged("id(%d), index(%d) cannot catch!!!", id, index);
  return !urls.empty();
}

// Cached sources and the snapshot player outlive a viewing.
std::vector<int> MirvoPlayer::playersOfViewing() {
  std::vector<int> ids;
  for (const int id : mPlayers) {
    const bool cached = findCachedMovieItemById(id) != mCachedMoviePlayItems.end();
    if (!cached && id != mSnapshotId) ids.push_back(id);
  }
  return ids;
}

// The named players go first, for the sake of the log, and the final sweep takes the rest, such as
// adjective videos. An id met twice is destroyed once.
void MirvoPlayer::resetPlayers() {
  logInfo("MirvoPlayer::resetPlayers enter");
  const auto destroy = [this](const char* name, int id) {
    if (id < 0) return;
    logTagged("MirvoPlayer::resetPlayers destroy %s", name);
    destroyPlayer(id);
    logTagged("MirvoPlayer::resetPlayers destroy %s complete", name);
  };
  destroy("0", mMovieId);
  destroy("0", mFirstSliceId);
  destroy("2", mSwitchPlayItem.playerid);
  resetPreADItems();
  resetMidADItems();
  for (const Item& ad : mPostADItems) destroy("post ad", ad.playerid);
  // The loop runs over a copy, which it has to, as destroyPlayer erases from mPlayers.
  for (const int id : playersOfViewing()) destroyPlayer(id);
}

void MirvoPlayer::resetPreADItems() {
  for (const Item& ad : mPreADItems) {
    logTagged("MirvoPlayer::resetPreADItems destroy pre ad");
    destroyPlayer(ad.playerid);
    logTagged("MirvoPlayer::resetPreADItems destroy pre ad complete");
  }
  mPreADItems.clear();
}

void MirvoPlayer::resetMidADItems() {
  logTagged("MirvoPlayer::resetMidADItems enter");
  mMidAd = {};
  mMidADPrepareTimeoutCheckEvent.cancel();
  // resetMembers calls this too, when the players are already destroyed or forgotten.
  // destroyPlayer then does not touch the core, which is null at the end of release().
  for (const Item& ad : mMidADItems) destroyPlayer(ad.playerid);
  mMidADItems.clear();
  logInfo("MirvoPlayer::resetMidADItems exit");
}

void MirvoPlayer::resetSwitch(int switchId) {
  logTagged("MirvoPlayer::resetSwitch %d", switchId);
  mDispatcher.deleteCallback(switchId, kOnSwitchCheck);
  mSwitch = {};
  mSwitchCheckEvent.cancel();
  mSwitchPlayItem.reset();
  // Called from release() when the core is already gone; setParameter then just answers
  // PLAYER_INVALID_OPERATION.
  setParameter(kKeyBufferFullSwitch, makeParam(int64_t{0}));
}

// A new timer or watch has to join one of these two lists, or it could still fire for a viewing
// that has ended.
void MirvoPlayer::resetEvents() {
  logInfo("MirvoPlayer::resetEvents enter");
  for (auto* timer :
       {&mCurPosUpdateEvent, &mADCurPosUpdateEvent, &mCacheAdCheckEvent, &mSwitchCheckEvent,
        &mLoadingCheckEvent, &mNetworkSpeedUpdateEvent, &mBufferStateNotifyEvent,
        &mNetworkStateNotifyEvent, &mPcdnHeartBeatEvent, &mBufferDebugInfoEvent}) {
    timer->cancel();
  }
  for (auto* watch : {&mMoviePrepareTimeoutCheckEvent, &mPreADPrepareTimeoutCheckEvent,
                      &mPreVipADPrepareTimeoutCheckEvent, &mMidADPrepareTimeoutCheckEvent,
                      &mBackupADPrepareTimeoutCheckEvent, &mSnapshotPrepareTimeoutCheckEvent}) {
    watch->cancel();
  }
}

// Expects the players to be destroyed or forgotten already, since the ids and lists that lead to
// them are lost here. The cached movies and the snapshot player are left out, as they outlive a
// viewing.
void MirvoPlayer::resetMembers() {
  logInfo("MirvoPlayer::resetMembers enter");
  resetMidADItems();
  resetSwitch(-1);
  mCurPlayerId = mMovieId = mFirstSliceId = -1;
  for (auto* item : {&mMoviePlayItem, &mFirstSlicePlayItem, &mBackupADPlayItem}) item->reset();
  for (auto* list : {&mPreADItems, &mPreVipADItems, &mPostADItems, &mPostVipADItems}) list->clear();
  // Only the part that belongs to the viewing is reset, unlike the groups below, which are
  // replaced as a whole.
  mSettings.resetViewing();
  mStart = {};
  mAdjective = {};
  mReports = {};
  mCarried = {};
  mLoading = {};
  mPosition = {};
  mSeek = {};
  mSpeed = {};
  mNetworkSamples = {};
  mAds = {};
  mStream = {};
  mImpairInfo.reset();
  mImpairInfo.resetSamples();
}

}  // namespace MirvoPlayerNS
