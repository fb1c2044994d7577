// The pages for the client's web views and for the browser.

#include <algorithm>

#include "common/xo/util/encodings.h"
#include "service/pages.h"
#include "service/samples.h"
#include "service/texts.h"

namespace service {
namespace {

constexpr int kMostCards = 100;

std::string cardsOf(const Question& question, const std::vector<const Title*>& titles) {
  std::string cards;
  for (const Title* title : pageOf(titles, 1, kMostCards)) {
    std::string facts = title->category.name;
    if (title->isShow) facts += " · " + std::to_string(title->videos.size()) + " 集";
    if (!title->genre.empty()) facts += " · " + title->genre;
    cards += filled("card.html", {{"kind", title->isShow ? "showid" : "videoid"},
                                  {"id", title->id},
                                  {"picture", pictureAddress(question, title->id, kTall)},
                                  {"name", escaped(title->name)},
                                  {"facts", facts}});
  }
  return cards;
}

Answer cardPage(const Question& question, const std::string& heading, const std::string& line,
                const std::vector<const Title*>& titles) {
  return page(heading, filled("cards.html", {{"heading", escaped(heading)},
                                             {"line", escaped(line)},
                                             {"cards", cardsOf(question, titles)}}));
}

}  // namespace

Answer searchPage(const Question& question) {
  const std::string path = question.request.path();
  const std::string_view start = "/search/q_";
  if (!path.starts_with(start)) return notFound();
  const std::string key = validUtf8(xo::utils::urldecode(path.substr(start.size()), true));
  const auto hits = question.catalogue().search(key);
  return cardPage(question, "“" + key + "”",
                  hits.empty() ? "没有找到相关的影片，换个词试试吧。"
                               : "找到 " + std::to_string(hits.size()) + " 部影片",
                  hits);
}

Answer subscribePage(const Question& question) {
  std::vector<const Title*> shows;
  for (const Title& title : question.catalogue().titles()) {
    if (title.isShow) shows.push_back(&title);
  }
  return cardPage(question, "订阅", "可以一集一集追下去的节目", shows);
}

Answer webChannelPage(const Question& question) {
  return page("发现", filled("discover.html",
                             {{"id", samples::kFilm},
                              {"name", question.catalogue().find(samples::kFilm)->title.name},
                              {"picture", pictureAddress(question, samples::kFilm, kBanner)},
                              {"base", question.baseAddress}}));
}

Answer liveRoomPage(const Question& question) {
  return page(
      "山间慢直播",
      filled("live_room.html", {{"picture", pictureAddress(question, "sampleFilm5", kBanner)}}));
}

// "id_ID.html"
Answer videoPage(const Question& question) {
  const std::string_view start = "id_";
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
