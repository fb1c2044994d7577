#pragma once

#include <vector>

#include "media/rezav/base/active_object.h"
#include "media/rezav/base/msg_sys.h"
#include "media/rezav/module/module.h"

class CManagerFilters;
class CManagerModules;
class CManagerPipes;

// A filter in STATE_BUFFER works on a kept command. In this state it serves only its work queue.
constexpr int32_t STATE_FILTER_ERROR = 4;

// Filled before the filter is added to the graph.
struct FilterSpec {
  int32_t index = 0;
  const char* name = "Filter";
  ModuleKind kind = KIND_SOURCER;
  MediaType mediaType = MEDIA_NONE;
  int32_t pipeDepth = 2;  // how many commands its output pipes hold
};

// Owns the modules of one stage of the graph. Not to be called on the filter's own thread, except
// for posting and asking.
class IFilter : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kFilter;

  // These three wait for the answer.
  virtual int32_t Run() = 0;
  virtual int32_t StopRun() = 0;
  virtual int32_t ClearEos() = 0;
  virtual int32_t Pause() = 0;
  virtual int32_t Resume() = 0;
  virtual int32_t SendCmd(SCmd cmd) = 0;
  virtual int32_t PostCmd(SCmd cmd) = 0;

  // Null when there is none at that place.
  virtual sp<IModule> GetModule(int32_t index) = 0;
  virtual std::vector<sp<IModule>> GetModules() = 0;
  virtual const FilterSpec* GetFilterSpec() const = 0;

  // Ends its thread and the delivery of its messages, so that any thread may be its last user.
  virtual void Retire() = 0;
};

// Hands the commands that all filters know to its modules, and messages to the engine. It has a
// thread once CActiveObject::Construct has run.
class CActiveFilter : public CActiveObject, public IFilter {
 public:
  // Both outlive the filter.
  CActiveFilter(IMsgSink* engine, ZudGeneralConfig* config);
  ~CActiveFilter() override;

  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return mSpec.name; }
  const char* GetName() const override { return mSpec.name; }
  int32_t GetId() const override;

  int32_t Run() override { return SendCmd(SCmd(CMD_RUN)); }
  int32_t StopRun() override { return SendCmd(SCmd(CMD_STOP_RUN)); }
  int32_t ClearEos() override { return SendCmd(SCmd(CMD_CLEAR_EOS)); }
  int32_t Pause() override { return PostCmd(SCmd(CMD_PAUSE)); }
  int32_t Resume() override { return PostCmd(SCmd(CMD_RESUME)); }
  int32_t SendCmd(SCmd cmd) override { return CActiveObject::SendCmd(std::move(cmd)); }
  int32_t PostCmd(SCmd cmd) override { return CActiveObject::PostCmd(std::move(cmd)); }
  sp<IModule> GetModule(int32_t index) override;
  std::vector<sp<IModule>> GetModules() override;
  const FilterSpec* GetFilterSpec() const override { return &mSpec; }
  void Retire() override;

  int32_t SetMediaType(MediaType type);
  // For the commands that IsCommonCmd names.
  int32_t ProcessCmd(SCmd& cmd) override;

  // Any thread. Both name this filter as the message's p_extra.
  int32_t PostEngineMsg(SMsg msg);
  int32_t SendEngineMsg(SMsg msg);
  // To the application, on the caller's thread.
  int32_t PostAppMsg(SMsg& msg) { return mpEngineSink->MsgProc(msg); }

 protected:
  int32_t ForceStop() override;
  int32_t NextFilterIndex();
  void EnterFilterError() { mState = STATE_FILTER_ERROR; }

  virtual bool IsCommonCmd(const SCmd& cmd) const;
  // Whether it goes on through a filter pipe, and so needs room there.
  virtual bool IsFilterPipeCmd(const SCmd& cmd) const;
  // To every module; the result is the last one's.
  virtual int32_t DoModuleCmd(const SCmd& cmd);
  virtual int32_t DoRemoveModules();
  int32_t DoRunModules();

  ZudGeneralConfig* const mpConfig;
  CManagerModules* const mpManagerModules;
  CManagerFilters* const mpManagerFilters;
  CManagerPipes* const mpManagerPipes;
  IMsgSink* const mpEngineSink;
  FilterSpec mSpec;

 private:
  SMsg Signed(SMsg msg);
};

// A filter with a port, through which its modules report. The engine answers for CMsgSys.
class CMsgActiveFilter : public CActiveFilter, public IEngineMsgSink {
 public:
  using CActiveFilter::CActiveFilter;

  int32_t Construct();
  void Delete() override;
  void* QueryInterface(const InterfaceId& id) override;
  void Retire() override;

  int32_t PostMsg(SMsg msg, int64_t delayMs = 0) override;
  int32_t SendMsg(SMsg msg) override;
  // On the message thread; delayed messages on the clock's, direct ones on their sender's.
  int32_t MsgProc(SMsg& msg) override;

 private:
  Owned<CMsgPort> mpMsgPort;
};
