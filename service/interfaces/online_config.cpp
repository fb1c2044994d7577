// The online configuration, with the list of channels.

#include "service/interfaces/content_items.h"

namespace service {
namespace {

constexpr int kNothingChanged = 200;
constexpr int kHeartBeatSeconds = 600;

Json::Value channelOf(const char* title, const std::vector<const char*>& keys) {
  Json::Value channel;
  channel["title"] = title;
  for (const char* key : keys) {
    Json::Value& item = channel["channelItmes"].append(Json::objectValue);
    item["subtitle"] = item["channelId"] = key;
    item["type"] = "native";
  }
  return channel;
}

Json::Value channels(const Question& question) {
  std::vector home = {kHomeChannel};
  if (question.catalogue().titles().front().isOwn()) home.push_back(kOwnChannel);
  Json::Value list;
  list.append(channelOf(kHomeChannel, home));
  for (const Category& category : kCategories)
    list.append(channelOf(category.name, {category.name}));
  Json::Value& web = list.append(channelOf("发现", {"发现"}))["channelItmes"][0];
  web["type"] = "H5";
  web["url"] = question.baseAddress + "/discover";
  return list;
}

}  // namespace

Answer onlineConfig(const Question& question) {
  const std::string action = question.parameter("action");
  if (action != "init" && action != "heartbeat") return notFound();
  Json::Value answer;
  answer["e"]["code"] = action == "init" ? 0 : kNothingChanged;
  answer["e"]["hbtime"] = kHeartBeatSeconds;
  answer["e"]["lastts"] = 1;
  answer["e"]["ipinfo"]["ip"] = "127.0.0.1";
  if (action == "init") {
    answer["method"]["mvmac_interface"] = Json::objectValue;
    answer["method"]["mvmac_channel"]["data"] = channels(question);
  }
  return jsonAnswer(answer, "text/plain");
}

}  // namespace service
