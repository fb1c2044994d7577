#include "common/xo/util/unicode.h"

#include <cstdint>
#include <cwchar>
#include <string_view>

namespace xo::utils {
namespace {

// By the length of a sequence: the marks of its first byte, and that byte's share of the code.
constexpr uint8_t kLeadMarks[] = {0, 0x00, 0xC0, 0xE0, 0xF0};
constexpr uint8_t kLeadBits[] = {0, 0x7F, 0x1F, 0x0F, 0x07};

// Empty for what four bytes cannot hold.
std::string Encode(wchar_t character) {
  auto code = static_cast<uint32_t>(character);
  if (code > 0x1FFFFF) return {};
  const size_t length = code < 0x80 ? 1 : code < 0x800 ? 2 : code <= 0xFFFF ? 3 : 4;
  std::string bytes(length, '\0');
  for (size_t i = length - 1; i > 0; --i, code >>= 6) {
    bytes[i] = static_cast<char>(0x80 | (code & 0x3F));
  }
  bytes[0] = static_cast<char>(kLeadMarks[length] | code);
  return bytes;
}

std::wstring Decode(std::string_view bytes) {
  std::wstring text;
  while (!bytes.empty()) {
    const auto lead = static_cast<uint8_t>(bytes[0]);
    const size_t length = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    if (length > bytes.size()) break;
    wchar_t code = lead & kLeadBits[length];
    for (const char next : bytes.substr(1, length - 1)) code = code << 6 | (next & 0x3F);
    text += code;
    bytes.remove_prefix(length);
  }
  return text;
}

}  // namespace

int uni_to_u8(const wchar_t* text, int count, char* buf, int buf_len) {
  if (!text || buf_len < 0 || (!buf && buf_len > 0)) return 0;
  if (static_cast<const void*>(text) == buf) return 0;
  int used = 0;
  for (const wchar_t character : std::wstring_view(text, count < 0 ? wcslen(text) + 1 : count)) {
    const std::string bytes = Encode(character);
    const auto length = static_cast<int>(bytes.size());
    if (buf_len > 0) {
      if (length > buf_len - used) break;
      bytes.copy(buf + used, length);
    }
    used += length;
  }
  return used;
}

int u8_to_uni(wchar_t* out, const char* data, int len) {
  const size_t size = len > 0 ? len : 0;
  return utf8_to_unicode(data, size, out, size + 1);
}

int utf8_to_unicode(const char* data, size_t len, wchar_t* out, size_t out_len) {
  if (!out || out_len == 0) return 0;
  const size_t written = Decode({data, len}).copy(out, out_len - 1);
  out[written] = 0;
  return static_cast<int>(written);
}

int utf8_to_unicode(const std::string& in, std::wstring& out) {
  const std::wstring text = Decode(in);
  if (text.empty() && !in.empty()) return -1;
  out = text.c_str();
  return 0;
}

std::wstring utf8_to_unicode(const std::string& in) {
  std::wstring out;
  utf8_to_unicode(in, out);
  return out;
}

int unicode_to_utf8(const wchar_t* text, size_t count, char* buf, size_t buf_len) {
  return uni_to_u8(text, static_cast<int>(count), buf, static_cast<int>(buf_len));
}

int unicode_to_utf8(const std::wstring& in, std::string& out) {
  std::string bytes;
  for (const wchar_t character : in) bytes += Encode(character);
  if (bytes.empty() && !in.empty()) return -1;
  out = bytes.c_str();
  return 0;
}

std::string unicode_to_utf8(const std::wstring& in) {
  std::string out;
  unicode_to_utf8(in, out);
  return out;
}

}  // namespace xo::utils
