// The pages for the client's web views and for the browser.

#include "common/xo/util/encodings.h"
#include "service/pages.h"
#include "service/samples.h"
#include "service/texts.h"

namespace service {
namespace {

// The pages are made by filling HTML templates with texts and addresses, and page or plainPage
// turns them into answers. searchPage takes the words from the path, searches the catalogue and
// joins one card for each hit; cardOf builds the card and factsOf the line of facts on it. A hit
// without a video stands for its whole title, so a series shows its number of episodes there, as
// in "· 12 集", while a single episode shows the name of its show.
std::string factsOf(const Hit& hit) {
  std::string facts = hit.title.category.name;
  if (hit.title.isShow && hit.title.category.id != kFilms.id) {
    facts += " · " + (hit.video ? hit.title.name : std::to_string(hit.title.videos.size()) + " 集");
  }
  if (!hit.title.genre.empty()) facts += " · " + hit.title.genre;
  return facts;
}

// Only a show as a whole is opened by "showid"; a title that is no show goes by "videoid" even
// when the hit has no video and the title's id is used. Name and facts are escaped here, because
// the finished cards are put into the page as markup and can no longer be escaped there.
std::string cardOf(const Question& question, const Hit& hit) {
  const std::string& id = hit.video ? hit.video->id : hit.title.id;
  return filled("card.html", {{"kind", hit.title.isShow && !hit.video ? "showid" : "videoid"},
                              {"id", id},
                              {"picture", pictureAddress(question, id, kTall)},
                              {"name", escaped(hit.name())},
                              {"facts", escaped(factsOf(hit))}});
}

constexpr const char* kBookmark = "M6.5 4h11v16.5l-5.5-4.3-5.5 4.3z";
constexpr const char* kMagnifier = "M16.5 10.5a6 6 0 1 1-12 0a6 6 0 1 1 12 0zM14.8 14.8l4.7 4.7";

// The icon is an outline in a square of 24 points.
Answer emptyPage(const std::string& title, const char* icon, const std::string& text) {
  // The text is escaped here, so callers pass it plain. The icon is path data from the constants
  // above and goes in unchanged.
  return page(title, filled("empty.html", {{"icon", icon}, {"text", escaped(text)}}));
}

}  // namespace

Answer searchPage(const Question& question) {
  const std::string path = question.request.path();
  const std::string_view start = "/search/q_";
  if (!path.starts_with(start)) return notFound();
  // The prefix is cut from the path before decoding, so encoded characters in the words cannot
  // disturb it. The repair comes after the decoding, as percent codes can yield bytes that are no
  // valid UTF-8.
  const std::string key = validUtf8(xo::utils::urldecode(path.substr(start.size()), true));
  const std::vector<Hit> hits = question.catalogue().search(key);
  const std::string heading = "“" + key + "”";
  if (hits.empty()) return emptyPage(heading, kMagnifier, "没有找到相关的影片，换个词试试吧。");
  std::string cards;
  for (const Hit& hit : hits) cards += cardOf(question, hit);
  const std::string line = "找到 " + std::to_string(hits.size()) + " 部影片";
  return page(heading, filled("cards.html", {{"line", line}, {"cards", cards}}));
}

Answer subscribePage(const Question&) {
  return emptyPage("订阅", kBookmark, "本地服务没有订阅，你看过的剧集在首页的“我在追”里。");
}

Answer webChannelPage(const Question& question) {
  // The sample film must be in the catalogue, since its title is read without a test.
  return page("发现", filled("discover.html",
                             {{"id", samples::kFilm},
                              {"name", question.catalogue().find(samples::kFilm)->title.name},
                              {"picture", pictureAddress(question, samples::kFilm, kBanner)},
                              {"base", question.baseAddress}}));
}

// The picture needs no entry in the catalogue: pictureAddress makes an address for an unknown id
// too, just without a time.
Answer liveRoomPage(const Question& question) {
  return page(
      "山间慢直播",
      filled("live_room.html", {{"picture", pictureAddress(question, "sampleFilm5", kBanner)}}));
}

// "id_ID.html"
Answer videoPage(const Question& question) {
  const std::string_view start = "id_";
  // "id_ab.html" is cut at its last dot to "id_ab", and the id "ab" is what follows the prefix. A
  // name without the prefix is answered like an unknown id.
  const std::string name = question.rest.substr(0, question.rest.rfind('.'));
  const auto entry =
      name.starts_with(start) ? question.catalogue().find(name.substr(start.size())) : std::nullopt;
  if (!entry) return notFound();
  return page(
      entry->video.name,
      filled("video.html", {{"name", escaped(entry->video.name)},
                            {"blurb", escaped(entry->title.blurb)},
                            {"picture", pictureAddress(question, entry->video.id, kBanner)}}));
}

Answer userPage(const Question&) {
  return plainPage("个人主页", "你的观看记录和弹幕都保存在这台电脑上。");
}

Answer helpPage(const Question&) {
  return plainPage("投屏帮助",
                   "请让电视和这台电脑连接同一个网络，并打开电视的 DLNA 功能。"
                   "本地服务的影片只能投给这台电脑上的播放器；下载好的影片可以投给任何电视。");
}

Answer feedbackPage(const Question&) {
  return plainPage("意见反馈", "你正在使用本地服务，它不收集反馈。");
}

Answer styleSheet(const Question&) {
  return {.headers = {"Content-Type: text/css"}, .body = filled("style.css", {})};
}

}  // namespace service
