#pragma once

#include <memory>

#include "media/rezav/module/pipe.h"

// The places of a pipe: a sub queue that hangs on the pipe's own main queue, or on the reader's.
// Any thread may put, take and count; its pipe attaches and detaches one at a time.
class CPipeBufferPool : public virtual CObject {
 public:
  static Owned<CPipeBufferPool> Create(CQueue<SCmd>* mainQ, IPipe* owner, int32_t bufferCount) {
    return CreateObject<CPipeBufferPool>(mainQ, owner, bufferCount);
  }
  CPipeBufferPool(CQueue<SCmd>* mainQ, IPipe* owner, int32_t bufferCount)
      : mpOwner(owner), mpMainQ(mainQ), mBufferCount(bufferCount) {}

  int32_t Construct();
  void Delete() override;

  // ME_NOT_EXIST when there is none.
  int32_t GetBuffer(PipeRecord& record);
  // Takes a record beyond the capacity too: the bound is the pipe's to keep.
  int32_t PutBuffer(PipeRecord record) { return mpDataQ->PutData(std::move(record)); }
  int32_t AttachListenerMainQ(CQueue<SCmd>* queue);
  int32_t DetachListenerMainQ();
  int32_t GetDataCount() const { return static_cast<int32_t>(mpDataQ->GetDataCnt()); }
  int32_t GetBufferFreeCount() const { return mBufferCount - GetDataCount(); }
  IPipe* GetOwner() const { return mpOwner; }

 private:
  int32_t MoveTo(CQueue<SCmd>* queue);

  IPipe* const mpOwner;
  CQueue<SCmd>* const mpMainQ;
  const int32_t mBufferCount;
  CQueue<SCmd>* mpListenerMainQ = nullptr;
  std::unique_ptr<CQueue<PipeRecord>> mpDataQ;  // its reports name the pipe as the owner
};
