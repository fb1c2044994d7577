#include "common/xo/util/support_helpers.h"

#define ZLIB_CONST
#include <regex.h>
#include <sys/utsname.h>
#include <syslog.h>
#include <zlib.h>

#include <climits>

#include "common/osal/product_folders.h"
#include "common/xo/util/encodings.h"
#include "common/xo/util/files.h"

namespace {

// Returns zlib's code.
int Gzip(std::string_view data, std::string& out) {
  constexpr int kGzipContainer = 16;
  constexpr int kMemoryLevel = 8;
  if (data.empty() || data.size() > INT_MAX) return Z_DATA_ERROR;
  z_stream stream{};
  int code = deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, MAX_WBITS + kGzipContainer,
                          kMemoryLevel, Z_DEFAULT_STRATEGY);
  if (code != Z_OK) return code;
  out.resize(deflateBound(&stream, data.size()));
  stream.next_in = reinterpret_cast<const Bytef*>(data.data());
  stream.avail_in = static_cast<uInt>(data.size());
  stream.next_out = reinterpret_cast<Bytef*>(out.data());
  stream.avail_out = static_cast<uInt>(out.size());
  code = deflate(&stream, Z_FINISH);
  out.resize(stream.total_out);
  deflateEnd(&stream);
  return code;
}

}  // namespace

std::optional<std::string> GZipUtil::compressData(std::string_view data) {
  std::string packed;
  const int code = Gzip(data, packed);
  if (code == Z_STREAM_END) return packed;
  syslog(LOG_ERR, "compressData: zlib error \"%s\"", zError(code));
  return std::nullopt;
}

std::string Base64::encode(std::string_view data) {
  return xo::utils::base64encode(std::string(data), /*line_breaks=*/false);
}

std::string SystemInfor::sysVersion() {
  utsname system{};
  uname(&system);
  return versionIn(system.release);
}

std::optional<uint64_t> SystemInfor::fileSystemFreeSpace() {
  std::filesystem::space_info space;
  if (!xo::utils::filesystem_space(FolderPath(ProductFolder::kWorking), space)) return {};
  return space.available;
}

std::optional<uint64_t> SystemInfor::fileSystemSpace() {
  std::filesystem::space_info space;
  if (!xo::utils::filesystem_space(FolderPath(ProductFolder::kWorking), space)) return {};
  return space.capacity;
}

std::string SystemInfor::versionIn(const std::string& text) {
  for (const char* form : {"[0-9]+[.][0-9]+[.][0-9]+", "[0-9]+[.][0-9]+"}) {
    regex_t pattern;
    if (regcomp(&pattern, form, REG_EXTENDED) != 0) continue;
    regmatch_t match{};
    const bool found = regexec(&pattern, text.c_str(), 1, &match, 0) == 0;
    regfree(&pattern);
    if (found) return text.substr(match.rm_so, match.rm_eo - match.rm_so);
  }
  return "0.0.0";
}
