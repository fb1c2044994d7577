#pragma once

#include <functional>
#include <map>
#include <span>

#include "media/player_types/renewable_address.h"
#include "media/rezav/module/sourcer.h"
#include "media/streams/extractor/hls_log.h"
#include "media/streams/extractor/playlist_items.h"
#include "media/streams/interfaces/bitrate_controller.h"
#include "media/streams/period/stream_parser.h"

// The extractor's own results; the application hears of them as "info_extend_code".
enum HlsError : int32_t {
  HLS_PREPARE_FAILED = 11010,
  HLS_PLAYLIST_NOT_OPENED = 11018,
  HLS_PLAYLIST_MALFORMED = 11019,
  HLS_SEGMENT_NOT_OPENED = 11600,
  HLS_NOT_FOR_US = 11602,  // an HLS stream that only the demuxer plays; never reported
  HLS_PERIOD_FAILED = 31901,
  HLS_NO_PLAYLIST = 34901,
  HLS_INTERRUPTED = 100000,
};

// For times that a caller chose.
inline int64_t MillisToMicros(int64_t milliseconds) {
  return std::clamp(milliseconds, INT64_MIN / 1000, INT64_MAX / 1000) * 1000;
}

struct VariantRecord {
  bool HasSoundApart() const { return !audioUri.empty() && audioUri != uri; }

  std::string uri{};
  std::string audioUri{};
  int32_t bandwidth = 0;
  std::string streamType{};
  int64_t masterIndex = 0;
  sp<Playlist> playlist{};  // null until it was fetched
};

// Plays an HLS stream with the gears that a bitrate controller chooses.
//
// Each finished download starts a pass on the extractor's thread, which hands the next segment to a
// period source; a discontinuity begins a new one. Each period has a parser, and `read` drains one
// after the other. The private operations run on that thread, unless they say otherwise.
class HlsExtractor final : public CExtractor,
                           public CActiveObject,
                           public IDataSourceListener,
                           private IStreamParserReady,
                           private IStreamParserOwner,
                           private IInterruptQuery {
 public:
  // Null for a source that is no HLS stream, or one with fMP4 segments.
  static Owned<CExtractor> Create(const sp<CDataSource>& source);

  // Opens a local playlist at this time, for the extractor that will be made for the same path.
  // Any thread may call these.
  static int32_t addPreloadContext(const char* path, int64_t startMs);
  static int32_t closePreloadContext(const char* path);
  static int32_t closeAllPreloadContext();
  static bool IsPreloadedUrl(const std::string& path);

  HlsExtractor(std::string url, const SourceOptions& options);
  int32_t Construct();
  void Delete() override;
  void* QueryInterface(const InterfaceId& id) override { return CActiveObject::QueryInterface(id); }

  int32_t Start() override;
  int32_t Stop() override;
  int32_t WaitReady(int32_t timeoutMs) override;
  int32_t read(CMediaSample* sample) override;
  int32_t Seek(int64_t timeMs, int32_t mode) override;
  void SetInerrupt(bool interrupt) override;

  int32_t SetListener(IDataSourceListener* listener) override;
  void SetInterruptCallback(IInterruptQuery* query) override { mpInterruptQuery = query; }
  void SetOwner(ZudGeneralConfig* config) override { mpOwner = config; }
  int32_t SetEnvironment(sp<SMediaInfo> tracks, ZudGeneralConfig* config) override;
  int32_t SetBitrateController(IBitrateController* controller) override;
  int32_t SetAbrScheme(int32_t adaptiveType) override;
  int32_t SetAdaptiveSpeed(CAdaptiveSpeed* limiter) override;

  int32_t SetParameter(std::string_view type, std::string_view argument) override;
  int32_t SetDownloadDataEndPosition(int64_t position) override;
  void SetRenderStreamType(int32_t streamType) override;
  void NotifyCurrentBuffer(int32_t seconds) override;

  int32_t GetTrackCount() override;
  std::optional<TrackFormat> GetTrackFormat(int32_t index) override;
  int32_t SelectTrack(int32_t index) override;
  int32_t UnselectTrack(int32_t index) override;
  int32_t GetState() override { return mExtractorState; }
  int32_t GetCurrentStreamType() override { return mRead.streamType; }
  bool AddSegmentDuration(int32_t number, int64_t* milliseconds) override;
  int64_t GetDuration() override { return std::max<int64_t>(mDurationUs, 0); }
  int64_t GetCurrentBitrate() override;
  int64_t GetAverageBitrate() override;
  StartPlayTimes getStartPlayParam() override;
  int32_t TakeSeekSeqNumber() override { return mSeekSeqNumber.exchange(-1); }
  int32_t GetInfo(AMessage* query) override;
  int32_t GetQoeInfo(AMessage* query) override;

  int32_t PostCommand(SCmd cmd, bool wait) {
    return wait ? SendCmd(std::move(cmd)) : PostCmd(std::move(cmd));
  }
  // On the threads of the period sources.
  int32_t MsgProc(SMsg& message) override;

 private:
  static constexpr int32_t kModelScheme = 2;
  static constexpr int32_t kPeriodRetries = 3;
  // A live list that ends so far before the latest segment is no old copy: its server has begun to
  // count anew.
  static constexpr int32_t kRestartDistance = 30;
  // A parser's preparation has failed; `first` names it.
  static constexpr int32_t CMD_HLS_PARSER_FAILED = 544;

  struct Fetched {
    sp<Playlist> playlist{};
    std::string text{};
    uint64_t hash = 0;
    int32_t error = 0;
  };
  // Only the list that playback begins with may start it while it is still arriving.
  enum class Fetch { kPlain, kStart };
  struct SegmentRate {
    int32_t bitrate = 0;
    int32_t chunkSize = 0;
    int64_t durationUs = 0;
  };

  static int32_t Item(const AMessage& items, const char* name, int32_t absent = 0) {
    items.findInt32(name, &absent);
    return absent;
  }

  // hls_extractor.cpp; any thread.
  bool IsInterrupted() override;
  // A seek is no reason to give up a playlist.
  bool IsAbandoned() {
    return mbStopping || (IsInterrupted() && !mbSeekInterrupts && IsInterrupted());
  }
  void NotifyListener(SMsg message) override;
  AVIOInterruptCB ReaderInterrupt() {
    return {ZudFormatInterruptCallback, static_cast<IInterruptQuery*>(this)};
  }
  void NotifyInfo(int32_t code, int32_t extendCode);
  void ReportErr(int32_t error, bool force);
  void SetState(ExtractorState state);
  void Fail(int32_t error, bool force = true);
  void FailStart(int32_t error);
  sp<Playlist> CurrentPlaylist();
  sp<Playlist> VariantPlaylist(int32_t gear);
  sp<CFFmpegStreamParser> CurrentParser();
  int32_t ReadWithoutParser();
  void StampStreamType(AVPacket& packet);
  int32_t StreamTypeOf(int32_t gear);
  int32_t activeNextPeriodSource();
  std::string SliceUrlAt(int32_t index);

  // commands.cpp
  void OnRun() override;
  int32_t ProcessCmd(SCmd& cmd) override;
  void OnParserReady(CFFmpegStreamParser* parser, int32_t result) override;
  // The first period has no sound, or no pictures, as an advertisement may. Only the demuxer looks
  // further.
  bool MayLackLateTracks();
  IPlayerNotify* GetPlayerListener(int32_t id);
  void OnDownloadComplete(const AMessage& items);
  void OnSegmentStart(const AMessage& items);
  void Post(int32_t code, const AMessage& items = AMessage());
  void onStart();
  void onStop();
  void onReadSegmentComplete(const AMessage& items);
  void onNotifyBufferMonitor(const AMessage& items);
  void onCachedDurations(const AMessage& items);
  void onRebuildSource();

  // playlist_fetch.cpp; also on the playlist thread.
  Fetched fetchPlaylist(const std::string& uri, Fetch kind, bool isContent = false);
  Fetched FetchWithRetries(const std::string& uri, Fetch kind, const char* caller,
                           bool isContent = false, std::optional<int32_t> gear = {});
  int32_t fetchDatasync(const std::string& url, Fetch kind, Fetched* fetched);
  int32_t ReadChunks(const std::function<int32_t(std::span<uint8_t>)>& read, bool remote,
                     Fetch kind, Fetched* fetched);
  int32_t TakeChunk(std::string_view chunk, bool remote, Fetched* fetched);
  static std::string readLocalUrl(const std::string& path);
  void download_m3u8_thread(int32_t gear);
  bool IsOtherMediaPlaylist(const Fetched& fetched) const;

  // early_start.cpp
  int32_t attachPreloadSource(Fetched* fetched);
  void TryPrePlay(const Playlist& playlist, int64_t requestedMs);
  int32_t runDownloadingWorkPrePlay(const Segment& segment);
  sp<CPeriodSource> createPeriodSourcePreLoad(const Segment& segment);
  int32_t updateURLDirect(const Playlist& playlist);
  int32_t updateURLsDirectly(const Segment& segment);

  // playlist_choice.cpp
  void onFetchPlaylist();
  void BeginDownloads();
  void onUpdatePlaylist();
  StreamAddress::Outcome JudgeAddress(const Fetched& fetched);
  bool RenewVariants();
  void FindPlaceIn(const Playlist& other);
  bool GoesOn(const Playlist& playlist) const;
  bool CountsAnew(const Playlist& playlist) const {
    return !playlist.isComplete() && LastNumber(playlist) + kRestartDistance < mSeqNumber;
  }
  bool WaitForRefresh(int64_t fetchedUs);
  void AcceptPlaylist(const Fetched& fetched);
  void MeasurePlaylist();
  std::vector<VariantRecord> VariantsOf(const Playlist& master) const;
  void ListVariants();
  int32_t ChooseStartGear();
  int32_t selectStartPlaylist();
  void DropVariant(int32_t gear);
  int32_t fetchFullPlaylist();
  GearLadder Ladder() const;
  SourceDescription Describe(const Playlist& playlist, int32_t gear, size_t segments) const;
  void updateSourceInfo(int32_t gear);
  void updateFullSourceInfo(int32_t gear);

  // seek.cpp
  int32_t GetMediaSequence() const { return mPlaylist ? FirstNumber(*mPlaylist) : 0; }
  int32_t MaxSeqNumberInPeriod(int32_t number) const;
  void initStartSegment();
  void seekStartSegment(int64_t startUs, int32_t mode);
  void onSeek(const AMessage& items);
  void SwitchGearForSeek(int32_t downloading);
  std::string getNetCacheURI() const;
  bool CanSeekInPeriod(const Segment& target) const;
  void SeekInPeriod(const Segment& target);
  void EndSeekInterrupt();

  // download/download_pass.cpp
  void postFetchNextSeg(bool checkAdaptive);
  void postChangePlaylist(int32_t gear);
  void onFetchNextSeg(const AMessage& items);
  void onSegmentFinished(const AMessage& items);
  void onDownloadNext(bool checkAdaptive);
  std::optional<int32_t> NextNumber();
  bool KeepsGear(int32_t number);
  bool HandOver(const Segment& segment);
  void PassOver(const Segment& segment);
  void BeginPeriod(const Segment& segment);
  void RetryPeriod(int32_t number);
  bool Append(const Segment& segment);
  int64_t StartOf(const Segment& segment) const;
  void NoteHandedOver(const Segment& segment);
  int32_t updateURLs(CPeriodSource& source, const Segment& segment);
  void MarkEndAtLastSegment(CPeriodSource& source, int32_t number);
  SegmentRate getRecentBitrate(int32_t number);
  AMessage fillLastBitrateInfo(int32_t number) const;

  // download/periods.cpp
  SourceOptions SegmentOptions(const Segment& segment, int64_t startMs);
  sp<CPeriodSource> createPeriodSource(const std::string& url, int32_t number,
                                       SourceOptions options);
  int32_t runDownloadingWork(const Segment& segment, int64_t startMs, bool first);
  void postRunDownloadingWork(const Segment& segment);
  void onRunDownloadingWork(const AMessage& items);
  void SetWorkResult(bool running, int32_t result);
  int32_t OpenPeriodSource(CPeriodSource& source);
  int32_t startPeriodSource(const sp<CPeriodSource>& source, bool first);
  void ConfigureParser(CFFmpegStreamParser& parser, int32_t number, bool describes);
  void onParserFailed(const CFFmpegStreamParser* parser);
  int32_t onActiveNextPeriodSource();
  void ReplaceParser(sp<CFFmpegStreamParser> parser);
  void ReleaseActivePeriod();
  void RelPeriodSource(const sp<CPeriodSource>& source);
  void DelPeriodSources(int32_t fromNumber = 0);
  void setOtherPeriodSourcesEos(int32_t type);
  void pushPeriodSource(sp<CPeriodSource> source) { PeriodQueue.push_back(std::move(source)); }
  sp<CPeriodSource> popReadyPeriodSource();
  void SetStreamParser(int32_t id, sp<CFFmpegStreamParser> parser);
  sp<CFFmpegStreamParser> GetStreamParser(int32_t id) const;
  sp<CFFmpegStreamParser> DownloadParser() const;

  // download/gear_switch.cpp
  void onChangeOtherPlaylist(int32_t gear, bool inSeeking);
  bool LoadGear(int32_t gear, bool inSeeking);
  void ReportSwitch(int32_t from, int32_t to, bool done, bool inSeeking, int64_t tookMs);
  void NoteFirstSwitches(int32_t before, int32_t after, int32_t buffer);

  // Fixed once Start has been called.
  const std::string mUrl;
  const int32_t mDataSourceId;
  const bool mbUrlIsContent;
  const bool mbKeepAlive;
  const bool mbPeerAssisted;
  const int32_t mResLevel;
  const int32_t mEnableMultiTaskWhenMaster;
  bool mbLive = false;
  bool mbRebuildParser = false;  // at every seek
  IInterruptQuery* mpInterruptQuery = nullptr;
  ZudGeneralConfig* mpOwner = nullptr;
  ZudGeneralConfig* mpConfig = nullptr;
  sp<SMediaInfo> mpTracks;
  IBitrateController* mpController = nullptr;
  CAdaptiveSpeed* mpLimiter = nullptr;
  int32_t mAbrScheme = 1;

  // Any thread's.
  std::atomic<int32_t> mExtractorState{EXTRACTOR_IDLE};  // changed under mStateLock
  std::atomic<bool> mbStopping{false};
  std::atomic<bool> mbInterrupt{false};
  std::atomic<bool> mbSeekInterrupts{false};
  std::atomic<bool> mbSeekDone{true};
  std::atomic<bool> mbFirstSegment{true};  // no period has been started yet
  std::atomic<bool> mbDescribed{false};    // the tracks stand in mpTracks
  std::atomic<bool> mbAtEnd{false};        // no period follows the one that has ended
  std::atomic<bool> mbSkippedSegment{false};
  std::atomic<int32_t> mLastError{0};
  std::atomic<int32_t> mConcurrencyTask;
  std::atomic<int32_t> mSeqNumber{0};  // of the segment handed over last
  std::atomic<int32_t> mSeekSeqNumber{-1};
  std::atomic<int32_t> mReadingGear{-1};
  std::atomic<int32_t> mRenderStreamType{-1};
  std::atomic<int32_t> mStartStreamType{-1};
  std::atomic<int32_t> mPreloadDurationMs{-1};
  std::atomic<int64_t> mDurationUs{0};
  std::atomic<int64_t> mAverageBitrate{0};
  std::atomic<int64_t> mDownloadDataEndPosition{-1};
  struct {
    std::atomic<int32_t> gear{-1};
    std::atomic<int32_t> segment{-1};
    std::atomic<int32_t> streamType{-1};
  } mRead;  // of the sample read last
  struct {
    std::atomic<int64_t> firstOpen{-1};
    std::atomic<int64_t> firstPlaylistData{0};
    std::atomic<int64_t> m3u8ParseAndDownloadFirstTsTimeMs{0};
  } mTimes;
  // Playback that began before its playlist was whole.
  struct {
    std::atomic<bool> begun{false};
    std::atomic<bool> downloadFinished{false};  // one more segment may be handed over
    int32_t handedOver = -1;                    // a sequence number
  } mEarly;

  CMutex mSeekLock;   // seeks take turns
  CMutex mStateLock;  // guards mpCatalog, and up to the start the start position
  CCondition mStateChanged;
  struct {
    int64_t timeUs = 0;
    int32_t mode = SEEK_HOLDING_SEGMENT;
  } mStartPosition;
  sp<StreamCatalog> mpCatalog;  // what mpTracks points into

  CMutex mMessageLock{true};  // held while a message is handled or the listener runs
  IDataSourceListener* mpListener = nullptr;

  // The own thread changes these under their lock, and reads them without. Only a variant's
  // playlist is also written by the playlist thread.
  CMutex mPlaylistLock;
  sp<Playlist> mPlaylist;
  bool mbVariant = false;
  std::vector<VariantRecord> mMediaPlaylists;  // by rising bandwidth
  std::map<std::string, int32_t, std::less<>> mUpGearTime;
  CMutex mParserLock;
  sp<CFFmpegStreamParser> mpStreamParser;
  bool mbRuningDownloadingWork = false;  // a seek is still to start its period
  int32_t mDownloadingWorkResult = 0;

  std::atomic<uint64_t> mPlaylistHash{0};  // the playlist thread reads it

  // The own thread's alone.
  StreamAddress mAddress{mUrl};
  bool mbTriedPreload = false;
  bool mbAwaitsRebuild = false;  // nothing has followed the preloaded segment yet
  bool mbPlaylistReady = false;
  int32_t mGear = -1;
  int32_t lastSeqNumberInPlaylist = -1;
  int32_t mReadingSeqNumber = 0;
  int32_t mCancelledNumber = -1;
  bool mbStartsWithoutKeyFrame = false;
  bool mbNextBeginsPeriod = false;  // also without a discontinuity tag
  int32_t mFailedPeriods = 0;       // attempts to begin the period of the next number
  int32_t mFailedPeriodNumber = -1;
  int64_t mWorkSession = 0;
  double mLastSpeed = 0;
  struct {
    int32_t number = -1;
    int64_t startUs = 0;
    int64_t endUs = 0;
  } mLiveClock;  // where the segment handed over last lies; a moving list has no times of its own
  sp<CPeriodSource> mPeriodSource;            // is read
  sp<CPeriodSource> mDownloadPeriodSource;    // gets the next segment
  std::deque<sp<CPeriodSource>> PeriodQueue;  // started and not yet read, the oldest first
  std::map<int32_t, sp<CFFmpegStreamParser>> mQueuedParsers;  // by the id of their source

  std::atomic<bool> mbPlaylistThreadRuns{false};
  std::unique_ptr<CThread> mpPlaylistThread;
};
