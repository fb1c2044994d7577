// The sister service's title and duration of an item.

#include <json/json.h>

#include "service/interface.h"

namespace service {

// Answers "item.info.get" with the id, name and duration of one item, the duration being
// milliseconds written as text. An unknown item still gets a regular answer, with an empty array
// of results.
Answer sisterItemInfo(const Question& question) {
  if (question.parameter("method") != "item.info.get") return notFound();
  Json::Value answer;
  Json::Value& results = answer["multiResult"]["results"] = Json::arrayValue;
  if (const auto entry = question.catalogue().find(question.parameter("itemCodes"))) {
    results[0]["itemCode"] = entry->video.id;
    results[0]["title"] = entry->video.name;
    results[0]["totalTime"] = std::to_string(question.films.milliseconds(*entry));
  }
  return jsonAnswer(answer);
}

}  // namespace service
