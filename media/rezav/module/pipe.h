#pragma once

#include <atomic>
#include <map>
#include <variant>
#include <vector>

#include "media/rezav/base/config_manager.h"
#include "media/rezav/base/queue.h"
#include "media/rezav/base/records.h"
#include "media/rezav/module/track_table.h"

class CPipeAble;
class IModule;
class ZudGeneralConfig;

// Module pipes carry only buffers, filter pipes only commands.
using PipeRecord = std::variant<CGBuffer, SFilterCmd>;

// What an interceptor answers for a record that it has taken, and a pipe then to its writer.
constexpr int32_t kPipeIntercepted = 2;

struct PipeSpec {
  const char* name = "CPipe";
  MediaType media_type = MEDIA_NONE;
};

// A bounded one-way channel from one writer to one reader. The reader gives every record back with
// ReleaseBuffer. Any thread may call. A pipe that was taken out of the graph stays for those who
// still hold it, and leads nowhere.
class IPipe : public virtual IObject {
 public:
  // Releases every queued record, with the value 0.
  virtual int32_t ClearPipe() = 0;
  virtual int32_t GetPipeKind() const = 0;

  virtual int32_t ConnectUpstream(CPipeAble* writer) = 0;
  virtual int32_t ConnectDownstream(CPipeAble* reader) = 0;
  // Once it returns the writer is not called any more.
  virtual int32_t DisconnectUpstream() = 0;
  virtual int32_t DisconnectDownstream() = 0;
  // The queue on which the reader waits. It serves one pipe.
  virtual int32_t SetListenerMainQ(CQueue<SCmd>* queue) = 0;

  // Blocks until the next release and returns its value. ME_NOT_NOW at once when the pipe is full.
  virtual int32_t SendToPipe(PipeRecord record) = 0;
  // ME_NOT_NOW when the pipe is full; a forced record goes in all the same.
  virtual int32_t PostToPipe(PipeRecord record, bool force = false) = 0;
  // Takes the next record out; ME_NOT_EXIST when there is none.
  virtual int32_t GetBuffer(PipeRecord& record) = 0;
  // Hands the record to the writer's OnReleaseFromPipe and answers a waiting sender with `value`.
  virtual int32_t ReleaseBuffer(PipeRecord record, int32_t value = 0) = 0;

  // Before the pipe is connected.
  virtual int32_t SetMediaType(MediaType type) = 0;
  // Below 0 after forced records.
  virtual int32_t GetPipeFreeCount() const = 0;
  virtual int32_t GetPipeDataCount() const = 0;
  virtual int32_t GetBufferCnt() const = 0;
  virtual const PipeSpec* GetPipeSpec() const = 0;
};

// How endpoints tell the pipelines manager of the pipes that their modules gain and lose.
class IPipelineReports : public virtual IObject {
 public:
  static constexpr ManagerKind kManager = MANAGER_PIPELINES;

  virtual int32_t AcceptModuleOutput(IModule* module, const sp<IPipe>& pipe, MediaType type) = 0;
  virtual int32_t AcceptModuleInput(IModule* module, const sp<IPipe>& pipe, MediaType type) = 0;
  virtual int32_t RemoveModuleOutput(IModule* module, const sp<IPipe>& pipe) = 0;
  virtual int32_t RemoveModuleInput(IModule* module, const sp<IPipe>& pipe) = 0;
};

// A record, and the pipe to give it back to.
struct PipeInput {
  PipeRecord record{};
  sp<IPipe> pipe{};
  MediaType mediaType = MEDIA_NONE;
};

// The part of a module or filter that holds its pipes. Any thread may call: filters add and remove
// pipes while the module runs.
class CPipeAble : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kPipeAble;

  explicit CPipeAble(ZudGeneralConfig* config);
  ~CPipeAble() override;

  // The pipe calls these four when it is connected and disconnected.
  virtual int32_t AddOutputPipe(const sp<IPipe>& pipe, MediaType type);
  // ME_NO_MODULE when the media type has an input already.
  virtual int32_t AddInputPipe(const sp<IPipe>& pipe, MediaType type);
  virtual int32_t RemoveOutputPipe(const sp<IPipe>& pipe);
  virtual int32_t RemoveInputPipe(const sp<IPipe>& pipe);

  // A record comes back, on the thread of whoever released it and with the pipe's lock held: count,
  // look and post, but neither wait nor release.
  virtual int32_t OnReleaseFromPipe(PipeRecord&) { return ME_NOT_SUPPORTED; }
  // The command queue, to which the input pipes attach.
  virtual CQueue<SCmd>* GetMainQueue() { return nullptr; }
  virtual const char* GetEndpointName() const { return GetObjectName(); }

  // The one added last, if it is still there.
  sp<IPipe> GetActiveOutputPipe(MediaType type) const;
  sp<IPipe> GetSpecificOutputPipe(MediaType type, int32_t track) const;
  sp<IPipe> GetIdentityOutputPipe(MediaType type, int32_t identity) const;
  // MEDIA_ANY for those of every type.
  std::vector<sp<IPipe>> GetOutputPipes(MediaType type) const;
  sp<IPipe> GetOutputPipe(MediaType type) const;
  std::vector<sp<IPipe>> GetInputPipes() const;
  sp<IPipe> GetInputPipe(MediaType type) const;
  // What ends the wait for room: an output pipe that is more than half free.
  bool HasRoomyOutputPipe() const;

  // Waits for a command (QUEUE_MSG) or a record of any input pipe (QUEUE_DATA) and takes it out.
  QueueWait WaitInput(SCmd& cmd, PipeInput& input);
  // QUEUE_NONE in place of waiting.
  QueueWait PeekInput(SCmd& cmd, PipeInput& input);

  // The tracks by which output pipes are found. They live as long as the endpoint.
  int32_t SetUserData(TrackTable* tracks);

 private:
  bool TakeOutputPipe(const sp<IPipe>& pipe);
  bool TakeInput(const SDataQueueReport& report, PipeInput& input) const;
  // Null for a filter, and without a manager to tell.
  IModule* ReportedModule();

  IPipelineReports* const mpManagerPipelines;
  std::atomic<TrackTable*> mpTracks{nullptr};

  mutable CMutex mPipesLock;  // guards the rest
  std::map<MediaType, sp<IPipe>> mInputPipe;
  std::map<MediaType, std::vector<sp<IPipe>>> mOutputPipe;  // no list is empty
  sp<IPipe> mpActiveOutputPipe;
};
