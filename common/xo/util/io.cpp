#include "common/xo/util/io.h"

#include <endian.h>

#include <algorithm>
#include <climits>
#include <utility>

namespace xo::common {

int Io::read_ex(void* dst, int len) const {
  if (read(dst, len) != len) throw Io_Exception("IO Error", "Read Io failure");
  return len;
}

int Io::write_ex(const void* src, int len) {
  if (write(src, len) != len) throw Io_Exception("IO Error", "Write Io failure");
  return len;
}

uint64_t Io::read_number(int bytes) const {
  uint64_t big = 0;
  read_ex(reinterpret_cast<char*>(&big) + sizeof(big) - bytes, bytes);
  return be64toh(big);
}

void Io::write_number(uint64_t value, int bytes) {
  const uint64_t big = htobe64(value);
  write_ex(reinterpret_cast<const char*>(&big) + sizeof(big) - bytes, bytes);
}

std::string Io::read_string() const {
  const long long announced = read_uint32();
  const auto length = static_cast<int>(std::min<long long>({announced, size() - tell(), INT_MAX}));
  if (length <= 0) return {};
  std::string bytes(length, '\0');
  read_ex(bytes.data(), length);
  return bytes.c_str();
}

void Io::write_string(const std::string& text) {
  write_uint32(static_cast<uint32_t>(text.size()));
  if (!text.empty()) write_ex(text.data(), static_cast<int>(text.size()));
}

Memory_Io::Memory_Io(const char* data, unsigned len, bool owns)
    : mReadOnly(true), mOwnBlock(data, len, owns) {
  if (data) mOwnBlock.length(len);
}

Memory_Io::Memory_Io(Message_Block& block, bool append)
    : mPosition(append ? static_cast<int>(block.length()) : 0), mBlock(block) {}

int Memory_Io::read(void* dst, int len) const {
  if (!mBlock.rd_ptr() || len < 0) return -1;
  const auto count = static_cast<int>(std::clamp<long long>(size() - mPosition, 0, len));
  std::copy_n(mBlock.rd_ptr() + mPosition, count, static_cast<char*>(dst));
  mPosition += count;
  return count;
}

int Memory_Io::write(const void* src, int len) {
  if (mReadOnly || len < 0 || len > INT_MAX - mPosition || !enlarge(mPosition + len)) return -1;
  std::copy_n(static_cast<const char*>(src), len, mBlock.rd_ptr() + mPosition);
  mPosition += len;
  if (mPosition > size()) mBlock.length(mPosition);
  return len;
}

long long Memory_Io::seek(long long offset, Seek_Mode mode) const {
  const long long origin = mode == FROM_END ? size() : mode == FROM_CURRENT ? mPosition : 0;
  mPosition = static_cast<int>(origin + std::clamp(offset, -origin, size() - origin));
  return mPosition;
}

bool Memory_Io::resize(int n) {
  if (mReadOnly || !enlarge(n)) return false;
  mPosition = std::min(mPosition, n);
  mBlock.length(mPosition);
  return true;
}

bool Memory_Io::enlarge(int n) {
  if (n < 0) return false;
  mBlock.crunch();  // a lent block may have been read from
  size_t wanted = n;
  if (wanted <= mBlock.capacity()) return true;
  if (mStep > 0) wanted = (wanted + mStep - 1) / mStep * mStep;
  return mBlock.resize(wanted) >= wanted;
}

void Memory_Io::swap(Memory_Io& other) noexcept {
  std::swap(mStep, other.mStep);
  std::swap(mPosition, other.mPosition);
  std::swap(mReadOnly, other.mReadOnly);
  mBlock.swap(other.mBlock);
}

}  // namespace xo::common
