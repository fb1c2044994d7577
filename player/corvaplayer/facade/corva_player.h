#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <source_location>
#include <string>
#include <vector>

#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/player_types/parameter_keys.h"
#include "media/player_types/source_options.h"
#include "media/rezav/base/object.h"
#include "media/rezav/config/hal_settings.h"
#include "player/corvaplayer/facade/listeners.h"

class CorvaPlayerInterface;
class IConfigManagerCenter;
class InstancePool;
class NotifyHandlerActive;
class PlayerLog;
struct MVDownloadStatInfo;
struct PlayerEvent;
struct PlayerInstance;

// The one way to drive the engine: a list of data sources, each with an instance of its own, of
// which one is active. Any thread may call; calls take turns. Results are PlayerResult; times are
// milliseconds. An id without an instance answers PLAYER_INVALID_OPERATION.
//
// Never delete a facade from one of its own listeners: the destructor joins their thread.
// A subclass that was made without Construct must override every operation that it is asked.
class CorvaPlayer {
 public:
  // Null when its thread can't be had. The result of setting the source is not told.
  static std::unique_ptr<CorvaPlayer> create();
  static std::unique_ptr<CorvaPlayer> create(const char* url, const SourceOptions* options);
  static std::unique_ptr<CorvaPlayer> create(int fd, int64_t offset, int64_t length);
  virtual ~CorvaPlayer();

  // Null clears. Once a setter has returned, the listener before is not running on another thread.
  virtual void setOnPreparedListener(corvaplayer::OnPreparedListener* listener);
  virtual void setOnCompletionListener(corvaplayer::OnCompletionListener* listener);
  virtual void setOnBufferingUpdateListener(corvaplayer::OnBufferingUpdateListener* listener);
  virtual void setOnSeekCompleteListener(corvaplayer::OnSeekCompleteListener* listener);
  virtual void setOnVideoSizeChangedListener(corvaplayer::OnVideoSizeChangedListener* listener);
  virtual void setOnSubtitleDataListener(corvaplayer::OnSubtitleDataListener* listener);
  virtual void setOnErrorListener(corvaplayer::OnErrorListener* listener);
  virtual void setOnInfoListener(corvaplayer::OnInfoListener* listener);
  virtual void setOnInfoExtendListener(corvaplayer::OnInfoExtendListener* listener);
  virtual void setOnNotifyListerner(corvaplayer::OnNotifyListener* listener);

  // Data sources. Ids count per process; only id 0 becomes active by itself. Options may be null.
  // The new id, or a negative result.
  virtual int32_t addDataSource(const char* url, const SourceOptions* options);
  // Not the active one.
  virtual int32_t delDataSource(int32_t id);
  // Adds it and makes it active.
  virtual int32_t setDataSource(const char* url, const SourceOptions* options);
  // The descriptor stays the caller's.
  virtual int32_t setDataSource(int fd, int64_t offset, int64_t length);
  // These two leave the source before as it is; the second also prepares and starts, and waits.
  virtual int32_t activeDataSource(int32_t id);
  virtual int32_t switchDataSource(int32_t id);
  // -1 for none.
  virtual int32_t getNextDataSourceId();
  virtual int32_t getActiveId();
  // Loads ahead; with a start time it prepares an instance, unheard until the id is prepared.
  // `param` may be null, or holds the items of KEY_PARAMETER_HAL_BUFFER_TIME.
  virtual int32_t PreloadDataSource(int32_t id, const Param* param);
  virtual int32_t PreloadDataSource(int32_t id, const Param* param, int32_t startTime);

  // Playback. No event of an id is heard before one of these two was called for it.
  virtual int32_t prepare(int32_t id);
  virtual int32_t prepareAsync(int32_t id);
  virtual int32_t start(int32_t id);
  virtual int32_t stop(int32_t id);
  virtual int32_t pause(int32_t id);
  // Does not wait.
  virtual int32_t seekTo(int32_t msec);
  virtual int32_t reset(int32_t id);
  // Deletes the active source with its instance.
  virtual int32_t release();
  // Stops, resets and deletes a source that has an instance; -1 for the active one.
  virtual int32_t destroy(int32_t id);

  // Parameters and questions; without an id, of the active source. -1 stands for that too.
  virtual int32_t setParameter(int32_t key, const Param& value, int32_t id);
  // Replaces the list; only KEY_PARAMETER_GET_CONFIG appends to it.
  virtual int32_t getParameter(int32_t key, Param* inout);
  // The size, or a negative result.
  virtual int32_t getVideoWidth();
  virtual int32_t getVideoHeight();
  virtual int32_t getCurrentPosition(int64_t* msec, int32_t id);
  virtual int32_t getDuration(int64_t* msec);
  virtual int32_t setRenderConfig(int32_t key, const Param& configuration);
  virtual bool isPlaying();
  virtual bool isSeeking();
  virtual int32_t invoke(const Param& request, Param* reply);
  // For all instances, later ones too. `function` gets `window` and the events of render_events.h,
  // and reads pictures by their planes. A window outlives the instances that had it.
  virtual int32_t setVideoNativeWindow(void* window, RenderCallback function);
  virtual int32_t setVideoNativeWindow(void* window);
  virtual bool isLooping();
  virtual int32_t setLooping(bool on);
  virtual int32_t getVideoSize(int32_t* width, int32_t* height);

  // 0 for a media file, 1 for a missing one, else FFmpeg's error.
  static int isSourceFormatRight(const char* path);

  // Loading ahead without a player. The first answers a data-source id, or a negative result.
  static int32_t PreloadDataSource(const char* url, const SourceOptions* options);
  static int32_t closePreloadDataSource(int32_t id);
  static int32_t addHlsPreloadContext(const char* url, int64_t startTime);
  static int32_t closeHlsPreloadContext(const char* source);
  static int32_t closeAllHlsPreloadContexts();

  // The process's network cache; see mvcache.h. Only the first initNetCache counts.
  using PreloadCallback = void (*)(void* context, int32_t code, int32_t value, int32_t, int32_t);
  static int32_t initNetCache(const std::string& externalHome, int64_t externalMb, int64_t memoryMb,
                              const char* preloadHome, int64_t preloadMb);
  static int32_t setNetCacheProperty(int32_t key, const std::string& value);
  static void resetNetCacheStatistics();
  static int32_t getNetCacheSpeed(int64_t* average, int64_t* highest, int64_t* lowest);
  static int64_t getAvailableMemory();
  static void setCdnIpCallback(mvcache_httpdns_resolver resolver);
  static int32_t getDownloadStatInfo(int32_t playerId, MVDownloadStatInfo& info);
  static int32_t setUserAgent(const std::string& text);
  static int32_t setDomainAfterNetChanged(const std::string& domain);
  static int32_t cleanCacheFile(const std::string& url);
  static int32_t preloadSource(const std::string& url, PreloadCallback callback, void* context);
  static int32_t addPreloadTask(const std::string& url, int64_t size);
  static int32_t addPreloadTaskWithHeader(const std::string& url, const char* header);
  static void releaseNetCacheSource(int32_t sourceId);
  static int32_t generateCacheFile(const std::string& url, const std::string& destination);
  static void setAvailableMemoryCallback(mvcache_free_memory_callback callback);
  static void setNetworkStatusCallback(mvcache_network_type_callback callback);
  static int32_t getNetCacheInfo(int32_t playerId, int32_t key, void* out);
  static int32_t configByPlayerId(int32_t playerId, int32_t key, const void* value);
  static std::string encodeMvsScheme(const std::string& url, const std::string& pairs);
  static void setPcdnCallbacks(mvcache_pcdn_command_callback command,
                               mvcache_pcdn_query_callback query);

 protected:
  CorvaPlayer();

 private:
  friend class NotifyHandlerActive;
  using Place = std::source_location;

  int32_t Construct();
  static void setUpProcess();
  static mvcache_httpdns_resolver cdnIpCallback();
  PlayerLog log() const;

  // Under the pool's mApiLock.
  CorvaPlayerInterface* instanceOf(int32_t id, const char* operation, Place at = Place::current());
  // The same where -1 stands for the active source, whose id it then becomes.
  CorvaPlayerInterface* instanceOrActive(int32_t& id);
  void logMissing(int32_t id, const char* operation, Place at = Place::current()) const;
  CorvaPlayerInterface* ensureInstance(PlayerInstance& record);
  void giveDataSource(PlayerInstance& record);
  int32_t handlePrepareCall(int32_t id);
  void renewIfStopped(PlayerInstance& record);
  void handleCompleting();
  int32_t admitActivation(int32_t id, PlayerInstance** record);
  int32_t preloadInstance(PlayerInstance& record, const Param* param, int32_t startTime);

  // On the notify thread.
  void handleEvent(const PlayerEvent& event);
  std::vector<PlayerEvent> admit(const PlayerEvent& event);
  void deliver(const PlayerEvent& event);
  void dispatch(const PlayerEvent& event);
  void notePrepareStep(int32_t id, int32_t step, bool local);
  void announceFirstFrame(const PlayerEvent& event);
  void announceSubtitle(const PlayerEvent& event);
  template <class L, class Callback, class... Arguments>
  void call(L* const& listener, Callback callback, const Arguments&... arguments);
  template <class L>
  void setListener(L*& slot, L* listener, const char* operation);

  // On any thread, with the log's lock held.
  void onTraceLog(const char* text);

  // Guarded by the pool's mListenerLock.
  corvaplayer::OnPreparedListener* mpListenerPrepared = nullptr;
  corvaplayer::OnCompletionListener* mpListenerCompletion = nullptr;
  corvaplayer::OnBufferingUpdateListener* mpListenerBufferingUpdate = nullptr;
  corvaplayer::OnSeekCompleteListener* mpListenerSeekComplete = nullptr;
  corvaplayer::OnVideoSizeChangedListener* mpListenerVideoSizeChanged = nullptr;
  corvaplayer::OnSubtitleDataListener* mpListenerSubtitleData = nullptr;
  corvaplayer::OnErrorListener* mpListenerError = nullptr;
  corvaplayer::OnInfoListener* mpListenerInfo = nullptr;
  corvaplayer::OnInfoExtendListener* mpListenerInfoExtend = nullptr;
  corvaplayer::OnNotifyListener* mpListenerNotify = nullptr;

  Owned<NotifyHandlerActive> mpNotifyHandler;
  std::unique_ptr<InstancePool> mpInstancePool;
  IConfigManagerCenter* mpConfigManager = nullptr;
  void* mpNativeWindow = nullptr;
  RenderCallback mpWindowFunction = nullptr;
  std::atomic<int32_t> mActiveId{-1};
};
