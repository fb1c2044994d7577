#pragma once

#include <optional>
#include <vector>

#include "media/platform/video_session.h"
#include "media/rezav/base/records.h"
#include "media/rezav/utils/bitstream.h"

constexpr const char* kVTBDecoderTag = "module_ios_vdec";

// The latest parameter sets of an H.264 or H.265 stream, one of each kind.
class ParameterSets {
 public:
  // What all sets together may take.
  static constexpr size_t kAreaSize = 2048;

  // Takes them from the extradata. ME_FAILED when a session could not decode this stream.
  int32_t Extract(const VideoCodecInfo& codec);
  // Keeps a unit of the stream if it is a parameter set. True when it was kept.
  bool SaveVPSSPSPPS(ByteSpan unit);
  // Nothing while one is missing.
  std::optional<VideoFormatDescription> Describe() const;

 private:
  using Set = std::vector<uint8_t>;

  // Null for a unit that is no parameter set.
  Set* PlaceOf(ByteSpan unit);
  bool TakeFirstRun(const std::vector<ByteSpan>& units);

  bool mbHevc = false;
  Set mVps;
  Set mSps;
  Set mPps;
};
