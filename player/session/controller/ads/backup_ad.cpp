// Another advertisement takes over from the pre-ad or mid-ad that is playing.

#include <utility>

#include "common/osal/saturated.h"
#include "player/session/controller/ads/ad_kind.h"
#include "player/session/playlist/playlist_parser.h"

namespace MirvoPlayerNS {

// Swaps the advertisement on screen for another one while keeping its place in the sequence.
// playBackupAD pauses the current one, notes how far the count has come, and prepares a player for
// mBackupADPlayItem. Until the first frame of the backup the interrupted item stays listed and
// current; then onBackupADStartAction puts the backup into its slot and destroys the old player.
// If the backup gets no player or takes too long to prepare, resumeInterruptedAd drops it and
// starts the paused one again. There is one mBackupADPlayItem, so each accepted request first
// gives up an earlier candidate.
int MirvoPlayer::playBackupAD(const char* url, int seconds) {
  logInfo("MirvoPLayer::playBackupAD enter, duration:%d, url:%s", seconds, orEmpty(url));
  const OperationLock lock(*this);
  if (!url || isReleasing(__func__)) return -1;
  if (lacksCore(__func__)) return 0;
  if (const int kind = kindOf(mCurPlayerId); kind != kItemPreAd && kind != kItemMidAd) {
    logTagged("wrong player type: %d", kind);
    return -1;
  }
  // Refers to the element in its list, not to a copy; registerBackupActions relies on its address.
  const Item& interrupted = *getPlaylistItemByID(mCurPlayerId);
  resetBackupADItem();
  mCorvaPlayer->pause(mCurPlayerId);
  mADCurPosUpdateEvent.cancel();
  int startCount = 0;
  if (const auto position = positionOf(-1)) {
    logInfo("MirvoPlayer::playBackupAD, getCurrentPosition %" PRId64
            ", previous count down alignment %d",
            *position, mAds.mCountDownAlignment);
    // Milliseconds become whole seconds and add to what earlier replacements left. At 7400 ms with
    // an alignment of 5 this gives 7 + 5 = 12. Without a position the count starts again from 0.
    startCount = Saturated(*position / 1000 + mAds.mCountDownAlignment);
  }

  Item& backup = mBackupADPlayItem;
  PlaylistParser::describeUrl(url, backup);
  backup.targetUrl =
      PlaylistParser::EncodeMvsScheme(backup.url, false, backup.scheme, backup.streamType, 0);
  logInfo("encoded url:%s", backup.targetUrl.c_str());
  backup.durations = {seconds};
  // Index, type and neighbours come from the interrupted item, so that lookups such as itemAfterAd
  // lead to the same successor once the backup sits in the list.
  backup.index = interrupted.index;
  backup.type = interrupted.type;
  backup.prevId = interrupted.prevId;
  backup.nextId = interrupted.nextId;
  backup.hardwareDecode = interrupted.hardwareDecode;
  backup.aacHardwareDecode = interrupted.aacHardwareDecode;
  // No actions are bound yet at this point, but the interrupted advertisement is already paused
  // and without its position event, hence the resume before returning.
  if (const int id = addItemPlayer(backup); id < 0) {
    logTagged("addDataSource failed, %d", id);
    resumeInterruptedAd();
    return -1;
  }
  // Bound before prepareAsync, so that the events of the preparation find their handlers.
  registerBackupActions(interrupted, startCount);
  mCorvaPlayer->prepareAsync(backup.playerid);
  watchPreparation(backup.playerid);
  mState = MIRVOPLAYER_STATE_PREPARING;
  logInfo("MirvoPlayer::playBackupAD exit");
  return 0;
}

// It ends as the interrupted one would have.
void MirvoPlayer::registerBackupActions(const Item& interrupted, int startCount) {
  const AdKind& kind = adKind(interrupted.type);
  const int id = mBackupADPlayItem.playerid;
  // The position is the distance from the start of the list, so `interrupted` must be an element
  // of that very list. The third element gives 2.
  const int index = static_cast<int>(&interrupted - (this->*kind.items).data());
  const AdStart start{id, interrupted.playerid, index, mBackupADPlayItem.firstDuration(),
                      kind.startCode};
  registerAdActions(kind.type, id, -1, index);
  registerPrepared(id, false, nullptr, mBackupADPrepareTimeoutCheckEvent);
  // The first frame needs an action of its own: the backup is not in the list yet, and the start
  // action of a mid-ad, for one, would report the interrupted item it finds at this index.
  on(id, kOnFirstFrame,
     [this, start, startCount](Para&) { onBackupADStartAction(start, startCount); });
  on(id, kOnPrepareStarted, [this, id](Para&) { onBackupADPrepareTimeoutCheckAction(id); });
}

void MirvoPlayer::onBackupADStartAction(const AdStart& start, int startCount) {
  logInfo("MirvoPlayer::onBackupADStartAction id %d, oldId %d, index %d, start_count %d", start.id,
          start.oldId, start.index, startCount);
  if (isStopped(__func__)) return;
  Item* interrupted = getPlaylistItemByID(start.oldId);
  // It ended just as it was paused, and the viewing has moved on.
  if (!interrupted || start.oldId != mCurPlayerId) return resetBackupADItem();
  tell(start.code, start.index, 0);
  logInfo("backup ad start, duration: %d, ext_duration: %d", start.duration, start.duration);
  if (mLoading.mIsLoading) buffering_end(start.oldId);
  // Stored only now, so a backup that fails leaves the alignment of the interrupted advertisement
  // as it was.
  mAds.mCountDownAlignment = startCount;
  // The total is not reduced again, since the interrupted advertisement was taken off when it
  // started. If 30 seconds were to follow it, a backup of 10 seconds counts down 10 with the same
  // 30 behind it.
  startCountDown({start.id, start.duration, mAds.*adKind(interrupted->type).totalDuration});
  mState = MIRVOPLAYER_STATE_PLAYING;
  mCurPlayerId = start.id;
  activate(start.id, __func__);
  // The old player goes only after the backup is current and active. The exchange below then
  // leaves a fresh item in mBackupADPlayItem; otherwise the next resetBackupADItem would destroy
  // the player that is now on screen.
  destroyPlayer(start.oldId);
  *interrupted = std::exchange(mBackupADPlayItem, {});
}

void MirvoPlayer::onBackupADPrepareTimeoutCheckAction(int id) {
  if (isStopped(__func__)) return;
  mBackupADPrepareTimeoutCheckEvent.start([this, id] { onBackupADPrepareTimeoutCheckEvent(id); });
}

void MirvoPlayer::onBackupADPrepareTimeoutCheckEvent(int id) {
  PrepareWatch& watch = mBackupADPrepareTimeoutCheckEvent;
  const int limit = prepareLimit(id);
  logInfo(
      "MirvoPlayer::onBackupADPrepareTimeoutCheckEvent enter, id:%d/%d, state:%d, prepareTime "
      "%d/%d",
      id, sessionLogId(), mState, watch.elapsedUs(), limit);
  // A true result means that the limit has passed. Otherwise the watch is armed for another round
  // as long as the session runs, and the limit is asked for anew each time.
  if (watch.tick(limit)) {
    logTagged("MVPlayerERROR: backup ad prepare timeout, id:%d, time:%d/%d", id, watch.elapsedUs(),
              limit);
    return resumeInterruptedAd();
  }
  if (isRunning()) return watch.again();
  logInfo("MirvoPlayer::onBackupADPrepareTimeoutCheckEvent state %d, exit", mState);
}

// Works because mCurPlayerId and the count-down are left alone until the backup's first frame:
// both still describe the paused advertisement.
void MirvoPlayer::resumeInterruptedAd() {
  resetBackupADItem();
  startPlayer(mCurPlayerId);
  mState = MIRVOPLAYER_STATE_PLAYING;
  startCountDown(mAds.countDown);
}

void MirvoPlayer::resetBackupADItem() {
  logInfo("MirvoPlayer::resetBackupADItem enter");
  // The player is destroyed while the item still holds its id, which reset() clears.
  destroyPlayer(mBackupADPlayItem.playerid);
  mBackupADPlayItem.reset();
  mBackupADPrepareTimeoutCheckEvent.cancel();
  logInfo("MirvoPlayer::resetBackupADItem exit");
}

}  // namespace MirvoPlayerNS
