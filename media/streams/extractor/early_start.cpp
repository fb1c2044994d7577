// The two ways in which playback begins before the playlist has been read.

#include "common/osal/clock_time.h"
#include "media/rezav/config/config.h"
#include "media/streams/datasource/slice_url_writer.h"
#include "media/streams/extractor/hls_extractor.h"
#include "media/streams/extractor/preload_context.h"

int32_t HlsExtractor::attachPreloadSource(Fetched* fetched) {
  const sp<HlsPreloadContext> context = HlsPreloadContext::Find(mUrl);
  std::optional<HlsPreloadContext::Prepared> prepared = context ? context->Take() : std::nullopt;
  // The same code comes back when there is nothing prepared and when the prepared segment does not
  // open, so the caller cannot tell the two apart.
  if (!prepared) return HLS_INTERRUPTED;

  // The prepared source is both read and downloaded to, as after a start with `first`.
  mPeriodSource = mDownloadPeriodSource = prepared->source;
  // The source was prepared elsewhere and needs this extractor's interrupt callback. The parser
  // likewise gets its tracks and callbacks here, before it is opened.
  mPeriodSource->SetReaderInterruptCallback(ReaderInterrupt());
  ConfigureParser(*prepared->parser, prepared->start.number, true);
  ReplaceParser(prepared->parser);
  // The duration is known by the time that playback is called ready.
  mDurationUs = prepared->playlist->parsedDurationUs() + 1;
  mPreloadDurationMs = prepared->start.durationUs / 1000;
  // Unlike in startPeriodSource, this call waits for the result.
  if (mpStreamParser->Open(false) != ME_OK) {
    ZudLogPrint(LOG_WARNING, kHlsTag, "attachPreloadSource: the preloaded segment does not open");
    mPreloadDurationMs = -1;
    ReleaseActivePeriod();
    return HLS_INTERRUPTED;
  }
  mbFirstSegment = false;
  // The prepared segment counts as the first one handed over, so the next regular pass opens a
  // period of its own for what follows.
  mbAwaitsRebuild = mbNextBeginsPeriod = true;
  // updateURLDirect goes on from this number.
  mEarly.handedOver = prepared->start.number;
  *fetched = {std::move(prepared->playlist), std::move(prepared->text)};
  return ME_OK;
}

void HlsExtractor::TryPrePlay(const Playlist& playlist, int64_t requestedMs) {
  // The list may still be growing. Nothing starts until the part read so far reaches the start
  // position: for a start at 30 s, 24 s are not enough and 30 s are. Once a first segment is
  // running, further calls do nothing.
  if (!mbFirstSegment || playlist.size() == 0 ||
      playlist.parsedDurationUs() < mStartPosition.timeUs)
    return;
  const int32_t index = findStartSegment(mStartPosition.timeUs, mStartPosition.mode, playlist);
  const std::optional<Segment> segment = SegmentAt(playlist, index);
  if (!segment) return;
  ZudLogPrint(LOG_INFO, kHlsTag, "fetchDatasync() find start ts: %d", index);
  ZudLogPrint(LOG_INFO, kHlsTag, "itemDurationOffsetUs %ld ", segment->startMs * 1000);
  if (mTimes.firstPlaylistData == 0) mTimes.firstPlaylistData = SteadyMs() - requestedMs;
  // mbFirstSegment is still set after a failure, so a later call can try again.
  if (runDownloadingWorkPrePlay(*segment) != ME_OK)
    return ZudLogPrint(LOG_WARNING, kHlsTag, "fetchDatasync pre play first ts failed!");

  mTimes.m3u8ParseAndDownloadFirstTsTimeMs = SteadyMs() - requestedMs;
  ZudLogPrint(LOG_INFO, kHlsTag, "fetchDatasync m3u8ParseAndDownloadFirstTsTimeMs = %ld",
              mTimes.m3u8ParseAndDownloadFirstTsTimeMs.load());
  mbFirstSegment = false;
  mEarly.handedOver = segment->number;
  mEarly.begun = true;
  if (mpConfig) mpConfig->SetInt32("pre playing while parse list", 1);
}

int32_t HlsExtractor::runDownloadingWorkPrePlay(const Segment& segment) {
  // Stored before it has started, unlike in runDownloadingWork. A failure therefore has to go
  // through ReleaseActivePeriod, which clears the parser and the source.
  mPeriodSource = createPeriodSourcePreLoad(segment);
  if (!mPeriodSource) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "%s createPeriodSourcePreLoad failed", __func__);
    return HLS_PERIOD_FAILED;
  }
  if (startPeriodSource(mPeriodSource, true) == ME_OK) return ME_OK;
  ZudLogPrint(LOG_ERROR, kHlsTag, "runDownloadingWorkPrePlay startPeriodSource failed!");
  ReleaseActivePeriod();
  return HLS_PERIOD_FAILED;
}

sp<CPeriodSource> HlsExtractor::createPeriodSourcePreLoad(const Segment& segment) {
  constexpr int32_t kEndUnknown = 9999;
  SourceOptions options = SegmentOptions(segment, segment.startMs);
  // The last number of the period is not known while the list is being read, so one far ahead is
  // given: segment 5 leads to 10004.
  options.add("max_segment_no", std::to_string(segment.number + kEndUnknown));
  ZudLogPrint(LOG_INFO, kHlsTag, "createPeriodSourcePreLoad() Max segnumber %s",
              options.valueOf("max_segment_no"));
  ZudLogPrint(LOG_DEBUG, kHlsTag, "createPeriodSourcePreLoad() TS Number %d", segment.number);
  sp<CPeriodSource> source =
      createPeriodSource(AddPcdnFlag(segment.uri, PCDN_START), segment.number, std::move(options));
  if (source)
    ZudLogPrint(LOG_DEBUG, kHlsTag, "createPeriodSourcePreLoad():Creat new CPeriodSource[%p].",
                Address(source));
  else
    ZudLogPrint(LOG_ERROR, kHlsTag, "HlsExtractor::createPeriodSourcePreLoad add %s failed",
                CPeriodSource::kUrl);
  return source;
}

// One segment for each that has finished, while two more are known.
int32_t HlsExtractor::updateURLDirect(const Playlist& playlist) {
  // Two more segments must be known: after 5, a list up to 7 is enough and one up to 6 is not.
  if (!mEarly.downloadFinished || !mDownloadPeriodSource || mEarly.handedOver < 0 ||
      mEarly.handedOver + 2 > LastNumber(playlist))
    return ME_OK;
  const std::optional<Segment> segment = SegmentNumbered(playlist, mEarly.handedOver + 1);
  // A discontinuity needs a new period, which this path does not open. handedOver stays, so the
  // segment remains to be dealt with.
  if (!segment || segment->discontinuity) {
    ZudLogPrint(LOG_VERBOSE, kHlsTag, "Can not update url direct because meet discontinuity!");
    return ME_OK;
  }
  // Cleared before the append, so that a report of completion arriving during the call is not
  // wiped out afterwards. On failure it is set again, and the next call tries the same segment.
  mEarly.downloadFinished = false;
  if (const int32_t error = updateURLsDirectly(*segment)) {
    ZudLogPrint(LOG_WARNING, kHlsTag, "update url direct failed!");
    mEarly.downloadFinished = true;
    return error;
  }
  // Moves only after success, so no segment is skipped.
  mEarly.handedOver = segment->number;
  ZudLogPrint(LOG_INFO, kHlsTag, "[update url direct(To PeroidSource %p)]:  %d",
              Address(mDownloadPeriodSource), segment->number);
  return ME_OK;
}

int32_t HlsExtractor::updateURLsDirectly(const Segment& segment) {
  // Shorter than updateURLs: there is no speed limiter, predicted timeout or end mark here, and
  // mSeqNumber and the live clock stay as they are. Progress is kept in mEarly alone.
  const SourceOptions options{
      {"url_type", "2"},
      {"slice_gear_index", std::to_string(mGear)},
      {"chunk_size", std::to_string(getRecentBitrate(segment.number).chunkSize)}};
  if (mDownloadPeriodSource->AppendUrl(
          EncodeMvsScheme(segment.uri, segment.number, 0, mbPeerAssisted), options) != 0) {
    ZudLogPrint(LOG_ERROR, kHlsTag, "updateURLsDirectly [%d] failed.", segment.number);
    return HLS_PERIOD_FAILED;
  }
  ZudLogPrint(LOG_DEBUG, kHlsTag, "updateURLsDirectly [%d][%d].", segment.number, mGear);
  return ME_OK;
}
