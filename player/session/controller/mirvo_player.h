/*
 * Declares the session that owns the core facade, its queues and timers, and the items and records
 * of a viewing. An operation holds mApiLock for its turn and mLock for the members, in that order.
 * The core answers through the listener overrides, events are dispatched to actions by player and
 * code, and queued work runs as member functions that take a Para. Messages reach the application
 * through a queue of their own. Several helpers return pointers or iterators into the item lists,
 * which stay usable only while those lists are unchanged.
 */
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <source_location>
#include <string>

#include "common/osal/zud_log.h"
#include "player/corvaplayer/facade/corva_player.h"
#include "player/session/base/impair_info.h"
#include "player/session/base/listener.h"
#include "player/session/base/message_dispatcher.h"
#include "player/session/base/notification_codes.h"
#include "player/session/base/report_text.h"
#include "player/session/base/session_log.h"
#include "player/session/controller/ads/ad_members.h"
#include "player/session/controller/controls/control_members.h"
#include "player/session/controller/messages/report_members.h"
#include "player/session/controller/playback/playback_members.h"
#include "player/session/controller/session_state.h"
#include "player/session/controller/session_timer.h"
#include "player/session/controller/sources/source_members.h"
#include "player/session/playlist/playlist_item.h"
#include "player/session/tuning/session_settings.h"

namespace MirvoPlayerNS {

// Plays viewing after viewing: the advertisements, the first slice and the movie of a playlist,
// each on a core player of one facade. DESIGN.md tells states, threads and locks.
//
//   setListener; { setDataSource, setVideoSurface, prepareAsync, (1000) start, ..., stop }; release
//
// Any thread may call an operation, but not from inside the listener. Results are 0 or -1 unless
// said otherwise; before the first source most operations do nothing and answer 0. Times are ms.
class MirvoPlayer : public corvaplayer::OnPreparedListener,
                    public corvaplayer::OnCompletionListener,
                    public corvaplayer::OnBufferingUpdateListener,
                    public corvaplayer::OnSeekCompleteListener,
                    public corvaplayer::OnVideoSizeChangedListener,
                    public corvaplayer::OnSubtitleDataListener,
                    public corvaplayer::OnErrorListener,
                    public corvaplayer::OnInfoListener,
                    public corvaplayer::OnInfoExtendListener,
                    public corvaplayer::OnNotifyListener,
                    public virtual ZlogBase {
 public:
  using CoreMaker = std::function<std::unique_ptr<CorvaPlayer>()>;

  // Delegates to the other constructor with CorvaPlayer::create as the maker.
  MirvoPlayer();
  // Lets the owner supply another facade. The function is kept for the session's lifetime, so
  // whatever it captures must live as long.
  explicit MirvoPlayer(CoreMaker makeCore);
  // Releases, if the owner has not.
  ~MirvoPlayer() override;

  // Starts the session's threads; the first message is MEDIA_INFO_BUILD_TIME.
  void setListener(std::shared_ptr<MirvoPlayerNS::Listener> listener);

  // Sources. `url` is a playlist text or one address. A source that is refused is told as a
  // message, with the result 0.
  int setDataSource(const char* url, const ParamMap& params);
  // A movie that is opened ahead, for a later setDataSource.
  int addDataSource(const char* url, const ParamMap& params);
  // Takes two complete sources, each with its own parameters, so the second does not inherit those
  // of the first.
  int setAjectiveVideo(const char* url, const ParamMap& params, const char* nextUrl,
                       const ParamMap& nextParams);
  // Another quality of the movie; MEDIA_INFO_SWITCH_FINISH or _FAILED follows.
  int switchDataSource(const char* url, const ParamMap& params);
  int cancelSwitchDataSource();

  // Lifecycle. The surface outlives release().
  int setVideoSurface(void* surface, RenderCallback redraw);
  int prepare();
  int prepareAsync();
  int start();
  int pause();
  // An int of milliseconds reaches about 24.8 days, while the positions and durations asked for
  // below are 64 bits wide.
  int seekTo(int target);
  // Ends the viewing; `asynchronous` leaves the destruction of its players to the event thread.
  int stop(bool asynchronous);
  // Ends the threads and deletes the facade.
  int release();
  // Whether a file was deleted. `index` is a slice of the movie.
  static constexpr int kAllSlices = INT32_MAX;
  bool clean_cache_file(int id, int index);

  // Advertisements. A count of -1 skips the whole group.
  int skipAd(int count);
  int startAdInteract();
  int setMidADDataSource(const char* url, const ParamMap& params);
  int prepareMidAD();
  int playMidADConfirm(int videoTime, int adTime);
  // `seconds` is an exception to the rule that times are in ms: 15 means fifteen seconds here,
  // while a `startTime` of 15 is fifteen milliseconds.
  int addPostAD(const char* url, int startTime, bool isVip, double seconds);
  int playPostAD();
  // The length is in seconds again, and whole ones, unlike the double of addPostAD.
  int playBackupAD(const char* url, int seconds);

  // Questions.
  bool isPlaying();
  // The position comes back through `ms` and the return value is the status, so a result of 0 does
  // not mean position 0.
  int getCurrentPosition(int64_t& ms);
  int getDuration(int64_t& ms);
  int getVideoWidth();
  int getVideoHeight();
  double getVideoFrameRate();
  int64_t getAvgVideoBitrate();
  int64_t getAvgKeyFrameSize();
  float getVolume();
  std::string getConfigParameter(const char* key);
  // `key` is a PlayerInfoKey.
  std::string getPlayerInfoByKey(int key);

  // Sound and speed. Every player is silent until a volume is set; it holds for all later items.
  int setVolume(float volume);
  int setAudioVolume(float volume);
  int setAudioMute(bool mute);
  int setAudioEnhance(bool on);
  int setIsEarphones(bool on);
  int setPlaySpeed(double speed);
  int setLooping(bool on);

  // Picture.
  int setVisionIndex(int index);
  int setRenderMode(int mode, int vrType);
  int setRenderVideo(bool render);
  int setEnhanceMode(bool enable, float linePos, float weight);
  // `data` is borrowed.
  int setWaterMarkInfo(int mode, const char* path, const void* data, int width, int height,
                       int showWidth, int showHeight, float left, float top, float scale);
  int setNightMode(int level);
  int setColorBlindType(int type, int level);
  int setTcConfigParam(int lux);
  int setBlueToothMode(int mode);
  int startDetectImage(int detect, int interval);
  int stopDetectImage();
  int setVideoRendCutMode(int mode, float xOffset, float yOffset);
  // Sends the remembered settings again, as is done for an item that comes on screen.
  int setRenderVideoConfig(int id);

  // Panorama.
  int setGyroscope(float a, float b, float c, float d);
  int setGyroscopActive(bool on);
  int panGesture(int gesture, float offsetX, float offsetY);
  int setInterfaceOrientation(int orientation);
  // At most 16 values.
  int setRotationMatrix(int count, const float* values, int type);
  int setSurfaceSize(int width, int height);
  int setBinocularMode(bool on);
  int resetPanoramic();
  int pinchForZoom(float ratio);

  // Live streams, log and tuning.
  int setBrakkaTimeStampMode(bool on);
  int setLiveSeiGettingMode(bool on);
  int setSeiStartCheckFlag(bool on);
  int setLogEnable(int enable);
  int setIOSLogCB(ZudLogCallback callback);
  int setConfigParameter(const char* text);
  // To the configuration store until the session plays, then to the core player.
  void setPlaybackParam(int type, const char* value);
  void setTimeout(int type, int value);
  void setDoubleTimeouts();
  void setDomainAfterNetChanged(const char* domain);
  // The static setUserAgent, with a line in this session's log.
  void setSessionUserAgent(const char* userAgent);

  // Pictures, PNG or JPEG by their names, and clips. screenShotFramesEnd answers 1 when too early.
  int screenShotOneFrame(const char* outPath, int width, int height, int format,
                         const char* logoPath, int logoWidth, int logoHeight, int logoLeft,
                         int logoTop);
  int screenShotMultiFramesBegin(const char* outPath, int width, int height, const char* url,
                                 int64_t startTime, int64_t endTime, int mode);
  int screenShotFramesEnd(int format, int endType, int64_t startTime, int64_t endTime, int cropLeft,
                          int cropTop, int cropWidth, int cropHeight, const char* logoPath,
                          int logoWidth, int logoHeight, int logoLeft, int logoTop);
  // For the media editor; `session` is a MirvoPlayer or null.
  static void corvaEditorNotify(int type, int value, void* session);

  // For the whole process.
  static int initNetCache(const char* home, int64_t diskMb, int64_t memoryMb,
                          const char* preloadHome, int64_t preloadMb);
  static void setUserAgent(const char* userAgent);
  // `context` is a bare pointer that nobody here owns, so the caller has to keep it valid for as
  // long as the callback may use it.
  static int preloadSource(const char* url, CorvaPlayer::PreloadCallback callback, void* context);
  // There is no context argument, so the callback has to find its own state, and one registration
  // serves all sessions of the process.
  static void setAvailableMemoryCallback(mvcache_free_memory_callback callback);
  static void setNetworkStatusCallback(mvcache_network_type_callback callback);
  static int generateCacheFile(const char* url, const char* path);
  static int clearCachedFiles();
  // The id of the source that loads the playlist's item, or a negative result.
  static int preloadDataSource(const char* playlist, int index);
  // Takes the id that preloadDataSource answered, so a caller that wants to close the source has
  // to keep it.
  static int closePreloadDataSource(int id);
  static int addPreloadSource(const char* url, int64_t startTime);
  // Works with the address and not with an id, as a counterpart to addPreloadSource.
  static int closePreloadSource(const char* url);
  static int closePreloadSource();
  // 0 for a media file.
  static int checkSource(const char* path);
  static void setPcdnCallbacks(mvcache_pcdn_command_callback control,
                               mvcache_pcdn_query_callback query);
  static void pcdnCommand(const std::string& command, const std::string& argument);
  static std::string pcdnQuery(const std::string& name, const std::string& argument);
  using CdnIpCallback = int (*)(const char* url, char* addresses, int size, void* object);
  static void** getCdnIpCallbackRefer();
  // `slot` comes from getCdnIpCallbackRefer. Once, before anything plays.
  static void setCdnIpCallback(void** slot, CdnIpCallback callback, void* object);
  static int64_t getNowTimeMS();
  static void dumpMap(const ParamMap& map);
  // The value behind "key=" up to the next ";". Empty, or -1, without one.
  std::string parseSourceParamS(const char* key, const char* text);
  int parseSourceParamI(const char* key, const char* text);
  // Null for an empty text.
  static std::shared_ptr<InstanceInfo> parseCorvaPlayerInstanceInfo(std::string text);

  // Passes the finished line to the log bridge as plain text, so percent signs in it do no harm.
  void log(const char* line) override;
  // Reads an atomic, so a log line can be tagged from a thread that does not hold mLock. It is -1
  // while no item is on screen.
  int sessionLogId() override { return mCurPlayerId; }

 private:
  // Everything below expects mLock to be held, but for the core's callbacks, the bodies of queued
  // events and what says otherwise.
  class OperationLock {
   public:
    // Both mutexes are taken for the whole scope. A thread that already holds mApiLock must not
    // create another one, because that mutex is not recursive.
    explicit OperationLock(MirvoPlayer& session) : mApi(session.mApiLock), mState(session.mLock) {}

   private:
    // The order of these two members is the lock order, since members are constructed as declared
    // and destroyed in reverse. Swapping them would take mLock first and could deadlock against an
    // operation that takes mApiLock first.
    std::lock_guard<std::mutex> mApi;
    std::lock_guard<std::recursive_mutex> mState;
  };
  using Place = std::source_location;
  using Action = std::function<void(Para&)>;
  using WatchReset = std::function<void()>;
  using Item = PlaylistItemInfo;
  // The first and the last id that a viewing's set-up has added so far.
  struct Chain {
    // Both are -1 as long as the set-up has added nothing.
    int firstId = -1;
    int lastId = -1;
  };
  struct AdKind;

  // mirvo_player.cpp
  int postMsg(const Para& para);
  // Queues zudMsgProcess on a queue apart from the application's messages, so a slow listener does
  // not hold up the processing of reports.
  int postZudMsg(const Para& para);
  // Queues onAddCachedSourceEvent. Like the two above it answers 0 even if the queues have not
  // been started and the event is dropped.
  int postSource(const Para& para);
  // The body of an event on mMsgQueue; it hands the stored parameters to tell.
  int onMessageEvent(Para& para);
  // The usual way to reach the application: the message is queued and the caller goes on at once.
  // An extra that is left out arrives as -1.
  void post(int what, int ext1 = -1, int ext2 = -1, std::string str = {});
  // Calls the listener before it returns, unlike post. A caller that holds mLock would run the
  // application's code under it.
  void tell(int what, int ext1, int ext2, const std::string& str = {});
  // Needs mListenerLock only, which it takes itself. The result is null before setListener.
  std::shared_ptr<MirvoPlayerNS::Listener> listener();
  // The way from the core to the registered actions: it picks a dispatcher code for the event and
  // passes the rest on as a Para.
  void handleEvent(const CoreEvent& event);
  // A registration serves for one event unless `persistent` says otherwise, so an action that must
  // hear repeated events has to ask for that.
  void on(int id, int code, Action action, int persistent = MessageDispatcher::kOnce);
  // The attribute counts the hidden object pointer as argument 1. The format is therefore 2 and
  // the values begin at 3.
  [[gnu::format(printf, 2, 3)]] void logTagged(const char* format, ...);
  // These three log why the operation does nothing.
  bool isReleasing(const char* operation, Place at = Place::current());
  // A default argument is evaluated where the call stands, so the log shows the caller's line.
  // Naming Place::current() inside the body would show this function's own line instead.
  bool isStopped(const char* operation, Place at = Place::current());
  bool lacksCore(const char* operation, Place at = Place::current());
  // A const function cannot lock mLock, which is not mutable, so this one depends on the caller to
  // hold it. The same goes for the other const members here.
  bool isRunning() const;
  bool isSeeking() const;

  // core_players.cpp
  bool ensureCore(const char* operation);  // under mApiLock alone
  void installCoreListeners(CorvaPlayer& core);
  // Static, and given the core as an argument, so it does not depend on mCorvaPlayer still holding
  // it.
  static void clearCoreListeners(CorvaPlayer& core);
  int addPlayer(const std::string& url, const SourceOptions& options);
  int addItemPlayer(Item& item);
  bool forgetPlayer(int id);
  void destroyPlayer(int id);
  static void destroySource(CorvaPlayer& core, int id);
  bool activate(int id, const char* operation);
  void activateShown();
  int startPlayer(int id);
  void watchPreparation(int id);
  // The id can be left out and is then -1, which lies outside the ids of added players.
  int setParameter(int key, const Param& value, int id = -1);
  // An empty result means that there is no value, which keeps it apart from a parameter whose
  // value is 0.
  std::optional<Param> getParameter(int key);
  // Position 0 is a real answer, so the lack of one is told by the empty optional.
  std::optional<int64_t> positionOf(int id);
  std::optional<BufferState> bufferState();
  void sendAudioMute();
  void postVideoSize();
  // Goes to the cache by player id and needs no facade object. `absent` lets a caller choose its
  // fallback; fillAdIncome leaves it at 0.
  static int64_t cacheBytes(int id, int key, int64_t absent = 0);
  static void configureCache(int id, int key, int32_t value);

  // sources/
  void readSourceFlags(const ParamMap& params);
  // Its result has the type that finishSetUp takes, so the rule travels through the set-up as a
  // value and not as a member.
  CachedAdRule loadConfigsForSource(const ParamMap& params);
  void pullConfigs(const ParamMap& params);
  void getConfigsFromConfigCenter();
  void chooseNetcache(std::string_view url);
  bool takeCachedMovie(const char* url);
  void finishSetUp(int isLive, const CachedAdRule& rule);
  void initDataSource(const ParamMap& params);
  // The set-up steps for ads, first slice and movie share one Chain by reference. What an earlier
  // step added is visible to the next, so their order shapes the sequence of players.
  bool initPreADDataSources(const ParamMap& params, Chain& chain);
  bool initPreVipADDataSources(const ParamMap& params, Chain& chain);
  bool chainPreAd(Item& ad, int index, Chain& chain);
  void initFirstSliceDataSource(const ParamMap& params, Chain& chain);
  bool initMovieDataSource(const ParamMap& params, Chain& chain);
  void registerPrepared(int id, bool first, const char* resetLine, PrepareWatch& watch);
  void registerMovieActions(int id);
  void logBufferTimes(const char* delayName = "liveDelayMaxValue");
  int handleUrl(const char* url, int liveType, bool isCached);
  bool makeRoomForCachedMovie(const char* url);
  Item movieOfUrl(const char* url, int liveType);
  void sortItems(PlaylistItems items);
  void applyDataSourceParams(const ParamMap& params, Item& item);
  void setCorvaPlayerHeaders(SourceOptions& options, Item& item);
  void calculatePrepareAndLoadTimeout(Item* item);
  void setLoadingBufferTime(int id, int hd);
  void selectMaxBufferDuration(int hd);
  void applyBufferTimes(int id);
  void action_controller_loading(int id);
  void applyNetworkConfigs(const Item& item);
  void applyPlayerMonitorConfig(int id);
  void applySpeedControlConfig(int id, int hd, bool isMaster);
  void applyZeruvidConfig(int id);
  void applyAiAbrConfig(int id);
  void applyMultiTaskConfig(int id, bool isPeer, bool isMaster);
  void postCachedSource(const std::string& url, const ParamMap& params, int kind);
  int onAddCachedSourceEvent(Para& para);
  void openCachedMovie(const Item& item);
  // Answers an iterator, so the caller has to compare it with the end of the list before use and
  // must not keep it across a change of that list.
  PlaylistItems::iterator findCachedMovieItem(const char* url);
  PlaylistItems::iterator findCachedMovieItemById(int id);
  bool nextDataSource(int nextId);
  void prepareNextItem(int id);
  // The pointer dies when a list changes.
  Item* getPlaylistItemByID(int id);
  int kindOf(int id);

  // lifecycle/
  int prepareAsync_nolock(int id);
  void awaitRunningOperation();  // without a lock
  void endViewing(bool asynchronous);
  // Has the form int(Para&) that MirvoPlayerEvent calls, like onMessageEvent and zudMsgProcess. A
  // function of another signature cannot be queued that way.
  int onAsyncDestroyPlayer(Para& para);
  // The unique_ptr passes ownership to the caller, who thereby decides when and under which locks
  // the facade is destroyed.
  std::unique_ptr<CorvaPlayer> takeCore();
  bool cleanCacheFiles(int id, int index);
  // A vector of its own, so a loop over it stays valid while players are erased from mPlayers.
  std::vector<int> playersOfViewing();
  void resetPlayers();
  void resetPreADItems();
  void resetMidADItems();
  void resetSwitch(int switchId);
  void resetEvents();
  void resetMembers();
  // The function in `reset` is handed along with the id, so the action needs no knowledge of which
  // PrepareWatch belongs to the player.
  void onFirstPreparedAction(const WatchReset& reset, int id);
  void onPreparedAction(const WatchReset& reset, int id);
  void onAdjectivePrepared(const Item& item);
  void postPrepareTime(int id);
  bool waitsForApplication(int id) const;
  bool isFirstOfPreAds(int id) const;
  bool canShow(int id);
  bool startFollowingItem(int id);
  int startBehindItem(int id);
  bool outlastsSoughtPicture();
  int pauseShown();
  void onRealVideoStartAction(int id, int oldId, const Para& para);
  void promoteCachedMovie(int id);
  void tellVideoStart(int id, int oldId, const std::string& coreReport);
  void addVideoStartItems(ReportText& report, const Item& item);
  ReportText hlsInfo() const;
  int playFromCache(const Item& item) const;
  int fileFormat(const Item& item) const;
  void preloadMovieAfterFirstSlice();
  void dropFirstSlice();
  void abandonFirstSlice();
  void onFirstSliceCompleteAction(int id);
  void onAllVideoCompleteAction(int id);
  bool addAdjectiveNext();
  void finishPlaylist();
  void onMovieHttpErrorAction(int id, const Para& para);
  Para httpErrorMessage(int error);
  void returnToMovie(int failedId);
  void onMoviePrepareTimeoutCheckAction(int id);
  void onPreADPrepareTimeoutCheckAction(int id);
  void onPreVipADPrepareTimeoutCheckAction(int id);
  void onMidADPrepareTimeoutCheckAction(int id);
  void onMoviePrepareTimeoutCheckEvent(int id);
  void onPreADPrepareTimeoutCheckEvent(int id);
  void onPreVipADPrepareTimeoutCheckEvent(int id);
  void onMidADPrepareTimeoutCheckEvent(int id);
  // What differs between the kinds comes in as arguments: the watch, the name and the message.
  void onPrepareTimeoutCheckEvent(PrepareWatch& watch, const char* kind, int message, int id);
  int prepareLimit(int id);
  bool claimOpenFailure(int id);
  void tellTimeout(int message, int code, int id, int infoKey);

  // messages/
  void onPrepared(CorvaPlayer* player, int32_t id) override;
  // The core's callbacks come in without mLock, so they have to take it before they touch the
  // members it guards.
  void onCompletion(CorvaPlayer* player, int32_t id) override;
  void onBufferingUpdate(CorvaPlayer* player, int32_t id, int32_t percent) override;
  void onSeekComplete(CorvaPlayer* player, int32_t id) override;
  void onVideoSizeChanged(CorvaPlayer* player, int32_t id, int32_t width, int32_t height) override;
  void onSubtitleData(CorvaPlayer* player, int32_t id, const SubtitleData& data) override;
  void onError(CorvaPlayer* player, int32_t id, int32_t what, int32_t extra) override;
  // `param` is a positional list whose meaning depends on `what` and `extra`. It arrives by value,
  // so it stays valid for the whole call.
  void onInfo(CorvaPlayer* player, int32_t id, int32_t what, int32_t extra, Param param) override;
  // The stage times of a preparation come in here as a list, which prepareStageText turns into the
  // report.
  void onInfoExtend(CorvaPlayer* player, int32_t id, int32_t what, int32_t extra,
                    Param param) override;
  void onNotify(CorvaPlayer* player, int32_t id, int32_t event, int32_t what, int32_t extra,
                Param param) override;
  bool hears(int id, const char* callback);
  bool showsMovie(int sliceInfo);
  // These four answer whether `para` goes on to zudMsgProcess.
  bool readInfo(Para& para, const Param& param);
  bool readSliceInfo(Para& para, const Param& param);
  bool readPlayerUp(Para& para, const Param& param);
  bool readTaskChange(Para& para, const Param& param);
  // Gives no answer about going on to zudMsgProcess, unlike the four readers above.
  void readCdnIp(Para& para, const Param& param);
  void readSeekInfo(const Param& param);
  void postPlayerMonitorDetail(int extra, const Param& param);
  // Overwrites para.str with "adIncome=" and the total bytes that the cache counted for this
  // player.
  void fillAdIncome(int id, Para& para);
  // Null when the id belongs to no item or when neither the cache nor the stored texts hold
  // anything for it. `key` is only logged.
  std::shared_ptr<InstanceInfo> getCorvaPlayerInstanceInfo(int id, int key);
  // Answers an empty text where getCorvaPlayerInstanceInfo answers null.
  std::string traceContext(int id, int key);
  // Runs on mZudMsgQueue with a Para whose str3 and str4 are empty, because the event clears them
  // when it is made.
  int zudMsgProcess(Para& para);
  void processSliceReport(const Para& para);
  void handOverStreamTypeCode(int id, const std::string& slice);
  void processBufferingStart(const Para& para);
  void processBufferingEnd(int id);
  void processAccurateSeekSync(int id);
  void postCdnIp(const Para& para);
  void processPlayerUp(const Para& para);
  bool processReport(const Para& para);
  bool processMovieReport(const Para& para);
  void processSei(const Para& para);
  bool processSnapshotResult(const Para& para);
  void processError(const Para& para);
  void processOtherError(const Para& para);
  void processOpenError(const Para& para, Para message);
  void processNetError(const Para& para);
  void reportError(int id, const Para& message);
  void failPlayer(int id, const Para& message);
  bool giveUpPlayer(int id, int message);

  // playback/
  void buffering_start(const Para& para, const Item* item);
  void buffering_end(int id);
  std::string getLoadingVPMString(int id);
  std::string abrInfoText(const MVDownloadStatInfo& download, const Item& item);
  void restartLoadingCheck(int id);
  void onLoadingCheckEvent(int id);
  int64_t loadingLimit(int id);
  void raiseTargetBuffer(int id);
  void completeOverdueSeek(int id, int64_t now);
  void startPositionUpdates();
  void onCurPosUpdateEvent();
  // The empty optional stands for no position to report, since 0 is a valid one.
  std::optional<int64_t> advancePosition();
  void postPosition(int64_t position);
  void startCountDown(const AdCountDown& countDown);
  void onADCurPosUpdateEvent();
  void setSeekState(int state);
  void beginSeek(int target);
  void issueSeek(int target);
  bool checkCacheSeek();
  void onSeekCompleteAction(int id);
  std::string takeSeekStatistics(const char* logPrefix);
  void seekToMovieFromFirstSlice(int target);
  void onSeekVideoStartAction(int id, int firstSliceId, const Para& para);
  void onSeekFeedbackAction(int switchId, const Para& para);
  bool beginSwitch(const char* url, const ParamMap& params);
  bool readSwitchTarget(const char* url);
  std::optional<int64_t> moviePosition();
  int chooseSwitchOffset(int wanted);
  bool prepareSwitchTarget(int offset);
  void seekSwitchTarget(int switchId, int offset);
  bool hasLandedTooEarly();
  void seekSwitchTargetAccurately(int switchId);
  void dropSwitchTarget();
  // `offset` comes in as an argument, so the action uses the value it was registered with even if
  // a later switch picks another.
  void onSwitchPreparedAction(int switchId, int offset);
  void onSwitchCheckEvent();
  void onSwitchCheckAction(int switchId, int timeoutPos);
  int swapPosition() const;
  bool countsTowardsSwitchTimeout() const;
  bool isSwapDue(int switchId, int timeoutPos);
  bool seekSwitchTargetForViewer(int switchId);
  void onSwitchSeekCompleteAction(int switchId, bool doSwitch);
  int doSwitchDataSource(int oldId, int switchId);
  void failSwitch(bool tellFailure);
  void onSwitchCompleteAction(int oldId, int newId);
  void accumulateDownloadStats(int id);
  void accumulateMonitorInfo();
  void startPeriodicReports();
  void onNetworkStateNotifyEvent();
  void postHeartbeat();
  void onBufferStateNotifyEvent();
  void onPcdnHeartBeatEvent();
  void onBufferDebugInfoNotifyEvent();
  void onNetworkSpeedUpdateEvent();

  // ads/
  static const AdKind& adKind(int type);
  void registerAdActions(int type, int id, int oldId, int index);
  // AdKind is only declared in this header, so it can be passed by reference here but not copied
  // or looked into.
  void countDownAd(const AdKind& kind, const AdStart& start);
  void destroyEarlierAds(const AdKind& kind, const AdStart& start);
  void preloadAd(const Item& ad);
  void postAdEnd(const AdKind& kind, int id, int index);
  int itemAfterAd(int id);
  void onADHttpErrorAction(int id, const Para& para);
  void onPreADStartAction(const AdStart& start, const Para& para);
  void onPreVipADStartAction(const AdStart& start, const Para& para);
  // The kind is an argument here, while the two actions above have it in their names; one body can
  // thus serve both.
  void startPreAd(const AdKind& kind, const AdStart& start, const Para& para, int64_t requestMs);
  void onPreADCompleteAction(int id, int index);
  void onPreVipADCompleteAction(int id, int index);
  void completePreAd(const AdKind& kind, int id, int index);
  void onCacheAdCheckEvent();
  void addMidAds(const ParamMap& params);
  bool hasMidAdBreak() const;
  void onMidADPreparedAction(int id, int index);
  int startBreak();
  void showPreparedAd(int id, const char* action);
  void onMidADStartAction(const AdStart& start, const Para& para);
  void onMidADCompleteAction(int id, int index);
  void resumeMovie();
  int addPostADUrl(const char* url, int startTime, double seconds);
  int addPostVipADUrl(const char* url, int startTime, double seconds);
  void appendPostAd(int type, const char* url, int startTime, double seconds);
  int firstPostAdId() const;
  void onPostADPreparedAction(int id, int index);
  void onPostVipADPreparedAction(int id, int index);
  void onPostADStartAction(const AdStart& start, const Para& para);
  void onPostVipADStartAction(const AdStart& start, const Para& para);
  void startPostAd(const AdKind& kind, const AdStart& start);
  void onPostADCompleteAction(int id, int index);
  void onPostVipADCompleteAction(int id, int index);
  void completePostAd(const AdKind& kind, int id, int index);
  void registerBackupActions(const Item& interrupted, int startCount);
  void onBackupADStartAction(const AdStart& start, int startCount);
  void onBackupADPrepareTimeoutCheckAction(int id);
  void onBackupADPrepareTimeoutCheckEvent(int id);
  void resumeInterruptedAd();
  void resetBackupADItem();

  // controls/
  // These two take the locks, log, and answer 0 without a facade.
  int control(const char* operation, const std::function<int()>& body);
  // `remember` is empty by default. Calling an empty std::function throws, so it has to be tested
  // before it is called.
  int sendControl(const char* operation, int key, const Param& value,
                  const std::function<void()>& remember = {});
  int applyRenderConfig(int id);
  void sendSeiStartCheck(bool on);
  // Takes the getter as a pointer to member, so width and height can share one body.
  int movieSide(int32_t (CorvaPlayer::*side)());
  double getVideoFrameRate2();
  int64_t getAvgVideoBitrate2();
  int64_t getAvgKeyFrameSize2();
  void cacheStreamStatistics();
  void sendPlaybackParam(int type, const char* value);
  Param subtitleStyleList(const char* text);
  std::string fullPlayerInfo();
  std::string hlsPlayInfo();
  std::string fullHlsInfo();
  void addAbrCounters(ReportText& report, size_t count, char mark);
  int countedPlayerId() const;
  ReportText classifiedDownloadSize();
  ReportText bufferAdaptInfo() const;
  bool isAdaptive() const;
  int startSnapshotImage(int64_t startTime);
  int startSnapshotVideo(const char* url, int64_t startTime);
  // `options` is a copy, so adapting it to the snapshot leaves the caller's own unchanged.
  int createSnapshotPlayer(const std::string& url, SourceOptions options, int64_t startTime);
  int failSnapshot();
  void onSnapshotPreparedAction(int id, int64_t startTime);
  void onSnapshotPrepareTimeoutCheckAction(int id);
  void onSnapshotPrepareTimeoutCheckEvent(int id);
  void onSnapshotHttpErrorAction(int id);
  void onSnapshotSeekCompleteAction(int id);
  // The defaults suit a call without a range or a crop: both times are 0 and the area is a default
  // one.
  int stopSnapshotVideo(int format, int endType, int64_t startTime = 0, int64_t endTime = 0,
                        const SnapshotArea& crop = {});
  void sendShotEnd(int format, int endType, int64_t startTime, int64_t endTime,
                   const SnapshotArea& crop, int mode);
  void finishClip(int mode, int64_t startTime);
  void takePictureAgain();
  void seekSnapshotPlayer(int64_t target);
  int chooseSnapshotMode(int64_t startTime);
  void pauseSnapshotPlayer();
  void releaseSnapshotPlayer();
  void setAccurateSeek(int value);

  const CoreMaker mMakeCore;
  std::mutex mApiLock;         // one operation at a time; no callback or timer takes it
  // Recursive, so a function that holds it may call another that takes it again; with a plain
  // mutex the thread would block itself.
  std::recursive_mutex mLock;  // all members without a lock of their own, and calls of the facade
  // Held only to copy or replace the pointer below and never during a notification.
  std::mutex mListenerLock;
  std::shared_ptr<MirvoPlayerNS::Listener> mListener;
  // Null while there is no facade, which is what lacksCore tests.
  std::unique_ptr<CorvaPlayer> mCorvaPlayer;

  TimedEventQueue mEventQueue;
  // Carries the messages to the application, so the listener runs on this queue's thread for
  // everything that is posted.
  TimedEventQueue mMsgQueue;
  TimedEventQueue mZudMsgQueue;
  // Apart from the others, so that opening a movie ahead does not delay timers or messages.
  TimedEventQueue mCachedSourceQueue;
  // Finds an action by player id and code, so the same event can mean different things for an ad
  // and for the movie.
  MessageDispatcher mDispatcher;
  // Atomic because postZudMsg and postSource read it without a lock. Set once all queues have been
  // started.
  std::atomic<bool> mQueuesStarted = false;
  // Tested by postMsg and by the destructor. Being apart from mQueuesStarted, it allows messages
  // to go out while the other queues take nothing more.
  std::atomic<bool> mMsgQueueStarted = false;
  std::atomic<int> mAsyncDestroyCount = 0;

  // The order of the enum's values matters, as several tests compare with < and > instead of
  // listing states.
  SessionState mState = MIRVOPLAYER_STATE_IDLE;
  bool mIsSurfaceSet = false;
  std::set<int> mPlayers;  // those that were added and not given up; only they are heard
  // Atomic because logging reads it from threads that do not hold mLock.
  std::atomic<int> mCurPlayerId = -1;  // the one on screen
  // Like the two ids below it is -1 while there is no such player.
  int mMovieId = -1;
  int mFirstSliceId = -1;
  int mSnapshotId = -1;
  Item mMoviePlayItem;
  Item mFirstSlicePlayItem;
  Item mSwitchPlayItem;
  Item mBackupADPlayItem;
  // Items are held by value in these lists, so a pointer from getPlaylistItemByID must be fetched
  // again after one is changed.
  PlaylistItems mPreADItems;
  PlaylistItems mPreVipADItems;
  PlaylistItems mMidADItems;
  PlaylistItems mPostADItems;
  PlaylistItems mPostVipADItems;
  PlaylistItems mCachedMoviePlayItems;

  SessionSettings mSettings;
  // The remembered picture settings. They have to outlast the single item, because
  // setRenderVideoConfig sends them again for the next one.
  RenderConfig mRender;
  SnapshotContext mSnapCtx;
  // Of one viewing.
  StartMembers mStart;
  AdjectiveMembers mAdjective;
  // Its mVpmInfos gives getCorvaPlayerInstanceInfo the text of a player whose download no longer
  // answers.
  ReportMembers mReports;
  // Holds sums of earlier players only, so a total for the movie also needs the figures of the
  // current one.
  CarriedTotals mCarried;
  LoadingMembers mLoading;
  PositionMembers mPosition;
  SeekMembers mSeek;
  SwitchMembers mSwitch;
  SpeedControl mSpeed;
  NetworkSamples mNetworkSamples;
  AdMembers mAds;
  MidAdMembers mMidAd;
  StreamMembers mStream;
  MVImpairInfo mImpairInfo;

  // Stands after the queue and the lock it refers to and before the timers that use it. Members
  // are destroyed in reverse, so the timers go first and do not outlive what they refer to.
  const SessionTimer::Home mTimerHome{mEventQueue, mLock};
  SessionTimer mCurPosUpdateEvent{mTimerHome};
  SessionTimer mADCurPosUpdateEvent{mTimerHome};
  SessionTimer mCacheAdCheckEvent{mTimerHome};
  SessionTimer mSwitchCheckEvent{mTimerHome};
  SessionTimer mLoadingCheckEvent{mTimerHome};
  SessionTimer mNetworkSpeedUpdateEvent{mTimerHome};
  SessionTimer mBufferStateNotifyEvent{mTimerHome};
  SessionTimer mNetworkStateNotifyEvent{mTimerHome};
  SessionTimer mPcdnHeartBeatEvent{mTimerHome};
  SessionTimer mBufferDebugInfoEvent{mTimerHome};
  // Each kind has a watch of its own, so ending the one for an ad leaves the movie's running.
  PrepareWatch mMoviePrepareTimeoutCheckEvent{mTimerHome};
  PrepareWatch mPreADPrepareTimeoutCheckEvent{mTimerHome};
  PrepareWatch mPreVipADPrepareTimeoutCheckEvent{mTimerHome};
  PrepareWatch mMidADPrepareTimeoutCheckEvent{mTimerHome};
  PrepareWatch mBackupADPrepareTimeoutCheckEvent{mTimerHome};
  PrepareWatch mSnapshotPrepareTimeoutCheckEvent{mTimerHome};
};

}  // namespace MirvoPlayerNS
