#include "media/libnetcache/extcache/memory_block.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

#include "media/libnetcache/tools/cache_log.h"

static_assert(std::endian::native == std::endian::little, "words and bytes of the bitmap agree");

namespace {
// How much memory is taken at once while a block fills. Small pages one by one cost far more time.
constexpr int32_t kStepPages = 64;
}  // namespace

uint8_t* MVBlock::mapBytes() {
  void* bytes = mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return bytes == MAP_FAILED ? nullptr : static_cast<uint8_t*>(bytes);
}

void MVBlock::Unmap::operator()(uint8_t* bytes) const { munmap(bytes, kSize); }

std::unique_ptr<MVBlock> MVBlock::create() {
  std::unique_ptr<MVBlock> block(new (std::nothrow) MVBlock);
  if (block && block->mBytes) return block;
  CacheReport(LOG_INFO, REPORT_MEMORY, "allock block failed");
  return nullptr;
}

std::span<const uint8_t> MVBlock::getPage(int32_t page) const {
  if (page < 0 || page >= kPages) return {};
  return getBytes().subspan(page * MVS_PAGE_SIZE, MVS_PAGE_SIZE);
}

std::span<uint8_t> MVBlock::getPageBuffer(int32_t page) {
  if (page < 0 || page >= kPages) return {};
  return getBuffer().subspan(page * MVS_PAGE_SIZE, MVS_PAGE_SIZE);
}

int32_t MVBlock::readPage(std::span<uint8_t> destination, int32_t offset, int32_t page) const {
  const bool valid = offset >= 0 && offset < MVS_PAGE_SIZE && page >= 0 && page < kPages;
  if (!CacheAssert(valid, __func__)) return 0;
  if ((mFilled[page / 64].load(std::memory_order_acquire) >> page % 64 & 1) == 0) return 0;
  const size_t length = std::min<size_t>(destination.size(), MVS_PAGE_SIZE - offset);
  std::copy_n(&getPage(page)[offset], length, destination.begin());
  return static_cast<int32_t>(length);
}

void MVBlock::writePage(std::span<const uint8_t> source, int32_t page) {
  const bool valid = source.size() <= MVS_PAGE_SIZE && page >= 0 && page < kPages;
  if (!CacheAssert(valid, __func__)) return;
  const std::span<uint8_t> target = getPageBuffer(page);
  if (page % kStepPages == 0)
    madvise(target.data(), kStepPages * MVS_PAGE_SIZE, MADV_POPULATE_WRITE);
  std::fill(std::copy(source.begin(), source.end(), target.begin()), target.end(), 0);
  // Only this thread sets bits, and an atomic "or" would wait for the copy to reach memory.
  std::atomic<uint64_t>& word = mFilled[page / 64];
  word.store(word.load(std::memory_order_relaxed) | uint64_t{1} << page % 64,
             std::memory_order_release);
}

int32_t MVBlock::findPage(int32_t start, bool filled, const char* operation) const {
  if (!CacheAssert(start >= 0 && start < kPages, operation)) return kPages;
  uint64_t wanted = ~uint64_t{0} << start % 64;
  for (size_t word = start / 64; word < mFilled.size(); ++word, wanted = ~uint64_t{0}) {
    const uint64_t bits = mFilled[word].load(std::memory_order_acquire);
    const uint64_t found = (filled ? bits : ~bits) & wanted;
    if (found != 0) return static_cast<int32_t>(word * 64) + std::countr_zero(found);
  }
  return kPages;
}

MVBlock::Bitmap MVBlock::getBitmap() const {
  Bitmap bitmap;
  for (size_t word = 0; word < mFilled.size(); ++word) {
    const uint64_t bits = mFilled[word].load(std::memory_order_acquire);
    memcpy(&bitmap[word * sizeof(bits)], &bits, sizeof(bits));
  }
  return bitmap;
}

void MVBlock::setBitmap(const Bitmap& bitmap) {
  for (size_t word = 0; word < mFilled.size(); ++word) {
    uint64_t bits;
    memcpy(&bits, &bitmap[word * sizeof(bits)], sizeof(bits));
    mFilled[word].store(bits, std::memory_order_release);
  }
}
