/*
 * Hands out one shared allocator for each sample type and counts its users. GetAllocator creates
 * it for the first user, DestoryAllocator deletes it with the last, and a later request makes a
 * new one. The sample memory lies in the nodes: alloc copies the producer's bytes into the node's
 * own buffer and free empties the node. The factory lock covers the two pointers and the user
 * counts but not the nodes, which alloc and free change without a lock.
 */
#include "media/rezav/utils/u_allocator.h"

#include <mutex>

#include "media/rezav/utils/u_log.h"

namespace {

constexpr int32_t kFirstType = 1;
constexpr int32_t kLastType = 4;

std::mutex gFactoryLock;
// Plain pointers: a player that outlives main() still gives its allocator back.
UAllocator* gPcmAllocator = nullptr;
UAllocator* gYuvAllocator = nullptr;

}  // namespace

uint8_t* UAllocator::alloc(UNode* node) {
  if (!node->data || node->size <= 0) {
    ULogPrintForward(ULOG_ERROR, kDefaultModule, "%s::alloc:%s", mName,
                     node->data ? "link->size <= 0" : "av_malloc link->item == NULL");
    return nullptr;
  }
  // Data that already points to the node's own buffer is left alone, since a vector must not be
  // assigned from its own range.
  if (node->data != node->ownBuffer.data())
    node->ownBuffer.assign(node->data, node->data + node->size);
  node->data = node->ownBuffer.data();
  return node->ownBuffer.data();
}

void UAllocator::free(UNode* node) {
  // Only the producer's two values survive. Data is null and size 0 afterwards, so alloc refuses
  // the node until it is filled again.
  if (node) *node = {.value = node->value, .word = node->word};
}

UAllocator* UAllocatorFactory::GetAllocator(int32_t type) {
  if (type < kFirstType || type > kLastType) {
    ULogPrintForward(ULOG_ERROR, kDefaultModule, "UAllocatorFactory::GetAllocator type = %d", type);
    return nullptr;
  }
  // Types 1 and 4 pass the range check above but have no allocator, so they end here.
  if (type != UALLOCATOR_TYPE_PCM && type != UALLOCATOR_TYPE_YUV) {
    ULogPrintForward(ULOG_ERROR, kDefaultModule, "UAllocatorFactory::GetAllocator:type error");
    return nullptr;
  }
  const std::scoped_lock lock(gFactoryLock);
  const bool pcm = type == UALLOCATOR_TYPE_PCM;
  if (pcm && !gPcmAllocator) gPcmAllocator = new UAudioPCMAllocator;
  if (!pcm && !gYuvAllocator) gYuvAllocator = new UVideoYUVAllocator;
  UAllocator* const allocator = pcm ? gPcmAllocator : gYuvAllocator;
  // Counted under the lock that found the allocator; otherwise another thread could delete it
  // between the two steps.
  ++allocator->mUsers;
  return allocator;
}

void UAllocatorFactory::DestoryAllocator(UAllocator* allocator) {
  if (!allocator) return;
  const bool pcm = allocator->mType == UALLOCATOR_TYPE_PCM;
  std::unique_lock lock(gFactoryLock);
  if (--allocator->mUsers > 0) return;
  UAllocator*& instance = pcm ? gPcmAllocator : gYuvAllocator;
  const bool ours = instance == allocator;
  // Cleared before the lock is released, so that a GetAllocator on another thread makes a new
  // allocator and does not get the one about to be deleted.
  if (ours) instance = nullptr;
  lock.unlock();

  if (!ours)
    ULogPrintForward(ULOG_ERROR, kDefaultModule, "UAllocatorFactory::DestoryAllocator %s",
                     pcm ? "error2" : "error3");
  ULogPrint(ULOG_INFO, kDefaultModule, "UAllocatorFactory::DestoryAllocator %s",
            pcm ? "UALLOCATOR_TYPE_PCM" : "UALLOCATOR_TYPE_YUV");
  delete allocator;
}
