#pragma once

#include <vector>

#include "media/rezav/base/records.h"

class CModuleSourcer;
class IConfigEnvContext;
class ZudGeneralConfig;
struct AVFormatContext;
struct AVStream;

// Finds the streams of an opened input that can be played, and describes them to the decoders. It
// has to live as long as they use the descriptions.
class StreamCatalog {
 public:
  StreamCatalog(CModuleSourcer* sourcer, ZudGeneralConfig* config, const char* tag);

  // Adds each playable stream of this type to the sourcer's tracks and media info. Returns the
  // index of the first, or -1.
  int32_t FindMediaStream(AVFormatContext* input, MediaType type);

 private:
  bool HasCodecParams(AVStream* stream) const;
  bool HasSoundParams(const AVStream* stream) const;
  bool ReadHevcSize(AVStream* stream) const;
  // ME_NO_MODULE for what this machine doesn't play, ME_MALFORMED for what is unknown.
  int32_t SetupVideo(AVFormatContext* input, AVStream* stream);
  int32_t SetupAudio(const AVFormatContext* input, const AVStream* stream);
  void CopyExtradata(const AVStream* stream, uint8_t** data, int32_t* size) const;

  CModuleSourcer* const mpSourcer;
  ZudGeneralConfig* const mpConfig;
  IConfigEnvContext* const mpEnv;
  const char* const mTag;
  std::vector<sp<AVCodecContext>> mContexts;
};
