#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "player/session/base/para.h"

namespace MirvoPlayerNS {

constexpr const char* kUtilsTag = "MirvoPlayer-Utils";

inline bool contains(std::string_view text, std::string_view part) {
  return text.find(part) != std::string_view::npos;
}
// As std::getline would cut it: no piece follows a last separator.
std::vector<std::string_view> splitText(std::string_view text, char separator);

std::string intToString(int value);
// Appends the numbers of "1,2,,3"; an empty piece is 0.
void splitIntList(std::string_view text, std::vector<int>& list);
// Piece i of a comma list replaces entry i, unless it is empty.
void parseLoadingTimeout(std::string_view text, int* entries, int count);
// Like sscanf with "%d" between the given separators: stops at the first piece that is no number.
void scanInts(std::string_view text, std::string_view separators, std::vector<int*> values);
std::string& trimSpaces(std::string& text);

// -1 and the empty text for a key that is absent.
int getMapInt(const ParamMap& map, const char* key);
std::string getMapString(const ParamMap& map, const char* key);

// 0, or -1 with `out` untouched.
int getVidFromUrl(std::string_view url, std::string& out);
// The same for all slices of one stream.
int getVidStreamTypeCode(std::string_view url, std::string& out);
// Whether the peer-assisted proxy on this machine serves it.
bool isPeerUrl(std::string_view url);

}  // namespace MirvoPlayerNS
