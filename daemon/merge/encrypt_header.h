#pragma once

#include <cstdint>
#include <vector>

#include "daemon/merge/media_files.h"

namespace mxget {

// A finished download is this header and then the media, unchanged. Readers know it by what
// common/osal/download_header.h tells of it.
inline constexpr int32_t kEncryptHeaderSize = 34;
inline constexpr uint32_t kFlvMediaKind = 101;
inline constexpr uint32_t kMp4MediaKind = 102;

// Makes the header, with the parameter's low byte as byte 15, and returns its length.
int32_t encrypt_v1(std::vector<uint8_t>& header, uint32_t parameter);

// True only when the whole header has reached the file.
bool write_encrypt_file_header(output_file& file, uint32_t parameter);

}  // namespace mxget
