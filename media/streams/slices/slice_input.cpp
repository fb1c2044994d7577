/*
 * Opens one slice as a format context of its own, reading through a SliceReader that leaves the
 * result of each read in the parent's network_io_error. The bytes are attached first, then the
 * demuxer opens, then the streams are learned. OpenFailure depends on that shared field: it tells
 * a failed read from damaged content, which the demuxer's result alone can't.
 */
#include "media/streams/slices/slice_input.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include "common/osal/log_text.h"
#include "media/streams/input/byte_stream.h"
#include "media/streams/input/extend_utils.h"

namespace streams {
namespace {
constexpr int kReadAttempts = 3;
constexpr int64_t kAnalyseMicros = 100000;
constexpr int64_t kProbeBytes = 128;

class SliceReader : public URLContext {
 public:
  // The base is copied from the slice before the pointer moves, as bases are initialised ahead of
  // members. The parent is held by reference and must outlive the reader.
  SliceReader(std::unique_ptr<URLContext> slice, HlxFFmpegData& parent)
      : URLContext(*slice), mSlice(std::move(slice)), mParent(parent) {}

  // Asks again while the source reports EAGAIN, and after three such answers gives EIO instead.
  int Read(std::span<uint8_t> buffer) override {
    for (int attempt = 0; attempt < kReadAttempts; ++attempt) {
      const int result = mParent.network_io_error = ffurl_read(*mSlice, buffer);
      if (result != AVERROR(EAGAIN)) return result;
    }
    return AVERROR(EIO);
  }
  int64_t Seek(int64_t offset, int whence) override { return mSlice->Seek(offset, whence); }
  int64_t SeekTime(int stream, int64_t timestamp, int flags) override {
    return mSlice->SeekTime(stream, timestamp, flags);
  }
  bool IsBeingWritten() override { return mSlice->IsBeingWritten(); }
  std::string Option(const char* name) const override { return mSlice->Option(name); }

 private:
  const std::unique_ptr<URLContext> mSlice;
  HlxFFmpegData& mParent;
};

int AttachBytes(AVFormatContext& parent, const std::string& url, AVFormatContext& slice) {
  HlxFFmpegData& outer = *ZudFormatContextGetExtra(&parent);
  HlxFFmpegData& inner = *ZudFormatContextGetExtra(&slice);
  inner.containerHint = outer.containerHint;
  // SlicePlaylistDriver::Open refuses a context with this mark, which keeps a list from opening
  // itself as its own slice.
  inner.isSlice = true;
  slice.interrupt_callback = parent.interrupt_callback;

  std::unique_ptr<URLContext> source;
  if (const int error = ffurl_open_ext(
          {url, parent.interrupt_callback, nullptr, outer.bytes->origin()}, &source)) {
    av_log(&parent, AV_LOG_ERROR, "mirvoplaylist io_open failed, ret(%d), url: %s", error,
           LogText(url).c_str());
    return error;
  }
  // Clears what an earlier slice left, as OpenFailure would take it for this one's.
  outer.network_io_error = 0;
  inner.bytes = ByteStream::Create(std::make_unique<SliceReader>(std::move(source), outer));
  return inner.bytes ? 0 : AVERROR(ENOMEM);
}

// A demuxer takes a failed read for an end or for damage.
int OpenFailure(AVFormatContext& parent, const std::string& url, int result) {
  const int32_t lastRead = ZudFormatContextGetExtra(&parent)->network_io_error;
  const int ioError = lastRead < 0 && lastRead != AVERROR_EOF ? lastRead : 0;
  av_log(&parent, AV_LOG_ERROR, "mirvoplaylist open url failed url is %s\n", LogText(url).c_str());
  av_log(&parent, AV_LOG_ERROR,
         "in open_streams call avformat_open_input() failed ret %d, pb->err %d", result, ioError);
  // These two results may stem from a failed read. With ETIMEDOUT on the last read,
  // AVERROR_INVALIDDATA becomes ETIMEDOUT; with no read error, even AVERROR_EOF becomes
  // AVERROR_INVALIDDATA, so that a bad slice isn't taken for the film's end.
  if (result != AVERROR_EOF && result != AVERROR_INVALIDDATA) return result;
  return ioError < 0 ? ioError : AVERROR_INVALIDDATA;
}

int LearnStreams(AVFormatContext& parent, const std::string& url, AVFormatContext& slice) {
  slice.max_analyze_duration = kAnalyseMicros;
  slice.probesize = kProbeBytes;
  av_log(&parent, AV_LOG_DEBUG, "open_stream set max_analyze_duration : %ld", kAnalyseMicros);
  av_log(&parent, AV_LOG_DEBUG, "open_stream set probesize : %ld", kProbeBytes);
  const int result = avformat_quick_find_stream_info(&slice, nullptr);
  if (IsInterrupted(parent.interrupt_callback)) return AVERROR_EXIT;  // it may have learned half
  if (result >= 0) return 0;
  av_log(&parent, AV_LOG_ERROR, "in open_streams call avformat_find_stream_info() failed ret %d",
         result);
  av_log(&parent, AV_LOG_ERROR, "url %s", LogText(url).c_str());
  return result == AVERROR_EOF ? AVERROR_INVALIDDATA : result;
}
}  // namespace

int OpenSliceInput(AVFormatContext& parent, const std::string& url, size_t index,
                   FormatContextPtr* opened) {
  FormatContextPtr slice(ZudFormatContextAlloc());
  if (!slice) {
    av_log(&parent, AV_LOG_ERROR, "open_stream AllocAVFormatContext() failed");
    return -1;
  }
  av_log(&parent, AV_LOG_DEBUG, "mirvoplaylist open url ====start==== idx %zu\n", index);
  if (const int error = AttachBytes(parent, url, *slice)) return error;
  // The call may replace or clear the pointer, so ownership is given up for its duration and
  // whatever is in slot afterwards is taken back.
  AVFormatContext* slot = slice.release();
  const int result = avformat_open_input_slice(&slot, url.c_str(), nullptr, nullptr);
  slice.reset(slot);
  if (result < 0) return OpenFailure(parent, url, result);
  av_log(&parent, AV_LOG_DEBUG, "mirvoplaylist open url ====end==== idx %zu\n", index);
  av_log(&parent, AV_LOG_DEBUG, "interrupt_callback %p, %p",
         reinterpret_cast<void*>(slice->interrupt_callback.callback),
         slice->interrupt_callback.opaque);
  // A slice that fails here is freed on return, and *opened stays untouched.
  if (const int error = LearnStreams(parent, url, *slice)) return error;
  *opened = std::move(slice);
  return 0;
}

}  // namespace streams
