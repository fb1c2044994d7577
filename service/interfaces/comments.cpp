// Bullet comments: made-up ones for the samples, and those that viewers have sent.

#include <json/json.h>

#include "common/osal/ascii_text.h"
#include "common/xo/util/encodings.h"
#include "service/interface.h"
#include "service/texts.h"

namespace service {
namespace {

constexpr int kSuccess = 1;
constexpr int kNotSignedIn = -102;
constexpr int kRefused = -1;
constexpr int64_t kMinute = 60'000;
constexpr int64_t kFirstMadeUpAt = 3000;
// With the first at 3000 ms, a film of 60 seconds gets 64 made-up comments, the last at 59700 ms.
constexpr int64_t kMadeUpEvery = 900;
constexpr size_t kLongestText = 1000;  // bytes

constexpr const char* kRemarks[] = {
    "前排打卡",     "这个配色太舒服了", "想去这里旅行",       "每一帧都是壁纸",   "音乐好治愈",
    "二刷来了",     "远处的山真好看",   "像坐在火车上看窗外", "弹幕里的各位晚安", "光线绝了",
    "心一下子静了", "有人一起看吗",     "已经截图了"};
// Five of the seven are white, so that coloured comments stay the exception. With 13 remarks, the
// pairs of colour and remark repeat only after 91 comments.
constexpr int kColours[] = {0xFFFFFF, 0xFFFFFF, 0xFFFFFF, 0xFFD866, 0xFFFFFF, 0x8BE0FF, 0xFFFFFF};

// The same question, with the parameters that its "msg" wraps.
Question unwrapped(Question question) {
  // Replaces the whole query, so parameters outside "msg" can't be read afterwards. Headers, and
  // with them the session, are unaffected.
  question.query = parametersOf(jsonObject(xo::utils::base64_decode(question.parameter("msg"))));
  return question;
}

// The result is turned into text first and that text is put into the gateway's data, so a client
// has to parse JSON twice.
Answer wrapped(int code, const Json::Value& data = Json::objectValue) {
  Json::Value result;
  result["code"] = code;
  result["data"] = data;
  Json::Value outer;
  outer["result"] = jsonText(result);
  return gatewayAnswer(outer);
}

// The user's films once went by their files' names and places.
std::vector<std::string> idsOf(const Catalogue& catalogue, const Video& video) {
  std::vector<std::string> ids;
  // An id counts only if the catalogue leads from it to this very video; a file's name may by now
  // belong to another. The check compares addresses, so `video` must come from the same catalogue.
  for (const std::string& id : {video.file.stem().native(), video.pathId, video.id}) {
    const auto named = catalogue.find(id);
    if (named && &named->video == &video) ids.push_back(id);
  }
  return ids;
}

std::vector<Comment> commentsOn(const Question& question, const Entry& entry) {
  std::vector<Comment> comments =
      question.viewers.comments(idsOf(question.catalogue(), entry.video));
  // The user's own films get no made-up comments, only those that were sent.
  if (entry.title.isOwn()) return comments;
  const int64_t length = question.films.milliseconds(entry);
  // Shifts the choice of remarks by the video's id, so that different films needn't open with the
  // same one.
  const int64_t start = numberOf(entry.video.id);
  for (int64_t id = 1, at = kFirstMadeUpAt; at < length; ++id, at += kMadeUpEvery) {
    const int colour = kColours[id % std::size(kColours)];
    comments.push_back({id, std::to_string(id), kRemarks[(start + id) % std::size(kRemarks)], at,
                        R"({"pos":3,"color":)" + std::to_string(colour) + "}"});
  }
  // Sent comments were put in first, and a stable sort keeps them ahead of made-up ones at the
  // same millisecond.
  std::ranges::stable_sort(comments, {}, &Comment::milliseconds);
  return comments;
}

Json::Value describe(const Comment& comment) {
  Json::Value value;
  value["id"] = comment.id;
  value["uid"] = comment.userId;
  value["content"] = comment.text;
  value["playat"] = comment.milliseconds;
  value["propertis"] = comment.properties;
  return value;
}

}  // namespace

Answer commentProfile(const Question& outer) {
  const Question question = unwrapped(outer);
  const auto entry = question.catalogue().find(question.parameter("vid"));
  if (!entry) return wrapped(kRefused);
  Json::Value data;
  // One "1" for each minute begun: 125000 ms give 2 + 1, thus "111". Even a film of length 0 has
  // one.
  data["m_points"] = std::string(question.films.milliseconds(*entry) / kMinute + 1, '1');
  return wrapped(kSuccess, data);
}

Answer listComments(const Question& outer) {
  const Question question = unwrapped(outer);
  const auto entry = question.catalogue().find(question.parameter("vid"));
  if (!entry) return wrapped(kRefused);
  const int64_t first = std::max<int64_t>(question.number("mat", 0), 0);
  Json::Value data;
  data["result"] = Json::arrayValue;
  for (const Comment& comment : commentsOn(question, *entry)) {
    // Counted from the first minute asked for. With "mat" 1 and "mcount" 2, a comment at 125000 ms
    // is in minute 2, gives 1 and is listed; one at 185000 ms gives 2 and is not.
    const int64_t minute = comment.milliseconds / kMinute - first;
    if (minute >= 0 && minute < question.number("mcount", 1))
      data["result"].append(describe(comment));
  }
  return wrapped(kSuccess, data);
}

Answer sendComment(const Question& outer) {
  const Question question = unwrapped(outer);
  const auto account = question.viewers.accountOf(question.header("x-sid"));
  if (!account) return wrapped(kNotSignedIn);
  const auto entry = question.catalogue().find(question.parameter("vid"));
  const std::string text = validUtf8(question.parameter("content"));
  const std::string properties = validUtf8(question.parameter("propertis"));
  // The fallback of -1 makes a missing or unreadable position fail the check below, where 0 would
  // place the comment at the film's start.
  const int64_t at = question.number("playat", -1);
  // The limit holds for text and properties together, and counts bytes: a Chinese character
  // usually takes three.
  if (!entry || at < 0 || Trimmed(text).empty() || text.size() + properties.size() > kLongestText) {
    return wrapped(kRefused);
  }
  // Stored under the video's present id, which is among those that commentsOn() looks up.
  question.viewers.addComment(entry->video.id, {0, account->id, text, at, properties});
  return wrapped(kSuccess);
}

}  // namespace service
