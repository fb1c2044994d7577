#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <string_view>

#include "common/osal/big_endian.h"

// What stands before the media in a downloaded film: a mark, the header's length in one byte, and
// its version in two. The rest of the header tells a reader nothing.

inline constexpr std::string_view kDownloadMark = "MV";
inline constexpr size_t kDownloadFieldsSize = 5;
inline constexpr uint64_t kDownloadVersion = 1;

// Where the media begins. Nothing when the file that begins so has no such header.
inline std::optional<uint8_t> DownloadHeaderLength(
    std::span<const uint8_t, kDownloadFieldsSize> head) {
  const bool isDownload =
      std::ranges::equal(head.first<2>(), kDownloadMark) && GetBE(&head[3], 2) == kDownloadVersion;
  return isDownload ? std::optional(head[2]) : std::nullopt;
}

inline void PutDownloadFields(std::span<uint8_t, kDownloadFieldsSize> head, uint8_t length) {
  std::ranges::copy(kDownloadMark, head.begin());
  head[2] = length;
  PutBE(&head[3], 2, kDownloadVersion);
}
