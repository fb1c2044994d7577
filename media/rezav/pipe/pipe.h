#pragma once

#include <memory>
#include <string>
#include <vector>

#include "media/rezav/module/pipe.h"
#include "media/rezav/pipe/buffer_pool.h"

class IPipeHook {
 public:
  // Answers kPipeIntercepted to take the record. Runs with the pipe's hook lock held, on the
  // writer's or the reader's thread.
  virtual int32_t Intercept(PipeRecord& record) = 0;

 protected:
  virtual ~IPipeHook() = default;
};

// The pipe owns no hook. Once one is removed it is not called any more.
class IPipeHooks : public virtual IObject {
 public:
  static constexpr InterfaceId kId = interface_id::kPipeHooks;

  // Observers are only listed.
  virtual int32_t AddObserver(IPipeHook* hook) = 0;
  virtual int32_t AddInterceptor(IPipeHook* hook) = 0;
  virtual int32_t RemoveObserver(IPipeHook* hook) = 0;
  virtual int32_t RemoveInterceptor(IPipeHook* hook) = 0;
};

class CPipe : public virtual CObject,
              public IPipe,
              public IPipeHooks,
              public std::enable_shared_from_this<CPipe> {
 public:
  // Null on failure.
  static sp<CPipe> CreateFilterPipe(IObject* owner, const char* name, int32_t capacity);
  static sp<CPipe> CreateModulePipe(IObject* owner, const char* name, int32_t capacity);

  CPipe(IObject* owner, const char* name, int32_t capacity)
      : mName(name ? name : ""), mpOwner(owner), mBufferCnt(capacity) {}

  int32_t Construct();
  void Delete() override;
  void* QueryInterface(const InterfaceId& id) override;
  const char* GetObjectName() const override { return mSpec.name; }
  int32_t GetId() const override { return mpOwner ? mpOwner->GetId() : -1; }

  int32_t ClearPipe() override;
  int32_t GetPipeKind() const override;
  int32_t ConnectUpstream(CPipeAble* writer) override;
  int32_t ConnectDownstream(CPipeAble* reader) override;
  int32_t DisconnectUpstream() override;
  int32_t DisconnectDownstream() override;
  int32_t SetListenerMainQ(CQueue<SCmd>* queue) override;
  int32_t SendToPipe(PipeRecord record) override;
  int32_t PostToPipe(PipeRecord record, bool force = false) override;
  int32_t GetBuffer(PipeRecord& record) override { return mpPool->GetBuffer(record); }
  int32_t ReleaseBuffer(PipeRecord record, int32_t value = 0) override;
  int32_t SetMediaType(MediaType type) override;
  int32_t GetPipeFreeCount() const override { return mpPool->GetBufferFreeCount(); }
  int32_t GetPipeDataCount() const override { return mpPool->GetDataCount(); }
  int32_t GetBufferCnt() const override { return mBufferCnt; }
  const PipeSpec* GetPipeSpec() const override { return &mSpec; }

  int32_t AddObserver(IPipeHook* hook) override { return AddHook(mObservers, hook); }
  int32_t AddInterceptor(IPipeHook* hook) override { return AddHook(mInterceptors, hook); }
  int32_t RemoveObserver(IPipeHook* hook) override { return RemoveHook(mObservers, hook); }
  int32_t RemoveInterceptor(IPipeHook* hook) override { return RemoveHook(mInterceptors, hook); }
  int32_t ClearObservers();
  int32_t ClearInterceptors();

  // For a reader without an endpoint: waits for a command of the listener's queue (QUEUE_MSG) or a
  // record (QUEUE_DATA) and takes it out.
  virtual QueueWait WaitBuffer(SCmd& cmd, PipeRecord& record, SDataQueueReport& source);

 protected:
  struct EndNames {
    std::string upstream;
    std::string downstream;
  };

  virtual bool Carries(const PipeRecord& record) const = 0;
  // True when an interceptor has taken the record; it was released then.
  bool OfferToInterceptors(PipeRecord& record);
  EndNames GetEndNames() const;

  const std::string mName;
  std::unique_ptr<CQueue<SCmd>> mpMainQ;  // carries only the token of a waiting sender

 private:
  using Hooks = std::vector<IPipeHook*>;

  int32_t AddHook(Hooks& hooks, IPipeHook* hook);
  int32_t RemoveHook(Hooks& hooks, IPipeHook* hook);
  // ME_OK for a record that is to go into the pool.
  int32_t Admit(PipeRecord& record);
  bool HasRoom(const char* operation) const;

  IObject* const mpOwner;
  const int32_t mBufferCnt;
  PipeSpec mSpec;
  Owned<CPipeBufferPool> mpPool;

  // Senders wait for their turn here, and not with the lock that the reader needs to answer.
  CLongLock mSendLock;

  mutable CMutex mLock;  // guards the next three; keeps releases from between a put and its token
  CPipeAble* mpUpstream = nullptr;
  CPipeAble* mpDownstream = nullptr;
  CQueue<SCmd>* mpListenerMainQ = nullptr;

  CMutex mHookLock;  // guards the rest
  Hooks mObservers;
  Hooks mInterceptors;
};

// Carries commands from one filter to the next.
class CFilterPipe : public CPipe {
 public:
  using CPipe::CPipe;

  void Dump() override;

 private:
  bool Carries(const PipeRecord& record) const override {
    return std::holds_alternative<SFilterCmd>(record);
  }
};

// Carries media from one module to the next.
class CModulePipe : public CPipe {
 public:
  using CPipe::CPipe;

  void Dump() override;
  int32_t ClearPipe() override;
  // Interceptors are asked again on the way out.
  QueueWait WaitBuffer(SCmd& cmd, PipeRecord& record, SDataQueueReport& source) override;

 private:
  bool Carries(const PipeRecord& record) const override {
    return std::holds_alternative<CGBuffer>(record);
  }
};
