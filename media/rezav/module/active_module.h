#pragma once

#include <utility>

#include "media/rezav/base/active_object.h"
#include "media/rezav/module/consumer.h"
#include "media/rezav/module/decoder.h"
#include "media/rezav/module/sourcer.h"

// Logs a module's state and how full its pipes are.
void DumpModule(const CPipeAble& module, int32_t state, uint32_t pendingFlags);

// A whole module: a thread, pipes and one of the three bases. A concrete module adds Construct
// (CActiveObject::Construct, DescribeModule, then the base's own), OnRun, ProcessCmd and ForceStop.
template <class Base>
class CActiveModule : public CActiveObject, public CPipeAble, public Base {
 public:
  CActiveModule(const char* threadName, const ModuleRequest& request)
      : CActiveObject(threadName), CPipeAble(request.config), Base(request) {}

  void* QueryInterface(const InterfaceId& id) override {
    if (void* answer = Answer<IActiveObject, CPipeAble>(this, id)) return answer;
    return Base::QueryInterface(id);
  }
  void Delete() override {
    this->StopListening();
    CActiveObject::Delete();
  }
  void Dump() override { DumpModule(*this, mState, mPending.flags); }

  int32_t SendModuleCmd(SCmd cmd, bool wait) override {
    return wait ? SendCmd(std::move(cmd)) : PostCmd(std::move(cmd));
  }
  CQueue<SCmd>* GetMainQueue() override { return GetCmdQueue(); }

 protected:
  // Waits for a command, or for a buffer (QUEUE_DATA), which becomes mCurBuffer.
  QueueWait WaitInputBuffer(SCmd& cmd) {
    PipeInput input;
    const QueueWait found = WaitInput(cmd, input);
    if (found != QUEUE_DATA) return found;
    this->mCurBuffer = std::get<CGBuffer>(std::move(input.record));
    mpCurInPipe = std::move(input.pipe);
    return found;
  }

  // The module's own thread only.
  sp<IPipe> mpCurInPipe;  // where mCurBuffer came from
  sp<IPipe> mCurOutPipe;
};

using CActiveDecoder = CActiveModule<CModuleDecoder>;
using CActiveConsumer = CActiveModule<CModuleConsumer>;

// Binds each output pipe that it gets to one of its tracks.
class CActiveSourcer : public CActiveModule<CModuleSourcer> {
 public:
  CActiveSourcer(const char* threadName, const ModuleRequest& request)
      : CActiveModule(threadName, request) {
    SetUserData(&mTracks);
  }

  int32_t AddOutputPipe(const sp<IPipe>& pipe, MediaType type) override {
    CPipeAble::AddOutputPipe(pipe, type);
    return RecordToMap(pipe, type);
  }
};
