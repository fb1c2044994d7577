#include "daemon/merge/encrypt_header.h"

#include "common/osal/download_header.h"

namespace mxget {

int32_t encrypt_v1(std::vector<uint8_t>& header, uint32_t parameter) {
  header.assign(kEncryptHeaderSize, 0);
  PutDownloadFields(std::span(header).first<kDownloadFieldsSize>(), kEncryptHeaderSize);
  header[15] = static_cast<uint8_t>(parameter);
  // Fixed values of the format, which no reader looks at.
  for (const size_t offset : {11, 14, 24, 25, 26, 27}) header[offset] = 1;
  header[33] = 2;
  return kEncryptHeaderSize;
}

bool write_encrypt_file_header(output_file& file, uint32_t parameter) {
  std::vector<uint8_t> header;
  encrypt_v1(header, parameter);
  return file.write(header.data(), header.size()) == header.size() && file.flush();
}

}  // namespace mxget
