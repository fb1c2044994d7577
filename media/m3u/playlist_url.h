#pragma once

#include <string_view>

#include "common/foundation/a_string.h"

// The base URI of playlists that were read locally or handed over in memory. A URL that begins with
// it names a local file: the rest is the path. No server can have this name.
constexpr char kLocalContentSentinel[] = "http://m.invalid";
constexpr size_t kLocalContentSentinelLength = sizeof(kLocalContentSentinel) - 1;
static_assert(kLocalContentSentinelLength == 16);

// Without regard to case.
bool hasLocalContentSentinel(std::string_view url);

// Resolves a playlist's `url` against an http, https, file or m3u8 base, whose query is dropped.
// False, with `out` empty, for another base, and when a playlist from the network names a local
// file.
bool makeAbsoluteUrl(std::string_view base, std::string_view url, AString* out);

std::string_view withoutQuery(std::string_view url);
