#include "media/component/hal/memory_buffer.h"

extern "C" {
#include <libavutil/mem.h>
}

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <random>

#include "common/osal/zud_log.h"

namespace {
// The scaler's vector instructions may overrun the last row.
constexpr size_t kOverrun = 64;
constexpr int kNameDigits = 6;
}  // namespace

CMemoryBuffer::~CMemoryBuffer() { av_free(mBytes); }

int CMemoryBuffer::Resize(int size) {
  size = std::max(size, 0);
  mBytes = static_cast<uint8_t*>(av_realloc_f(mBytes, 1, size + kOverrun));
  mSize = mBytes ? size : 0;
  return mSize;
}

bool CSharedMemoryBuffer::SetSharedMemoryName(const char* name) {
  if (!name || !mName.empty()) return false;
  std::random_device random;
  std::uniform_int_distribution<int> digit('0', '9');
  mName = name;
  for (int i = 0; i < kNameDigits; ++i) mName += static_cast<char>(digit(random));
  return true;
}

int CSharedMemoryBuffer::SetSharedMemorySize(int size) {
  if (size <= 0 && mMapped) Unmap();
  if (size > 0 && !mMapped && !mName.empty()) Map(size);
  return mSize;
}

void CSharedMemoryBuffer::Map(int size) {
  shm_unlink(mName.c_str());
  const int descriptor = shm_open(mName.c_str(), O_CREAT | O_EXCL | O_RDWR, 0600);
  if (descriptor < 0) return;
  void* address = MAP_FAILED;
  if (ftruncate(descriptor, size + kOverrun) == 0) {
    address = mmap(nullptr, size + kOverrun, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor, 0);
  } else {
    ZudLogPrint(LOG_ALWAYS, kNoTag, "error no is %d", errno);
  }
  close(descriptor);
  if (address == MAP_FAILED) {
    shm_unlink(mName.c_str());
    return;
  }
  mMapped = static_cast<uint8_t*>(address);
  mSize = size;
}

void CSharedMemoryBuffer::Unmap() {
  munmap(mMapped, mSize + kOverrun);
  shm_unlink(mName.c_str());
  mMapped = nullptr;
  mSize = 0;
}
