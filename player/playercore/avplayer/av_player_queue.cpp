// The items, their order, and the time line over them.

#include <cmath>

#include "player/playercore/avplayer/av_player.h"
#include "player/playercore/contracts/scheme_player_delegate.h"
#include "player/playercore/queueplayer/av_player_view.h"
#include "player/playercore/queueplayer/queue_player.h"
#include "player/playercore/support/tool_files.h"

namespace {
constexpr float kFirstVolume = 0.5f;
constexpr int kDisplayIntervalMs = 30;
}  // namespace

MXCoreAVPlayer::MXCoreAVPlayer()
    : mQueuePlayer(std::make_unique<QueuePlayer>()), mPlayerView(new MXCoreAVPlayerView) {
  mPlayerView->delegate = this;
  setVolume(kFirstVolume);
}

// The qualified call names this class's own deinit(), which does nothing if it has already run.
MXCoreAVPlayer::~MXCoreAVPlayer() { MXCoreAVPlayer::deinit(); }

std::shared_ptr<MXCoreAVPlayer> MXCoreAVPlayer::initWithPlayerItem(
    const MXCoreSchemePlayerItem& item) {
  std::shared_ptr<MXCoreAVPlayer> player(new MXCoreAVPlayer);
  // These flags must be set before the items are made and the output is attached, since
  // playbackUrl() and attachOutput() read them. The result is null when no feature item could be
  // made.
  player->mParonomic = item.isPanoromic;
  player->mDolby = item.isDolby;
  player->mLocalPlay = item.isLocalPlay;
  const QList<Item> items = player->p_AVPlayerItemsWithSchemePlayerItem(item);
  return player->initWithAVPlayerItems(items) ? player : nullptr;
}

std::shared_ptr<MXCoreAVPlayer> MXCoreAVPlayer::initWithAudioPlayerItem(
    const MXCoreSchemePlayerItem& item) {
  const auto player = initWithPlayerItem(item);
  if (player) player->becomeAudioPlayer();
  return player;
}

std::shared_ptr<MXCoreAVPlayer> MXCoreAVPlayer::initWithAudioPlayer() {
  std::shared_ptr<MXCoreAVPlayer> player(new MXCoreAVPlayer);
  player->becomeAudioPlayer();
  return player;
}

void MXCoreAVPlayer::becomeAudioPlayer() {
  mAudioPlayer = true;
  mPlayerView->initAudioPlayerLogo();
}

bool MXCoreAVPlayer::initWithAVPlayerItems(const QList<Item>& items) {
  // Nothing has been connected or started at this point, so an empty list leaves the player idle.
  if (items.isEmpty()) return false;
  mAssetInitTime.start();
  // The observers are connected before the first item goes in, so that its change and status
  // signals are not missed.
  p_addQueuePlayerObserver();
  p_addObserver();
  p_registerNotifications();
  p_addTimeObserver();
  // Only the first item is queued. The others wait in their blocks until changeTo() inserts them
  // one by one.
  mQueuePlayer->insertItem(items.first());
  mQueuePlayer->play();
  attachOutput();
  initTimeControl();
  playerStartCheckLoading();
  return true;
}

void MXCoreAVPlayer::attachOutput() {
  mPlayerView->setMPlayer(*mQueuePlayer);  // a panorama too, which shows flat
  if (mParonomic) mPlayerView->setEAGLLayer();
  // Dolby gets no pixel output; otherwise a panorama and a flat picture each get their own kind.
  if (!mDolby) mParonomic ? addVideoPixelBufferOutput() : addPixelOutput();
}

void MXCoreAVPlayer::addPeriodicObserverOpenGL() {
  // A second call keeps the running timer, which fires about 33 times a second.
  if (mPeriodicalTimer) return;
  mPeriodicalTimer = std::make_unique<QTimer>();
  mPeriodicalTimer->callOnTimeout(this, &MXCoreAVPlayer::p_displayOpenGL);
  mPeriodicalTimer->start(kDisplayIntervalMs);
}

QList<MXCoreAVPlayer::Item> MXCoreAVPlayer::p_AVPlayerItemsWithSchemePlayerItem(
    const MXCoreSchemePlayerItem& item) {
  mStartTime = item.startTime;
  isUseShuttle = item.isUseShuttle;
  Totals totals;
  // The result is not checked: pre-rolls that fail do not stop the feature, while a failing
  // feature URL gives an empty list and so no player.
  p_addAVPlayerItems(mPreAds, totals, item.preAdURLs);
  setPreAdDuration(totals);
  if (!p_addAVPlayerItems(mFeature, totals, item.videoURLs) || mFeature.items.isEmpty()) return {};
  mFeature.items.first()->subtitleUrls = item.subtitleURLs;  // only that one is ever played
  setVideoDuration(totals);
  return mPreAds.items + mFeature.items;
}

void MXCoreAVPlayer::setPreAdDuration(Totals totals) {
  mPreAds.total = totals;
  // Pre-rolls come first only if there are some and nothing has been played yet.
  mCurrentShowType = totals.number > 0 && mCurrentTime <= 0 ? kShowPreAd : kShowFeature;
}

// Appends to the block and counts from zero what it added. Null URLs are skipped, so entries of 15
// seconds, null and 10 seconds give a number of 2 and a duration of 25. An empty playback URL ends
// the work with false, but what was added before it stays.
bool MXCoreAVPlayer::p_addAVPlayerItems(Block& block, Totals& totals, const MXCoreURLItems& urls) {
  const bool isFeature = &block == &mFeature;
  totals = {};
  for (const auto& entry : urls) {
    if (entry->url.isNull()) continue;
    const QString url = playbackUrl(*entry, isFeature);
    if (url.isEmpty()) return false;
    block.items << std::make_shared<QueueItem>(QueueItem{url, isFeature ? mStartTime : 0});
    ++totals.number;
    totals.duration += entry->seconds;
  }
  return true;
}

// An ad uses its plain URL. The feature prefers its playlist, except in local play when the plain
// URL is a local playlist and the other is not. A local choice then goes through the local HTTP
// service, and a remote feature through the shuttle.
QString MXCoreAVPlayer::playbackUrl(const MXCoreURLItem& item, bool isFeature) const {
  const auto isLocal = &LocalHttpService::isM3U8LocalURL;
  const bool prefersLocalUrl = mLocalPlay && isLocal(item.url) && !isLocal(item.m3u8URL);
  const bool hasPlaylist = isFeature && !item.m3u8URL.isEmpty() && !prefersLocalUrl;
  const QString& url = hasPlaylist ? item.m3u8URL : item.url;
  if (isLocal(url)) return LocalHttpService::sharedInstance()->converToLocalURL(url);
  return isFeature ? convertToShuttleLocalURL(url) : url;
}

void MXCoreAVPlayer::deinit() {
  // Set first, so that a second call, such as the one from the destructor, returns at once and
  // changeTo() queues nothing more.
  if (std::exchange(mIsDeinit, true)) return;
  if (mPlayerView) mPlayerView->deinit();
  // Let go before the reset, so that no message raised by the teardown reaches the delegate.
  delegate = nullptr;
  mVideStarted = false;
  p_resetVideoState();
  if (mPlayerView && !mPlayerView->parent()) delete mPlayerView;
}

void MXCoreAVPlayer::p_resetVideoState() {
  // With no block to look up, loading messages raised further down are suppressed.
  mCurrentShowType = kShowNothing;
  removePeriodicalObserverOpenGL();
  p_removeObserver();
  mCurrentPlayerItem.reset();
  p_deregisterNotifications();
  playerEndCheckLoading();
  p_removeTimeObserver();
  p_removeQueuePlayerObserver();
  // Emptied after the observers are gone, so the removal is not taken for a change or an end of an
  // item.
  mQueuePlayer->removeAllItems();
  // Only the durations outlive the reset; items, numbers and started indexes go back to their
  // defaults.
  for (Block* block : {&mPreAds, &mFeature, &mMidAds, &mPostAds}) {
    *block = {.items = {}, .total = {.duration = block->total.duration}};
  }
  mADCutdown = mADCutdownBaseTime = mPlayedBaseTime = mMidAdPlayTime = 0;
  mLoadedTime = mCurrentTime = 0;
  playstate = {};
  mVideoPrepared = mSendVideoStarted = mPostAdWillPlay = isUseShuttle = false;
}

// Null for kShowNothing and unknown types, so a caller with an unchecked type must test the
// result.
MXCoreAVPlayer::Block* MXCoreAVPlayer::blockOf(uint64_t showType) {
  switch (showType) {
    case kShowFeature:
      return &mFeature;
    case kShowPreAd:
      return &mPreAds;
    case kShowMidAd:
      return &mMidAds;
    case kShowPostAd:
      return &mPostAds;
    default:
      return nullptr;
  }
}

MXCoreAVPlayer::Item MXCoreAVPlayer::currentItem() const {
  const Item item = mQueuePlayer->currentItem();
  // Falls back to the last item seen, which is still needed when the queue has already run out.
  return item ? item : mCurrentPlayerItem;
}

// -1 for an item that is not in the list.
int64_t MXCoreAVPlayer::curPlayerItemIndex(uint64_t showType) {
  const Block* const block = blockOf(showType);
  if (!block) return 0;
  if (const Item item = currentItem()) return block->items.indexOf(item);
  // With no item at all this reports an error and answers with the last index, which is -1 for an
  // empty block.
  playerStopPlayBack(kPlayError);
  return block->items.size() - 1;
}

// Picks the successor without changing the show type. The feature is followed by the first
// post-roll and an ad by the next of its block; the last pre-roll or mid-roll leads to the
// feature, and the last post-roll to nothing.
MXCoreAVPlayer::Item MXCoreAVPlayer::p_prepareNextPlayerItem() {
  const uint64_t showType = mCurrentShowType;
  if (showType == kShowFeature) return mPostAds.items.value(0);
  const Block* const block = blockOf(showType);
  if (!block) return nullptr;
  const int64_t next = p_curPlayerItemIndex(showType);
  if (next > 0 && next < block->items.size()) return block->items[next];
  if (showType == kShowPostAd) return nullptr;

  const Item feature = mFeature.items.value(0);
  // The feature resumes where the mid-roll broke in, at a whole second: 125.7 becomes 125.
  if (feature && showType == kShowMidAd) feature->startTime = std::floor(mMidAdPlayTime);
  return feature;
}

void MXCoreAVPlayer::changeTo(const Item& next) {
  if (!next || mIsDeinit) return;
  // Read before the insertion, because an item put into an empty queue becomes current by itself,
  // and advancing would then skip it.
  const bool hadItem = mQueuePlayer->currentItem() != nullptr;
  if (mQueuePlayer->insertItem(next) && hadItem) mQueuePlayer->advanceToNextItem();
}

void MXCoreAVPlayer::currentItemReachEnd() {
  skipCurrentVideoInternal();
  // Lets the next item report its own start in rate change mode.
  mVideStarted = false;
}

void MXCoreAVPlayer::skipCurrentVideoInternal() {
  // The order matters: the next item and the base time depend on the show type of the item that
  // ended, and p_updateStatusWhenItemEnd() may change that type. The queue moves on last.
  const Item next = p_prepareNextPlayerItem();
  updatePlayedBaseTime(mCurrentShowType, mQueuePlayer->currentItem());
  p_updateStatusWhenItemEnd(mCurrentShowType);
  changeTo(next);
}

void MXCoreAVPlayer::p_updateStatusWhenItemEnd(uint64_t showType) {
  const Block* const block = blockOf(showType);
  if (!block) return;
  // Of a mid-roll list that was replaced while it played, the current item is the last.
  const int64_t number = p_curPlayerItemIndex(showType);
  // In a block of two, 1 means that another ad follows, while 0 or 2 means that the block is done.
  const bool wasLast = number == 0 || number >= block->items.size();

  if (showType == kShowFeature) {
    // Without post-rolls the feature's end is the end of playback; otherwise the countdown is set
    // up for the whole post-roll block.
    if (mPostAds.total.number == 0) return playerNotifyWithMessage(kCompleted);
    playerNotifyWithMessage(kVideoEnd);
    mCurrentShowType = kShowPostAd;
    mADCutdownBaseTime = mPostAds.total.duration;
    mADCutdown = 0;
    return;
  }
  playerNotifyWithMessage(showType == kShowMidAd ? kMidAdEnd : kAdEnd);
  // Tested after the message, because the delegate may have closed the player in its callback.
  if (!wasLast || mIsDeinit) return;
  if (showType == kShowPostAd) return playerNotifyWithMessage(kCompleted);
  mCurrentShowType = kShowFeature;
  mPlayedBaseTime = 0;
  // After pre-rolls p_sendVideoStartMessage() reports the feature. After a mid-roll it would stay
  // silent, as mSendVideoStarted is already set, so the start is reported here.
  if (showType != kShowMidAd) return;
  playerNotifyWithMessage(kVideoStart);
  endMidAd();
}

void MXCoreAVPlayer::currentItemReadyToPlay() {
  p_updatePlayerShowType(currentItem());
  p_updateStatusWhenItemStart();
}

void MXCoreAVPlayer::p_updatePlayerShowType(const Item& item) {
  if (!item) return playerStopPlayBack(kPlayError);
  for (const uint64_t showType : {kShowFeature, kShowPreAd, kShowMidAd, kShowPostAd}) {
    // An item found in no block leaves the show type as it was.
    if (blockOf(showType)->items.contains(item)) mCurrentShowType = showType;
  }
}

void MXCoreAVPlayer::p_updateStatusWhenItemStart() {
  // kPrepared goes out once, for the first item that gets ready, until a reset clears the flag.
  if (!std::exchange(mVideoPrepared, true)) playerNotifyWithMessage(kPrepared);
}

void MXCoreAVPlayer::p_sendVideoStartMessage() {
  const uint64_t showType = mCurrentShowType;
  Block* const block = blockOf(showType);
  if (!block) return;
  if (showType == kShowFeature) {
    if (std::exchange(mSendVideoStarted, true)) return;
    mPlayedBaseTime = 0;
    return playerNotifyWithMessage(kVideoStart);
  }
  if (showType == kShowMidAd && !std::exchange(mSendVideoStarted, true)) {
    playerNotifyWithMessage(kMidAdPrepareError);
  }
  const int64_t index = curPlayerItemIndex(showType);
  // play() also comes here after a pause, and startedIndex keeps an ad from being reported twice.
  // An item that is not in the block, with index -1, is not reported.
  if (index < 0 || std::exchange(block->startedIndex, index) == index) return;
  playerNotifyWithMessage(showType == kShowMidAd ? kMidAdStart : kAdStart);
}

bool MXCoreAVPlayer::addPostAdURLItems(const MXCoreURLItems& items) {
  if (items.isEmpty()) return false;
  Totals totals;
  p_addAVPlayerItems(mPostAds, totals, items);
  setPostAdDuration(totals);
  return totals.isPlayable();
}

bool MXCoreAVPlayer::addMidAdURLItems(const MXCoreURLItems& items) {
  // A new list replaces the old one and may be played again. If a mid-roll is playing just then,
  // its item is no longer in the block.
  mMidAds = {};
  mMidAdHasPlayed = false;
  Totals totals;
  p_addAVPlayerItems(mMidAds, totals, items);
  setMidAdDuration(totals);
  return totals.isPlayable();
}

void MXCoreAVPlayer::playMidAd() {
  if (mMidAds.items.isEmpty() || std::exchange(mMidAdHasPlayed, true)) return;
  // Kept only when coming from outside the mid-rolls; during one, mCurrentTime is ad time and
  // would spoil the place to resume at.
  if (mCurrentShowType != kShowMidAd) mMidAdPlayTime = mCurrentTime;
  mCurrentShowType = kShowMidAd;
  mADCutdownBaseTime = mMidAds.total.duration;
  mPlayedBaseTime = 0;
  mADCutdown = 0;
  mVideStarted = false;
  // Comes last, since the change of item can raise signals that read the state set above.
  changeTo(mMidAds.items.first());
}

void MXCoreAVPlayer::skipCurrentVideo() {
  const bool isFeature = mCurrentShowType == kShowFeature;
  // Read before the queue is emptied. A skipped feature ends there without moving to another item,
  // while a skipped ad goes on to the next one.
  const int64_t index = curPlayerItemIndex(mCurrentShowType);
  if (isFeature) mQueuePlayer->removeAllItems();
  if (delegate) {
    delegate->schemePlayerFinishPlayVideoWithType(this, isFeature ? kShowFeature : kShowPreAd,
                                                  index);
  }
  if (!isFeature) currentItemReachEnd();
}

// Ignored outside the pre-rolls. The index is passed on as given and does not choose what is
// skipped, which is the current item.
void MXCoreAVPlayer::skipAd(int32_t index) {
  if (mCurrentShowType != kShowPreAd) return;
  if (delegate) delegate->schemePlayerFinishPlayVideoWithType(this, kShowPreAd, index);
  currentItemReachEnd();
}

void MXCoreAVPlayer::updatePlayedBaseTime(uint64_t showType, const Item& item) {
  const double length = item ? item->duration : 0;
  if (showType == kShowFeature) {
    mPlayedBaseTime += length;
  } else if (blockOf(showType)) {
    // The next ad counts down from what is left: 30 seconds less an ad of 12 leaves 18.
    mADCutdownBaseTime -= length;
    mPlayedBaseTime = mPreAds.total.duration - mADCutdownBaseTime;
  }
}

void MXCoreAVPlayer::updateCurrentTime(double itemTime) {
  if (mCurrentShowType == kShowFeature) return p_updateVideoTime(itemTime);
  p_updateAdTime(itemTime);
}

void MXCoreAVPlayer::p_updateVideoTime(double itemTime) {
  // The feature's item time is the position itself, so no base may be left over from the ads;
  // seeking subtracts the same base.
  mPlayedBaseTime = 0;
  mCurrentTime = itemTime;
  playerNotifyWithMessage(kPositionUpdate, itemTime);
}

void MXCoreAVPlayer::p_updateAdTime(double itemTime) {
  mCurrentTime = mPlayedBaseTime + std::floor(itemTime);
  // Whole seconds keep the countdown steady: from a base of 30, an item time of 4.6 gives 26.
  playerNotifyWithMessage(kAdCountDown, mADCutdownBaseTime - std::floor(itemTime));
}

void MXCoreAVPlayer::updateLoadedTime() {
  mLoadedTime = p_availableDuration();
  playerNotifyWithMessage(kBufferingUpdate, mLoadedTime);
}

double MXCoreAVPlayer::p_availableDuration() {
  static double audioMaximum = 0;  // the farthest that any player got since the audio mode began
  const double end = currentItem() ? currentItem()->loadedUntil : 0;
  // In audio mode the value does not fall back: after 60, an item loaded until 40 still counts as
  // 60. The first call outside that mode sets it to 0 again.
  audioMaximum = isAudioMode ? std::max(audioMaximum, end) : 0;
  return mPlayedBaseTime + (isAudioMode ? audioMaximum : end);
}

double MXCoreAVPlayer::duration() {
  const Item feature = mFeature.items.value(0);
  // When the URL list gave no length, the item's own is taken and stored. An open-ended item
  // leaves the total at 0 or below, for which seekWithMargin() skips its end test.
  if (mFeature.total.duration <= 0 && feature && !feature->isOpenEnded) {
    mFeature.total.duration = feature->duration;
  }
  return mFeature.total.duration;
}
