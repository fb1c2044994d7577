/*
 * Parses the texts that a session works with: comma lists, separated numbers, parameter maps and
 * stream addresses. The list functions share splitText() and read each piece with LeadingInt32().
 * Absent values are reported through the result or by leaving the target alone.
 */
#include "player/session/base/session_utils.h"

#include <algorithm>

#include "common/osal/number_text.h"
#include "media/libnetcache/url/file_id.h"
#include "media/libnetcache/url/mv_url.h"
#include "player/session/base/session_log.h"

namespace MirvoPlayerNS {

// The pieces point into the characters behind text and are good only as long as those are. "a,,b,"
// gives "a", "" and "b"; an empty text gives no pieces.
std::vector<std::string_view> splitText(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  while (!text.empty()) {
    pieces.push_back(text.substr(0, text.find(separator)));
    // The last piece may have no separator behind it, so the step is capped at what is left.
    text.remove_prefix(std::min(text.size(), pieces.back().size() + 1));
  }
  return pieces;
}

std::string intToString(int value) { return std::to_string(value); }

void splitIntList(std::string_view text, std::vector<int>& list) {
  for (const std::string_view piece : splitText(text, ',')) {
    // Copied because %s needs a terminating null, which a view does not promise.
    playerLog(kLogDebug, kUtilsTag, "v_str: %s", std::string(piece).c_str());
    list.push_back(LeadingInt32(piece));
  }
}

void parseLoadingTimeout(std::string_view text, int* entries, int count) {
  const auto pieces = splitText(text, ',');
  for (int i = 0; i < count && i < std::ssize(pieces); ++i) {
    if (!pieces[i].empty()) entries[i] = LeadingInt32(pieces[i]);
    // Only picks the wording of the log line; the entries do not depend on it.
    const bool last = i + 1 == std::ssize(pieces) && !text.ends_with(',');
    playerLog(kLogVerbose, kUtilsTag,
              last ? "TEST Parse Loading Timeout2: (%d) (%d)" : "Parse Loading Timeout1: (%d) (%d)",
              i, entries[i]);
  }
}

// With separator "x" and two targets, "1920x1080" sets both, while "1920" sets the first and
// leaves the second as it was. Callers who need a default must set it beforehand.
void scanInts(std::string_view text, std::string_view separators, std::vector<int*> values) {
  constexpr std::string_view kDigits = "0123456789";
  for (size_t i = 0; i < values.size(); ++i) {
    const size_t digit = text.find_first_not_of(" +-");
    if (digit == text.npos || kDigits.find(text[digit]) == text.npos) return;
    *values[i] = LeadingInt32(text);
    const size_t end = text.find_first_not_of(kDigits, digit);
    // The bounds are tested first, since both index operations need them.
    if (end == text.npos || i >= separators.size() || text[end] != separators[i]) return;
    text.remove_prefix(end + 1);
  }
}

std::string& trimSpaces(std::string& text) {
  // For a text of spaces only, npos erases everything, and in the next line npos + 1 wraps to 0.
  text.erase(0, text.find_first_not_of(' '));
  return text.erase(text.find_last_not_of(' ') + 1);
}

int getMapInt(const ParamMap& map, const char* key) {
  // A null key counts as absent and must not reach find(), which would build a std::string from
  // it.
  const auto found = key ? map.find(key) : map.end();
  return found == map.end() ? -1 : LeadingInt32(found->second);
}

std::string getMapString(const ParamMap& map, const char* key) {
  const auto found = key ? map.find(key) : map.end();
  return found == map.end() ? "" : found->second;
}

int getVidFromUrl(std::string_view url, std::string& out) {
  if (!contains(url, "vid=")) return -1;
  out = mv_url_value_after(url, "vid=");
  return 0;
}

int getVidStreamTypeCode(std::string_view url, std::string& out) {
  if (url.empty()) return -1;
  out = mv_vid_key(url);
  return 0;
}

bool isPeerUrl(std::string_view url) {
  return contains(url, "127.0.0.1") || contains(url, "[::1]");
}

}  // namespace MirvoPlayerNS
