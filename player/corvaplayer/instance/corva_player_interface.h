#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <string>

#include "media/pipeline/engine/playback_engine.h"
#include "media/player_types/player_codes.h"
#include "media/player_types/player_log.h"
#include "media/player_types/source_options.h"
#include "media/rezav/base/active_object.h"

class IPlayerNotify;
class Parcel;

// Bits, so that one check can accept several states.
enum InstanceState : int32_t {
  INSTANCE_ERROR = 0,
  INSTANCE_IDLE = 1,
  INSTANCE_INITIALIZED = 2,
  INSTANCE_PREPARING = 4,
  INSTANCE_PREPARED = 8,
  INSTANCE_STARTED = 16,
  INSTANCE_PAUSED = 32,
  INSTANCE_STOPPED = 64,
  INSTANCE_PLAYBACK_COMPLETE = 128,
};

// The engine's callback; `instance` is the CorvaPlayerInterface. It runs on the engine's thread, on
// its modules' and on the command thread, and so never waits for the instance's mLock.
void ProcessZudMsg(void* instance, SMsg& message);

// Plays one data source on an engine of its own. Any thread may call; operations take turns on
// mLock. What may hang in the engine runs on the command thread and is awaited with a time-out.
// Results are PlayerResult; times are milliseconds from the source's beginning.
class CorvaPlayerInterface final : public CActiveObject {
 public:
  static Owned<CorvaPlayerInterface> create() { return CreateObject<CorvaPlayerInterface>(); }
  CorvaPlayerInterface() : CActiveObject("CorvaPlInterface") {}
  int32_t Construct();
  void Delete() override;
  // The listener is called on any thread, and outlives the instance.
  int32_t setListener(IPlayerNotify* listener, int32_t id);
  InstanceState state() const { return mCurrentState; }

  // The source is set once, and again after a stop.
  int32_t SetDataSource(const char* url, const SourceOptionMap* options);
  int32_t setStartTime(int32_t msec);
  // Takes the descriptor over, and closes it at once when it has one already.
  int32_t setFileHandler(int fd);
  int32_t setSourcePreloadMode(int32_t mode);
  int32_t setVideoNativeWindow(void* window, RenderCallback function);

  int32_t prepare();
  int32_t prepareAsync();
  int32_t start();
  int32_t stop();
  int32_t pause();
  // After these two there is no engine any more.
  int32_t reset();
  int32_t release();
  bool isPlaying();
  int32_t setLooping(bool on);
  bool isLooping();

  // Does not wait. While a seek runs, only the latest request is kept.
  int32_t seekTo(int32_t msec);
  bool isSeeking() const { return mbSeeking; }
  int32_t getCurrentPosition(int64_t* msec);
  int32_t getDuration(int64_t* msec);
  int32_t getVideoWidth(int32_t* width);
  int32_t getVideoHeight(int32_t* height);

  int32_t SetParameter(int32_t key, Parcel& items);
  int32_t GetParameter(int32_t key, Parcel* reply);
  int32_t setRenderConfig(int32_t key, Parcel& items);
  int32_t invoke(Parcel& request, Parcel* reply);

  // Every event passes here on its way to the listener. Takes no lock that a caller may hold.
  void notify(int32_t event, int32_t ext1 = 0, int32_t ext2 = 0, Parcel* parcel = nullptr);

 private:
  friend class EngineMessage;
  friend class ParameterRequest;

  enum Command : int32_t {
    kCmdStart = 150,
    kCmdStop = 151,
    kCmdPause = 152,
    kCmdResume = 153,
    kCmdSeek = 154,
    kCmdProbe = 155,
    kCmdNothing = 156,
    kCmdForbidden = 303,
  };
  static constexpr int32_t kPlayable =
      INSTANCE_PREPARED | INSTANCE_STARTED | INSTANCE_PAUSED | INSTANCE_PLAYBACK_COMPLETE;
  static constexpr int32_t kLoopCount = 10000;

  PlayerLog log() const { return PlayerLog::OfInstance(mListenerId); }
  IPlaybackEngine* engine() const { return mpController; }
  bool hasEngineIn(int32_t states) const { return engine() && (mCurrentState & states); }

  // The engine's life and the command thread.
  int32_t createEngine();
  void deleteEngine();
  void renewSpentEngine();
  void stopAndDeleteEngine();
  int32_t stopEngine();
  void clearPlaybackInfo();
  void OnRun() override;
  void ProcessCMD(SCmd& cmd);
  int32_t execute(const SCmd& cmd);
  int32_t CallController(Command code);
  bool probe();
  int32_t EnterForceStop();

  // Questions and parameters; any thread. Without an engine nothing is answered.
  EngineState engineState() const;
  // False when the query fails; the items that it has are in `question` then, too.
  bool ask(AMessage& question) const;
  std::optional<int64_t> askTicks(const char* item, const char* failure) const;
  int32_t sendToEngine(const AMessage& params) const;
  void sendInt32(const char* name, int32_t value) const;
  void updateStartPosition();
  void updateDuration();
  void getSliceUrl(int32_t slice, std::string* url) const;
  int32_t getCurAudioTrackInfo() const;
  int32_t askResolution(const char* side, int32_t* size);

  void applyOption(const std::string& key, const std::string& value);
  void beginPrepare(bool async);
  int32_t handlePrepare();
  void completeEngineSettings();
  int32_t setEngineRenderConfig();
  int32_t handleStart();
  int32_t resume();
  int32_t handleStop();
  int32_t handlePause();
  int32_t handleReset();

  // False for an event that no listener is to hear.
  bool track(int32_t event, int32_t ext1, int32_t ext2);
  bool isFirstFrameLate();

  void markSeekHandedOn();
  // A request that failed gives way to the one before, or a completion would seek to that.
  void abandonSeek(std::optional<int64_t> previousRequest = std::nullopt);
  void resolveSeek(int32_t reached);
  int32_t handleSeek(int64_t msec, bool mayProbe);
  void seekAfterEnd(int64_t msec);
  int32_t runSeekStep(const SCmd& cmd);
  std::optional<int32_t> trySeek(int64_t position);
  int32_t isSourceSeekable(bool* seekable) const;
  int64_t askPosition();
  int64_t startOffset() const { return std::max<int64_t>(mStartPosition, 0); }

  std::atomic<IPlayerNotify*> mpListener{nullptr};
  std::atomic<int32_t> mListenerId{-1};
  std::atomic<InstanceState> mCurrentState{INSTANCE_IDLE};

  // The engine's own threads use the plain pointer, which is good for them until Delete has
  // returned. The command thread holds mEngineUse while it is inside the engine.
  Owned<IPlaybackEngine> mEngine;
  std::atomic<IPlaybackEngine*> mpController{nullptr};
  std::mutex mEngineUse;

  std::recursive_mutex mLock;  // guards this block
  std::string mUrl;
  AMessage mSourceParam;
  HalSettings mRenderSettings{.renderReadsPlanes = true};
  sp<AMessage> mpEngineParam = std::make_shared<AMessage>();
  SourceOptionMap mSourceOptions;
  int mFd = -1;
  int32_t mCurrentPTSMode = 0;
  int32_t mLiveType = 0;
  int32_t mEnableSwitchIp = 1;
  int32_t mSourcePreloadMode = 0;
  int32_t mPrepareStage = -1;
  bool mbEngineSpent = false;  // it was configured, and an engine plays only once

  // Changed together under mSeekLock, which nobody holds while calling out.
  std::mutex mSeekLock;
  std::atomic<int64_t> mCurrentPosition{-1};  // the latest request
  std::atomic<int64_t> mSeekPosition{-1};     // handed on and not yet completed
  std::atomic<bool> mbSeeking{false};
  int64_t mLastSeekSteadyMs = 0;

  std::atomic<int64_t> mDuration{-1};
  std::atomic<int64_t> mStartPosition{-1};  // the source's first time stamp
  std::atomic<int64_t> mLastHistoryPosition{-1};
  std::atomic<int64_t> mBeginPosition{0};  // where a completed source starts again
  std::atomic<bool> mbWaiPtsFlag{false};   // the engine's position is not yet that of the target
  std::atomic<bool> mbStartPositionKnown{false};
  std::atomic<bool> mbEngineThreadLocked{false};
  std::atomic<bool> mbLooping{false};
  std::atomic<bool> mbForceStopped{false};
  std::atomic<bool> mbPrepareAsync{true};
  std::atomic<bool> mbReleased{false};  // from a stop until the next prepare
  std::atomic<int32_t> mLoadingStage{-1};
  std::atomic<int32_t> mCurrentSliceIndex{0};
  std::atomic<int32_t> mAbrSwitchCount{0};
  std::atomic<int32_t> mLongTime4FirstFrameMs{1000};

  // Wall clock, as the engine's marks are; 0 for none. Milliseconds, but the last three µs.
  std::atomic<int64_t> mLastSeekTime{0};
  std::atomic<int64_t> mPrepareAsyncCallTime{0};
  std::atomic<int64_t> mPreparedTime{0};
  std::atomic<int64_t> mFirstStartTime{0};
  std::atomic<int64_t> mPauseStartTime{0};
  std::atomic<int64_t> mPausedSinceSeek{0};
  std::atomic<int64_t> mPausedTotal{0};
  std::atomic<int64_t> mPrepareStartTime{0};
  std::atomic<int64_t> mPrepareConsume{0};
  std::atomic<int64_t> mStartCallTime{0};  // or of the seek or loop since
};
