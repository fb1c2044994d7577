/*
 * Creates, rewrites and reads FFmpeg's subtitle records. Records from NewSubtitle free themselves
 * with all they hold, which also covers one that is only half built. ConvertToDialogueLines turns
 * the decoder's text into timed script lines, and PixelsOf paints bitmap rectangles through their
 * palettes onto one canvas.
 */
#include "media/modules/subtitle/decoded_subtitle.h"

#include <algorithm>
#include <span>

namespace {
AString AssTime(int64_t ms) {
  // ASS counts hundredths: 3723456 ms becomes 372345 and then 1:02:03.45. Times before 0 become 0.
  const int64_t hundredths = std::max<int64_t>(ms, 0) / 10;
  return AString::format("%ld:%02ld:%02ld.%02ld", hundredths / 360000, hundredths / 6000 % 60,
                         hundredths / 100 % 60, hundredths % 100);
}
}  // namespace

AVSubtitle* avsubtitle_alloc() { return static_cast<AVSubtitle*>(av_mallocz(sizeof(AVSubtitle))); }

void avsubtitle_freep(AVSubtitle** slot) {
  if (!slot || !*slot) return;
  // Frees only what the record holds; the record itself goes with the next call.
  avsubtitle_free(*slot);
  av_freep(slot);
}

sp<AVSubtitle> NewSubtitle() {
  return {avsubtitle_alloc(), [](AVSubtitle* subtitle) { avsubtitle_freep(&subtitle); }};
}

sp<AVSubtitle> NewSubtitleWithText(std::string_view text) {
  const sp<AVSubtitle> subtitle = NewSubtitle();
  if (!subtitle) return nullptr;
  subtitle->rects = static_cast<AVSubtitleRect**>(av_mallocz(sizeof(AVSubtitleRect*)));
  if (!subtitle->rects) return nullptr;
  AVSubtitleRect*& rect = subtitle->rects[0];
  rect = static_cast<AVSubtitleRect*>(av_mallocz(sizeof(AVSubtitleRect)));
  if (!rect) return nullptr;
  // Set only once the rectangle exists, because avsubtitle_free follows as many pointers as this
  // says.
  subtitle->num_rects = 1;
  subtitle->format = 1;  // text
  rect->type = SUBTITLE_ASS;
  rect->ass = av_strndup(text.data(), text.size());
  return rect->ass ? subtitle : nullptr;
}

std::string_view SkipFields(std::string_view line, int fields) {
  for (; fields > 0; --fields) {
    const size_t comma = line.find(',');
    if (comma == line.npos) return {};
    line.remove_prefix(comma + 1);
  }
  return line;
}

// At 1000 ms, with display times 0 and 1500, "0,2,Default,,0,0,0,,Hi" becomes "Dialogue:
// 2,0:00:01.00,0:00:02.50,Default,,0,0,0,,Hi". Once per record only: a second pass would take the
// finished line for the decoder's form and cut it wrongly.
void ConvertToDialogueLines(AVSubtitle& subtitle, int64_t timeMs) {
  for (AVSubtitleRect* rect : std::span(subtitle.rects, subtitle.num_rects)) {
    if (!rect->ass) continue;
    const std::string_view fromLayer = SkipFields(rect->ass, 1);
    const std::string line = "Dialogue: " + std::string(fromLayer.substr(0, fromLayer.find(','))) +
                             "," + AssTime(timeMs + subtitle.start_display_time).c_str() + "," +
                             AssTime(timeMs + subtitle.end_display_time).c_str() + "," +
                             std::string(SkipFields(fromLayer, 1)) + "\r\n";
    // Only now, since fromLayer points into this text until the line is built.
    av_free(rect->ass);
    rect->ass = av_strdup(line.c_str());
  }
}

std::vector<uint8_t> PixelsOf(const AVSubtitle& subtitle, const SubtitleCanvas& canvas) {
  std::vector<uint8_t> pixels;
  for (const AVSubtitleRect* rect : std::span(subtitle.rects, subtitle.num_rects)) {
    if (rect->type != SUBTITLE_BITMAP || !rect->data[0] || !rect->data[1]) continue;
    // Fills with transparent pixels the first time; for further rectangles the size is the same
    // and the painted ones stay.
    pixels.resize(size_t{4} * canvas.width * canvas.height);
    const auto* palette = reinterpret_cast<const uint32_t*>(rect->data[1]);
    // Skips rows outside the canvas: a rectangle at y -5 starts with its row 5.
    for (int y = std::max(0, -rect->y); y < std::min(rect->h, canvas.height - rect->y); ++y) {
      for (int x = std::max(0, -rect->x); x < std::min(rect->w, canvas.width - rect->x); ++x) {
        const uint32_t argb = palette[rect->data[0][ptrdiff_t{y} * rect->linesize[0] + x]];
        uint8_t* pixel = &pixels[4 * (size_t(rect->y + y) * canvas.width + rect->x + x)];
        // The palette holds alpha in the top byte: 0x80FF0000 is written as FF, 00, 00, 80. Where
        // rectangles overlap, the later one replaces the earlier.
        for (const int shift : {16, 8, 0, 24}) *pixel++ = static_cast<uint8_t>(argb >> shift);
      }
    }
  }
  return pixels;
}

const char* AssTextOf(const AVSubtitle* subtitle) {
  return subtitle && subtitle->num_rects > 0 ? subtitle->rects[0]->ass : nullptr;
}
