/*
 * Reads the parameters, headers and cookies of a request for the interfaces, and wraps their
 * results in JSON answers. parseQuery and parametersOf both yield Parameters, from which Question
 * reads, giving an empty text or a fallback for what is absent. The first call that needs the
 * catalogue fetches it and keeps it in the question, where later lookups find the same one.
 * plays() sends each stored play through present(), so that ids are brought up to date before
 * repeats are dropped.
 */
#include "service/interface.h"

#include <json/json.h>

#include <algorithm>
#include <set>
#include <sstream>

#include "common/osal/ascii_text.h"
#include "common/osal/hex_text.h"
#include "common/osal/number_text.h"
#include "common/xo/util/encodings.h"
#include "service/texts.h"

namespace service {
namespace {

std::string valueIn(const Parameters& values, const std::string& name) {
  const auto found = values.find(name);
  return found == values.end() ? "" : found->second;
}

}  // namespace

std::string Question::parameter(const std::string& name) const { return valueIn(query, name); }

int64_t Question::number(const std::string& name, int64_t fallback) const {
  return ParseInteger(parameter(name)).value_or(fallback);
}

std::string Question::header(const std::string& lowerCaseName) const {
  return request.header(lowerCaseName);
}

std::string Question::cookie(const std::string& name) const {
  std::istringstream cookies(header("cookie"));
  for (std::string each; std::getline(cookies, each, ';');) {
    const std::string_view pair = Trimmed(each);
    // The "=" belongs to the comparison, or a search for "id" would also accept a cookie called
    // "idle".
    if (pair.starts_with(name + "=")) return PercentDecoded(pair.substr(name.size() + 1));
  }
  return "";
}

const Catalogue& Question::catalogue() const {
  if (!heldCatalogue) heldCatalogue = films.catalogue();
  return *heldCatalogue;
}

Play Question::present(Play play) const {
  const auto entry = catalogue().find(play.videoId);
  if (!entry) return play;
  play.videoId = entry->video.id;
  // A title that is no show clears the show's id, so that plays() then tells such plays apart by
  // their video.
  play.showId = entry->title.isShow ? entry->title.id : "";
  return play;
}

std::vector<Play> Question::plays(const std::string& viewer) const {
  // The user's titles come first in the catalogue, so the front one tells whether there are any.
  // The catalogue must not be empty here.
  const bool hasOwnFilms = catalogue().titles().front().isOwn();
  std::vector<Play> plays;
  std::set<std::string> listed;
  for (const Play& stored : viewers.plays(viewer)) {
    const Play play = present(stored);
    // Many such films were deleted long ago, and would fill the history without a name.
    if (hasOwnFilms && play.name.empty() && !catalogue().find(play.videoId)) continue;
    // The first play of a show wins, in the store's order; later ones of its other episodes are
    // dropped.
    if (listed.insert(play.showId.empty() ? play.videoId : play.showId).second)
      plays.push_back(play);
  }
  return plays;
}

Answer jsonAnswer(const Json::Value& value, const std::string& type) {
  return {.headers = {"Content-Type: " + type}, .body = jsonText(value)};
}

Answer gatewayAnswer(const Json::Value& data) {
  Json::Value answer;
  answer["ret"].append("SUCCESS::ok");
  answer["data"] = data;
  return jsonAnswer(answer);
}

std::string percentEncoded(std::string_view text) { return PercentEncoded(text, "-_./"); }

std::string guestOn(const std::string& device) {
  return device.empty() ? "" : "device " + percentEncoded(device);
}

Parameters parseQuery(std::string_view query, bool isForm) {
  Parameters values;
  while (!query.empty()) {
    const std::string_view item = query.substr(0, query.find('&'));
    const std::string_view name = item.substr(0, item.find('='));
    // For "a=b" this starts behind the "=". An item without one, such as "flag", gives an empty
    // value, as the start is held to the item's end.
    const std::string value(item.substr(std::min(name.size() + 1, item.size())));
    // A name that comes twice keeps its last value, and an item without a name is skipped.
    if (!name.empty()) values[PercentDecoded(name)] = xo::utils::urldecode(value, isForm);
    query.remove_prefix(std::min(item.size() + 1, query.size()));
  }
  return values;
}

Parameters parametersOf(const Json::Value& object) {
  Parameters values;
  for (const std::string& name : object.getMemberNames()) {
    if (object[name].isConvertibleTo(Json::stringValue)) values[name] = object[name].asString();
  }
  return values;
}

}  // namespace service
