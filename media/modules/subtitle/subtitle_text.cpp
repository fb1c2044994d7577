/*
 * Turns a subtitle file's bytes into UTF-8 that FFmpeg can read. GuessEncoding picks an encoding
 * from the byte order mark, from whether the bytes make sense as UTF-8, or from uchardet; Convert
 * then runs iconv and puts a question mark for each byte it can't use. WebVTT is cut down further
 * to its header and cues. BeginsSubtitleText is a separate test on the first bytes.
 */
#include "media/modules/subtitle/subtitle_text.h"

#include <iconv.h>
#include <uchardet/uchardet.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "common/osal/ascii_text.h"

namespace {

constexpr size_t kSampleSize = 1 << 18;  // of what the encoding is guessed from
constexpr size_t kFewForDetector = 16;   // bytes beyond ASCII
constexpr const char* kLikeliestEncoding = "GB18030";

struct Converter {
  explicit Converter(const char* encoding) : handle(iconv_open("UTF-8", encoding)) {}
  ~Converter() {
    if (IsOpen()) iconv_close(handle);
  }
  bool IsOpen() const { return handle != reinterpret_cast<iconv_t>(-1); }

  const iconv_t handle;
};

struct Converted {
  std::string text;
  size_t senseless = 0;  // bytes, each replaced by a question mark
};

// Nothing for an unknown encoding.
std::optional<Converted> Convert(std::string_view text, const char* encoding) {
  const Converter converter(encoding);
  if (!converter.IsOpen()) return std::nullopt;
  Converted result;
  char* in = const_cast<char*>(text.data());
  for (size_t left = text.size(); left > 0;) {
    char block[4096];
    char* out = block;
    size_t room = sizeof(block);
    const bool failed = iconv(converter.handle, &in, &left, &out, &room) == static_cast<size_t>(-1);
    result.text.append(block, out);
    // A call that wrote something is repeated, as it may only have filled the block. If nothing
    // came out, the next byte is at fault: from UTF-8, "a", 0xFF, "b" gives "a?b".
    if (!failed || out != block || left == 0) continue;
    result.text += '?';
    ++result.senseless;
    ++in;
    --left;
  }
  return result;
}

bool IsHigh(char letter) { return letter & 0x80; }

bool IsUtf16(std::string_view text) {
  return text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF");
}

// Accented letters stand among plain ones, Chinese characters are pairs that don't.
bool LooksChinese(std::string_view text) {
  const auto isPlainLetter = [&](size_t at) {
    return at < text.size() && (text[at] | 0x20) >= 'a' && (text[at] | 0x20) <= 'z';
  };
  for (size_t at = 0; at < text.size(); ++at) {
    if (!IsHigh(text[at])) continue;
    const size_t begin = at;
    while (at < text.size() && IsHigh(text[at])) ++at;
    // A text starting with a high byte makes begin - 1 wrap to the largest size_t, which
    // isPlainLetter rejects as out of range.
    if ((at - begin) % 2 != 0 || isPlainLetter(begin - 1) || isPlainLetter(at)) return false;
  }
  return true;
}

// The detector names the ISO encoding also where Windows has put quotation marks and more in place
// of its control characters.
std::string AsOnWindows(const std::string& encoding) {
  constexpr std::pair<std::string_view, const char*> kCounterparts[] = {
      {"ISO-8859-1", "WINDOWS-1252"},
      {"ISO-8859-2", "WINDOWS-1250"},
      {"ISO-8859-9", "WINDOWS-1254"},
      {"ISO-8859-13", "WINDOWS-1257"}};
  const auto found =
      std::ranges::find(kCounterparts, encoding, [](auto& pair) { return pair.first; });
  return found == std::end(kCounterparts) ? encoding : found->second;
}

bool HoldsControls(std::string_view text) {
  // True for 0x80 to 0x9F, controls in ISO but mostly printed signs on Windows: 0x93 qualifies,
  // 0xE9 doesn't.
  return std::ranges::any_of(text, [](char letter) { return (letter & 0xE0) == 0x80; });
}

std::string GuessEncoding(std::string_view text) {
  if (IsUtf16(text)) return "UTF-16";
  const auto first = std::ranges::find_if(text, IsHigh);
  // Starts at the first high byte, since the ASCII before it tells nothing. Pure ASCII leaves an
  // empty sample, and 0 <= 0 below makes it UTF-8.
  const std::string_view sample = text.substr(first - text.begin(), kSampleSize);
  // A few damaged letters don't make it another encoding.
  const size_t high = std::ranges::count_if(sample, IsHigh);
  // Up to a tenth may be senseless: 20 bad bytes among 200 high ones still pass, 21 don't.
  if (Convert(sample, "UTF-8")->senseless * 10 <= high) return "UTF-8";
  if (high < kFewForDetector && LooksChinese(sample)) return kLikeliestEncoding;

  const uchardet_t detector = uchardet_new();
  uchardet_handle_data(detector, sample.data(), sample.size());
  uchardet_data_end(detector);
  const std::string encoding = uchardet_get_charset(detector);
  uchardet_delete(detector);
  if (encoding.empty()) return kLikeliestEncoding;
  return HoldsControls(sample) ? AsOnWindows(encoding) : encoding;
}

std::string ToUtf8(std::string_view text) {
  std::optional<Converted> result = Convert(text, GuessEncoding(text).c_str());
  // iconv may not know the name that the detector gave.
  if (!result) result = Convert(text, kLikeliestEncoding);
  return std::move(result->text);
}

void UseLineFeeds(std::string& text) {
  if (text.find('\n') == text.npos) {
    // Carriage returns alone end the lines here; otherwise they are dropped. OnlyCues needs this
    // to find blank lines.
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
    // The first block is kept even without a time line, for it holds the WEBVTT header.
    if (result.empty() || block.find("-->") != block.npos) result.append(block).append("\n\n");
    text.remove_prefix(block.size());
    text.remove_prefix(std::min(text.find_first_not_of('\n'), text.size()));
  }
  return result;
}

}  // namespace

std::string ReadableSubtitleText(std::string_view file) {
  std::string text(WithoutByteOrderMark(ToUtf8(file)));
  if (!text.starts_with("WEBVTT")) return text;
  UseLineFeeds(text);
  return OnlyCues(text);
}

bool BeginsSubtitleText(std::string_view head) {
  if (head.empty() || WithoutByteOrderMark(head).starts_with("#EXTM3U")) return false;
  // UTF-16 is full of zero bytes; in anything else one marks a file that isn't text.
  return IsUtf16(head) || head.find('\0') == head.npos;
}
