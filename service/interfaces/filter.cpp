// The choices of the filter pages, and the titles that match them.

#include <algorithm>

#include "service/interfaces/content_items.h"
#include "service/samples.h"

namespace service {
namespace {

using Choices = std::vector<std::string>;

constexpr const char* kAny = "全部";
constexpr const char* kPopular = "最热";
constexpr const char* kNewest = "最新";
constexpr const char* kBest = "好评";
constexpr const char* kByName = "名称";
constexpr const char* kGenreRow = "类型";
// Titles on a page if the request names no count.
constexpr int kUsualCount = 42;

Choices years() {
  Choices choices;
  for (int age = 0; age < kYears; ++age) choices.push_back(std::to_string(kNewestYear - age));
  return choices;
}

struct Row {
  const char* title;
  const char* parameter;
  Choices choices;
  // Its text is compared as it stands with the chosen one, so it must be spelled exactly as in
  // choices.
  std::string (*valueOf)(const Title&);
};

// The drawer offers these rows and filterResults applies them, so a choice that is shown is also
// one that can match.
std::vector<Row> rows() {
  return {{kGenreRow,
           "genre",
           {std::begin(kGenres), std::end(kGenres)},
           [](const Title& title) { return title.genre; }},
          {"地区",
           "area",
           {std::begin(kAreas), std::end(kAreas)},
           [](const Title& title) { return title.area; }},
          {"年份", "release_year", years(),
           [](const Title& title) { return std::to_string(title.year); }},
          {"资费", "paid", {"免费", "付费"}, [](const Title& title) {
             return std::string(title.isPaid ? "付费" : "免费");
           }}};
}

Json::Value rowOf(const char* title, const Choices& choices) {
  Json::Value items;
  // append returns the new element, so a choice becomes an object with just a title.
  for (const std::string& choice : choices) items.append(Json::objectValue)["title"] = choice;
  Json::Value row;
  row["title"] = title;
  row["itemSubMapData"] = numbered(items);
  return row;
}

// Of the user's films only names and dates are known.
Json::Value tabOf(const char* title, bool isOwn) {
  Json::Value list;
  list.append(rowOf("排序", isOwn ? Choices{kByName, kNewest} : Choices{kPopular, kNewest, kBest}));
  // rows() builds new ones at each call, so the insertion below doesn't reach filterResults. The
  // user's own films get the order row alone.
  for (Row& row : isOwn ? std::vector<Row>() : rows()) {
    row.choices.insert(row.choices.begin(), kAny);
    list.append(rowOf(row.title, row.choices));
  }
  Json::Value tab;
  tab["title"] = title;
  tab["itemSubMap"] = numbered(list);
  return tab;
}

}  // namespace

Json::Value filterDrawer(const std::string& channel) {
  const bool isOwn = channel == kOwnChannel;
  Json::Value tabs;
  tabs.append(tabOf(kAny, isOwn));
  for (const char* genre : kGenres) {
    if (isOwn) break;
    // The client takes such a tab's title as the choice in that row.
    tabs.append(tabOf(genre, false))["property"]["filterType"] = kGenreRow;
  }
  return moduleOf("NUV_FILTER_DRAWER", "", {componentOf("NUV_CHANNEL_FILTER_OPTIMAL", tabs)});
}

Answer filterResults(const Question& question) {
  const std::string channel = question.parameter("category");
  Titles titles = titlesOfChannel(question.catalogue(), channel);
  for (const Row& row : rows()) {
    const std::string choice = question.parameter(row.parameter);
    if (choice.empty() || choice == kAny) continue;
    // A row narrows what the rows before it left, so a genre and an area together keep only the
    // titles that have both.
    std::erase_if(titles, [&](const Title* title) { return row.valueOf(*title) != choice; });
  }
  const std::string order = question.parameter("orderby");
  if (order == kNewest) {
    // Pairs compare by time first, and by year only between equal times. Titles equal in both keep
    // their order.
    std::ranges::stable_sort(titles, std::greater(), [](const Title* title) {
      return std::pair(title->time, title->year);  // the one is the user's, the other a sample's
    });
  }
  // With another order, such as kPopular or kByName, or with none, the list stays as
  // titlesOfChannel gave it.
  if (order == kBest) std::ranges::stable_sort(titles, std::greater(), &Title::score);

  const int64_t page = question.number("page", 1);
  // 45 titles in pages of 42 leave 3 for page 2 and none for page 3, which gets an empty object.
  const auto listed = pageOf(titles, page, question.number("count", kUsualCount));
  if (listed.empty()) return jsonAnswer(Json::objectValue);
  const Json::Value items = itemsOf(question, {listed.begin(), listed.end()}, kTall);
  const Json::Value module = moduleOf("NORMAL", "", {componentOf("NUV_TILE_V_LIST", items)});
  Json::Value answer = pageWith("filter " + channel, {module}, 2 * static_cast<int>(page));
  // Counts the matches of all pages: 45 also on page 2 with its 3.
  answer["zevidTotal"] = titles.size();
  return jsonAnswer(answer);
}

}  // namespace service
