#include "common/osal/memory_arenas.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>

namespace {

constexpr int kMegabyte = 1 << 20;
// Addresses, not memory: nothing is taken before it is used.
constexpr int kStretch = 128 * kMegabyte;
// Blocks up to the allocator's limit come from the arena too, so that their pages serve again.
constexpr int kLargestInArena = 32 * kMegabyte;

uintptr_t HeapEnd() { return reinterpret_cast<uintptr_t>(sbrk(0)); }

void AskForLargePages() {
  const uintptr_t page = sysconf(_SC_PAGESIZE);
  const uintptr_t begin = (HeapEnd() + page - 1) / page * page;
  void* volatile block = std::malloc(kMegabyte);  // the arena grows by a stretch with it
  std::free(block);
  if (const uintptr_t end = HeapEnd(); end > begin)
    madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
}

}  // namespace

void UseOneMemoryArena() {
  mallopt(M_ARENA_MAX, 1);
  mallopt(M_TOP_PAD, kStretch);
  mallopt(M_TRIM_THRESHOLD, 2 * kStretch);
  mallopt(M_MMAP_THRESHOLD, kLargestInArena);
  AskForLargePages();
}

void ReturnFreeMemory() {
  malloc_trim(0);
  AskForLargePages();
}
