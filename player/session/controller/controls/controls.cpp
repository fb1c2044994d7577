// Settings of picture, sound and stream, for the player on screen.

#include <algorithm>

#include "player/session/controller/mirvo_player.h"
#include "player/session/tuning/config_pull.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {

// The common frame of the setters: take the lock, check for a core player, run the body between
// two log lines. With no core the body is skipped and the answer is 0, so whatever a body would
// have stored is not stored either. Setters that must keep a value without a core do their own
// locking.
int MirvoPlayer::control(const char* operation, const std::function<int()>& body) {
  const OperationLock lock(*this);
  if (lacksCore(operation)) return 0;
  logInfo("MirvoPlayer::%s enter", operation);
  const int result = body();
  logInfo("MirvoPlayer::%s exit", operation);
  return result;
}

// For setters whose answer does not depend on the core: the result of setParameter is dropped. The
// value is built by the caller, before the lock is taken.
int MirvoPlayer::sendControl(const char* operation, int key, const Param& value,
                             const std::function<void()>& remember) {
  return control(operation, [&] {
    // Many callers have nothing to keep and pass no function, and calling an empty std::function
    // throws.
    if (remember) remember();
    setParameter(key, value);
    return 0;
  });
}

int MirvoPlayer::setVolume(float volume) {
  logInfo("MirvoPlayer::setVolume:%f", volume);
  const OperationLock lock(*this);
  // Stored before the core is looked for, so a volume set while there is none is not lost.
  mRender.volume = volume;
  return lacksCore(__func__) ? 0 : setParameter(KEY_PARAMETER_AUDIO_VOLUME, makeParam(volume));
}

int MirvoPlayer::setAudioVolume(float volume) {
  logVerbose("MirvoPlayer::setAudioVolume, volume=%f", volume);
  // Takes no lock of its own because setVolume does. Its result is dropped, so callers get 0 in
  // every case.
  setVolume(volume);
  return 0;
}

int MirvoPlayer::setAudioMute(bool mute) {
  return control(__func__, [&] {
    logInfo("MirvoPlayer::setAudioMute, mute=%s, config.mute:%s", boolText(mute),
            boolText(mSettings.mAudioMute));
    // Has to be stored first, as sendAudioMute is given no argument.
    mSettings.mAudioMute = mute;
    sendAudioMute();
    return 0;
  });
}

int MirvoPlayer::setAudioEnhance(bool on) {
  return sendControl(__func__, kKeyAudioEnhance, makeParam(on));
}

int MirvoPlayer::setIsEarphones(bool) { return 0; }

int MirvoPlayer::setPlaySpeed(double speed) {
  logInfo("MirvoPlayer::setPlaySpeed enter %f", speed);
  return control(__func__, [&] {
    setParameter(KEY_PARAMETER_AUDIO_SPEED, makeParam(speed));
    pcdnCommand("speed=" + reportValue(speed), "");
    return 0;
  });
}

int MirvoPlayer::setLooping(bool on) {
  return control(__func__, [&] {
    // The movie's item keeps the wish as well as the core player, whose answer is returned here.
    mMoviePlayItem.looping = on;
    return mCorvaPlayer->setLooping(on);
  });
}

int MirvoPlayer::setVisionIndex(int index) {
  logInfo("MirvoPlayer::setVisionIndex enter, %d", index);
  return control(__func__, [&] {
    // For other kinds of video the call counts as done, but the index is not stored.
    if (mSettings.mVideoType != kVideoMultiView) return 0;
    mSettings.mVisionIndex = index;
    mCorvaPlayer->setRenderConfig(kKeyVisionIndex, makeParam(index));
    return 0;
  });
}

int MirvoPlayer::setRenderMode(int mode, int vrType) {
  logInfo("MirvoPlayer::setRenderMode enter, mode %d, vrType %d", mode, vrType);
  return sendControl(__func__, kKeyRenderMode, makeParam(mode, vrType), [&] {
    mRender.renderMode = mode;
    mRender.vrType = vrType;
  });
}

int MirvoPlayer::setRenderVideo(bool render) {
  logInfo("MirvoPlayer::setRenderVideo %s", boolText(render));
  // The key speaks of pausing, so the flag is turned round: render true sends false.
  return control(__func__, [&] { return setParameter(kKeyPauseRender, makeParam(!render)); });
}

int MirvoPlayer::setEnhanceMode(bool enable, float linePos, float weight) {
  logInfo("MirvoPlayer::setEnhanceMode enter %s, %f, %f", boolText(enable), linePos, weight);
  return sendControl(__func__, kKeyEnhanceMode, makeParam(enable, linePos, weight));
}

int MirvoPlayer::setWaterMarkInfo(int mode, const char* path, const void* data, int width,
                                  int height, int showWidth, int showHeight, float left, float top,
                                  float scale) {
  // The log gets the path through orEmpty since a null is no valid argument for %s. The parameter
  // carries the pointer as it was given.
  logInfo("[REZURE]:MirvoPlayer::setWaterMarkInfo enter, mode(%d), path(%s), left(%f), top(%f)",
          mode, orEmpty(path), left, top);
  return sendControl(
      "KEY_PARAMETER_SET_WATER_MARK_INFO", KEY_PARAMETER_SET_WATER_MARK_INFO,
      makeParam(mode, path, data, width, height, showWidth, showHeight, left, top, scale));
}

int MirvoPlayer::setNightMode(int level) {
  logInfo("[REZURE-MV]:setNightMode enter nightLevel(%d)", level);
  // A level of 0 is sent to the present player at once. For later ones applyRenderConfig sends
  // only levels above 0, so 0 leaves them as they start.
  return sendControl(__func__, kKeyNightMode, makeParam(level),
                     [&] { mRender.nightLevel = level; });
}

int MirvoPlayer::setColorBlindType(int type, int level) {
  logInfo("[REZURE-MV]:setColorBlindType enter type(%d), level(%d)", type, level);
  return sendControl(__func__, kKeyColorBlind, makeParam(type, level), [&] {
    mRender.colorBlindType = type;
    mRender.colorBlindLevel = level;
  });
}

int MirvoPlayer::setTcConfigParam(int lux) {
  logInfo("[REZURE-MV]:setTcConfigParam enter lux(%d)", lux);
  return sendControl(__func__, kKeyAmbientLight, makeParam(lux));
}

int MirvoPlayer::setBlueToothMode(int mode) {
  logInfo("[REZURE-MV]:setBlueToothMode enter mode(%d)", mode);
  const OperationLock lock(*this);
  // As with the volume, the mode is kept even without a core, and applyRenderConfig hands it to a
  // player later.
  mRender.blueToothMode = mode;
  if (!lacksCore(__func__)) mCorvaPlayer->setRenderConfig(kKeyBlueToothMode, makeParam(mode));
  return 0;
}

// Asks for detection only in long films. The limit is 20 minutes unless detect_duration holds
// another: with the default, a film of 1'500'000 ms qualifies and one of 900'000 does not. A film
// that is too short still gives 0.
int MirvoPlayer::startDetectImage(int detect, int interval) {
  constexpr int64_t kLongVideoMs = 1'200'000;
  return control(__func__, [&] {
    const std::string stored = configText("detect_duration");
    const int64_t threshold = stored.empty() ? kLongVideoMs : LeadingInteger(stored);
    int64_t duration = 0;
    mCorvaPlayer->getDuration(&duration);
    // The first test matters when the configured limit is 0 or less: a duration that stayed 0
    // would pass the second one.
    if (duration > 0 && duration >= threshold)
      setParameter(kKeyDetectImage, makeParam(detect, interval));
    logInfo("[REZURE-MV]:startDetectImage duration(%" PRId64 "), detect(%" PRId64 ")", duration,
            threshold);
    return 0;
  });
}

int MirvoPlayer::stopDetectImage() {
  logInfo("[REZURE-MV]:stopDetectImage enter");
  // Sent whatever the film's length, with the same key that starts detection and 0 in place of
  // detect.
  return sendControl(__func__, kKeyDetectImage, makeParam(0, 100));
}

int MirvoPlayer::setVideoRendCutMode(int mode, float xOffset, float yOffset) {
  logInfo("MirvoPlayer::setVideoRendRect enter, %d, %f, %f", mode, xOffset, yOffset);
  return control(__func__, [&] {
    // Written as the negation of what is allowed, so that NaN is refused too: each comparison with
    // it is false. 0 and 1 themselves pass, 1.2 gives -1. A refused call leaves the stored cut
    // untouched.
    if (!(xOffset >= 0 && xOffset <= 1 && yOffset >= 0 && yOffset <= 1)) {
      logInfo("MirvoPlayer::setVideoRendRect invalid parameter");
      return -1;
    }
    mRender.cutMode = mode;
    mRender.cutX = xOffset;
    mRender.cutY = yOffset;
    mCorvaPlayer->setRenderConfig(kKeyCutMode, makeParam(mode, xOffset, yOffset));
    return 0;
  });
}

int MirvoPlayer::setRenderVideoConfig(int id) {
  return control(__func__, [&] { return applyRenderConfig(id); });
}

// Brings a player up to what the viewer chose before it existed. Only settings that differ from
// their starting value are sent. It takes no lock itself: setRenderVideoConfig does that before
// calling it.
int MirvoPlayer::applyRenderConfig(int id) {
  const Item* item = getPlaylistItemByID(id);
  if (!item) {
    logInfo("MirvoPlayer::setRenderVideoConfig cant find item for id(%d)", id);
    return -1;
  }
  const auto sendIf = [this](bool condition, int key, const auto&... values) {
    if (condition) mCorvaPlayer->setRenderConfig(key, makeParam(values...));
  };
  // The chosen view belongs to the film, also when it is being switched to another stream. Other
  // items, such as advertisements, get view 0.
  const bool isMovie = item->type == kItemMovie || item->type == kItemSwitchTarget;
  sendIf(mSettings.mVideoType == kVideoMultiView, kKeyVisionIndex,
         isMovie ? mSettings.mVisionIndex : 0);
  sendIf(mRender.colorBlindType > 0, kKeyColorBlind, mRender.colorBlindType,
         mRender.colorBlindLevel);
  sendIf(mRender.blueToothMode > 0, kKeyBlueToothMode, mRender.blueToothMode);
  // Here -1 means not set, since 0 is a mode that can be chosen. The other settings use 0 for
  // that.
  sendIf(mRender.cutMode != -1, kKeyCutMode, mRender.cutMode, mRender.cutX, mRender.cutY);
  sendIf(mRender.nightLevel > 0, kKeyNightMode, mRender.nightLevel);
  return 0;
}

int MirvoPlayer::setGyroscope(float a, float b, float c, float d) {
  return sendControl(__func__, kKeyGyroscope, makeParam(a, b, c, d));
}

int MirvoPlayer::setGyroscopActive(bool on) {
  return sendControl(__func__, kKeyGyroscopeActive, makeParam(on));
}

int MirvoPlayer::panGesture(int gesture, float offsetX, float offsetY) {
  return sendControl(__func__, kKeyPanGesture, makeParam(gesture, offsetX, offsetY));
}

int MirvoPlayer::setInterfaceOrientation(int orientation) {
  return sendControl(__func__, kKeyOrientation, makeParam(orientation));
}

int MirvoPlayer::setRotationMatrix(int count, const float* values, int type) {
  return control(__func__, [&] {
    auto& matrix = mRender.rotationMatrix;
    // The count is checked against the 16 places before anything is copied. A null pointer is
    // accepted only with a count of 0.
    if (count < 0 || count > std::ssize(matrix) || (count > 0 && !values)) return -1;
    std::copy_n(values, count, matrix.begin());
    Param param = makeParam(count, type);
    // All 16 floats are sent whatever the count, which goes ahead of them to tell how many were
    // given. Places beyond it hold what earlier calls stored, or 0.
    param.addRecord(matrix);
    setParameter(kKeyRotationMatrix, param);
    return 0;
  });
}

int MirvoPlayer::setSurfaceSize(int width, int height) {
  logInfo("MirvoPlayer::setSurfaceSize enter w/h(%d/%d)", width, height);
  return sendControl(__func__, kKeySurfaceSize, makeParam(width, height));
}

int MirvoPlayer::setBinocularMode(bool on) {
  return sendControl("setGyroscopActive", kKeyBinocular, makeParam(on));
}

int MirvoPlayer::resetPanoramic() {
  return control(__func__, [] { return 0; });
}

int MirvoPlayer::pinchForZoom(float) {
  return control(__func__, [] { return 0; });
}

int MirvoPlayer::setBrakkaTimeStampMode(bool on) {
  return control(__func__, [&] {
    // Kept for the viewing as well as sent, but only while there is a core, since control skips
    // the body otherwise.
    mStream.mbBrakkaTimestampMode = on;
    return setParameter(kKeyPtsMode, makeParam(on));
  });
}

int MirvoPlayer::setLiveSeiGettingMode(bool on) {
  return control(__func__, [&] { return setParameter(kKeyLiveSei, makeParam(on)); });
}

int MirvoPlayer::setSeiStartCheckFlag(bool on) {
  return control(__func__, [&] {
    sendSeiStartCheck(on);
    return 0;
  });
}

// Takes no lock and does not look for a core, so the caller must have done both, as
// setSeiStartCheckFlag does through control.
void MirvoPlayer::sendSeiStartCheck(bool on) {
  logInfo("MirvoPlayer::setSeiStartCheckFlag enter, mEnableStartCheckSei (%d)", on);
  setParameter(kKeySeiStartCheck, makeParam(on));
}

int MirvoPlayer::setLogEnable(int enable) {
  logVerbose("MirvoPlayer::setLogEnable, enable=%d", enable);
  return sendControl(__func__, kKeyLogEnable, makeParam(enable));
}

// Without mApiLock: the operations that set sources call it.
int MirvoPlayer::setIOSLogCB(ZudLogCallback callback) {
  const std::scoped_lock lock(mLock);
  if (!lacksCore(__func__))
    setParameter(kKeyLogCallback, makeParam(reinterpret_cast<const void*>(callback)));
  return 0;
}

int MirvoPlayer::setConfigParameter(const char* text) {
  return control(__func__,
                 [&] { return setParameter(KEY_PARAMETER_UPDATE_CONFIG, makeParam(text)); });
}

void MirvoPlayer::setDomainAfterNetChanged(const char* domain) {
  // A null ends the call before the log line, which needs a text.
  if (!domain) return;
  logTagged("setDomainAfterNetChanged: %s", domain);
  sendControl(__func__, kKeyDomainAfterNetChange, makeParam(domain));
}

void MirvoPlayer::setSessionUserAgent(const char* userAgent) {
  // Only mApiLock is taken and no core is looked for, so the agent can be set before there is a
  // player.
  const std::scoped_lock lock(mApiLock);
  logTagged("setUserAgent: %s", orEmpty(userAgent));
  setUserAgent(userAgent);
}

}  // namespace MirvoPlayerNS
