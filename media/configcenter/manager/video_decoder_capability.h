#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "media/configcenter/manager/capability.h"
#include "media/configcenter/manager/config_manager_center_interface.h"

// Can the hardware, or the software, decode this video? A limit of 0 asks for nothing.
class CVideoDecoderCapability : public ICapability {
 public:
  bool Query(IConfigManagerCenter& manager, void* argument) override;

  int32_t codecIndex = -1;
  int32_t enable = 0;
  bool software = false;
  int32_t width = 0;
  int32_t height = 0;
  int32_t framerate = 0;
  int32_t bitrate = 0;
  int32_t profile = 0;
  int32_t level = 0;
};

bool isVideoDecoderKey(std::string_view name);
// Whether the text enables a decoder and gives its size.
bool isUsableVideoCapability(std::string_view text);

struct MergedVideoCapability {
  ConfigError refusal = kConfigOk;
  std::string text{};  // empty when refused
};
// `update` must say "enable"; the limits that it leaves out are taken from `stored`.
MergedVideoCapability mergeVideoCapability(std::string_view stored, std::string_view update);
