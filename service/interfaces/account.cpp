// The open API's tokens, and what it tells about a user.

#include <json/json.h>

#include "service/interface.h"
#include "service/texts.h"

namespace service {
namespace {

// Success is 1 here, not 0, while authCode reports its own success as a "resultCode" of 0.
constexpr int kSuccess = 1;  // as the exchange's "error"
constexpr int kNotSignedIn = -1;
constexpr int kAuthCodeLifeMilliseconds = 600000;
constexpr int kOfferSignIn = 1;  // what the client shows in place of a paid video
constexpr int kOfferMembership = 3;

// Automatic login has no stoken, so any token will do.
std::optional<Account> askingAccount(const Question& question) {
  // The first parameter that belongs to an account decides. One that matches none doesn't end the
  // search, and the system parameters' access token is tried last.
  for (const char* name : {"stoken", "ptoken", "mvtk"}) {
    if (auto account = question.viewers.accountOf(question.parameter(name))) return account;
  }
  const auto token = question.system.find("access_token");
  return token == question.system.end() ? std::nullopt : question.viewers.accountOf(token->second);
}

// Runs `fill` only for a known account. For all others the answer holds just the error, so the
// callers need no check of their own and may rely on the account they are given.
Answer forAccount(const Question& question,
                  const std::function<void(const Account&, Json::Value&)>& fill) {
  Json::Value answer;
  if (const auto account = askingAccount(question)) {
    fill(*account, answer);
  } else {
    answer["error"] = kNotSignedIn;
    answer["errmsg"] = "not signed in";
  }
  return jsonAnswer(answer);
}

}  // namespace

// The three tokens handed out here are among those that askingAccount() takes back: "stoken" and
// "mvtk" as parameters, "access_token" from the system parameters.
Answer exchangeTokens(const Question& question) {
  return forAccount(question, [](const Account& account, Json::Value& answer) {
    answer["error"] = kSuccess;
    answer["data"]["access_token"] = account.accessToken();
    answer["data"]["mxid"] = account.id;
    answer["data"]["stoken"] = account.stoken();
    answer["data"]["mvtk"] = account.mvtk();
  });
}

Answer verifyCookie(const Question& question) {
  return forAccount(question, [](const Account& account, Json::Value& answer) {
    answer["content"]["stoken"] = account.stoken();
    answer["content"]["mvtk"] = account.mvtk();
  });
}

Answer myInfo(const Question& question) {
  return forAccount(question, [&](const Account& account, Json::Value& answer) {
    // The remainder picks one of eight sample films as the portrait: 0 gives sampleFilm1 and 7
    // gives sampleFilm8.
    const std::string portrait = "sampleFilm" + std::to_string(1 + numberOf(account.name) % 8);
    Json::Value& user = answer["user"];
    user["id"] = account.id;
    user["name"] = account.name;
    user["profile_image_url"]["middle"] = pictureAddress(question, portrait, kSquare);
    user["profile_image_url"]["big"] = pictureAddress(question, portrait, kSquare);
  });
}

Answer membership(const Question& question) {
  return forAccount(question, [&](const Account& account, Json::Value& answer) {
    // Set before the check, so that a user without membership gets an empty object as "result" and
    // not a null.
    Json::Value& result = answer["result"] = Json::objectValue;
    if (!account.isMember) return;
    result["mmid"] = "100002";
    result["exptime"] = "2099-12-31 23:59:59";
    result["icon"] = markAddress(question);
  });
}

Answer tickets(const Question& question) {
  // A signed-in user has no tickets; without an account the answer is forAccount's error instead
  // of a total.
  return forAccount(question, [](const Account&, Json::Value& answer) { answer["total"] = 0; });
}

Answer authCode(const Question& question) {
  return forAccount(question, [](const Account& account, Json::Value& answer) {
    answer["resultCode"] = 0;
    // Derived from the access token alone, so the code stays the same for as long as that token
    // does. Nothing is stored for it here.
    answer["content"]["authCode"] = md5Text(account.accessToken());
    // 600000 milliseconds are ten minutes.
    answer["content"]["authCodeExpTime"] = kAuthCodeLifeMilliseconds;
  });
}

Answer payInfo(const Question& question) {
  const auto entry = question.catalogue().find(question.parameter("video_id"));
  Json::Value answer;
  // Stays an empty object for a film that is free or not found, so neither counts as an error.
  Json::Value& result = answer["result"] = Json::objectValue;
  if (entry && entry->title.isPaid) {
    // Being signed in decides which offer is shown: 3 with an account, 1 without. This interface
    // doesn't go through forAccount(), since a guest needs an answer too.
    result["display_template"] = askingAccount(question) ? kOfferMembership : kOfferSignIn;
    result["buy_link"] = question.baseAddress + "/";
  }
  return jsonAnswer(answer);
}

}  // namespace service
