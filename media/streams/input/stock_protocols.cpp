#include "media/streams/input/stock_protocols.h"

extern "C" {
#include <libavutil/opt.h>
}

#include <utility>

#include "common/osal/clock_time.h"
#include "media/streams/input/dictionary.h"

namespace streams {
namespace {

class StockContext : public URLContext {
 public:
  StockContext(AVIOContext* io, Origin from) : mIo(io) {
    origin = from;
    streamed = !(io->seekable & AVIO_SEEKABLE_NORMAL);
    seeksByTime = io->seekable & AVIO_SEEKABLE_TIME;
  }
  ~StockContext() override { avio_closep(&mIo); }

  int Read(std::span<uint8_t> buffer) override {
    if (SteadyMs() < mLostUntil) return AVERROR(EIO);
    const int count = avio_read_partial(mIo, buffer.data(), static_cast<int>(buffer.size()));
    // A failure must not stick: after an interrupt, reading goes on.
    mIo->error = mIo->eof_reached = 0;
    if (IsLoss(count)) mLostUntil = SteadyMs() + kLossMs;
    return count;
  }
  int64_t Seek(int64_t offset, int whence) override {
    return whence == AVSEEK_SIZE ? avio_size(mIo) : avio_seek(mIo, offset, whence);
  }
  int64_t SeekTime(int stream, int64_t timestamp, int flags) override {
    return avio_seek_time(mIo, stream, timestamp, flags);
  }
  std::string Option(const char* name) const override {
    uint8_t* value = nullptr;
    if (av_opt_get(mIo, name, AV_OPT_SEARCH_CHILDREN, &value) < 0 || !value) return {};
    const std::string text(reinterpret_cast<char*>(value));
    av_free(value);
    return text;
  }

 private:
  // A demuxer reads on after a failure. Where FFmpeg has already connected anew in vain, it would
  // do so, and wait, each time.
  static constexpr int64_t kLossMs = 500;
  bool IsLoss(int result) const {
    return origin == Origin::kNetwork && !streamed && result < 0 && result != AVERROR_EXIT &&
           result != AVERROR_EOF && result != AVERROR(EAGAIN);
  }

  AVIOContext* mIo;
  int64_t mLostUntil = 0;
};

template <Origin origin>
int Open(const OpenRequest& request, std::unique_ptr<URLContext>* opened) {
  Dictionary none;
  AVDictionary** const options = request.options ? request.options : none.slot();
  // Also for where a server redirects to.
  if (request.origin == Origin::kNetwork)
    av_dict_set(options, "protocol_whitelist", ProtocolWhitelist(Origin::kNetwork), 0);
  AVIOContext* io = nullptr;
  const int result =
      avio_open2(&io, request.url.c_str(), AVIO_FLAG_READ, &request.interrupt, options);
  if (result >= 0) *opened = std::make_unique<StockContext>(io, origin);
  return result;
}

// Those that wrap another URL count as remote: it may be one.
constexpr auto kLocal = Open<Origin::kLocal>;
constexpr auto kRemote = Open<Origin::kNetwork>;
constexpr bool kWrites = true;

constexpr URLProtocol kProtocols[] = {
    {"cache", kRemote},
    {"concat", kRemote},
    {"crypto", kRemote, kWrites},
    {"data", kLocal},
    {"ffrtmpcrypt", kRemote, kWrites},
    {"ffrtmphttp", kRemote, kWrites},
    {"file", kLocal, kWrites},
    {"ftp", kRemote, kWrites},
    {"gopher", kRemote, kWrites},
    {"hls", kRemote},
    {"http", kRemote, kWrites},
    {"httpproxy", kRemote, kWrites},
    {"https", kRemote, kWrites},
    {"mmsh", kRemote},
    {"mmst", kRemote},
    {"md5", kRemote, kWrites},
    {"pipe", kLocal, kWrites},
    {"rtmp", kRemote, kWrites},
    {"rtmpe", kRemote, kWrites},
    {"rtmps", kRemote, kWrites},
    {"rtmpt", kRemote, kWrites},
    {"rtmpte", kRemote, kWrites},
    {"rtmpts", kRemote, kWrites},
    {"rtp", kRemote, kWrites},
    {"srtp", kRemote, kWrites},
    {"tcp", kRemote, kWrites},
    {"udp", kRemote, kWrites},
    {"unix", kRemote, kWrites},
};
}  // namespace

std::span<const URLProtocol> StockProtocols() { return kProtocols; }

}  // namespace streams
