// The main service's play information: a video's streams and their segments, and where it belongs.

#include <json/json.h>

#include <algorithm>
#include <ctime>
#include <future>

#include "common/osal/ascii_text.h"
#include "common/osal/hex_text.h"
#include "service/interface.h"
#include "service/samples.h"
#include "service/texts.h"

namespace service {
namespace {

// playInfo turns a request into an entry, the entry into its cut films, and these into one JSON
// answer. presentEntry searches a second time when a file is missing, and the password is checked
// before the costly cutting in filmsOf. A refusal travels as data with an error in it, under the
// same outer code 0 as a success. The add functions then fill one shared data object; addLanguages
// has to follow the loop over the films, as it copies the stream types gathered there.
constexpr int kUnplayable = -4006;
constexpr int kPasswordNeeded = -2002;
constexpr int kWrongPassword = -2003;
constexpr const char* kDownloadClient = "03020201";  // as "ccode"
constexpr const char* kFirstLanguage = "guoyu";
constexpr const char* kSecondLanguage = "en";

Answer answerWith(const Json::Value& data) {
  Json::Value answer;
  answer["e"]["code"] = 0;
  answer["data"] = data;
  return jsonAnswer(answer);
}

Answer refusal(int code, const char* note) {
  Json::Value data;
  data["error"]["code"] = code;
  data["error"]["note"] = note;
  return answerWith(data);
}

// A video id wins over a show id. For a show, the episodes are paged one to a page, so sequence 3
// asks for the third. If that page is empty, the entry found for the show's id stands.
std::optional<Entry> wantedEntry(const Question& question) {
  const std::string videoId = question.parameter("vid");
  if (!videoId.empty()) return question.catalogue().find(videoId);
  const auto first = question.catalogue().find(question.parameter("showid"));
  if (!first) return std::nullopt;
  const auto episode = pageOf(first->title.videos, question.number("sequence", 1), 1);
  return episode.empty() ? first : Entry{first->title, episode.front()};
}

// Only the user's own films are looked up on disk; other entries count as present. With the error
// code, exists does not throw on a failing drive but returns false, and the file counts as
// missing.
bool hasFile(const Entry& entry) {
  std::error_code error;
  return !entry.title.isOwn() || std::filesystem::exists(entry.video.file, error);
}

// A folder may have just been renamed, or have come back with its drive.
std::optional<Entry> presentEntry(const Question& question) {
  const auto entry = wantedEntry(question);
  if (entry && hasFile(*entry)) return entry;
  // The catalogue held for this request is let go before the second search, which would otherwise
  // ask the same one again. The new entry is not tested for its file: playInfo finds that out when
  // no film can be cut, and hasGone then picks the refusal.
  question.films.expectChanges();
  question.heldCatalogue = nullptr;
  return wantedEntry(question);
}

// playInfo files the stream types under this code and addLanguages looks them up by it, so both
// have to ask here. A title without dubbed videos has "default", whatever it is spoken in.
const char* languageOf(const Entry& entry) {
  if (entry.title.dubbed.empty()) return "default";
  return entry.isDubbed() ? kSecondLanguage : kFirstLanguage;
}

// The number counts from 0 and must be below the count of segments. Segment 2 of a film with the
// id "ab" gets the fileid "ab-2", which is repeated in its address.
Json::Value describeSegment(const Question& question, const Film& film, size_t number) {
  const Segment& segment = film.segments[number];
  Json::Value value;
  const std::string fileId = film.id + "-" + std::to_string(number);
  value["fileid"] = fileId;
  value["size"] = segment.size;
  value["total_milliseconds_video"] = segment.milliseconds;
  value["total_milliseconds_audio"] = segment.milliseconds;
  // The player's cache goes by the id, which changes when the film is replaced under its name.
  value["cdn_url"] = question.baseAddress + "/segment/" + percentEncoded(segmentKey(film, number)) +
                     "." + film.container + "?mvfile_id=" + fileId;
  return value;
}

// Renderers take a file as well as a playlist.
std::string castAddress(const Question& question, const Film& film) {
  // A film without files of its own is cast as a playlist. Otherwise the address names the whole
  // film and ends in the extension of its first file.
  if (film.files.empty()) {
    return question.baseAddress + "/playlist/" + film.name + "/" + kPlaylistFile;
  }
  return question.baseAddress + "/media/" + percentEncoded(film.name).append(kWholeFilm) +
         percentEncoded(film.files[0].extension().native());
}

Json::Value describeStream(const Question& question, const Entry& entry, const Film& film) {
  Json::Value stream;
  stream["stream_type"] = streamType(film.container, film.height);
  stream["audio_lang"] = languageOf(entry);
  stream["transfer_mode"] = "http";
  stream["drm_type"] = "default";
  stream["width"] = film.width;
  stream["height"] = film.height;
  stream["milliseconds_video"] = film.milliseconds;
  stream["stream_ext"]["subtitle_lang"] = "none";
  stream["m3u8_url"] = castAddress(question, film);
  // The stream's size is the sum of its segments. It needs 64 bits, as 32 would overflow at 2 GB.
  int64_t size = 0;
  for (size_t number = 0; number < film.segments.size(); ++number) {
    stream["segs"].append(describeSegment(question, film, number));
    size += film.segments[number].size;
  }
  stream["size"] = size;
  return stream;
}

// The lowest quality first. They are cut side by side, as the viewer waits for all.
std::vector<std::shared_ptr<const Film>> filmsOf(FilmLibrary& library, const Entry& entry) {
  std::vector<std::future<std::shared_ptr<const Film>>> cuts;
  for (const std::string& name : library.filmNames(entry)) {
    // Without the launch policy the work could be put off until get, and the films would be cut
    // one after another. find thus runs on the same library from several threads at once.
    cuts.push_back(std::async(std::launch::async, &FilmLibrary::find, &library, name));
  }
  std::vector<std::shared_ptr<const Film>> films;
  for (auto& cut : cuts) {
    // Inserting in front reverses the order of filmNames, which therefore has to name the best
    // quality first. A film that cannot be had is left out, so the result may be shorter than the
    // names, or empty.
    if (auto film = cut.get()) films.insert(films.begin(), std::move(film));
  }
  return films;
}

// The catalogue that held it may be some seconds old.
bool hasGone(FilmLibrary& library, const Entry& entry) {
  // This asks the library for its catalogue, not the question, which may still hold the older one.
  return !hasFile(entry) || !library.catalogue()->find(entry.video.id);
}

Json::Value describeVideo(const Question& question, const Entry& entry) {
  Json::Value video;
  video["id"] = numberOf(entry.video.id);
  video["encodeid"] = entry.video.id;
  video["title"] = entry.video.name;
  // The division is done in floating point to keep the fraction: 90500 milliseconds give 90.5
  // seconds, not 90.
  video["seconds"] = static_cast<double>(question.films.milliseconds(entry)) / 1000;
  video["category_id"] = entry.title.category.id;
  video["logo"] = video["img_hd"] = pictureAddress(question, entry.video.id, kWide);
  video["type"].append("bullet");
  return video;
}

void addShow(const Question& question, const Entry& entry, Json::Value& data) {
  const Title& title = entry.title;
  Json::Value& show = data["show"];
  show["id"] = numberOf(title.id);
  show["encodeid"] = title.id;
  show["title"] = title.name;
  show["showcategory"] = title.category.name;
  show["video_type"] = 1;
  show["stage"] = entry.video.number;
  show["episode_total"] = title.videos.size();
  show["show_thumburl_huge"] = show["show_thumburl_big_jpg"] =
      pictureAddress(question, title.id, kWide);
}

// The list numbers the videos from 1, and the one right after the current video is copied as
// "next". With a, b and c in the list and b playing, c is next with seq 3. The last video, and one
// that is not in the list, get no "next".
void addNeighbours(const std::vector<std::string>& ids, const Entry& entry, Json::Value& videos) {
  for (size_t i = 0; i < ids.size(); ++i) {
    Json::Value& each = videos["list"].append(Json::objectValue);
    each["encodevid"] = ids[i];
    each["seq"] = i + 1;
    if (i > 0 && ids[i - 1] == entry.video.id) videos["next"] = each;
  }
}

// A show goes before a playlist: an episode's neighbours are the other episodes, even if a
// playlist has it too. A video in neither gets no list.
void addCompany(const Question& question, const Entry& entry, Json::Value& data) {
  if (entry.title.isShow) {
    addShow(question, entry, data);
    std::vector<std::string> ids;
    for (const Video& episode : entry.title.videos) ids.push_back(episode.id);
    addNeighbours(ids, entry, data["videos"]);
  } else if (const Playlist* playlist = playlistWith(entry.video.id)) {
    // The album's id is sent as a number, so a playlist's id has to be numeric; stoi throws on
    // other text.
    data["album"]["id"] = std::stoi(playlist->id);
    data["album"]["total"] = playlist->videoIds.size();
    addNeighbours(playlist->videoIds, entry, data["videos"]);
  }
}

// Each language is a video of its own, with the same qualities.
void addLanguages(const Entry& entry, Json::Value& data) {
  if (entry.title.dubbed.empty()) return;
  Json::Value& types = data["video"]["stream_types"];
  // This is a copy because add writes to types, including the very member it was read from.
  const Json::Value qualities = types[languageOf(entry)];
  const auto add = [&](const char* name, const char* code, const std::string& videoId) {
    Json::Value& language = data["dvd"]["audiolang"].append(Json::objectValue);
    language["lang"] = name;
    language["langcode"] = code;
    language["vid"] = videoId;
    types[code] = qualities;
  };
  // Episodes count from 1 and places from 0, so episode 3 is at place 2. Both lists must hold the
  // same episodes in the same order, as one place serves for both.
  const size_t place = static_cast<size_t>(entry.video.number) - 1;
  add("国语", kFirstLanguage, entry.title.videos[place].id);
  add("英语", kSecondLanguage, entry.title.dubbed[place].id);
}

// The client plays the first.
void addSubtitles(const Question& question, const Entry& entry, Json::Value& data) {
  const std::string start = question.baseAddress + "/subtitle/" + entry.video.id;
  // The title's own subtitle takes place 0, ahead of those that come as files, and so is the one
  // that gets played.
  if (entry.title.hasSubtitle) {
    data["subtitle"][0]["subtitle_lang"] = languageOf(entry);
    data["subtitle"][0]["url"] = start + ".srt";
  }
  // The number in the address is the place among the video's subtitle files, not in the answer.
  // The second file ends in "-1" and its extension even when the title's own subtitle stands
  // before it.
  int number = 0;
  for (const Subtitle& each : entry.video.subtitles) {
    Json::Value& subtitle = data["subtitle"].append(Json::objectValue);
    subtitle["subtitle_lang"] = each.language;
    subtitle["name"] = validUtf8(each.file.filename());
    subtitle["url"] =
        start + "-" + std::to_string(number++) + LowerCase(each.file.extension().native());
  }
}

void addRights(const Question& question, const Entry& entry, Json::Value& data) {
  // The download client has no cookies.
  const bool isDownload = question.parameter("ccode") == kDownloadClient;
  // A player is known by the cookie that signIn sets, a download by the token in its query.
  // Without an account the answer simply has no user, and the rights below are those of a guest.
  const auto account = question.viewers.accountOf(
      isDownload ? PercentDecoded(question.parameter("stoken")) : question.cookie("P_sck"));
  if (account) {
    data["user"]["uid"] = data["user"]["mxid"] = account->id;
    data["user"]["vip"] = account->isMember ? "1" : "0";
  }
  // A free title ends here, without fee or trial. For a paid one a member gets the fee alone, and
  // others also get a trial: limited in time for watching, refused for a download.
  if (!entry.title.isPaid) return;
  data["fee"]["paid"] = 1;
  data["fee"]["paid_type"].append("mon");
  if (account && account->isMember) return;
  // A trial is for watching only.
  data["trial"]["type"] = isDownload ? "cannot" : "time";
  if (!isDownload) data["trial"]["time"] = samples::kTrialSeconds;
}

}  // namespace

Answer playInfo(const Question& question) {
  const auto entry = presentEntry(question);
  if (!entry) return refusal(kNoSuchVideo, kNoSuchVideoNote);
  // The client sends the MD5 text of the password, so the stored one is hashed before the
  // comparison. A missing password and a wrong one have codes of their own, which lets the client
  // tell the first question from a failed try.
  if (const std::string& password = entry->title.password; !password.empty()) {
    const std::string given = question.parameter("password");
    if (given.empty()) return refusal(kPasswordNeeded, "该视频需要观看密码");
    if (given != md5Text(password)) return refusal(kWrongPassword, "密码错误");
  }
  const auto films = filmsOf(question.films, *entry);
  if (films.empty()) {
    // Having no films can mean that the entry has gone since it was found, or that its file is
    // there but cannot be played.
    return hasGone(question.films, *entry) ? refusal(kNoSuchVideo, kNoSuchVideoNote)
                                           : refusal(kUnplayable, "该视频的文件无法播放");
  }

  Json::Value data;
  data["id"] = entry->video.id;
  data["video"] = describeVideo(question, *entry);
  // The list is not empty here, and its last film has the highest quality.
  data["ups"]["psid"] = films.back()->id;
  data["ups"]["ups_client_netip"] = "127.0.0.1";
  data["ups"]["ups_ts"] = std::to_string(std::time(nullptr));
  for (const auto& film : films) {
    const Json::Value type =
        data["stream"].append(describeStream(question, *entry, *film))["stream_type"];
    data["video"]["stream_types"][languageOf(*entry)].append(type);
  }
  addCompany(question, *entry, data);
  addLanguages(*entry, data);
  addSubtitles(question, *entry, data);
  addRights(question, *entry, data);
  return answerWith(data);
}

}  // namespace service
