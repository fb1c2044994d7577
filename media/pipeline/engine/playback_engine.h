#pragma once

// How the player interface sees an engine. CActivePlaybackEngine::CreateInterface makes one.
//
// What an engine reports of its own making; the modules' messages pass through besides:
//   MSG_STATISTICS_PREPARED     a prepare has succeeded; the next two follow
//   MSG_MEDIA_SET_VIDEO_SIZE    "width", "height", "dar_width", "dar_height"
//   MSG_MEDIA_CURRENT_BITRATE   "current target", int64 "current bit rate"; also for a new size
//   MSG_PLAYBACK_PREPARED       after PrepareSourceAsync only, and then MSG_DATASOURCE_BUFFERDONE
//   MSG_STATISTICS_ERROR        a prepare has failed; or "statis error io" for a failed read
//   MSG_BEGIN_PLAYBACK          all consumers have begun, after a start or a seek
//   MSG_SEEK_COMPLETE           int64 "position" and what the sourcer adds; for a failed seek too
//   MSG_PLAYBACK_LOOP_COMPLETE  in place of the end of the stream, while loops are left
//   MSG_STATISTICS_NETWORK      "statis network disconnect", "... reconnect" or "... response"
//   MSG_STATISTICS_SUBTITLE     the subtitle tracks
//   MSG_ADDSUBTITLE_FAILED      "addsubtitle failed"
//   MSG_STATISTICS_STOPED       "statis stop info", when a stop begins
//   MSG_ENGINE_THREAD_EXIT      the last one, from Delete; none after a forced stop

#include "media/rezav/base/object.h"
#include "media/rezav/base/records.h"
#include "media/rezav/config/hal_settings.h"

// Bits, so that one check can accept several states.
enum EngineState : int32_t {
  EPB_STATE_IDLE = 1,
  EPB_STATE_INITIALIZED = 2,
  EPB_STATE_PREPARED = 4,
  EPB_STATE_STARTED = 8,
  EPB_STATE_PAUSED = 16,
  EPB_STATE_COMPLETED = 32,
};

struct EngineStateInfo {
  EngineState state = EPB_STATE_IDLE;
  int64_t reserved = 0;
};

class IAppMsgReceiver : public virtual IObject {
 public:
  virtual int32_t OnAppMsg(SMsg& msg) = 0;
};

// Where an engine's reports go: to the receiver, or without one to the callback. Both are called on
// the engine's thread and on others, with no lock held that they could need; the message is valid
// during the call. They may ask and set parameters and the state, but must not wait for the
// engine's thread.
class IAppMsgSink : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kAppMsgSink;

  virtual int32_t SetAppMsgSink(IAppMsgReceiver* sink) = 0;
  // The monitor and the outputs report only to a callback that was set before SetConfig.
  virtual int32_t SetAppMsgCallback(AppMsgProc* callback, void* context) = 0;
};

// Plays one source, once: after a stop it can only be deleted. Delete ends whatever still runs.
//
// Any thread may call once SetConfig has returned. Operations wait for the engine's thread unless
// they say otherwise, and answer ME_WRONG_STATE outside the states named. Positions are ticks.
class IPlaybackEngine : public virtual IAppMsgSink {
 public:
  static constexpr InterfaceId kId = interface_id::kPlaybackEngine;

  // Idle. The engine keeps the message, which the caller must not change any more.
  virtual int32_t SetConfig(const sp<AMessage>& config) = 0;
  // With `apply` the outputs get the settings at once. Does not wait.
  virtual int32_t SetPlaybackConsumer(const HalSettings& settings, bool apply) = 0;
  // Does not wait.
  virtual int32_t RefreshVideoHAL(void* window) = 0;
  virtual int32_t AddSource(const char* url, const AMessage& options) = 0;

  // Initialized.
  virtual int32_t PrepareSource() = 0;
  virtual int32_t PrepareSourceAsync() = 0;
  // Prepared, or completed: then it plays again from `beginPosition`.
  virtual int32_t StartPlay(int64_t beginPosition) = 0;
  // Breaks off blocking reads, those of a prepare too.
  virtual int32_t StopPlay() = 0;
  // While the engine buffers, these two only decide whether it will play on afterwards.
  virtual int32_t PausePlay() = 0;
  virtual int32_t ResumePlay() = 0;
  // Started or paused: does not wait, and of seeks that pile up the last one counts. Prepared:
  // seeks on the caller's thread.
  virtual int32_t SeekPlay(int64_t position) = 0;
  // Paused.
  virtual int32_t FlushPlay() = 0;
  // Returns once every earlier command was served.
  virtual int32_t ResponseAck() = 0;

  // None of the following five waits for the engine's thread.
  // While it plays, true once for each time that all consumers have begun.
  virtual bool CanDoSeek() = 0;
  // Buffering counts as started, unless the caller has paused.
  virtual int32_t GetState(EngineStateInfo* info) = 0;
  // The message asks by holding an item and gets the answer written into it.
  virtual int32_t GetPlaybackParam(const sp<AMessage>& query) = 0;
  // Only "subtitle offset time" waits. Pointers are found as these types: "subtitle set style"
  // const SubtitleStyle*, "gyroscope matrix pointer" const float*, "set water mark data" void*.
  virtual int32_t SetPlaybackParam(const sp<AMessage>& params) = 0;
  // How often the source is played again.
  virtual int32_t SetLoopTimes(int32_t count) = 0;

  virtual int32_t SetNetPolicy(int32_t policy, int32_t target) = 0;
  // Prepared, started or paused, else ME_NOT_NOW.
  virtual int32_t AddSubtitleSource(const char* url) = 0;
  virtual int32_t CapturePicture(const char* path) = 0;
  // The way out when the engine's thread hangs: ends it, the filters and the modules wherever they
  // wait. Whoever waits for the engine gets ME_NOT_NOW. Not for a thread of the engine.
  virtual int32_t ForceStop() = 0;
  // For debugging: queues a demo film as the next source.
  virtual int32_t AddTestNextSource() = 0;
  // Started or paused. Only subtitle tracks can be removed.
  virtual int32_t SelectTrack(MediaType type, int32_t track, bool extra) = 0;
  virtual int32_t RemoveSelectedTrack(MediaType type, int32_t track, bool extra) = 0;
  // Has the sourcer go on with another address. States as for AddSubtitleSource.
  virtual int32_t ChangeDataSource(const char* url, const AMessage& options) = 0;

  // None of the rest waits for the engine's thread.
  virtual int32_t SetVideoRendCutMode(int32_t mode, float xOffset, float yOffset) = 0;
  virtual int32_t SetVideoVisionIndex(int32_t index) = 0;
  virtual int32_t SetColorBlindType(int32_t type, int32_t level) = 0;
  virtual int32_t ResetDecoder(void* window) = 0;
  virtual int32_t IsPrePlayingWhileParseList() = 0;
};
