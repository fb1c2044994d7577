// What all kinds of advertisement share.

#include <algorithm>

#include "common/osal/saturated.h"
#include "player/session/controller/ads/ad_kind.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/item_options.h"

namespace MirvoPlayerNS {

// Keeps what the kinds of advertisement have in common: a table row per type with its list,
// duration total, notification codes and handlers, and the steps those handlers share.
// registerAdActions looks up the row and binds a player's events to it, so that a first frame
// reaches the kind's start handler and a completion its end handler. Start handlers use
// countDownAd and destroyEarlierAds, end handlers use postAdEnd. skipAd leaves an advertisement
// early and picks the same successor through itemAfterAd, unless it is told to go straight to the
// movie.
const MirvoPlayer::AdKind& MirvoPlayer::adKind(int type) {
  using P = MirvoPlayer;
  // Static, because callers keep references to a row inside event handlers that run long after
  // this call. The values stand in the order of AdKind's fields. The search result is dereferenced
  // directly, so `type` has to be one of the five listed here.
  static constexpr AdKind kKinds[] = {
      {kItemPreAd, "pre", &P::mPreADItems, &AdMembers::mPreADTotalDuration, MEDIA_INFO_PRE_AD_START,
       MEDIA_INFO_PRE_AD_END, &P::onPreADStartAction, &P::onPreADCompleteAction, nullptr,
       &P::onPreADPrepareTimeoutCheckAction},
      {kItemPreVipAd, "pre", &P::mPreVipADItems, &AdMembers::mPreVipADTotalDuration,
       MEDIA_INFO_PRE_VIP_AD_START, MEDIA_INFO_PRE_VIP_AD_END, &P::onPreVipADStartAction,
       &P::onPreVipADCompleteAction, nullptr, &P::onPreVipADPrepareTimeoutCheckAction},
      {kItemMidAd, "mid", &P::mMidADItems, &AdMembers::mMidADTotalDuration, MEDIA_INFO_MID_AD_START,
       MEDIA_INFO_MID_AD_END, &P::onMidADStartAction, &P::onMidADCompleteAction,
       &P::onMidADPreparedAction, &P::onMidADPrepareTimeoutCheckAction},
      {kItemPostAd, "post", &P::mPostADItems, &AdMembers::mPostADTotalDuration,
       MEDIA_INFO_POST_AD_START, MEDIA_INFO_POST_AD_END, &P::onPostADStartAction,
       &P::onPostADCompleteAction, &P::onPostADPreparedAction, nullptr},
      {kItemPostVipAd, "post", &P::mPostVipADItems, &AdMembers::mPostVipADTotalDuration,
       MEDIA_INFO_POST_VIP_AD_START, MEDIA_INFO_POST_VIP_AD_END, &P::onPostVipADStartAction,
       &P::onPostVipADCompleteAction, &P::onPostVipADPreparedAction, nullptr},
  };
  return *std::ranges::find(kKinds, type, &AdKind::type);
}

// An action never outlives its list: the players of a list are given up before it is emptied.
void MirvoPlayer::registerAdActions(int type, int id, int oldId, int index) {
  const AdKind& kind = adKind(type);
  // The duration is copied now, so the item must already stand in its list at `index` when its
  // actions are registered.
  const AdStart start{id, oldId, index, (this->*kind.items)[index].firstDuration(), kind.startCode};
  on(id, kOnFirstFrame, [this, &kind, start](Para& para) { (this->*kind.onStart)(start, para); });
  on(id, kOnCompleted, [this, &kind, id, index](Para&) { (this->*kind.onComplete)(id, index); });
  on(id, kOnHttpError, [this, id](Para& para) { onADHttpErrorAction(id, para); });
  if (kind.onPrepared)
    on(id, kOnPrepared, [this, &kind, id, index](Para&) { (this->*kind.onPrepared)(id, index); });
  if (!kind.onPrepareStarted) return;
  on(id, kOnPrepareStarted, [this, &kind, id](Para&) { (this->*kind.onPrepareStarted)(id); });
  on(
      id, kOnSeekComplete, [this, id](Para&) { onSeekCompleteAction(id); },
      MessageDispatcher::kPersistent);
}

// The active player knows its length better than the playlist.
void MirvoPlayer::countDownAd(const AdKind& kind, const AdStart& start) {
  // A reference into mAds, so the subtraction below stays for the advertisements that follow. With
  // mid-ads of 15 and 30 seconds the total is 45; when the first starts and its player reports
  // 15200 ms, `seconds` is 15, the total drops to 30, and the count-down gets 15 with 30 to come.
  int& total = mAds.*kind.totalDuration;
  int64_t ms = 0;
  if (total > 0 || kind.type == kItemPreVipAd) mCorvaPlayer->getDuration(&ms);
  // The playlist's duration is the fallback when the player was not asked or left `ms` at 0.
  const int seconds = ms > 0 ? Saturated(ms / 1000) : start.duration;
  total = Saturated(int64_t{total} - seconds);
  logInfo("%s ad start, total: %d, duration: %d, ext_duration: %d", kind.name, total, seconds,
          start.duration);
  startCountDown({start.id, seconds, total});
  mState = MIRVOPLAYER_STATE_PLAYING;
}

// The one before may have been replaced by a backup since its id was bound.
void MirvoPlayer::destroyEarlierAds(const AdKind& kind, const AdStart& start) {
  destroyPlayer(start.oldId);
  for (int i = 0; i < start.index; ++i) destroyPlayer((this->*kind.items)[i].playerid);
}

// The playing buffer time has to be stored before bufferTimeList, which builds the parameter from
// mSettings. Both settings are the session's own, so they stay changed after the preload.
void MirvoPlayer::preloadAd(const Item& ad) {
  logInfo("PreLoad next video %d, current %d", ad.playerid, sessionLogId());
  selectMaxBufferDuration(ad.hd);
  mSettings.mBufferTimePlaying = playingBufferTime(mSettings, ad.hd);
  const Param bufferTimes = bufferTimeList(mSettings);
  mCorvaPlayer->PreloadDataSource(ad.playerid, &bufferTimes);
}

// The income is filled into the message before it is posted. Cancelling the position event stops
// the count-down updates of the advertisement that ended.
void MirvoPlayer::postAdEnd(const AdKind& kind, int id, int index) {
  Para para{kind.endCode, index};
  fillAdIncome(id, para);
  postMsg(para);
  mADCurPosUpdateEvent.cancel();
}

// Only reports: the error code arrives in `ext2` and leaves as `ext1`, and neither the state nor
// the current item changes here.
void MirvoPlayer::onADHttpErrorAction(int id, const Para& para) {
  logTagged("MVPlayerERROR: MirvoPlayer::onADHttpErrorAction(%d) enter, suberr: %d", id, para.ext2);
  if (isStopped(__func__)) return;
  const std::string context = traceContext(id, kKeyTraceAtLoading);
  logInfo("MirvoPlayer::onADHttpErrorAction tpContext %s", context.c_str());
  reportError(id, {.msg = MEDIA_INFO_AD_HTTP_ERROR, .ext1 = para.ext2, .str = context});
}

// -1 after the last post-ad. The facade's own order would lead into a first slice or a cached
// movie.
int MirvoPlayer::itemAfterAd(int id) {
  // The item is dereferenced at once, so `id` must belong to an item that is still listed.
  const Item& ad = *getPlaylistItemByID(id);
  if (ad.type != kItemPostAd && ad.type != kItemPostVipAd)
    return getPlaylistItemByID(ad.nextId) ? ad.nextId : mMovieId;  // the movie may have a new id
  // With two ordinary post-ads and one for members, the first leads to the second, the second to
  // the members' one, and that to -1.
  const PlaylistItems& ads = this->*adKind(ad.type).items;
  if (ad.index + 1 < std::ssize(ads)) return ads[ad.index + 1].playerid;
  return ad.type == kItemPostAd && !mPostVipADItems.empty() ? mPostVipADItems.front().playerid : -1;
}

int MirvoPlayer::skipAd(int count) {
  const OperationLock lock(*this);
  const int id = mCurPlayerId;
  logTagged("MirvoPlayer::skipAd enter, count %d, curid %d", count, id);
  // Cleared ahead of the early returns, so that the session stops waiting even when there is
  // nothing to skip.
  mAds.mAdInteractPending = false;
  if (lacksCore(__func__) || isStopped(__func__) || id == mMovieId) return 0;
  const Item* ad = getPlaylistItemByID(id);
  const bool isAd = ad && PlaylistParser::PlaylistItemIsAD(ad);
  // A count of -1 jumps to the movie; any other value moves on by one item. The exception follows:
  // from an ordinary pre-ad, -1 still leads to the first of the mPreVipADItems if there are some.
  int next = isAd && count != -1 ? itemAfterAd(id) : mMovieId;
  if (count == -1 && kindOf(id) == kItemPreAd && !mPreVipADItems.empty())
    next = mPreVipADItems.front().playerid;
  // A break that comes first is on screen before it is confirmed, and may have failed there.
  if (kindOf(id) == kItemMidAd) mMidAd.isPlayingMidAD = true;
  // A replacement that is still being prepared, and its watch, must not outlast the advertisement
  // it was meant for.
  resetBackupADItem();
  mADCurPosUpdateEvent.cancel();
  mCorvaPlayer->pause(id);
  if (next >= 0) {
    nextDataSource(next);
  } else {
    // Nothing follows, so the completion is raised by hand. After the last post-ad this takes the
    // path of a natural end, through completePostAd to finishPlaylist.
    handleEvent({id, kOnCompleted});
  }
  // What it still reports, a late "prepared" or an error, is of no concern any more.
  if (isAd && id != mCurPlayerId) destroyPlayer(id);
  logInfo("MirvoPlayer::skipAd exit, curid %d", sessionLogId());
  return 0;
}

}  // namespace MirvoPlayerNS
