/*
 * Lets FFmpeg read from a URLContext through an AVIOContext whose callbacks lead back to the
 * ByteStream. Bytes that Peek has read ahead stay in mHead; Read serves them first and then goes
 * on at the source, which must stand just behind them. mPosition and mStart count from the
 * source's beginning, while the offsets that FFmpeg sees count from mStart.
 */
#include "media/streams/input/byte_stream.h"

extern "C" {
#include <libavutil/mem.h>
}

#include <algorithm>
#include <thread>

#include "common/osal/osal.h"

namespace streams {
namespace {
constexpr int kBufferSize = 32768;
constexpr size_t kSmallestPeek = 2048;
}  // namespace

std::unique_ptr<ByteStream> ByteStream::Create(std::unique_ptr<URLContext> source) {
  std::unique_ptr<ByteStream> stream(new ByteStream(std::move(source)));
  auto* const buffer = static_cast<uint8_t*>(av_malloc(kBufferSize));
  if (buffer)
    stream->mIo = avio_alloc_context(buffer, kBufferSize, 0, stream.get(), OnRead, nullptr, OnSeek);
  if (!stream->mIo) {
    // Without a context nobody else owns the buffer. It may be null here, which av_free accepts.
    av_free(buffer);
    return nullptr;
  }
  stream->mIo->seekable = stream->mSource->streamed ? 0 : AVIO_SEEKABLE_NORMAL;
  if (stream->mSource->seeksByTime) {
    stream->mIo->seekable |= AVIO_SEEKABLE_TIME;
    stream->mIo->read_seek = OnSeekTime;
  }
  return stream;
}

ByteStream* ByteStream::Of(const AVIOContext* io) {
  // The callback identifies the contexts made here; in others `opaque` may point to anything.
  return io && io->read_packet == OnRead ? static_cast<ByteStream*>(io->opaque) : nullptr;
}

ByteStream::~ByteStream() {
  // FFmpeg may have replaced the buffer since Create, so the context's current pointer is freed,
  // and before the context, which doesn't free it.
  if (mIo) av_freep(&mIo->buffer);
  avio_context_free(&mIo);
}

int ByteStream::Peek(size_t count) {
  const CThread::NoExit likeAnyRead;
  while (head().size() < count) {
    const size_t held = mHead.size();
    // Asking for at least 2048 bytes spares later reads: after Peek(16), a Peek(32) is mostly
    // served from what is held. After an error, the bytes gathered so far remain in head().
    mHead.resize(mStart + std::max(count, kSmallestPeek));
    const int got = ffurl_read(*mSource, std::span(mHead).subspan(held));
    mHead.resize(held + std::max(got, 0));
    if (got < 0) return held > 0 && EndsByClosing(got) ? AVERROR_EOF : got;
  }
  return 0;
}

// FFmpeg's HTTP takes it for a failure when a server that tells no length closes at the end.
bool ByteStream::EndsByClosing(int error) const {
  return error == AVERROR(EIO) && mSource->Seek(0, AVSEEK_SIZE) < 0;
}

std::span<const uint8_t> ByteStream::head() const {
  return std::span(mHead).subspan(std::min<size_t>(mStart, mHead.size()));
}

void ByteStream::SetStartOffset(size_t offset) {
  mPosition = mStart = static_cast<int64_t>(offset);
}

int ByteStream::ReadAll(std::string* text, size_t limit) {
  uint8_t block[4096];
  while (text->size() <= limit) {
    const int count = avio_read(mIo, block, sizeof(block));
    if (count <= 0 && !text->empty() && EndsByClosing(mIo->error)) ClearError();
    // At an ordinary end avio_read returns AVERROR_EOF but leaves the context's error at 0, so
    // this reports success. A text of just `limit` bytes still passes.
    if (count <= 0) return mIo->error;
    text->append(block, block + count);
  }
  return AVERROR_INVALIDDATA;
}

// FFmpeg doesn't ask the source again while eof_reached is set.
void ByteStream::ClearError() { mIo->error = mIo->eof_reached = 0; }

// The source isn't moved: whatever it delivers next counts as position 0.
void ByteStream::Restart() {
  ClearError();
  mIo->buf_ptr = mIo->buf_end = mIo->buffer;
  mIo->pos = mPosition = mStart = 0;
  mHead.clear();
}

int ByteStream::OnRead(void* self, uint8_t* buffer, int size) {
  const CThread::NoExit calledFromC;
  // While it probes, FFmpeg asks for megabytes, and the cache would wait to fill them.
  const auto wanted = static_cast<size_t>(std::min(size, kBufferSize));
  return static_cast<ByteStream*>(self)->Read({buffer, wanted});
}

int64_t ByteStream::OnSeek(void* self, int64_t offset, int whence) {
  const CThread::NoExit calledFromC;
  // With the force flag left in, Seek's comparisons with SEEK_SET and AVSEEK_SIZE would fail.
  return static_cast<ByteStream*>(self)->Seek(offset, whence & ~AVSEEK_FORCE);
}

int64_t ByteStream::OnSeekTime(void* self, int stream, int64_t timestamp, int flags) {
  const CThread::NoExit calledFromC;
  auto& bytes = *static_cast<ByteStream*>(self);
  const int64_t result = bytes.mSource->SeekTime(stream, timestamp, flags);
  // The source now stands elsewhere, and Read would otherwise still serve the old head.
  if (result >= 0) bytes.mHead.clear();
  return result;
}

// Up to the end of a packet where there is room for one, as tables are read whole.
int ByteStream::ReadPackets(std::span<uint8_t> buffer) {
  // How far a read of `count` bytes would end behind a packet's border. With packets of 188 bytes,
  // 32768 from the start end 56 behind one, so 32712 are asked for; if 1000 arrive, 128 more
  // complete the sixth packet.
  const auto beyond = [this](size_t count) {
    return static_cast<size_t>((mPosition - mStart + count) % TransportTracks::kPacketSize);
  };
  if (!mTracks || buffer.size() <= beyond(buffer.size())) return ffurl_read(*mSource, buffer);
  buffer = buffer.first(buffer.size() - beyond(buffer.size()));
  int count = ffurl_read(*mSource, buffer);
  while (count > 0 && beyond(count) > 0) {
    const size_t missing = TransportTracks::kPacketSize - beyond(count);
    const int more = ffurl_read(*mSource, buffer.subspan(count, missing));
    if (more <= 0) break;  // the next read meets it again
    count += more;
  }
  return count;
}

int ByteStream::ReadOrAwaitGrowth(std::span<uint8_t> buffer) {
  constexpr std::chrono::milliseconds kMoment{50};
  int count = ReadPackets(buffer);
  // The end of a file that is still being written is just a pause, and other errors end the wait.
  while (count == AVERROR_EOF && mFollowsGrowth && mSource->IsBeingWritten()) {
    if (IsInterrupted(mSource->interrupt)) return AVERROR_EXIT;
    std::this_thread::sleep_for(kMoment);
    count = ReadPackets(buffer);
  }
  return count;
}

int ByteStream::Read(std::span<uint8_t> buffer) {
  int count = 0;
  if (mPosition < std::ssize(mHead)) {
    count = static_cast<int>(std::min(buffer.size(), mHead.size() - mPosition));
    std::copy_n(mHead.begin() + mPosition, count, buffer.begin());
  } else {
    count = ReadOrAwaitGrowth(buffer);
    if (count < 0) return count;
    // Assigning a new vector gives the memory back, which clear() wouldn't.
    mHead = std::vector<uint8_t>();
  }
  // Renumber needs the place of the first byte, so mPosition moves afterwards. It changes the
  // caller's copy, and mHead keeps the original bytes for another read after a seek back.
  if (mTracks) mTracks->Renumber(buffer.first(count), mPosition - mStart);
  mPosition += count;
  return count;
}

int64_t ByteStream::Seek(int64_t offset, int whence) {
  if (whence == AVSEEK_SIZE) {
    const int64_t size = mSource->Seek(0, AVSEEK_SIZE);
    // With mStart at 100, a source of 1000 bytes has a size of 900.
    return size < 0 ? size : std::max<int64_t>(size - mStart, 0);
  }
  // FFmpeg works the others out itself, and takes this answer for "don't know".
  if (whence != SEEK_SET) return AVERROR(ENOSYS);
  if (offset < 0 || offset > INT64_MAX - mStart) return AVERROR(EINVAL);
  const int64_t target = mStart + offset;
  // Within the head the source stays where it is, so even one that can't seek can go back there.
  // With 2048 bytes held, a target of 2048 needs no seek either, as the source stands just there.
  if (mHead.empty() || target > std::ssize(mHead)) {
    if (const int64_t result = mSource->Seek(target, SEEK_SET); result < 0) return result;
    mHead.clear();
  }
  mPosition = target;
  return offset;
}

int OpenByteStream(const OpenRequest& request, std::unique_ptr<ByteStream>* opened) {
  std::unique_ptr<URLContext> source;
  if (const int error = ffurl_open_ext(request, &source)) return error;
  *opened = ByteStream::Create(std::move(source));
  if (*opened) return 0;
  // Tells the caller that the source did open and that it was this step that failed.
  if (request.phaseCode) *request.phaseCode = PHASE_BYTE_STREAM;
  return AVERROR(ENOMEM);
}

}  // namespace streams
