#pragma once

// FFmpeg's subtitle record as it travels from the decoder to the consumer. Its ASS text is either
// the script's header or one line "Dialogue: Layer,Start,End,Style,...,Text" ended by CR LF.

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <string_view>
#include <vector>

#include "common/foundation/a_message.h"

// All zero; null when memory is short.
AVSubtitle* avsubtitle_alloc();
// Frees the record with all it holds, and clears the slot. Takes null, and an empty slot.
void avsubtitle_freep(AVSubtitle** slot);

// What the places of drawn subtitles count on. It comes as the extra of their buffer.
struct SubtitleCanvas {
  int32_t width = 0;
  int32_t height = 0;
};

// Both are null when memory is short.
sp<AVSubtitle> NewSubtitle();
sp<AVSubtitle> NewSubtitleWithText(std::string_view text);

// FFmpeg's decoders write "ReadOrder,Layer,Style,...": makes dialogue lines of that.
void ConvertToDialogueLines(AVSubtitle& subtitle, int64_t timeMs);
// Of the first rectangle; null for a subtitle without one, such as a bitmap.
const char* AssTextOf(const AVSubtitle* subtitle);
// The drawn rectangles on their canvas: red, green, blue, straight alpha. Empty without any.
std::vector<uint8_t> PixelsOf(const AVSubtitle& subtitle, const SubtitleCanvas& canvas);
// What follows that many commas; nothing when there are fewer.
std::string_view SkipFields(std::string_view line, int fields);
