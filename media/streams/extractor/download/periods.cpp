// Period sources and their parsers, from their start to their release.

#include <utility>

#include "common/osal/clock_time.h"
#include "media/streams/datasource/slice_url_writer.h"
#include "media/streams/extractor/hls_extractor.h"
#include "media/streams/extractor/preload_context.h"

SourceOptions HlsExtractor::SegmentOptions(const Segment& segment, int64_t startMs) {
  SourceOptions options{{"max_segment_no", std::to_string(MaxSeqNumberInPeriod(segment.number))},
                        {"msg_process_async", "1"},
                        {"is_live", mbLive ? "1" : "0"},
                        {"PeroidSource Index", std::to_string(segment.period)},
                        {"start Ms", std::to_string(startMs)},
                        {"url_type", "2"},
                        {"slice_gear_index", std::to_string(mGear)},
                        {"chunk_size", std::to_string(getRecentBitrate(segment.number).chunkSize)},
                        {"concurrent_task_num", std::to_string(mConcurrencyTask)}};
  // The exchange uses the flag up, so only the next period to be created carries this tag.
  if (std::exchange(mbStartsWithoutKeyFrame, false)) options.add("PeroidSource Tag", "1");
  return options;
}

// For a segment, or with the number -1 for a playlist; then also on the playlist thread.
sp<CPeriodSource> HlsExtractor::createPeriodSource(const std::string& url, int32_t number,
                                                   SourceOptions options) {
  ZudLogPrint(LOG_DEBUG, kHlsTag, "createPeriodSource() TS Number %d", number);
  // The options were passed by value, so these additions do not reach the caller.
  options.add("playlist_id", std::to_string(mDataSourceId));
  if (mbKeepAlive) options.add("keep_alive", "1");
  const sp<CPeriodSource> source = AddPeriodSource(options);
  if (!source) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "HlsExtractor::createPeriodSource add %s failed",
                CPeriodSource::kUrl);
    return nullptr;
  }
  source->SetUrl(EncodeMvsScheme(url, number, 0, mbPeerAssisted), number);
  // Installed here, before startPeriodSource opens the source, so that the callback is in place
  // for the opening too.
  source->SetReaderInterruptCallback(ReaderInterrupt());
  ZudLogPrint(LOG_DEBUG, kHlsTag, "createPeriodSource():Creat new CPeriodSource[%p].",
              Address(source));
  return source;
}

// `first` is for the period that is read at once; the others are queued.
int32_t HlsExtractor::runDownloadingWork(const Segment& segment, int64_t startMs, bool first) {
  // Depends on mbFirstSegment and not on `first`: a period that is read at once but comes after
  // the first segment still gets PCDN_SEEK.
  const std::string url = AddPcdnFlag(segment.uri, mbFirstSegment ? PCDN_START : PCDN_SEEK);
  const sp<CPeriodSource> source =
      createPeriodSource(url, segment.number, SegmentOptions(segment, startMs));
  if (!source) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "%s createPeriodSource failed", __func__);
    return HLS_PERIOD_FAILED;
  }
  // A source that did not start is removed again. mPeriodSource, mSeqNumber and the live clock are
  // untouched by then, so the caller can try the same segment once more.
  if (const int32_t error = startPeriodSource(source, first)) {
    ZudLogPrint(LOG_WARNING, kHlsTag, "runDownloadingWork startPeriodSource failed!");
    RelPeriodSource(source);
    return error;
  }
  if (first) mPeriodSource = source;
  NoteHandedOver(segment);
  return ME_OK;
}

void HlsExtractor::postRunDownloadingWork(const Segment& segment) {
  mbSeekDone = false;  // the work of an earlier seek may have set it meanwhile
  AMessage items;
  items.setInt32("index", segment.number - GetMediaSequence());
  // Each post raises the session, which makes older messages still in the queue stale;
  // onRunDownloadingWork skips them.
  items.setInt64("session", ++mWorkSession);
  Post(CMD_HLS_RUN_DOWNLOADING_WORK, items);
  SetWorkResult(true, 0);
}

void HlsExtractor::onRunDownloadingWork(const AMessage& items) {
  int64_t session = 0;
  items.findInt64("session", &session);
  // Of several seeks in quick succession only the last one opens a period. An older message must
  // not set mbSeekDone either.
  if (session != mWorkSession) return;
  mbSeekDone = true;
  const std::optional<Segment> segment = SegmentAt(*mPlaylist, Item(items, "index"));
  // An index that is no longer in the list counts as a failed period.
  const int32_t result =
      segment ? runDownloadingWork(*segment, StartOf(*segment), true) : HLS_PERIOD_FAILED;
  ZudLogPrint(LOG_INFO, kHlsTag, "last seek result: %d", result);
  // A failure leaves the running flag set, together with the error. If the work was interrupted,
  // not even the error is stored, and the state stays as it was when the work was posted.
  if (result == ME_OK || !IsInterrupted()) SetWorkResult(result != ME_OK, result);
}

void HlsExtractor::SetWorkResult(bool running, int32_t result) {
  // Both values change under one lock, so whoever reads them under mParserLock gets a matching
  // pair.
  const std::scoped_lock lock(mParserLock);
  mbRuningDownloadingWork = running;
  mDownloadingWorkResult = result;
}

int32_t HlsExtractor::OpenPeriodSource(CPeriodSource& source) {
  // Set before Open, so that events during the opening already reach the extractor.
  source.SetListener(this);
  const int64_t began = SteadyMs();
  const int32_t result = source.Open(false);
  // A negative value means not yet measured; only the first opening is timed.
  if (mTimes.firstOpen < 0) mTimes.firstOpen = SteadyMs() - began;
  if (result >= 0) return ME_OK;
  ZudLogPrint(LOG_WARNING, kHlsTag, "%s Open source failed, %d", "startPeriodSource", result);
  // An interrupted opening fails without telling the listener, since nothing is wrong with the
  // segment.
  if (IsInterrupted()) return HLS_PERIOD_FAILED;
  NotifyInfo(HLS_SEGMENT_NOT_OPENED, result);
  ZudLogPrint(LOG_ERROR, kHlsTag, "%s peroidSource open failed!", "startPeriodSource");
  return HLS_PERIOD_FAILED;
}

// Opens the source, builds a parser on it and either makes that the active one or queues both.
// mDownloadPeriodSource changes only at the very end, so after a failure further segments do not
// go to this source.
int32_t HlsExtractor::startPeriodSource(const sp<CPeriodSource>& source, bool first) {
  if (const int32_t error = OpenPeriodSource(*source)) return error;
  // True only until the tracks have been described once; a later seek also passes `first`, but
  // gets its own track information.
  const bool describes = first && !mbDescribed;
  const auto parser =
      CFFmpegStreamParser::Create(source, this, describes ? PARSER_FIRST : PARSER_FOLLOWING);
  ConfigureParser(*parser, source->GetFirstSegment(), describes);
  if (first) ReplaceParser(parser);  // whoever hears that it is ready reads at once
  // Without waiting: the probe of a short segment needs the next one, which this thread hands over.
  const int32_t result = parser->Open(true);
  ZudLogPrint(LOG_INFO, kHlsTag, "%s %ssourceId:%d,source:%p,parser:%p, ret: %d", __func__,
              first ? "first " : "", source->GetId(), Address(source), Address(parser), result);
  if (result != ME_OK) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "%s new stream parser failed on %sfirst play.", __func__,
                first ? "" : "not ");
    // For the first period the parser is already visible to readers, so it has to be taken out
    // again as well as closed.
    parser->Close();
    if (first) ReplaceParser(nullptr);
    return HLS_PERIOD_FAILED;
  }
  if (first) {
    mReadingSeqNumber = source->GetFirstSegment();
  } else {
    // The parser is filed before the source is queued, because popReadyPeriodSource uses the
    // parser of the front source without checking for null.
    SetStreamParser(source->GetId(), parser);
    pushPeriodSource(source);
  }
  // Segments now go to this period, while an earlier one may still be the one that is read.
  mDownloadPeriodSource = source;
  return ME_OK;
}

// The decoders read the tracks that the first parser described: no later one may touch them.
void HlsExtractor::ConfigureParser(CFFmpegStreamParser& parser, int32_t number, bool describes) {
  parser.SetReadyCallback(this);
  parser.SetEnvironment(describes ? mpTracks : std::make_shared<SMediaInfo>(), mpConfig);
  parser.SetOwner(this);
  parser.UpdateReadingIndex(number);
  // The gear of the download; onActiveNextPeriodSource may replace it when reading reaches this
  // period.
  parser.UpdateGearIndex(mGear);
}

// The parser may be gone, and another stand at its address.
void HlsExtractor::onParserFailed(const CFFmpegStreamParser* parser) {
  if (mbSeekInterrupts) return;  // that seek replaces whatever has failed
  // The pointer is only compared, not followed; HasFailed is asked of the parser held now, in case
  // a sound one has taken the address.
  if (parser == mpStreamParser.get() && mpStreamParser->HasFailed()) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "startPeriodSource(first):Close failed mpStreamParser [%p].",
                Address(parser));
    // Stored before the release, so the error is already there once mpStreamParser is null.
    SetWorkResult(true, HLS_PERIOD_FAILED);
    ReleaseActivePeriod();
    DelPeriodSources();
    // Stops onDownloadNext from handing over anything more.
    mLastError = HLS_PERIOD_FAILED;
    if (!mbDescribed) SetState(EXTRACTOR_FAILED);
    return;
  }
  for (const sp<CPeriodSource>& source : PeriodQueue) {
    const sp<CFFmpegStreamParser> queued = GetStreamParser(source->GetId());
    if (queued.get() != parser || !queued->HasFailed()) continue;
    ZudLogPrint(LOG_WARNING, kHlsTag, "startPeriodSource(not first):Close failed mpParser [%p].",
                Address(parser));
    // Read before the deletion, which destroys the queue entry that `source` refers to. Later
    // periods go too and are downloaded again: with periods at 20, 30 and 40, a failure at 30
    // removes 40 and 30 and resumes at 30. The loop must end here, since its iterator is no longer
    // valid.
    const int32_t number = source->GetFirstSegment();
    DelPeriodSources(number);
    return RetryPeriod(number);
  }
}

int32_t HlsExtractor::onActiveNextPeriodSource() {
  onRebuildSource();  // the sourcer does not ask for it after a very short segment
  // The end is reached when no period is queued and the whole list has been handed over; for a
  // live stream the list must also be complete.
  mbAtEnd = PeriodQueue.empty() && mPlaylist && mSeqNumber >= lastSeqNumberInPlaylist &&
            (!mbLive || mPlaylist->isComplete());
  const sp<CPeriodSource> source = popReadyPeriodSource();
  if (!source) {
    ZudLogPrint(LOG_DEBUG, kHlsTag, "onActiveNextPeriodSource():No new periodSource is created.");
    return HLS_PERIOD_FAILED;
  }
  ZudLogPrint(LOG_INFO, kHlsTag, "onActiveNextPeriodSource():Get ready periodSource [%p].",
              Address(source));
  ZudLogPrint(LOG_INFO, kHlsTag, "onActiveNextPeriodSource():Close old mpStreamParser [%p].",
              Address(mpStreamParser));
  // The parser moves from the queue's map to the active place. ReplaceParser closes the old one
  // before its source is released below.
  ReplaceParser(GetStreamParser(source->GetId()));
  SetStreamParser(source->GetId(), nullptr);
  RelPeriodSource(std::exchange(mPeriodSource, source));
  // A negative value means that no reading gear is set; the parser then keeps the gear it was
  // configured with.
  if (mReadingGear >= 0) mpStreamParser->UpdateGearIndex(mReadingGear);
  ZudLogPrint(LOG_INFO, kHlsTag, "[%s] change periodSource sucess sourceId:%d,source:%p,parser:%p",
              __func__, source->GetId(), Address(source), Address(mpStreamParser));
  return ME_OK;
}

// Null while the oldest one's parser is still preparing: it may fail and be tried again.
sp<CPeriodSource> HlsExtractor::popReadyPeriodSource() {
  if (PeriodQueue.empty() || !GetStreamParser(PeriodQueue.front()->GetId())->IsPrepared())
    return nullptr;
  sp<CPeriodSource> source = std::move(PeriodQueue.front());
  PeriodQueue.pop_front();
  return source;
}

void HlsExtractor::SetStreamParser(int32_t id, sp<CFFmpegStreamParser> parser) {
  // Null removes the entry. This does not close the parser; that is up to the caller.
  if (parser)
    mQueuedParsers[id] = std::move(parser);
  else
    mQueuedParsers.erase(id);
}

sp<CFFmpegStreamParser> HlsExtractor::GetStreamParser(int32_t id) const {
  const auto found = mQueuedParsers.find(id);
  return found == mQueuedParsers.end() ? nullptr : found->second;
}

// Of the period that receives the segments.
sp<CFFmpegStreamParser> HlsExtractor::DownloadParser() const {
  // The active period's parser is not in the map of queued ones, so it has to come from
  // mpStreamParser.
  if (!mDownloadPeriodSource || mDownloadPeriodSource == mPeriodSource) return mpStreamParser;
  return GetStreamParser(mDownloadPeriodSource->GetId());
}

void HlsExtractor::ReplaceParser(sp<CFFmpegStreamParser> parser) {
  // After the swap, `parser` holds the old one. It is closed after the unlock, so that threads
  // waiting for mParserLock do not have to wait for Close as well.
  std::unique_lock lock(mParserLock);
  mpStreamParser.swap(parser);
  lock.unlock();
  if (parser) parser->Close();
}

void HlsExtractor::ReleaseActivePeriod() {
  // The parser goes first because it was built on the source that is released next.
  ReplaceParser(nullptr);
  RelPeriodSource(std::exchange(mPeriodSource, nullptr));
}

void HlsExtractor::RelPeriodSource(const sp<CPeriodSource>& source) {
  if (!source) return;
  ZudLogPrint(LOG_DEBUG, kHlsTag, "RelPeriodSource():Close old CPeriodSource[%p].",
              Address(source));
  RemovePeriodSource(source);
  // Otherwise later segments would still be appended to a source that has been removed.
  if (mDownloadPeriodSource == source) mDownloadPeriodSource = nullptr;
}

// Of the queued ones, those that begin with this segment or later.
void HlsExtractor::DelPeriodSources(int32_t fromNumber) {
  // Works from the back and relies on the queue being in ascending order: with periods at 20, 30
  // and 40, a call with 30 leaves only 20. The entry is popped last, because `source` refers to it
  // throughout the body.
  for (; !PeriodQueue.empty() && PeriodQueue.back()->GetFirstSegment() >= fromNumber;
       PeriodQueue.pop_back()) {
    const sp<CPeriodSource>& source = PeriodQueue.back();
    const sp<CFFmpegStreamParser> parser = GetStreamParser(source->GetId());
    ZudLogPrint(LOG_DEBUG, kHlsTag, "DelPeriodSources(%zu):Close old parser[%p].",
                PeriodQueue.size(), Address(parser));
    parser->Close();
    SetStreamParser(source->GetId(), nullptr);
    ZudLogPrint(LOG_DEBUG, kHlsTag, "DelPeriodSources(%zu):Close old CPeriodSource[%p].",
                PeriodQueue.size(), Address(source));
    RelPeriodSource(source);
  }
}

void HlsExtractor::setOtherPeriodSourcesEos(int32_t type) {
  // Covers the queued periods only; BeginPeriod marks the active one itself.
  for (const sp<CPeriodSource>& source : PeriodQueue) source->SetEosType(type);
}
