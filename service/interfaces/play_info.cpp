// The main service's play information: a film's streams and their segments.

#include <json/json.h>

#include "service/interface.h"

namespace service {
namespace {

constexpr int kNoSuchVideo = -1001;

const char* streamType(const Film& film) {
  if (film.container == "flv") return "flvhd";
  return film.height > 720 ? "mp4hd3" : film.height > 540 ? "mp4hd2" : "mp4hd";
}

Json::Value describeSegment(const Question& question, const Film& film, size_t number) {
  const Segment& segment = film.segments[number];
  Json::Value value;
  value["fileid"] = film.id + "-" + std::to_string(number);
  value["size"] = segment.size;
  value["total_milliseconds_video"] = segment.milliseconds;
  value["total_milliseconds_audio"] = segment.milliseconds;
  value["cdn_url"] = question.baseAddress + "/segment/" + percentEncoded(segmentKey(film, number));
  return value;
}

// A film has one stream; a client that wants another quality takes the best there is.
Json::Value describeStream(const Question& question, const Film& film) {
  Json::Value stream;
  stream["stream_type"] = streamType(film);
  stream["audio_lang"] = "default";
  stream["transfer_mode"] = "http";
  stream["drm_type"] = "default";
  stream["width"] = film.width;
  stream["height"] = film.height;
  stream["milliseconds_video"] = film.milliseconds;
  int64_t size = 0;
  for (size_t number = 0; number < film.segments.size(); ++number) {
    stream["segs"].append(describeSegment(question, film, number));
    size += film.segments[number].size;
  }
  stream["size"] = size;
  return stream;
}

}  // namespace

Answer playInfo(const Question& question) {
  Json::Value answer;
  answer["e"]["code"] = 0;
  Json::Value& data = answer["data"];
  const auto film = question.films.find(question.parameter("vid"));
  if (!film) {
    data["error"]["code"] = kNoSuchVideo;
    data["error"]["note"] = "no such video";
    return jsonAnswer(answer);
  }
  data["id"] = film->name;
  data["video"]["encodeid"] = film->name;
  data["video"]["title"] = film->name;
  data["video"]["seconds"] = static_cast<double>(film->milliseconds) / 1000;
  data["ups"]["psid"] = film->id;
  data["ups"]["ups_client_netip"] = "127.0.0.1";
  data["stream"].append(describeStream(question, *film));
  return jsonAnswer(answer);
}

}  // namespace service
