// What the application asks of a viewing.

#include "player/session/controller/mirvo_player.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {

bool MirvoPlayer::isPlaying() {
  return control(__func__, [this] { return mCorvaPlayer->isPlaying(); });
}

int MirvoPlayer::getCurrentPosition(int64_t& ms) {
  return control(__func__, [&] {
    if (mMoviePlayItem.liveType != 0 && !mStream.mbBrakkaTimestampMode) {
      ms = mPosition.mRelativePts;
      logInfo("getCurrentPosition relative pts:%d", mPosition.mRelativePts);
      return 0;
    }
    ms = 0;
    const int result = mCorvaPlayer->getCurrentPosition(&ms, -1);
    if (result == PLAYER_OK && mCurPlayerId == mFirstSliceId) ms += mFirstSlicePlayItem.startTime;
    logInfo("[accurate]:MirvoPlayer::getCurrentPosition exit, %" PRId64, ms);
    return result;
  });
}

int MirvoPlayer::getDuration(int64_t& ms) {
  return control(__func__, [&] {
    ms = mMoviePlayItem.totalSeconds() * 1000;
    const int result =
        mMovieId >= 0 && mCurPlayerId == mMovieId ? mCorvaPlayer->getDuration(&ms) : 0;
    logInfo("MirvoPlayer::getDuration exit, %" PRId64, ms);
    return result;
  });
}

int MirvoPlayer::getVideoWidth() {
  return control(__func__, [this] { return movieSide(&CorvaPlayer::getVideoWidth); });
}

int MirvoPlayer::getVideoHeight() {
  return control(__func__, [this] { return movieSide(&CorvaPlayer::getVideoHeight); });
}

int MirvoPlayer::movieSide(int32_t (CorvaPlayer::*side)()) {
  if (!mPlayers.contains(mMovieId)) return 0;
  activate(mMovieId, __func__);
  const int size = (*mCorvaPlayer.*side)();
  activateShown();
  return size;
}

double MirvoPlayer::getVideoFrameRate() {
  const OperationLock lock(*this);
  if (mStream.frameRate == 0) mStream.frameRate = getVideoFrameRate2();
  logInfo("MirvoPlayer::getVideoFrameRate exit, %f", mStream.frameRate);
  return mStream.frameRate;
}

int64_t MirvoPlayer::getAvgVideoBitrate() {
  const OperationLock lock(*this);
  if (mStream.avgBitrate == 0) mStream.avgBitrate = getAvgVideoBitrate2();
  logInfo("MirvoPlayer::getAvgVideoBitrate exit, %" PRId64, mStream.avgBitrate);
  return mStream.avgBitrate;
}

int64_t MirvoPlayer::getAvgKeyFrameSize() {
  const OperationLock lock(*this);
  if (mStream.avgKeyFrameSize == 0) mStream.avgKeyFrameSize = getAvgKeyFrameSize2();
  logInfo("MirvoPlayer::getAvgKeyFrameSize exit, %" PRId64, mStream.avgKeyFrameSize);
  return mStream.avgKeyFrameSize;
}

double MirvoPlayer::getVideoFrameRate2() {
  const auto answer = lacksCore(__func__) ? std::nullopt : getParameter(DKeyVideoFrameRate);
  return answer ? answer->getDouble() : 0;
}

int64_t MirvoPlayer::getAvgVideoBitrate2() {
  return lacksCore(__func__)
             ? 0
             : getParameter(DKeyVideoBitrate).value_or(makeParam(int64_t{-1})).getInt64();
}

int64_t MirvoPlayer::getAvgKeyFrameSize2() {
  return lacksCore(__func__)
             ? 0
             : getParameter(DKeyVideoKeyFrameSize).value_or(makeParam(int64_t{-1})).getInt64();
}

// While the movie's player still stands.
void MirvoPlayer::cacheStreamStatistics() {
  mStream.avgBitrate = getAvgVideoBitrate2();
  mStream.frameRate = getVideoFrameRate2();
  mStream.avgKeyFrameSize = getAvgKeyFrameSize2();
}

float MirvoPlayer::getVolume() {
  const OperationLock lock(*this);
  const auto answer = lacksCore(__func__) ? std::nullopt : getParameter(DKeyGetAudioVolume);
  return answer ? answer->getFloat() : 0;
}

std::string MirvoPlayer::getConfigParameter(const char* key) {
  const OperationLock lock(*this);
  if (!mCorvaPlayer) {
    logDebug("MirvoPlayer::getConfigParameter mCorvaPlayer is a nullptr");
    return "";
  }
  Param param = makeParam(key);
  mCorvaPlayer->getParameter(KEY_PARAMETER_GET_CONFIG, &param);
  return orEmpty(param.getString(1));
}

}  // namespace MirvoPlayerNS
