#include "common/osal/memory_arenas.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>

namespace {

constexpr int kMegabyte = 1 << 20;
// Enough for a 4K film. Addresses, not memory: nothing is taken before it is used.
constexpr int kStretch = 512 * kMegabyte;
// Blocks up to the allocator's limit come from the arena too, so that their pages serve again.
constexpr int kLargestInArena = 32 * kMegabyte;

uintptr_t WholePages(uintptr_t address) {
  const uintptr_t page = sysconf(_SC_PAGESIZE);
  return (address + page - 1) / page * page;
}

uintptr_t HeapEnd() { return WholePages(reinterpret_cast<uintptr_t>(sbrk(0))); }

void Advise(uintptr_t begin, uintptr_t end, int advice) {
  if (end > begin) madvise(reinterpret_cast<void*>(begin), end - begin, advice);
}

void AskForLargePages() {
  const uintptr_t begin = HeapEnd();
  void* volatile block = std::malloc(kMegabyte);  // the arena grows by a stretch with it
  std::free(block);
  Advise(begin, HeapEnd(), MADV_HUGEPAGE);
}

// Where the first stretch begins.
uintptr_t heapBegin = 0;

}  // namespace

void UseOneMemoryArena() {
  mallopt(M_ARENA_MAX, 1);
  mallopt(M_TOP_PAD, kStretch);
  mallopt(M_TRIM_THRESHOLD, 2 * kStretch);
  mallopt(M_MMAP_THRESHOLD, kLargestInArena);
  heapBegin = HeapEnd();
  AskForLargePages();
}

void ReturnFreeMemory() {
  // Else the system would fill the holes again, to make large pages of what lies between them.
  Advise(heapBegin, HeapEnd(), MADV_NOHUGEPAGE);
  malloc_trim(0);
  AskForLargePages();
}
