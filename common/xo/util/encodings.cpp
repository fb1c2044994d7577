#include "common/xo/util/encodings.h"

#include <cryptopp/base64.h>

#include <algorithm>
#include <cstdint>
#include <optional>

#include "common/osal/hex_text.h"

namespace xo::utils {
namespace {

template <class Coder, class... Options>
std::string Convert(std::string_view in, Options... options) {
  std::string out;
  Coder coder(new CryptoPP::StringSink(out), options...);  // owns the sink
  coder.Put(reinterpret_cast<const CryptoPP::byte*>(in.data()), in.size());
  coder.MessageEnd();
  return out;
}

std::string Encode(std::string_view bytes) {
  return Convert<CryptoPP::Base64Encoder>(bytes, /*insertLineBreaks=*/false);
}

std::string Decode(std::string_view text) { return Convert<CryptoPP::Base64Decoder>(text); }

}  // namespace

std::string base64_encode(const unsigned char* data, unsigned len) {
  return Encode({reinterpret_cast<const char*>(data), len});
}

std::string base64_decode(const std::string& text) {
  return Decode(std::string_view(text).substr(0, text.find_first_not_of(base64_chars)));
}

std::string base64encode(const std::string& data, bool line_breaks) {
  if (!line_breaks) return Encode(data);
  constexpr size_t kBreakFrom = 76;
  constexpr size_t kLineBytes = 78;  // whole groups of three
  std::string text;
  for (size_t at = 0; at < data.size(); at += kLineBytes) {
    const std::string_view bytes = std::string_view(data).substr(at, kLineBytes);
    std::string line = Encode(bytes);
    if (bytes.size() >= kBreakFrom) line.insert(line.find_last_not_of('=') + 1, "\r\n");
    text += line;
  }
  return text;
}

std::vector<char> base64encode(const std::vector<char>& data, bool line_breaks) {
  const std::string text = base64encode(std::string(data.begin(), data.end()), line_breaks);
  return {text.begin(), text.end()};
}

std::string base64decode(const std::string& text) {
  const size_t padding = text.find('=');
  std::string letters = text.substr(0, padding);
  std::erase_if(letters, [](char c) { return alphabet_.find(c) == alphabet_.npos; });
  const size_t pending = letters.size() % 4;
  if (pending == 1 || (pending != 0 && padding == text.npos)) return {};
  return Decode(letters);
}

std::string decode_base64(char* text) {
  if (!text) return {};
  std::string bytes = base64decode(text);
  std::ranges::copy(bytes, text);
  return bytes;
}

int getbase64character(const char& index) {
  const auto at = static_cast<uint8_t>(index);
  if (at < base64_chars.size()) return base64_chars[at];
  return at == base64_chars.size() ? '=' : 0;
}

std::string urlencode(const std::string& text, const bool& keep_period) {
  return PercentEncoded(text, keep_period ? "-_." : "-_");
}

std::string urldecode(const std::string& text, bool plus_as_space) {
  std::string spaced = text;
  if (plus_as_space) std::ranges::replace(spaced, '+', ' ');
  return PercentDecoded(spaced);
}

std::string to_hex_string(const char* data, int len) {
  return data && len > 0 ? HexText(std::string_view(data, len)) : "";
}

int from_hex_string(std::string_view text, char* out, size_t out_len) {
  const size_t count = text.size() / 2;
  if (text.size() % 2 != 0 || count > out_len) return -1;
  for (size_t i = 0; i < count; ++i) {
    const std::optional<char> byte = HexByte(text.substr(2 * i));
    if (!byte) return -1;
    out[i] = *byte;
  }
  return static_cast<int>(count);
}

int from_hex_string(const char* text, char* out, size_t out_len) {
  return from_hex_string(std::string_view(text ? text : ""), out, out_len);
}

}  // namespace xo::utils
