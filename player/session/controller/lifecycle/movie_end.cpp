// The movie completes, or its server fails.

#include <utility>

#include "common/osal/saturated.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/source_params.h"

namespace MirvoPlayerNS {
namespace {

// A movie that ends earlier than this before its end was cut off.
constexpr int64_t kEndToleranceMs = 120'000;

// The time-outs among the HTTP errors, by the phase in which the download stuck.
constexpr int kConnectTimeout = 31910;
constexpr int kReadTimeout = 31920;
constexpr int kSchedulerConnectTimeout = 33910;
constexpr int kSchedulerReadTimeout = 33920;

// Phases 2 to 4 index the tables from 0: phase 3 gives 31910 before playing and 31921 while
// playing. Any other phase, such as 1 or 5, leaves the code as it was.
int codeOfPhase(int code, bool whilePlaying, int phase) {
  constexpr int kBeforePlaying[] = {33910, 31910, 32910};
  constexpr int kWhilePlaying[] = {33921, 31921, 32920};
  if (phase < 2 || phase > 4) return code;
  return (whilePlaying ? kWhilePlaying : kBeforePlaying)[phase - 2];
}

}  // namespace

void MirvoPlayer::onAllVideoCompleteAction(int id) {
  logTagged("MirvoPlayer::onAllVideoCompleteAction enter, id:%d", id);
  // addAdjectiveNext stands last because it acts as well as answers: it may add a source only
  // while the session is neither stopped nor being released.
  if (isStopped(__func__) || isReleasing(__func__) || addAdjectiveNext()) return;
  int64_t duration = 0;
  mCorvaPlayer->getDuration(&duration);
  const int64_t listed = mMoviePlayItem.totalSeconds() * 1000;
  const int64_t position = positionOf(-1).value_or(0);
  logTagged("MirvoPlayer::onAllVideoCompleteAction cur:%" PRId64
            ", duration:%d, sourceDuration:%" PRId64,
            position, Saturated(listed), duration);
  // Measured against the shorter of the two lengths. With 3,600,000 listed, 3,590,000 from the
  // core and a position of 3,400,000, 190,000 ms are missing and the error goes out; at 3,500,000
  // only 90,000 are, and the end counts as regular. An unknown position is 0 and skips the test,
  // and a duration of 0 makes the difference negative.
  if (position > 0 && std::min(listed, duration) - position > kEndToleranceMs) {
    logTagged("MVPlayerERROR:Unregular onAllVideoCompletAction, send 14000 error");
    postZudMsg({TYPE_MSG_ZPLAYER_UP, id, kEndedTooEarly, Saturated(position)});
    return;
  }
  if (id == mMovieId) cacheStreamStatistics();
  const Item* item = getPlaylistItemByID(id);
  // An audio-only item is followed by no post ad. An id without an item still gets one.
  const int postAd = item && item->audioOnly ? -1 : firstPostAdId();
  if (postAd >= 0) nextDataSource(postAd);
  post(MEDIA_INFO_MOVIE_COMPLETE);
  post(MEDIA_INFO_VIDEO_END);
  mCurPosUpdateEvent.cancel();
  // With a post ad ahead the movie is told as complete, but the playlist is not, and mState and
  // mCurPlayerId are left alone here.
  if (postAd >= 0) return;
  finishPlaylist();
  mCurPlayerId = -1;
}

// True means that a further live source has been posted, so the caller must not tell the end of
// the movie. Both a URL and a live flag of 1 are needed.
bool MirvoPlayer::addAdjectiveNext() {
  AdjectiveMembers& video = mAdjective;
  if (video.mAdjectiveNextUrl.empty() || liveFlagOf(video.mAdjectiveNextParams) != 1) return false;
  const ParamMap params = std::exchange(video.mAdjectiveNextParams, {});  // it comes once
  logInfo("find nextURL:%s, nextParam:\n", video.mAdjectiveNextUrl.c_str());
  dumpMap(params);
  // With this information empty, onAdjectivePrepared starts a live video without waiting for a
  // match.
  video.mLiveSEIInfo.clear();
  // Set before the source is posted, because onAdjectivePrepared reads the flag once that player
  // is ready.
  video.mAdjectiveNextAdded = true;
  postCachedSource(video.mAdjectiveNextUrl, params, kItemAdjective);
  logInfo("MirvoPlayer::onAllVideoCompleteAction, mAdjectiveNextId (%d)", video.mAdjectiveNextId);
  return true;
}

void MirvoPlayer::finishPlaylist() {
  post(MEDIA_INFO_PLAYLIST_COMPLETE);
  mState = MIRVOPLAYER_STATE_END;
}

void MirvoPlayer::onMovieHttpErrorAction(int id, const Para& para) {
  logTagged("MVPlayerERROR: MirvoPlayer::onMovieHttpErrorAction(%d) enter, suberr: %d", id,
            para.ext2);
  if (isStopped(__func__)) return;
  // A failing first slice is not reported to the application, since the movie can take over at
  // once.
  if (id == mFirstSliceId) {
    logInfo("first slice http error, switch to movie !");
    return abandonFirstSlice();
  }
  Para message = httpErrorMessage(para.ext2);
  if (const auto info = getCorvaPlayerInstanceInfo(id, kKeyTraceAtLoading)) {
    // Only time-outs are refined by the phase; a plain HTTP error keeps its own code. A loading
    // time-out in phase 2, for instance, ends up as 33921.
    if (message.msg != MEDIA_INFO_MOVIE_HTTP_ERROR) {
      message.ext1 =
          codeOfPhase(message.ext1, message.msg == MEDIA_INFO_LOADING_TIMEOUT, info->urlType);
    }
    message.str = info->context;
    logTagged("tpContext:%s", message.str.c_str());
  }
  logInfo(
      "KKKK, MirvoPlayer::onMovieHttpErrorAction, id (%d), mCurPlayerId (%d), mAdjectiveId (%d)",
      id, sessionLogId(), mAdjective.mAdjectiveId);
  if (id == mAdjective.mAdjectiveId) {
    // The codes are dropped and only the trace text is kept. The movie is brought back before the
    // failure is posted.
    message = {.msg = MEDIA_INFO_ADJECTIVE_FAILED, .ext1 = 0, .ext2 = 0, .str = message.str};
    returnToMovie(id);
  }
  postMsg(message);
}

// An adjective video has failed, perhaps after it had taken over from the live stream.
void MirvoPlayer::returnToMovie(int failedId) {
  // Only a video that had taken over needs the movie restarted. mCurPlayerId changes first, so
  // that activateShown below picks the movie.
  if (mCurPlayerId == failedId) {
    mCurPlayerId = mMovieId;
    startPlayer(mMovieId);
  }
  activateShown();
  sendSeiStartCheck(false);
}

// A time-out is told by whether the viewer has seen the movie yet, whatever the cache calls it.
Para MirvoPlayer::httpErrorMessage(int error) {
  const int kind = kindOf(mCurPlayerId);
  const bool playing = mState >= MIRVOPLAYER_STATE_PLAYING;
  if (error == kConnectTimeout || error == kSchedulerConnectTimeout) {
    const bool begun = kind == kItemMovie || (kind == kItemMidAd && !mMidAd.mMidADFirstMode);
    if (playing && begun) return {MEDIA_INFO_LOADING_TIMEOUT, kReadTimeout};
    return {MEDIA_INFO_PREPARE_TIMEOUT, error};
  }
  if (error == kReadTimeout || error == kSchedulerReadTimeout) {
    // During a mid ad, in mid-ad-first mode or without a known current item, a read time-out
    // remains one of loading even before anything plays.
    const bool beginning = kind != kItemNone && kind != kItemMidAd && !mMidAd.mMidADFirstMode;
    if (!playing && beginning) return {MEDIA_INFO_PREPARE_TIMEOUT, kConnectTimeout};
    return {MEDIA_INFO_LOADING_TIMEOUT, error};
  }
  return {MEDIA_INFO_MOVIE_HTTP_ERROR, error, mReports.mHttpErrorDetail};
}

}  // namespace MirvoPlayerNS
