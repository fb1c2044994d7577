#pragma once

#include <vector>

#include "media/rezav/base/records.h"

class IConfigEnvContext;
class ZudGeneralConfig;
struct AVFormatContext;
struct AVStream;

// An unopened context with the stream's parameters; null when memory is short.
sp<AVCodecContext> CodecContextOf(const AVStream* stream);

// Also logs why not.
bool HasSubtitleDecoder(const AVStream& stream, const char* tag);

// Finds the streams of an opened input that can be played, and describes them to the decoders. It
// has to live as long as they use the descriptions.
class StreamCatalog {
 public:
  StreamCatalog(ZudGeneralConfig* config, const char* tag);

  // Adds each playable stream of this type to `tracks`, and returns their indexes.
  std::vector<int32_t> FindMediaStreams(AVFormatContext* input, MediaType type, SMediaInfo& tracks);

 private:
  // A transport stream names its tracks at once, and the sound of one may begin minutes later.
  std::vector<int32_t> FindAnnouncedSound(const AVFormatContext* input, SMediaInfo& tracks);
  bool HasCodecParams(AVStream* stream) const;
  bool HasSoundParams(const AVStream* stream) const;
  bool ReadHevcSize(AVStream* stream) const;
  // ME_NO_MODULE for what this machine doesn't play, ME_MALFORMED for what is unknown.
  int32_t SetupStreamCodecInfo(AVFormatContext* input, AVStream* stream, SMediaInfo& tracks);
  int32_t SetupVideo(AVFormatContext* input, AVStream* stream, SMediaInfo& tracks);
  int32_t SetupAudio(const AVFormatContext* input, const AVStream* stream, SMediaInfo& tracks);
  static void CopyExtradata(const AVStream* stream, SMediaInfo& tracks, uint8_t** data,
                            int32_t* size);

  ZudGeneralConfig* const mpConfig;
  IConfigEnvContext* const mpEnv;
  const char* const mTag;
  std::vector<sp<AVCodecContext>> mContexts;
};
