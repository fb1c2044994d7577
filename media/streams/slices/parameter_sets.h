#pragma once

// Slices may be coded with different parameter sets, while the decoder knows those of the first.

#include <string>

struct AVCodecParameters;
struct AVPacket;

namespace streams {

// The bytes in front of each NAL unit that tell its length; 0 unless it is H.264 or HEVC in that
// form.
int NalLengthOf(const AVCodecParameters& codec);
// The extradata's parameter sets as NAL units of a packet; empty when it is damaged.
std::string ParameterSetsOf(const AVCodecParameters& codec);
// 0 or AVERROR(ENOMEM).
int PrependToPacket(AVPacket& packet, const std::string& bytes);

}  // namespace streams
