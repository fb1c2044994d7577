// The settings that the facade keeps or passes on, and the information that it fetches.

#include "player/playercore/contracts/scheme_player.h"
#include "player/playercore/facade/core_player.h"
#include "player/playercore/views/core_player_view.h"

using Player = MXCoreSchemePlayerFeature;

void MXCorePlayer::setPlaybackSpeed(double speed) {
  mPlaybackSpeed = speed;
  if (mInternalPlayer) mInternalPlayer->setPlaybackSpeed(speed);
}

void MXCorePlayer::setBufferSize(int32_t size) {
  if (mInternalPlayer) mInternalPlayer->setBufferSize(size);
}

void MXCorePlayer::setDynamicBuffer(int32_t value) {
  if (mInternalPlayer) mInternalPlayer->setDynamicBuffer(value);
}

void MXCorePlayer::setPlayerCheckTime(double checkTime, double timeFactor) {
  if (mInternalPlayer) mInternalPlayer->setPlayerCheckTime(checkTime, timeFactor);
}

void MXCorePlayer::setSeiInfoUploadEnable(bool enable) {
  mTuning.seiInfoUploadEnable = enable;
  if (mVideoPlayer) mVideoPlayer->realTimeSetSeiInfoUploadEnable(enable);
}

void MXCorePlayer::setBufferTimePlaying(int64_t playing, int64_t beforePlay) {
  mTuning.playingBufferTime = playing;
  mTuning.beforePlayBufferTime = beforePlay;
}

void MXCorePlayer::setBrakkaTimeStampMode(int64_t mode) {
  mTuning.liveAbsoluteTSFlag = mode;
  if (mode != -1 && mIsLivePlaying && mVideoPlayer) mVideoPlayer->setBrakkaTimeStampMode(mode);
}

void MXCorePlayer::setDolbyPara_isEarphones(const QVariant& value) {
  if (mVideoPlayer) mVideoPlayer->setDolbyPara_isEarphones(value);
}

void MXCorePlayer::setNightMode(const QVariant& level) {
  if (mVideoPlayer) mVideoPlayer->setNightMode(level);
}

void MXCorePlayer::setAdjectiveSourceUrls(const QStringList& urls, const QVariantMap& params,
                                          const QStringList& nextUrls,
                                          const QVariantMap& nextParam) {
  if (mInternalPlayer) mInternalPlayer->setAdjectiveSourceUrls(urls, params, nextUrls, nextParam);
}

int32_t MXCorePlayer::setVideoRendCutMode(int32_t mode, float xOffset, float yOffset) {
  if (!mInternalPlayer) return -1;
  return mInternalPlayer->setVideoRendCutMode(mode, xOffset, yOffset).value_or(-1);
}

void MXCorePlayer::setWaterMarkInfo(const QVariantMap& info) {
  if (mInternalPlayer) mInternalPlayer->setWaterMarkInfo(info);
}

void MXCorePlayer::setDomainAfterNetChanged(const QString& domain) {
  if (mInternalPlayer) mInternalPlayer->setDomainAfterNetChanged(domain);
}

void MXCorePlayer::setVisionIndex(int64_t index) {
  if (mInternalPlayer) mInternalPlayer->setVisionIndex(index);
}

void MXCorePlayer::setBrightness(float brightness) {
  if (isPWStream()) pwConfig.brightness = brightness;
}

int64_t MXCorePlayer::preAddDataSource(const QString& url) {
  return url.isEmpty() || !mVideoPlayer ? -1 : mVideoPlayer->preAddDataSource(url).value_or(-1);
}

QVariantMap MXCorePlayer::getVideoInformation() const {
  return mVideoPlayer ? mVideoPlayer->getVideoInformation() : QVariantMap();
}

QVariantMap MXCorePlayer::getVideoDownloadInfo() const {
  return mVideoPlayer ? mVideoPlayer->getVideoDownloadInfo() : QVariantMap();
}

QVariantMap MXCorePlayer::getVideoFlowInfo() {
  return mVideoPlayer ? mVideoPlayer->getVideoFlowInfo() : QVariantMap();
}

QVariantMap MXCorePlayer::getCDNErrorInfo() const {
  return mVideoPlayer ? mVideoPlayer->getCDNErrorInfo() : QVariantMap();
}

QVariantMap MXCorePlayer::getCoreSoftNotifyMsgInfo() const {
  return mVideoPlayer ? mVideoPlayer->getCoreSoftNotifyMsgInfo() : QVariantMap();
}

QVariantMap MXCorePlayer::getVpmCDNInfo() const {
  return mVideoPlayer ? mVideoPlayer->getVpmCDNInfo() : QVariantMap();
}

QString MXCorePlayer::getIsPlayFromCacheStr() const {
  return mVideoPlayer ? mVideoPlayer->getIsPlayFromCacheStr() : "";
}

QString MXCorePlayer::getHeartbeatDownloadSpeedStr() const {
  return mVideoPlayer ? mVideoPlayer->heartbeatDownloadSpeedStr : "";
}

int64_t MXCorePlayer::getHeartbeatIncome() const {
  return mVideoPlayer ? mVideoPlayer->heartbeatIncome : 0;
}

int64_t MXCorePlayer::getIsEnableAASC() const {
  return mVideoPlayer ? mVideoPlayer->bEnableAASC : 0;
}

void MXCorePlayer::getPlayerInfoBeforeDestroy() {
  if (mVideoPlayer) mVideoPlayer->getPlayerInfoBeforeDestroy();
}

QWidget* MXCorePlayer::view() const { return mPlayerView; }

QRectF MXCorePlayer::playerViewRect() const {
  return mPlayerView ? mPlayerView->playerViewRect() : QRectF();
}

void MXCorePlayer::setCoveredHeight(int height) {
  if (mPlayerView) mPlayerView->setCoveredHeight(height);
}

uint64_t MXCorePlayer::gravity() const { return mPlayerView ? mPlayerView->gravity() : 0; }

void MXCorePlayer::setGravity(uint64_t gravity) {
  if (mPlayerView) mPlayerView->setGravity(gravity);
}

float MXCorePlayer::scale() const { return mPlayerView ? mPlayerView->scale() : 0; }

void MXCorePlayer::setScale(float scale) {
  if (mPlayerView) mPlayerView->setScale(scale);
}

QWidget* MXCorePlayer::playerLayer() const {
  return mInternalPlayer ? mInternalPlayer->playerLayer() : nullptr;
}

void MXCorePlayer::forBothPlayers(const std::function<void(Player&)>& change) {
  if (mVideoPlayer && mVideoPlayer != mInternalPlayer) change(*mVideoPlayer);
  if (mInternalPlayer) change(*mInternalPlayer);
}

void MXCorePlayer::setRotationMatrix(const float* matrix, int64_t length) {
  if (mInternalPlayer) mInternalPlayer->setRotationMatrix(matrix, length);
}

void MXCorePlayer::changeMainPerspective(bool change) {
  forBothPlayers([change](Player& player) { player.changeMainPerspective(change); });
}

float MXCorePlayer::getPerspectiveAngle() const {
  for (const SchemePlayer& player : {mVideoPlayer, mInternalPlayer}) {
    if (const auto angle = player ? player->getPerspectiveAngle() : std::nullopt) return *angle;
  }
  return 0;
}

void MXCorePlayer::setSpheer(bool on) {
  mPanorama.spheer = on;
  forBothPlayers([on](Player& player) { player.setSpheer(on); });
}

void MXCorePlayer::setGyroscope(bool on) {
  mPanorama.gyroscope = on;
  forBothPlayers([on](Player& player) { player.setGyroscope(on); });
}

void MXCorePlayer::setSpheerSplitSight(bool on) {
  mPanorama.spheerSplitSight = on;
  forBothPlayers([on](Player& player) { player.setSpheerSplitSight(on); });
}

void MXCorePlayer::setNeedSightEnhance(bool on) {
  mPanorama.needSightEnhance = on;
  forBothPlayers([on](Player& player) { player.setNeedSightEnhance(on); });
}

void MXCorePlayer::setYellowLine(bool on) {
  mPanorama.yellowLine = on;
  forBothPlayers([on](Player& player) { player.setYellowLine(on); });
}

void MXCorePlayer::setSpheerNormalized(bool on) {
  forBothPlayers([on](Player& player) { player.setSpheerNormalized(on); });
}

void MXCorePlayer::setSpheerType(int64_t type) {
  mPanorama.spheerType = type;
  forBothPlayers([type](Player& player) { player.spheerType = type; });
}

void MXCorePlayer::setScreenType(int64_t type) {
  mPanorama.screenType = type;
  forBothPlayers([type](Player& player) { player.screenType = type; });
}

void MXCorePlayer::setSpheerSplitSightVertical(bool on) {
  mPanorama.spheerSplitSightVertical = on;
  if (mInternalPlayer) mInternalPlayer->setSpheerSplitSightVertical(on);
}

void MXCorePlayer::setSpheerAd(bool on) {
  mPanorama.spheerAd = on;
  if (mInternalPlayer) mInternalPlayer->setSpheerAd(on);
}

void MXCorePlayer::setNeedSightEnhanceStatus(bool on) {
  mPanorama.needSightEnhanceStatus = on;
  if (mCurrentScheme > kSchemeHardwareDecoding) return;
  forBothPlayers([on](Player& player) { player.setNeedSightEnhanceStatus(on); });
}
