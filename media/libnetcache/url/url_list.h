#pragma once

#include <string>
#include <string_view>
#include <vector>

// One file's URLs at several servers, with ';' between them. Never empty. As a URL may hold a ';'
// too, only one before another URL separates.
std::vector<std::string> splitUrls(std::string_view list);
