#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace Json {
class Value;
}

namespace service {

// Whoever knows a name may sign in with it, so the tokens keep no secret: they follow from the
// account, and none is stored.
struct Account {
  std::string id;  // digits
  std::string name;
  bool isMember = false;

  std::string stoken() const { return token("stoken"); }  // the cookie "P_sck"
  std::string ptoken() const { return token("ptoken"); }  // the cookie "P_pck_rm"
  std::string mvtk() const { return token("mvtk"); }
  std::string accessToken() const { return token("access"); }

 private:
  std::string token(const std::string& kind) const;
};

struct Play {
  std::string videoId;
  std::string showId = {};  // empty for a film
  std::string playlistId = {};
  int64_t milliseconds = 0;
  int64_t type = 0;  // "tp", as the client gave it
  int64_t time = 0;  // seconds since 1970
  std::string language = {};

  // As the film was then, for when its drive is away. Plays of earlier versions lack them.
  std::string name = {};
  std::string showName = {};
  int64_t number = 0;  // within its show
  int64_t length = 0;  // milliseconds
};

struct Comment {
  int64_t id = 0;
  std::string userId;
  std::string text;
  int64_t milliseconds = 0;
  std::string properties;  // JSON: place and colour
};

// What viewers leave at the service, kept in one file. Any thread may call. A change throws when
// the file can't be written, and has then not happened.
class ViewerStore {
 public:
  explicit ViewerStore(std::filesystem::path file);
  ~ViewerStore();

  // The same name gives the same account.
  Account signIn(const std::string& name, bool asMember = false);
  // By any of its tokens.
  std::optional<Account> accountOf(const std::string& token) const;

  // The viewer is an account's id, or a guest's device. The newest play comes first, and takes the
  // place of an earlier one of the same video or show.
  std::vector<Play> plays(const std::string& viewer) const;
  void addPlay(const std::string& viewer, const Play& play);
  void removePlays(const std::string& viewer, const std::function<bool(const Play&)>& isMeant);

  // Under all the ids that a video has had, the oldest first, so that comments keep their own ids.
  std::vector<Comment> comments(const std::vector<std::string>& videoIds) const;
  void addComment(const std::string& videoId, const Comment& comment);

 private:
  Json::Value read(const char* part, const std::string& key) const;
  void change(const std::function<void(Json::Value&)>& edit);

  const std::filesystem::path mFile;
  mutable std::mutex mLock;  // held while the file is written, so that it gets the changes in order
  const std::unique_ptr<Json::Value> mContent;
};

}  // namespace service
