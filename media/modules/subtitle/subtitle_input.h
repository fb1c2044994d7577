#pragma once

// Opens subtitle files and addresses. The film waits meanwhile: 5 s for a silent server, 15 s in
// all. Results are FFmpeg's.

#include <functional>
#include <string>
#include <string_view>

#include "media/streams/input/media_input.h"

class ZudGeneralConfig;

constexpr const char* kSubtitleSourcerTag = "module_ffmpeg_subtitle_sourcer";

// Writes a host's addresses, with ";" between them. The configuration may hold a pointer to one as
// "source httpdns fp cb".
using HttpDnsResolver = int32_t(const char* host, char* addresses, int32_t size);

// While one lives, a read of a file that waits on this thread asks again and again whether to end.
class WaitWatch {
 public:
  explicit WaitWatch(std::function<bool()> mustEnd);
  ~WaitWatch();
  WaitWatch(const WaitWatch&) = delete;
  WaitWatch& operator=(const WaitWatch&) = delete;

 private:
  const std::function<bool()> mMustEnd;
};

// A film in several files is given as the text that lists them, in place of a URL.
bool IsFileList(std::string_view url);

// The configuration outlives the input. A forced stop breaks off its reads; those of a live one end
// with either interrupt flag of the environment.
int OpenSubtitleInput(const std::string& url, ZudGeneralConfig* config, FormatContextPtr* input,
                      const std::string& hostHeader = {});
// Up to five attempts, the first at the address that the resolver gives, if it is to be asked.
int OpenSubtitleInputWithRetries(const std::string& url, ZudGeneralConfig* config,
                                 FormatContextPtr* input);
// False, and logged, when the input does not tell its streams.
bool FindStreamInfo(AVFormatContext* input);
