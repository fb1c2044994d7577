/*
 * Gives access to units by context instead of by pointer. Each forwarding method hands its
 * arguments to one private template, which looks the unit up, holds it for the length of the call
 * and invokes the matching method of the unit. The lookup takes the list's lock only briefly, so
 * the unit's own method runs outside it and may itself use the pool.
 */
#pragma once

#include <condition_variable>
#include <functional>
#include <vector>

#include "player/playercore/unit/player_unit.h"

// The list of the living units. Any thread may call it.
class MXCoreSoftwarePlayerUnitQueue {
 public:
  using Unit = std::shared_ptr<MXCoreSoftwarePlayerUnit>;

  // Ignores null and a unit that is already listed, so popUnit has at most one entry to remove.
  void pushUnit(const Unit& unit);
  // Wakes the waiting threads even if the unit was not listed; they check the list again
  // themselves.
  void popUnit(const Unit& unit);
  // Compares the context pointers, not the tokens. Null when no listed unit has this very context.
  Unit getUnitWithUnitContext(const UnitContext& context) const;
  // The copy shares ownership: its units live at least as long as it does, even if they are popped
  // meanwhile.
  std::vector<Unit> units() const;
  // Blocks with no time limit. Don't call it on a thread that a unit needs to finish its
  // destruction, or the last popUnit never comes.
  void waitUntilEmpty() const;

 private:
  // Mutable, since the const readers lock as well.
  mutable std::mutex mLock;
  mutable std::condition_variable mShrunk;
  // Holds no null and no duplicates; pushUnit sees to both.
  std::vector<Unit> unitArray;
};

// Owns all units. A scheme player holds only a context, and calls its unit through the pool; once
// the unit's destruction has begun, such a call does nothing and answers the empty value.
// Any thread may call it.
class MXCoreSoftwarePlayerUnitPool {
  using Unit = MXCoreSoftwarePlayerUnit;
  using Context = const UnitContext&;

  // Takes the arguments as lvalue references, so an output parameter reaches the unit as the
  // caller's own variable. A literal does not bind here: pass a named parameter, as the methods
  // below do. An overloaded method of the unit can't be passed by its bare name, since the type of
  // the operation would be ambiguous.
  template <class Operation, class... Arguments>
  auto call(Context context, Operation operation, Arguments&... arguments) {
    using Result = std::invoke_result_t<Operation, Unit&, Arguments&...>;
    // This pointer keeps the unit alive during the call, even if another thread destroys it
    // meanwhile. If it is then the last owner, the unit's destructor runs here, on the caller's
    // thread.
    const auto unit = unitWithUnitContext(context);
    // Result() is false for a bool, 0 for a number and nothing at all for void, so one line serves
    // commands and questions alike.
    return unit ? std::invoke(operation, *unit, arguments...) : Result();
  }

 public:
  // As the application ends, it destroys the units that are left and waits for all of them.
  static MXCoreSoftwarePlayerUnitPool& unitPool();

  // The unit is listed before its context is returned, so the caller can use the context at once.
  UnitContext createUnitWithDelegate(const Unit::Delegate& delegate, const QString& contentURL,
                                     const QVariantMap& userInfo);
  // Makes a unit with an empty delegate, address and user information. resetUnitWithUnitContext
  // can supply the real ones later.
  UnitContext preCreateUnit() { return createUnitWithDelegate({}, {}, {}); }
  void resetUnitWithUnitContext(Context c, const Unit::Delegate& delegate,
                                const QString& contentURL, const QVariantMap& userInfo) {
    // Works on the unit that is already listed and adds no new entry to the pool.
    call(c, &Unit::resetWithDelegate, delegate, contentURL, userInfo);
  }
  // The result shares ownership: whoever keeps it keeps the unit's memory, even after the pool has
  // let go of it. Null for a null context, for one whose destruction has begun and for one that is
  // not listed.
  std::shared_ptr<Unit> unitWithUnitContext(Context context) const;
  // Does not wait for the destruction to end. Until then the unit still counts in unitCount,
  // though its context no longer reaches it.
  void controlUnitForDestory(Context context);
  // Those whose destruction has not ended count too.
  size_t unitCount() const { return unitQueue.units().size(); }

  // Sources.
  int64_t controlUnitPreAddDataSource(Context c, const QString& url, const QVariantMap& userInfo) {
    // Answers 0 when the unit is gone, so 0 alone does not tell that a source was added.
    return call(c, &Unit::preAddDataSource, url, userInfo);
  }
  void controlUnitSelectDataSource(Context c, const QString& playlist,
                                   const QVariantMap& userInfo) {
    call(c, &Unit::selectDataSource, playlist, userInfo);
  }
  void controlUnitForCancelSelectDataSource(Context c) { call(c, &Unit::cancelSelectDataSource); }
  void controlUnitSwitchDataSource(Context c, const QString& playlist, double branchPosMs) {
    call(c, &Unit::switchDataSource, playlist, branchPosMs);
  }
  void controlUnitSetAdjectiveSourceUrls(Context c, const QStringList& urls,
                                         const QVariantMap& params, const QStringList& nextUrls,
                                         const QVariantMap& nextParam) {
    call(c, &Unit::setAdjectiveSourceUrls, urls, params, nextUrls, nextParam);
  }
  void controlUnitSetDomainAfterNetChanged(Context c, const QString& domain) {
    call(c, &Unit::setDomainAfterNetChanged, domain);
  }

  // Control.
  void controlUnitForPrepareAsync(Context c) { call(c, &Unit::prepareAsync); }
  void controlUnitForPlay(Context c) { call(c, &Unit::play); }
  void controlUnitForPause(Context c) { call(c, &Unit::pause); }
  void controlUnitForStop(Context c) { call(c, &Unit::stop); }
  void controlUnitSeekToPosition(Context c, int64_t position) {
    call(c, &Unit::seekToPosition, position);
  }
  void controlUnitForegroundSeekToPosition(Context c, int64_t position) {
    call(c, &Unit::foregroundSeekToPosition, position);
  }
  void controlUnitSetAudioVolume(Context c, float volume) {
    call(c, &Unit::setAudioVolume, volume);
  }
  void controlUnitSetAudioEnhanceEnable(Context c, bool enable) {
    call(c, &Unit::setAudioEnhanceEnable, enable);
  }
  void controlUnitSetPlaybackSpeed(Context c, double speed) {
    call(c, &Unit::setPlaybackSpeed, speed);
  }
  void controlUnitSetLooping(Context c, bool on) { call(c, &Unit::setLooping, on); }
  void controlUnitSetTimeout(Context c, int32_t type, int32_t value) {
    call(c, &Unit::setTimeout, type, value);
  }
  void controlUnitSetBrakkaTimeStampMode(Context c, int64_t mode) {
    call(c, &Unit::setBrakkaTimeStampMode, mode);
  }
  void controlUnitRealTimeSetSeiInfoUploadEnable(Context c, bool enable) {
    call(c, &Unit::realTimeSetSeiInfoUploadEnable, enable);
  }
  void controlUnitSetDolbyPara(Context c, int32_t code, const QString& value) {
    call(c, &Unit::setDolbyPara, code, value);
  }

  // The picture.
  void controlUnitSetDisplayView(Context c, const std::weak_ptr<FrameStore>& view) {
    // Handed on as a weak pointer, so the call adds no owner to the frame store.
    call(c, &Unit::setDispalyView, view);
  }
  void controlUnitForResumeVideoRender(Context c) { call(c, &Unit::resumeVideoRender); }
  void controlUnitForPauseVideoRender(Context c) { call(c, &Unit::pauseVideoRender); }
  void controlUnitSetVideoRenderMode(Context c, int32_t mode, int32_t vrType) {
    call(c, &Unit::setVideoRenderMode, mode, vrType);
  }
  void controlUnitSetVideoEnhanceEnable(Context c, bool enable, float linePos, float weight) {
    call(c, &Unit::setVideoEnhanceEnable, enable, linePos, weight);
  }
  int32_t controlUnitSetVideoRendCutMode(Context c, int32_t mode, float xOffset, float yOffset) {
    // Answers 0 for a unit that is gone, which can't be told from a 0 that the unit itself
    // returns.
    return call(c, &Unit::setVideoRendCutMode, mode, xOffset, yOffset);
  }
  void controlUnitSetWaterMarkInfo(Context c, const QVariantMap& info) {
    call(c, &Unit::setWaterMarkInfo, info);
  }
  void controlUnitSetRotationMatrix(Context c, int32_t count, const float* values, int32_t type) {
    // The pool passes the pointer on as it is and checks neither it nor the count. The array must
    // stay valid for the whole call.
    call(c, &Unit::setRotationMatrix, count, values, type);
  }
  void controlUnitSetPanGesture(Context c, int32_t gesture, float offsetX, float offsetY) {
    call(c, &Unit::setPanGesture, gesture, offsetX, offsetY);
  }
  void controlUnitSetPinchForZoom(Context c, int32_t type, float ratio) {
    call(c, &Unit::setPinchForZoom, type, ratio);
  }
  void controlUnitSetBinocularMode(Context c, bool on) { call(c, &Unit::setBinocularMode, on); }
  void controlUnitSetGyroscopActive(Context c, bool on) { call(c, &Unit::setGyroscopActive, on); }
  void controlUnitForResetPanoramic(Context c) { call(c, &Unit::resetPanoramic); }
  void controlUnitSetVision(Context c, int64_t index) { call(c, &Unit::setVisionIndex, index); }
  void controlUnitSetNightMode(Context c, const QVariant& level) {
    call(c, &Unit::setNightMode, level);
  }
  void controlUnitSetSurfaceSize(Context c, QSizeF size) { call(c, &Unit::setSurfaceSize, size); }
  void controlUnitDisplaySubtitle(Context c, bool enable) {
    call(c, &Unit::setEnableSubtitle, enable);
  }
  void controlUnitSetSubtitleUrl(Context c, const QString& pairs) {
    call(c, &Unit::setSubtitleUrl, pairs);
  }

  // Advertisements.
  bool controlUnitAddPostAD(Context c, const QString& url, double seconds) {
    // False covers both a refusal by the unit and a unit that is gone. The same holds for the
    // other methods here that answer a bool.
    return call(c, &Unit::addPostAD, url, seconds);
  }
  bool controlUnitAddMiddleAD(Context c, const QString& playlist) {
    return call(c, &Unit::addMiddleAD, playlist);
  }
  bool controlUnitForPrepareMiddleAD(Context c) { return call(c, &Unit::prepareMiddleAD); }
  void controlUnitPlayMiddleAD(Context c, double playedSeconds, int64_t startTime) {
    call(c, &Unit::playMiddleAD, playedSeconds, startTime);
  }
  bool controlUnitForPlayPostAD(Context c) { return call(c, &Unit::playPostAD); }
  void controlUnitPlayBackupAd(Context c, const QString& url, int64_t duration) {
    call(c, &Unit::playBackupAd, url, duration);
  }
  void controlUnitForsSkipCurrentPreviousAD(Context c) { call(c, &Unit::skipCurrentPreviousAD); }
  void controlUnitForsSkipAD(Context c, int32_t count) { call(c, &Unit::skipAd, count); }
  void controlUnitForStartAdInteract(Context c) { call(c, &Unit::startAdInteract); }

  // Screenshots.
  void controlUnitForScreenShotOneFrame(Context c, const QString& path, int32_t width,
                                        int32_t height, int32_t format, const Unit::Logo& logo) {
    call(c, &Unit::screenShotOneFrameWithOut_path, path, width, height, format, logo);
  }
  void controlUnitForScreenShotMultiFramesBegin(Context c, const QString& path, int32_t width,
                                                int32_t height, int32_t format, double startTime,
                                                double endTime, const QString& url) {
    call(c, &Unit::screenShotMultiFramesBeginWithOut_path, path, width, height, format, startTime,
         endTime, url);
  }
  void controlUnitForScreenShotFramesEnd(Context c, int32_t format, int32_t endType,
                                         double startTime, double endTime, const QRect& crop,
                                         const Unit::Logo& logo) {
    call(c, &Unit::screenShotFramesEnd, format, endType, startTime, endTime, crop, logo);
  }

  // Questions.
  bool fetchUnitForHasSession(Context c) { return call(c, &Unit::hasSession); }
  // A unit that is gone counts as not playing.
  bool fetchUnitForIsPlaying(Context c) { return call(c, &Unit::getIsPlaying); }
  // This and the next four answer 0 for a unit that is gone, so check the value before dividing by
  // it, as for an aspect ratio.
  double fetchUnitForVideoWidth(Context c) { return call(c, &Unit::getVideoWidth); }
  double fetchUnitForVideoHeight(Context c) { return call(c, &Unit::getVideoHeight); }
  double fetchUnitForAvgVideoBitrate(Context c) { return call(c, &Unit::getAvgVideoBitrate); }
  double fetchUnitForVideoFrameRate(Context c) { return call(c, &Unit::getVideoFrameRate); }
  double fetchUnitForAvgKeyFrameSize(Context c) { return call(c, &Unit::getAvgKeyFrameSize); }
  QString fetchUnitGetPlayerInfoByKey(Context c, int32_t key) {
    return call(c, &Unit::getPlayerInfoByKey, key);
  }
  void fetchUnitGetCurrentPosition(Context c, int64_t& milliseconds) {
    // Writes straight into the caller's variable. If the unit is gone, the variable keeps its old
    // value, so set it before the call.
    call(c, &Unit::getCurrentPosition, milliseconds);
  }
  void fetchUnitGetDuration(Context c, int64_t& milliseconds) {
    // Leaves the variable as it was when the unit is gone, as with the position.
    call(c, &Unit::getDuration, milliseconds);
  }
  QVariant sendMessage(Context c, const QString& name, const QVariantMap& userInfo) {
    return call(c, &Unit::sendMessage, name, userInfo);
  }

 private:
  // Blocks until the list is empty; the routine that unitPool() registers calls it as the
  // application ends.
  void destroyAllUnits();

  // The pool's only state. It has its own lock, which is why the pool needs none.
  MXCoreSoftwarePlayerUnitQueue unitQueue;
};
