#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace xo::utils {

/// Continues a CRC-32C, with no inversion at either end.
uint32_t crc32c_le(uint32_t crc, const void* data, size_t len);
/// Despite its name the common CRC-32, as in zlib.
uint32_t crc32c_another(const void* data, size_t len);

}  // namespace xo::utils

namespace xo {

uint32_t ELFHash(const char* text);

/// The number of the video whose page this is; 0 for any other URL.
uint32_t video_url_to_id(const std::string& url);
/// An id that is no "X" with a number in Base64 is hashed.
uint32_t video_id_to_id(const std::string& id);

}  // namespace xo
