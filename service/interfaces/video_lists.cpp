// The open API's videos, shows and playlists. An unknown id gives an empty list.

#include <json/json.h>

#include "service/interface.h"
#include "service/samples.h"

namespace service {
namespace {

// The requests look up an entry or a playlist by id and answer with JSON, in which describe gives
// a video the same members in each list. emptyList lays down the answer for an unknown id, and
// what is found is written over it. Both lists of a show come from episodes and differ in the
// names of their paging parameters and in a last touch by the caller. A total counts the whole
// show or playlist, not the page that is sent.
constexpr int kUsualCount = 40;
constexpr int kNoCategory = 0;

// From a query such as "show_id:ID state:normal".
std::optional<Entry> queriedEntry(const Question& question) {
  const std::string query = question.parameter("q");
  const std::string first = query.substr(0, query.find(' '));
  // "show_id:ab state:normal" gives "ab". Without a space the whole query is used, and without a
  // colon npos + 1 wraps round to 0, so that a bare id works too.
  return question.catalogue().find(first.substr(first.find(':') + 1));
}

// Without the "mp4hd2" beside it, a guest could not download an "mp4hd3".
Json::Value streamTypesOf(const Question& question, const Entry& entry) {
  Json::Value types;
  for (const std::string& type : question.films.streamTypes(entry)) {
    types.append(type);
    if (type == "mp4hd3") types.append("mp4hd2");
  }
  return types;
}

// With the members of all lists: each reads the same things under other names.
Json::Value describe(const Question& question, const Entry& entry) {
  // Adding half a second rounds to the nearest: 1499 milliseconds give 1 second, 1500 give 2.
  const int64_t seconds = (question.films.milliseconds(entry) + 500) / 1000;
  Json::Value video;
  video["id"] = video["vid"] = video["videoid"] = entry.video.id;
  video["title"] = entry.video.name;
  video["category"] = entry.title.category.name;
  video["thumb"] = video["thumburl"] = video["thumbnail"] =
      pictureAddress(question, entry.video.id, kWide);
  video["seconds"] = seconds;
  video["duration"] = std::to_string(seconds);
  video["stage"] = video["seq"] = entry.video.number;
  video["fee"] = entry.title.isPaid ? 1 : 0;
  video["vtype"] = 1;
  video["streamtypes"] = streamTypesOf(question, entry);
  video["download_status"].append(entry.title.isPaid ? "VIP_ALLOW" : "ALLOW");
  if (entry.title.isShow) video["show_id"] = entry.title.id;
  return video;
}

Json::Value emptyList(const char* member) {
  Json::Value answer;
  answer["total"] = 0;
  answer[member] = Json::arrayValue;
  return answer;
}

// The last two arguments are names of query parameters, not numbers. The entry may be that of a
// single episode, as only its title is used.
Json::Value episodes(const Question& question, const std::optional<Entry>& show, const char* page,
                     const char* count) {
  Json::Value answer = emptyList("results");
  if (!show) return answer;
  const Title& title = show->title;
  answer["total"] = title.videos.size();
  answer["showName"] = title.name;
  answer["showCategory"] = title.category.id;
  for (const Video& video :
       pageOf(title.videos, question.number(page, 1), question.number(count, kUsualCount))) {
    answer["results"].append(describe(question, {title, video}));
  }
  return answer;
}

}  // namespace

Answer videoInfo(const Question& question) {
  Json::Value answer = emptyList("results");
  if (const auto entry = queriedEntry(question)) {
    answer["total"] = 1;
    answer["results"].append(describe(question, *entry));
  }
  return jsonAnswer(answer);
}

// The stream types are those of the one entry that was found, while the names, pictures and counts
// are the title's.
Answer showInfo(const Question& question) {
  Json::Value answer = emptyList("results");
  if (const auto entry = queriedEntry(question)) {
    const Title& title = entry->title;
    answer["total"] = 1;
    Json::Value& show = answer["results"][0];
    show["showid"] = title.id;
    show["showname"] = title.name;
    show["showcategory"] = title.category.name;
    show["show_thumburl"] = pictureAddress(question, title.id, kWide);
    show["show_vthumburl"] = pictureAddress(question, title.id, kTall);
    show["streamtypes"] = streamTypesOf(question, *entry);
    show["episode_collected"] = show["episode_total"] = title.videos.size();
  }
  return jsonAnswer(answer);
}

// The list beside the player. It shows a series as a grid of numbers, and others with names.
Answer showVideoList(const Question& question) {
  const auto show = question.catalogue().find(question.parameter("showid"));
  Json::Value answer = episodes(question, show, "pg", "pz");
  if (!show || !show->title.needsNames) return jsonAnswer(answer);
  // The client chooses between grid and names by the category, so the show's own one is replaced
  // to get the names.
  answer["showCategory"] = kNoCategory;
  for (Json::Value& video : answer["results"]) {
    // The ids come from the list just built out of this show, which is why the entry is used
    // without a test.
    const auto entry = question.catalogue().find(video["id"].asString());
    video["title"] = nameWithin(show->title, entry->video);
  }
  return jsonAnswer(answer);
}

// asString turns the number into text, 12 into "12"; an unknown show gives "0".
Answer showVideos(const Question& question) {
  Json::Value answer = episodes(question, queriedEntry(question), "pn", "pl");
  answer["total"] = answer["total"].asString();  // here alone
  return jsonAnswer(answer);
}

Answer playlistInfo(const Question& question) {
  const Playlist* playlist = findPlaylist(question.parameter("playlist_id"));
  Json::Value answer;
  // An unknown playlist is answered with a count of 0 and neither name nor link.
  answer["video_count"] = playlist ? playlist->videoIds.size() : 0;
  if (playlist) {
    answer["name"] = playlist->name;
    // The link opens the first video, in the form "id_ID.html" that videoPage takes apart. A
    // playlist must therefore have at least one video.
    answer["link"] = question.baseAddress + "/v_page/id_" + playlist->videoIds.front() + ".html";
  }
  return jsonAnswer(answer);
}

Answer playlistVideos(const Question& question) {
  Json::Value answer = emptyList("videos");
  if (const Playlist* playlist = findPlaylist(question.parameter("playlist_id"))) {
    answer["total"] = playlist->videoIds.size();
    answer["playlist_id"] = playlist->id;
    for (const std::string& id : pageOf(playlist->videoIds, question.number("page", 1),
                                        question.number("count", kUsualCount))) {
      // Each id in a playlist has to be in the catalogue, as value throws for one that is not.
      answer["videos"].append(describe(question, question.catalogue().find(id).value()));
    }
  }
  return jsonAnswer(answer);
}

}  // namespace service
