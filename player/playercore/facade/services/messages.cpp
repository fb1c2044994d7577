// The named messages, and subtitles.

#include "player/playercore/contracts/core_messages.h"
#include "player/playercore/contracts/scheme_player.h"
#include "player/playercore/facade/core_player.h"
#include "player/playercore/support/dictionary.h"
#include "player/playercore/support/vantor_helper.h"

namespace {
constexpr double kBufferedBeyondTail = 10;
}

void MXCorePlayer::loadMsgs() {
  if (!msgDispatcher) msgDispatcher = std::make_shared<MXCoreMsgDispatcher>();
}

void MXCorePlayer::registerHlxMsgs() {
  msgDispatcher->registerMsg(
      msgWithName(MXMsgSwitchSubtitle, [this](const QVariantMap& userInfo, const void*) {
        enableSubtitle = mxc_boolForKey(userInfo, "enableSubtitle");
        return MXResult{};
      }));
  for (const char* name :
       {MXMsgSetSubtitleStyle, MXMsgEndBufferPosition, MXMsgSetColorBlind, MXMsgAppBgStatus,
        MXMsgPositionUpdateInterval, MXMsgSetTCBrightness, MXMsgSetSubtitleOffset,
        MXMsgAddPostVipAd, MXMsgFilmTracks, MXMsgSetFilmSubtitles, MXMsgSetFilmSound}) {
    msgDispatcher->registerMsg(msgWithName(name));
  }
}

MXCorePlayer::Message MXCorePlayer::msgWithName(const QString& name, MXCoreMsg::Handler handler) {
  return MXCoreMsg::newMsg(name, std::move(handler), p_hlxMsgWithName(name));
}

MXCorePlayer::Message MXCorePlayer::p_hlxMsgWithName(const QString& name) {
  return MXCoreMsg::newMsg(name, [this, name](const QVariantMap& userInfo, const void*) {
    const auto answer =
        mInternalPlayer ? mInternalPlayer->sendMessage(name, userInfo) : std::nullopt;
    if (answer && name == MXMsgAddPostVipAd) {
      hasPostAd = booleanOf(*answer);
      setHlsCacheBufferEnd();
    }
    return MXResult{answer.value_or(QVariant())};
  });
}

QVariant MXCorePlayer::sendMessage(const QString& name, const QVariantMap& userInfo) {
  return msgDispatcher ? msgDispatcher->sendMsg(name, userInfo, this) : QVariant();
}

void MXCorePlayer::switchSubtitle(bool enable) {
  enableSubtitle = enable;
  sendMessage(MXMsgSwitchSubtitle, {{"enableSubtitle", enable}});
}

void MXCorePlayer::setSubtitleOffset(double milliseconds) {
  sendMessage(MXMsgSetSubtitleOffset, {{"offset", milliseconds}});
}

void MXCorePlayer::setSubtitleUrl(const QString& url) {
  if (mInternalPlayer) mInternalPlayer->setSubtitleUrl(url);
}

std::vector<FilmTrack> MXCorePlayer::filmTracks() {
  return ReadFilmTracks(sendMessage(MXMsgFilmTracks, {}).toString().toStdString());
}

void MXCorePlayer::setFilmSubtitles(int track) {
  sendMessage(MXMsgSetFilmSubtitles, {{"track", track}});
}

void MXCorePlayer::setFilmSound(int track) { sendMessage(MXMsgSetFilmSound, {{"track", track}}); }

void MXCorePlayer::setPositionUpdateTimeInterval(int64_t milliseconds) {
  mTuning.positionUpdateInterval = milliseconds;
  sendMessage(MXMsgPositionUpdateInterval, {{MXMsgPositionUpdateInterval, qint64{milliseconds}}});
}

// Credits that will be skipped need not be fetched, unless a post-roll waits behind them.
void MXCorePlayer::setHlsCacheBufferEnd() {
  if (!enableSkip) return;
  if (!booleanOf(MXVantorHelper::valueForKey("cache_skip_video_tail", "player_new_core"))) return;
  double end = mDuration;
  if (!hasPostAd) {
    const double tail = tailDuration();
    if (tail >= mDuration) return;
    end = tail + kBufferedBeyondTail < mDuration ? tail + kBufferedBeyondTail : tail;
  }
  sendMessage(MXMsgEndBufferPosition, {{MXMsgEndBufferPosition, end * 1000}});
}
