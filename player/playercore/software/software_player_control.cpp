// Playing, advertisements and settings.

#include <cmath>

#include "player/playercore/native/playlist_text.h"
#include "player/playercore/software/software_player.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/unit/unit_pool.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr UnitLog logLine{kSoftwarePlayerBundle, "MXCoreSoftwarePlayer"};

constexpr int32_t kOrdinaryRenderMode = 1;
constexpr int32_t kPanoramaRenderMode = 101;
constexpr int32_t kEarphonesParameter = 81;
// Numbered on from 6: kDynamicBuffer is 7, kCheckTime 8 and kTimeFactor 9. These numbers go to the
// pool, so a new key must not be put in between.
enum TimeoutKey : int32_t { kBufferSize = 6, kDynamicBuffer, kCheckTime, kTimeFactor };

// Single precision is exact for whole numbers up to 16777216, so positions beyond about 4.66 hours
// are rounded before the division. 1500 gives 1.5.
double secondsOf(int64_t milliseconds) { return static_cast<float>(milliseconds) / 1000.0f; }

}  // namespace

void MXCoreSoftwarePlayer::logEntry(const char* operation) const {
  logLine(QString("enter %1 mStatus:%2").arg(operation).arg(mPlay.status));
}

void MXCoreSoftwarePlayer::play() {
  logEntry("play");
  if (mPlay.status != Play::kPrepared) return;
  pool().controlUnitForPlay(unitContext);
  logLine("leave play");
}

void MXCoreSoftwarePlayer::pause() {
  logEntry("pause");
  if (mPlay.status != Play::kPrepared) return;
  pool().controlUnitForPause(unitContext);
  mPlay.rate = 0;
  logLine("leave pause");
}

// The figures are fetched before the session is told to stop. Unlike pause(), this does not ask
// for the prepared status, so the call also goes through while an item is still preparing.
void MXCoreSoftwarePlayer::stop() {
  logEntry("stop");
  getPlayerInfoBeforeDestroy();
  pool().controlUnitForStop(unitContext);
  mPlay.rate = 0;
  logLine("leave stop");
  mPlay.stoping = true;
}

void MXCoreSoftwarePlayer::pauseVideoRender() {
  pool().controlUnitForPauseVideoRender(unitContext);
}

void MXCoreSoftwarePlayer::continueVideoRender() {
  logEntry("continueVideoRender");
  pool().controlUnitForResumeVideoRender(unitContext);
  logLine("leave continueVideoRender");
}

void MXCoreSoftwarePlayer::enhanceAudioPlay(bool enhance) {
  logEntry("enhanceAudioPlay:");
  pool().controlUnitSetAudioEnhanceEnable(unitContext, enhance);
  logLine("leave enhanceAudioPlay:");
}

void MXCoreSoftwarePlayer::seekToTime(double time) {
  logLine("enter seekToTime:");
  if (mPlay.status != Play::kPrepared) {
    return logLine(QString("enter seekToTime: status:%1").arg(mPlay.status));
  }
  // std::round takes halves away from zero: 12.4 becomes 12000 and 12.5 becomes 13000. The target
  // is stored before the session is asked, so appBecomeActiveNotify() can use it before a new
  // position is reported.
  mPlay.currentPosition = truncatedInt32(std::round(time) * 1000);
  pool().controlUnitSeekToPosition(unitContext, mPlay.currentPosition);
  logLine(QString("leave seekToTime: time:%1").arg(time));
}

// Picks the place to resume. During an advertisement it is the stored currentTime; in the feature
// it is the last position, or the start time while there is none. An item set to begin at 90 s
// with nothing reported has currentPosition 0 and both times at 90, so the target is 90000. Once
// currentTime has passed the start time, a position of 0 is kept.
void MXCoreSoftwarePlayer::appBecomeActiveNotify() {
  if (mItem.isRtmp) return;
  int64_t target = mPlay.currentPosition;
  if (mPlay.showType != kShowFeature) {
    target = truncatedInt32(mPlay.currentTime * 1000);
  } else if (target <= 0 && mPlay.historyPlayTime >= mPlay.currentTime) {
    target = truncatedInt32(mPlay.historyPlayTime * 1000);
  }
  pool().controlUnitForegroundSeekToPosition(unitContext, target);
}

bool MXCoreSoftwarePlayer::isPlaying() const { return pool().fetchUnitForIsPlaying(unitContext); }

double MXCoreSoftwarePlayer::duration() {
  // Stands as the answer if the pool does not write a value.
  int64_t milliseconds = 0;
  pool().fetchUnitGetDuration(unitContext, milliseconds);
  return secondsOf(milliseconds);
}

double MXCoreSoftwarePlayer::currentTime() const {
  int64_t milliseconds = 0;
  pool().fetchUnitGetCurrentPosition(unitContext, milliseconds);
  return secondsOf(milliseconds);
}

void MXCoreSoftwarePlayer::upateCurrentTime() { mPlay.currentTime = currentTime(); }

void MXCoreSoftwarePlayer::setVolume(float volume) {
  mPlay.volume = volume;
  pool().controlUnitSetAudioVolume(unitContext, volume);
}

void MXCoreSoftwarePlayer::reportEndOfCurrent() {
  mPlay.showType == kShowFeature ? p_onVideoEnd() : p_onADEnd();
}

// The end is reported before the session skips, because showType still names the video being left
// and decides which handler runs.
void MXCoreSoftwarePlayer::skipCurrentVideo() {
  reportEndOfCurrent();
  pool().controlUnitForsSkipCurrentPreviousAD(unitContext);
}

// Reports one end whatever the count: skipAd(3) runs the end handler once, then passes 3 on to the
// session.
void MXCoreSoftwarePlayer::skipAd(int32_t count) {
  reportEndOfCurrent();
  pool().controlUnitForsSkipAD(unitContext, count);
}

void MXCoreSoftwarePlayer::startAdInteract() { pool().controlUnitForStartAdInteract(unitContext); }

// Gives the answer for the last item with a URL, not for the whole list: true then false gives
// false. Null URLs are passed over, and an empty list gives false.
bool MXCoreSoftwarePlayer::addPostAdURLItems(const MXCoreURLItems& items) {
  bool lastWasTaken = false;
  for (const auto& item : items) {
    if (item->url.isNull()) continue;
    lastWasTaken = pool().controlUnitAddPostAD(unitContext, item->url, item->seconds);
  }
  return lastWasTaken;
}

// The order of the conditions matters: an empty list never reaches the pool, and the preparation
// starts after the playlist has been accepted. showType changes at this preparation, not at
// playMidAdFromVideoPlayedTime().
bool MXCoreSoftwarePlayer::addMidAdURLItems(const MXCoreURLItems& items) {
  const bool isPrepared = !items.isEmpty() &&
                          pool().controlUnitAddMiddleAD(unitContext, midRollPlaylist(items)) &&
                          pool().controlUnitForPrepareMiddleAD(unitContext);
  if (isPrepared) mPlay.showType = kShowMidAd;
  return isPrepared;
}

void MXCoreSoftwarePlayer::playPostAD() { pool().controlUnitForPlayPostAD(unitContext); }

void MXCoreSoftwarePlayer::playMidAdFromVideoPlayedTime(double playedTime, int64_t adStartTime) {
  // Leaves before showType is changed, so it does not claim an advertisement that cannot run.
  if (!hasValidContext()) return;
  pool().controlUnitPlayMiddleAD(unitContext, playedTime, adStartTime);
  mPlay.showType = kShowMidAd;
}

void MXCoreSoftwarePlayer::playBackupAd(const QString& url, int64_t duration) {
  pool().controlUnitPlayBackupAd(unitContext, url, duration);
}

// The render mode depends on showType, so it is chosen anew at a video's start, and the frame
// store is handed over again along with it.
void MXCoreSoftwarePlayer::videoStartCallBack() {
  logLine(QString("entervideoStartCallBack video width:%1 height:%2")
              .arg(mVideoSize.width())
              .arg(mVideoSize.height()));
  setRenderMode();
  handOverView();
}

// Both conditions are needed for the panorama mode. A feature gets the ordinary mode with
// spheerType as its parameter, even if mSpheerAd is still set from an advertisement before it.
void MXCoreSoftwarePlayer::setRenderMode() {
  if (mSpheerAd && mPlay.showType != kShowFeature) {
    pool().controlUnitSetVideoRenderMode(unitContext, kPanoramaRenderMode, 0);
  } else {
    pool().controlUnitSetVideoRenderMode(unitContext, kOrdinaryRenderMode,
                                         truncatedInt32(spheerType));
  }
}

void MXCoreSoftwarePlayer::setOriginVideoWidthOnVideoStart() {
  mOriginalVideoSize.setWidth(pool().fetchUnitForVideoWidth(unitContext));
}

void MXCoreSoftwarePlayer::setOriginVideoHeightOnVideoStart() {
  mOriginalVideoSize.setHeight(pool().fetchUnitForVideoHeight(unitContext));
}

std::optional<int32_t> MXCoreSoftwarePlayer::setVideoRendCutMode(int32_t mode, float xOffset,
                                                                 float yOffset) {
  return pool().controlUnitSetVideoRendCutMode(unitContext, mode, xOffset, yOffset);
}

void MXCoreSoftwarePlayer::setPlayerCheckTime(double checkTime, double timeFactor) {
  pool().controlUnitSetTimeout(unitContext, kCheckTime, truncatedInt32(checkTime));
  pool().controlUnitSetTimeout(unitContext, kTimeFactor, truncatedInt32(timeFactor));
}

void MXCoreSoftwarePlayer::setPlaybackSpeed(double speed) {
  pool().controlUnitSetPlaybackSpeed(unitContext, speed);
}

void MXCoreSoftwarePlayer::setLooping(bool on) { pool().controlUnitSetLooping(unitContext, on); }

void MXCoreSoftwarePlayer::setDomainAfterNetChanged(const QString& domain) {
  pool().controlUnitSetDomainAfterNetChanged(unitContext, domain);
}

void MXCoreSoftwarePlayer::setWaterMarkInfo(const QVariantMap& info) {
  pool().controlUnitSetWaterMarkInfo(unitContext, info);
}

void MXCoreSoftwarePlayer::setBufferSize(int32_t size) {
  pool().controlUnitSetTimeout(unitContext, kBufferSize, size);
}

void MXCoreSoftwarePlayer::setDynamicBuffer(int32_t value) {
  pool().controlUnitSetTimeout(unitContext, kDynamicBuffer, value);
}

void MXCoreSoftwarePlayer::setDolbyPara_isEarphones(const QVariant& value) {
  pool().controlUnitSetDolbyPara(unitContext, kEarphonesParameter, textOf(value));
}

void MXCoreSoftwarePlayer::setNightMode(const QVariant& level) {
  pool().controlUnitSetNightMode(unitContext, level);
}

void MXCoreSoftwarePlayer::setBrakkaTimeStampMode(int64_t mode) {
  pool().controlUnitSetBrakkaTimeStampMode(unitContext, mode);
}

void MXCoreSoftwarePlayer::realTimeSetSeiInfoUploadEnable(bool enable) {
  pool().controlUnitRealTimeSetSeiInfoUploadEnable(unitContext, enable);
}

void MXCoreSoftwarePlayer::setEnableSubtitle(bool enable) {
  pool().controlUnitDisplaySubtitle(unitContext, enable);
}

// The session skips the one character after the key.
void MXCoreSoftwarePlayer::setSubtitleUrl(const QString& url) {
  // The semicolon is that character. Without it the session would drop the first letter of the
  // url.
  pool().controlUnitSetSubtitleUrl(unitContext, "subtitlePath;" + url);
}

void MXCoreSoftwarePlayer::setVisionIndex(int64_t index) {
  pool().controlUnitSetVision(unitContext, index);
}

void MXCoreSoftwarePlayer::onSurfaceSizeChanged(QSizeF size) {
  pool().controlUnitSetSurfaceSize(unitContext, size);
}

// The argument is not read; either value resets the panorama.
void MXCoreSoftwarePlayer::setSpheerNormalized(bool) {
  pool().controlUnitForResetPanoramic(unitContext);
}

// The setting is kept in both cases but passed on for sphere advertisements alone, so
// setSpheerAd(true) has to come first if the session is to hear of it.
void MXCoreSoftwarePlayer::setGyroscope(bool on) {
  mGyroscope = on;
  if (mSpheerAd) pool().controlUnitSetGyroscopActive(unitContext, on);
}

std::optional<float> MXCoreSoftwarePlayer::getPerspectiveAngle() const {
  consoleLog("mPerspectiveAngle is " + fixedText(0));
  return 0;
}

// Fills in the last known video size for a renderer that gives none.
void MXCoreSoftwarePlayer::playerBuffer(void* buffer, int64_t pts) {
  playerBuffer(buffer, pts, mVideoSize.width(), mVideoSize.height());
}

void MXCoreSoftwarePlayer::playerBuffer(void* buffer, int64_t frameTimestamp, int32_t width,
                                        int32_t height) {
  // Held in a local, so the callback that was tested is the one that is called.
  if (const auto callback = playerBufferCallback()) callback(buffer, frameTimestamp, width, height);
}
