#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/foundation/a_string.h"

// The base URI of playlists that were read locally or handed over in memory. A URL that begins with
// it names a local file: the rest is the path. No server can have this name.
constexpr char kLocalContentSentinel[] = "http://m.invalid";
constexpr size_t kLocalContentSentinelLength = sizeof(kLocalContentSentinel) - 1;
static_assert(kLocalContentSentinelLength == 16);

// How many bytes a playlist's addresses may take together. Each holds the base, so that a short
// text can name gigabytes.
constexpr size_t kLargestAddresses = 128 << 20;

// Without regard to case.
bool hasLocalContentSentinel(std::string_view url);
// The file that such a URL names. Empty for a named pipe or a device, which might never end.
std::string localPathOf(std::string_view url);

// As a browser follows a link; the base may be a path too.
std::string resolveUrl(std::string_view base, std::string_view reference);
// The same for a playlist's `url` against an http, https, file or m3u8 base. False, with `out`
// empty, for another base, and when a playlist from the network names a local file.
bool makeAbsoluteUrl(std::string_view base, std::string_view url, AString* out);

std::string_view withoutQuery(std::string_view url);

// Which of the URLs names the same file, on whatever server and with whatever query. Nothing when
// none does, or several.
std::optional<size_t> indexOfSameFile(std::string_view url, const std::vector<std::string>& urls);
