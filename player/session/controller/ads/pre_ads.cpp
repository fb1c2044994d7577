// The advertisements before the movie: the ordinary ones, then those for members.

#include <utility>

#include "common/osal/saturated.h"
#include "player/session/controller/ads/ad_kind.h"

namespace MirvoPlayerNS {
namespace {
// Takes the place of extLoadResult in the report when the ad's scheme is kSchemeLocal, so one
// field covers both cases.
constexpr int kFromLocalFile = 2;
}

// Only the first ad carries start-up times. Later ones pass 0 to startPreAd, as do the members'
// ads.
void MirvoPlayer::onPreADStartAction(const AdStart& start, const Para& para) {
  if (isStopped(__func__)) return;
  int requestMs = 0;
  if (start.index == 0) {
    // One clock reading serves both figures, so they differ only by their starting points.
    const int64_t now = getNowTimeMS();
    requestMs = Saturated(now - mStart.mAD_prepare_start_time);
    post(MEDIA_INFO_RENDER_FIRST_FRAME_DELAY, Saturated(now - mStart.mSetDataSourceTime));
    post(MEDIA_INFO_FIRST_FRAME_AFTER_PREPARE, requestMs);
  }
  startPreAd(adKind(kItemPreAd), start, para, requestMs);
}

void MirvoPlayer::onPreVipADStartAction(const AdStart& start, const Para& para) {
  if (!isStopped(__func__)) startPreAd(adKind(kItemPreVipAd), start, para, 0);
}

void MirvoPlayer::startPreAd(const AdKind& kind, const AdStart& start, const Para& para,
                             int64_t requestMs) {
  // The kind holds pointers to members, which lets one body serve both lists. The index must lie
  // within the chosen list.
  const Item& ad = (this->*kind.items)[start.index];
  // The countdown total goes out once, and not when the first ad is entered part-way.
  if (start.index == 0 && ad.startTime == 0)
    post(MEDIA_INFO_AD_COUNT_DOWN, mAds.*kind.totalDuration);
  const int fromCache = ad.scheme == kSchemeLocal ? kFromLocalFile : ad.extLoadResult;
  ReportText report;
  report.append(para.str).add("cdnUrlReqDuration=", requestMs);
  if (start.index == 0) report.add("HLSInfo=", hlsInfo().unclosed());
  report.append(adStatistics("adVideoCode=", ad)).add("isPlayFromCache=", fromCache);
  tell(start.code, start.index, fromCache, report.str());
  logInfo("pre ad start, extLoadResult:%d, str:%s", fromCache, report.str().c_str());
  countDownAd(kind, start);
  destroyEarlierAds(kind, start);
  // Anything but the movie is preloaded as a further ad. The lines below are reached only when the
  // movie comes next.
  if (const int next = itemAfterAd(start.id); next != mMovieId)
    return preloadAd(*getPlaylistItemByID(next));
  logInfo("PreLoad movie %d, current %d", mMovieId, start.id);
  mCorvaPlayer->PreloadDataSource(mMovieId, nullptr);
}

void MirvoPlayer::onPreADCompleteAction(int id, int index) {
  if (!isStopped(__func__)) completePreAd(adKind(kItemPreAd), id, index);
}

void MirvoPlayer::onPreVipADCompleteAction(int id, int index) {
  if (!isStopped(__func__)) completePreAd(adKind(kItemPreVipAd), id, index);
}

void MirvoPlayer::completePreAd(const AdKind& kind, int id, int index) {
  postAdEnd(kind, id, index);
  // The started mark is moved, not copied, so one startAdInteract holds back one change of source.
  // Without it the next source starts at once.
  mAds.mAdInteractPending = std::exchange(mAds.mAdInteractStarted, false);
  if (!mAds.mAdInteractPending) nextDataSource(itemAfterAd(id));
}

int MirvoPlayer::startAdInteract() {
  const std::scoped_lock lock(mLock);
  mAds.mAdInteractStarted = true;
  return 0;
}

// A film on this machine does not wait for an advertisement from the network.
void MirvoPlayer::onCacheAdCheckEvent() {
  // Copied because destroyPlayer below must still get the ad's player after nextDataSource has
  // run.
  const int id = mCurPlayerId;
  if (isReleasing(__func__) || mState > MIRVOPLAYER_STATE_PREPARED) return;
  // There is nothing to skip when the movie is already current, no player is, or the source is not
  // local.
  if (id == mMovieId || id < 0 || !mSettings.mIsLocalSource) return;
  logInfo("MirvoPlayer::onCacheAdCheckEvent state %d, mMovieId=%d, exit", mState, mMovieId);
  mPreADPrepareTimeoutCheckEvent.cancel();
  mStart.mCacheAdIntercept = true;
  nextDataSource(mMovieId);
  destroyPlayer(id);
  logTagged("MirvoPlayer::onCacheAdCheckEvent skip pre ad, id:%d", id);
}

}  // namespace MirvoPlayerNS
