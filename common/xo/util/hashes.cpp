#include "common/xo/util/hashes.h"

#include <zlib.h>

#include <array>
#include <span>

#include "common/osal/number_text.h"
#include "common/osal/service_settings.h"
#include "common/xo/util/encodings.h"

namespace xo {
namespace {

constexpr auto kCastagnoli = [] {
  constexpr uint32_t kReflectedPolynomial = 0x82F63B78;
  std::array<uint32_t, 256> table{};
  for (uint32_t byte = 0; byte < table.size(); ++byte) {
    uint32_t crc = byte;
    for (int bit = 0; bit < 8; ++bit) crc = (crc >> 1) ^ (crc & 1 ? kReflectedPolynomial : 0);
    table[byte] = crc;
  }
  return table;
}();

uint32_t DecodeId(const std::string& base64) {
  return static_cast<uint32_t>(LeadingInteger(utils::base64_decode(base64)) >> 2);
}

}  // namespace

uint32_t utils::crc32c_le(uint32_t crc, const void* data, size_t len) {
  for (const uint8_t byte : std::span(static_cast<const uint8_t*>(data), len)) {
    crc = (crc >> 8) ^ kCastagnoli[(crc ^ byte) & 0xFF];
  }
  return crc;
}

uint32_t utils::crc32c_another(const void* data, size_t len) {
  return static_cast<uint32_t>(crc32_z(0, static_cast<const Bytef*>(data), len));
}

uint32_t ELFHash(const char* text) {
  uint32_t hash = 0;
  for (; *text; ++text) {
    hash = (hash << 4) + static_cast<signed char>(*text);
    const uint32_t top = hash & 0xF0000000;
    hash = (hash ^ (top >> 24)) & ~top;
  }
  return hash;
}

uint32_t video_url_to_id(const std::string& url) {
  constexpr size_t kIdLength = 12;
  const ServiceAddress pages = AddressOf(services::kVideoPage);
  if (!pages) return 0;
  const std::string lead = pages.base.substr(pages.base.find("://") + 3) + "/v_page/id_X";
  const size_t at = url.find(lead);
  if (at == url.npos) return 0;
  const std::string id = url.substr(at + lead.size(), kIdLength);
  return id.size() == kIdLength ? DecodeId(id) : 0;
}

uint32_t video_id_to_id(const std::string& id) {
  return id.starts_with('X') ? DecodeId(id.substr(1)) : ELFHash(id.c_str());
}

}  // namespace xo
