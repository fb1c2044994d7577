// On the facade's notify thread. Only players that the session has not given up are heard.

#include <utility>

#include "common/osal/saturated.h"
#include "player/session/base/session_utils.h"
#include "player/session/controller/messages/core_codes.h"
#include "player/session/controller/messages/core_texts.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {
namespace {

// A picture or a clip may be finished after the movie.
bool outlivesPlayback(int extra) {
  // The first range runs from 15402 to 15406, so picture and clip results, errors and progress
  // (15404) pass, and 15411 is let in separately. A mix report such as 15420 falls outside and is
  // dropped once the release has begun.
  return (extra >= ERRCODE_SNAPSHOT_MUX_MP4_END && extra <= ERRCODE_SNAPSHOT_IMAGE_NAME_UPLOAD) ||
         extra == ERRCODE_DETECT_IMAGE_ERROR;
}

// The reports whose items only have to be carried over.
void readPlainItems(Para& para, const Param& param) {
  // The items of a Param are read one after another, so the order of the reads in a case must
  // match the order in which the sender wrote them. A code without a case leaves its items
  // untouched for readPlayerUp.
  switch (para.ext2) {
    case STATIC_VPM_INFO:
    case kInfoSei:
    case kInfoVideoCodec:
    case kInfoDisplay:
    case STATIC_CUR_DISPLAY_INFO:
    case kInfoSwitchIp:
    case kInfoDownloadUrl:
    case kInfoCachedDurations:
    case ERRCODE_SNAPSHOT_IMAGE_NAME_UPLOAD:
      para.str = nextString(param);
      break;
    // The index comes first, then the flag that processMovieReport compares with 1 to name the
    // origin, then the text that it reports as the URL.
    case kInfoCurrentIndex:
      para.ext3 = param.getInt32();
      para.ext4 = param.getInt32();
      para.str = nextString(param);
      break;
    case kInfoUrlError:
      para.ext3 = param.getInt32();
      para.str = nextString(param);
      break;
    case DROP_FRAME:
    case EXTLOAD:
    case kInfoHardwareState:
    case kInfoRecentBitrate:
    case ERRCODE_AUDIODECOD_ERR:
    case kErrorVideoDecode:
    case kErrorNetwork:
    case kInfoSnapshotError:
    case kInfoSnapshotProgress:
    case kInfoHttpError:
    case ERRCODE_DETECT_IMAGE_ERROR:
    case ERRCODE_MIX_VIDEO_PROGRESS:
    case ERRCODE_MIX_VIDEO_ERROR:
      para.ext3 = param.getInt32();
      break;
  }
  // No open error has a case in the switch above, so this fills ext3 and ext4 without overwriting
  // anything. For a live stream both end up in the context that processOpenError builds.
  if (isOpenError(para.ext2)) {
    para.ext3 = param.getInt32(1);
    para.ext4 = param.getInt32(2);
  }
}

}  // namespace

// Like the other plain callbacks, this takes mLock before it asks hears, because the state and the
// player table that hears looks at are changed under the same lock. The event is handled while the
// lock is still held.
void MirvoPlayer::onPrepared(CorvaPlayer*, int32_t id) {
  const std::scoped_lock lock(mLock);
  if (!hears(id, __func__)) return;
  logInfo("MirvoPlayer::onPrepared id %d", id);
  handleEvent({id, kOnPrepared});
}

void MirvoPlayer::onCompletion(CorvaPlayer*, int32_t id) {
  const std::scoped_lock lock(mLock);
  if (!hears(id, __func__)) return;
  logInfo("MirvoPlayer::onCompletion id %d", id);
  handleEvent({id, kOnCompleted});
}

void MirvoPlayer::onBufferingUpdate(CorvaPlayer*, int32_t id, int32_t percent) {
  const std::scoped_lock lock(mLock);
  if (!hears(id, __func__)) return;
  logVerbose("MirvoPlayer::onBufferingUpdate id %d, percent %d", id, percent);
  // Advertisements and preloaded players report their buffering too, but only the movie may move
  // the buffered position and be posted.
  if (id != mMovieId) return;
  const int32_t seconds = Saturated(mMoviePlayItem.totalSeconds());
  // Percent of a length in seconds, times 10, gives milliseconds: 50 percent of 120 seconds is 50
  // * 120 * 10 = 60000. The product is formed in 64 bits so that a long item cannot overflow
  // before it is narrowed.
  mPosition.mBufferedTimeLen = Saturated(Saturated(int64_t{percent} * seconds) * int64_t{10});
  logVerbose("bufferedTimeLen %d/%d", mPosition.mBufferedTimeLen, seconds);
  post(MEDIA_INFO_BUFFERING_UPDATE, percent);
}

void MirvoPlayer::onVideoSizeChanged(CorvaPlayer*, int32_t id, int32_t width, int32_t height) {
  const std::scoped_lock lock(mLock);
  if (!hears(id, __func__)) return;
  logInfo("MirvoPlayer::onVideoSizeChanged id %d, width %d, height %d, do nothing currently", id,
          width, height);
}

void MirvoPlayer::onSubtitleData(CorvaPlayer*, int32_t id, const SubtitleData& data) {
  // The lock lives only as long as this if statement, so the receiver below is called without
  // mLock and may call back into the player. Unlike the other callbacks this does not ask whether
  // a release is under way.
  if (const std::scoped_lock lock(mLock); !mPlayers.contains(id)) return;
  if (const auto receiver = listener()) receiver->displaySubtitle(&data);
}

// Errors are acted on when their TYPE_MSG_ZPLAYER_UP report comes.
void MirvoPlayer::onError(CorvaPlayer*, int32_t id, int32_t what, int32_t extra) {
  const std::scoped_lock lock(mLock);
  if (!hears(id, __func__)) return;
  logTagged("MirvoPlayer::onError, id %d, what %d, extra %d, do nothing currently", id, what,
            extra);
}

// Runs on the notify thread and only queues the report; zudMsgProcess acts on it later. The fields
// are filled in the order msg, ext1, ext2, ext3, so the player's id travels in ext1 and the extra
// code in ext2. A report without items carries 0 in ext3.
void MirvoPlayer::onInfo(CorvaPlayer*, int32_t id, int32_t what, int32_t extra, Param param) {
  const std::scoped_lock lock(mLock);
  if (hears(id, __func__)) postZudMsg({what, id, extra, param.getCount() ? param.getInt32() : 0});
}

// The items are unpacked into a Para here, while the Param is at hand, and only the Para goes on
// to the message thread. Each new kind of report therefore needs its reading in readInfo or below
// it, and its effect in zudMsgProcess.
void MirvoPlayer::onInfoExtend(CorvaPlayer*, int32_t id, int32_t what, int32_t extra, Param param) {
  // Many a second. Calling the facade here would feed the next ones.
  if (what == TYPE_MSG_TRACE) return log(orEmpty(param.getString()));
  const std::scoped_lock lock(mLock);
  // Membership is checked apart from the release, which hears would join into one answer, because
  // a snapshot result has to get through while the release is going on.
  if (!mPlayers.contains(id)) return;
  // Monitor data is posted straight from this thread and never queued, and it is answered before
  // the release is looked at.
  if (what == kInfoPlayerMonitor) return postPlayerMonitorDetail(extra, param);
  if (!outlivesPlayback(extra) && isReleasing(__func__)) return;
  // A false answer from readInfo means that the report was dropped or fully dealt with on this
  // thread, so nothing is queued.
  if (Para para{what, id, extra}; readInfo(para, param)) postZudMsg(para);
}

void MirvoPlayer::onNotify(CorvaPlayer*, int32_t id, int32_t event, int32_t what, int32_t extra,
                           Param) {
  logInfo("MirvoPlayer::onNotify id %d, what %d, extra %d, extra2 %d", id, event, what, extra);
}

bool MirvoPlayer::hears(int id, const char* callback) {
  // After the end of playback the snapshot player is still heard, whatever isReleasing would
  // answer. This test has to come first, since the line below could turn the same player away.
  if (id == mSnapshotId && mState == MIRVOPLAYER_STATE_END) return true;
  return !isReleasing(callback) && mPlayers.contains(id);
}

// Answers whether the report still has to go to the message thread. Reports that only update a
// number or post a fixed notification are finished here; the others have their items copied into
// para. It runs under the mLock that onInfoExtend holds.
bool MirvoPlayer::readInfo(Para& para, const Param& param) {
  switch (para.msg) {
    case kInfoSlice:
      return readSliceInfo(para, param);
    case TYPE_MSG_ZPLAYER_UP:
      return readPlayerUp(para, param);
    case TYPE_MSG_FIRST_FRAME_TIME:
      para.str = prepareStageText(param, mSettings.mEnableUploadM3U8ParamNormal,
                                  mReports.mBadNetNoSpeedLimit);
      return true;
    // The notification goes out at once and carries no items, so there is nothing left to queue.
    case TYPE_MSG_FRAME_NOTIFY_TIME:
      post(MEDIA_INFO_FRAME_NOTIFY_TIME);
      logInfo("MirvoPlayer onInfoExtend TYPE_MSG_FRAME_NOTIFY_TIME");
      return false;
    case kInfoFirstPacket:
      mSeek.statistics.firstPacketTime = para.ext2;
      logInfo("First Packet Time Comes: %d", para.ext2);
      return false;
    case kInfoSeekStatistics:
      readSeekInfo(param);
      return false;
    case TYPE_MSG_BUFFER_ADAPT_INFO:
      // The text travels on to the message thread, but the target buffer and the number of changes
      // are recorded right here, so they may be ahead of the notification that the application
      // gets.
      para.str = bufferAdaptText(param);
      mSpeed.mCurTargetBuffer = param.getInt32(1);
      ++mReports.mBufferAdaptChangeCount;
      logInfo("Buffer adaptive info: %s", para.str.c_str());
      return true;
    case TYPE_MSG_ABR_SWITCH_INFO:
      para.str = abrSwitchText(param);
      logInfo("Abr Switch Info: %s", para.str.c_str());
      return true;
    case kInfoBufferingStart:
      para.ext3 = param.getInt32();
      return true;
    // Kinds without items, such as the end of buffering, need only their codes and are queued as
    // they are.
    default:
      return true;
  }
}

// Slice reports count only while the movie itself is on screen. This is asked when the report is
// read and again when it is processed, because an advertisement may have become the current player
// in between.
bool MirvoPlayer::showsMovie(int sliceInfo) {
  if (mCurPlayerId == mMovieId) return true;
  const bool begins = sliceInfo == kSliceBegin || sliceInfo == kHlsSliceBegin;
  logInfo(begins ? "AD don't post slice_begin" : "AD don't post slice_end");
  return false;
}

// The index is the first item of each kind, followed by a 64-bit time and then by what the kind
// adds. The gear report ends after its first item, which is why it returns before the time is
// read.
bool MirvoPlayer::readSliceInfo(Para& para, const Param& param) {
  const int kind = para.ext2;
  // A code outside 420 to 424 is queued without reading its items, and processSliceReport then
  // ignores it.
  if (kind < kSliceBegin || kind > kAbrStreamType) return true;
  if (!showsMovie(kind)) return false;
  para.ext3 = param.getInt32();
  if (kind == kAbrStreamType) {
    logInfo("get abr stream type, gear index:%d", para.ext3);
    return true;
  }
  const int64_t pts = param.getInt64();
  // The time is divided by 1000 before it is narrowed to 32 bits: 12345678 becomes 12345.
  para.ext4 = Saturated(pts / 1000);
  if (kind == kSliceBegin) {
    // The text starts with the type number and goes on with the address, as in "6;url=" and then
    // the address. processSliceReport puts "fileFormat=" in front, so the number has to stay
    // first.
    para.str = intToString(param.getInt32());
    para.str += ";url=" + nextString(param);
    logInfo("get slice begin, index:%d, pts:%" PRId64 "/%d, type:%s", para.ext3, pts, para.ext4,
            para.str.c_str());
  } else if (kind == kSliceEnd) {
    para.str = intToString(param.getInt32());
    logInfo("get slice end, index:%d, pts:%" PRId64 "/%d", para.ext3, pts, para.ext4);
  } else {
    // Two separate statements keep the order of the items: the vid comes first and the ccode
    // second.
    para.str = nextString(param);
    para.str2 = nextString(param);
    logInfo("get hls slice %s, index:%d, pts:%" PRId64 "/%d, vid:%s, ccode:%s",
            kind == kHlsSliceBegin ? "begin" : "end", para.ext3, pts, para.ext4, para.str.c_str(),
            para.str2.c_str());
  }
  return true;
}

bool MirvoPlayer::readPlayerUp(Para& para, const Param& param) {
  // The plain items come first. Codes in the switch below either were not read there or are merely
  // logged here, so no item is consumed twice. Adding a code to both places with a read in each
  // would shift the items.
  readPlainItems(para, param);
  switch (para.ext2) {
    case kInfoCdnIp:
    case kInfoRealIp:
      // The addresses of advertisements and cached players are left out, so the recorded address
      // and slice index belong to the film or its first slice.
      if (para.ext1 == mMovieId || para.ext1 == mFirstSliceId) readCdnIp(para, param);
      break;
    case kInfoJitter:
      para.str = jitterText(param);
      break;
    case kInfoHttpErrorDetail:
      if (para.ext1 == mMovieId) mReports.mHttpErrorDetail = param.getInt32();
      break;
    case STATIC_DOWNLOAD_TASK_NUM_CHANGE:
      return readTaskChange(para, param);
    case ERRCODE_DETECT_IMAGE_ERROR:
      logInfo("[REZURE-MV]:onInfoExtend recive ERRCODE_DETECT_IMAGE_ERROR(%d)", para.ext3);
      break;
    case ERRCODE_MIX_VIDEO_PROGRESS:
      logInfo("[ZMIXER]:onInfoExtend recive ERRCODE_MIX_VIDEO_PROGRESS");
      break;
    case ERRCODE_MIX_VIDEO_ERROR:
      logInfo("[ZMIXER]:onInfoExtend recive ERRCODE_MIX_VIDEO_ERROR");
      break;
  }
  return true;
}

void MirvoPlayer::readCdnIp(Para& para, const Param& param) {
  // The index goes into the report and also into mReports, where processNetError later picks it up
  // to name the slice that failed.
  const int index = para.ext3 = mReports.mCdnIpSliceIndex = param.getInt32();
  // The name is a reference to the stored member and not a copy, so the member must not change
  // before the text below is built.
  const std::string& ip = mReports.mCdnIp = nextString(param);
  // A negative index or an empty address is not entered in the item's list, though it is still
  // recorded and reported.
  if (index >= 0 && !ip.empty()) getPlaylistItemByID(para.ext1)->cdnIps.emplace(index, ip);
  para.str =
      ReportText().add("CDNIP_STR=", ip).add("CDNIP=", ip).add("HTTPDNS=", nextString(param)).str();
}

// A change comes in two halves: first its kind and what was before, then, as kind 0, its effect.
bool MirvoPlayer::readTaskChange(Para& para, const Param& param) {
  const int type = param.getInt32();
  logInfo("[TEST]STATIC_DOWNLOAD_TASK_NUM_CHANGE msg comes, changeType: %d", type);
  // The first half is only stored. Type 2 with a buffer of 8000 and a speed of 500 sends nothing
  // yet; the kind 0 report that follows yields a text with tcSwitchType=2, beforeSwitchSpeed=500
  // and beforeTargetBuffer=8000.
  if (type != 0) {
    ++mReports.mTaskChangeCount;
    mReports.mTaskChangeType = type;
    mReports.mBufferBeforeTaskChange = param.getInt32();
    mReports.mSpeedBeforeTaskChange = param.getInt32();
    return false;
  }
  // The chained calls run from left to right, and so do the reads in their arguments; moving a row
  // would assign the items to the wrong names. The stored type is reset to 0 as it is used, so a
  // second effect without a new first half reports type 0.
  para.str = ReportText()
                 .add("tcSwitchType=", std::exchange(mReports.mTaskChangeType, 0))
                 .add("tcAverageBufferWater=", param.getInt32())
                 .add("tcAverageSpeed=", param.getInt32())
                 .add("tcReferenceBufferWater=", param.getInt32())
                 .add("tcReferenceSpeed=", param.getInt32())
                 .add("tcSwitchTime=", param.getInt64())
                 .add("beforeSwitchSpeed=", mReports.mSpeedBeforeTaskChange)
                 .add("beforeTargetBuffer=", mReports.mBufferBeforeTaskChange)
                 .str();
  return true;
}

// Takes the seven items in the sender's order, one statement each. The two times are 64 bits wide
// and must be read as such. mSeekStartTime is not part of the report and is only logged beside it.
void MirvoPlayer::readSeekInfo(const Param& param) {
  SeekStatistics& seek = mSeek.statistics;
  seek.seekInBuffer = param.getInt32();
  seek.indexBeforeSeek = param.getInt32();
  seek.indexAfterSeek = param.getInt32();
  seek.responseTime = param.getInt64();
  seek.seekInFFMpegTime = param.getInt64();
  seek.bufferAfterSeek = param.getInt32();
  seek.awaitsData = param.getInt32();
  logInfo("TEST: resonse_time: %" PRId64 ", start_time: %" PRId64, seek.responseTime,
          seek.mSeekStartTime);
  logInfo("Seek Info Comes: (%d, %d, %d, %" PRId64 ", %" PRId64 ", %d, %d)", seek.seekInBuffer,
          seek.indexBeforeSeek, seek.indexAfterSeek, seek.responseTime, seek.seekInFFMpegTime,
          seek.bufferAfterSeek, seek.awaitsData);
}

void MirvoPlayer::postPlayerMonitorDetail(int extra, const Param& param) {
  logInfo("[ZMONITOR]:CManagerDaduzarur we get player monitor msg, extra(%d)", extra);
  // An unknown position is reported as 0. The stream type is that of the movie, whichever player
  // sent the data.
  const std::string text =
      playerMonitorText(param, positionOf(-1).value_or(0), mMoviePlayItem.streamType);
  logInfo("[ZMONITOR]:CManagerDaduzarur MEDIA_INFO_PLAYER_MONITOR_DETAIL str(%s)", text.c_str());
  post(MEDIA_INFO_PLAYER_MONITOR_DETAIL, -1, -1, text);
}

void MirvoPlayer::corvaEditorNotify(int type, int value, void* session) {
  int message = MEDIA_NOP;
  if (type == ERRCODE_MEDIA_SPLIT_PROGRESS) {
    logInfo("[ZSPLIT-MV]:recive ERRCODE_MEDIA_SPLIT_PROGRESS, progress(%d)", value);
    message = MEDIA_INFO_SPLIT_PROGRESS;
  } else if (type == ERRCODE_MEDIA_SPLIT_END) {
    logInfo("[ZSPLIT-MV]:recive ERRCODE_MEDIA_SPLIT_END");
    message = MEDIA_INFO_SPLIT_END;
  } else if (type == kInfoSplitNotice) {
    message = MEDIA_INFO_SPLIT_NOTICE;
  } else {
    logInfo("[ZSPLIT-MV]:corvaEditorNotify invalid type(%d)", type);
  }
  // The session pointer must have been a MirvoPlayer pointer when it became void, since the cast
  // back makes no adjustment for another base. Without a session the notice is only logged; an
  // unknown type is still told, as MEDIA_NOP.
  if (session) static_cast<MirvoPlayer*>(session)->tell(message, value, 0);
}

}  // namespace MirvoPlayerNS
