#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class Param;

// One "Style:" line of an ASS header. Fields from the first unreadable one on stay empty.
struct AssStyle {
  std::string name;
  std::string fontName;
  int32_t fontSize = 0;
  std::string primaryColour, secondaryColour, outlineColour, backColour;
  int32_t bold = 0, italic = 0, underline = 0, strikeOut = 0;
  int32_t scaleX = 0, scaleY = 0, spacing = 0, angle = 0;
  int32_t borderStyle = 0, outline = 0, shadow = 0, alignment = 0;
  int32_t marginL = 0, marginR = 0, marginV = 0, encoding = 0;
};

// What a subtitle listener gets: a track's header or one dialogue line. Lines are split as the
// latest header of the process says.
struct SubtitleData {
  void convertFromParam(const Param& param);
  void collectStyles(std::string_view header);

  bool mIsHeader = false;
  int64_t mStartTime = -1;
  int64_t mDuration = -1;
  int32_t mTrackIndex = -1;
  std::optional<std::string> mData;  // the whole line
  std::optional<std::string> mText;  // what is shown, without the line end
  std::optional<std::string> mFourthField;
  int32_t mStyleCount = 0;
  std::vector<AssStyle> mStyles;
};
