// The core's reports, one at a time on their own thread.

#include <utility>

#include "media/libnetcache/tools/mv_codes.h"
#include "player/session/base/session_utils.h"
#include "player/session/controller/messages/core_codes.h"
#include "player/session/controller/mirvo_player.h"

namespace MirvoPlayerNS {

// Takes one queued report and acts on it under mLock. Time has passed since the callback let the
// report in, so state and player are checked anew, and a report that came too late is dropped. The
// answer is 0 in either case.
int MirvoPlayer::zudMsgProcess(Para& para) {
  const std::scoped_lock lock(mLock);
  logDebug("MirvoPlayer::zudMsgProcess msg %d, extra:%d, mState(%d)", para.msg, para.ext2, mState);
  const int id = para.ext1;
  // After the end only the snapshot player's reports still count, matching what hears lets
  // through.
  const bool over = mState == MIRVOPLAYER_STATE_END && id != mSnapshotId;
  // The player must still be in the table, even the snapshot player, because the handlers below
  // look it up by its id.
  if (over || mState == MIRVOPLAYER_STATE_STOPPING || !mPlayers.contains(id)) return 0;
  switch (para.msg) {
    case kInfoSlice:
      processSliceReport(para);
      break;
    case TYPE_MSG_FIRST_FRAME_TIME:
      logTagged("MirvoPlayer::zudMsgProcess, what =  TYPE_MSG_FIRST_FRAME_TIME, id(%d), state:%d",
                id, mState);
      handleEvent({id, MEDIA_EVENT_INFO_EXTEND, TYPE_MSG_FIRST_FRAME_TIME, 0, para.str});
      // The flag is cleared in the same step, so the pause happens once. For another player's
      // picture the right side is not evaluated and the flag stays set for the current one.
      if (id == mCurPlayerId && std::exchange(mStart.mPausesAtFirstPicture, false)) pauseShown();
      break;
    case TYPE_MSG_TRACE:
      logDebug("MirvoPlayer::zudMsgProcess, TYPE_MSG_TRACE: %s", para.str.c_str());
      log(para.str.c_str());
      break;
    case TYPE_MSG_ZPLAYER_UP:
      processPlayerUp(para);
      break;
    case TYPE_MSG_FIRST_PTS_AFTER_SEEK:
      logInfo("MirvoPlayer::zudMsgProcess, what =  TYPE_MSG_FIRST_PTS_AFTER_SEEK, id(%d)", id);
      handleEvent({id, kOnSeekFeedback, para.ext2, -1});
      break;
    case TYPE_MSG_BEGIN_PLAYBACK:
      logTagged("MirvoPlayer::zudMsgProcess, what = TYPE_MSG_BEGIN_PLAYBACK, id(%d), mState(%d)",
                id, mState);
      // A round that needs no loading brings no end of one.
      if (mState == MIRVOPLAYER_STATE_LOOP_PENDING) mState = MIRVOPLAYER_STATE_PLAYING;
      // Playback that begins during a seek also ends that seek. Without this a seek whose data was
      // at hand could stay open, since no other report need follow.
      if (!isSeeking()) break;
      logTagged("send seek complete when TYPE_MSG_BEGIN_PLAYBACK recieved, id(%d), mState(%d)", id,
                mState);
      handleEvent({id, kOnSeekComplete});
      break;
    case TYPE_MSG_PLAYBACK_LOOP_COMPLETE:
      logTagged("MirvoPlayer::zudMsgProcess, TYPE_MSG_PLAYBACK_LOOP_COMPLETE");
      // The pending state lasts until the next round begins to play or its loading ends; both
      // reports set the state back to playing.
      mState = MIRVOPLAYER_STATE_LOOP_PENDING;
      post(MEDIA_INFO_LOOP_COMPLETE);
      break;
    case TYPE_MSG_BUFFER_ADAPT_INFO:
      logTagged("MirvoPlayer::zudMsgProcess, TYPE_MSG_BUFFER_ADAPT_INFO, %s", para.str.c_str());
      post(MEDIA_INFO_BUFFER_ADAPT, -1, -1, para.str);
      break;
    case TYPE_MSG_ABR_SWITCH_INFO:
      logTagged("MirvoPlayer::zudMsgProcess, TYPE_MSG_ABR_SWITCH_INFO, %s", para.str.c_str());
      // Kept as well as posted, so that later reports can draw on the last switch.
      mReports.mAbrSwitchInfo = para.str;
      post(MEDIA_INFO_ABR_SWITCH, -1, -1, para.str);
      break;
    case kInfoBufferingStart:
      processBufferingStart(para);
      break;
    case kInfoBufferingEnd:
      processBufferingEnd(id);
      break;
    default:
      logDebug("MirvoPlayer::zudMsgProcess, final what %d", para.msg);
  }
  return 0;
}

void MirvoPlayer::processSliceReport(const Para& para) {
  const int kind = para.ext2;
  const int index = para.ext3;
  // The range is checked again because readSliceInfo also passes unknown codes, and the current
  // player because it may have changed while the report was queued.
  if (kind < kSliceBegin || kind > kAbrStreamType || !showsMovie(kind)) return;
  if (kind == kAbrStreamType) {
    mReports.mAbrStreamType = index;
    post(MEDIA_INFO_EXTEND_ABR_STREAM_TYPE, index, 0);
    logTagged("MEDIA_INFO_EXTEND_ABR_STREAM_TYPE msg, gear index:%d,%d", index, 0);
  } else if (kind == kSliceBegin) {
    // With the text built by readSliceInfo this reads "fileFormat=6;url=" and then the address. At
    // the end of a slice only the number follows.
    post(MEDIA_INFO_EXTEND_SLICE_BEGIN, index, para.ext4, "fileFormat=" + para.str);
    logTagged("MEDIA_INFO_EXTEND_SLICE_BEGIN msg, index:%d, type:%s", index, para.str.c_str());
    // The stream type code is worked out from the slice's text and goes only to the movie's
    // player.
    if (mSettings.mStreamTypeCodeEnabled && para.ext1 == mMovieId)
      handOverStreamTypeCode(mMovieId, para.str);
  } else if (kind == kSliceEnd) {
    post(MEDIA_INFO_EXTEND_SLICE_END, index, para.ext4, "fileFormat=" + para.str);
    logTagged("MEDIA_INFO_EXTEND_SLICE_END msg, index:%d, type:%s", index, para.str.c_str());
  } else {
    const bool begins = kind == kHlsSliceBegin;
    // Each HLS notice carries both names in this order, so begin and end of a slice can be matched
    // by the same text.
    const std::string text = ReportText().add("vid=", para.str).add("ccode=", para.str2).unclosed();
    post(begins ? MEDIA_INFO_EXTEND_HLS_SLICE_BEGIN : MEDIA_INFO_EXTEND_HLS_SLICE_END, index,
         para.ext4, text);
    logTagged("MEDIA_INFO_EXTEND_HLS_SLICE_%s msg, index:%d, str:%s", begins ? "BEGIN" : "END",
              index, text.c_str());
  }
}

// Tells the player the code only when it differs from the last one handed over. Ten slices of the
// same type cause one call, and the eleventh, if of another type, a second. One memory serves all
// players, so a new player with the same code gets no call from here.
void MirvoPlayer::handOverStreamTypeCode(int id, const std::string& slice) {
  std::string code;
  getVidStreamTypeCode(slice, code);
  logInfo("streamtypecode:%s", code.c_str());
  if (code == mReports.mLastStreamTypeCode) return;
  CorvaPlayer::configByPlayerId(id, MV_SET_STREAM_TYPE, code.c_str());
  mReports.mLastStreamTypeCode = code;
}

// Works through the reasons not to show loading, in order: playback has not begun, the player is
// not the current one, or a seek explains the wait.
void MirvoPlayer::processBufferingStart(const Para& para) {
  const int id = para.ext1;
  logDebug("MirvoPlayer::zudMsgProcess, what = MEDIA_INFO_BUFFERING_START, id(%d), curId(%d)", id,
           sessionLogId());
  // The states are compared by size, so those before playback must stay numerically below
  // MIRVOPLAYER_STATE_PLAYING.
  if (mState < MIRVOPLAYER_STATE_PLAYING) {
    logInfo("what = MEDIA_INFO_BUFFERING_START, id(%d) video not start yet, not send this message",
            id);
  } else if (id != mCurPlayerId) {
    logInfo(
        "what = MEDIA_INFO_BUFFERING_START, id(%d) not current player(%d), not send this message",
        id, sessionLogId());
  } else if (para.ext2 == kUnderflowOfSeek && isSeeking()) {
    // Loading is not shown yet, as a short wait for the first data is normal in a seek. The whole
    // report is kept so that it can be taken up later; the end of buffering discards it.
    mSeek.mStall = para;
  } else if (!mLoading.mIsLoading) {
    // A second start during the same loading is ignored, so that each start shown has one end.
    buffering_start(para, getPlaylistItemByID(id));
  }
}

void MirvoPlayer::processBufferingEnd(int id) {
  // Done before the state is looked at, so a stall that is already over is forgotten in each of
  // the cases below.
  if (id == mCurPlayerId) mSeek.mStall.reset();
  logDebug("MirvoPlayer::zudMsgProcess, what =  MEDIA_INFO_BUFFERING_END, id(%d), curId(%d)", id,
           sessionLogId());
  // The end of loading between two rounds only sets the state back and is not announced. This is
  // asked before the player's id, so it holds for whichever player reports it.
  if (mState == MIRVOPLAYER_STATE_LOOP_PENDING) {
    logInfo("change state from MIRVOPLAYER_STATE_LOOP_PENDING to playing");
    mState = MIRVOPLAYER_STATE_PLAYING;
  } else if (mState < MIRVOPLAYER_STATE_PLAYING) {
    logInfo("what = MEDIA_INFO_BUFFERING_END, id(%d) video not start yet, not send this message",
            id);
  } else if (id != mCurPlayerId) {
    logInfo("what = MEDIA_INFO_BUFFERING_END, id(%d) not current player, not send this message",
            id);
  } else {
    buffering_end(id);
  }
}

void MirvoPlayer::processPlayerUp(const Para& para) {
  logVerbose("MirvoPlayer::zudMsgProcess, what =  TYPE_MSG_ZPLAYER_UP, id(%d), extra(%d)",
             para.ext1, para.ext2);
  if (para.ext2 == STATIC_CDN_SWITCH) logInfo("STATIC_CDN_SWITCH enter");
  // The handlers are asked in turn and the first that knows the code ends the search. Reports that
  // apply to any player come before those of the movie.
  if (processReport(para) || processSnapshotResult(para)) return;
  if (para.ext1 == mMovieId && processMovieReport(para)) return;
  // What nobody has taken is treated as an error. A harmless code can get here too: the address
  // report of the first slice, 1002, belongs to no error family and ends without effect.
  processError(para);
}

bool MirvoPlayer::processReport(const Para& para) {
  const int id = para.ext1;
  const char* text = para.str.c_str();
  // The lookup may find nothing, so the cases below test the item before they write to it.
  Item* item = getPlaylistItemByID(id);
  switch (para.ext2) {
    case STATIC_VPM_INFO:
      mReports.mVpmInfos[id] = para.str;
      logInfo("sending STATIC_VPM_INFO msg, id:%d, extra:%d, str:%s", id, para.ext2, text);
      return true;
    case DROP_FRAME:
      logInfo("DROP_FRAME msg recieved, %d", para.ext3);
      post(MEDIA_INFO_DROP_FRAME, para.ext3);
      return true;
    case EXTLOAD:
      // The value -1 means that no result has come yet. The first result is kept and later ones
      // are ignored, though still counted as handled.
      if (!item || item->extLoadResult != -1) return true;
      item->extLoadResult = para.ext3;
      logInfo("EXTLOAD msg recieved, result[%d]", para.ext3);
      return true;
    case STATIC_ACCURATE_SEEK_FIRST_SYNC:
      processAccurateSeekSync(id);
      return true;
    case kInfoHardwareState:
      if (item) item->hardwareDecode = para.ext3;
      logInfo("get video hw state for player(%d), value:%d", id, para.ext3);
      return true;
    case kInfoVideoCodec:
      if (item) item->videoCode = para.str;
      logInfo("get video codec:%s, id: %d", text, id);
      return true;
    case kInfoUrlError:
      post(MEDIA_INFO_URL_ERROR, -1, -1,
           ReportText().add("URL=", text).add("errorCode=", para.ext3).str());
      return true;
    case kInfoJitter:
      post(MEDIA_INFO_JITTER, -1, -1, text);
      return true;
    case kInfoCachedDurations:
      logInfo("zudMsgProcess cached durations: %s", text);
      // Other players' durations are logged but not posted, so the application does not mix them
      // with those of the picture on screen.
      if (id == mCurPlayerId) post(MEDIA_INFO_CACHED_DURATIONS, -1, -1, text);
      return true;
    case kInfoRecentBitrate:
      if (id == mCurPlayerId) mImpairInfo.addRecentBitrate(para.ext3);
      return true;
    case STATIC_DOWNLOAD_TASK_NUM_CHANGE:
      logInfo("[TEST] report MEDIA_INFO_TASK_CHANGE msg, str: %s", text);
      post(MEDIA_INFO_TASK_CHANGE, -1, -1, text);
      return true;
    case kInfoStartIsOk:
      logDebug("MirvoPlayer::zudMsgProcess, what %d, extra %d, CorvaPlayer start is ok!", para.msg,
               para.ext2);
      return true;
    default:
      return false;
  }
}

// The first picture in step after an accurate seek ends both the loading and the seek, without
// going through buffering_end.
void MirvoPlayer::processAccurateSeekSync(int id) {
  logTagged("MVPlayer:accurate seek recive STATIC_ACCURATE_SEEK_FIRST_SYNC msg");
  // The end is posted only if a start was shown, and with the start's own extra so that the two
  // can be paired. The flags are cleared before the seek completes, so the event already finds
  // loading finished.
  if (mLoading.mIsLoading) post(MEDIA_INFO_BUFFERING_END, mLoading.mBufferingStartExtra);
  mLoading.mIsLoading = false;
  mLoading.mLoadingStartTimeMs = 0;
  if (!isSeeking()) return;
  logInfo("send seek complete msg in STATIC_ACCURATE_SEEK_FIRST_SYNC");
  handleEvent({id, kOnSeekComplete});
}

// Handles what matters only for the movie, and answers whether the code was known. The caller has
// already compared the player's id, and mLock is held.
bool MirvoPlayer::processMovieReport(const Para& para) {
  const int id = para.ext1;
  const int extra = para.ext2;
  const char* text = para.str.c_str();
  switch (extra) {
    case kInfoCdnIp:
    case kInfoRealIp:
      postCdnIp(para);
      return true;
    case kInfoCurrentIndex:
      // Index, origin and address are kept for later reports before the same values are posted.
      mReports.mCurIndex = para.ext3;
      mReports.mCurIsCdn = para.ext4;
      mReports.mCdnUrlInfo = text;
      post(MEDIA_INFO_CURRENT_INDEX, para.ext3, -1,
           ReportText().add("URL=", text).addOrigin(para.ext4 == 1).str());
      return true;
    case STATIC_CDN_SWITCH:
      logInfo("STATIC_CDN_SWITCH enter2");
      post(MEDIA_INFO_CDN_SWITCH, -1, -1, "shiftCDN=1;");
      return true;
    case kInfoPreloadUsed:
      post(NETCACHE_PELOAD_SHOOTING);
      return true;
    case kInfoSei:
      processSei(para);
      return true;
    case kInfoDisplay:
      // The latest STATIC_CUR_DISPLAY_INFO text is appended, so that report must have come first
      // for its content to be included.
      post(MEDIA_INFO_DISPLAY_INFO, -1, -1, text + mReports.mCurDisplayInfo);
      logInfo("sending MEDIA_INFO_DISPLAY_INFO msg, id:%d, extra:%d, display_info:%s", id, extra,
              text);
      return true;
    case STATIC_CUR_DISPLAY_INFO:
      mReports.mCurDisplayInfo = text;
      logInfo("sending STATIC_CUR_DISPLAY_INFO msg, id:%d, extra:%d, cur display_info:%s", id,
              extra, text);
      return true;
    case kInfoDownloadError:
      logInfo("Error happend");
      ++mReports.mErrorCount;
      return true;
    case kInfoNewConnection:
      logInfo("New Connection");
      ++mReports.mConnCount;
      return true;
    case kInfoSwitchIp:
      ++mReports.mIpSwitchCount;
      // The comparison adds 1 for a text with "isSuccess=1" and 0 otherwise, so successes never
      // outnumber the switches counted above.
      mReports.mIpSwitchSuccessCount += contains(text, "isSuccess=1");
      // The time since the movie's real start is appended directly to the text. With a start at
      // 1000 and the clock at 61000 it ends in "durationAfterIpSwitch=60000".
      post(STATIC_NETCACHE_SWITCH_IP_INFO, -1, -1,
           para.str +
               "durationAfterIpSwitch=" + reportValue(getNowTimeMS() - mStart.mRealVideoStartTime));
      logInfo("sending STATIC_NETCACHE_SWITCH_IP_INFO msg, id:%d, extra:%d, cur display_info:%s",
              id, extra, text);
      return true;
    case kInfoDownloadUrl:
      post(STATIC_NETCACHE_CUR_DOWNLOAD_URL, -1, -1, text);
      logInfo(
          "sending STATIC_NETCACHE_CUR_DOWNLOAD_URL msg, id:%d, extra:%d, "
          "netcache_cur_download_url:%s",
          id, extra, text);
      return true;
    default:
      return false;
  }
}

void MirvoPlayer::postCdnIp(const Para& para) {
  // A live stream would repeat the same address over and over, so nothing is posted for it.
  if (mMoviePlayItem.liveType != 0) {
    return logVerbose("ignore the same cdnIp uploading between current id and last id for live");
  }
  // The same text goes out under two messages, whether the core sent it as 1002 or as 1003.
  post(MEDIA_INFO_INDEX_AND_CDN_IP, para.ext3, -1, para.str);
  logInfo("MEDIA_INFO_INDEX_AND_CDN_IP msg: index(%d), para:(%s)", para.ext3, para.str.c_str());
  post(MEDIA_INFO_INDEX_AND_REAL_IP, para.ext3, -1, para.str);
  logInfo("MEDIA_INFO_INDEX_AND_REAL_IP msg: index(%d), para(%s)", para.ext3, para.str.c_str());
}

// A live stream names, in its SEI, the moment at which an adjective video takes over.
void MirvoPlayer::processSei(const Para& para) {
  if (para.str.empty()) return;
  logInfo("sending STATIC_SEI_INFO msg, id:%d, extra:%d, sei_info:%s", para.ext1, para.ext2,
          para.str.c_str());
  post(STATIC_SEI_INFO, -1, -1, para.str);
  // The text has to equal the cached item's seiInfo exactly. The first match wins and ends the
  // search, so at most one player is prepared for each report.
  for (const Item& item : mCachedMoviePlayItems) {
    logInfo("search for sei, cache id:%d, sei:%s", item.playerid, item.seiInfo.c_str());
    if (item.seiInfo != para.str) continue;
    mAdjective.mSeiMatched = true;
    // The preload size is set before the player is prepared, so that preparing already works with
    // it. The _nolock form is used because zudMsgProcess holds mLock.
    configureCache(item.playerid, MV_SET_PRELOAD_SIZE, -1);
    prepareAsync_nolock(item.playerid);
    return;
  }
  logInfo("not find same SEI(%s) in cached movie playitems", para.str.c_str());
}

}  // namespace MirvoPlayerNS
