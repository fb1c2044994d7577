#pragma once

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace service {

struct Category {
  int id;
  const char* name;  // also the key of its channel
};
inline constexpr Category kFilms{96, "电影"};
inline constexpr Category kSeries{97, "电视剧"};
inline constexpr Category kVariety{85, "综艺"};
inline constexpr Category kDocumentaries{84, "纪录片"};
inline constexpr Category kAnimation{100, "动漫"};
inline constexpr Category kCategories[] = {kSeries, kFilms, kVariety, kDocumentaries, kAnimation};

struct Subtitle {
  std::filesystem::path file;
  std::string language;  // a code such as "en"; empty when the file's name tells none
};

// A film or an episode.
struct Video {
  std::string id;  // letters and digits, as all ids
  std::string name;
  int number = 1;  // within its show

  // Only the user's have these.
  std::filesystem::path file = {};
  std::vector<std::filesystem::path> furtherFiles = {};  // of a film that lies in several
  std::vector<Subtitle> subtitles = {};                  // the one to play comes first
  std::string pathId = {};   // was its id once, and is still in histories
  int64_t time = 0;          // of the file's last change
  int64_t milliseconds = 0;  // 0 until the file's head is read
  int height = 0;
};

// What has a poster on a page: a film, whose one video has its id, or a show.
struct Title {
  std::string id;
  std::string name;
  Category category = kFilms;
  bool isShow = false;
  std::vector<Video> videos = {};  // never empty

  // Only the user's have these.
  int64_t time = 0;          // of its newest file
  bool needsNames = false;   // numbers alone don't tell its videos apart
  std::string shelves = {};  // the folders around it, by which it is found too

  // Only samples have these.
  std::string blurb = {};
  std::string genre = {};
  std::string area = {};
  int year = 0;
  int score = 0;  // tenths
  int mood = 0;   // of its landscape
  std::string password = {};
  bool isPaid = false;
  bool hasSubtitle = false;
  std::vector<Video> dubbed = {};  // all its videos in a second language, or none

  bool isOwn() const { return !videos.front().file.empty(); }
};

// Without the show's own name, which stands before that of each video.
std::string nameWithin(const Title& title, const Video& video);

struct Playlist {
  std::string id;  // digits
  std::string name;
  std::vector<std::string> videoIds;
};

// Points into a catalogue.
struct Entry {
  const Title& title;
  const Video& video;

  bool isDubbed() const {
    return std::ranges::any_of(title.dubbed, [&](const Video& each) { return &each == &video; });
  }
};

// Where the user's films are looked for.
struct OwnFolder {
  enum State { kNone, kNotSeenYet, kMissing, kSeen };

  std::filesystem::path path = {};
  State state = kNone;
};

// What a search finds: a title, or one of its videos.
struct Hit {
  const Title& title;
  const Video* video = nullptr;  // null for the whole title

  const std::string& name() const { return video ? video->name : title.name; }
};

// All that the service offers at one moment: the user's titles, then the samples. Never changes.
class Catalogue {
 public:
  explicit Catalogue(std::vector<Title> ownTitles, OwnFolder ownFolder = {});
  Catalogue(const Catalogue&) = delete;
  Catalogue& operator=(const Catalogue&) = delete;

  const std::vector<Title>& titles() const { return mTitles; }
  const OwnFolder& ownFolder() const { return mOwnFolder; }
  // The id of a show or a playlist gives its first video. A video of the user's is also found by
  // its file's name, without the ending.
  std::optional<Entry> find(const std::string& id) const;
  // Titles with the words in their name or genre, and of the others the videos with the words in
  // their own or their file's name.
  std::vector<Hit> search(const std::string& words) const;

 private:
  struct SearchText {
    std::string title;
    std::vector<std::string> videos;
  };

  std::vector<Title> mTitles;
  const OwnFolder mOwnFolder;
  std::map<std::string, Entry> mEntries;
  std::vector<SearchText> mSearchTexts;  // one for each title
};

}  // namespace service
