#pragma once

#include <json/json.h>

#include <string>
#include <vector>

#include "service/interface.h"

// What the content pages and the filter's results are made of.
namespace service {

using Titles = std::vector<const Title*>;

inline constexpr const char* kHomeChannel = "精选";
inline constexpr const char* kOwnChannel = "我的影片";

// The user's first. All titles for a channel that is neither a category's nor the user's.
Titles titlesOfChannel(const Catalogue& catalogue, const std::string& channel);

Json::Value linkItem(const std::string& title, const std::string& picture, const std::string& link);
Json::Value itemOf(const Question& question, const Title& title, const Shape& shape);
// Takes the room of an item and shows nothing.
Json::Value freePlace();
// A list of items.
Json::Value itemsOf(const Question& question, const Titles& titles, const Shape& shape);
// The elements of a list under the names "1", "2" …
Json::Value numbered(const Json::Value& list);
Json::Value componentOf(const char* tag, const Json::Value& items, int lines = 1);
Json::Value moduleOf(const char* type, const std::string& title,
                     const std::vector<Json::Value>& components);
// Numbers the modules and components, from `firstId`, and gives each item its position code.
Json::Value pageWith(const std::string& channel, std::vector<Json::Value> modules, int firstId);

// The module from which the channel's filter pages open.
Json::Value filterDrawer(const std::string& channel);

}  // namespace service
