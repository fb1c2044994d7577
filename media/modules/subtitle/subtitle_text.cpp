#include "media/modules/subtitle/subtitle_text.h"

#include <iconv.h>
#include <uchardet/uchardet.h>

#include <algorithm>
#include <optional>

namespace {

constexpr size_t kSampleSize = 1 << 18;  // of what the encoding is guessed from
constexpr const char* kLikeliestEncoding = "GB18030";

bool IsUtf16(std::string_view text) {
  return text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF");
}

struct Converter {
  explicit Converter(const char* encoding) : handle(iconv_open("UTF-8", encoding)) {}
  ~Converter() {
    if (IsOpen()) iconv_close(handle);
  }
  bool IsOpen() const { return handle != reinterpret_cast<iconv_t>(-1); }

  const iconv_t handle;
};

// With a question mark for each byte that makes no sense. Nothing for an unknown encoding.
std::optional<std::string> Convert(std::string_view text, const char* encoding) {
  const Converter converter(encoding);
  if (!converter.IsOpen()) return std::nullopt;
  std::string result;
  char* in = const_cast<char*>(text.data());
  for (size_t left = text.size(); left > 0;) {
    char block[4096];
    char* out = block;
    size_t room = sizeof(block);
    const bool stuck =
        iconv(converter.handle, &in, &left, &out, &room) == static_cast<size_t>(-1) &&
        out == block && left > 0;
    result.append(block, out);
    if (!stuck) continue;
    result += '?';
    ++in;
    --left;
  }
  return result;
}

bool IsUtf8(std::string_view text) {
  const Converter check("UTF-8");
  char* in = const_cast<char*>(text.data());
  size_t left = text.size();
  while (left > 0) {
    char block[4096];
    char* out = block;
    size_t room = sizeof(block);
    iconv(check.handle, &in, &left, &out, &room);
    if (out == block) return false;
  }
  return true;
}

std::string GuessEncoding(std::string_view text) {
  const auto high = std::ranges::find_if(text, [](char letter) { return letter & 0x80; });
  const std::string_view sample = text.substr(high - text.begin(), kSampleSize);
  const uchardet_t detector = uchardet_new();
  uchardet_handle_data(detector, sample.data(), sample.size());
  uchardet_data_end(detector);
  const std::string encoding = uchardet_get_charset(detector);
  uchardet_delete(detector);
  return encoding.empty() ? kLikeliestEncoding : encoding;
}

std::string ToUtf8(std::string_view text) {
  if (IsUtf16(text)) return Convert(text, "UTF-16").value_or("");
  if (IsUtf8(text)) return std::string(text);
  if (auto converted = Convert(text, GuessEncoding(text).c_str())) return *std::move(converted);
  return Convert(text, kLikeliestEncoding).value_or("");
}

void UseLineFeeds(std::string& text) {
  if (text.find('\n') == text.npos) {
    std::ranges::replace(text, '\r', '\n');
  } else {
    std::erase(text, '\r');
  }
}

// FFmpeg takes a block without times for the file's end, be it a style sheet or damage.
std::string OnlyCues(std::string_view text) {
  std::string result;
  while (!text.empty()) {
    const std::string_view block = text.substr(0, text.find("\n\n"));
    if (result.empty() || block.find("-->") != block.npos) result.append(block).append("\n\n");
    text.remove_prefix(block.size());
    text.remove_prefix(std::min(text.find_first_not_of('\n'), text.size()));
  }
  return result;
}

}  // namespace

std::string ReadableSubtitleText(std::string_view file) {
  std::string text = ToUtf8(file);
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
  if (text.starts_with(kByteOrderMark)) text.erase(0, kByteOrderMark.size());
  if (!text.starts_with("WEBVTT")) return text;
  UseLineFeeds(text);
  return OnlyCues(text);
}

bool BeginsSubtitleText(std::string_view head) {
  if (head.empty() || head.starts_with("#EXTM3U")) return false;
  return IsUtf16(head) || head.find('\0') == head.npos;
}
