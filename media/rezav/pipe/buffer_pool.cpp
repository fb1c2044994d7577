/*
 * Holds a pipe's records in one sub queue, which moves between the pipe's main queue and a
 * listener's. Construct has to succeed before records are put, taken or counted, since those calls
 * use the sub queue unchecked.
 */
#include "media/rezav/pipe/buffer_pool.h"

#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = "pipe_bufferpool";
}  // namespace

int32_t CPipeBufferPool::Construct() {
  if (!ZudCheck(mpMainQ != nullptr, "CHECK (mpMainQ != NULL) failed!")) return ME_FAILED;
  mpDataQ = CQueue<PipeRecord>::Create(mpMainQ, mpOwner, kTag);
  return mpDataQ ? ME_OK : ME_NO_MEMORY;
}

void CPipeBufferPool::Delete() {
  // The sub queue is null when Construct failed, and then there is nothing to count.
  if (mpDataQ) ZudAssert(GetDataCount() == 0, "GetBufferFreeCount() == mBufferCount");
  CObject::Delete();
}

int32_t CPipeBufferPool::GetBuffer(PipeRecord& record) {
  return mpDataQ->PeekData(record) ? ME_OK : ME_NOT_EXIST;
}

int32_t CPipeBufferPool::MoveTo(CQueue<SCmd>* queue) {
  mpDataQ->Detach();
  return mpDataQ->Attach(queue);
}

int32_t CPipeBufferPool::AttachListenerMainQ(CQueue<SCmd>* queue) {
  if (queue == mpListenerMainQ) {
    ZudLogPrint(LOG_VERBOSE, kTag, "CPipeBufferPool Listener MainQ alread attached!");
    return ME_OK;
  }
  if (mpListenerMainQ)
    ZudLogPrint(LOG_VERBOSE, kTag, "CPipeBufferPool replace old listener mainQ.");
  // An old listener needs no detaching first, as MoveTo leaves whichever queue it hangs on.
  const int32_t result = MoveTo(queue);
  mpListenerMainQ = result == ME_OK ? queue : nullptr;
  // The failed move has already left the former queue; without this the records would hang on
  // none.
  if (result != ME_OK) MoveTo(mpMainQ);
  return result;
}

int32_t CPipeBufferPool::DetachListenerMainQ() {
  if (!mpListenerMainQ) {
    ZudLogPrint(LOG_VERBOSE, kTag, "CPipeBufferPool Listener MainQ alread removed!");
    return ME_OK;
  }
  mpListenerMainQ = nullptr;
  return MoveTo(mpMainQ);
}
