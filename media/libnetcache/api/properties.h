#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "media/libnetcache/tools/mv_message.h"

// The player's numbered properties that concern the cache. A number is the digits that the value
// begins with: it has no sign.

constexpr int32_t kSwitchToCdnProperty = 84;
// This one is no setting: it goes to the preload manager.
constexpr int32_t kPreloadTaskNumProperty = 482;

// The change to the cache's settings. Nothing for an unknown key, or when a number is needed.
std::optional<MVMessage> SettingOfProperty(int32_t key, std::string_view value);
int32_t PreloadTaskNumOf(std::string_view value);
