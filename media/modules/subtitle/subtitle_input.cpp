/*
 * Opens a subtitle url as an FFmpeg input, under a time limit and with retries.
 * OpenSubtitleInputWithRetries may first put a resolver's address in the host's place, then calls
 * OpenSubtitleInput up to five times. Unless the source is live, OpenReadable gets the bytes and
 * replaces recognised texts with a form that FFmpeg reads, served from memory by TextContext. The
 * time limit and the watch are kept per thread, and the interrupt callbacks ask them, so they
 * count only on the thread that set them.
 */
#include "media/modules/subtitle/subtitle_input.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <algorithm>
#include <chrono>
#include <optional>
#include <span>

#include "common/films/film_endings.h"
#include "common/osal/ascii_text.h"
#include "common/osal/zud_log.h"
#include "media/modules/subtitle/subtitle_common.h"
#include "media/modules/subtitle/subtitle_text.h"
#include "media/rezav/config/config.h"
#include "media/streams/input/byte_stream.h"

namespace {
constexpr const char* kTag = kSubtitleSourcerTag;
constexpr int kAttempts = 5;
constexpr size_t kMaxHostLength = 511;
constexpr size_t kMaxTextLength = 1023;  // of the resolver's answer, and of a rewritten address
constexpr size_t kHeadSize = 1024;
constexpr size_t kMaxFileSize = 64 << 20;  // a script may bring its fonts along

using Clock = std::chrono::steady_clock;

// The film waits for whoever opens its subtitles: for a slow server, but not for a silent one.
constexpr std::chrono::seconds kPatience{5};
constexpr std::chrono::seconds kLongestWait{15};

// Only the outermost object on a thread sets and clears the deadline, so all retries share one. It
// starts at 5 s; something arriving at 4 s moves it to 9 s, but it never passes 15 s. Prolong
// needs a living TimeLimit, or the deadline it sets would stay behind.
class TimeLimit {
 public:
  TimeLimit() : mbOutermost(!tEnd) {
    if (!mbOutermost) return;
    tLatestEnd = Clock::now() + kLongestWait;
    Prolong();
  }
  ~TimeLimit() {
    if (mbOutermost) tEnd.reset();
  }

  // Whenever something has arrived.
  static void Prolong() { tEnd = std::min(Clock::now() + kPatience, tLatestEnd); }
  // False without a limit, so reads after the opening are not timed, though the input keeps its
  // callback.
  static bool IsOver() { return tEnd && Clock::now() > *tEnd; }

 private:
  static inline thread_local std::optional<Clock::time_point> tEnd;
  static inline thread_local Clock::time_point tLatestEnd;
  const bool mbOutermost;
};

// Set while a WaitWatch lives on this thread. InterruptFile asks it, InterruptLive does not.
thread_local const std::function<bool()>* tWatch = nullptr;

bool MustGiveUp() { return CThread::IsEnding() || TimeLimit::IsOver(); }

int InterruptLive(void* opaque) {
  const auto* env = static_cast<IConfigEnvContext*>(opaque);
  return MustGiveUp() || env->GetSourceInterrupt() || env->GetSubtitleInterrupt();
}

// Each flag alone comes with every seek or pause; both are raised by a forced stop.
int InterruptFile(void* opaque) {
  const auto* env = static_cast<IConfigEnvContext*>(opaque);
  return MustGiveUp() || (env->GetSourceInterrupt() && env->GetSubtitleInterrupt()) ||
         (tWatch && (*tWatch)());
}

class TextContext : public streams::URLContext {
 public:
  TextContext(std::string text, streams::Origin from) : mText(std::move(text)) { origin = from; }

  int Read(std::span<uint8_t> buffer) override {
    // Seek keeps mAt within the text, as copy would throw beyond its end; at the end the count is
    // 0.
    const size_t count = mText.copy(reinterpret_cast<char*>(buffer.data()), buffer.size(), mAt);
    mAt += count;
    return static_cast<int>(count);
  }
  // Serves only the size query and absolute positions. Position 250 in a text of 100 bytes becomes
  // 100.
  int64_t Seek(int64_t offset, int whence) override {
    const auto size = static_cast<int64_t>(mText.size());
    if (whence == AVSEEK_SIZE) return size;
    if (whence != SEEK_SET || offset < 0) return AVERROR(EINVAL);
    return mAt = std::min(offset, size);
  }

 private:
  const std::string mText;
  size_t mAt = 0;
};

int ReadWhole(streams::ByteStream& source, std::string* file) {
  // AVERROR_INVALIDDATA from ReadAll is taken to mean that more is to come, so the deadline moves
  // and the loop goes on. A text that grows past kMaxFileSize fails with the same code.
  while (file->size() <= kMaxFileSize) {
    const int error = source.ReadAll(file, file->size());  // the next block
    if (error != AVERROR_INVALIDDATA) return error == AVERROR_EOF ? 0 : error;
    TimeLimit::Prolong();
  }
  return AVERROR_INVALIDDATA;
}

// Reads a text whole, and puts what FFmpeg can read in its place. Other files stay as they are.
int OpenReadable(const streams::OpenRequest& request, std::unique_ptr<streams::ByteStream>* bytes) {
  // The url is itself the text of the list, so nothing is fetched.
  if (IsFileList(request.url)) {
    *bytes = streams::ByteStream::Create(
        std::make_unique<TextContext>(request.url, streams::Origin::kOwnList));
    return *bytes ? 0 : AVERROR(ENOMEM);
  }
  if (const int error = streams::OpenByteStream(request, bytes)) return error;
  streams::ByteStream& source = **bytes;
  // AVERROR_EOF is no failure here: the file may be shorter than kHeadSize.
  if (const int error = source.Peek(kHeadSize); error != 0 && error != AVERROR_EOF) return error;
  const std::span<const uint8_t> head = source.head();
  if (!BeginsSubtitleText({reinterpret_cast<const char*>(head.data()), head.size()})) return 0;

  // The reference source is the object held by *bytes, so its origin is read before the assignment
  // below destroys it.
  std::string file;
  if (const int error = ReadWhole(source, &file)) return error;
  *bytes = streams::ByteStream::Create(
      std::make_unique<TextContext>(ReadableSubtitleText(file), source.origin()));
  return *bytes ? 0 : AVERROR(ENOMEM);
}

struct ResolvedUrl {
  std::string url;  // with the address in the host's place
  std::string host;
};

std::optional<ResolvedUrl> HttpDnsResolveHost(HttpDnsResolver* resolve, const std::string& url) {
  if (!StartsWithIgnoringCase(url, "http://") && !StartsWithIgnoringCase(url, "https://")) {
    ZudLogPrint(LOG_INFO, kTag, "may be local address ignore");
    return std::nullopt;
  }
  const size_t begin = url.find("://") + 3;
  const size_t end = url.find('/', begin);
  if (end == url.npos || end - begin > kMaxHostLength) return std::nullopt;
  const std::string host = url.substr(begin, end - begin);

  // One byte longer than the resolver is told, and zeroed, so that a full answer still ends in a
  // null.
  char answer[kMaxTextLength + 1] = {};
  resolve(host.c_str(), answer, kMaxTextLength);
  ZudLogPrint(LOG_INFO, kTag, "Get ip list:%s from host:%s ", answer, host.c_str());
  const std::string_view addresses(answer);
  // Of an answer "a;b" only a is used; without a semicolon, the whole answer.
  const std::string first(addresses.substr(0, addresses.find(';')));
  ZudLogPrint(LOG_INFO, kTag, "http dns size:%d", !first.empty());

  const std::string rewritten = LowerCase(url.substr(0, begin)) + first + url.substr(end);
  if (first.empty() || rewritten.size() > kMaxTextLength) return std::nullopt;
  return ResolvedUrl{rewritten, host};
}
}  // namespace

// Watches do not nest: the end of an inner one also removes the outer. tWatch points into this
// object, which must therefore stay in place.
WaitWatch::WaitWatch(std::function<bool()> mustEnd) : mMustEnd(std::move(mustEnd)) {
  tWatch = &mMustEnd;
}

WaitWatch::~WaitWatch() { tWatch = nullptr; }

bool IsFileList(std::string_view url) { return url.starts_with("#PLSEXTM3U"); }

int OpenSubtitleInput(const std::string& url, ZudGeneralConfig* config, FormatContextPtr* input,
                      const std::string& hostHeader) {
  const TimeLimit limit;
  input->reset(ZudFormatContextAlloc());
  if (!*input) {
    ZudLogPrint(LOG_ERROR, kTag, "AllocAVFormatContext failed");
    return AVERROR(ENOMEM);
  }
  HlxFFmpegData* extra = ZudFormatContextGetExtra(input->get());
  extra->hlsStartIndexControl = 1;
  extra->subtitleInput = 1;
  extra->isAlone = isSubtitle(url);  // a film may be a playlist, and have subtitles of its own
  // Before opening: the connection keeps the callback that it was made with.
  const bool live = ParserHeaders(config, kTag);
  const AVIOInterruptCB interrupt{live ? InterruptLive : InterruptFile,
                                  Query<IConfigEnvContext>(config)};
  (*input)->interrupt_callback = interrupt;

  AVDictionary* options = nullptr;
  streams::LetOutlastOutages(&options);
  // With an address in the url, the server learns the host's name only from this header.
  if (!hostHeader.empty())
    av_dict_set(&options, "headers", ("Host: " + hostHeader + "\r\n").c_str(), 0);
  int result = live ? 0 : OpenReadable({url, interrupt, &options}, &extra->bytes);
  // The call gets the context, and whatever pointer it leaves goes back into input. If
  // OpenReadable failed, context is null, and the reset frees what was allocated above.
  AVFormatContext* context = result < 0 ? nullptr : input->release();
  if (context) result = ZudFormatOpenInput(&context, url.c_str(), nullptr, &options, nullptr);
  av_dict_free(&options);
  input->reset(context);
  return result;
}

int OpenSubtitleInputWithRetries(const std::string& url, ZudGeneralConfig* config,
                                 FormatContextPtr* input) {
  std::optional<ResolvedUrl> resolved;
  auto* resolver = config->GetPointer<HttpDnsResolver>("source httpdns fp cb");
  if (resolver && config->GetInt32("source subtitle enable httpdns") != 0 &&
      !ParserHeaders(config, kTag))
    resolved = HttpDnsResolveHost(resolver, url);

  const TimeLimit limit;
  for (int attempt = 1;; ++attempt) {
    // Only the first attempt uses the resolved address, so a bad one costs a single try.
    const int result = attempt == 1 && resolved
                           ? OpenSubtitleInput(resolved->url, config, input, resolved->host)
                           : OpenSubtitleInput(url, config, input);
    if (result >= 0) {
      ZudLogPrint(LOG_INFO, kTag, "AVFormatOpenInput success :%d retryCount:%d", result, attempt);
      return result;
    }
    ZudLogPrint(LOG_ERROR, kTag, "AVFormatOpenInput failed :%d retryCount:%d", result, attempt);
    // AVERROR_EXIT is FFmpeg's result when the interrupt callback ends an operation, so no further
    // try is made.
    if (attempt == kAttempts || result == AVERROR_EXIT) return result;
  }
}

bool FindStreamInfo(AVFormatContext* input) {
  if (ZudFormatFindStreamInfo(input) >= 0) return true;
  ZudLogPrint(LOG_ERROR, kTag, "av_find_stream_info failed\n");
  return false;
}
