#pragma once

#include <cstdint>

#include "media/configcenter/manager/capability.h"

// Can the hardware, or the software, decode this sound? A limit of 0 asks for nothing.
class CAudioDecoderCapability : public ICapability {
 public:
  bool Query(IConfigManagerCenter& manager, void* argument) override;

  int32_t codecIndex = -1;
  bool software = false;
  int32_t enable = 0;
  int32_t samplerate = 0;
  int32_t channel = 0;
  int32_t bitrate = 0;
};
