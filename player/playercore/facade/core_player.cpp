// The facade's life, and the road of a play.

#include "player/playercore/facade/core_player.h"

#include <QUrl>

#include "player/playercore/avplayer/av_player.h"
#include "player/playercore/contracts/casting_player.h"
#include "player/playercore/contracts/core_messages.h"
#include "player/playercore/contracts/message_manager.h"
#include "player/playercore/facade/event_relay.h"
#include "player/playercore/software/software_player.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/views/core_player_view.h"
#include "sdk/kit/notifications.h"
#include "sdk/kit/serial_queue.h"

namespace {

// Takes a request to play from item to running player. beginPlay() resets the state and stores the
// request, a scheme item is built from the streams of the wanted quality, and playWithSchemeItem()
// lets go of the old player, makes or resets one, hosts its view and prepares it. mVideoPlayer is
// the facade's local player, while mInternalPlayer is the one in charge and may differ from it.
// mPlayNumber changes with each reset, so that steps queued for an earlier play fall away.
constexpr UnitLog logLine{kCorePlayerBundle, "MXCorePlayer"};
// A start so close to the end is taken for a film that was seen to its end.
constexpr double kSeenToTheEnd = 10;

}  // namespace

MXCorePlayer::MXCorePlayer()
    : mPlayerView(new MXCorePlayerView),
      mRelay(std::make_unique<Notify>(*this)),
      mMessageManager(std::make_unique<MXCorePlayerMsgManager>()),
      bSwitchQualitySmooth(isSwitchQualitysmooth()) {
  loadDynamicLibAndInitNetcache();
  // The relay is where both kinds of player end up: the platform one has it as its delegate, a
  // software one posts to the message manager, which gets the relay as its delegate here.
  mMessageManager->delegate = mRelay.get();
  resetPlayState();
  registerSystemEvents();
  registerCrashEvent();
  setLogCb();
  loadMsgs();
  registerHlxMsgs();
  // The callback holds a bare this, so it must not be called once the facade is gone.
  pwConfig.blk = [this](int32_t lux) { sendMessage(MXMsgSetTCBrightness, {{"lux", lux}}); };
}

MXCorePlayer::~MXCorePlayer() {
  logLine("enter dealloc");
  clearAirplayProjState();
  // Clears the message manager's pointer while mVideoPlayer still holds the player, so the manager
  // is not left with a dead one.
  setInternalPlayer(nullptr);
  mVideoPlayer.reset();
  delete mPlayerView;
  logLine("leave dealloc");
}

// Delegate and handlers go first, so that nothing in the teardown below reports back to the owner
// through them.
void MXCorePlayer::deinit() {
  logLine("enter deinit");
  delegate = nullptr;
  mPlaySucces = nullptr;
  mPlayFailed = nullptr;
  // Voids the steps that laterInThisPlay() has queued, as no new play will come to do it.
  ++mPlayNumber;
  deregisterSystemEvents();
  deregisterCrashEvent();
  // The internal player may be another than mVideoPlayer, so it is ended here by itself. When they
  // are the same, dropVideoPlayer() calls deinit() on it once more, and a player has to bear that.
  if (mInternalPlayer) mInternalPlayer->deinit();
  setInternalPlayer(nullptr);
  mPlayerItem.reset();
  msgDispatcher.reset();
  dropVideoPlayer();
  logLine("leave deinit");
}

// Queues a step that runs if the facade still exists and the play is still the same. A step queued
// under number 7 is dropped when a reset has made it 8 by the time its turn comes, so the step
// itself needs neither check.
void MXCorePlayer::laterInThisPlay(std::function<void()> step) {
  kit::postToMain([self = QPointer(this), number = mPlayNumber, step = std::move(step)] {
    if (self && self->mPlayNumber == number) step();
  });
}

void MXCorePlayer::resetPlayState() {
  // The flag is cleared before the delegate is told, so a call that comes back in here does not
  // report the end of loading twice.
  if (std::exchange(playstate.loading, false)) tell(&MXCorePlayerDelegate::corePlayerEndLoading);
  // The fields named here outlive a play or get a fixed value; those left out return to their
  // defaults. A new field that must survive a reset has to be added, in the order of its
  // declaration. The state is left as stopped until beginPlay() says otherwise.
  playstate = {.preparenextsectiondone = playstate.preparenextsectiondone,
               .pausing = playstate.pausing,
               .stoping = true,
               .airplaypausing = playstate.airplaypausing,
               .backgroundswitching = playstate.backgroundswitching,
               .stereomode = playstate.stereomode};
  ++mPlayNumber;
  hasPostAd = mAddedStanderAd = mAutoQuality = false;
  mRestartIsDue = mRetriesSmoothly = mDisableLoading = false;
  mAdIndex = -1;
  mVideoPlayFailRelayTimeCount = mSeekErrorsInARow = 0;
  mDuration = 0;
  mGrows = false;
  mCountForLoading = 0;
}

// The reset has to come first, as it marks the player as stopped and changes the play number. The
// handlers of an earlier play are replaced without being called.
void MXCorePlayer::beginPlay(Item item, uint64_t scheme, Success success, Failure failure) {
  resetPlayState();
  playstate.stoping = false;
  mPlayerItem = std::move(item);
  mCurrentScheme = mInitialScheme = scheme;
  mPlaySucces = std::move(success);
  mPlayFailed = std::move(failure);
  mLoadedTime = 0;
}

void MXCorePlayer::playWithItem(Item item, uint64_t scheme, uint64_t quality, bool wantPreAd,
                                bool isLivePlay, bool isLocalPlay, Success success,
                                Failure failure) {
  logLine("enter playWithItem !");
  beginPlay(item, scheme, std::move(success), std::move(failure));
  mQuality = quality;
  mLocalPlay = isLocalPlay;
  mIsLivePlaying = isLivePlay;
  // An HDR item goes to the platform's player whatever scheme was asked for. mInitialScheme keeps
  // the caller's choice, and mCurrentScheme holds the one in use.
  if (item && item->isAtomsHDRURL(quality)) mCurrentScheme = kSchemePlatformPlayer;
  internalPlayWithItem(item, mCurrentScheme, quality, wantPreAd, isLivePlay);
  logLine("leave playWithItem !");
}

// Here the item itself supplies the quality and the live and local flags. Its advertisements are
// wanted, and the scheme is used as given.
void MXCorePlayer::playWithItem(Item item, uint64_t scheme, Success success, Failure failure) {
  beginPlay(item, scheme, std::move(success), std::move(failure));
  mLocalPlay = item && item->isLocalPlay;
  mIsLivePlaying = item && item->isLive;
  internalPlayWithItem(item);
}

void MXCorePlayer::playWithURL(const QString& url, uint64_t scheme, bool isLivePlay,
                               bool isLocalPlay, Success success, Failure failure) {
  logLine("enter playWithURL url:" + url + QString(" isLive:%1 ").arg(isLivePlay));
  // A bare address is wrapped in an item so that it takes the same road as the rest, without
  // advertisements before it.
  const auto item = std::make_shared<MXCorePlayerItemLive>();
  item->url = url;
  item->isLivePlay = isLivePlay;
  playWithItem(item, scheme, kQualityFlv, false, isLivePlay, isLocalPlay, std::move(success),
               std::move(failure));
  logLine("leave playWithURL ");
}

void MXCorePlayer::internalPlayWithItem(const Item& item, uint64_t scheme, uint64_t quality,
                                        bool wantPreAd, bool isLivePlay) {
  if (item && mCurrentScheme == kSchemePlatformPlayer) processM3U8Url(*item);
  // An empty result ends the attempt. If there was no item, nobody is told; if there were no
  // streams, buildSchemeItem() has already told the relay.
  if (const SchemeItem built = schemePlayerItemWithCorePlayerItem(item, quality, wantPreAd)) {
    playWithSchemeItem(*built, scheme, isLivePlay);
  }
}

void MXCorePlayer::internalPlayWithItem(const Item& item) {
  if (item && mCurrentScheme == kSchemePlatformPlayer) processM3U8Url(*item);
  if (const SchemeItem built = schemePlayerItemWithCorePlayerItem(item)) {
    // item can be read without a check, since a missing one gives no scheme item.
    playWithSchemeItem(*built, mCurrentScheme, item->isLive);
  }
}

// Fills in the playlist address of slices whose own address is a playlist. It writes to the slices
// themselves, and so runs before the scheme item is built from them.
void MXCorePlayer::processM3U8Url(const MXCorePlayerItem& item) {
  for (const uint64_t quality : {1, 2, 3, 0, 4, 6, 7}) {
    for (const auto& slice : item.videoURLsWithQuality(quality)) {
      // The path leaves out the query, so "film.m3u8?t=1" counts as a playlist. An address that
      // was already set is kept.
      const bool isPlaylist = QUrl(slice->url).path().endsWith(".m3u8");
      if (isPlaylist && slice->m3u8URL.isEmpty()) slice->m3u8URL = slice->url;
    }
  }
}

MXCorePlayer::SchemeItem MXCorePlayer::schemePlayerItemWithCorePlayerItem(const Item& item,
                                                                          uint64_t quality,
                                                                          bool wantAd) {
  if (!item) return {};
  const MXCoreURLItems videoURLs = item->videoURLsWithQuality(quality);
  // This just logs. buildSchemeItem() meets the same empty list, tells the relay and returns
  // nothing.
  if (videoURLs.isEmpty()) {
    logLine(QString("schemePlayerItemWithCorePlayerItem quality:%1").arg(quality), "48001");
  }
  SchemeItem built = buildSchemeItem(*item, videoURLs, quality, wantAd);
  if (!built) return {};
  built->isDolby = quality == kQualityDolby;
  built->isSpaceNavigationVideo = item->isSpaceNavigationVideo;
  return built;
}

MXCorePlayer::SchemeItem MXCorePlayer::schemePlayerItemWithCorePlayerItem(const Item& item) {
  if (!item) return {};
  SchemeItem built = buildSchemeItem(*item, item->videoURLs, item->quality, true);
  if (built) built->isDolby = item->isAtomsHDR;
  return built;
}

// More than a conversion: it also sets mStartTime, may move mCurrentTime, and through
// startTimeFromPlayerItem() may change the item's own start time.
MXCorePlayer::SchemeItem MXCorePlayer::buildSchemeItem(MXCorePlayerItem& item,
                                                       const MXCoreURLItems& videoURLs,
                                                       uint64_t quality, bool wantAd) {
  // The call to first() further down relies on this check.
  if (videoURLs.isEmpty()) {
    mRelay->stopForLackOfStreams();
    return {};
  }
  mStartTime = startTimeFromPlayerItem(item);
  // Or a switch before the first position arrives would begin where the last video ended.
  if (!playstate.videostarting && !playstate.seeking) mCurrentTime = mStartTime;
  logLine(QString("startTime :%1 fastPlayUrl").arg(mStartTime) + item.fastPlayUrl);

  MXCoreSchemePlayerItem built{.startTime = truncatedInt32(mStartTime),
                               .adStartTime = truncatedInt32(item.adStartTime),
                               .videoURLs = videoURLs,
                               .isPanoromic = mPanorama.spheer,
                               .isRtmp = item.isRtmp,
                               .isLocalPlay = mLocalPlay,
                               .isFeedMode = isFeedMode,
                               .isElecFeedMode = isElecFeedMode,
                               .isSphere = mPanorama.spheer,
                               .isLive = mIsLivePlaying,
                               .isUseShuttle = item.isUseShuttle,
                               .isInteractiveVideo = item.isInteractiveVideo,
                               .playingBufferTime = mTuning.playingBufferTime,
                               .quality = quality,
                               .beforePlayBufferTime = mTuning.beforePlayBufferTime,
                               .pursueVideoFrameType = mTuning.pursueVideoFrameType,
                               .bufferStateInfoUploadEnable = mTuning.bufferStateInfoUploadEnable,
                               .seiInfoUploadEnable = mTuning.seiInfoUploadEnable,
                               .seiInterval = mTuning.seiInterval,
                               .adInterval = mTuning.adInterval,
                               .fastPlayUrl = item.fastPlayUrl,
                               .extraData = item.extraParams};
  if (wantAd) {
    built.preAdURLs = item.preAdURLs;
    built.preVipAdURLs = item.preVipAdURLs;
    built.midAdURLs = item.midAdURLs;
    built.postAdURLs = item.postAdURLs;
    built.postVipAdURLs = item.postVipAdURLs;
  }
  // The first slice speaks for the whole video: separate subtitle files are passed on when its
  // type is "none".
  if (videoURLs.first()->subtitleType == "none") built.subtitleURLs = item.subtitleUrls;
  // isEnhanced() is false without a configuration path, so this entry is not written with an empty
  // one.
  if (isEnhanced(quality)) built.extraData["tcConfigPath"] = MXCPWConfig::configPath();
  return built;
}

double MXCorePlayer::startTimeFromPlayerItem(MXCorePlayerItem& item) {
  // A change of quality or scheme goes on from the current position and leaves the item's start
  // time alone.
  if (playstate.qualitychanging || playstate.schemechanging) {
    logLine("qualitychanging startTime:" + fixedText(mCurrentTime), "episodejump");
    return mCurrentTime;
  }
  const double end = tailDuration();
  logLine(QString("playerItem.startTime:%1, tailDuration:%2, mEnableSkip:%3, playerItem.head:%4")
              .arg(fixedText(item.startTime), fixedText(end), QString::number(enableSkip),
                   fixedText(item.head)),
          "episodejump");
  // A running feature that starts anew after a fault goes on, however little is left.
  const bool wasSeen = !playstate.videostarting && end > 0 && item.startTime + kSeenToTheEnd > end;
  // Written to the shared item, so a later build from it starts at the beginning too. With
  // skipping on, a head of 30 then lifts the start from 0 to 30.
  if (wasSeen) item.startTime = 0;
  return enableSkip ? std::max(item.startTime, item.head) : item.startTime;
}

void MXCorePlayer::playWithSchemeItem(const MXCoreSchemePlayerItem& item, uint64_t scheme,
                                      bool isLivePlay) {
  // Has to run before mIsUserSystemPlayer is set below, because it judges the outgoing player by
  // the old value.
  releaseInternalPlayerAsync();
  const bool onPlatform = scheme == kSchemePlatformPlayer;
  kit::Notifications::post("NotifyMultiScreenSystemPlayer",
                           QVariantMap{{"AVQueuePlayer", onPlatform},
                                       {"quality", quint64{item.quality}},
                                       {"isDolby", item.isDolby}});
  if (onPlatform) {
    // A software player that was kept for reuse is of no use to the platform's road, so it goes
    // now.
    dropVideoPlayer();
    mVideoPlayer = avplayerWithPlayerItem(item);
  } else {
    // From the first software play on, releaseInternalPlayerAsync() may keep the player in place
    // of dropping it.
    enableStayLong = true;
    mVideoPlayer = softwarePlayerWithPlayerItem(item, scheme);
  }
  mIsUserSystemPlayer = onPlatform;
  // p_setupVideoPlayer() uses the player without a check, so a failed creation has to end here.
  if (!mVideoPlayer) return mRelay->stopForLackOfStreams();
  hostViewOf(mVideoPlayer);
  p_setupVideoPlayer(isLivePlay);
}

// The one that was kept, or a new one.
MXCorePlayer::SchemePlayer MXCorePlayer::softwarePlayerWithPlayerItem(
    const MXCoreSchemePlayerItem& item, uint64_t scheme) {
  SchemePlayer player = mVideoPlayer;
  if (player) {
    // A player still in mVideoPlayer was found reusable and has been stopped, so it takes the new
    // item in place of being built again.
    player->resetWithPlayerItem(item, scheme);
  } else {
    player = schemePlayerMaker ? schemePlayerMaker(item, scheme)
                               : MXCoreSoftwarePlayer::initWithPlayerItem(item, scheme);
    consoleLog("MXCorePlayer Type:MXCoreSoftwarePlayer");
  }
  if (!player) return nullptr;
  player->setEnableSubtitle(enableSubtitle);
  // A software player posts its events through notifyDelegate; with a direct delegate as well they
  // could arrive by two roads.
  player->delegate = nullptr;
  player->notifyDelegate = mMessageManager.get();
  return player;
}

MXCorePlayer::SchemePlayer MXCorePlayer::avplayerWithPlayerItem(
    const MXCoreSchemePlayerItem& item) {
  const SchemePlayer player = schemePlayerMaker ? schemePlayerMaker(item, kSchemePlatformPlayer)
                                                : MXCoreAVPlayer::initWithPlayerItem(item);
  consoleLog("MXCorePlayer Type:AVFoudation Player");
  if (player) player->delegate = mRelay.get();
  return player;
}

void MXCorePlayer::hostViewOf(const SchemePlayer& player) {
  if (mPlayerView) mPlayerView->setSchemePlayerView(player ? player->view() : nullptr);
}

void MXCorePlayer::p_setupVideoPlayer(bool isLivePlay) {
  // This copy keeps the player alive to the end of the method, even if an event during prepare()
  // replaces mVideoPlayer.
  const SchemePlayer player = mVideoPlayer;
  player->screenType = mPanorama.screenType;
  // The switches are handed over even when they are off, since a reused player may still have
  // those of the last video.
  player->setNeedSightEnhanceStatus(mPanorama.needSightEnhanceStatus);
  player->setYellowLine(mPanorama.yellowLine);
  player->setSpheer(mPanorama.spheer);
  player->setSpheerAd(mPanorama.spheerAd);
  player->spheerType = mPanorama.spheerType;
  player->setGyroscope(mPanorama.gyroscope);
  player->setSpheerSplitSight(mPanorama.spheerSplitSight);
  player->setSpheerSplitSightVertical(mPanorama.spheerSplitSightVertical);
  player->setLocalPlay(mLocalPlay);
  player->setIsLivePlaying(mIsLivePlaying = isLivePlay);
  setBrakkaTimeStampMode(mTuning.liveAbsoluteTSFlag);
  // From here the facade and the message manager both point to this player, ahead of prepare() and
  // the events that it brings.
  setInternalPlayer(player);
  if (mTuning.positionUpdateInterval > 0) {
    setPositionUpdateTimeInterval(mTuning.positionUpdateInterval);
  }
  player->prepare();
  if (enableLoop) player->setLooping(true);
}

// Change mInternalPlayer through here, so that the message manager's pointer stays in step with
// it.
void MXCorePlayer::setInternalPlayer(SchemePlayer player) {
  logLine(QString::asprintf("enter setInternalPlayer:%p", static_cast<void*>(player.get())));
  mInternalPlayer = std::move(player);
  mMessageManager->currentInternalPlayer = mInternalPlayer.get();
}

void MXCorePlayer::releaseInternalPlayerAsync() {
  if (mAirplayPlayer) {
    // Stopped before its delegate is taken away, so an event sent during stop() can still arrive,
    // but none after that.
    mAirplayPlayer->stop();
    mAirplayPlayer->wirelessDelegate = nullptr;
  }
  // A software player stays if it can be reused and the item is not an enhanced one. After
  // beginPlay(), mPlayerItem is already the new item, so isPWStream() asks about the video to
  // come, not the one that is ending.
  const bool stays = mVideoPlayer && enableStayLong && !mIsUserSystemPlayer && !isPWStream() &&
                     mVideoPlayer->isReusable();
  if (stays) {
    mVideoPlayer->stop();
  } else {
    dropVideoPlayer();
  }
  setInternalPlayer(nullptr);
}

// It may be the one whose event has brought us here, so it is deleted later.
void MXCorePlayer::dropVideoPlayer() {
  if (!mVideoPlayer) return;
  // Ends the player's events at once, though the object itself lives a little longer.
  mVideoPlayer->deinit();
  // mVideoPlayer is empty from here on. The posted step does nothing but hold the reference until
  // the main queue gets to it, after the present call has unwound.
  kit::postToMain([retired = std::exchange(mVideoPlayer, nullptr)] {});
}

// False while another player, such as a casting one, is in charge, even if a software player is
// kept in mVideoPlayer.
bool MXCorePlayer::playsOnSoftwareScheme() const {
  return mInternalPlayer && mInternalPlayer == mVideoPlayer && !mIsUserSystemPlayer;
}

// It takes both a configuration path and a quality of the enhanced kind; without the path, no
// quality counts as enhanced.
bool MXCorePlayer::isEnhanced(uint64_t quality) {
  return !MXCPWConfig::configPath().isEmpty() && isPictureEnhancedQuality(quality);
}

bool MXCorePlayer::isPWStream() const { return mPlayerItem && isEnhanced(mPlayerItem->quality); }
