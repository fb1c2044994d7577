#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "media/libnetcache/general/mv_slice_unit.h"

// Slices that lie in local files. Their URLs are kLocalContentSentinel and the path.

// Fills an empty payload piece by piece; `onAllocated` is called before the first, so that a reader
// may follow. The file's size, also when less could be read; 0 when it can't be read at all.
int64_t readLocalUrl(const std::string& url, SlicePayload& payload,
                     const std::function<void()>& onAllocated);

// The whole file at once, as a second try. Empty on failure.
std::vector<uint8_t> readLocalUrlAsStream(const std::string& url);
