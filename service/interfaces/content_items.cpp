/*
 * Builds the JSON of content pages from the inside out: titles become items, items a component,
 * components a module and modules a page. Lists of items turn into maps with the keys "1", "2" and
 * so on, and pageWith() relies on these keys when it derives each item's position code. It
 * therefore has to come last, once all items are in place. Titles are passed as pointers into the
 * catalogue, which has to outlive them.
 */
#include "service/interfaces/content_items.h"

#include "common/osal/number_text.h"
#include "service/texts.h"

namespace service {
namespace {

// A show outside the films category tells its number of videos, so 12 episodes give "12集全". Others
// show their score, kept in tenths: 87 becomes 8.7. A score of 0 leaves the item without a
// summary.
void addSummary(const Title& title, Json::Value& item) {
  if (title.isShow && title.category.id != kFilms.id) {
    const char* unit = title.category.id == kVariety.id ? "期全" : "集全";
    item["summary"] = std::to_string(title.videos.size()) + unit;
    item["summaryType"] = "UPDATE_STATUS";
  } else if (title.score > 0) {
    item["summary"] = FixedText(title.score / 10.0, 1);
    item["summaryType"] = "SCORE";
  }
}

// An item carries one mark at most. Paid comes before dubbed, and dubbed before locked, so a
// dubbed film with a password shows "双语".
void addMark(const Question& question, const Title& title, Json::Value& item) {
  if (title.isPaid) {
    item["markExtend"]["type"] = "IMG";
    item["markExtend"]["icon"] = markAddress(question);
  } else if (!title.dubbed.empty() || !title.password.empty()) {
    item["markExtend"]["type"] = "ATTRIBUTE";
    item["markExtend"]["text"] = title.dubbed.empty() ? "私密" : "双语";
  }
}

// Goes down into nested items: the third item in the first tab of component 108 ends in "108.1_3".
// The codes are built from the keys, so the order in which the keys are visited doesn't matter.
void addPositions(Json::Value& items, const std::string& start) {
  for (const std::string& number : items.getMemberNames()) {
    Json::Value& item = items[number];
    item["action"]["reportExtend"]["spm"] = start + number;
    if (item.isMember("itemData")) addPositions(item["itemData"], start + number + "_");
  }
}

}  // namespace

Titles titlesOfChannel(const Catalogue& catalogue, const std::string& channel) {
  Titles all, meant;
  for (const Title& title : catalogue.titles()) {
    all.push_back(&title);
    // The user's channel goes by isOwn(), the others by their category's name.
    if (channel == kOwnChannel ? title.isOwn() : channel == title.category.name) {
      meant.push_back(&title);
    }
  }
  // The user's channel may be empty, which lets the page show a hint; any other name without a
  // match falls back to all titles.
  return meant.empty() && channel != kOwnChannel ? all : meant;
}

Json::Value linkItem(const std::string& title, const std::string& picture,
                     const std::string& link) {
  Json::Value item;
  item["title"] = title;
  item["img"] = picture;
  item["action"]["extra"]["value"] = link;
  return item;
}

Json::Value itemOf(const Question& question, const Title& title, const Shape& shape) {
  Json::Value item =
      linkItem(title.name, pictureAddress(question, title.id, shape),
               (title.isShow ? "mirvo://play?showid=" : "mirvo://play?vid=") + title.id);
  item["subtitle"] = title.isOwn() ? kOwnChannel : title.blurb;
  addSummary(title, item);
  addMark(question, title, item);
  return item;
}

Json::Value freePlace() {
  Json::Value item;
  item["title"] = "mirvo:placeholder";
  return item;
}

Json::Value itemsOf(const Question& question, const Titles& titles, const Shape& shape) {
  Json::Value items(Json::arrayValue);
  for (const Title* title : titles) items.append(itemOf(question, *title, shape));
  return items;
}

Json::Value numbered(const Json::Value& list) {
  Json::Value map(Json::objectValue);
  // Keys count from 1 while the list counts from 0. An empty list gives an empty object, not a
  // null.
  for (Json::ArrayIndex i = 0; i < list.size(); ++i) map[std::to_string(i + 1)] = list[i];
  return map;
}

Json::Value componentOf(const char* tag, const Json::Value& items, int lines) {
  Json::Value component;
  component["template"]["tag"] = tag;
  component["line"] = lines;
  component["itemMap"] = numbered(items);
  return component;
}

Json::Value moduleOf(const char* type, const std::string& title,
                     const std::vector<Json::Value>& components) {
  Json::Value module;
  module["type"] = type;
  module["title"] = title;
  for (const Json::Value& component : components) module["components"].append(component);
  return module;
}

// Takes the modules by value, since it writes ids into them and then moves them into the page.
Json::Value pageWith(const std::string& channel, std::vector<Json::Value> modules, int firstId) {
  const std::string name = "page_" + std::to_string(numberOf(channel));
  Json::Value answer;
  answer["success"] = true;
  Json::Value& page = answer["data"];
  page["pageName"] = name;
  page["pageSpm"] = "mirvo." + name;
  // Only a default; a caller with more pages overwrites it afterwards.
  page["hasNext"] = false;
  page["moduleList"] = Json::arrayValue;
  int id = firstId;
  for (Json::Value& module : modules) {
    // Modules and components share one count. From 100 on, a module with two components takes 100,
    // 101 and 102, and the next module is 103.
    module["moduleId"] = id++;
    for (Json::Value& component : module["components"]) {
      component["componentId"] = id;
      // The id is raised only here, after its second use, so that the component's id and its
      // items' codes agree.
      addPositions(component["itemMap"], "mirvo." + name + "." + std::to_string(id++) + ".");
    }
    page["moduleList"].append(std::move(module));
  }
  return answer;
}

}  // namespace service
