#pragma once

#include "media/component/manager/active_filter.h"
#include "media/rezav/module/registry.h"

// The one command of filter pipes: make a module behind this one.
constexpr int32_t FILTER_CMD_ACCEPT_MODULE = 1;
// The answer to it from a filter that could make none.
constexpr int32_t kAcceptRefused = 1;

// What the three general filters share: filter pipes, and a run loop that keeps a command until
// the pipe that it has to go through has room.
class CGeneralFilter : public CMsgActiveFilter, public CPipeAble {
 public:
  struct Role {
    const char* className;
    const char* name;
    ModuleKind kind;
    MediaType mediaType;
  };

  CGeneralFilter(const Role& role, IMsgSink* engine, ZudGeneralConfig* config);
  ~CGeneralFilter() override;

  int32_t Construct();
  void Delete() override;
  void Dump() override;
  void* QueryInterface(const InterfaceId& id) override;

  int32_t OnReleaseFromPipe(PipeRecord&) override { return PostCmd(SCmd(CMD_PIPE_SPACE)); }
  CQueue<SCmd>* GetMainQueue() override { return GetCmdQueue(); }

  void OnRun() override;
  int32_t ProcessCmd(SCmd& cmd) override;

 protected:
  // A command that came through a filter pipe: mFilterCmd. Its sender waits for ReplyToSender.
  virtual void OnPipeCmd() = 0;
  virtual void OnQueueCmd(SCmd& cmd) { ProcessCmd(cmd); }
  // Carries out what KeepUntilRoom has kept.
  virtual void ProcessKeptCmd() = 0;
  // The commands that are not common to all filters. The result is the answer.
  virtual int32_t ProcessOwnCmd(SCmd& cmd);

  // False, and the filter is in its error state, when it has no output pipe of that type.
  bool KeepUntilRoom(MediaType type);
  int32_t OnPipeSpace();

  // Has the next filter make a module behind this one, and returns its answer. Without `pipe` that
  // module reads the pipe that this one was given last.
  int32_t SendAccept(IModule* module, MediaType type, const sp<IPipe>& pipe = nullptr);
  void ReplyToSender(int32_t answer);
  // For a module behind the one that mFilterCmd names; without an upstream when that has gone.
  ModuleRequest RequestOfFilterCmd();
  // Null when the module that the command names is not in the graph.
  sp<IModule> ModuleOf(const SCmd& cmd) const;

  const char* const mTag;
  SFilterCmd mFilterCmd;

 private:
  void WaitForWork();
  void WorkOnKeptCmd();

  sp<IPipe> mpSourcePipe;  // where mFilterCmd came from
  sp<IPipe> mpNeededPipe;  // where the kept command needs room
};
