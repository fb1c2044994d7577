// The player on screen runs out of data: its reports and its watchdog.

#include <arpa/inet.h>

#include "common/osal/clock_time.h"
#include "common/osal/saturated.h"
#include "media/libnetcache/tools/mv_stat_info.h"
#include "player/session/base/session_utils.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/core_keys.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {
namespace {

// Tells the application when playback runs dry and when data is back, and guards each such stall
// with a watchdog that ticks every half second. buffering_start marks the loading, composes a
// report and, outside a seek, restarts the watchdog; buffering_end closes the loading and may
// complete a seek. Both sides and the watchdog share mLoading and mSeek. onLoadingCheckEvent adds
// up the waiting time, first forces play, then reports a timeout, and it also finishes seeks that
// linger.
constexpr int64_t kCheckPeriodUs = 500'000;
constexpr int64_t kLongLoadingUs = 10'000'000;
constexpr int64_t kAdLoadingLimitUs = 8'000'000;
constexpr int64_t kLoadingLimitUs = 69'000'000;
constexpr int kTargetBufferStep = 10;
constexpr int kMaxTargetBuffer = 360;
// Speeds in BufferState are bytes per second, so dividing by 125 gives kilobits per second:
// 250,000 / 125 = 2,000.
constexpr int kBytesPerKilobit = 125;

// The default second of -1 is what a live stream reports, since it has no place within slices.
struct SlicePlace {
  int duration = 0;
  int64_t second = -1;
};

// Walks the slice lengths, in seconds, until the remainder falls inside one. With slices of 10, 10
// and 10, 25,000 ms leaves 25, 15, then 5: the third slice, second 5. At 20,000 ms it is second 0
// of the third slice. Past the last slice the duration stays 0 and second holds the overrun.
SlicePlace placeInSlices(int64_t positionMs, const std::vector<int32_t>& durations) {
  SlicePlace place{0, std::max<int64_t>(positionMs / 1000, 0)};
  size_t index = 0;
  while (index < durations.size() && place.second > 0 && durations[index] <= place.second) {
    place.second -= durations[index++];
  }
  if (index < durations.size()) place.duration = durations[index];
  logDebug("slice id: %zu, slice duration: %d, position in slice: %" PRId64, index, place.duration,
           place.second);
  return place;
}

bool bypassesCacheLive(const PlaylistItemInfo& item, const SessionSettings& settings) {
  return (item.scheme == kSchemeRtmp && !gNetcacheRtmp) || item.streamType == kStreamFlv ||
         (item.streamType == kStreamHls && !settings.mEnableNetcacheHls);
}

// inet_ntop reads the integer's bytes as they lie in memory, so the address must already be in
// network byte order.
std::string addressText(int32_t address) {
  char text[INET_ADDRSTRLEN] = "";
  inet_ntop(AF_INET, &address, text, sizeof text);
  return text;
}

}  // namespace

// para.ext1 is the player id, ext2 the core's extra value and ext3 the network score. An item that
// is neither passed nor found only costs the report its three item fields; the message is still
// posted.
void MirvoPlayer::buffering_start(const Para& para, const Item* item) {
  const int id = para.ext1;
  if (!item) item = getPlaylistItemByID(id);
  logTagged("sending MEDIA_INFO_BUFFERING_START msg, extra: %d, id:%d, score:%d, state:%d",
            para.ext2, id, para.ext3, mState);
  mLoading.mIsLoading = true;
  mLoading.mLoadingStartTimeMs = SteadyMs();
  // Kept for buffering_end, which posts the same value so that start and end can be paired. A seek
  // overrides the core's value with 1.
  mLoading.mBufferingStartExtra = isSeeking() ? 1 : para.ext2;
  // A stall within a seek only moves the seek state. The count of the watchdog, the target buffer
  // and the stag-start command are left for stalls in plain playback; buffering_end likewise sends
  // stag-stop only outside a seek.
  if (isSeeking()) {
    setSeekState(kSeekLoading);
  } else {
    restartLoadingCheck(id);
    raiseTargetBuffer(id);
    pcdnCommand("stag-start", mReports.mCdnUrlInfo);
  }
  ReportText report;
  if (item) {
    report.add("decodingType=", item->decodingType())
        .add("fileFormat=", fileFormat(*item))
        .add("videoCode=", item->videoCode);
  }
  if (mSwitch.mSwitchState != kSwitchNone) report.append("impairmentType=switch;");
  report.add("userNetworkScore=", para.ext3).append(getLoadingVPMString(id));
  logInfo("loading str: %s", report.str().c_str());
  post(MEDIA_INFO_BUFFERING_START, mLoading.mBufferingStartExtra, -1, report.str());
}

// Each stall in plain playback asks for a deeper buffer. The cap is applied before the step, so
// the result cannot pass 360: 340 becomes 350, while 355 is first cut to 350 and ends at 360.
void MirvoPlayer::raiseTargetBuffer(int id) {
  if (!mSpeed.mSpeedControlEnabled) return;
  mSpeed.mCurTargetBuffer =
      std::min(mSpeed.mCurTargetBuffer, kMaxTargetBuffer - kTargetBufferStep) + kTargetBufferStep;
  logInfo("config speed control buffer: %d", mSpeed.mCurTargetBuffer);
  setParameter(kKeyTargetBuffer, makeParam(mSpeed.mCurTargetBuffer), id);
}

void MirvoPlayer::buffering_end(int id) {
  // Zero means no loading, which makes the watchdog's clock measurement 0 from here on.
  mLoading.mLoadingStartTimeMs = 0;
  logTagged("sending MEDIA_INFO_BUFFERING_END msg, id:%d, extra:%d, state:%d", id,
            mLoading.mBufferingStartExtra, mState);
  const auto buffer = bufferState();
  ReportText report;
  report.add("currentBufferDuration=", buffer ? buffer->levelMs : -1);
  if (mSwitch.mSwitchState != kSwitchNone) report.append("impairmentType=switch;");
  logInfo("loading str: %s", report.str().c_str());
  post(MEDIA_INFO_BUFFERING_END, mLoading.mBufferingStartExtra, -1, report.str());
  mLoading.mIsLoading = false;
  if (!isSeeking()) return pcdnCommand("stag-stop", mReports.mCdnUrlInfo);
  // The data is back but the seek stays open until its picture shows. Stamping the time anew makes
  // completeOverdueSeek measure its wait for that picture from this moment.
  if (mSeek.mPausesAtPicture) {
    mSeek.statistics.mSeekCompleteTime = SteadyMs();
    return;  // the picture is still to come
  }
  logDebug("send seek complete msg in buffering_end");
  handleEvent({id, kOnSeekComplete});
}

// Gathers the figures that describe the stall. It yields an empty string without a core, without
// an item, or for a live stream that bypasses the cache, so callers can append the result
// unconditionally.
std::string MirvoPlayer::getLoadingVPMString(int id) {
  if (lacksCore(__func__)) return "";
  const Item* item = getPlaylistItemByID(id);
  if (!item) {
    logTagged("getLoadingVPMString get null item, id:%d, curid:%d", id, sessionLogId());
    return "";
  }
  if (item->liveType != 0 && bypassesCacheLive(*item, mSettings)) return "";
  const SlicePlace place = item->liveType != 0
                               ? SlicePlace{}
                               : placeInSlices(positionOf(-1).value_or(0), item->durations);
  MVDownloadStatInfo download;
  // On failure both codes become -1, which keeps a missing answer apart from a status of 0.
  if (CorvaPlayer::getDownloadStatInfo(item->playerid, download) != 0) {
    download.network_error_code = download.download_status = -1;
  }
  // The session's own address fills in when the download names none.
  if (download.ip.str().empty()) download.ip = mReports.mCdnIp;
  const auto buffer = bufferState();
  if (buffer) mImpairInfo.addBufferSample(Saturated(buffer->levelMs), true);
  const auto firstOf = [this](int key) { return getParameter(key).value_or(Param{}).getInt32(); };

  ReportText report;
  report.add("rangeDuration=", place.duration)
      .add("impairmentPoint=", place.second)
      .add("netSpeedConfiged=", buffer ? buffer->bitrate / kBytesPerKilobit : 0)
      .add("avgNetSpeed=", firstOf(KEY_PARAMETER_AVG_SPEED_BEFORE_BUFFERING))
      .add("avgBitRate=", firstOf(KEY_PARAMETER_AVG_BITRATE_BEFORE_BUFFERING))
      .add("loadingState=", download.network_error_code)
      .add("cdnIP=", download.ip.str())
      .add("abrInfo=", abrInfoText(download, *item))
      .add("URL=", download.url.str())
      .add("netSpeed=", download.speed)
      .add("currentTargetBuffer=", mSpeed.mCurTargetBuffer)
      .add("bufferAdaptiveChangeCnt=", mReports.mBufferAdaptChangeCount)
      .add("isEnableTargetBufferAdaptive=", mSpeed.mbEnableAASC)
      .add("abrStreamType=", mReports.mAbrStreamType)
      .add("abrScheme=", mSettings.mSourceAdaptiveMode)
      .add("via=", download.via.str())
      .add("httpDnsVal=", download.httpdns_list.str())
      .add("isUseLocalDns=", download.use_local_dns)
      .add("seekInBuffer=", mSeek.statistics.seekInBuffer)
      .add("bufferAfterSeek=", mSeek.statistics.bufferAfterSeek)
      .addOrigin(isPeerUrl(download.url.str()));
  // Must follow abrInfoText, which reads the impairment and bitrate strings from the same object.
  // Resetting starts a fresh collection for the next stall.
  mImpairInfo.reset();
  logTagged("loading vpm string: %s", report.str().c_str());
  return report.str();
}

// The core's values stand in the order of its answer; the cache's and the session's in between.
std::string MirvoPlayer::abrInfoText(const MVDownloadStatInfo& download, const Item& item) {
  // One answer is read front to back: every get call takes the next value. Adding, dropping or
  // moving a read, or using another width, shifts all the values behind it onto the wrong keys.
  const Param abr = getParameter(kKeyAbrInfo).value_or(Param{});
  ReportText list = ReportText::list();
  const auto addIntegers = [&](std::initializer_list<const char*> keys) {
    for (const char* key : keys) list.add(key, abr.getInt32());
  };
  addIntegers({"cat:"});
  // The value is read even when it is not listed, because the reads after it depend on it having
  // been taken. Only positive values are listed.
  for (const char* key : {"lowestCount:", "avgSpeed:"}) {
    if (const int value = abr.getInt32(); value > 0) list.add(key, value);
  }
  addIntegers({"lowestGear:", "currentGear:", "availableLowest:"});
  list.add("fullBufBytes:", abr.getInt64());
  addIntegers({"fullBuf:", "switchMethod:"});
  // Chained calls are safe to use for ordered reads since C++17, which evaluates the left part of
  // the chain before the arguments of the next call.
  list.add("start:", abr.getInt64()).add("seek:", abr.getInt64()).add("isAbr:", abr.getInt32());
  list.add("downloading:", download.download_status).add("trCode:", abr.getInt32());
  list.add("trIp:", addressText(abr.getInt32()));
  addIntegers({"trSent:", "trAck:"});
  for (const char* key : {"trMaxrtt:", "trMinrtt:", "trAvgrtt:"}) list.add(key, abr.getFloat());
  addIntegers(
      {"maxBufSz:", "fListCnt:", "curBufBytes:", "ncMem:", "ncExt:", "ncICUnits:", "trDelta:",
       "cureentGearTsNumber:", "timeoutFlag:", "preTsDownloadTime:", "currentTsDownloadTime:",
       "tsNumberFromStart:", "tsNumberFromSeek:", "preDownloadGear:"});
  // These come from the cache and the session and take nothing from the core's answer, so they may
  // stand between its values.
  list.add("ncTaskNum:", download.task_num)
      .add("ncHeadSpeed:", download.avg_speed)
      .add("ncHeadDlType:", download.multi_connection)
      .add("ncHeadTimeoutTimes:", download.complete_timeout)
      .add("ncTaskNumConfig:", mSpeed.mCurTaskNum)
      .add("taskCfgSession:", mSpeed.mTaskCfgSession)
      .add("", mImpairInfo.getImpairInfoStr())
      .add("", mImpairInfo.getRecentBitrateStr());
  addIntegers({"startGearMethod:", "startGearIndex:", "preSwitchMethod:", "seekGearIndex:"});
  return list.add("isPlayFromCache:", item.extLoadResult).unclosed();
}

// Starts the count from zero for this player. The id is captured, so a later tick can tell that
// another player has taken over.
void MirvoPlayer::restartLoadingCheck(int id) {
  mLoading.mLoadingTime = 0;
  mLoadingCheckEvent.start(kCheckPeriodUs, [this, id] { onLoadingCheckEvent(id); });
}

// In microseconds. An item's own positive timeout wins over the 8 s for advertisements and the 69
// s for everything else, including an unknown id.
int64_t MirvoPlayer::loadingLimit(int id) {
  const Item* item = getPlaylistItemByID(id);
  if (!item) return kLoadingLimitUs;
  if (item->loadingTimeout > 0) return item->loadingTimeout;
  return PlaylistParser::PlaylistItemIsAD(item) ? kAdLoadingLimitUs : kLoadingLimitUs;
}

void MirvoPlayer::onLoadingCheckEvent(int id) {
  const int64_t limit = loadingLimit(id);
  const int64_t now = SteadyMs();
  const auto logProgress = [&](const char* prefix) {
    logTagged("%s id:%d/%d, state:%d, isloading:%s, loadTime:%" PRId64 "/%" PRId64
              ", start loading ms:%" PRId64 ", now ms:%" PRId64,
              prefix, id, sessionLogId(), mState, boolText(mLoading.mIsLoading),
              mLoading.mLoadingTime, limit, mLoading.mLoadingStartTimeMs, now);
  };
  logProgress("MirvoPlayer::onLoadingCheckEvent enter,");
  // Runs before the tests below because it can start a loading or complete the seek, and they must
  // see the state that results.
  completeOverdueSeek(id, now);
  // Returning without again() lets the watchdog rest until restartLoadingCheck starts it anew.
  if (!mLoading.mIsLoading && !isSeeking()) {
    mLoading.mLoadingTime = 0;
    return;
  }
  const int64_t counted = mLoading.mLoadingTime += kCheckPeriodUs;
  // Ticks may come late, so the time since the loading began is also taken from the clock, in
  // microseconds. The larger of the two decides on the timeout.
  const int64_t measured =
      mLoading.mLoadingStartTimeMs > 0 ? (now - mLoading.mLoadingStartTimeMs) * 1000 : 0;
  // A tick for a player that is neither current nor the movie ends the watchdog. The movie waiting
  // behind another player is still counted, but is neither forced to play nor timed out.
  if (id != mCurPlayerId) {
    if (id != mMovieId) {
      return logTagged(
          "onLoadingCheckEvent playerid not correct, id:%d, mCurPlayerId:%d, movieId:%d", id,
          sessionLogId(), mMovieId);
    }
  } else if (limit - counted == kCheckPeriodUs) {
    // One period before the limit the core gets a last chance to play with what it has. With 69 s
    // this is the tick at 68.5 s, and the timeout is not tested until the tick after it.
    setParameter(kKeyForcePlay, makeParam(1));
    logInfo(
        "MirvoPlayer::onLoadingCheckEvent trigger corvaplayer to force play, mLoadingTime:%" PRId64
        ", mLoadingTimeout:%" PRId64,
        counted, limit);
  } else if (std::max(counted, measured) >= limit) {
    logProgress("MVPlayerError: Send loading timeout messsage.");
    mLoading.mLoadingTime = 0;
    // Before the playing state the failure counts as one of preparing, afterwards as one of
    // loading. The watchdog is not re-armed either way.
    return mState < MIRVOPLAYER_STATE_PLAYING
               ? tellTimeout(MEDIA_INFO_PREPARE_TIMEOUT, kPrepareTimedOut, id, kKeyTraceAtLoading)
               : tellTimeout(MEDIA_INFO_LOADING_TIMEOUT, kLoadingTimedOut, id, kKeyTraceAtLoading);
  }
  // Equality makes this fire once per count, on the twentieth tick: 20 x 0.5 s = 10 s. An
  // advertisement with the 8 s limit times out earlier and does not get here.
  if (id == mCurPlayerId && counted == kLongLoadingUs) {
    logInfo("MirvoPlayer::onLoadingCheckEvent MEDIA_LOADING_TIME_10 enter");
    logInfo("MirvoPlayer::onLoadingCheckEvent do notify MEDIA_LOADING_TIME_10");
    post(MEDIA_LOADING_TIME_10);
  }
  if (mState >= MIRVOPLAYER_STATE_PLAYING) mLoadingCheckEvent.again(kCheckPeriodUs);
}

// A seek that ended without a loading and without playing on.
void MirvoPlayer::completeOverdueSeek(int id, int64_t now) {
  // Only a seek that has at least reached kSeekAwaitsData qualifies, and not while checkCacheSeek
  // holds.
  if (!isSeeking() || mSeek.mSeekState < kSeekAwaitsData || checkCacheSeek()) return;
  const int64_t waited = now - mSeek.statistics.mSeekCompleteTime;
  if (waited < mSettings.mSeekCompleteCheckInterval || mLoading.mIsLoading) return;
  // The core's report of a stall was held back in case it passed quickly. Having outlasted the
  // check interval, it is now told as a loading; exchange empties it so that it is told once.
  if (const auto stall = std::exchange(mSeek.mStall, std::nullopt))
    return buffering_start(*stall, nullptr);
  // A seek that pauses at its picture gets 3,000 ms: after 1,200 ms it waits on, from 3,000 ms it
  // is completed without the picture.
  if (mSeek.mPausesAtPicture && waited < kSoughtPictureLimitMs) return;
  logInfo("MirvoPlayer::onLoadingCheckEvent send seek complete msg, seek state:%d",
          mSeek.mSeekState);
  handleEvent({id, kOnSeekComplete});
}

}  // namespace MirvoPlayerNS
