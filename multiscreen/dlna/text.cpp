/*
 * Replaces, splits and reads the short texts that renderers and settings use, with the time reader
 * built on the splitter.
 */
#include "multiscreen/dlna/text.h"

#include <algorithm>

#include "common/osal/number_text.h"
#include "common/osal/saturated.h"

namespace dlna {

void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
  if (from.empty()) return;
  // Escaping "&" in "a&b" matches at 1 and resumes at 6, behind the inserted "&amp;".
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) {
    text.replace(at, from.size(), to);
  }
}

void SplitText(std::string_view text, std::string_view delimiters, std::vector<std::string>& out) {
  for (;;) {
    const size_t end = text.find_first_of(delimiters);
    out.emplace_back(text.substr(0, end));
    if (end == text.npos) return;
    text.remove_prefix(end + 1);
  }
}

int32_t TimeTextToSeconds(std::string_view text) {
  if (text.empty() || text == "NOT_IMPLEMENTED") return -1;
  std::vector<std::string> pieces;
  SplitText(text, ":", pieces);
  // Missing pieces become empty and count 0, extra ones are dropped: "5:30" gives 19800.
  pieces.resize(3);
  int64_t seconds = 0;
  for (const std::string& piece : pieces) seconds = seconds * 60 + LeadingInt32(piece);
  return Saturated(seconds);
}

}  // namespace dlna
