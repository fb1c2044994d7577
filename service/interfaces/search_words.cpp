// What the search field offers: before the first letter, and while the viewer types.

#include <json/json.h>

#include "service/interface.h"

namespace service {
namespace {

constexpr int kMostWords = 10;

Json::Value namesWith(const Question& question, const std::string& words, const char* member) {
  const std::vector<Hit> hits = question.catalogue().search(words);
  Json::Value names(Json::arrayValue);
  for (const Hit& hit : pageOf(hits, 1, kMostWords)) {
    names.append(Json::objectValue)[member] = hit.name();
  }
  return names;
}

}  // namespace

Answer hotWords(const Question& question) {
  Json::Value data;
  data["results"][0]["cate_name"] = "热搜";
  data["results"][0]["rank"] = namesWith(question, "", "keyword");
  return gatewayAnswer(data);
}

Answer suggestions(const Question& question) {
  Json::Value data;
  data["r"] = namesWith(question, question.parameter("query"), "w");
  return gatewayAnswer(data);
}

}  // namespace service
