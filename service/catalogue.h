#pragma once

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

// A film or an episode.
struct Video {
  std::string id;  // letters and digits, as all ids
  std::string name;
  int number = 1;                       // within its show
  std::filesystem::path file = {};      // the user's; empty for a sample
  std::filesystem::path subtitle = {};  // the user's
};

// What has a poster on a page: a film, whose one video has its id, or a show.
struct Title {
  std::string id;
  std::string name;
  Category category = kFilms;
  bool isShow = false;
  std::vector<Video> videos = {};  // never empty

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
  std::optional<Video> dubbed = {};  // the film in a second language

  bool isOwn() const { return !videos.front().file.empty(); }
};

struct Playlist {
  std::string id;  // digits
  std::string name;
  std::vector<std::string> videoIds;
};

// Points into a catalogue.
struct Entry {
  const Title& title;
  const Video& video;

  bool isDubbed() const { return title.dubbed && &video == &*title.dubbed; }
};

// All that the service offers at one moment: the user's titles, then the samples. Never changes.
class Catalogue {
 public:
  explicit Catalogue(std::vector<Title> ownTitles);
  Catalogue(const Catalogue&) = delete;
  Catalogue& operator=(const Catalogue&) = delete;

  const std::vector<Title>& titles() const { return mTitles; }
  // The id of a show or a playlist gives its first video. A film of the user's is also found by
  // its name.
  std::optional<Entry> find(const std::string& id) const;
  // Those with the words in their name or genre, whatever the case.
  std::vector<const Title*> search(const std::string& words) const;

 private:
  std::vector<Title> mTitles;
  std::map<std::string, Entry> mEntries;
};

}  // namespace service
