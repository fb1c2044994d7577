// The extractor's thread, and what data sources and parsers tell it.

#include "media/streams/extractor/hls_extractor.h"

// State and pending flag are set before the reply, so whoever waits for it finds both in place.
void HlsExtractor::OnRun() {
  mState = STATE_RUNNING;
  SetPending(ETYPE_PENDING_START);
  Reply(ME_OK);
  // mbRun is looked at between commands only. onStop clears it, so the stop command is still
  // acknowledged and whatever is queued behind it is not run.
  for (SCmd cmd; mbRun; ProcessCmd(cmd)) GetCmd(cmd);
  ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor OnRun Exit.\n");
}

int32_t HlsExtractor::ProcessCmd(SCmd& cmd) {
  ZudLogPrint(LOG_VERBOSE, kHlsTag, "HlsExtractor  ::ProcessCmd %d", cmd.code);
  // While stopping, all other commands are acknowledged without being run, so that a sender who
  // waits for an answer gets one.
  if (mbStopping && cmd.code != CMD_HLS_STOP) return AckCmd(cmd, ME_OK);
  const AMessage& items = cmd.param;
  int32_t result = ME_OK;
  switch (cmd.code) {
    case CMD_BEGIN_PLAYBACK:
      onStart();
      break;
    case CMD_HLS_STOP:
      onStop();
      break;
    case CMD_SEEK:
      onSeek(items);
      break;
    case CMD_HLS_FETCH_PLAYLIST:
      onFetchPlaylist();
      break;
    case CMD_HLS_UPDATE_PLAYLIST:
      onUpdatePlaylist();
      break;
    case CMD_HLS_CHANGE_PLAYLIST:
      onChangeOtherPlaylist(Item(items, "bandwidthindex"), false);
      break;
    case CMD_FETCH_NEXT_SEG:
      onFetchNextSeg(items);
      break;
    case CMD_UPATE_DOWNLOAD_SEQ:
      onSegmentFinished(items);
      break;
    case CMD_HLS_READ_SEGMENT_COMPLETE:
      onReadSegmentComplete(items);
      break;
    case CMD_HLS_ACTIVE_NEXT_PERIOD_SOURCE:
      // The one command whose outcome goes back to its sender; the others are acknowledged with
      // ME_OK whatever their handler met.
      result = onActiveNextPeriodSource() == ME_OK ? ME_OK : ME_FAILED;
      break;
    case CMD_HLS_RUN_DOWNLOADING_WORK:
      onRunDownloadingWork(items);
      break;
    case CMD_HLS_PARSER_FAILED:
      onParserFailed(cmd.First<CFFmpegStreamParser>());
      break;
    case CMD_HLS_NOTIFY_BUFFER_MONITOR:
      onNotifyBufferMonitor(items);
      break;
    case CMD_HLS_CACHED_DURATIONS:
      onCachedDurations(items);
      break;
    case CMD_HLS_REBUILD_SOURCE:
      onRebuildSource();
      break;
    // Known commands without work here. They are listed so that they don't trip the check below,
    // and are acknowledged like the rest.
    case CMD_PAUSE:
    case CMD_PENDING_CHANGED:
    case CMD_HLS_SEGMENT_TIMEOUT:
      break;
    default:
      ZudCheck(false, "Should not be here.");
      ZudLogPrint(LOG_ERROR, kHlsTag, "wrong cmd %d.\n", cmd.code);
  }
  return AckCmd(cmd, result);
}

// Carries items from another thread over to the extractor's: they are copied into a command, and
// ProcessCmd handles it later.
void HlsExtractor::Post(int32_t code, const AMessage& items) {
  SCmd cmd(code);
  cmd.param = items;
  PostCmd(std::move(cmd));
}

// Tells whether a track that is still missing could turn up in a later period. That takes a
// complete playlist whose first and last segments lie in different periods; if audio and video are
// both known, or the playlist may still grow, the answer is false.
bool HlsExtractor::MayLackLateTracks() {
  if (!mpTracks->video.empty() && !mpTracks->audio.empty()) return false;
  const sp<Playlist> playlist = CurrentPlaylist();
  if (!playlist || !playlist->isComplete()) return false;
  const auto first = SegmentNumbered(*playlist, FirstNumber(*playlist));
  const auto last = SegmentNumbered(*playlist, LastNumber(*playlist));
  return first && last && first->period != last->period;
}

// On the parser's thread.
void HlsExtractor::OnParserReady(CFFmpegStreamParser* parser, int32_t result) {
  // Failures are handed to the extractor's thread by a command. After an interruption they are
  // dropped, as the parser was then ended from outside.
  if (result != ME_OK) {
    if (!IsInterrupted()) mpWorkQ->PostCmd(CMD_HLS_PARSER_FAILED, parser);
    return;
  }
  if (!parser->HasDescribed(*mpTracks)) return;
  // Checked only until the tracks have been described once. Parsers that follow, for later
  // periods, can't make the start fail here any more.
  if (!mbDescribed && MayLackLateTracks()) return FailStart(HLS_NOT_FOR_US);
  mbDescribed = true;
  // Catalog and state change under one lock before the signal, so a waiter that wakes up sees
  // both. A state beyond EXTRACTOR_READY is kept, not set back.
  const std::scoped_lock lock(mStateLock);
  mpCatalog = parser->GetCatalog();
  if (mExtractorState < EXTRACTOR_READY) mExtractorState = EXTRACTOR_READY;
  mStateChanged.SignalAll();
}

IPlayerNotify* HlsExtractor::GetPlayerListener(int32_t id) {
  return CDataSourceManager::GetInstance()->GetListener(id);
}

// Takes the messages of the data sources on the sender's thread, one at a time under mMessageLock.
// What touches the extractor's own state is mostly posted as a command, and unknown codes go on to
// the listener. The result is ME_OK even for a message that is dropped.
int32_t HlsExtractor::MsgProc(SMsg& message) {
  const std::scoped_lock lock(mMessageLock);
  if (message.identity < 0) {
    ZudLogPrint(LOG_INFO, kHlsTag, "cannot find datasource id (aka playerid) (%d)",
                message.identity);
    return ME_OK;
  }
  switch (message.code) {
    case MSG_DATASOURCE_INFO:
      // Sent through the manager to the listener registered for this identity, not to the
      // extractor's own; without such a listener it is dropped.
      if (GetPlayerListener(message.identity))
        CDataSourceManager::GetInstance()->OnDataSourceMsg(message);
      else
        ZudLogPrint(LOG_DEBUG, kHlsTag, "cannot find playerlistener for id (aka playerid) (%d)",
                    message.identity);
      break;
    case MSG_DATASOURCE_CACHED_FILES:
      Post(CMD_HLS_CACHED_DURATIONS, message.param);
      break;
    case MSG_DATASOURCE_DOWNLOAD_COMPLETE:
      OnDownloadComplete(message.param);
      break;
    case MSG_DATASOURCE_DOWNLOAD_TIMEOUT:
      // A timeout during a seek is dropped, since it belongs to a download from before the new
      // position.
      if (mbSeekDone)
        Post(CMD_HLS_SEGMENT_TIMEOUT, message.param);
      else
        ZudLogPrint(LOG_INFO, kHlsTag,
                    "HlsExtractor::Msgproc , one ts downloaded timeout while doing seek");
      break;
    case MSG_DATASOURCE_READ_SEGMENT_COMPLETE:
      Post(CMD_HLS_READ_SEGMENT_COMPLETE, message.param);
      break;
    case MSG_DATASOURCE_READ_SEGMENT_START:
      OnSegmentStart(message.param);
      break;
    case MSG_DATASOURCE_SKIP_SEGMENT:
      mbSkippedSegment = true;
      break;
    default:
      NotifyListener(message);
  }
  return ME_OK;
}

// A completion normally becomes a command for the extractor's thread. If a segment was begun early
// and there is no playlist yet, it can't be matched to one; then only the flag and the speed are
// kept.
void HlsExtractor::OnDownloadComplete(const AMessage& items) {
  if (!mbSeekDone) {
    return ZudLogPrint(
        LOG_INFO, kHlsTag,
        "Msgproc , hls extractor is doing seek,no need deal MSG_DATASOURCE_DOWNLOAD_COMPLETE msg");
  }
  std::unique_lock lock(mPlaylistLock);
  if (mPlaylist || !mEarly.begun) {
    ZudLogPrint(LOG_DEBUG, kHlsTag,
                "MSG_DATASOURCE_DOWNLOAD_COMPLETE, receive download over message,[%d] obj:%p",
                mSeqNumber.load(), Address(this));
    return Post(CMD_UPATE_DOWNLOAD_SEQ, items);
  }
  mEarly.downloadFinished = true;
  // The flag needed the lock, the controller doesn't; it is called with the lock released.
  lock.unlock();
  // Stays -1 when the message carries no speed, and the controller is given that value.
  double speed = -1;
  items.findDouble("download_speed", &speed);
  if (mpController) mpController->SetSegmentSpeed(speed);
  ZudLogPrint(LOG_INFO, kHlsTag,
              "Msgproc , hls extractor is Loading m3u8 and get MSG_DATASOURCE_DOWNLOAD_COMPLETE "
              "msg speed:%f",
              speed);
}

void HlsExtractor::OnSegmentStart(const AMessage& items) {
  if (!mbSeekDone)
    return ZudLogPrint(
        LOG_INFO, kHlsTag,
        "MSG_DATASOURCE_READ_SEGMENT_START , one ts downloaded over while doing seek");
  mReadingGear = Item(items, "playlist slice gear index", -1);
  ZudLogPrint(LOG_DEBUG, kHlsTag, "MSG_DATASOURCE_READ_SEGMENT_START, SeqNumber:%d, GearIndex:%d",
              Item(items, "playlist slice id", -1), mReadingGear.load());
  // This runs on the sender's thread, so the parser is tested and used under its lock.
  const std::scoped_lock lock(mParserLock);
  if (mpStreamParser) mpStreamParser->UpdateGearIndex(mReadingGear);
}

void HlsExtractor::onStart() {
  const HlsTrace trace(this, __func__);
  ClearPending(ETYPE_PENDING_START);
  // Posted rather than called, so that the begin command is acknowledged before the playlist is
  // fetched.
  Post(CMD_HLS_FETCH_PLAYLIST);
}

// Takes things down from the reader to the sources. The listener goes first, so it hears nothing
// of the teardown; then the parser, before the period sources it reads from. The state turns to
// EXTRACTOR_STOPPED only when those are gone, and the playlist thread is dropped before the
// playlists are cleared.
void HlsExtractor::onStop() {
  const HlsTrace trace(this, __func__);
  mbRun = false;
  SetListener(nullptr);
  ZudLogPrint(LOG_DEBUG, kHlsTag, "onStop -1:stop waitReady if need ");
  if (mExtractorState == EXTRACTOR_AWAITED)
    ZudLogPrint(LOG_INFO, kHlsTag, "onStop -1: WaitReady() is running while stop");
  ZudLogPrint(LOG_DEBUG, kHlsTag, "onStop 0:stop mpStreamParser ");
  ReplaceParser(nullptr);
  ZudLogPrint(LOG_DEBUG, kHlsTag, "onStop 1:send err_exit message to PeriodSource ");
  ReleaseActivePeriod();
  ZudLogPrint(LOG_DEBUG, kHlsTag, "onStop 2:Flush PeriodQueue");
  DelPeriodSources();
  ZudLogPrint(LOG_DEBUG, kHlsTag, "onStop 3:Set mExtractorState to STOP");
  SetState(EXTRACTOR_STOPPED);
  mpPlaylistThread.reset();
  ZudLogPrint(LOG_DEBUG, kHlsTag, "onStop 4:Set clear mMediaPlaylists");
  const std::scoped_lock lock(mPlaylistLock);
  mMediaPlaylists.clear();
}

void HlsExtractor::onReadSegmentComplete(const AMessage& items) {
  const int32_t number = Item(items, "playlist slice id", -1);
  // During a seek, of the extractor or of the current period, the number belongs to the old
  // position and would move the reading index wrongly.
  if (!mbSeekDone || (mPeriodSource && mPeriodSource->IsSeeking())) {
    return ZudLogPrint(
        LOG_INFO, kHlsTag,
        "MSG_DATASOURCE_READ_SEGMENT_COMPLETE , ts[%d] read over while doing seek (%s)", number,
        mbSeekDone ? "true" : "false");
  }
  // The segment with this number is done, so reading goes on with the next: after 12 comes 13.
  mReadingSeqNumber = number + 1;
  ZudLogPrint(LOG_DEBUG, kHlsTag,
              "MSG_DATASOURCE_READ_SEGMENT_COMPLETE , mReadingSeqNumber increased to %d",
              mReadingSeqNumber);
  // Queued periods are demuxed ahead, too.
  sp<CFFmpegStreamParser> parser = mpStreamParser;
  // The last queued period that starts at or before the segment wins. With periods from 10 and
  // from 20, segment 15 goes to the first parser and 25 to the second; if none fits, the current
  // parser is told.
  for (const sp<CPeriodSource>& source : PeriodQueue) {
    if (source->GetFirstSegment() <= number) parser = GetStreamParser(source->GetId());
  }
  if (parser) parser->UpdateReadingIndex(mReadingSeqNumber);
}

// Asks the controller whether the running download should be given up for the buffer's sake.
// mCancelledNumber allows this once per segment; for the segment right after it there is just a
// log line, and it may be cancelled too.
void HlsExtractor::onNotifyBufferMonitor(const AMessage& items) {
  if (!mbPlaylistReady) return;
  if (mSeqNumber == mCancelledNumber)
    return ZudLogPrint(LOG_DEBUG, kHlsTag,
                       "HlsExtractor::onNotifyBufferMonitor cancel download in the same ts");
  if (mCancelledNumber >= 0 && mSeqNumber == mCancelledNumber + 1)
    ZudLogPrint(LOG_DEBUG, kHlsTag,
                "HlsExtractor::onNotifyBufferMonitor cancel download in the next ts");
  const int32_t buffer = Item(items, "curent buffer");
  // The controller is asked only if there are at least two playlists, as a single one leaves
  // nothing to switch to.
  const bool cancel =
      mpController && mMediaPlaylists.size() >= 2 && mpController->GetBufferMonitorSatus(buffer);
  if (cancel && mDownloadPeriodSource) {
    mDownloadPeriodSource->UpdateUserAction(
        mSeqNumber, {{"current buffer", std::to_string(buffer)}, {"cancel download", "1"}});
    // Noted only once a period source has been given the request; without one, the next notice
    // tries again for the same segment.
    mCancelledNumber = mSeqNumber;
  }
  ZudLogPrint(LOG_VERBOSE, kHlsTag,
              "HlsExtractor::onNotifyBufferMonitor cancel download seq(%d, %d, %d, %d)",
              mCancelledNumber, mSeqNumber.load(), buffer, cancel);
}

void HlsExtractor::onCachedDurations(const AMessage& items) {
  AString files;
  items.findString("cached_files", &files);
  ZudLogPrint(LOG_DEBUG, kHlsTag, "hlsextractor cached file id: %s", files.c_str());
  // Without a playlist the files can't be turned into times; the listener still gets a report,
  // with an empty string.
  const std::string ranges = mPlaylist ? CachedDurations(files, *mPlaylist) : "";
  ZudLogPrint(LOG_DEBUG, kHlsTag, "hlsextractor cached durations:%s", ranges.c_str());
  SMsg report(MSG_DATASOURCE_INFO);
  report.param.setString("cached_durations", ranges.c_str());
  NotifyListener(report);
}

// What follows a preloaded segment is queued as a period of its own. A seek would drop the samples
// of that segment which have not been read yet.
void HlsExtractor::onRebuildSource() {
  // Does nothing unless a rebuild is awaited, so a command that comes without need leaves the
  // queued periods as they are.
  if (!mbAwaitsRebuild) return;
  ZudLogPrint(LOG_INFO, kHlsTag, " onRebuildSource start. %ld,%d,%d",
              mPeriodSource ? mPeriodSource->GetStartMs() : 0, mSeqNumber - GetMediaSequence(),
              mPreloadDurationMs.load());
  onDownloadNext(false);
  ZudLogPrint(LOG_INFO, kHlsTag, " onRebuildSource done.");
}
