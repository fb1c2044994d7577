#include "daemon/merge/media_files.h"

#include <unistd.h>

#include <cerrno>

#include "common/xo/util/files.h"

namespace mxget {
namespace {

// Larger writes make the kernel look for large pages, which can take several times as long.
constexpr size_t kOutputBufferSize = 64 * 1024;
// A film may have more segments than the process has descriptors.
constexpr size_t kMaxOpenFiles = 32;

}  // namespace

output_file::output_file(const std::string& path)
    : mBuffer(kOutputBufferSize), mFile(std::fopen(path.c_str(), "wbe")) {
  if (mFile) std::setvbuf(mFile.get(), mBuffer.data(), _IOFBF, mBuffer.size());
}

size_t output_file::write(const void* bytes, size_t length) {
  if (!good() || length == 0) return 0;
  const size_t written = std::fwrite(bytes, 1, length, mFile.get());
  mFailed = written != length;
  return written;
}

bool output_file::flush() {
  if (good()) mFailed = std::fflush(mFile.get()) != 0;
  return good();
}

bool output_file::close() { return mFile && std::fclose(mFile.release()) == 0 && !mFailed; }

int64_t slice_files::size(int index) const {
  if (!has(index)) return -kSwapHeadSize;
  return static_cast<int64_t>(xo::utils::filesystem_filesize(mPaths[index])) - kSwapHeadSize;
}

int slice_files::seek(int index, int64_t position) {
  open_file* file = open(index);
  if (!file || position < 0) return -1;
  file->position = position;
  return 0;
}

// Unbuffered, as the mergers jump from track to track and over the data of tags.
int slice_files::read(int index, void* buffer, int length) {
  open_file* file = open(index);
  if (!file) return -1;
  int total = 0;
  while (total < length) {
    const ssize_t count = pread(fileno(file->handle.get()), static_cast<char*>(buffer) + total,
                                length - total, kSwapHeadSize + file->position);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) break;
    total += static_cast<int>(count);
    file->position += count;
  }
  return total;
}

slice_files::open_file* slice_files::open(int index) {
  if (const auto found = mOpenFiles.find(index); found != mOpenFiles.end()) return &found->second;
  if (!has(index)) return nullptr;
  if (mOpenFiles.size() >= kMaxOpenFiles) close();
  file_handle handle(std::fopen(mPaths[index].c_str(), "rbe"));
  if (!handle) return nullptr;
  return &(mOpenFiles[index] = {std::move(handle)});
}

}  // namespace mxget
