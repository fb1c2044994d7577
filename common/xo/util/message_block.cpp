#include "common/xo/util/message_block.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace xo::common {

void Message_Block::init(const char* data, size_t len, bool owns) {
  release();
  const bool allocate = !data && len > 0;
  mBuffer = allocate ? static_cast<char*>(std::calloc(len, 1)) : const_cast<char*>(data);
  mCapacity = mBuffer ? len : 0;
  mOwns = owns || allocate;
  clear();
}

size_t Message_Block::resize(size_t n) {
  if (n <= mCapacity) return mCapacity;
  auto* const larger = static_cast<char*>(std::malloc(n));
  if (!larger) return 0;
  const size_t kept = length();
  std::copy_n(rd_ptr(), kept, larger);
  larger[kept] = larger[n - 1] = 0;
  init(larger, n, true);
  mWrite = kept;
  return n;
}

bool Message_Block::write(const char* data, size_t len) {
  if (space() <= len) {
    crunch();
    if (resize(length() + len + 1) == 0) return false;
  }
  *std::copy_n(data, len, wr_ptr()) = 0;
  mWrite += len;
  return true;
}

void Message_Block::crunch() {
  if (mRead == 0) return;
  std::memmove(mBuffer, rd_ptr(), length());
  mWrite -= std::exchange(mRead, 0);
}

void Message_Block::release() {
  if (!std::exchange(mOwns, false)) return;
  std::free(std::exchange(mBuffer, nullptr));
  mCapacity = 0;
  clear();
}

void Message_Block::swap(Message_Block& other) noexcept {
  std::swap(mBuffer, other.mBuffer);
  std::swap(mCapacity, other.mCapacity);
  std::swap(mRead, other.mRead);
  std::swap(mWrite, other.mWrite);
  std::swap(mOwns, other.mOwns);
}

void Message_Block::consume(size_t n) { mRead += std::min(n, length()); }

void Message_Block::length(size_t n) { mWrite = mRead + std::min(n, mCapacity - mRead); }

}  // namespace xo::common
