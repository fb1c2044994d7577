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

// The three requests list, add and remove the plays of one viewer, which are kept in
// question.viewers. Each first asks viewerOf for the viewer's key, an account's id or else one
// made for the guest's device, and reports error -1 when it is empty. Names and lengths are taken
// afresh from the catalogue by noteFilm while the film can be found there; otherwise those stored
// with the play are used.
constexpr int kUsualCount = 50;

// Empty when the request names nobody.
std::string viewerOf(const Question& question) {
  // The client encodes the token twice.
  const auto account = question.viewers.accountOf(PercentDecoded(question.parameter("stoken")));
  return account ? account->id : guestOn(question.parameter("nlid"));
}

// The client tells a language by its number. These two are in the catalogue.
std::string languageOf(const Question& question) {
  // Any other number gives an empty text, and the play is then stored without a language.
  const std::string number = question.parameter("lang");
  return number == "1" ? "guoyu" : number == "6" ? "en" : "";
}

Json::Value outcome(bool isGood) {
  Json::Value answer;
  answer["error"] = isGood ? 0 : -1;
  return answer;
}

// Only what the catalogue knows is overwritten; position, time, type and language stay. The show's
// name is emptied for a title that is no show.
void noteFilm(const Question& question, const Entry& entry, Play& play) {
  play.name = entry.video.name;
  play.showName = entry.title.isShow ? entry.title.name : "";
  play.number = entry.video.number;
  play.length = question.films.milliseconds(entry);
}

// The play is taken by value, as noteFilm changes it for the answer without touching the stored
// one. In the percentage the position is capped at the length and multiplied before the division:
// 45000 of 90000 milliseconds give 50. A length of 0 gives 0 percent instead of a division by
// zero.
Json::Value describe(const Question& question, Play play) {
  if (const auto entry = question.catalogue().find(play.videoId)) noteFilm(question, *entry, play);
  Json::Value value;
  value["videoid"] = play.videoId;
  value["showid"] = play.showId;
  value["albumid"] = play.playlistId;
  value["title"] = play.name.empty() ? "找不到的影片" : play.name;
  value["img"] = pictureAddress(question, play.videoId, kWide);
  // The position is cut to whole seconds while the duration is rounded: 90500 milliseconds are a
  // point of 90 but a duration of 91.
  value["point"] = play.milliseconds / 1000;
  value["duration"] = (play.length + 500) / 1000;
  // At 100 the client begins a film anew.
  value["playpercent"] =
      play.length > 0 ? std::min(play.milliseconds, play.length) * 100 / play.length : 0;
  value["tp"] = play.type;
  value["lastupdate"] = play.time;
  value["lang_name"] = play.language;
  value["show_name"] = play.showName;
  if (!play.showId.empty()) value["show_videostage"] = value["show_videoseq"] = play.number;
  return value;
}

// Of the video that is meant. A film whose drive has just gone may still play on, and is known from
// its last play.
std::optional<Play> playOf(const Question& question, const std::string& viewer) {
  Play play = question.present({question.parameter("v")});
  if (const auto entry = question.catalogue().find(play.videoId)) {
    noteFilm(question, *entry, play);
    return play;
  }
  const std::vector<Play> plays = question.plays(viewer);
  // The first match is taken as the last play, so the plays have to come with the newest first. A
  // viewer who never played the video gets nothing, and pushPlay then reports an error.
  const auto last = std::ranges::find(plays, play.videoId, &Play::videoId);
  return last == plays.end() ? std::nullopt : std::optional(*last);
}

}  // namespace

Answer listPlays(const Question& question) {
  const std::string viewer = viewerOf(question);
  Json::Value answer = outcome(!viewer.empty());
  answer["results"] = Json::arrayValue;
  const std::vector<Play> plays = question.plays(viewer);
  for (const Play& play :
       pageOf(plays, question.number("pg", 1), question.number("pz", kUsualCount))) {
    answer["results"].append(describe(question, play));
  }
  return jsonAnswer(answer);
}

Answer pushPlay(const Question& question) {
  const std::string viewer = viewerOf(question);
  std::optional<Play> play = playOf(question, viewer);
  if (viewer.empty() || !play) return jsonAnswer(outcome(false));
  // An unknown "fid" is no error: the play is stored as belonging to no playlist.
  const Playlist* playlist = findPlaylist(question.parameter("fid"));
  play->playlistId = playlist ? playlist->id : "";
  // A negative position counts as the beginning.
  play->milliseconds = std::max<int64_t>(LeadingInteger(question.parameter("po")), 0);
  play->type = question.number("tp", 0);
  play->time = std::time(nullptr);
  play->language = languageOf(question);
  question.viewers.addPlay(viewer, *play);
  return jsonAnswer(outcome(true));
}

Answer deletePlay(const Question& question) {
  const std::string viewer = viewerOf(question);
  if (viewer.empty()) return jsonAnswer(outcome(false));
  const Play meant = question.present({question.parameter("v"), question.parameter("shid")});
  question.viewers.removePlays(viewer, [&](const Play& stored) {
    // Stored plays go through present just as the meant one did, so that both are compared in the
    // same form. A match by show removes all its episodes at once. The test for an empty show id
    // keeps films outside any show from matching each other.
    const Play play = question.present(stored);
    return play.videoId == meant.videoId || (!play.showId.empty() && play.showId == meant.showId);
  });
  // This is a success even if no play matched.
  return jsonAnswer(outcome(true));
}

}  // namespace service
