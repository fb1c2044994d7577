/*
 * Serves the callers of an HLS extractor: their calls become commands for the extractor's own
 * thread or are answered from atomics and from references taken under short locks. The setters
 * come first, then Start posts the command that begins playback and WaitReady blocks until the
 * state is decided. From then on `read` drains the current parser and, when that runs out, asks
 * the own thread for the next period. Errors meet in ReportErr, which keeps the last one for
 * `read` and may tell the listener. Stop raises its flag before it sends its command, so that
 * reads and waits give up early.
 */
#include "media/streams/extractor/hls_extractor.h"

extern "C" {
#include <libavcodec/packet.h>
}

#include "common/osal/clock_time.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/media_packet.h"
#include "media/streams/bitrate/gear_controller.h"
#include "media/streams/extractor/preload_context.h"

namespace {
constexpr const char* kFactoryTag = "hlx_extractor";
// An interrupt does not signal mStateChanged, so WaitReady has to wake this often to notice one.
constexpr std::chrono::milliseconds kInterruptPoll{100};
// Comes on top of the caller's timeout, and is spent only while a ready stream has no duration
// yet.
constexpr std::chrono::milliseconds kDurationWait{500};
// Answers "frameListCount" while there is no parser, so that this differs from an empty list's 0.
constexpr int32_t kNoParser = -2;
}  // namespace

Owned<CExtractor> HlsExtractor::Create(const sp<CDataSource>& source) {
  const std::string url = source->GetUrl();
  ZudLogPrint(LOG_INFO, kFactoryTag, "CExtractorFactory::Create[%p] [%s].", Address(source),
              LogText(url).c_str());
  // Works on a copy, so the items added below do not reach the source's own header.
  SourceOptions options = source->GetHeader() ? *source->GetHeader() : SourceOptions();
  // The constructor reads this item back as mbUrlIsContent; any value but 0 means that the URL
  // argument holds the playlist's text.
  options.add("master_m3u8_content", std::to_string(options.int32Of("raw_master_m3u8")));
  options.add("datasource_id", std::to_string(source->GetId()));
  const int32_t fmp4 = options.int32Of("fmp4_in_hls");
  ZudLogPrint(LOG_INFO, kFactoryTag, "CExtractorFactory::Create FMP4 in the HLS = %d", fmp4);
  ZudLogPrint(LOG_INFO, kFactoryTag, "CExtractorFactory::Create datasource_id: %d",
              source->GetId());
  // The search covers the whole string and minds the case: "m3u8" in a query is enough, "M3U8" is
  // not.
  if (fmp4 != 0 || url.find("m3u8") == url.npos) return nullptr;
  return CreateObject<HlsExtractor>(url, options);
}

// The members are initialized in the order of their declaration. `url` is empty once mUrl has
// taken it, so later initializers must look at mUrl, as mbPeerAssisted does.
HlsExtractor::HlsExtractor(std::string url, const SourceOptions& options)
    : CActiveObject("HlsExtractor"),
      mUrl(std::move(url)),
      mDataSourceId(options.int32Of("datasource_id")),
      mbUrlIsContent(options.int32Of("master_m3u8_content") != 0),
      mbKeepAlive(options.int32Of("enable keep alive", 1) != 0),
      mbPeerAssisted(mUrl.find("iscdn=p2p") != mUrl.npos),
      mResLevel(options.int32Of("source_hd", -1)),
      mEnableMultiTaskWhenMaster(options.int32Of("enable_multi_task_abr")),
      mConcurrencyTask(options.int32Of("concurrent_task_num", 1)) {
  const HlsTrace trace(this, __func__);
  ZudLogPrint(LOG_INFO, kHlsTag, "mConcurrencyTask: %d", mConcurrencyTask.load());
  ZudLogPrint(LOG_INFO, kHlsTag, "mResLevel: %d", mResLevel);
  ZudLogPrint(LOG_INFO, kHlsTag, "mEnableMultiTaskWhenMaster: %d", mEnableMultiTaskWhenMaster);
  ZudLogPrint(LOG_DEBUG, kHlsTag, "%s leave, mEnableMultiTaskWhenMaster: %d", __func__,
              mEnableMultiTaskWhenMaster);
}

// Must succeed before any command is sent, since the base class sets up what mpWorkQ needs. The
// result of CMD_RUN becomes the result of the construction.
int32_t HlsExtractor::Construct() {
  if (const int32_t error = CActiveObject::Construct()) {
    ZudLogReport(LOG_ERROR, kHlsTag, "HlsExtractor inherited Construct failed(%d)!", error);
    return error;
  }
  // Marks the context that was opened earlier for the same path as claimed; Delete removes it by
  // the same key.
  if (const sp<HlsPreloadContext> context = HlsPreloadContext::Find(mUrl))
    context->takenOver = true;
  return mpWorkQ->SendCmd(CMD_RUN);
}

void HlsExtractor::Delete() {
  const HlsTrace trace(this, "~HlsExtractor");
  // Without a work queue, as after a failed construction, there is nothing that could take the
  // stop command. The stop comes before the base class is torn down, because its command still
  // runs on that thread.
  if (mpWorkQ) Stop();
  HlsPreloadContext::Remove(mUrl);
  CActiveObject::Delete();
}

// Takes the lock that NotifyListener holds during a callback, so a call from another thread
// returns only when the old listener is no longer running. Null switches the messages off.
int32_t HlsExtractor::SetListener(IDataSourceListener* listener) {
  const std::scoped_lock lock(mMessageLock);
  mpListener = listener;
  return ME_OK;
}

int32_t HlsExtractor::SetEnvironment(sp<SMediaInfo> tracks, ZudGeneralConfig* config) {
  mpTracks = std::move(tracks);
  mpConfig = config;
  return ME_OK;
}

int32_t HlsExtractor::SetBitrateController(IBitrateController* controller) {
  if (!controller) return -1;
  mpController = controller;
  return ME_OK;
}

// Refused until SetBitrateController has supplied a controller, so the order of these two calls
// matters.
int32_t HlsExtractor::SetAbrScheme(int32_t adaptiveType) {
  if (!mpController) return -1;
  mAbrScheme = adaptiveType;
  return ME_OK;
}

int32_t HlsExtractor::SetAdaptiveSpeed(CAdaptiveSpeed* limiter) {
  if (!limiter) return -1;
  mpLimiter = limiter;
  return ME_OK;
}

int32_t HlsExtractor::Start() {
  const HlsTrace trace(this, __func__);
  const std::scoped_lock lock(mStateLock);
  // A repeated start succeeds without posting the command again.
  if (mExtractorState != EXTRACTOR_IDLE) return ME_OK;
  mExtractorState = EXTRACTOR_STARTED;
  // Read before the command is posted, so the own thread finds both flags settled. Without a
  // context they stay false.
  if (auto* env = Query<IConfigEnvContext>(mpConfig)) {
    mbLive = Item(env->GetSourceContext()->options, "datasource_live_type") != 0;
    mbRebuildParser = Item(env->GetSourceContext()->options, "enable rebuild stream parser") != 0;
  }
  return PostCmd(SCmd(CMD_BEGIN_PLAYBACK));
}

int32_t HlsExtractor::Stop() {
  const HlsTrace trace(this, __func__);
  const CThread::NoExit cleanUp;
  // Only the first caller sends the command and waits for it. A later one returns at once, perhaps
  // while the first stop is still under way.
  return mbStopping.exchange(true) ? ME_OK : SendCmd(SCmd(CMD_HLS_STOP));
}

void HlsExtractor::SetState(ExtractorState state) {
  const std::scoped_lock lock(mStateLock);
  mExtractorState = state;
  mStateChanged.SignalAll();
}

// Returns ME_OK when ready, ME_NO_MODULE when the stream is left to the demuxer, and otherwise a
// failure, timeout or interruption. The deadline is looked at only after a poll has run out: with
// 250 ms the checks fall at about 100, 200 and 300 ms, and the third one gives up.
int32_t HlsExtractor::WaitReady(int32_t timeoutMs) {
  const HlsTrace trace(this, __func__);
  const int64_t deadline = SteadyMs() + timeoutMs;
  // Relies on the order of the enumerators: a state that ends the wait must sort after
  // EXTRACTOR_AWAITED.
  const auto decided = [this] { return mExtractorState > EXTRACTOR_AWAITED; };
  std::unique_lock lock(mStateLock);
  // Changes only STARTED, so a result that is already there is not overwritten. Giving up puts
  // STARTED back, as nobody waits any more.
  if (mExtractorState == EXTRACTOR_STARTED) mExtractorState = EXTRACTOR_AWAITED;
  while (mStateChanged.WaitRelative(lock, kInterruptPoll, decided) == ME_TIMEOUT) {
    const bool abandoned = IsAbandoned();
    if (!abandoned && SteadyMs() < deadline) continue;
    if (mExtractorState == EXTRACTOR_AWAITED) mExtractorState = EXTRACTOR_STARTED;
    if (abandoned) return HLS_INTERRUPTED;
    // ReportErr runs the listener, which might call back into a method that takes mStateLock, such
    // as Seek.
    lock.unlock();
    ReportErr(MVERR_HTTP_TIMEOUT, true);  // the stop that follows reports nothing
    return ME_TIMEOUT;
  }
  // A pre-play can be ready before the playlist has ended, and callers ask for the duration at
  // once.
  mStateChanged.WaitRelative(lock, kDurationWait, [this] {
    // Zero means that the duration is not known yet. A negative value also ends the wait, and
    // GetDuration shows it as 0. Leaving READY ends it too, since a failure may still follow.
    return mDurationUs != 0 || mExtractorState != EXTRACTOR_READY;
  });
  if (mExtractorState == EXTRACTOR_REFUSES) return ME_NO_MODULE;
  return mExtractorState == EXTRACTOR_READY ? ME_OK : ME_FAILED;
}

// Before the start it only notes the position; afterwards it waits until the own thread has
// carried out the seek. mSeekLock stays held all the while, so a second seek cannot mix its flags
// with those of the first.
int32_t HlsExtractor::Seek(int64_t timeMs, int32_t mode) {
  ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::seek begin [%ld] !", timeMs);
  const std::scoped_lock turn(mSeekLock);
  if (const std::scoped_lock lock(mStateLock); mExtractorState == EXTRACTOR_IDLE) {
    // A preloaded path was opened at a start time of its own, so the position given here is
    // dropped. Otherwise 2500 ms is kept as 2500000 us, and the start uses it.
    if (!IsPreloadedUrl(mUrl)) mStartPosition = {MillisToMicros(timeMs), mode};
    return ME_OK;
  }
  if (timeMs < 0) return ME_OK;
  mbSeekDone = false;
  if (!mbFirstSegment) {
    // Set before the interrupt itself: in the other order IsAbandoned could see an interrupt
    // without its reason and give up a playlist for a mere seek.
    mbSeekInterrupts = true;
    SetInerrupt(true);
  }
  // Both values are milliseconds. With an end of 60000 a seek to 60000 lifts the limit, while one
  // to 59999 keeps it.
  if (const int64_t end = mDownloadDataEndPosition; end > 0 && timeMs >= end) {
    ZudLogPrint(LOG_INFO, kHlsTag, "Seek to > mDownloadDataEndPosition[%ld,%ld]!", timeMs, end);
    mDownloadDataEndPosition = -1;
  }
  ZudLogPrint(LOG_DEBUG, kHlsTag, "HlsExtractor::seek [%ld] 2!", timeMs);
  SCmd seek(CMD_SEEK);
  seek.param.setInt64("timeUs", MillisToMicros(timeMs));
  seek.param.setInt32("mode", mode);
  const int32_t result = SendCmd(seek);
  ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::seek end [%ld] !", timeMs);
  return result;
}

void HlsExtractor::SetInerrupt(bool interrupt) {
  ZudLogPrint(LOG_INFO, kHlsTag, "Enter SetInerrupt: %d", interrupt);
  // After Stop the engine's flag may be another sourcer's.
  if (auto* env = Query<IConfigEnvContext>(mpOwner); env && !mbStopping)
    env->SetSourceInterrupt(interrupt);
  // The own flag follows even after a stop; only the engine's shared flag is left alone then.
  mbInterrupt = interrupt;
}

// Any one of three sources is enough: a stop, the flag set through SetInerrupt, or the owner's
// callback.
bool HlsExtractor::IsInterrupted() {
  return mbStopping || mbInterrupt || (mpInterruptQuery && mpInterruptQuery->IsInterrupted());
}

void HlsExtractor::NotifyListener(SMsg message) {
  const std::scoped_lock lock(mMessageLock);
  if (mpListener) mpListener->MsgProc(message);
}

void HlsExtractor::NotifyInfo(int32_t code, int32_t extendCode) {
  SMsg report(MSG_DATASOURCE_INFO);
  report.param.setInt32("info_code", code);
  report.param.setInt32("info_extend_code", extendCode);
  NotifyListener(report);
}

// Without `force` it is an error that running playback gets over.
void HlsExtractor::ReportErr(int32_t error, bool force) {
  const bool interrupted = IsInterrupted();
  ZudLogReport(interrupted ? LOG_INFO : LOG_ERROR, kHlsTag, "ReportErr, err:%d, interrupt: %d",
               error, interrupted);
  // While a parser exists such an error leaves no trace but the log line: `read` does not see it
  // and the listener is not told.
  if (!force && CurrentParser()) return;
  // Kept even when interrupted, so `read` can return it although the listener hears nothing.
  mLastError = error;
  if (interrupted) return;
  // These three codes are sent under their own number, others under the general one: 11018 goes
  // out as (11018, 11018), but 34901 as (11010, 34901).
  const bool named = error == HLS_PLAYLIST_NOT_OPENED || error == HLS_PLAYLIST_MALFORMED ||
                     error == HLS_SEGMENT_NOT_OPENED;
  NotifyInfo(named ? error : HLS_PREPARE_FAILED, error);
}

void HlsExtractor::Fail(int32_t error, bool force) {
  // Zero in mLastError means no error, so a failure without a code becomes -1. The report comes
  // before the state, so whoever SetState wakes finds the error already recorded.
  ReportErr(error != 0 ? error : -1, force);
  SetState(EXTRACTOR_FAILED);
}

void HlsExtractor::FailStart(int32_t error) {
  // The demuxer is less strict with a list's text.
  if (error != HLS_NOT_FOR_US && error != HLS_PLAYLIST_MALFORMED) return Fail(error);
  ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor leaves the stream to the demuxer");
  // Sets no error and sends no message; WaitReady turns this state into ME_NO_MODULE.
  SetState(EXTRACTOR_REFUSES);
}

sp<Playlist> HlsExtractor::CurrentPlaylist() {
  // The returned reference keeps the list alive after the lock is gone, even if the own thread
  // puts another in its place.
  const std::scoped_lock lock(mPlaylistLock);
  return mPlaylist;
}

sp<Playlist> HlsExtractor::VariantPlaylist(int32_t gear) {
  const std::scoped_lock lock(mPlaylistLock);
  // Null stands both for a gear out of range, such as -1, and for a variant whose list was not
  // fetched yet.
  return gear >= 0 && gear < std::ssize(mMediaPlaylists) ? mMediaPlaylists[gear].playlist : nullptr;
}

sp<CFFmpegStreamParser> HlsExtractor::CurrentParser() {
  const std::scoped_lock lock(mParserLock);
  return mpStreamParser;
}

int32_t HlsExtractor::read(CMediaSample* sample) {
  if (!sample || mbStopping) {
    ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::read parameter error !");
    return -1;
  }
  const sp<CFFmpegStreamParser> parser = CurrentParser();
  if (!parser) return ReadWithoutParser();
  // Runs on a reference of its own and without mParserLock, so a slow read does not hold up a
  // change of parser.
  const int32_t result = parser->ReadSample(sample);
  if (result == ME_OK) {
    StampStreamType(*sample->packet);
    return ME_OK;
  }
  // The first sample of the new period comes with the next call, hence pending. This is tried
  // before the end is reported, so a period that is still queued gets played.
  if (result == AVERROR_EOF && activeNextPeriodSource() == ME_OK) return ME_PENDING;
  if (result == AVERROR_EOF && mbAtEnd) {
    ZudLogPrint(LOG_INFO, kHlsTag, "HlsExtractor::read() return ME_EOS[] !");
    return kExtractorEndOfStream;
  }
  // A period that is whole is played to its end before a later one's failure is told.
  if (const int32_t error = mLastError;
      error != 0 && (result != AVERROR(EAGAIN) || !parser->WillEnd())) {
    ZudLogPrint(LOG_WARNING, kHlsTag, "HlsExtractor::read() mLastError[%d] !", error);
    return error;
  }
  // The parser has run dry but more is expected, so the end of its data must not look like the end
  // of the stream. Other results pass through unchanged.
  if (result != AVERROR_EOF) return result;
  ZudLogPrint(LOG_DEBUG, kHlsTag, "HlsExtractor::read()return busy[] !");
  return ME_PENDING;
}

int32_t HlsExtractor::ReadWithoutParser() {
  const std::scoped_lock lock(mParserLock);
  // A parser may have arrived since `read` looked, in which case the caller just tries again.
  if (mpStreamParser) return AVERROR(EAGAIN);
  ZudLogPrint(LOG_DEBUG, kHlsTag,
              "HlsExtractor::read[%p] failed,mpStreamParser is NULL!, mbRuningDownloadingWork(%d), "
              "mDownloadingWorkResult(%d)",
              Address(this), mbRuningDownloadingWork, mDownloadingWorkResult);
  if (!mbRuningDownloadingWork) return -1;
  // The caller must see a negative number whatever sign the stored result has: 5 and -5 both give
  // -5.
  return mDownloadingWorkResult == 0 ? AVERROR(EAGAIN) : -std::abs(mDownloadingWorkResult);
}

// Those above know qualities by their stream type, not by their gear.
void HlsExtractor::StampStreamType(AVPacket& packet) {
  packet.flags |= PACKET_FLAG_SLICE_TYPE;
  PacketOrigin origin = GetPacketOrigin(packet);
  // The type is looked up once per gear and segment. After gear 0, segment 39, the first packet of
  // gear 1, segment 40 triggers a lookup and the rest of segment 40 reuses it. A packet with a
  // negative gear takes the last known type.
  if (origin.gear >= 0 && (origin.gear != mRead.gear || origin.segment != mRead.segment)) {
    mRead.gear = origin.gear;
    mRead.segment = origin.segment;
    if (const int32_t type = StreamTypeOf(origin.gear); type != -1) mRead.streamType = type;
  }
  // From here on the packet's gear field holds a stream type, so a packet must not be stamped
  // twice.
  origin.gear = mRead.streamType;
  SetPacketOrigin(packet, origin);
}

int32_t HlsExtractor::StreamTypeOf(int32_t gear) {
  if (int32_t type = -1;
      mpController && mpController->GetStreamTypeByGearIndex(gear, &type) == ME_OK) {
    ZudLogPrint(LOG_DEBUG, kHlsTag, "HlsExtractor get quality sucess index(%d, %d)", gear, type);
    return type;
  }
  ZudLogPrint(LOG_DEBUG, kHlsTag, "HlsExtractor get quality sucess pre null(%d, %d)", gear,
              mStartStreamType.load());
  // Without an answer from the controller the type of the start serves for every gear; it is -1
  // until set.
  return mStartStreamType;
}

int32_t HlsExtractor::activeNextPeriodSource() {
  ZudLogPrint(LOG_DEBUG, kHlsTag, "HlsExtractor::activeNextPeriodSource begin !");
  // Blocks the reading thread until the own thread has answered. Whatever the cause of a refusal,
  // the caller sees only HLS_PERIOD_FAILED.
  const bool changed = SendCmd(SCmd(CMD_HLS_ACTIVE_NEXT_PERIOD_SOURCE)) == ME_OK;
  ZudLogPrint(LOG_DEBUG, kHlsTag, "HlsExtractor::activeNextPeriodSource %s !",
              changed ? "change peroidsource ok" : "end");
  return changed ? ME_OK : int32_t{HLS_PERIOD_FAILED};
}

int32_t HlsExtractor::SetParameter(std::string_view type, std::string_view argument) {
  ZudLogPrint(LOG_INFO, kHlsTag, "SetParameter, type:%s, arg:%s", LogText(type).c_str(),
              LogText(argument).c_str());
  // Other types, and paths that were not preloaded, are accepted and have no effect.
  if (type.find("rebuild") != type.npos && IsPreloadedUrl(mUrl)) Post(CMD_HLS_REBUILD_SOURCE);
  return ME_OK;
}

// Downloads never stop at this position, so a later one has no pass to start.
int32_t HlsExtractor::SetDownloadDataEndPosition(int64_t position) {
  // Zero or less leaves an earlier limit in place and still returns ME_OK.
  if (position > 0) mDownloadDataEndPosition = position;
  return ME_OK;
}

void HlsExtractor::SetRenderStreamType(int32_t streamType) {
  mRenderStreamType = streamType;
  // The singleton is shared by all extractors of the process, while mRenderStreamType serves this
  // one alone.
  CLastPlayGear::GetInstance()->SetGear(streamType);
}

void HlsExtractor::NotifyCurrentBuffer(int32_t seconds) {
  AMessage items;
  items.setInt32("curent buffer", seconds);
  Post(CMD_HLS_NOTIFY_BUFFER_MONITOR, items);
}

int32_t HlsExtractor::GetTrackCount() {
  const auto parser = CurrentParser();
  return parser ? parser->GetTrackCount() : 0;
}

std::optional<TrackFormat> HlsExtractor::GetTrackFormat(int32_t index) {
  const auto parser = CurrentParser();
  return parser ? parser->GetTrackFormat(index) : std::nullopt;
}

int32_t HlsExtractor::SelectTrack(int32_t index) {
  // Without a parser the choice is dropped, not kept for later, and the result is still ME_OK.
  if (const auto parser = CurrentParser()) parser->SelectTrack(index);
  return ME_OK;
}

int32_t HlsExtractor::UnselectTrack(int32_t index) {
  if (const auto parser = CurrentParser()) parser->UnselectTrack(index);
  return ME_OK;
}

bool HlsExtractor::AddSegmentDuration(int32_t number, int64_t* milliseconds) {
  const sp<Playlist> playlist = CurrentPlaylist();
  const std::optional<Segment> segment =
      playlist ? SegmentNumbered(*playlist, number) : std::nullopt;
  // Adds to the caller's sum, which stays untouched when the number is not in the list. Each
  // segment is cut to whole milliseconds, so 9999999 us adds 9999.
  if (segment) *milliseconds += segment->durationUs / 1000;
  return segment.has_value();
}

int64_t HlsExtractor::GetCurrentBitrate() {
  const auto parser = CurrentParser();
  return parser ? parser->getCurrentBitrate() : 0;
}

int64_t HlsExtractor::GetAverageBitrate() {
  return mAverageBitrate != 0 ? mAverageBitrate.load() : GetCurrentBitrate();
}

StartPlayTimes HlsExtractor::getStartPlayParam() {
  ZudLogPrint(LOG_VERBOSE, kHlsTag, "HlsExtractor::getStartPlayParam enter");
  const auto parser = CurrentParser();
  if (!parser)
    ZudLogPrint(LOG_DEBUG, kHlsTag, "HlsExtractor::getStartPlayParam, mpStreamParser is NULL");
  // The parser's times form the base, and the three below are replaced by the extractor's own. A
  // first open that never happened is stored as -1 and shown as 0.
  StartPlayTimes times = parser ? parser->getStartPlayParam() : StartPlayTimes();
  times.avioOpen = std::max<int64_t>(mTimes.firstOpen, 0);
  times.m3u8Download = mTimes.firstPlaylistData;
  times.m3u8Parse = mTimes.m3u8ParseAndDownloadFirstTsTimeMs;
  ZudLogPrint(LOG_VERBOSE, kHlsTag, "getStartPlayParam m3u8ParseAndDownloadFirstTsTimeMs = %ld",
              times.m3u8Parse);
  return times;
}

// The query carries both question and answer. One question is answered per call, the first that
// matches in this order, and an unknown one is left as it is.
int32_t HlsExtractor::GetInfo(AMessage* query) {
  if (HasItem(*query, "Qoe calc info"))
    query->setInt32("occur skip ts", mbSkippedSegment);
  else if (HasItem(*query, "get slice url"))
    query->setString("slice url", SliceUrlAt(Item(*query, "curr slice id", -1)).c_str());
  else if (HasItem(*query, "preload segment duration"))
    query->setInt32("preload segment duration", mPreloadDurationMs);
  return ME_OK;
}

// In the gear that is shown.
std::string HlsExtractor::SliceUrlAt(int32_t index) {
  sp<Playlist> playlist = CurrentPlaylist();
  // Two steps lead from the shown stream type to a gear: first its type index, then the gear of
  // that index. If the controller does not know the type the URL stays empty, because the current
  // list may belong to another gear.
  if (int32_t type = -1; mAbrScheme > 0 && mpController && mRenderStreamType >= 0) {
    const bool known = mpController->GetTypeIndexByStreamType(mRenderStreamType, &type) == ME_OK;
    playlist =
        known ? VariantPlaylist(mpController->GetResolutionGearIndexByTypeIndex(type)) : nullptr;
  }
  const std::string url = playlist ? SegmentAt(*playlist, index).value_or(Segment()).uri : "";
  ZudLogPrint(LOG_DEBUG, kHlsTag, "get slice %d with url %s", index, LogText(url).c_str());
  return url;
}

// Unlike GetInfo it answers every known name that the query holds, and adds none that was not
// asked for.
int32_t HlsExtractor::GetQoeInfo(AMessage* query) {
  const auto answer = [query](const char* name, int32_t value) {
    if (HasItem(*query, name)) query->setInt32(name, value);
  };
  const auto parser = CurrentParser();
  answer("frameListCount", parser ? parser->GetFrameListCount() : kNoParser);
  // The own thread changes mbVariant and mUpGearTime under this lock.
  const std::scoped_lock lock(mPlaylistLock);
  answer("isVariant", mbVariant);
  for (const char* name : {"hdupBuffer", "hd2upBuffer", "hd3upBuffer", "hdupTs", "hd2upTs",
                           "hd3upTs", "sddownBuffer", "hddownBuffer", "hd2downBuffer"}) {
    const auto found = mUpGearTime.find(name);
    // A name without an entry is answered with -1.
    answer(name, found == mUpGearTime.end() ? -1 : found->second);
  }
  return ME_OK;
}
