/*
 * Writes a fixed ASS script whose one line of dialogue stands in red from the start to ten
 * minutes, and throws through require when the file cannot be written.
 */
#include "tests/tour/subtitles.h"

#include "common/osal/whole_file.h"
#include "tests/tour/viewer.h"

namespace tour {
namespace {

constexpr char kRedText[] = R"([Script Info]
ScriptType: v4.00+
PlayResX: 960
PlayResY: 540

[V4+ Styles]
Format: Name, Fontsize, PrimaryColour, Alignment, MarginV
Style: Default,48,&H000000FF,2,60

[Events]
Format: Layer, Start, End, Style, Text
Dialogue: 0,0:00:00.00,0:10:00.00,Default,HELLO THERE
)";

}  // namespace

void writeSubtitles(const std::filesystem::path& file) {
  require("the subtitles are written", WriteWholeFile(file, kRedText));
}

}  // namespace tour
