#include "player/corvaplayer/instance/log_fill.h"

#include "common/osal/log_text.h"

std::string FillLogText(std::string_view format, std::span<const std::string> values) {
  std::string text;
  for (const std::string& value : values) {
    const size_t begin = format.find('%');
    const size_t end = format.find_first_of("dfsu", begin);
    if (end == std::string_view::npos) break;
    text.append(format.substr(0, begin)).append(LogText(value));
    format.remove_prefix(end + 1);
  }
  return text.append(format);
}
