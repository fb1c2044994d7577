#pragma once

#include <memory>

#include "media/rezav/module/module.h"

class CManagerPipelines;

// Selectors are bit sets of ModuleSelector.
constexpr int32_t SELECT_DOWNSTREAM = SELECT_DECODER | SELECT_PROCESSOR | SELECT_CONSUMER;
constexpr int32_t SELECT_ALL = SELECT_SOURCER | SELECT_DOWNSTREAM;

enum PipelineOption : int32_t {
  PIPELINE_DESTROY_SOURCE_PIPE = 1,  // when its decoder is removed
  PIPELINE_KEEP_SOURCE_DATA = 2,     // when its decoder is flushed
};

// A pipeline keeps none of these alive.
struct PipelineInfo {
  std::weak_ptr<IModule> sourcer_module{};
  std::weak_ptr<IModule> decoder_module{};
  std::weak_ptr<IModule> consumer_module{};
  std::weak_ptr<IPipe> source_pipe{};
  std::weak_ptr<IPipe> decoder_pipe{};
  MediaType media_type = MEDIA_NONE;
};

// The modules that carry one stream, from its sourcer to its consumer. Commands go to the consumer
// first and each is waited for, so no module may call these. While the pipeline is not complete
// they answer ME_FAILED.
class CPipeline : public virtual CObject {
 public:
  CPipeline(CManagerPipelines* owner, PipelineInfo info) : mpOwner(owner), mInfo(std::move(info)) {}

  const char* GetObjectName() const override { return nullptr; }

  PipelineInfo GetInfo() const;
  // A copy that keeps the present modules while this one is given others.
  sp<CPipeline> Clone() const { return std::make_shared<CPipeline>(mpOwner, GetInfo()); }
  // ME_OK when decoder and consumer are there.
  int32_t CheckPipeline() const;
  // The first that is selected, counted from the sourcer.
  sp<IModule> GetModule(int32_t selector) const;

  int32_t RunPipeline(int32_t selector) { return SendPipelineCmd(SCmd(CMD_RUN), selector); }
  int32_t StopPipeline(int32_t selector) {
    return SendPipelineCmd(SCmd(CMD_MODULE_STOP), selector);
  }
  int32_t PausePipeline(int32_t selector);
  int32_t ResumePipeline(int32_t selector) {
    return SendPipelineCmd(SCmd(CMD_MODULE_RESUME), selector);
  }
  int32_t FlushPipeline(int32_t selector, int32_t options = 0);
  // Lets the consumer begin; ME_NOT_NOW unless that is selected.
  int32_t RefreshPipeline(int32_t selector);
  int32_t SendPipelineCmd(const SCmd& cmd, int32_t selector);
  // Stop the modules first.
  int32_t RemovePipelineModules(int32_t selector, int32_t options = 0);
  // Pauses, flushes, stops and removes decoder and consumer.
  int32_t RetireDownstream(int32_t options = 0);
  // Joins the consumer to the clock of the same sourcer's other stream; sound takes the lead.
  int32_t ApplySyncPipeline();
  // What waits in the output pipe of the sourcer, else of the decoder. Any thread may ask.
  int32_t GetPipeDataCount(int32_t selector) const;

 private:
  friend class CManagerPipelines;

  bool CheckComplete() const;
  template <class Change>
  void Update(Change change) {
    const std::scoped_lock lock(mLock);
    change(mInfo);
  }

  CManagerPipelines* const mpOwner;
  mutable CMutex mLock;
  PipelineInfo mInfo;
};

// The records in a pipe; 0 in one that has gone.
int32_t CountRecords(const std::weak_ptr<IPipe>& pipe);
