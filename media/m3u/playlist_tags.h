#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "media/m3u/m3u_result.h"
#include "media/m3u/media_group.h"

// Readers of single tags. Each takes the whole line, answers M3U_OK or M3U_MALFORMED, and creates
// `meta` when it has something to store.
namespace m3u {

struct ByteRange {
  int64_t offset;
  int64_t length;
};

AMessage& created(sp<AMessage>& meta);

int32_t parseMetaData(std::string_view line, std::string_view key, sp<AMessage>& meta);
int32_t parseDuration(std::string_view line, sp<AMessage>& meta);
// The number behind `name` and its '=', wherever that stands in the line.
int32_t parseFileSize(std::string_view line, std::string_view name, sp<AMessage>& meta);
// A range without an offset begins at `nextOffset`.
std::optional<ByteRange> parseByteRange(std::string_view line, int64_t nextOffset);
int32_t parseCipherInfo(std::string_view line, std::string_view baseUri, sp<AMessage>& meta);
int32_t parseXMap(std::string_view line, std::string_view baseUri, AString& initSectionUrl);

// The tags of master playlists.
int32_t parseStreamInf(std::string_view line, const MediaGroups& groups, sp<AMessage>& meta);
int32_t parseMedia(std::string_view line, std::string_view baseUri, MediaGroups& groups);

}  // namespace m3u
