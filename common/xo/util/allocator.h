#pragma once

#include <memory>
#include <vector>

namespace xo::common {

/// An arena of bytes, which are not aligned. For one thread at a time.
class Allocator {
 public:
  /// `buffer`, when given, is used first and must outlive this.
  Allocator(int chunk_size, int buffer_len, void* buffer);

  /// From the first chunk that has room. Null when there is no memory.
  void* malloc(int n) { return take(n, /*wholeChunk=*/false); }
  /// The start of a chunk that is not in use, so that `deallocate` can take it back.
  void* allocate(int n) { return take(n, /*wholeChunk=*/true); }
  /// Empties the chunk that starts there; other pointers are ignored.
  void deallocate(void* p);
  /// Empties all chunks and keeps them.
  void reset();
  void release() { mChunks.clear(); }

 private:
  struct Chunk {
    char* bytes;
    int capacity;
    int used;
    std::unique_ptr<char[]> owned;  // null for the caller's buffer
  };

  void* take(int n, bool wholeChunk);

  const int mChunkSize;
  std::vector<Chunk> mChunks;
};

}  // namespace xo::common
