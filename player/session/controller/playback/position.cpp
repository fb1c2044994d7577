// Where the movie stands, and how long the advertisements will take.

#include <utility>

#include "common/osal/saturated.h"
#include "player/session/controller/mirvo_player.h"

namespace MirvoPlayerNS {
namespace {

// Tells the application where the movie stands and how many seconds of advertisements remain. Two
// separate timers drive this: onCurPosUpdateEvent gets a position from advancePosition and hands
// it to postPosition, while onADCurPosUpdateEvent works on the countdown stored by startCountDown.
// Both stay silent during a loading but keep ticking while the player runs, so reports resume by
// themselves.
constexpr int64_t kFirstCountDownUs = 100'000;
constexpr unsigned kPositionsPerStatistics = 20;
constexpr unsigned kCountDownsPerLine = 10;

// All sessions share them; they only set a cadence.
std::atomic<unsigned> gPositionCount = 0;
std::atomic<unsigned> gCountDownCount = 0;

}  // namespace

void MirvoPlayer::startPositionUpdates() {
  if (mCurPosUpdateEvent.pending()) return;
  mCurPosUpdateEvent.start(mSettings.mPositionUpdateInterval, [this] { onCurPosUpdateEvent(); });
}

void MirvoPlayer::onCurPosUpdateEvent() {
  if (mLoading.mIsLoading || mState != MIRVOPLAYER_STATE_PLAYING || mMidAd.isPlayingMidAD) {
    logTagged(
        "MirvoPlayer::onCurPosUpdateEvent not send update, isLoading %s, state %d, isPlayingMidAD "
        "%s",
        boolText(mLoading.mIsLoading), mState, boolText(mMidAd.isPlayingMidAD));
  } else {
    postPosition(advancePosition().value_or(0));
  }
  if (!isRunning()) return logTagged("MirvoPlayer::onCurPosUpdateEvent state %d, exit", mState);
  mCurPosUpdateEvent.again(mSettings.mPositionUpdateInterval);
}

// Chooses among three sources: a counted time for live streams without mbBrakkaTimestampMode, the
// first slice while it is the current player, and otherwise the movie. Only the last also samples
// the buffer level.
std::optional<int64_t> MirvoPlayer::advancePosition() {
  if (mMoviePlayItem.liveType != 0 && !mStream.mbBrakkaTimestampMode) {
    // Counts one interval per reported tick: 500,000 µs add 500 ms. Ticks during a loading do not
    // get here, so stalled time is not counted as played.
    mPosition.mRelativePts =
        Saturated(int64_t{mPosition.mRelativePts} + mSettings.mPositionUpdateInterval / 1000);
    logInfo("MirvoPlayer::onCurPosUpdateEvent alive relative pts: %d", mPosition.mRelativePts);
    return mPosition.mRelativePts;
  }
  if (mFirstSliceId >= 0 && mCurPlayerId == mFirstSliceId) {
    const auto position = positionOf(mFirstSliceId);
    // The slice counts from its own beginning, so its start within the movie is added: 2,000 ms
    // into a slice that starts at 60,000 is 62,000.
    return position ? std::optional(*position + mFirstSlicePlayItem.startTime) : std::nullopt;
  }
  if (const auto buffer = bufferState()) {
    mImpairInfo.updateBufferLevel(Saturated(buffer->levelMs));
    mImpairInfo.addBufferSample(Saturated(buffer->levelMs), false);
  }
  return positionOf(mMovieId);
}

void MirvoPlayer::postPosition(int64_t position) {
  const bool isTwentieth = ++gPositionCount % kPositionsPerStatistics == 0;
  if (isTwentieth) {
    logTagged(
        "MirvoPlayer::onCurPosUpdateEvent enter, mCurPlayerId(%d), mState(%d), curpos %" PRId64,
        sessionLogId(), mState, position);
  }
  // Also catches an unknown position, which the caller passes as 0. The first-report flag and
  // mLastPosition stay untouched.
  if (position <= 0) return;
  const int ahead = Saturated(std::max<int64_t>(mPosition.mBufferedTimeLen - position, 0));
  logVerbose("MirvoPlayer::onCurPosUpdateEvent bufferredTimeLen %d", ahead);
  ReportText statistics;
  // The exchange stands first so that the flag is set whatever the count says. The first real
  // position thus carries the statistics, and later ones do so on each twentieth count.
  if (!std::exchange(mPosition.mFirstPositionReported, true) || isTwentieth) {
    statistics.add("", Saturated(getAvgVideoBitrate2()))
        .add("", static_cast<int>(getVideoFrameRate2()))
        .add("", Saturated(getAvgKeyFrameSize2()));
  }
  post(MEDIA_INFO_CURRENT_POSITION_UPDATE, Saturated(position), ahead, statistics.str());
  mPosition.mLastPosition = position;
}

void MirvoPlayer::startCountDown(const AdCountDown& countDown) {
  mAds.countDown = countDown;
  mADCurPosUpdateEvent.start(kFirstCountDownUs, [this] { onADCurPosUpdateEvent(); });
}

void MirvoPlayer::onADCurPosUpdateEvent() {
  const auto [id, seconds, later] = mAds.countDown;
  // A countdown whose advertisement is no longer the current player ends here, without re-arming.
  if (isReleasing(__func__) || id != mCurPlayerId) return;
  const bool plays = mState == MIRVOPLAYER_STATE_PLAYING && !mLoading.mIsLoading;
  if (const auto position = plays ? positionOf(-1) : std::nullopt) {
    const int64_t duration = seconds * int64_t{1000};
    // With 15 s of length, 4,200 ms played, later at 30 and no alignment: 10,800 / 1,000 is cut to
    // 10, which gives 40. The result does not drop below 0.
    const int left =
        std::max(Saturated(later + (duration - *position) / 1000 - mAds.mCountDownAlignment), 0);
    post(MEDIA_INFO_AD_COUNT_DOWN, left);
    if (++gCountDownCount % kCountDownsPerLine == 0) {
      logTagged("MirvoPlayer::onADCurPosUpdateEvent enter, id(%d), duration(%" PRId64
                "), TotalDuration(%d), curpos %" PRId64 ", countdown %d",
                id, duration, later, *position, left);
    } else {
      logVerbose("MirvoPlayer::onADCurPosUpdateEvent countdown %d, total %d, duration %" PRId64
                 ", curpos %" PRId64,
                 left, later, duration, *position);
    }
  }
  if (!isRunning()) return logTagged("MirvoPlayer::onADCurPosUpdateEvent state %d, exit", mState);
  mADCurPosUpdateEvent.again(mSettings.mAdPositionUpdateInterval);
}

}  // namespace MirvoPlayerNS
