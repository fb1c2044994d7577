#pragma once

#include <cstdint>
#include <functional>
#include <span>

class CapabilityText;
class IConfigManagerCenter;

// The names under which the hardware and the software decoder of one codec are described.
struct DecoderKeys {
  int32_t codecIndex;
  const char* hardware;
  const char* software;
};

// All video or all audio decoders.
struct DecoderFamily {
  std::span<const DecoderKeys> codecs;
  // Booleans that answer for codecs without a description. Unset, only software decodes.
  const char* hardwareDefault;
  const char* softwareDefault;

  // Whether the decoder is enabled and its description `suffices`.
  bool canDecode(IConfigManagerCenter& manager, int32_t codecIndex, bool software,
                 const std::function<bool(const CapabilityText&)>& suffices) const;
};
