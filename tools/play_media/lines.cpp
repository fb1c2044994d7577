#include "tools/play_media/lines.h"

extern "C" {
#include <libavutil/md5.h>
#include <libavutil/mem.h>
}

#include <algorithm>
#include <new>

#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "media/pipeline/engine/message_items.h"

namespace {
// Layer, start, end, style, name, three margins and the effect.
constexpr int kFieldsBeforeText = 9;

std::string Quoted(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '\r') continue;
    if (c == '"' || c == '\\' || c == '\n') quoted += '\\';
    quoted += c == '\n' ? 'n' : c;
  }
  return quoted + '"';
}

// Nothing for pointers and the like, which mean nothing outside the process.
std::optional<std::string> ValueText(const AMessage& items, const char* name) {
  if (const auto value = FindInt32(items, name)) return std::to_string(*value);
  if (const auto value = FindInt64(items, name)) return std::to_string(*value);
  if (const auto value = FindFloat(items, name)) return GeneralText(*value);
  if (double value = 0; items.findDouble(name, &value)) return GeneralText(value);
  if (const auto text = FindString(items, name)) return Quoted(BlankSecrets(*text));
  return std::nullopt;
}

// Without the styles in braces. A break stays "\N".
std::string PlainText(std::string_view text) {
  std::string plain;
  bool styling = false;
  for (const char c : text) {
    if (c == '{') styling = true;
    if (!styling && c != '\r' && c != '\n') plain += c;
    if (c == '}') styling = false;
  }
  return plain;
}
}  // namespace

std::string ReportLine(const SMsg& report) {
  std::string line = "report " + std::to_string(report.code);
  for (size_t index = 0; index < report.param.countEntries(); ++index) {
    AMessage::ItemType type{};
    std::string name = report.param.getEntryNameAt(index, &type);
    const std::optional<std::string> value = ValueText(report.param, name.c_str());
    std::ranges::replace(name, ' ', '_');
    if (value) line += " " + name + "=" + *value;
  }
  return line;
}

std::string PictureLine(const FrameDescriptor& picture, FilmTime time) {
  const std::unique_ptr<AVMD5, decltype(&av_free)> sum(av_md5_alloc(), av_free);
  if (!sum) throw std::bad_alloc();
  av_md5_init(sum.get());
  for (size_t plane = 0; plane < picture.planes.size(); ++plane) {
    const auto extent = [plane](int32_t luma) { return plane == 0 ? luma : (luma + 1) / 2; };
    for (ptrdiff_t row = 0; row < extent(picture.height); ++row) {
      av_md5_update(sum.get(), picture.planes[plane] + row * picture.strides[plane],
                    extent(picture.width));
    }
  }
  uint8_t digest[16];
  av_md5_final(sum.get(), digest);
  std::string line = std::to_string(time.count()) + " ";
  for (const uint8_t byte : digest) line += AString::format("%02x", byte).c_str();
  return line;
}

std::optional<std::string> TextLine(const SMsg& report) {
  if (report.code != MSG_SUBTITLE_CONTEXT || IsSet(report.param, "subtitle header flag"))
    return std::nullopt;
  const std::string event = FindString(report.param, "subtitle context").value_or("");
  size_t text = 0;
  for (int field = 0; field < kFieldsBeforeText; ++field) {
    text = event.find(',', text) + 1;
    if (text == 0) return std::nullopt;
  }
  const int64_t start = FindInt64(report.param, "subtitle base time").value_or(0) +
                        FindInt32(report.param, "subtitle start time").value_or(0);
  const int64_t end = start + FindInt32(report.param, "subtitle duration time").value_or(0);
  return std::to_string(start) + " " + std::to_string(end) + " " + PlainText(event.substr(text));
}
