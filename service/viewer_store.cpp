#include "service/viewer_store.h"

#include <json/json.h>

#include <algorithm>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "common/osal/number_text.h"
#include "common/osal/whole_file.h"
#include "service/texts.h"

namespace service {
namespace {

constexpr int64_t kFirstAccountId = 100001;
constexpr int64_t kFirstCommentId = 1000000;  // above those of the made-up comments
constexpr Json::ArrayIndex kMostPlays = 200;

Account accountFrom(const std::string& name, const Json::Value& stored) {
  return {stored["id"].asString(), name, stored["member"].asBool()};
}

Play playFrom(const Json::Value& stored) {
  return {stored["video"].asString(),    stored["show"].asString(), stored["playlist"].asString(),
          stored["at"].asInt64(),        stored["type"].asInt64(),  stored["time"].asInt64(),
          stored["language"].asString(), stored["name"].asString(), stored["showName"].asString(),
          stored["number"].asInt64(),    stored["length"].asInt64()};
}

Json::Value stored(const Play& play) {
  Json::Value value;
  value["video"] = play.videoId;
  value["show"] = play.showId;
  value["playlist"] = play.playlistId;
  value["at"] = play.milliseconds;
  value["type"] = play.type;
  value["time"] = play.time;
  value["language"] = play.language;
  value["name"] = play.name;
  value["showName"] = play.showName;
  value["number"] = play.number;
  value["length"] = play.length;
  return value;
}

Comment commentFrom(const Json::Value& stored) {
  return {0, stored["user"].asString(), stored["text"].asString(), stored["at"].asInt64(),
          stored["properties"].asString()};
}

// Whether it is an account, a play or a comment, and not what a damaged place has left of one.
bool isWhole(const Json::Value& entry) {
  try {
    return entry.isObject() &&
           !(accountFrom("", entry).id + playFrom(entry).videoId + commentFrom(entry).text).empty();
  } catch (const Json::Exception&) {  // a text in place of a number, or the like
    return false;
  }
}

// Else the first question for what is damaged would fail, and all pages with it. Parts that a later
// version has added are not ours to judge.
bool isWholeContent(const Json::Value& content) {
  for (const char* name : {"accounts", "comments", "plays"}) {
    const Json::Value& part = content[name];
    if (!part.isNull() && !part.isObject()) return false;
    for (const Json::Value& value : part) {
      const bool isGood =
          value.isArray() ? std::all_of(value.begin(), value.end(), isWhole) : isWhole(value);
      if (!isGood) return false;
    }
  }
  return !content.empty();
}

// What stands before the damaged place in a part, which begins with `"NAME":{`.
Json::Value restOf(const std::string& text, const std::string& part) {
  const size_t start = text.rfind('"' + part + "\":{");
  if (start == text.npos) return {};
  Json::Value rest;
  std::string errors;
  std::istringstream stream('{' + text.substr(start));
  parseFromStream(Json::CharReaderBuilder(), stream, &rest, &errors);
  return rest[part];
}

Json::Value salvaged(const std::string& text) {
  Json::Value content = Json::objectValue;
  const Json::Value accounts = restOf(text, "accounts");
  for (const std::string& name : accounts.getMemberNames()) {
    if (isWhole(accounts[name])) content["accounts"][name] = accounts[name];
  }
  for (const char* part : {"comments", "plays"}) {
    const Json::Value lists = restOf(text, part);
    for (const std::string& key : lists.getMemberNames()) {
      for (const Json::Value& entry : lists[key]) {
        if (isWhole(entry)) content[part][key].append(entry);
      }
    }
  }
  return content;
}

// The next change would replace a damaged file.
Json::Value contentOf(const std::filesystem::path& file) {
  const std::string text = ReadWholeFile(file).value_or("");
  Json::Value content = jsonObject(text);
  if (isWholeContent(content) || !exists(file)) return content;
  SetAside(file);
  content = salvaged(text);
  if (!content.empty() && !WriteWholeFile(file, jsonText(content)))
    complain("can't write " + file.native());
  return content;
}

// Above all that are in use. A damaged file may have lost an account and kept its plays.
std::string newAccountId(const Json::Value& content) {
  int64_t last = kFirstAccountId - 1;
  const auto note = [&](const std::string& id) {
    last = std::max(last, ParseInteger(id).value_or(0));
  };
  for (const Json::Value& account : content["accounts"]) note(account["id"].asString());
  for (const std::string& viewer : content["plays"].getMemberNames()) note(viewer);
  return std::to_string(last + 1);
}

void appendOthers(const Json::Value& plays, const std::function<bool(const Play&)>& isMeant,
                  Json::Value& to) {
  for (const Json::Value& play : plays) {
    if (!isMeant(playFrom(play)) && to.size() < kMostPlays) to.append(play);
  }
}

}  // namespace

std::string Account::token(const std::string& kind) const { return md5Text(kind + id + name); }

ViewerStore::ViewerStore(std::filesystem::path file)
    : mFile(std::move(file)), mContent(std::make_unique<Json::Value>(contentOf(mFile))) {}

ViewerStore::~ViewerStore() = default;

Json::Value ViewerStore::read(const char* part, const std::string& key) const {
  const std::scoped_lock lock(mLock);
  return std::as_const(*mContent)[part][key];
}

void ViewerStore::change(const std::function<void(Json::Value&)>& edit) {
  const std::scoped_lock lock(mLock);
  Json::Value changed = *mContent;
  edit(changed);
  if (!WriteWholeFile(mFile, jsonText(changed))) {
    throw std::runtime_error("can't write " + mFile.string());
  }
  *mContent = std::move(changed);
}

Account ViewerStore::signIn(const std::string& name, bool asMember) {
  change([&](Json::Value& content) {
    const std::string newId = newAccountId(content);
    Json::Value& accounts = content["accounts"];
    if (!accounts.isMember(name)) accounts[name]["id"] = newId;
    accounts[name]["member"] = asMember;
  });
  return accountFrom(name, read("accounts", name));
}

std::optional<Account> ViewerStore::accountOf(const std::string& token) const {
  const std::scoped_lock lock(mLock);
  const Json::Value& accounts = std::as_const(*mContent)["accounts"];
  for (const std::string& name : accounts.getMemberNames()) {
    const Account account = accountFrom(name, accounts[name]);
    if (token == account.stoken() || token == account.ptoken() || token == account.mvtk() ||
        token == account.accessToken()) {
      return account;
    }
  }
  return std::nullopt;
}

std::vector<Play> ViewerStore::plays(const std::string& viewer) const {
  std::vector<Play> plays;
  for (const Json::Value& play : read("plays", viewer)) plays.push_back(playFrom(play));
  return plays;
}

void ViewerStore::addPlay(const std::string& viewer, const Play& play) {
  const auto isReplaced = [&](const Play& earlier) {
    return earlier.videoId == play.videoId ||
           (!play.showId.empty() && earlier.showId == play.showId);
  };
  change([&](Json::Value& content) {
    Json::Value plays;
    plays.append(stored(play));
    appendOthers(content["plays"][viewer], isReplaced, plays);
    content["plays"][viewer] = plays;
  });
}

void ViewerStore::removePlays(const std::string& viewer,
                              const std::function<bool(const Play&)>& isMeant) {
  change([&](Json::Value& content) {
    Json::Value plays(Json::arrayValue);
    appendOthers(content["plays"][viewer], isMeant, plays);
    content["plays"][viewer] = plays;
  });
}

std::vector<Comment> ViewerStore::comments(const std::vector<std::string>& videoIds) const {
  std::vector<Comment> comments;
  for (const std::string& videoId : videoIds) {
    for (const Json::Value& each : read("comments", videoId)) {
      Comment comment = commentFrom(each);
      comment.id = kFirstCommentId + std::ssize(comments);
      comments.push_back(std::move(comment));
    }
  }
  return comments;
}

void ViewerStore::addComment(const std::string& videoId, const Comment& comment) {
  change([&](Json::Value& content) {
    Json::Value value;
    value["user"] = comment.userId;
    value["text"] = comment.text;
    value["at"] = comment.milliseconds;
    value["properties"] = comment.properties;
    content["comments"][videoId].append(value);
  });
}

}  // namespace service
