// Movies that are opened ahead: the next episode, or the next video of an interactive one.

#include <algorithm>

#include "player/session/base/session_utils.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/item_options.h"
#include "player/session/tuning/make_param.h"
#include "player/session/tuning/source_params.h"

namespace MirvoPlayerNS {
namespace {

// What the movie keeps buffered while another source shares the line.
constexpr int64_t kBufferBesidePreloadMs = 10'000;

// A plain address must equal one whole line of the item's url, so any address listed there
// matches. A playlist is compared by its vid. An empty address or vid matches nothing, or else two
// films without a vid would pass for the same.
bool isSameFilm(const PlaylistItemInfo& item, const char* text) {
  if (!PlaylistParser::isPlaylistText(text)) {
    const std::string url = PlaylistParser::withoutDisableNetcache(text);
    return !url.empty() && std::ranges::count(splitText(item.url, '\n'), url) > 0;
  }
  // An address ends with its line, and inside "mvstream://" with a quote.
  const auto vidOf = [](std::string_view source) {
    std::string vid;
    getVidFromUrl(source, vid);
    // Without either mark, find_first_of gives npos and substr keeps the whole text.
    return vid.substr(0, vid.find_first_of("\n\""));
  };
  const std::string vid = vidOf(text);
  const std::string cachedVid = vidOf(item.targetUrl);
  logInfo("url vid:%s, cached vid:%s", vid.c_str(), cachedVid.c_str());
  return !vid.empty() && vid == cachedVid;
}

}  // namespace

int MirvoPlayer::addDataSource(const char* url, const ParamMap& params) {
  logInfo("MirvoPlayer::addDataSource enter url = %s\n", orEmpty(url));
  dumpMap(params);
  // Here and in setAjectiveVideo the lock of the calls is taken before that of the state; the
  // opposite order elsewhere could end in a deadlock.
  const std::scoped_lock apiLock(mApiLock);
  if (!url || !ensureCore("setDataSource")) return -1;
  const std::scoped_lock lock(mLock);
  // Hands the source on to onAddCachedSourceEvent, so a result of 0 does not tell whether it could
  // be opened.
  postCachedSource(url, params, mAdjective.mAdjectiveNextAdded ? kItemAdjective : kItemCachedMovie);
  return 0;
}

int MirvoPlayer::setAjectiveVideo(const char* url, const ParamMap& params, const char* nextUrl,
                                  const ParamMap& nextParams) {
  logInfo("MirvoPlayer::setAjectiveVideo enter url = %s\nnext_url = %s\n", orEmpty(url),
          orEmpty(nextUrl));
  logInfo("param:\n");
  dumpMap(params);
  logInfo("next_param:\n");
  dumpMap(nextParams);
  const std::scoped_lock apiLock(mApiLock);
  if (!url || !ensureCore(__func__)) return -1;
  const std::scoped_lock lock(mLock);
  mAdjective.mLiveSEIInfo = getMapString(params, "LiveSEIInfo");
  // A call without a next address or its parameters keeps those of an earlier call, whereas the
  // text above is replaced each time.
  if (nextUrl) mAdjective.mAdjectiveNextUrl = nextUrl;
  if (!nextParams.empty()) mAdjective.mAdjectiveNextParams = nextParams;
  if (!mAdjective.mLiveSEIInfo.empty()) sendSeiStartCheck(true);
  postCachedSource(url, params, kItemAdjective);
  return 0;
}

void MirvoPlayer::postCachedSource(const std::string& url, const ParamMap& params, int kind) {
  postSource({.ext1 = kind, .str = url, .params = params});
}

int MirvoPlayer::onAddCachedSourceEvent(Para& para) {
  const std::scoped_lock lock(mLock);
  // The session may have been stopped or released between the call and this event, so its state is
  // looked at again under the lock.
  if (mState == MIRVOPLAYER_STATE_END || mState == MIRVOPLAYER_STATE_STOPPING || !mCorvaPlayer) {
    logTagged("%s(%d) Instance released, exit", __func__, __LINE__);
    return 0;
  }
  pullConfigs(para.params);
  if (const int result = handleUrl(para.str.c_str(), liveFlagOf(para.params), true); result != 0) {
    result > 0 ? logTagged("MirvoPlayer::onAddCachedSourceEvent source alread cached, return.")
               : logTagged("CachedMoviePlayItems is empty, return. url:%s", para.str.c_str());
    return 0;
  }
  // handleUrl gave 0, so the new item stands at the back. The reference must not be used after
  // pop_back.
  Item& item = mCachedMoviePlayItems.back();
  // Set before openCachedMovie, which chooses by this type between preparing the video and
  // preloading it.
  if (para.ext1 == kItemAdjective) item.type = kItemAdjective;
  applyDataSourceParams(para.params, item);
  if (item.streamType == kStreamUnknown)
    item.streamType = PlaylistParser::getStreamType(item.targetUrl);
  item.seiInfo = mAdjective.mLiveSEIInfo;

  SourceOptions options;
  setCorvaPlayerHeaders(options, item);
  if (!mSettings.mCachedDataBytes.empty()) {
    logInfo("addDataSource mCachedDataBytes = %s", mSettings.mCachedDataBytes.c_str());
    options.add("preload_size", mSettings.mCachedDataBytes);
  }
  options.add("datasource_url_type", "1");
  calculatePrepareAndLoadTimeout(&item);
  item.playerid = addPlayer(item.targetUrl, options);
  logInfo("Set cached movie datasource mvpl(id:%d,curid:%d) %s ", item.playerid, sessionLogId(),
          item.targetUrl.c_str());
  if (item.playerid < 0) {
    logTagged("addDataSource movie failed, id:%d, return.", item.playerid);
    // An item without a player must not stay, or a later search would find it and promote it.
    mCachedMoviePlayItems.pop_back();
    return 0;
  }
  openCachedMovie(item);
  logInfo("MirvoPlayer::addDataSource end movieId = %d\n", mMovieId);
  return 0;
}

// An adjective video that waits for no text is activated and prepared at once. Others are
// preloaded beside the movie until takeCachedMovie or another path calls for them.
void MirvoPlayer::openCachedMovie(const Item& item) {
  const int id = item.playerid;
  registerPrepared(id, true, nullptr, mMoviePrepareTimeoutCheckEvent);
  registerMovieActions(id);
  // oldId is copied now, since mMoviePlayItem may hold another film when the first frame comes.
  on(id, kOnFirstFrame, [this, id, oldId = mMoviePlayItem.playerid](Para& para) {
    onRealVideoStartAction(id, oldId, para);
  });
  if (item.type == kItemAdjective) {
    logInfo("MirvoPlayer::onAddCachedSourceEvent, pMoviePlayItem->playerid (%d)", id);
    mAdjective.mAdjectiveId = id;
    if (mAdjective.mAdjectiveNextAdded) mAdjective.mAdjectiveNextId = id;
  }
  if (item.type == kItemAdjective && mAdjective.mLiveSEIInfo.empty()) {
    activate(id, __func__);
    setLoadingBufferTime(id, item.hd);
    activateShown();
    prepareAsync_nolock(id);
    return;
  }
  mSettings.mBufferTimePlaying =
      item.feedMode ? mSettings.mFeedBufferTime : playingBufferTime(mSettings, item.hd);
  const Param bufferTimes = bufferTimeList(mSettings);
  // Holds for the time of the preload; takeCachedMovie sets the value to 0 again.
  setParameter(kKeyBufferFullSwitch, makeParam(kBufferBesidePreloadMs));
  mCorvaPlayer->PreloadDataSource(id, &bufferTimes, 0);
}

// False when the source is there already. An adjective video is replaced instead.
bool MirvoPlayer::makeRoomForCachedMovie(const char* url) {
  auto& cached = mCachedMoviePlayItems;
  auto leaving = findCachedMovieItem(url);
  logInfo("handleUrl mCachedCount = %d, curCount = %zu\n", mSettings.mCachedCount, cached.size());
  if (leaving != cached.end()) {
    logInfo("handleUrl found source\n");
    if (leaving->type != kItemAdjective) return false;
  } else if (std::ssize(cached) >= mSettings.mCachedCount) {
    // New items go to the back, so the front one has waited longest. With a limit of 2 and two
    // others cached, it gives way to the new one. With a limit of 0 and an empty list, begin
    // equals end, so nothing is destroyed and the source is still let in.
    leaving = cached.begin();
  }
  if (leaving == cached.end()) return true;
  logInfo("handleUrl delete source %d", leaving->playerid);
  // The player goes first, because its id is read from the item that the next line erases.
  destroyPlayer(leaving->playerid);
  cached.erase(leaving);
  return true;
}

PlaylistItems::iterator MirvoPlayer::findCachedMovieItem(const char* url) {
  return std::ranges::find_if(mCachedMoviePlayItems,
                              [url](auto& item) { return isSameFilm(item, url); });
}

PlaylistItems::iterator MirvoPlayer::findCachedMovieItemById(int id) {
  return std::ranges::find(mCachedMoviePlayItems, id, &Item::playerid);
}

bool MirvoPlayer::takeCachedMovie(const char* url) {
  const auto cached = findCachedMovieItem(url);
  if (cached == mCachedMoviePlayItems.end()) return false;
  logTagged("MirvoPlayer::setDataSource find cached source playerid = %d\n", cached->playerid);
  // The state is idle before the promotion makes the cached player the current one.
  mState = MIRVOPLAYER_STATE_IDLE;
  promoteCachedMovie(cached->playerid);
  sendAudioMute();
  setParameter(kKeyBufferFullSwitch, makeParam(int64_t{0}));
  return true;
}

// Makes a cached item the movie and links it with its next film if that is cached too. The id
// comes by value, so it outlives the item it was read from.
void MirvoPlayer::promoteCachedMovie(int id) {
  const auto cached = findCachedMovieItemById(id);
  if (cached == mCachedMoviePlayItems.end())
    return logTagged("not find playlist item for id:%d", id);
  // The item is moved out before its place in the list is erased.
  mMoviePlayItem = std::move(*cached);
  mCachedMoviePlayItems.erase(cached);
  mMoviePlayItem.type = kItemMovie;
  mCurPlayerId = mMovieId = id;
  activate(id, __func__);
  // Searched after the erase, which may invalidate iterators. The promoted film has left the list
  // by now, so it cannot be linked to itself.
  const auto next = findCachedMovieItem(mMoviePlayItem.nextUrl.c_str());
  if (next == mCachedMoviePlayItems.end()) return;
  // The link is kept on both sides, as nextId here and as prevId in the cached item.
  mMoviePlayItem.nextId = next->playerid;
  next->prevId = id;
  logInfo("current id:%d, nextID:%d", id, next->playerid);
}

}  // namespace MirvoPlayerNS
