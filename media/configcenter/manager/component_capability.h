#pragma once

#include <cstdint>
#include <string>

#include "media/configcenter/manager/capability.h"

// Is this optional component configured, and how? The caller sets `id`; a query that succeeds
// fills in what the configuration says and leaves the other fields as they are.
class CComponentCapability : public ICapability {
 public:
  static constexpr int32_t kSurround = 1;
  static constexpr int32_t kScreenshot = 3;

  enum Type : int32_t { kUnset, kVideo, kAudio };

  bool Query(IConfigManagerCenter& manager, void* argument) override;

  int32_t id = 0;
  int32_t enable = 0;
  Type type = kUnset;
  int32_t index = 0;
  std::string displayName;
  std::string param;
};
