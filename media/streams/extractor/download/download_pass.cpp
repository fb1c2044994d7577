// Which segment is downloaded next, and in which gear.

#include <utility>

#include "media/streams/datasource/slice_url_writer.h"
#include "media/streams/extractor/hls_extractor.h"
#include "media/streams/interfaces/adaptive_speed.h"

namespace {
// Append gives up after this many failed calls of updateURLs, made one after another without a
// pause.
constexpr int32_t kAppendAttempts = 4;
constexpr int32_t kSizeHints = 10;
}  // namespace

// The flag travels as an integer, and onFetchNextSeg takes only the value 1 for true.
void HlsExtractor::postFetchNextSeg(bool checkAdaptive) {
  AMessage items;
  items.setInt32("checkadaptive", checkAdaptive);
  Post(CMD_FETCH_NEXT_SEG, items);
}

void HlsExtractor::postChangePlaylist(int32_t gear) {
  AMessage items;
  items.setInt32("bandwidthindex", gear);
  Post(CMD_HLS_CHANGE_PLAYLIST, items);
}

void HlsExtractor::onFetchNextSeg(const AMessage& items) {
  // A request that arrives during a seek is dropped, not kept for later, so whatever ends the seek
  // has to start the downloads again itself.
  if (mbSeekDone && !(mDownloadPeriodSource && mDownloadPeriodSource->IsSeeking()))
    return onDownloadNext(Item(items, "checkadaptive") == 1);
  ZudLogPrint(LOG_INFO, kHlsTag,
              "CMD_FETCH_NEXT_SEG , ts[%d] want fetch next ts while doing seek (%s)",
              mSeqNumber.load(), mbSeekDone ? "true" : "false");
}

void HlsExtractor::onSegmentFinished(const AMessage& items) {
  // A report without an id counts as -1 and so passes the comparison below as long as mSeqNumber
  // is not lower than that.
  const int32_t number = Item(items, "playlist slice id", -1);
  ZudLogPrint(LOG_DEBUG, kHlsTag, "CMD_UPATE_DOWNLOAD_SEQ, download over %d,should be %d,obj:%p",
              number, mSeqNumber.load(), Address(this));
  // Lower numbers are accepted, because several segments may have been handed over ahead: with
  // mSeqNumber at 12, a report for 10 still counts. Higher ones belong to a position that has
  // since been left.
  if (number > mSeqNumber || (mDownloadPeriodSource && mDownloadPeriodSource->IsSeeking())) {
    return ZudLogPrint(LOG_INFO, kHlsTag,
                       "CMD_UPATE_DOWNLOAD_SEQ, Ts number skip mSeqNumber is not match and/or "
                       "peroidSource is seeking ");
  }
  const bool timedOut = Item(items, "dl_timeout") == 1;
  const int32_t waiting = Item(items, "cache queue size");
  items.findDouble("download_speed", &mLastSpeed);
  ZudLogPrint(
      LOG_DEBUG, kHlsTag,
      "HlsExtractor::CMD_UPATE_DOWNLOAD_SEQ , download speed(%f), timeout(%d), queuesize(%d)",
      mLastSpeed, timedOut, waiting);
  // The controller gets the fresh figures before onDownloadNext runs below, since KeepsGear asks
  // it for a prediction in that same pass.
  if (mpController) {
    mpController->UpdateDownloadTimeout(timedOut, mSeqNumber);
    mpController->SetNetCacheQueueSize(waiting);
    mpController->SetSegmentSpeed(mLastSpeed);
  }
  // The segment that was cut short is to be handed over again. The parser hears first how much it
  // will see twice; then the step back makes NextNumber return the same segment: from 12 to 11,
  // and 11 + 1 is 12 again. The duration must be looked up before the decrement, or it would be
  // that of the segment before.
  if (timedOut) {
    ZudLogPrint(LOG_INFO, kHlsTag, "CMD_UPATE_DOWNLOAD_SEQ, download timeout [%d,%d]",
                mSeqNumber.load(), number);
    const sp<CFFmpegStreamParser> parser = DownloadParser();
    const std::optional<Segment> segment =
        mPlaylist ? SegmentNumbered(*mPlaylist, mSeqNumber) : std::nullopt;
    if (parser && segment) parser->ExpectRepeat(segment->durationUs);
    --mSeqNumber;
  }
  // Until the playlist is ready, a finished segment does not start the next pass.
  if (mbPlaylistReady) onDownloadNext(true);
}

// One pass: NextNumber picks the segment, KeepsGear may stop the pass in favour of a switch, and
// HandOver passes segments on until it returns false. Without a playlist this is reported as an
// error, whereas a seek or an earlier error ends the pass without a new report.
void HlsExtractor::onDownloadNext(bool checkAdaptive) {
  if (!mPlaylist) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "HlsExtractor::onDownloadNext mPlaylist == NULL");
    return ReportErr(HLS_NO_PLAYLIST, true);
  }
  if (!mbSeekDone) {
    return ZudLogPrint(LOG_INFO, kHlsTag,
                       "HlsExtractor::onDownloadNext() In seek Mode, do not update url! [%d] ",
                       mSeqNumber.load());
  }
  if (mLastError != 0) return;
  const std::optional<int32_t> first = NextNumber();
  if (!first) return;
  ZudLogPrint(LOG_DEBUG, kHlsTag, "onDownloadNext (%d, %d, %d).", *first, checkAdaptive, mGear);
  // onChangeOtherPlaylist resumes with postFetchNextSeg(false), so the pass after a switch does
  // not come through this check again.
  if (checkAdaptive && !KeepsGear(*first)) return;
  // NoteHandedOver moves mSeqNumber along with each segment, so the position is right wherever the
  // loop stops, also when it runs off the end of the list.
  for (int32_t number = *first;; ++number) {
    const std::optional<Segment> segment = SegmentNumbered(*mPlaylist, number);
    if (!segment)
      return ZudLogPrint(LOG_INFO, kHlsTag, "onDownloadNext cannot find slice by [%d][%d]!", number,
                         GetMediaSequence());
    if (!HandOver(*segment)) return;
  }
}

// Nothing when the playlist is used up.
std::optional<int32_t> HlsExtractor::NextNumber() {
  // Until the first segment is handed over, mSeqNumber is itself the next number; afterwards it is
  // the last one handed over. With 7 this gives 7 at the start and 8 later on.
  const int32_t number = mSeqNumber + !mbFirstSegment;
  const int32_t first = GetMediaSequence();
  // The member is refreshed in each pass because MarkEndAtLastSegment and onActiveNextPeriodSource
  // compare with it.
  const int32_t last = lastSeqNumberInPlaylist = LastNumber(*mPlaylist);
  if (number >= first && number <= last) return number;
  const bool countsAnew = mbLive && CountsAnew(*mPlaylist);
  // A live list that merely has nothing new yet is fetched again, and this pass ends without a
  // segment.
  if (mbLive && number > last && !mPlaylist->isComplete() && !countsAnew) {
    ZudLogPrint(LOG_DEBUG, kHlsTag, "HlsExtractor::onDownloadNext , need update list [%d][%d][%d]",
                first, last, number);
    Post(CMD_HLS_UPDATE_PLAYLIST);
    return std::nullopt;
  }
  ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::onDownloadNext , mSeqNumber error [%d][%d][%d]",
              first, last, number);
  if (countsAnew || (mbLive && number < first)) {
    // The window has moved on. What was passed over may have held a discontinuity.
    initStartSegment();
    // The number is read before mSeqNumber is stepped back. If the pass then ends without handing
    // anything over, for a gear switch say, the next one finds the same segment: for a restart at
    // 40, mSeqNumber is 39 and NextNumber gives 40 again.
    const int32_t restart = mSeqNumber;
    mbNextBeginsPeriod = !mbFirstSegment;
    if (mbNextBeginsPeriod) --mSeqNumber;
    return restart;
  }
  ZudLogPrint(LOG_INFO, kHlsTag,
              "HlsExtractor::onDownloadNext, Queue Eos,lastSeqNumberInPlaylist = %d", last);
  mbAwaitsRebuild = false;
  // The active period is told that nothing follows, and the one being downloaded where it ends.
  // These may be two different sources.
  if (mPeriodSource) mPeriodSource->SetEosType(1);
  // After a gap it has been told already.
  if (mDownloadPeriodSource && !mbNextBeginsPeriod) mDownloadPeriodSource->EndAfter(mSeqNumber);
  // The position only moves forward here. onActiveNextPeriodSource needs it at or past the last
  // number to recognise the end.
  mSeqNumber = std::max<int32_t>(mSeqNumber, last);
  return std::nullopt;
}

// False when a switch is on its way, which goes on with the downloads.
bool HlsExtractor::KeepsGear(int32_t number) {
  // Starts at the present gear. With no controller, no variants or no prediction, the downloads go
  // on as they are.
  int32_t gear = mGear;
  // The controller counts positions in the list, not sequence numbers: segment 105 of a list that
  // begins at 100 is position 5.
  if (!mpController || mMediaPlaylists.empty() ||
      mpController->GetPredictedGear(&gear, number - GetMediaSequence()) != ME_OK)
    return true;
  if (gear == mGear) {
    mpController->UpdateGearSwitchResult(gear, true);
    return true;
  }
  // A switch is posted at once if the variant's list is held already. Otherwise the downloads have
  // to pause while it is fetched, which is accepted only with a buffer above the safe maximum or
  // when the controller wants a synchronous change, and not while the playlist thread runs.
  if (VariantPlaylist(gear) ||
      (!mbPlaylistThreadRuns && (mpController->CurrentBufferGreaterThanMaxSafeBuffer() ||
                                 mpController->GetSyncChangeGear()))) {
    ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::postChangePlaylist form:%d, to:%d, playing:%d",
                mGear, gear, number);
    postChangePlaylist(gear);
    return false;
  }
  // The exchange claims the single thread slot, so a second pass cannot start another fetch
  // meanwhile. If no thread comes about, the claim must be given back, or no later pass could
  // start one.
  if (!mbPlaylistThreadRuns.exchange(true)) {
    ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::onDownloadNext create new thread:%d", gear + 1);
    mpPlaylistThread = CThread::Create("down_m3u8_" + std::to_string(gear + 1),
                                       [this, gear] { download_m3u8_thread(gear); });
    if (!mpPlaylistThread) mbPlaylistThreadRuns = false;
  }
  // The controller learns that its prediction was not followed this time; the present gear goes on
  // meanwhile.
  mpController->UpdateGearSwitchResult(gear, false);
  return true;
}

// True when the pass may hand over one more.
bool HlsExtractor::HandOver(const Segment& segment) {
  if (segment.gap) {
    PassOver(segment);
    return false;
  }
  // The first segment opens a period instead of being appended. The flag falls only on success, so
  // a failed attempt leaves NextNumber at the same segment. A failure brought about by a seek does
  // not count as a failure of the extractor.
  if (mbFirstSegment) {
    if (runDownloadingWork(segment, StartOf(segment), true) == ME_OK) {
      mbFirstSegment = false;
    } else if (!mbSeekInterrupts) {
      ZudLogPrint(LOG_WARNING, kHlsTag, "onDownloadNext run first ts failed!");
      SetState(EXTRACTOR_FAILED);
    }
    return false;
  }
  // A period's first segment comes a second time when its download was cut short.
  const bool again =
      mDownloadPeriodSource && mDownloadPeriodSource->GetFirstSegment() == segment.number;
  // If a period begins at 20 and that download times out, 20 comes again with its discontinuity
  // mark. GetFirstSegment() is then 20 too, and the segment is appended to its period instead of
  // opening another.
  if (mbNextBeginsPeriod || (segment.discontinuity && !again)) {
    BeginPeriod(segment);
    return false;
  }
  // While the work of a seek is pending there may be no period to append to. The segment is then
  // dropped without an error, and mSeqNumber stays.
  if (!mDownloadPeriodSource) {
    ZudLogPrint(LOG_WARNING, kHlsTag, "onDownloadNext no usefull period%s",
                mbRuningDownloadingWork ? " caused by running download work, discard it." : "!");
    if (!mbRuningDownloadingWork) Fail(HLS_PERIOD_FAILED);
    return false;
  }
  // With an allowance of 3, a pass can hand over three segments: the count falls to 2, then to 1,
  // and the third append ends the pass. It never falls below 1 here.
  if (!Append(segment) || mDownloadPeriodSource->handOverAllowance < 2) return false;
  --mDownloadPeriodSource->handOverAllowance;
  // What is handed over ahead is fixed to the present gear, so with several variants this has to
  // be enabled expressly.
  return mMediaPlaylists.size() < 2 || mEnableMultiTaskWhenMaster == 1;
}

// What follows has a period of its own, since the time stamps leap.
void HlsExtractor::PassOver(const Segment& segment) {
  // In a row of gaps only the first ends the period; after that mbNextBeginsPeriod is set.
  if (mDownloadPeriodSource && !mbNextBeginsPeriod) mDownloadPeriodSource->EndAfter(mSeqNumber);
  mbNextBeginsPeriod = !mbFirstSegment;
  // The gap still takes up time, so the live clock runs on and the next segment starts after it.
  mLiveClock.endUs += segment.durationUs;
  // Keeps both readings of mSeqNumber: after a gap at 7 it becomes 8 before the first segment and
  // 7 later, and NextNumber gives 8 either way.
  mSeqNumber = segment.number + mbFirstSegment;
  postFetchNextSeg(false);
}

void HlsExtractor::BeginPeriod(const Segment& segment) {
  if (!mPeriodSource)
    return ZudLogPrint(LOG_WARNING, kHlsTag,
                       "onDownloadNext mPeriodSource is NULL while meet discontinuity tag");
  // Not mSeqNumber, which gaps or a restart may have moved on: the live clock keeps the number of
  // the last segment really handed over.
  if (mbLive && mDownloadPeriodSource) mDownloadPeriodSource->EndAfter(mLiveClock.number);
  // The active and the queued periods are marked before runDownloadingWork queues the new one,
  // which must not be marked with them.
  mPeriodSource->SetEosType(1);
  setOtherPeriodSourcesEos(1);
  ZudLogPrint(LOG_INFO, kHlsTag, "Seq Number [meet discontinuity]: %d -> %d", mSeqNumber.load(),
              segment.number);
  // Cleared before the attempt, because RetryPeriod sets mbNextBeginsPeriod again when it fails.
  mbAwaitsRebuild = mbNextBeginsPeriod = false;
  if (runDownloadingWork(segment, StartOf(segment), false) != ME_OK) RetryPeriod(segment.number);
}

void HlsExtractor::RetryPeriod(int32_t number) {
  // Failures are counted for one segment at a time; another number starts from zero.
  if (std::exchange(mFailedPeriodNumber, number) != number) mFailedPeriods = 0;
  ZudLogPrint(LOG_WARNING, kHlsTag, "onDownloadNext run first ts for discontinuity failed %d",
              mFailedPeriods);
  // The step back and the flag together make the next pass open a period at this segment again:
  // for 20, mSeqNumber becomes 19. The first kPeriodRetries failures ask for another pass, the one
  // after them is reported.
  mSeqNumber = number - 1;
  mbNextBeginsPeriod = true;
  if (mFailedPeriods++ < kPeriodRetries) return postFetchNextSeg(true);
  ReportErr(HLS_PERIOD_FAILED, true);
}

bool HlsExtractor::Append(const Segment& segment) {
  for (int32_t attempt = 0; attempt < kAppendAttempts; ++attempt) {
    if (updateURLs(*mDownloadPeriodSource, segment) != ME_OK) continue;
    ZudLogPrint(LOG_DEBUG, kHlsTag, "Seq Number [update url(To PeroidSource %p)]: %d -> %d",
                Address(mDownloadPeriodSource), mSeqNumber.load(), segment.number);
    // Only after success, so a failed append leaves mSeqNumber and the live clock where they were.
    NoteHandedOver(segment);
    return true;
  }
  ZudLogPrint(LOG_ERROR, kHlsTag, "onDownloadNext updateURLs failed!");
  ReportErr(HLS_PERIOD_FAILED, true);
  return false;
}

// Milliseconds on the film's time line.
int64_t HlsExtractor::StartOf(const Segment& segment) const {
  // With a known duration the list's own times hold. Otherwise the live clock decides: if segment
  // 30 ran from 60 s to 66 s, a repeat of 30 starts at 60000 ms and any other segment at 66000.
  if (!mbLive || mDurationUs > 0) return segment.startMs;
  return (segment.number == mLiveClock.number ? mLiveClock.startUs : mLiveClock.endUs) / 1000;
}

void HlsExtractor::NoteHandedOver(const Segment& segment) {
  // StartOf reads mLiveClock, so it has to be called before the next line overwrites it.
  const int64_t startUs = StartOf(segment) * 1000;
  mLiveClock = {segment.number, startUs, startUs + segment.durationUs};
  mSeqNumber = segment.number;
}

int32_t HlsExtractor::updateURLs(CPeriodSource& source, const Segment& segment) {
  const SegmentRate rate = getRecentBitrate(segment.number);
  std::string url = segment.uri;
  // The limiter gets the address of the URL and may rewrite it, so this comes before the URL is
  // encoded below.
  if (mpLimiter)
    mpLimiter->ConfigSpeedWithUriParam(&url, rate.bitrate, rate.chunkSize,
                                       rate.durationUs / 1000000,
                                       fillLastBitrateInfo(segment.number));
  SourceOptions options{{"slice_gear_index", std::to_string(mGear)},
                        {"chunk_size", std::to_string(rate.chunkSize)}};
  const int32_t gears = mMediaPlaylists.size();
  // A timeout is added only when there is more than one variant and the controller can predict
  // one.
  if (int32_t timeout = 0; mpController && gears > 1 &&
                           mpController->GetPredictDownloadTimeout(
                               &timeout, segment.number - GetMediaSequence(), gears) == ME_OK)
    options.add("download timeout", std::to_string(timeout));
  if (source.AppendUrl(EncodeMvsScheme(url, segment.number, 0, mbPeerAssisted), options) != 0) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "updateURLs [%d] failed.", segment.number);
    return HLS_PERIOD_FAILED;
  }
  ZudLogPrint(LOG_DEBUG, kHlsTag, "updateURLs [%d][%d].", segment.number, mGear);
  // Placed after the successful append, so a source is not marked as ended while its last segment
  // is still missing.
  MarkEndAtLastSegment(source, segment.number);
  return ME_OK;
}

// A live event goes on beyond its last segment.
void HlsExtractor::MarkEndAtLastSegment(CPeriodSource& source, int32_t number) {
  if (mbLive || !IsSeekable(*mPlaylist) || number != lastSeqNumberInPlaylist) return;
  ZudLogPrint(LOG_INFO, kHlsTag, "Complete, Queue Eos,lastSeqNumberInPlaylist = %d", number);
  source.SetEosType(1);
}

HlsExtractor::SegmentRate HlsExtractor::getRecentBitrate(int32_t number) {
  // Early start gets here before there is a playlist; the default values then go into the options.
  if (!mPlaylist) return {};
  const int32_t index = number - GetMediaSequence();
  SegmentRate rate{.bitrate = mpController ? mpController->GetSegmentBitrate(index) : 0};
  // The controller's bitrate comes first, and then size and duration keep their defaults. Without
  // one, all three come from the list; if the list has no bitrate either, the controller's value
  // stays.
  if (rate.bitrate <= 0) {
    const Segment segment = SegmentAt(*mPlaylist, index).value_or(Segment());
    ZudLogPrint(
        LOG_DEBUG, kHlsTag,
        "HlsExtractor::updateURLs, get recent bitrate(segIndex: %d, duration: %ld, size: %d)",
        index, segment.durationUs, segment.size);
    rate = {segment.Bitrate() > 0 ? segment.Bitrate() : rate.bitrate, segment.size,
            segment.durationUs};
  }
  // A side effect of each call that finds a playlist, so opening a period through SegmentOptions
  // reports a bitrate too.
  SMsg report(MSG_SLICE_BITRATE);
  report.param.setInt32("bitrate", rate.bitrate);
  NotifyListener(report);
  return rate;
}

// What the speed model is told. It takes sequence numbers for positions in the list.
AMessage HlsExtractor::fillLastBitrateInfo(int32_t number) const {
  AMessage hints;
  for (int32_t i = 0; i < kSizeHints; ++i) {
    // Begins one before the given number: 8 gives the positions 7 to 16. Positions outside the
    // list yield an empty Segment, so the ten sizes are set in any case. The 64-bit sum keeps
    // extreme numbers from overflowing.
    const Segment segment = SegmentAt(*mPlaylist, int64_t{number} - 1 + i).value_or(Segment());
    hints.setInt32("file size " + std::to_string(i), segment.size);
    if (i == 0) hints.setDouble("last bit rate", segment.Bitrate());
  }
  hints.setDouble("last factual speed", mLastSpeed);
  return hints;
}
