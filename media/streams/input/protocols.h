#pragma once

// From a URL to its bytes. Names that FFmpeg uses too stand in a namespace, so that no library in
// the process calls ours by mistake.

extern "C" {
#include <libavformat/avio.h>
#include <libavutil/error.h>
}

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace streams {

// The phase in which opening an input failed.
enum PhaseCode : int32_t {
  PHASE_NO_PROTOCOL = 11011,
  PHASE_PROTOCOL_CONTEXT = 11012,
  PHASE_CONNECT = 11013,
  PHASE_BYTE_STREAM = 11014,
  PHASE_PROBE_READ = 11015,
  PHASE_NO_FORMAT = 11016,
  PHASE_READ_HEADER = 11017,
};

// Where a text comes from, and so what the URLs in it may lead to.
enum class Origin {
  kProgram,  // what the viewer or the program itself names: anything
  kOwnList,  // a list that the program wrote: data sources, and what a local one may name
  kLocal,    // a file on disk: plain files, HTTP and RTMP
  kNetwork,  // HTTP and RTMP
};

struct OpenRequest {
  std::string url;
  AVIOInterruptCB interrupt{};
  AVDictionary** options = nullptr;  // those that the protocol knows are taken out
  Origin origin = Origin::kProgram;  // of the text that named the URL
  int32_t* phaseCode = nullptr;      // gets a PhaseCode when opening fails
};

// What is opened over HTTP with these options outlasts an outage of its server, however long ago
// the last byte was read.
void LetOutlastOutages(AVDictionary** options);

bool IsInterrupted(const AVIOInterruptCB& interrupt);

// Whether a server has answered that it won't give what was asked for. FFmpeg doesn't tell 408 from
// other refusals; the cache does, and waits.
bool IsRefusal(int64_t result);

// One opened URL, without a buffer. One thread at a time. Results are FFmpeg's.
class URLContext {
 public:
  virtual ~URLContext() = default;

  // After AVERROR(EAGAIN) more may come; 0 is the end. Callers go through ffurl_read.
  virtual int Read(std::span<uint8_t> buffer) = 0;
  // `whence` is SEEK_SET, SEEK_END or AVSEEK_SIZE.
  virtual int64_t Seek(int64_t /*offset*/, int /*whence*/) { return AVERROR(ENOSYS); }
  virtual int64_t SeekTime(int /*stream*/, int64_t /*timestamp*/, int /*flags*/) {
    return AVERROR(ENOSYS);
  }
  // Asked at the end: whether somebody is still writing it, so that more may come.
  virtual bool IsBeingWritten() { return false; }
  // "location", "cookies" or "mime_type"; empty when it isn't known.
  virtual std::string Option(const char* /*name*/) const { return {}; }

  AVIOInterruptCB interrupt{};
  Origin origin = Origin::kNetwork;
  bool streamed = false;     // can't be positioned by bytes
  bool seeksByTime = false;  // as RTMP does
};

struct URLProtocol {
  const char* name;
  int (*open)(const OpenRequest& request, std::unique_ptr<URLContext>* opened);
  bool canWrite = false;
  const AVClass* privateClass = nullptr;
};

// The registry, for any thread. It begins with FFmpeg's protocols and holds 100 at most: a further
// one replaces the last. Records must stay alive.
int ffurl_register_protocol(const URLProtocol* protocol);
// The first for null; null behind the last.
const URLProtocol* ffurl_protocol_next(const URLProtocol* previous);
// The lists are names with commas between them; a null or empty one doesn't count.
std::vector<const URLProtocol*> ffurl_get_protocols(const char* whitelist, const char* blacklist);
// `state` begins as null. The names of those that can write, or read; null at the end.
const char* avio_enum_protocols(const URLProtocol** state, bool output);
const AVClass* ff_urlcontext_child_class_next(const AVClass* previous);

// Null when none is registered. A URL without a scheme names a file.
const URLProtocol* FindProtocol(std::string_view url);
// What FFmpeg may open by itself on behalf of bytes of this origin.
const char* ProtocolWhitelist(Origin origin);
// HTTP or RTMP in any of their forms.
bool IsNetworkMediaUrl(std::string_view url);
// The URL behind a "crypto+" or "crypto:".
std::string_view WithoutCrypto(std::string_view url);

// AVERROR(EPERM) for a URL that its origin may not name.
int ffurl_open_ext(const OpenRequest& request, std::unique_ptr<URLContext>* opened);
// Waits for at least one byte; else AVERROR_EOF, AVERROR_EXIT or the protocol's error.
int ffurl_read(URLContext& context, std::span<uint8_t> buffer);

}  // namespace streams
