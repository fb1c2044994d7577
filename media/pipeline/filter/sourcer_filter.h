#pragma once

#include <atomic>

#include "media/pipeline/filter/general_filter.h"

class CManagerPipelines;
class CPipeline;

// How a sourcer's output gets a new decoder and consumer.
struct ReAcceptOptions {
  sp<IPipe> pipe{};         // without it, that of the first enabled track
  bool onlyAccept = false;  // the pipe has no reader; the old modules are the caller's to remove
  bool keepPipe = false;    // with what it holds; else the sourcer gets a new one
  bool dontStart = false;
};

// The head of the graph. Makes the sourcer for a source, has the other filters build a pipeline
// behind each of its outputs, and switches tracks.
class CGeneralSourcerFilter : public CGeneralFilter {
 public:
  static Owned<CGeneralSourcerFilter> Create(IMsgSink* engine, ZudGeneralConfig* config) {
    return CreateObject<CGeneralSourcerFilter>(engine, config);
  }
  CGeneralSourcerFilter(IMsgSink* engine, ZudGeneralConfig* config);

  // Both open the source on the caller's thread and note the sourcer in the source's context.
  // ME_NO_MODULE when no sourcer bids for it.
  int32_t AcceptSource(IConfigEnvContext* env);
  int32_t AcceptNextSource(IConfigEnvContext* env);

  // These three send a command to the filter and return its answer.
  // The engine's command gives the media type, "track", "extra" and "paused".
  int32_t SelectTrack(IModule* module, const SCmd& engineCmd);
  // The sourcer finds them as pointers of these types: "uri" and "headers".
  int32_t ChangeSource(IModule* module, const char* uri, const AMessage* headers);
  int32_t ReAccept(IModule* module, MediaType type, const ReAcceptOptions& options);

  int32_t MsgProc(SMsg& msg) override;

 private:
  int32_t ForceStop() override;
  void OnPipeCmd() override;
  void OnQueueCmd(SCmd& cmd) override;
  void ProcessKeptCmd() override { ProcessCmd(mKeptCmd); }
  int32_t ProcessOwnCmd(SCmd& cmd) override;

  // `reason` is why the last sourcer that was asked declined.
  int32_t Accept(SourceContext* source, int32_t* reason);
  int32_t DoAcceptModule(MediaType type);
  // Gives the sourcer a new output pipe, and has a pipeline built behind it.
  int32_t AcceptNewOutput(IModule* module, MediaType type);
  int32_t ReAcceptModule(const SCmd& cmd);
  // Leaves in `pipe` the one that the next decoder is to read.
  int32_t RemoveOldPipeline(IModule* module, MediaType type, bool keepPipe, sp<IPipe>& pipe);
  int32_t DoChangeSource(const SCmd& cmd);

  int32_t DoSelectTrack(const SCmd& cmd);
  int32_t DoSelectVideoTrack(const SCmd& cmd);
  int32_t DoSelectAudioTrack(const SCmd& cmd);
  sp<CPipeline> FindAudioPipeline(IModule* module, int32_t track) const;
  int32_t StartAudioPipeline(IModule* module, int32_t track, const sp<CClockObserver>& observer);
  void SendAudioTrack(IModule* module, int32_t track);
  void WaitUntilAudioDrained();

  void OnPtsJump(const SMsg& msg);
  void RelayToNextSource(const SMsg& msg);

  IConfigEnvContext* const mpEnv;
  CManagerPipelines* const mpManagerPipelines;
  std::atomic<const SModuleRegEntry*> mpParser{nullptr};  // being asked, or chosen
  SCmd mKeptCmd;

  CMutex mConditionLock;
  bool mbAudioDrained = false;  // since the sourcer was told of the new track
  CCondition mCondition;
};
