#pragma once

#include <optional>
#include <string>

#include "media/pipeline/engine/engine_controls.h"

class CGeneralConsumerFilter;
class CGeneralDecoderFilter;
class CGeneralSourcerFilter;
class CManagerDaduzarur;

// The engine on which a film plays. Its thread serves the caller's commands and, when none waits,
// the messages of the graph, so the two never overlap. The sources follow the sections below.
class CActivePlaybackEngine : public CEngineControls {
 public:
  // engine_life.cpp
  static Owned<CActivePlaybackEngine> Create() { return CreateObject<CActivePlaybackEngine>(); }
  static Owned<IPlaybackEngine> CreateInterface() { return Create(); }
  CActivePlaybackEngine();
  ~CActivePlaybackEngine() override;

  int32_t Construct();
  void Delete() override;
  void* QueryInterface(const InterfaceId& id) override;
  void Dump() override;
  int32_t SetConfig(const sp<AMessage>& config) override;
  int32_t ForceStop() override;
  // ME_OK when the state is one of the mask's, else ME_FAILED.
  int32_t CheckState(int32_t mask) const { return InState(mask) ? ME_OK : ME_FAILED; }

  // engine_requests.cpp: on the caller's thread
  int32_t SetPlaybackConsumer(const HalSettings& settings, bool apply) override;
  int32_t RefreshVideoHAL(void* window) override;
  int32_t AddSource(const char* url, const AMessage& options) override;
  int32_t PrepareSource() override;
  int32_t PrepareSourceAsync() override;
  int32_t StartPlay(int64_t beginPosition) override;
  int32_t StopPlay() override;
  int32_t PausePlay() override;
  int32_t ResumePlay() override;
  int32_t SeekPlay(int64_t position) override;
  int32_t FlushPlay() override;
  int32_t ResponseAck() override;
  bool CanDoSeek() override;
  int32_t GetState(EngineStateInfo* info) override;
  int32_t SetLoopTimes(int32_t count) override;
  int32_t SetNetPolicy(int32_t policy, int32_t target) override;
  int32_t SelectTrack(MediaType type, int32_t track, bool extra) override;
  // Without waiting for the old track to play out.
  int32_t PostSelectTrack(MediaType type, int32_t track);
  int32_t RemoveSelectedTrack(MediaType type, int32_t track, bool extra) override;
  int32_t ChangeDataSource(const char* url, const AMessage& options) override;
  // Started or paused. At the end of the stream the engine prepares it, for another StartPlay.
  int32_t AddNextSource(const char* url, const AMessage& options);
  int32_t AddTestNextSource() override;
  int32_t AddSubtitleSource(const char* url) override;
  int32_t OffsetSubtitle(int32_t offset);
  // Started or paused. Takes the place of all subtitles, and does not wait.
  int32_t LoadSubtitleSource(const char* path);

  // engine_params.cpp: on the caller's thread
  int32_t GetPlaybackParam(const sp<AMessage>& query) override;
  int32_t SetPlaybackParam(const sp<AMessage>& params) override;
  int32_t CapturePicture(const char* path) override;
  int32_t IsPrePlayingWhileParseList() override;
  int32_t SwitchSubtitle(int32_t on);
  int32_t SetSubtitleStyle(int32_t flag, const SubtitleStyle* style);
  int32_t LoadSubtitleUrl(int32_t id, const char* url);

  // engine_loop.cpp
  void OnRun() override;
  void OnIdleCmd(SCmd& cmd) override { ProcessGenericCmd(cmd); }
  int32_t OnSignal(int32_t value) override;

 private:
  static constexpr int32_t kPlaying = EPB_STATE_STARTED | EPB_STATE_PAUSED;
  static constexpr int32_t kNotYetStarted = EPB_STATE_INITIALIZED | EPB_STATE_PREPARED;
  // A flag of the filter manager: until all consumers have begun, their first syncs come too late.
  static constexpr uint32_t kFirstSyncForced = 1;
  // By the id of their subtitle unit.
  static constexpr const char* kSubtitlePathItems[] = {"source subtitle path1",
                                                       "source subtitle path2"};

  // What commands about a source carry. A copy, since their sender may be ended while it waits.
  struct Source {
    std::string url{};
    AMessage options{};
  };
  struct PlayFlags {
    bool pauseRequested = false;
    bool buffering = false;  // from an underflow to the buffer done
  };
  struct CommandEntry;

  bool InState(int32_t mask) const { return (mState & mask) != 0; }
  void EnterState(EngineState state);
  // Null before a prepare and after a stop.
  sp<IModule> SourcerModule() const;

  // engine_life.cpp
  int32_t SetConfigure(const sp<AMessage>& config);
  int32_t BuildPlaybackGragh();
  int32_t ClearPlaybackGraph(SCmd& cmd);
  // These two need the engine's thread to have ended.
  void DismantleGraph();
  void ReleaseParts();
  bool MayModulesRun() const;
  void InterruptSources();
  void EndSession();

  // engine_requests.cpp
  // Both log a refusal.
  bool Admits(int32_t states, const char* operation) const;
  bool HasSource() const;
  static SCmd SourceCmd(CommandCode code, const char* url, const AMessage& options);

  // engine_loop.cpp. All from here on runs on the engine's thread unless it says otherwise.
  static const CommandEntry* FindCommand(int32_t code);
  void ProcessCMD(SCmd& cmd);
  int32_t ProcessGenericCmd(SCmd& cmd);
  int32_t HandleResponseAck(SCmd&) { return ME_OK; }
  int32_t HandleStopRun(SCmd& cmd);

  // engine_prepare.cpp
  int32_t HandleAddSource(SCmd& cmd);
  int32_t HandlePrepareCmd(SCmd& cmd);
  int32_t HandlePrepare();
  int32_t HandleAddNextSource(SCmd& cmd);
  int32_t HandlePrepareNext();
  int32_t HandleChangeDataSource(SCmd& cmd);
  int32_t StoreSource(const SCmd& cmd, SourceContext& context);
  int32_t BuildPipelines();
  void PrepareSubtitles();
  void DescribeSourceToManagers();
  void ReportPrepared(bool async);
  void ReportBitRate(int32_t target, int64_t bitRate);

  // engine_transport.cpp
  int32_t HandleStartPlay(SCmd& cmd);
  int32_t HandlePause(SCmd& cmd);
  int32_t HandleResume(SCmd& cmd);
  int32_t HandleFlush(SCmd& cmd);
  int32_t HandleSeekCmd(SCmd& cmd);
  int32_t HandleSeekPlay(const SCmd& cmd);
  void StartGraph();
  void Replay(int64_t beginPosition);
  void PausePlayback();
  void ResumePlayback();
  int32_t SeekGraph(int64_t target, int step);
  static SCmd SeekRequest(int64_t position);
  int32_t SeekBeforeStart(int64_t position);  // on the caller's thread

  // engine_tracks.cpp
  int32_t HandleSelectTrack(SCmd& cmd);
  int32_t HandleRemoveSelectedTrack(SCmd& cmd);
  int32_t HandleAddSubtitleCmd(SCmd& cmd);
  int32_t HandleAddSubtitle(const SCmd& cmd);
  int32_t HandleShiftSubtitle(SCmd& cmd);
  int32_t HandleLoadSubtitle(SCmd& cmd);
  int32_t SelectSourceTrack(SCmd& cmd, int32_t track);
  int32_t JoinSubtitlesToPlayback();

  // engine_adaptation.cpp
  int32_t HandleSetNetPolicy(SCmd& cmd);
  int32_t HandleMsgRequestAdapt(SMsg& msg);
  int32_t HandleMsgVideoSizeChanged(SMsg& msg);
  int32_t HandleMsgProcessAdapt(SMsg& msg);
  int32_t StartNextDecoder(IModule& decoder, const sp<IModule>& sourcer);
  int32_t SwitchToNextConsumer();
  void FinishAdaptBeforeFlush();
  int32_t HandleAdvanceBuffLevel(SMsg& msg);
  int32_t HandleMsgDropFrame(SMsg& msg);
  int32_t HandleMsgLightBuffer(SMsg& msg);

  // engine_messages.cpp
  // False for a message of an earlier session.
  bool ProcessGenericMsg(SMsg& msg);
  int32_t DispatchMsg(SMsg& msg);
  int32_t ForwardMsg(SMsg& msg);
  int32_t HandleMsgEos(SMsg& msg);
  int32_t HandleMsgFirstSync(SMsg& msg);
  int32_t HandleMsgCheckFirstSync(SMsg& msg);
  int32_t HandleMsgCanDoSeek(SMsg& msg);
  int32_t HandleMsgFirstFrame(SMsg& msg);
  int32_t HandleMsgUnderflow(SMsg& msg);
  int32_t HandleMsgBufferDone(SMsg& msg);
  void SetClockToFirstSound();
  void BeginPlayback(int64_t forceTime);

  // engine_recovery.cpp
  int32_t HandleMsgPlaybackError(SMsg& msg);
  int32_t HandleMsgAvSyncDetectInfo(SMsg& msg);
  int32_t HandleMsgNetworkLost(SMsg& msg);
  int32_t FallBackToSoftDecoder(const SMsg& msg);

  // engine_params.cpp: on any thread
  // GetPlaybackParam with one item, as an int32 and as an int64.
  sp<AMessage> Ask(const char* question);
  int64_t AskInt64(const char* question);
  // Without a sourcer the question comes back as it is.
  AMessage AskSourcer(AMessage question) const;
  void TellSourcer(const AMessage& params) const;
  void ApplySourceParams(const AMessage& params);
  void ApplySubtitleParams(const AMessage& params);
  void ChangeAudioSpeed(double speed);

  // Set by Construct and SetConfig, and the same from then on. The filters stay after a stop,
  // without threads and modules, so that callers never meet one that is going.
  Owned<CMsgSys> mpMsgSys;
  Owned<IManagerSubtitle> mpManagerSubtitle;      // null where none is registered
  CManagerDaduzarur* mpManagerMonitor = nullptr;  // the configuration's; may be missing
  sp<CGeneralSourcerFilter> mpSourcer;
  sp<CGeneralDecoderFilter> mpDecoderVideo;
  sp<CGeneralDecoderFilter> mpDecoderAudio;
  sp<CGeneralConsumerFilter> mpConsumerVideo;
  sp<CGeneralConsumerFilter> mpConsumerAudio;

  // Guards the flags. Buffering changes them and the state in one step, and pauses or resumes the
  // graph after it: commands that rely on the step are served later on the same thread.
  CMutex mPlayLock;
  PlayFlags mPlayFlags;

  CMutex mSpeedLock;  // keeps the component at the product of the two
  double mAudioSpeed = 1.0;
  double mLightBufferFactor = 1.0;

  // The engine's thread only.
  sp<CPipeline> mpDiscardPipeline;  // plays out while a new one is made for another picture size
  Source mChangedSource;            // the sourcer gets pointers into it
  int64_t mDrivePipelineTimeMs = 0;
  bool mbNetworkLost = false;
  std::optional<int64_t> mPendingSeek;  // until the network is back
  std::optional<int64_t> mSeekTarget;   // until it plays there; the clock is still elsewhere
  bool mStateFirstSync = false;         // playback has begun at least once
};
