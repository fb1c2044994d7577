#include "media/streams/input/stock_protocols.h"

extern "C" {
#include <libavutil/opt.h>
}

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <thread>
#include <utility>

#include "common/osal/clock_time.h"
#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"
#include "media/libnetcache/base/mv_retry_pause.h"
#include "media/libnetcache/download/host_addresses.h"
#include "media/libnetcache/tools/mv_error.h"
#include "media/streams/input/dictionary.h"

namespace streams {
namespace {

constexpr const char* kTag = "stock_protocols";
constexpr int64_t kNever = INT64_MAX;
constexpr std::chrono::milliseconds kInterruptCheckInterval{50};

class StockContext : public URLContext {
 public:
  // With `url` and the options that it was opened with, it outlasts an outage of the server.
  StockContext(AVIOContext* io, Origin from, std::string url = {}, Dictionary options = {})
      : mIo(io), mUrl(std::move(url)), mOptions(std::move(options)) {
    origin = from;
    streamed = !(io->seekable & AVIO_SEEKABLE_NORMAL);
    seeksByTime = io->seekable & AVIO_SEEKABLE_TIME;
  }
  ~StockContext() override { avio_closep(&mIo); }

  int Read(std::span<uint8_t> buffer) override {
    return static_cast<int>(Outlast(
        [&] { return avio_read_partial(mIo, buffer.data(), static_cast<int>(buffer.size())); }));
  }
  int64_t Seek(int64_t offset, int whence) override {
    if (whence == AVSEEK_SIZE) return avio_size(mIo);
    // It begins with a connection, which alone may take as long as an outage is waited for.
    mOutage.begin();
    return Outlast([&] { return avio_seek(mIo, offset, whence); });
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
  // Tries again while the server is away. Once that took too long it is gone for good: a demuxer
  // reads and seeks on after a failure, and would wait each time.
  template <class Operation>
  int64_t Outlast(Operation operation) {
    while (!mIsLost) {
      int64_t result = operation();
      // A failure must not stick: after an interrupt, reading goes on. That of a read within a
      // seek is called the end.
      const int error = std::exchange(mIo->error, 0);
      mIo->eof_reached = 0;
      if (result < 0 && error < 0) result = error;
      if (!IsLoss(result)) {
        mOutage.reset();
        mEmptyAnswers = 0;
        return result;
      }
      const int start = ReadStart();
      if (start > 0) mLacksEnd |= ++mEmptyAnswers == MVRetryPause::kMostUselessAnswers;
      if (start > 0 && mLacksEnd) {
        mOutage.reset();
        return AVERROR_EOF;
      }
      mOutage.begin();
      mIsLost = mOutage.isVain(IsRefusal(start) ? MVRetryPause::kLongestRefusal
                                                : MVRetryPause::kLongestOutage);
      if (mIsLost || Pause()) continue;
      mOutage.reset();
      return AVERROR_EXIT;
    }
    return AVERROR(EIO);
  }
  // A connection that FFmpeg can't renew fails with what had broken it. Only a new one tells why,
  // or that the server does send the file's first byte.
  int ReadStart() const {
    AVIOContext* io = nullptr;
    Dictionary options = mOptions;
    int result = avio_open2(&io, mUrl.c_str(), AVIO_FLAG_READ, &interrupt, options.slot());
    uint8_t byte = 0;
    if (result >= 0) result = avio_read(io, &byte, 1);
    avio_closep(&io);
    return result;
  }
  // False when it is interrupted.
  bool Pause() const {
    for (; !mOutage.isOver(); std::this_thread::sleep_for(kInterruptCheckInterval)) {
      if (IsInterrupted(interrupt)) return false;
    }
    return true;
  }
  bool IsLoss(int64_t result) const {
    static constexpr int kAnswers[] = {AVERROR_EXIT, AVERROR_EOF, AVERROR(EAGAIN), AVERROR(ENOSYS)};
    return !mUrl.empty() && !streamed && result < 0 && !IsRefusal(result) &&
           std::ranges::count(kAnswers, result) == 0;
  }

 protected:
  AVIOContext* mIo;

 private:
  const std::string mUrl;
  const Dictionary mOptions;
  MVRetryPause mOutage;
  int mEmptyAnswers = 0;   // while the file's start could be had
  bool mLacksEnd = false;  // the server has less of the file than it says
  bool mIsLost = false;
};

class FileContext : public StockContext {
 public:
  FileContext(AVIOContext* io, std::string_view url)
      : StockContext(io, Origin::kLocal),
        mPath(url.substr(url.starts_with(kScheme) ? kScheme.size() : 0)) {}

  // Recorders write every few seconds. A film that was finished just now must not keep its viewer
  // waiting at its end for so long. The file's time alone doesn't tell: on some drives it is always
  // the present one.
  bool IsBeingWritten() override {
    using namespace std::chrono_literals;
    const int64_t size = avio_size(mIo);
    const int64_t now = SteadyMs();
    if (size != mSize || mEndMet == kNever) mEndMet = now;
    mGrows |= size != mSize;
    mSize = size;

    const std::chrono::milliseconds longest = mGrows ? 7s : 2s;
    std::error_code error;
    const auto changed = std::filesystem::last_write_time(mPath, error);
    const auto age = std::filesystem::file_time_type::clock::now() - changed;
    return !error && std::chrono::abs(age) < longest && now - mEndMet < longest.count();
  }

 private:
  static constexpr std::string_view kScheme = "file:";

  const std::filesystem::path mPath;
  int64_t mSize = avio_size(mIo);
  int64_t mEndMet = kNever;  // when its end was first met at this size
  bool mGrows = false;
};

int OpenFile(const OpenRequest& request, std::unique_ptr<URLContext>* opened) {
  AVIOContext* io = nullptr;
  const int result =
      avio_open2(&io, request.url.c_str(), AVIO_FLAG_READ, &request.interrupt, request.options);
  if (result >= 0) *opened = std::make_unique<FileContext>(io, request.url);
  return result;
}

// FFmpeg would take any server's. The authorities are those of the network cache.
void CheckCertificates(AVDictionary** options) {
  av_dict_set(options, "tls_verify", "1", 0);
  if (const char* file = getenv("SSL_CERT_FILE"); file && *file)
    av_dict_set(options, "ca_file", file, 0);
}

// Sends no request, so that a stranger gets no login.
bool CanConnect(const OpenRequest& request, const UrlServer& server, Dictionary options) {
  AVIOContext* io = nullptr;
  const std::string url = "tls://" + server.host + ':' + server.port;
  const int result =
      avio_open2(&io, url.c_str(), AVIO_FLAG_READ, &request.interrupt, options.slot());
  avio_closep(&io);
  return result >= 0;
}

// FFmpeg has no error of its own for that.
bool IsDistrusted(const OpenRequest& request) {
  const UrlServer server(request.url);
  if (server.scheme != "https") return false;
  Dictionary checks;
  CheckCertificates(checks.slot());
  return !CanConnect(request, server, checks) && CanConnect(request, server, {});
}

template <Origin origin>
int Open(const OpenRequest& request, std::unique_ptr<URLContext>* opened) {
  Dictionary none;
  AVDictionary** const options = request.options ? request.options : none.slot();
  // Also for where a server redirects to.
  if (request.origin == Origin::kNetwork)
    av_dict_set(options, "protocol_whitelist", ProtocolWhitelist(Origin::kNetwork), 0);
  if (origin == Origin::kNetwork) CheckCertificates(options);
  const bool reconnects =
      origin == Origin::kNetwork && av_dict_get(*options, "reconnect", nullptr, 0);
  Dictionary given = reconnects ? Dictionary(*options) : Dictionary();
  AVIOContext* io = nullptr;
  const int result =
      avio_open2(&io, request.url.c_str(), AVIO_FLAG_READ, &request.interrupt, options);
  if (result == AVERROR(EIO) && IsDistrusted(request)) {
    ZudLogReport(LOG_ERROR, kTag, "The server's certificate isn't trusted: %s",
                 LogText(request.url).c_str());
    return MVERR_CERTIFICATE;
  }
  if (result >= 0)
    *opened =
        std::make_unique<StockContext>(io, origin, reconnects ? request.url : "", std::move(given));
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
    {"file", OpenFile, kWrites},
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

// A server drops a connection over which a full queue reads nothing for long. Where one is away for
// longer, the protocol's context waits, not FFmpeg.
void LetOutlastOutages(AVDictionary** options) {
  av_dict_set(options, "reconnect", "1", 0);
  av_dict_set(options, "reconnect_delay_max", "0", 0);
}

}  // namespace streams
