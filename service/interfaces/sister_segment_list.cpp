// The sister service's segments of an item, under the number of their quality.

#include <json/json.h>

#include "service/interface.h"

namespace service {
namespace {

const char* quality(const Film& film) {
  if (film.container == "flv") return "2";
  return film.height > 720 ? "99" : film.height > 540 ? "5" : "3";
}

}  // namespace

Answer sisterSegmentList(const Question& question) {
  const auto film = question.films.find(question.parameter("iid"));
  if (!film) return notFound();
  Json::Value answer;
  for (size_t number = 0; number < film->segments.size(); ++number) {
    Json::Value& segment = answer[quality(*film)].append(Json::objectValue);
    segment["no"] = number;
    segment["k"] = percentEncoded(segmentKey(*film, number));  // comes back in a query as it is
    segment["xid"] = "pn" + film->id + "-" + std::to_string(number);
    segment["size"] = film->segments[number].size;
    segment["seconds"] = film->segments[number].milliseconds;  // in spite of its name
  }
  return jsonAnswer(answer);
}

}  // namespace service
