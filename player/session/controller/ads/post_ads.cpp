// The advertisements after the movie: the ordinary ones, then those for members.

#include <algorithm>

#include "common/osal/saturated.h"
#include "player/session/controller/ads/ad_kind.h"
#include "player/session/playlist/playlist_parser.h"

namespace MirvoPlayerNS {

// Collects the advertisements that follow the movie and plays them one after the other. addPostAD
// gives each a player and appends it to the ordinary list or the members' list; playPostAD
// prepares the first. From there events drive the sequence: prepared shows it, the first frame
// leads to startPostAd, the completion to completePostAd. itemAfterAd supplies the order, and its
// -1 finishes the playlist. The movie's player is destroyed at the first frame of a post-ad, so
// there is no way back to it.
int MirvoPlayer::addPostAD(const char* url, int startTime, bool isVip, double seconds) {
  if (!url) return -1;
  const OperationLock lock(*this);
  if (lacksCore(__func__)) return 0;
  return isVip ? addPostVipADUrl(url, startTime, seconds) : addPostADUrl(url, startTime, seconds);
}

int MirvoPlayer::addPostADUrl(const char* url, int startTime, double seconds) {
  logInfo("MirvoPlayer::addPostADUrl, url %s", url);
  appendPostAd(kItemPostAd, url, startTime, seconds);
  return 0;
}

int MirvoPlayer::addPostVipADUrl(const char* url, int startTime, double seconds) {
  logInfo("MirvoPlayer::addPostVipADUrl, url %s", url);
  appendPostAd(kItemPostVipAd, url, startTime, seconds);
  return 0;
}

// One that the facade refuses is left out, so that the others still play and the viewing ends.
void MirvoPlayer::appendPostAd(int type, const char* url, int startTime, double seconds) {
  const AdKind& kind = adKind(type);
  PlaylistItems& ads = this->*kind.items;
  Item ad;
  PlaylistParser::describeUrl(url, ad);
  ad.type = type;
  // Taken before the item is appended, so it equals its later position, and a refused one leaves
  // no gap in the numbering.
  ad.index = static_cast<int>(ads.size());
  // For the first in a list this is the movie. It is passed on as `oldId`, so that player is
  // destroyed when the advertisement starts, unlike with a mid-ad.
  ad.prevId = ads.empty() ? mMovieId : ads.back().playerid;
  ad.startTime = startTime;
  // Capped before the conversion, because converting a double beyond the range of the integer is
  // undefined. 12.9 becomes 12; zero, negative values and NaN become 0.
  ad.durations = {seconds > 0 ? static_cast<int32_t>(std::min<double>(seconds, INT32_MAX)) : 0};
  ad.hardwareDecode = mMoviePlayItem.hardwareDecode;
  ad.aacHardwareDecode = mMoviePlayItem.aacHardwareDecode;
  ad.renderUseNewMetal = mMoviePlayItem.renderUseNewMetal;
  // The members' advertisements keep their plain url, the ordinary ones get an encoded one.
  ad.targetUrl = type == kItemPostVipAd
                     ? ad.url
                     : PlaylistParser::EncodeMvsScheme(ad.url, true, ad.scheme, ad.streamType, 0);
  logInfo("encoded_url:%s", ad.targetUrl.c_str());
  if (addItemPlayer(ad) < 0) return;
  ads.push_back(ad);
  mAds.*kind.totalDuration = Saturated(int64_t{mAds.*kind.totalDuration} + ad.firstDuration());
  // Must follow push_back, since registerAdActions reads the duration from the list at this index.
  registerAdActions(type, ad.playerid, ad.prevId, ad.index);
  logInfo("MirvoPlayer::addPostADUrl exit");
}

// Ordinary post-ads come before those for members; -1 means that there are none of either.
int MirvoPlayer::firstPostAdId() const {
  if (!mPostADItems.empty()) return mPostADItems.front().playerid;
  return mPostVipADItems.empty() ? -1 : mPostVipADItems.front().playerid;
}

int MirvoPlayer::playPostAD() {
  const OperationLock lock(*this);
  logInfo("MirvoPlayer::playPostAD enter, state:%d", mState);
  const int id = firstPostAdId();
  if (id < 0) {
    logTagged("MirvoPlayer::playPostAD has empty play items");
    return -1;
  }
  // The movie's completion has begun them already.
  if (const int kind = kindOf(mCurPlayerId); kind == kItemPostAd || kind == kItemPostVipAd)
    return 0;
  // The comparison with -1 matters when no movie is set: both ids are then -1 and would look
  // equal.
  if (mCurPlayerId != -1 && mCurPlayerId == mMovieId) {
    mCorvaPlayer->pause(mMovieId);
    mCurPosUpdateEvent.cancel();
  }
  mCurPlayerId = id;
  activate(id, __func__);
  setLoadingBufferTime(id, -1);
  mState = MIRVOPLAYER_STATE_PREPARING;  // also for a movie that was paused
  // The current item, the active player and the state are set beforehand, so that the prepared
  // event meets a session that has already moved on from the movie.
  mCorvaPlayer->prepareAsync(id);
  return 0;
}

void MirvoPlayer::onPostADPreparedAction(int id, int index) {
  logInfo("MirvoPlayer::onPostADPreparedAction enter, index (%d), playerid (%d)", index, id);
  if (!isStopped(__func__)) showPreparedAd(id, __func__);
}

void MirvoPlayer::onPostVipADPreparedAction(int id, int index) {
  onPostADPreparedAction(id, index);
}

void MirvoPlayer::onPostADStartAction(const AdStart& start, const Para&) {
  if (!isStopped(__func__)) startPostAd(adKind(kItemPostAd), start);
}

void MirvoPlayer::onPostVipADStartAction(const AdStart& start, const Para&) {
  if (!isStopped(__func__)) startPostAd(adKind(kItemPostVipAd), start);
}

// Runs at the first frame. `start.index` counts within one list, so it also picks the report's
// item from the list of this kind.
void MirvoPlayer::startPostAd(const AdKind& kind, const AdStart& start) {
  logInfo("MirvoPlayer::onPostADStartAction id %d, index %d", start.id, start.index);
  const std::string report = adStatistics("videoCodec=", (this->*kind.items)[start.index]);
  logInfo("onPostADStartAction, id:%d, str:%s", start.id, report.c_str());
  tell(start.code, start.index, 0, report);
  destroyEarlierAds(kind, start);
  destroyPlayer(mMovieId);
  // The index restarts in the members' list, so the first of those clears the alignment as well.
  if (start.index == 0) mAds.mCountDownAlignment = 0;
  logInfo("MirvoPlayer::onPostADStartAction mADCurPosUpdateEvent %s",
          mADCurPosUpdateEvent.pending() ? "NOT NULL" : "NULL");
  countDownAd(kind, start);
  // The last ordinary post-ad preloads the first one for members. After the very last, itemAfterAd
  // gives -1 and there is no item to preload.
  if (const Item* next = getPlaylistItemByID(itemAfterAd(start.id))) preloadAd(*next);
}

void MirvoPlayer::onPostADCompleteAction(int id, int index) {
  if (!isStopped(__func__)) completePostAd(adKind(kItemPostAd), id, index);
}

void MirvoPlayer::onPostVipADCompleteAction(int id, int index) {
  if (!isStopped(__func__)) completePostAd(adKind(kItemPostVipAd), id, index);
}

// The end is announced before the successor is chosen, so the listener gets it ahead of whatever
// the next item or finishPlaylist reports.
void MirvoPlayer::completePostAd(const AdKind& kind, int id, int index) {
  logInfo("MirvoPlayer::onPostADCompleteAction enter, index (%d), playerid %d", index, id);
  postAdEnd(kind, id, index);
  const int next = itemAfterAd(id);
  if (next < 0) return finishPlaylist();
  nextDataSource(next);
}

}  // namespace MirvoPlayerNS
