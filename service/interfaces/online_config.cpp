// The online configuration, with the list of channels.

#include "service/interfaces/content_items.h"

namespace service {
namespace {

constexpr int kNothingChanged = 200;
constexpr int kHeartBeatSeconds = 600;

Json::Value channelOf(const char* name) {
  Json::Value channel;
  Json::Value& item = channel["channelItmes"][0];
  channel["title"] = item["subtitle"] = item["channelId"] = name;
  item["type"] = "native";
  item["vvSource"] = "mac_channel";
  return channel;
}

// Each by itself: the client shows a channel's further items only in place of its filter.
Json::Value channels(const Question& question) {
  Json::Value list;
  list.append(channelOf(kHomeChannel));
  if (question.catalogue().ownFolder().state != OwnFolder::kNone) {
    list.append(channelOf(kOwnChannel));
  }
  for (const Category& category : kCategories) list.append(channelOf(category.name));
  Json::Value& web = list.append(channelOf("发现"))["channelItmes"][0];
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
    // What a refused download tells: a guest, a user who is no member, and whose film has been
    // deleted or replaced since.
    Json::Value& refusals = answer["method"]["mvmac_playerror_cfg"]["downloadError"];
    refusals["3100"] = refusals["3101"] = "请登录或开通黄金会员";
    refusals[std::to_string(kNoSuchVideo)] = kNoSuchVideoNote;
    answer["method"]["mvmac_interface"] = Json::objectValue;
    answer["method"]["mvmac_channel"]["data"] = channels(question);
    // The client keeps pages. Ours are cheap, and new films belong on them at once.
    answer["method"]["mvmac_cmsconfig"]["cmsCache"]["cacheExpiredTime"] = 0;
  }
  return jsonAnswer(answer, "text/plain");
}

}  // namespace service
