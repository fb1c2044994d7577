#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "media/component/manager/managers.h"
#include "media/component/manager/subtitle_manager.h"
#include "media/pipeline/engine/playback_engine.h"
#include "media/rezav/base/active_object.h"
#include "media/rezav/config/app_reporter.h"

// How filters see their engine. Any thread may call.
class IActiveEngine : public IMsgSink {
 public:
  static constexpr InterfaceId kId = interface_id::kActiveEngine;

  // ME_NOT_NOW for mere information that finds too many messages waiting.
  virtual int32_t PostEngineMsg(SMsg msg) = 0;
  // Only posts: the engine may be waiting for the sender.
  virtual int32_t SendEngineMsg(SMsg msg) = 0;
  // To the application, on the caller's thread. One of an earlier session is dropped.
  virtual int32_t SendAppMsg(SMsg& msg) = 0;
};

// An engine's thread with its two queues, its way up, and what it does to all filters at once.
class CActiveEngine : public CActiveObject, public IActiveEngine, public virtual IAppMsgSink {
 public:
  explicit CActiveEngine(const char* name) : CActiveObject(name) {}

  int32_t Construct();
  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return GetName(); }
  int32_t GetId() const override;

  int32_t SetAppMsgSink(IAppMsgReceiver* sink) override;
  int32_t SetAppMsgCallback(AppMsgProc* callback, void* context) override;

  int32_t PostEngineMsg(SMsg msg) override;
  int32_t SendEngineMsg(SMsg msg) override;
  int32_t SendAppMsg(SMsg& msg) override;
  // Delays are for ports.
  int32_t PostMsg(SMsg msg, int64_t = 0) override { return PostEngineMsg(std::move(msg)); }
  int32_t SendMsg(SMsg msg) override { return SendEngineMsg(std::move(msg)); }
  int32_t MsgProc(SMsg& msg) override { return SendAppMsg(msg); }

  void OnRun() override;
  // Ends the thread and no more.
  int32_t ForceExit(int32_t flag) override;
  bool IsForceStopped() const override { return mbExited; }

 protected:
  AppReporter GetAppCallback() const;
  int32_t PostAppMsgCode(int32_t code);
  // With one item.
  int32_t PostAppMsgCode(int32_t code, const char* name, int32_t value);
  int32_t PostAppMsg(SMsg msg) { return SendAppMsg(msg); }
  // Before and after a message of the queue is handled.
  void FinishEngineMsg(const SMsg& msg);
  void SignalEngineMsg(const SMsg& msg);

  IConfigEnvContext& Env() const { return *Query<IConfigEnvContext>(mpConfig.get()); }
  CManagerClock& Clock() const { return *mpConfig->GetManager<CManagerClock>(); }
  CManagerFilters& Filters() const { return *mpConfig->GetManager<CManagerFilters>(); }
  CManagerModules& Modules() const { return *mpConfig->GetManager<CManagerModules>(); }
  CManagerPipelines& Pipelines() const { return *mpConfig->GetManager<CManagerPipelines>(); }
  // Null for an engine without subtitles.
  IManagerSubtitle* Subtitles() const { return mpConfig->GetManager<IManagerSubtitle>(); }

  enum class Delivery { kSend, kPost };
  // To the filters of one kind, until one fails: that is logged as "<failure> <name>  returns".
  int32_t CommandFilters(ModuleKind kind, MediaType media, const SCmd& cmd, Delivery delivery,
                         const char* failure);

  // The whole graph, for the engine's thread. Reverse means consumers first. The first filter that
  // fails keeps the command from the others, and the result is ME_FAILED.
  int32_t AllFilterPerformCmd(int32_t code, bool reverse, MediaType media = MEDIA_ANY);
  int32_t RunAllFilters();
  int32_t RunAllFilterModules() { return AllFilterPerformCmd(CMD_RUN_MODULES, true); }
  int32_t PauseAllFilters(MediaType media);
  int32_t ResumeAllFilters(MediaType media);
  int32_t FlushAllFilters(MediaType media);
  // Has the consumers synchronise anew.
  int32_t RefreshAllFilters(MediaType media);
  int32_t SeekPlayback(int64_t target, MediaType media);
  // For an accurate seek: tells the decoders and the video consumers from where on to play.
  int32_t SeekModules(int64_t target, MediaType media);
  // Lets the consumers begin; with a time of 0 or more, from there.
  int32_t AckConsumerSync(int64_t forceTime);
  int32_t AckSourcerSync();

  // These go on past filters that fail, which would else run on and never be deleted.
  int32_t StopAllFilters();
  // The same for filters whose modules do not run.
  int32_t StopIdleFilters();
  int32_t RemoveAllFilters() { return Filters().RemoveAllFilters(); }
  int32_t ForceRemoveAllModules();

  Owned<ZudGeneralConfig> mpConfig;
  std::unique_ptr<CQueue<SMsg>> mpFilterMsgQ;
  // Grows when the graph is cleared, so that what its modules have posted is known to be stale.
  std::atomic<int32_t> mSessionId{0};
  std::atomic<bool> mbGraphCleared{false};
  mutable CMutex mStateLock;  // guards the receivers, and changes of state and session

 private:
  enum class OnFailure { kGiveUp, kGoOn };

  std::vector<sp<IFilter>> AllFilters(bool reverse, MediaType media) const;
  int32_t PerformCmd(int32_t code, bool reverse, MediaType media, OnFailure rule);
  int32_t StopFiltersWith(std::initializer_list<CommandCode> codes);

  std::atomic<bool> mbExited{false};
  IAppMsgReceiver* mpAppMsgSink = nullptr;
  AppReporter mAppCallback;

  CMutex mMsgLock;
  CCondition mMsgCondition;
};
