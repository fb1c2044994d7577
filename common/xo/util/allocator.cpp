#include "common/xo/util/allocator.h"

#include <algorithm>
#include <new>
#include <utility>

namespace xo::common {

Allocator::Allocator(int chunk_size, int buffer_len, void* buffer) : mChunkSize(chunk_size) {
  if (buffer && buffer_len > 0) mChunks.push_back({static_cast<char*>(buffer), buffer_len, 0, {}});
}

void* Allocator::take(int n, bool wholeChunk) {
  if (n < 0) return nullptr;
  for (Chunk& chunk : mChunks) {
    if (chunk.capacity - chunk.used <= n || (wholeChunk && chunk.used > 0)) continue;
    return chunk.bytes + std::exchange(chunk.used, chunk.used + n);
  }
  const int capacity = std::max(mChunkSize, n);
  std::unique_ptr<char[]> owned(new (std::nothrow) char[capacity]);
  char* const bytes = owned.get();
  if (bytes) mChunks.push_back({bytes, capacity, n, std::move(owned)});
  return bytes;
}

void Allocator::deallocate(void* p) {
  const auto chunk = std::ranges::find(mChunks, static_cast<char*>(p), &Chunk::bytes);
  if (chunk != mChunks.end()) chunk->used = 0;
}

void Allocator::reset() {
  for (Chunk& chunk : mChunks) chunk.used = 0;
}

}  // namespace xo::common
