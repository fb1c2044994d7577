/*
 * Moves records from a writer to a reader through a bounded pool. A post or send first checks the
 * record's kind and offers it to the interceptors, then puts it into the pool; the reader takes it
 * out and hands it to ReleaseBuffer, which returns it to the writer and answers a sender that
 * waits. One lock guards the two ends and the listener's queue, another the hooks. The media type
 * has to be set before the ends are connected, because they are told it at that moment.
 */
#include "media/rezav/pipe/pipe.h"

#include <algorithm>
#include <utility>

#include "common/osal/zud_log.h"

namespace {
constexpr const char* kTag = "pipe_pipe";
constexpr int32_t kQueuedPipe = 2;

// A missing endpoint or name becomes an empty string, since a std::string must not be built from
// null.
std::string NameOf(const CPipeAble* endpoint) {
  const char* name = endpoint ? endpoint->GetEndpointName() : nullptr;
  return name ? name : "";
}
}  // namespace

sp<CPipe> CPipe::CreateFilterPipe(IObject* owner, const char* name, int32_t capacity) {
  return CreateObject<CFilterPipe>(owner, name, capacity);
}

sp<CPipe> CPipe::CreateModulePipe(IObject* owner, const char* name, int32_t capacity) {
  return CreateObject<CModulePipe>(owner, name, capacity);
}

int32_t CPipe::Construct() {
  mpMainQ = CQueue<SCmd>::Create(nullptr, this, mName.c_str());
  if (!mpMainQ) return ME_NO_MEMORY;
  // The pool hangs its sub queue on the main queue, so that one has to exist first.
  mpPool = CPipeBufferPool::Create(mpMainQ.get(), this, mBufferCnt);
  if (mpPool) return ME_OK;
  ZudLogPrint(LOG_ERROR, kTag, "PIPE(%s):Create pipe bufferpool failed!", mName.c_str());
  return ME_NO_MEMORY;
}

void CPipe::Delete() {
  // The pipe must be empty by now: with a capacity of 2, one record left inside gives a free count
  // of 1 and trips the assertion.
  if (mpPool) ZudAssert(GetPipeFreeCount() == mBufferCnt, "GetPipeFreeCount() == mBufferCnt");
  CObject::Delete();
}

void* CPipe::QueryInterface(const InterfaceId& id) { return Answer<IPipeHooks, IObject>(this, id); }

int32_t CPipe::GetPipeKind() const { return kQueuedPipe; }

int32_t CPipe::SetMediaType(MediaType type) {
  mSpec.media_type = type;
  return ME_OK;
}

int32_t CPipe::ConnectUpstream(CPipeAble* writer) {
  {
    const std::scoped_lock lock(mLock);
    mpUpstream = writer;
  }
  writer->AddOutputPipe(shared_from_this(), mSpec.media_type);
  return ME_OK;
}

int32_t CPipe::ConnectDownstream(CPipeAble* reader) {
  // A reader that refuses would never disconnect, so it is not remembered.
  if (const int32_t error = reader->AddInputPipe(shared_from_this(), mSpec.media_type))
    return error;
  const std::scoped_lock lock(mLock);
  mpDownstream = reader;
  return ME_OK;
}

int32_t CPipe::DisconnectUpstream() {
  std::unique_lock lock(mLock);
  // ReleaseBuffer calls the writer with this lock held. So once the exchange is done no release is
  // still inside the old writer, and later ones find null.
  CPipeAble* const writer = std::exchange(mpUpstream, nullptr);
  lock.unlock();
  if (writer) writer->RemoveOutputPipe(shared_from_this());
  return ME_OK;
}

int32_t CPipe::DisconnectDownstream() {
  std::unique_lock lock(mLock);
  CPipeAble* const reader = std::exchange(mpDownstream, nullptr);
  if (!reader) return ME_OK;
  // Brings the records left in the pool back to the pipe's own queue, where WaitBuffer and
  // ClearPipe still reach them after the reader has gone.
  mpPool->DetachListenerMainQ();
  mpListenerMainQ = nullptr;
  lock.unlock();
  reader->RemoveInputPipe(shared_from_this());
  return ME_OK;
}

int32_t CPipe::SetListenerMainQ(CQueue<SCmd>* queue) {
  if (!queue) {
    ZudLogPrint(LOG_ERROR, kTag, "can not set listener main Q as NULL");
    return ME_FAILED;
  }
  const std::scoped_lock lock(mLock);
  const int32_t result = mpPool->AttachListenerMainQ(queue);
  // After a failure the pool is back on the pipe's own queue, and null makes WaitBuffer wait there
  // too.
  mpListenerMainQ = result == ME_OK ? queue : nullptr;
  return result;
}

// Asks the interceptors in the order they were added and stops at the first that takes the record.
// On false the record is still the caller's to use.
bool CPipe::OfferToInterceptors(PipeRecord& record) {
  {
    const std::scoped_lock lock(mHookLock);
    const auto takes = [&](IPipeHook* hook) {
      return hook && hook->Intercept(record) == kPipeIntercepted;
    };
    if (std::ranges::none_of(mInterceptors, takes)) return false;
  }
  // The hook lock is let go first, so the writer's OnReleaseFromPipe can add or remove hooks
  // without waiting for it.
  ReleaseBuffer(std::move(record), kPipeIntercepted);
  return true;
}

int32_t CPipe::Admit(PipeRecord& record) {
  if (!ZudCheck(Carries(record), "CHECK (record fits the pipe) failed!")) return ME_FAILED;
  return OfferToInterceptors(record) ? kPipeIntercepted : ME_OK;
}

bool CPipe::HasRoom(const char* operation) const {
  // Forced records can push the count below zero: three records in a pipe for two give -1.
  if (GetPipeFreeCount() > 0) return true;
  ZudLogPrint(LOG_INFO, kTag, "PIPE(%s):GetPipeFreeCount() <= 0 on %s", mName.c_str(), operation);
  return false;
}

int32_t CPipe::PostToPipe(PipeRecord record, bool force) {
  if (const int32_t refused = Admit(record)) return refused;
  if (!force && !HasRoom("PostToPipe")) return ME_NOT_NOW;
  return mpPool->PutBuffer(std::move(record));
}

int32_t CPipe::SendToPipe(PipeRecord record) {
  if (const int32_t refused = Admit(record)) return refused;
  // With one sender at a time the main queue holds one token at most, so the answer cannot go to
  // another sender.
  const std::scoped_lock turn(mSendLock);
  std::unique_lock lock(mLock);
  ZudLogPrint(LOG_VERBOSE, kTag, "%s", "SendToPipe");
  if (!HasRoom("SendToPipe")) return ME_NOT_NOW;
  // The lock stays held from here until the token is queued. Otherwise the reader could release
  // the record in between, find no token to answer, and leave this sender waiting for good.
  if (const int32_t error = mpPool->PutBuffer(std::move(record))) return error;
  const int32_t answer = mpMainQ->SendMsg(SCmd(), lock);
  ZudLogPrint(LOG_VERBOSE, kTag, "SendToPipe return");
  return answer;
}

// The value is the answer for a waiting sender; the caller gets the writer's result instead, or
// ME_OK when no writer is connected.
int32_t CPipe::ReleaseBuffer(PipeRecord record, int32_t value) {
  const std::scoped_lock lock(mLock);
  const int32_t result = mpUpstream ? mpUpstream->OnReleaseFromPipe(record) : ME_OK;
  if (SCmd token; mpMainQ->PeekMsg(&token)) {
    ZudLogPrint(LOG_VERBOSE, kTag, "Reply Send To Pipe");
    mpMainQ->Reply(value);
  }
  return result;
}

int32_t CPipe::ClearPipe() {
  // Each record goes back through ReleaseBuffer and is not just dropped, so that the writer learns
  // of it and a waiting sender wakes up, with the default answer 0.
  for (PipeRecord record; GetBuffer(record) == ME_OK;) ReleaseBuffer(std::move(record));
  return ME_OK;
}

QueueWait CPipe::WaitBuffer(SCmd& cmd, PipeRecord& record, SDataQueueReport& source) {
  std::unique_lock lock(mLock);
  CQueue<SCmd>* const queue = mpListenerMainQ ? mpListenerMainQ : mpMainQ.get();
  // The wait itself runs unlocked, since releases and disconnects need the lock meanwhile.
  lock.unlock();
  for (;;) {
    const QueueWait found = queue->WaitDataMsgCircularly(cmd, source);
    // The reported record may be gone already, taken by another reader or by ClearPipe; then the
    // wait starts again.
    if (found != QUEUE_DATA || source.As<PipeRecord>()->PeekData(record)) return found;
  }
}

int32_t CPipe::AddHook(Hooks& hooks, IPipeHook* hook) {
  const std::scoped_lock lock(mHookLock);
  hooks.push_back(hook);
  return ME_OK;
}

int32_t CPipe::RemoveHook(Hooks& hooks, IPipeHook* hook) {
  // Waits for a running Intercept to end, so the hook may be destroyed after this returns. A hook
  // that was added twice is gone after one call.
  const std::scoped_lock lock(mHookLock);
  std::erase(hooks, hook);
  return ME_OK;
}

int32_t CPipe::ClearObservers() {
  const std::scoped_lock lock(mHookLock);
  mObservers.clear();
  return ME_OK;
}

int32_t CPipe::ClearInterceptors() {
  const std::scoped_lock lock(mHookLock);
  mInterceptors.clear();
  return ME_OK;
}

// Copies the names under the lock, because an end may disconnect as soon as it is released.
CPipe::EndNames CPipe::GetEndNames() const {
  const std::scoped_lock lock(mLock);
  return {NameOf(mpUpstream), NameOf(mpDownstream)};
}

void CFilterPipe::Dump() {
  const EndNames ends = GetEndNames();
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****Pipe name :%s(UpStream :%s, DownStream :%s)*****",
              mName.c_str(), ends.upstream.c_str(), ends.downstream.c_str());
  mpMainQ->DumpHook();
}

void CModulePipe::Dump() {
  const EndNames ends = GetEndNames();
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****Pipe name :%s*****", mName.c_str());
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****UpStream :%s*****", ends.upstream.c_str());
  ZudLogPrint(LOG_ALWAYS, kTag, "\t\t\t*****DownStream :%s*****", ends.downstream.c_str());
}

int32_t CModulePipe::ClearPipe() {
  ZudLogPrint(LOG_VERBOSE, kTag, "%s", "ClearPipe");
  return CPipe::ClearPipe();
}

QueueWait CModulePipe::WaitBuffer(SCmd& cmd, PipeRecord& record, SDataQueueReport& source) {
  for (;;) {
    const QueueWait found = CPipe::WaitBuffer(cmd, record, source);
    // Catches records that were queued before an interceptor was added. One that is taken here has
    // been released already, so the reader waits for the next. GetBuffer does not ask the
    // interceptors.
    if (found != QUEUE_DATA || !OfferToInterceptors(record)) return found;
  }
}
