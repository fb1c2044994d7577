#pragma once

#include <cstddef>

namespace xo::common {

/// A growing byte buffer. Its content runs from the read position to the write position; after
/// `write` a zero follows it. A buffer that it owns comes from malloc.
class Message_Block {
 public:
  Message_Block() = default;
  Message_Block(const char* data, size_t len, bool owns) { init(data, len, owns); }
  /// Copies the content.
  Message_Block(const Message_Block& other) { write(other.rd_ptr(), other.length()); }
  Message_Block& operator=(const Message_Block&) = delete;
  ~Message_Block() { release(); }

  /// Takes `data` as room for `len` bytes, with no content yet; without data it makes that room.
  void init(const char* data, size_t len, bool owns);
  /// Grows to exactly `n`. Returns the capacity, or 0 when there is no memory.
  size_t resize(size_t n);
  /// Appends. False, and nothing is appended, when there is no memory.
  bool write(const char* data, size_t len);
  /// Moves the content to the start of the buffer.
  void crunch();
  /// Frees a buffer that it owns; one that it doesn't stays in use.
  void release();
  void swap(Message_Block& other) noexcept;

  char* rd_ptr() const { return mBuffer + mRead; }
  char* wr_ptr() const { return mBuffer + mWrite; }
  size_t length() const { return mWrite - mRead; }
  size_t capacity() const { return mCapacity; }
  /// The room behind the write position.
  size_t space() const { return mCapacity - mWrite; }

  /// Drops bytes from the front of the content.
  void consume(size_t n);
  /// Lets the content end after `n` bytes, as far as the buffer reaches.
  void length(size_t n);
  void clear() { mRead = mWrite = 0; }

 private:
  char* mBuffer = nullptr;
  size_t mCapacity = 0;
  size_t mRead = 0;
  size_t mWrite = 0;
  bool mOwns = false;
};

}  // namespace xo::common
