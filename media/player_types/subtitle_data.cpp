/*
 * Turns the parameters of a subtitle message into a SubtitleData. A header message yields the
 * styles and the number of commas that stand before a line's text; a dialogue message is then cut
 * by that number. The number lives in one atomic, so a header has to be converted before the lines
 * it describes, even if another object converts them.
 */
#include "media/player_types/subtitle_data.h"

#include <algorithm>
#include <atomic>
#include <cstdio>

#include "media/player_types/param.h"
#include "media/player_types/player_log.h"

namespace {

constexpr int32_t kDefaultTextDelimiter = 13;
constexpr size_t npos = std::string_view::npos;

// Commas before the text of a line.
std::atomic<int32_t> textDelimiter = kDefaultTextDelimiter;

PlayerLog Log() { return PlayerLog::OfThread(kNoTag); }

// The last field named by the Format line is taken as the text, so its commas are the ones to
// skip: "Format: Start, End, Text" gives 2. Without "[Events]" the inner find returns npos, the
// outer search from there finds nothing, and the default applies.
int32_t CountTextDelimiters(std::string_view header) {
  const size_t format = header.find("Format", header.find("[Events]"));
  if (format == npos) return kDefaultTextDelimiter;
  const std::string_view line = header.substr(format, header.find('\n', format) - format);
  return static_cast<int32_t>(std::ranges::count(line, ','));
}

// Cuts at the first commas only, so those inside the text survive: "a,b,c,d" with 2 gives "c,d". A
// line with too few commas gives nullopt, not an empty string.
std::optional<std::string> AfterCommas(std::string_view line, int32_t commas) {
  for (; commas > 0; --commas) {
    const size_t comma = line.find(',');
    if (comma == npos) return std::nullopt;
    line.remove_prefix(comma + 1);
  }
  return std::string(line);
}

std::optional<std::string> FourthField(std::string_view line) {
  const auto rest = AfterCommas(line, 3);
  // A comma must follow the field too: "a,b,c,d,e" gives "d", but "a,b,c,d" gives nothing.
  if (!rest || rest->find(',') == npos) return std::nullopt;
  return rest->substr(0, rest->find(','));
}

AssStyle ParseStyle(const std::string& line) {
  AssStyle s;
  char name[32] = "", font[128] = "", colours[4][11] = {};
  // Each width is one less than its buffer, which leaves room for the terminating zero. A %[ needs
  // at least one character, so an empty field ends the scan.
  sscanf(line.c_str(),
         "Style: %31[^,],%127[^,],%d,%10[^,],%10[^,],%10[^,],%10[^,],"
         "%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d",
         name, font, &s.fontSize, colours[0], colours[1], colours[2], colours[3], &s.bold,
         &s.italic, &s.underline, &s.strikeOut, &s.scaleX, &s.scaleY, &s.spacing, &s.angle,
         &s.borderStyle, &s.outline, &s.shadow, &s.alignment, &s.marginL, &s.marginR, &s.marginV,
         &s.encoding);
  s.name = name;
  s.fontName = font;
  s.primaryColour = colours[0];
  s.secondaryColour = colours[1];
  s.outlineColour = colours[2];
  s.backColour = colours[3];
  return s;
}

}  // namespace

void SubtitleData::convertFromParam(const Param& param) {
  mIsHeader = param.getInt32(0) != 0;
  mTrackIndex = param.getInt32(1);
  mStartTime = param.getInt64(2);
  mDuration = param.getInt64(3);
  const int32_t length = param.getInt32(4);
  const char* text = param.getString(5);

  if (mIsHeader) {
    Log().verbose("Collect Subtitle Header foramt.");
    // A negative length gives an empty header, and one beyond the text gives the whole text.
    const std::string header = std::string(text ? text : "").substr(0, std::max(length, 0));
    textDelimiter = CountTextDelimiters(header);
    Log().verbose("len(%d), subtitleformat:[%s], textDelimiter(%d)", length, header.c_str(),
                  textDelimiter.load());
    collectStyles(header);
    return;
  }
  Log().verbose("SubtitleData convertFromParam");
  if (!text) return;
  mData = text;
  std::string_view line = text;
  while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);
  mText = AfterCommas(line, textDelimiter);
  mFourthField = FourthField(text);
  Log().verbose("mData:[%s],   mText:[%s]", text, mText ? mText->c_str() : "(null)");
}

void SubtitleData::collectStyles(std::string_view header) {
  const size_t section = header.find("Styles]");
  const size_t first = header.find("Style: ", section);
  const size_t events = header.find("\n[Events]", section);
  // A missing "Styles]" leaves first at npos too. A missing "[Events]" is fine: the length below
  // becomes huge and substr cuts it to the end. Returning here keeps the styles collected before.
  if (first == npos || events < first) return;

  mStyles.clear();
  for (std::string_view rest = header.substr(first, events - first); !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    // The last line may have no '\n' to skip, hence the min.
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    if (line.empty()) continue;
    if (!line.starts_with("Style:")) break;
    mStyles.push_back(ParseStyle(std::string(line)));
  }
  mStyleCount = static_cast<int32_t>(mStyles.size());
}
