/*
 * Turns events, pictures and subtitles into single lines of text for the reports. Event items are
 * written by their type, and texts among them are blanked of secrets and then quoted. A picture is
 * reduced to a checksum of its visible pixels, and a subtitle to its times and its bare text.
 */
#include "tools/play_media/lines.h"

extern "C" {
#include <libavutil/md5.h>
#include <libavutil/mem.h>
}

#include <algorithm>
#include <cstdio>
#include <new>

#include "common/foundation/a_string.h"

#include "common/osal/log_text.h"
#include "common/osal/number_text.h"
#include "media/component/hal/picture_planes.h"

namespace {
// Escapes quotes, backslashes and line feeds, and drops carriage returns, so a text stays on one
// line and a quote inside it can't be taken for its end.
std::string Quoted(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '\r') continue;
    if (c == '"' || c == '\\' || c == '\n') quoted += '\\';
    quoted += c == '\n' ? 'n' : c;
  }
  return quoted + '"';
}

std::string ItemText(const Param& items, int32_t index) {
  switch (items.getType(index)) {
    case Param::kInt32:
      return std::to_string(items.getInt32(index));
    case Param::kInt64:
      return std::to_string(items.getInt64(index));
    case Param::kFloat:
      return GeneralText(items.getFloat(index));
    case Param::kDouble:
      return GeneralText(items.getDouble(index));
  }
  // Whatever is not one of the four number types is read as a string, and a null one is written as
  // empty quotes.
  const char* text = items.getString(index);
  return Quoted(BlankSecrets(text ? text : ""));
}

// Of "H:MM:SS.CC".
int64_t Milliseconds(const char* time) {
  int hours = 0, minutes = 0, seconds = 0, hundredths = 0;
  // Fields that can't be read stay 0.
  sscanf(time, "%4d:%2d:%2d.%2d", &hours, &minutes, &seconds, &hundredths);
  // For "0:01:02.50" this is 62 seconds and 50 hundredths: 62500.
  return ((hours * 60LL + minutes) * 60 + seconds) * 1000 + hundredths * 10;
}

// Without the styles in braces. A break stays "\N".
std::string PlainText(std::string_view text) {
  std::string plain;
  bool styling = false;
  for (const char c : text) {
    if (c == '{') styling = true;
    // Stands between the two checks so that both braces are left out as well. After a brace that
    // is never closed, the rest of the text is dropped.
    if (!styling && c != '\r' && c != '\n') plain += c;
    if (c == '}') styling = false;
  }
  return plain;
}
}  // namespace

std::string EventLine(int32_t event, int32_t what, int32_t extra, const Param& items) {
  std::string line = "event";
  for (const int32_t code : {event, what, extra}) line += " " + std::to_string(code);
  for (int32_t index = 0; index < items.getCount(); ++index) line += " " + ItemText(items, index);
  return line;
}

std::string PictureLine(FrameDescriptor picture, FilmTime time) {
  const std::unique_ptr<AVMD5, decltype(&av_free)> sum(av_md5_alloc(), av_free);
  if (!sum || !ToEightBits(&picture)) throw std::bad_alloc();
  av_md5_init(sum.get());
  for (size_t plane = 0; plane < picture.planes.size(); ++plane) {
    // The planes after the first have half the size, rounded up: 427 for a width of 853.
    const auto extent = [plane](int32_t luma) { return plane == 0 ? luma : (luma + 1) / 2; };
    for (ptrdiff_t row = 0; row < extent(picture.height); ++row) {
      // Goes row by row and takes just the width, so the padding up to the stride does not change
      // the sum.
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

// The times are those in the line, "Dialogue: Layer,Start,End,…": mStartTime counts from its stamp.
std::optional<std::string> TextLine(const SubtitleData& subtitle) {
  if (!subtitle.mData || !subtitle.mText) return std::nullopt;
  const std::string& line = *subtitle.mData;
  // Without a comma, npos + 1 wraps around to 0, and the time is read from the start of the line.
  const size_t start = line.find(',') + 1;
  const size_t end = line.find(',', start) + 1;
  return std::to_string(Milliseconds(&line[start])) + " " +
         std::to_string(Milliseconds(&line[end])) + " " + PlainText(*subtitle.mText);
}
