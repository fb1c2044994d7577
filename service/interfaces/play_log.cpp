// The history of a user, or of a guest's device.

#include <json/json.h>

#include <algorithm>
#include <ctime>

#include "common/osal/hex_text.h"
#include "common/osal/number_text.h"
#include "service/interface.h"
#include "service/samples.h"

namespace service {
namespace {

constexpr int kUsualCount = 50;

// Empty when the request names nobody.
std::string viewerOf(const Question& question) {
  // The client encodes the token twice.
  const auto account = question.viewers.accountOf(PercentDecoded(question.parameter("stoken")));
  return account ? account->id : guestOn(question.parameter("nlid"));
}

// The client tells a language by its number. These two are in the catalogue.
std::string languageOf(const Question& question) {
  const std::string number = question.parameter("lang");
  return number == "1" ? "guoyu" : number == "6" ? "en" : "";
}

Json::Value outcome(bool isGood) {
  Json::Value answer;
  answer["error"] = isGood ? 0 : -1;
  return answer;
}

Json::Value describe(const Question& question, const Play& play, const Entry& entry) {
  const int64_t length = std::max<int64_t>(question.films.milliseconds(entry), 1);
  Json::Value value;
  value["videoid"] = play.videoId;
  value["showid"] = play.showId;
  value["albumid"] = play.playlistId;
  value["title"] = entry.video.name;
  value["img"] = pictureAddress(question, entry.video.id, kWide);
  value["point"] = play.milliseconds / 1000;
  value["duration"] = (length + 500) / 1000;
  value["playpercent"] = std::min(play.milliseconds, length) * 100 / length;
  value["tp"] = play.type;
  value["lastupdate"] = play.time;
  value["lang_name"] = play.language;
  value["show_name"] = entry.title.isShow ? entry.title.name : "";
  if (entry.title.isShow) value["show_videostage"] = value["show_videoseq"] = entry.video.number;
  return value;
}

}  // namespace

Answer listPlays(const Question& question) {
  const std::string viewer = viewerOf(question);
  Json::Value answer = outcome(!viewer.empty());
  answer["results"] = Json::arrayValue;
  const std::vector<Play> plays = question.plays(viewer);
  for (const Play& play :
       pageOf(plays, question.number("pg", 1), question.number("pz", kUsualCount))) {
    answer["results"].append(
        describe(question, play, question.catalogue().find(play.videoId).value()));
  }
  return jsonAnswer(answer);
}

Answer pushPlay(const Question& question) {
  const std::string viewer = viewerOf(question);
  const auto entry = question.catalogue().find(question.parameter("v"));
  if (viewer.empty() || !entry) return jsonAnswer(outcome(false));
  const Playlist* playlist = findPlaylist(question.parameter("fid"));
  question.viewers.addPlay(
      viewer,
      {entry->video.id, entry->title.isShow ? entry->title.id : "", playlist ? playlist->id : "",
       std::max<int64_t>(LeadingInteger(question.parameter("po")), 0), question.number("tp", 0),
       std::time(nullptr), languageOf(question)});
  return jsonAnswer(outcome(true));
}

Answer deletePlay(const Question& question) {
  const std::string viewer = viewerOf(question);
  if (viewer.empty()) return jsonAnswer(outcome(false));
  const auto present = [&](const Play& play) { return question.present(play).value_or(play); };
  const Play meant =
      present({question.parameter("v"), question.parameter("shid"), "", 0, 0, 0, ""});
  question.viewers.removePlays(viewer, [&](const Play& stored) {
    const Play play = present(stored);
    return play.videoId == meant.videoId || (!play.showId.empty() && play.showId == meant.showId);
  });
  return jsonAnswer(outcome(true));
}

}  // namespace service
