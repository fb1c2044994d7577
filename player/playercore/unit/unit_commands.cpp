// The commands, questions and named messages that a unit passes to its session.

#include "common/osal/saturated.h"
#include "player/playercore/contracts/player_items.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/dictionary.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/unit/player_unit.h"
#include "player/session/controller/mirvo_player.h"

using Unit = MXCoreSoftwarePlayerUnit;

namespace {

// The session's playback parameters.
constexpr int32_t kPositionInterval = 6;  // microseconds
constexpr int32_t kSubtitlesShown = 14;
constexpr int32_t kSubtitleStyle = 18;
constexpr int32_t kBufferEnd = 151;
constexpr int32_t kSubtitleSource = 600;
constexpr int32_t kSubtitleOffset = 601;
constexpr int32_t kFilmSubtitles = 602;
constexpr int32_t kFilmSound = 603;

constexpr int32_t kClipMode = 1;

}  // namespace

void Unit::prepareAsync() {
  // post() would drop the command silently without a session, but here the delegate waits for an
  // outcome. When setDataSource() is refused it releases the session, and this task then finds
  // none and reports the prepare error in its place. After destory() the report is muted like all
  // others.
  postTaskWithName("prepareAsync", [this] {
    if (const auto player = session()) {
      player->prepareAsync();
    } else {
      notifyCallback(MirvoPlayerNS::MEDIA_INFO_PREPARE_ERROR, MirvoPlayerNS::kSourceRefused, 0, {});
    }
  });
}

// std::function accepts a pointer to a member and calls it on the Session& that post() hands over,
// so commands without arguments need no lambda.
void Unit::play() { post(&Session::start); }
void Unit::pause() { post(&Session::pause); }

void Unit::stop() {
  post([](Session& player) { player.stop(true); });
}

void Unit::seekToPosition(int64_t position) {
  post([position](Session& player) { player.seekTo(Saturated(position)); });
}

void Unit::foregroundSeekToPosition(int64_t position) {
  // The delegate hears this on the caller's thread before the seek is posted, and also when there
  // is no session to seek in.
  notifyCallback(kForegroundSeekBegin, 0, 0, {});
  seekToPosition(position);
}

void Unit::setLooping(bool on) {
  post([on](Session& player) { player.setLooping(on); });
}

void Unit::setSurfaceSize(QSizeF size) {
  post([size](Session& player) {
    player.setSurfaceSize(truncatedInt32(size.width()), truncatedInt32(size.height()));
  });
}

void Unit::setBrakkaTimeStampMode(int64_t mode) {
  post([mode](Session& player) { player.setBrakkaTimeStampMode(mode != 0); });
}

void Unit::realTimeSetSeiInfoUploadEnable(bool enable) {
  post([enable](Session& player) { player.setLiveSeiGettingMode(enable); });
}

void Unit::setAudioVolume(float volume) {
  post([volume](Session& player) {
    // Only an exact 0 mutes, and any other volume lifts the mute. Both calls share one task, so
    // the session gets them as a pair.
    player.setAudioMute(volume == 0);
    player.setVolume(volume);
  });
}

void Unit::setWaterMarkInfo(const QVariantMap& info) {
  const QByteArray lent = info.value("data").toByteArray();
  // A QByteArray can merely point at memory of the caller, which may be gone when the task runs.
  // Building one from pointer and size copies the pixels. The "data" inside the captured info is
  // not read again.
  post([this, info, pixels = QByteArray(lent.constData(), lent.size())](Session& player) {
    player.setWaterMarkInfo(mxc_intForKey(info, "mode"), nullptr,
                            pixels.isEmpty() ? nullptr : pixels.constData(),
                            mxc_intForKey(info, "width"), mxc_intForKey(info, "height"),
                            mxc_intForKey(info, "showWidth"), mxc_intForKey(info, "showHeight"),
                            mxc_floatForKey(info, "left"), mxc_floatForKey(info, "top"),
                            mxc_floatForKey(info, "scale"));
    // The session keeps using the pointer it was given, so the old pixels may be freed only now
    // that it has the new ones. The assignment shares the buffer of `pixels` instead of copying
    // it, so the pointer just handed over stays good after the task has gone.
    const std::scoped_lock lock(mLock);
    mWatermark = pixels;
  });
}

void Unit::skipAd(int32_t count) {
  post([count](Session& player) { player.skipAd(count); });
}

void Unit::setDispalyView(std::weak_ptr<FrameStore> view) {
  // The session gets the address of the unit's own display record, not of the view. The view is
  // noted at once, while the session learns of the record in the posted task.
  display.setDisplayView(std::move(view));
  post([this](Session& player) {
    player.setVideoSurface(&display, MXCoreSoftwarePlayerDisplayCallback);
  });
}

void Unit::resumeVideoRender() {
  // This call and the direct ones below run on the caller's thread, so they can overtake commands
  // that still wait in the queue. The copy from session() lasts to the end of the statement, and a
  // release on another thread cannot destroy the object meanwhile.
  if (const auto player = session()) player->setRenderVideo(true);
}

void Unit::pauseVideoRender() {
  if (const auto player = session()) player->setRenderVideo(false);
}

void Unit::setPlaybackParam(int32_t code, const QString& value) {
  if (const auto player = session()) player->setPlaybackParam(code, qUtf8Printable(value));
}

void Unit::setDolbyPara(int32_t code, const QString& value) {
  // setPlaybackParam() would pass a null text on as an empty one, so the test has to be here.
  if (!value.isNull()) setPlaybackParam(code, value);
}

void Unit::setNightMode(const QVariant& level) {
  const auto player = session();
  // An absent level leaves the mode as it is, instead of being converted to some number.
  if (player && isPresent(level)) player->setNightMode(MVHD_asInt(level));
}

void Unit::setVisionIndex(int64_t index) {
  if (const auto player = session()) player->setVisionIndex(Saturated(index));
}

void Unit::setInterfaceOrientation(int32_t orientation) {
  if (const auto player = session()) player->setInterfaceOrientation(orientation);
}

void Unit::setVideoRenderMode(int32_t mode, int32_t vrType) {
  if (const auto player = session()) player->setRenderMode(mode, vrType);
}

void Unit::setVideoEnhanceEnable(bool enable, float linePos, float weight) {
  if (const auto player = session()) player->setEnhanceMode(enable, linePos, weight);
}

void Unit::setAudioEnhanceEnable(bool enable) {
  if (const auto player = session()) player->setAudioEnhance(enable);
}

void Unit::setPlaybackSpeed(double speed) {
  if (const auto player = session()) player->setPlaySpeed(speed);
}

int32_t Unit::setVideoRendCutMode(int32_t mode, float xOffset, float yOffset) {
  const auto player = session();
  return player ? player->setVideoRendCutMode(mode, xOffset, yOffset) : -1;
}

void Unit::setRotationMatrix(int32_t count, const float* values, int32_t type) {
  if (const auto player = session()) player->setRotationMatrix(count, values, type);
}

void Unit::setPanGesture(int32_t gesture, float offsetX, float offsetY) {
  if (const auto player = session()) player->panGesture(gesture, offsetX, offsetY);
}

void Unit::setPinchForZoom(int32_t, float ratio) {
  if (const auto player = session()) player->pinchForZoom(ratio);
}

void Unit::setBinocularMode(bool on) {
  if (const auto player = session()) player->setBinocularMode(on);
}

void Unit::setGyroscopActive(bool on) {
  if (const auto player = session()) player->setGyroscopActive(on);
}

void Unit::resetPanoramic() {
  if (const auto player = session()) player->resetPanoramic();
}

void Unit::setTimeout(int32_t type, int32_t value) {
  if (const auto player = session()) player->setTimeout(type, value);
}

void Unit::setEnableSubtitle(bool enable) {
  // The display keeps the choice even without a session, and enableSubtitle() answers from there.
  // Change it through this method, so that the display and the session agree.
  display.setEnableSubtitle(enable);
  setPlaybackParam(kSubtitlesShown, enable ? "1" : "0");
}

void Unit::setSubtitleUrl(const QString& pairs) { setPlaybackParam(kSubtitleSource, pairs); }

bool Unit::getIsPlaying() {
  const auto player = session();
  return player && player->isPlaying();
}

double Unit::getVideoWidth() {
  const auto player = session();
  return player ? player->getVideoWidth() : 0;
}

double Unit::getVideoHeight() {
  const auto player = session();
  return player ? player->getVideoHeight() : 0;
}

double Unit::getAvgVideoBitrate() {
  const auto player = session();
  return player ? player->getAvgVideoBitrate() : 0;
}

double Unit::getVideoFrameRate() {
  const auto player = session();
  return player ? player->getVideoFrameRate() : 0;
}

double Unit::getAvgKeyFrameSize() {
  const auto player = session();
  return player ? player->getAvgKeyFrameSize() : 0;
}

void Unit::getCurrentPosition(int64_t& milliseconds) {
  // Without a session the argument is left untouched, here and in getDuration(), so the caller
  // should set it beforehand.
  if (const auto player = session()) player->getCurrentPosition(milliseconds);
}

void Unit::getDuration(int64_t& milliseconds) {
  if (const auto player = session()) player->getDuration(milliseconds);
}

QString Unit::getPlayerInfoByKey(int32_t key) {
  const auto player = session();
  const std::string pairs = player ? player->getPlayerInfoByKey(key) : "";
  // An empty answer becomes a null text, so that a missing session and a key without information
  // look the same to the caller.
  return pairs.empty() ? QString() : QString::fromStdString(pairs);
}

void Unit::startAdInteract() {
  if (const auto player = session()) player->startAdInteract();
}

void Unit::playBackupAd(const QString& url, int64_t duration) {
  if (const auto player = session()) player->playBackupAD(qUtf8Printable(url), Saturated(duration));
}

bool Unit::addPostAD(const QString& url, double seconds) {
  const auto player = session();
  return player && player->addPostAD(qUtf8Printable(url), 0, false, seconds) != -1;
}

bool Unit::addMiddleAD(const QString& playlist) {
  const auto player = session();
  // The call is direct, not posted, because the caller needs the session's verdict: 0 means taken.
  // A missing session gives false as well.
  return player &&
         player->setMidADDataSource(qUtf8Printable(playlist), settings().forMidRolls()) == 0;
}

bool Unit::prepareMiddleAD() {
  const auto player = session();
  return player && player->prepareMidAD() == 0;
}

bool Unit::playPostAD() {
  const auto player = session();
  return player && player->playPostAD() == 0;
}

void Unit::playMiddleAD(double playedSeconds, int64_t startTime) {
  // The fraction of a second is dropped before the change to milliseconds: 12.9 gives 12000. The
  // product is formed in 64 bits, since 3,000,000 seconds would make 3,000,000,000, more than an
  // int32_t holds.
  const int32_t played = Saturated(int64_t{truncatedInt32(playedSeconds)} * 1000);
  if (const auto player = session()) player->playMidADConfirm(played, Saturated(startTime));
}

void Unit::screenShotOneFrameWithOut_path(const QString& path, int32_t width, int32_t height,
                                          int32_t format, const Logo& logo) {
  const auto player = session();
  if (!player) return;
  // Each qUtf8Printable() pointer is good until the end of this statement, so the conversions must
  // stay inside the call.
  player->screenShotOneFrame(qUtf8Printable(path), width, height, format, qUtf8Printable(logo.path),
                             logo.width, logo.height, logo.left, logo.top);
}

void Unit::screenShotMultiFramesBeginWithOut_path(const QString& path, int32_t width,
                                                  int32_t height, int32_t, double startTime,
                                                  double endTime, const QString& mp4M3u8Url) {
  const auto player = session();
  if (!player) return;
  // The fallback is the text from the last reset, copied under the lock. It needs a variable of
  // its own, as either source may supply it.
  const QString url = mp4M3u8Url.isEmpty() ? content() : mp4M3u8Url;
  player->screenShotMultiFramesBegin(qUtf8Printable(path), width, height, qUtf8Printable(url),
                                     truncatedInt32(startTime), truncatedInt32(endTime), kClipMode);
}

void Unit::screenShotFramesEnd(int32_t format, int32_t endType, double startTime, double endTime,
                               const QRect& crop, const Logo& logo) {
  const auto player = session();
  if (!player) return;
  player->screenShotFramesEnd(format, endType, truncatedInt32(startTime), truncatedInt32(endTime),
                              crop.x(), crop.y(), crop.width(), crop.height(),
                              qUtf8Printable(logo.path), logo.width, logo.height, logo.left,
                              logo.top);
}

QVariant Unit::sendMessage(const QString& name, const QVariantMap& userInfo) {
  // The unit names itself as the sender, and the handlers from registerMsgs() answer only to that.
  return msgDispatcher.sendMsg(name, userInfo, this);
}

void Unit::registerMsgs() {
  using Info = const QVariantMap&;
  // Handlers hold a bare `this`, since the dispatcher is a member of the unit: a shared pointer in
  // there would keep the unit alive through itself.
  const auto answer = [this](const char* name, std::function<QVariant(Info)> handler) {
    msgDispatcher.registerMsg(
        MXCoreMsg::newMsg(name, [this, handler](Info info, const void* sender) {
          // A message with another sender gets an invalid value, and its handler does not run.
          return MXResult{sender == this ? handler(info) : QVariant()};
        }));
  };
  // Makes a message that only sets a playback parameter: `text` turns the information into the
  // value for `code`. It is a plain function pointer, so the lambdas given for it cannot capture
  // anything. The handler copies both, because it outlives this method.
  const auto passOn = [&](const char* name, int32_t code, QString (*text)(Info)) {
    answer(name, [this, code, text](Info info) {
      setPlaybackParam(code, text(info));
      return QVariant();
    });
  };
  passOn(MXMsgSetSubtitleStyle, kSubtitleStyle,
         [](Info info) { return mxc_safeStringForKey(info, "style"); });
  passOn(MXMsgSetSubtitleOffset, kSubtitleOffset,
         [](Info info) { return fixedText(mxc_floatForKey(info, "offset")); });
  // Both messages carry their choice under "track" and differ only in the code. The first pair
  // fixes the type that the braces of the second take.
  for (const auto& [name, code] :
       {std::pair(MXMsgSetFilmSubtitles, kFilmSubtitles), {MXMsgSetFilmSound, kFilmSound}}) {
    passOn(name, code, [](Info info) { return QString::number(mxc_intForKey(info, "track")); });
  }
  answer(MXMsgFilmTracks,
         [this](Info) { return getPlayerInfoByKey(MirvoPlayerNS::ZPLAYER_INFO_KEY_FILM_TRACKS); });
  // The value lies under the message's own name, as it does for the position interval below.
  passOn(MXMsgEndBufferPosition, kBufferEnd,
         [](Info info) { return fixedText(mxc_doubleForKey(info, MXMsgEndBufferPosition)); });
  passOn(MXMsgPositionUpdateInterval, kPositionInterval, [](Info info) {
    // The parameter counts in microseconds, so an interval of 500 is sent as "500000". Widening to
    // 64 bits first keeps a large interval from overflowing in the product.
    return QString::number(int64_t{mxc_intForKey(info, MXMsgPositionUpdateInterval)} * 1000);
  });
  answer(MXMsgSwitchSubtitle, [this](Info info) {
    // Goes through the unit's method and not straight to the parameter, so that the display record
    // changes too.
    setEnableSubtitle(mxc_boolForKey(info, "enableSubtitle"));
    return QVariant();
  });
  answer(MXMsgSetColorBlind, [this](Info info) {
    const auto player = session();
    // An invalid answer means that there was no session; otherwise the session's own result is
    // returned.
    if (!player) return QVariant();
    return QVariant(
        player->setColorBlindType(mxc_intForKey(info, "type"), mxc_intForKey(info, "level")));
  });
  answer(MXMsgSetTCBrightness, [this](Info info) {
    if (const auto player = session()) player->setTcConfigParam(mxc_intForKey(info, "lux"));
    return QVariant();
  });
  answer(MXMsgAddPostVipAd, [this](Info info) { return addPostVipAds(info); });
}

// Whether the last one was taken.
QVariant Unit::addPostVipAds(const QVariantMap& userInfo) {
  const auto player = session();
  if (!player) return {};
  // Stays invalid when "items" is missing, empty or of another type, which the caller can tell
  // from a refusal. The items are added in list order and each one overwrites the answer: if the
  // first is refused and the second taken, the result is true.
  QVariant taken;
  for (const auto& item : userInfo.value("items").value<MXCoreURLItems>()) {
    taken = player->addPostAD(qUtf8Printable(item->url), 0, true, item->seconds) == 0;
  }
  return taken;
}
