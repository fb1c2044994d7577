// The items of a viewing: where they come from, how they are found, and the step to the next.

#include <algorithm>

#include "player/session/base/session_utils.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/playlist/playlist_parser.h"

namespace MirvoPlayerNS {
namespace {

// Takes the kind of the item that was to start, not of the one being left. Post-rolls share the
// codes of the pre-rolls, and movie, first slice and an unknown id end in
// MEDIA_INFO_PREPARE_ERROR.
int activationError(int kind) {
  switch (kind) {
    case kItemPreAd:
    case kItemPostAd:
      return MEDIA_INFO_PRE_AD_ERROR;
    case kItemPreVipAd:
    case kItemPostVipAd:
      return MEDIA_INFO_PRE_VIP_AD_ERROR;
    case kItemMidAd:
      return MEDIA_INFO_MID_AD_DATA_ERROR;
    default:
      return MEDIA_INFO_PREPARE_ERROR;
  }
}

}  // namespace

// 1 for a cached source that is there already, 0 for one that was added, else -1.
int MirvoPlayer::handleUrl(const char* url, int liveType, bool isCached) {
  logInfo("MirvoPlayer::handleUrl enter, liveType:%d, iscached:%d\n", liveType, isCached);
  PlaylistItems items;
  // A playlist text can give many items, a bare address exactly one movie; from here on both are
  // treated alike.
  if (PlaylistParser::isPlaylistText(url)) {
    logDebug("mirvo playlist");
    PlaylistParser::ParseMirvoPlayList(url, items, false, liveType);
  } else {
    items.push_back(movieOfUrl(url, liveType));
  }
  // For a source that is played now, -1 does not mean failure: the items are in their places and
  // setDataSource ignores the result.
  if (!isCached) {
    sortItems(std::move(items));
    return -1;
  }
  // The parser appends the movie after everything else, so looking at the last item is enough. A
  // text with advertisements but no movie ends here. Of the items of a cached source only the
  // movie is kept.
  if (items.empty() || items.back().type != kItemMovie) return -1;
  if (!makeRoomForCachedMovie(url)) return 1;
  items.back().type = kItemCachedMovie;
  mCachedMoviePlayItems.push_back(std::move(items.back()));
  return 0;
}

// Builds for a bare address what the parser builds for a playlist. The URL is cleaned of the
// netcache parameter before describeUrl sees it, so scheme and stream type belong to the address
// that is kept.
PlaylistItemInfo MirvoPlayer::movieOfUrl(const char* url, int liveType) {
  constexpr std::string_view kQuality = "&currentQuality=";
  Item movie;
  PlaylistParser::describeUrl(PlaylistParser::withoutDisableNetcache(url), movie);
  logInfo("not mirvo playlist: %s", movie.url.c_str());
  movie.type = kItemMovie;
  movie.index = 0;
  movie.liveType = liveType;
  // The number is not used here. As in the parser, the counter moves on once per item before the
  // URL is encoded.
  PlaylistParser::nextItemSerial();
  if (const size_t at = movie.url.find(kQuality); at == std::string::npos) {
    // For "&currentQuality=hd2" the value starts with "hd", and the 2 behind it becomes movie.hd.
    // A value without "hd" leaves hd at -1.
    logTagged("url %s don't have currentQuality", movie.url.c_str());
  } else if (const auto value = movie.url.substr(at + kQuality.size()); value.starts_with("hd")) {
    scanInts(value.substr(2), "", {&movie.hd});
  }
  // Without an address targetUrl stays empty as well.
  if (movie.url.empty()) return movie;
  // The quality goes into the target of an HLS stream only; other streams get -1 even when the
  // address named one.
  movie.targetUrl =
      PlaylistParser::EncodeMvsScheme(movie.url, false, movie.scheme, movie.streamType, liveType,
                                      movie.streamType == kStreamHls ? movie.hd : -1);
  return movie;
}

// Advertisements are appended in the order of the text, behind whatever the lists hold already, so
// the previous viewing must have ended first. Movie and first slice have one place each, where a
// later item replaces an earlier one. Kinds that appear in neither are dropped.
void MirvoPlayer::sortItems(PlaylistItems items) {
  const std::pair<int, PlaylistItems*> lists[] = {{kItemPreAd, &mPreADItems},
                                                  {kItemPreVipAd, &mPreVipADItems},
                                                  {kItemMidAd, &mMidADItems},
                                                  {kItemPostAd, &mPostADItems},
                                                  {kItemPostVipAd, &mPostVipADItems}};
  for (const Item& item : items) {
    if (item.type == kItemMovie) mMoviePlayItem = item;
    if (item.type == kItemFirstSlice) mFirstSlicePlayItem = item;
    // A break that was set first is complete; an item without a player would never end it.
    if (item.type == kItemMidAd && mMidAd.mMidADFirstMode) continue;
    for (const auto& [type, list] : lists) {
      if (item.type == type) list->push_back(item);
    }
  }
}

// The pointer leads into a member or a vector of this object. It is good only until that list
// grows or is cleared, so don't keep it across such a change.
PlaylistItemInfo* MirvoPlayer::getPlaylistItemByID(int id) {
  logVerbose("enter MirvoPlayer::getPlaylistItemByID: id(%d),movieid(%d)", id, mMovieId);
  // Items without a player carry -1, so a search for -1 would find the first of those instead of
  // nothing.
  if (id < 0) return nullptr;
  const auto inList = [id](PlaylistItems& items) {
    const auto found = std::ranges::find(items, id, &Item::playerid);
    return found == items.end() ? nullptr : &*found;
  };
  // The order is the precedence: the first entry that isn't null wins. Movie and first slice are
  // matched through mMovieId and mFirstSliceId, so they are found only after those have been set.
  const std::pair<const char*, Item*> candidates[] = {
      {"Movie", id == mMovieId ? &mMoviePlayItem : nullptr},
      {"FirstSlice", id == mFirstSliceId ? &mFirstSlicePlayItem : nullptr},
      {"SwitchMovie", id == mSwitchPlayItem.playerid ? &mSwitchPlayItem : nullptr},
      {"cached movie", inList(mCachedMoviePlayItems)},
      {"PreAD", inList(mPreADItems)},
      {"PreVipAD", inList(mPreVipADItems)},
      {"MidAD", inList(mMidADItems)},
      {"BackupAD", id == mBackupADPlayItem.playerid ? &mBackupADPlayItem : nullptr},
      {"PostAD", inList(mPostADItems)},
      {"PostVipAD", inList(mPostVipADItems)},
  };
  for (const auto& [name, item] : candidates) {
    if (!item) continue;
    logVerbose("MirvoPlayer::getPlaylistItemByID %s", name);
    return item;
  }
  return nullptr;
}

int MirvoPlayer::kindOf(int id) {
  const Item* item = getPlaylistItemByID(id);
  return item ? item->type : kItemNone;
}

// Leaves the current item for nextId, where -1 asks the core player for the successor. True means
// that the step was made or the playlist has ended; false means that no next item was started
// here.
bool MirvoPlayer::nextDataSource(int nextId) {
  const int oldId = mCurPlayerId;
  if (nextId == -1) nextId = mCorvaPlayer->getNextDataSourceId();
  logTagged("MirvoPlayer::nextDataSource Old id %d, next id %d", oldId, nextId);
  // The player that is left will never end its loading.
  if (mLoading.mIsLoading && nextId >= 0) buffering_end(oldId);
  // Stands before the test for a negative id, since the last item of a break may have no
  // successor. The switch is left to the handler of kOnCompleted. back() needs a list with items,
  // so isPlayingMidAD must not be set without them.
  if (mMidAd.isPlayingMidAD && oldId == mMidADItems.back().playerid) {
    logInfo("Switch to movie(%d) from last mid ad(%d)", mMovieId, oldId);
    handleEvent({oldId, kOnCompleted});
    return false;
  }
  if (nextId < 0) return false;
  // A post-roll whose successor is the movie was the last one: the film has been played already,
  // so the viewing ends instead of starting it again.
  if (nextId == mMovieId && (kindOf(oldId) == kItemPostAd || kindOf(oldId) == kItemPostVipAd)) {
    finishPlaylist();
    return true;
  }
  if (const int result = mCorvaPlayer->activeDataSource(nextId); result != PLAYER_OK) {
    logTagged("MirvoPlayer::nextDataSource activeDataSource(%d) failed %d, return.", nextId,
              result);
    // mCurPlayerId still names the old item here; the error code is chosen by the item that
    // refused.
    post(activationError(kindOf(nextId)), kActivationRefused);
    mState = MIRVOPLAYER_STATE_ERROR;
    return false;
  }
  // A film that was interrupted by a break continues through resumeMovie and skips
  // prepareNextItem.
  if (mMidAd.isPlayingMidAD && nextId == mMovieId) {
    resumeMovie();
    return true;
  }
  prepareNextItem(nextId);
  // Counterpart of finishSetUp, which starts the reports itself only if there are no pre-rolls.
  if (nextId == mMovieId) startPeriodicReports();
  return true;
}

// The movie got its buffer times in initMovieDataSource, so they are set here for the other items
// only, with -1 for no quality.
void MirvoPlayer::prepareNextItem(int id) {
  if (id == mMovieId) {
    mSettings.mAudioMute = false;
    mStart.mMovie_prepare_start_time = getNowTimeMS();
  } else {
    setLoadingBufferTime(id, -1);
    mStart.mAD_prepare_start_time = getNowTimeMS();
  }
  // A refusal is logged and goes no further here; the item becomes the current one either way.
  if (const int result = mCorvaPlayer->prepareAsync(id); result != PLAYER_OK) {
    logTagged("MirvoPlayer::nextDataSource prepareAsync(%d) failed %d", id, result);
  }
  watchPreparation(id);
  mState = MIRVOPLAYER_STATE_PREPARING;
  mCurPlayerId = id;
}

}  // namespace MirvoPlayerNS
