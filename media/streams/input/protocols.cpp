/*
 * Keeps the list of known URL protocols and opens URLs through it. Opening looks up the scheme,
 * checks whether the origin of the text may name such a URL, and then calls the protocol. The list
 * is shared by all threads: readers copy it under the lock and work on the copy, so no lock is
 * held while a protocol connects.
 */
#include "media/streams/input/protocols.h"

extern "C" {
#include <libavutil/avstring.h>
}

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <thread>

#include "common/osal/log_text.h"
#include "media/m3u/playlist_url.h"
#include "media/streams/input/stock_protocols.h"

namespace streams {
namespace {
constexpr size_t kMostProtocols = 100;
constexpr std::chrono::milliseconds kRetryPause{1};
constexpr std::string_view kFileScheme = "file:";

// Begins with the stock protocols and is thus never empty, which ffurl_protocol_next relies on. As
// they stand first, they win over a later record of the same name.
struct Registry {
  Registry() {
    for (const URLProtocol& protocol : StockProtocols()) records.push_back(&protocol);
  }

  std::mutex lock;
  std::vector<const URLProtocol*> records;
};

// Never destroyed: threads may open URLs while the process ends.
Registry& TheRegistry() {
  static Registry& registry = *new Registry;
  return registry;
}

std::vector<const URLProtocol*> AllProtocols() {
  const std::scoped_lock lock(TheRegistry().lock);
  return TheRegistry().records;
}

// Of "crypto+http://..." the first part.
std::string_view SchemeOf(std::string_view url) {
  const size_t end =
      url.find_first_not_of("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789+-.");
  if (end == url.npos || url[end] != ':') return "file";
  return url.substr(0, std::min(end, url.find('+')));
}

// Of other names FFmpeg may read more than a path, as of "subfile,/start/1/end/9//:film".
bool IsPath(std::string_view url) {
  return url.starts_with(kFileScheme) || url.starts_with('/') || url.find(':') == url.npos;
}

// A named pipe would keep its reader waiting, and some devices never end.
bool IsPipeOrDevice(std::string_view path) {
  if (path.starts_with(kFileScheme)) path.remove_prefix(kFileScheme.size());
  std::error_code error;
  // False as well for a path that doesn't exist. Opening it then reports the real error.
  return std::filesystem::is_other(path, error);
}

// Names what is allowed, as FFmpeg may learn further protocols that join or wrap others.
bool MayName(Origin origin, std::string_view url) {
  if (origin == Origin::kProgram) return true;
  if (origin == Origin::kOwnList && url.starts_with("DS://")) return true;
  url = WithoutCrypto(url);
  if (IsNetworkMediaUrl(url)) return true;
  if (origin == Origin::kNetwork || !IsPath(url)) return false;
  return origin == Origin::kOwnList || !IsPipeOrDevice(url);
}

int Failed(const OpenRequest& request, PhaseCode phase, int error) {
  if (request.phaseCode) *request.phaseCode = phase;
  return error;
}
}  // namespace

bool IsInterrupted(const AVIOInterruptCB& interrupt) {
  return interrupt.callback && interrupt.callback(interrupt.opaque) != 0;
}

// Takes 64 bits so that results of seeks fit. Positions never match, as the codes are negative.
bool IsRefusal(int64_t result) {
  static constexpr int kRefusals[] = {AVERROR_HTTP_BAD_REQUEST, AVERROR_HTTP_UNAUTHORIZED,
                                      AVERROR_HTTP_FORBIDDEN, AVERROR_HTTP_NOT_FOUND,
                                      AVERROR_HTTP_OTHER_4XX};
  return std::ranges::count(kRefusals, result) > 0;
}

int ffurl_register_protocol(const URLProtocol* protocol) {
  Registry& registry = TheRegistry();
  const std::scoped_lock lock(registry.lock);
  // Drops the record added last, so the stock protocols at the front stay.
  if (registry.records.size() == kMostProtocols) registry.records.pop_back();
  registry.records.push_back(protocol);
  return 0;
}

const URLProtocol* ffurl_protocol_next(const URLProtocol* previous) {
  const std::vector<const URLProtocol*> all = AllProtocols();
  if (!previous) return all.front();
  const auto found = std::ranges::find(all, previous);
  // The distance is 1 for the last record and 0 for one that is no longer listed. Both give null.
  return all.end() - found > 1 ? found[1] : nullptr;
}

std::vector<const URLProtocol*> ffurl_get_protocols(const char* whitelist, const char* blacklist) {
  std::vector<const URLProtocol*> all = AllProtocols();
  std::erase_if(all, [=](const URLProtocol* protocol) {
    return (whitelist && *whitelist && !av_match_name(protocol->name, whitelist)) ||
           (blacklist && *blacklist && av_match_name(protocol->name, blacklist));
  });
  return all;
}

const char* avio_enum_protocols(const URLProtocol** state, bool output) {
  // Moves on at least once, then past those that can't write if `output` is set. At the end
  // `state` is null again, so a further call would start over.
  do *state = ffurl_protocol_next(*state);
  while (*state && output && !(*state)->canWrite);
  return *state ? (*state)->name : nullptr;
}

const AVClass* ff_urlcontext_child_class_next(const AVClass* previous) {
  av_log(nullptr, AV_LOG_DEBUG, "ff_urlcontext_child_class_next");
  bool passed = previous == nullptr;
  for (const URLProtocol* protocol : AllProtocols()) {
    // Tested before `passed` is updated, so that the record holding `previous` isn't itself the
    // answer.
    if (passed && protocol->privateClass) return protocol->privateClass;
    passed = passed || protocol->privateClass == previous;
  }
  return nullptr;
}

const URLProtocol* FindProtocol(std::string_view url) {
  const std::vector<const URLProtocol*> all = ffurl_get_protocols(nullptr, nullptr);
  const auto found = std::ranges::find(all, SchemeOf(url), &URLProtocol::name);
  return found != all.end() ? *found : nullptr;
}

const char* ProtocolWhitelist(Origin origin) {
  if (origin != Origin::kNetwork) return "file,crypto,data";
  return "http,https,httpproxy,tls,tcp,crypto,rtmp,rtmpe,rtmps,rtmpt,rtmpte,rtmpts,ffrtmphttp,"
         "ffrtmpcrypt";
}

bool IsNetworkMediaUrl(std::string_view url) {
  // The cache takes the sentinel's URLs for local files.
  if (hasLocalContentSentinel(url)) return false;
  return std::ranges::any_of(std::array{"http://", "https://", "rtmp://", "rtmpe://", "rtmps://",
                                        "rtmpt://", "rtmpte://", "rtmpts://"},
                             [url](const char* scheme) { return url.starts_with(scheme); });
}

std::string_view WithoutCrypto(std::string_view url) {
  // Takes off one prefix at most. What still begins with another is neither a network URL nor a
  // path to MayName.
  for (const std::string_view prefix : {"crypto+", "crypto:"}) {
    if (url.starts_with(prefix)) return url.substr(prefix.size());
  }
  return url;
}

// The scheme is looked up before the permission, so an unknown one gives 11011 whatever the
// origin. On failure `opened` is left without a context once the protocol has been called.
int ffurl_open_ext(const OpenRequest& request, std::unique_ptr<URLContext>* opened) {
  const URLProtocol* const protocol = FindProtocol(request.url);
  if (!protocol) return Failed(request, PHASE_NO_PROTOCOL, AVERROR_PROTOCOL_NOT_FOUND);
  if (!MayName(request.origin, request.url)) {
    av_log(nullptr, AV_LOG_ERROR, "A playlist may not name %s\n", LogText(request.url).c_str());
    return Failed(request, PHASE_PROTOCOL_CONTEXT, AVERROR(EPERM));
  }
  if (const int error = protocol->open(request, opened); error < 0) {
    opened->reset();
    // The cache names a wait that was broken off like one that failed.
    return Failed(request, PHASE_CONNECT, IsInterrupted(request.interrupt) ? AVERROR_EXIT : error);
  }
  (*opened)->interrupt = request.interrupt;
  return 0;
}

// Asks for an interrupt before the first read too. Just AVERROR(EAGAIN) is tried again, after a
// millisecond. A count of 0 becomes AVERROR_EOF, so a protocol must not return it while more may
// come.
int ffurl_read(URLContext& context, std::span<uint8_t> buffer) {
  while (!IsInterrupted(context.interrupt)) {
    const int count = context.Read(buffer);
    if (count != AVERROR(EAGAIN)) return count == 0 ? AVERROR_EOF : count;
    std::this_thread::sleep_for(kRetryPause);
  }
  return AVERROR_EXIT;
}

}  // namespace streams
