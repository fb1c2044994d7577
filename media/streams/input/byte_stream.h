#pragma once

#include <optional>

#include "media/streams/input/protocols.h"
#include "media/streams/input/transport_tracks.h"

namespace streams {

// An opened URL as FFmpeg's demuxers read it. Its reads wait until there are bytes, the end or an
// interrupt. One thread at a time.
class ByteStream {
 public:
  // Null when memory is short.
  static std::unique_ptr<ByteStream> Create(std::unique_ptr<URLContext> source);
  // Null for a context that is not ours.
  static ByteStream* Of(const AVIOContext* io);
  ~ByteStream();

  AVIOContext* io() const { return mIo; }
  Origin origin() const { return mSource->origin; }
  // Where the bytes came from in the end, after redirects. All three may be empty.
  std::string location() const { return mSource->Option("location"); }
  std::string cookies() const { return mSource->Option("cookies"); }
  std::string mimeType() const { return mSource->Option("mime_type"); }

  // Before the first read: fetches until `head` holds so many bytes, which reading then replays.
  // 0, AVERROR_EOF when there are fewer, or an error.
  int Peek(size_t count);
  std::span<const uint8_t> head() const;
  // Before the first read: the stream is to begin so far into the source.
  void SetStartOffset(size_t offset);

  // Before the first read, where the bytes are a transport stream.
  void RenumberTracks() { mTracks.emplace(); }

  // Appends all that is left to `text`. AVERROR_INVALIDDATA when that is more than `limit`.
  int ReadAll(std::string* text, size_t limit);
  // While one lives, a read at the end of a file that is still being written waits for more. None
  // may while a demuxer looks for the film's length. Null follows nothing.
  class GrowthFollower {
   public:
    explicit GrowthFollower(ByteStream* stream) : mStream(stream) { Follow(true); }
    ~GrowthFollower() { Follow(false); }
    GrowthFollower(const GrowthFollower&) = delete;
    GrowthFollower& operator=(const GrowthFollower&) = delete;

   private:
    void Follow(bool follow) {
      if (mStream) mStream->mFollowsGrowth = follow;
    }
    ByteStream* const mStream;
  };
  bool followsGrowth() const { return mFollowsGrowth; }
  // Lets reading go on after an interrupt or an end.
  void ClearError();
  // For a source that has begun anew by other means: forgets what is buffered, and counts from 0.
  void Restart();

 private:
  explicit ByteStream(std::unique_ptr<URLContext> source) : mSource(std::move(source)) {}

  static int OnRead(void* self, uint8_t* buffer, int size);
  static int64_t OnSeek(void* self, int64_t offset, int whence);
  static int64_t OnSeekTime(void* self, int stream, int64_t timestamp, int flags);
  bool EndsByClosing(int error) const;
  int Read(std::span<uint8_t> buffer);
  int ReadPackets(std::span<uint8_t> buffer);
  int ReadOrAwaitGrowth(std::span<uint8_t> buffer);
  int64_t Seek(int64_t offset, int whence);

  const std::unique_ptr<URLContext> mSource;
  AVIOContext* mIo = nullptr;
  std::vector<uint8_t> mHead;  // the source's first bytes, for as long as it stands at their end
  int64_t mStart = 0;
  int64_t mPosition = 0;  // of the next read, in the source
  std::optional<TransportTracks> mTracks;
  bool mFollowsGrowth = false;
};

int OpenByteStream(const OpenRequest& request, std::unique_ptr<ByteStream>* opened);

}  // namespace streams
