// The campaign's pop-up: none, unless the service was started to show one.

#include <json/json.h>

#include "service/interface.h"
#include "service/samples.h"

namespace service {
namespace {

constexpr int kNoCampaign = 100;
constexpr int kShownSeconds = 10;

}  // namespace

Answer campaign(const Question& question) {
  const std::string action = question.parameter("action");
  // Other actions are refused before any answer is built. The two confirmations get only the code,
  // without a pop-up.
  if (action != "getstrategy" && action != "exposureconfirm" && action != "receiveconfirm") {
    return notFound();
  }
  Json::Value answer;
  answer["e"]["code"] = question.offersCampaign ? 0 : kNoCampaign;
  if (question.offersCampaign && action == "getstrategy") {
    // Index 0 turns the still empty value into a list with one element, which the following lines
    // fill through the reference.
    Json::Value& popUp = answer["method"]["forcibly_screen"][0];
    popUp["open_way"] = "x|x|winaward|sample|sample|sample|sample";
    popUp["pic_url"] = pictureAddress(question, samples::kFilm, kWide);
    popUp["auto_close_time_s"] = kShownSeconds;
    popUp["activity_id"] = 1;
  }
  return jsonAnswer(answer, "text/plain");
}

// Looks at nothing in the question. The gateway adds its own "data" around this one, so the name
// ends up under data.data.name.
Answer campaignAward(const Question&) {
  Json::Value data;
  data["e"]["code"] = "SUCCESS";
  data["data"]["name"] = "一段好风景";
  data["data"]["type"] = 2;
  return gatewayAnswer(data);
}

}  // namespace service
