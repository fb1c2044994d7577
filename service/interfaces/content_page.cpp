// The pages of the channels, and the recommendations for one show.

#include <algorithm>
#include <set>

#include "service/interfaces/content_items.h"
#include "service/samples.h"
#include "service/texts.h"

namespace service {
namespace {

using Modules = std::vector<Json::Value>;

constexpr size_t kLine = 7;  // items; a line with fewer is not shown
constexpr size_t kCarousel = 6;
constexpr size_t kFewestHits = 5;  // a shorter list is not shown
constexpr size_t kFocus = 11;
constexpr size_t kRanked = 10;
// Titles of a channel's page: they fill its lines whether 5, 6 or 7 fit into one.
constexpr size_t kListed = 5 * 6 * 7;
// Also the label of the last case in homePage(). Raising it without adding a page there would
// leave page 3 empty.
constexpr int kHomePages = 3;
// Page 2 starts at id 200, so a page may use up to 100 ids before it runs into the next. The first
// home page needs 20: 8 modules and 12 components.
constexpr int kIdsOfAPage = 100;

// So many from the place `first` on. Behind the last title they begin again, but none comes twice.
Titles some(const Titles& titles, size_t first, size_t count) {
  Titles chosen;
  // Of 10 titles, 4 from place 8 are those at 8, 9, 0 and 1. The count is held to the list's size,
  // which also keeps an empty list from reaching the division by 0.
  for (size_t i = 0; i < std::min(count, titles.size()); ++i) {
    chosen.push_back(titles[(first + i) % titles.size()]);
  }
  return chosen;
}

// Sorts its own copy, best first. Titles with equal scores stay in the catalogue's order.
Titles bestOf(Titles titles) {
  std::ranges::stable_sort(titles, std::greater(), &Title::score);
  return titles;
}

// Assembles the modules of one request's pages, without ids, which pageWith() adds later. It keeps
// only a reference to the question, so it must not outlive it, and all its pointers to titles lead
// into the catalogue that the question holds.
class PageMaker {
 public:
  explicit PageMaker(const Question& question) : mQuestion(question) {}

  Modules homePage(int64_t number) const;
  Modules channelPage(const std::string& name, int64_t number) const;
  Json::Value recommendations(const std::string& showId) const;

  Titles channel(const std::string& name) const {
    return titlesOfChannel(mQuestion.catalogue(), name);
  }

 private:
  Titles newestOwn() const;
  Titles featured() const;
  Json::Value head(const Titles& titles, const Category& followed) const;
  Json::Value followedShows(const Category& category) const;
  // Needs at least one title, since the first one is shown larger and gets extra properties.
  Json::Value focus(const std::string& title, const Titles& titles) const;
  Json::Value tiles(const char* tag, const Titles& titles) const;
  Json::Value tileModule(const std::string& title, const char* tag, const Titles& titles) const;
  Json::Value listing(const std::string& heading, Titles titles) const;
  Json::Value emptyShelf() const;
  Json::Value changingTiles(const std::string& title, const Titles& titles) const;
  Json::Value tabs() const;
  Json::Value specials() const;
  Json::Value pictures(const std::string& title, const Titles& titles, bool inCircles) const;
  Json::Value rankings() const;
  Json::Value track() const;

  const Question& mQuestion;
};

// Those that the viewer hasn't begun come first.
Titles PageMaker::newestOwn() const {
  std::string viewer = mQuestion.parameter("userId");
  if (viewer.empty()) {
    // Without a user's id the viewer is the guest of the device that "systemInfo" names.
    viewer = guestOn(jsonObject(mQuestion.parameter("systemInfo"))["ztdid"].asString());
  }
  std::set<std::string> seen;
  for (const Play& play : mQuestion.plays(viewer)) {
    // Notes the title and not the video, so one episode played marks the whole show as begun.
    // Plays of films that are away are passed over.
    if (const auto entry = mQuestion.catalogue().find(play.videoId)) seen.insert(entry->title.id);
  }
  Titles titles = channel(kOwnChannel);
  std::ranges::stable_sort(titles, std::greater(), [&](const Title* title) {
    // Compared in descending order, true comes before false: unseen titles lead, and within both
    // groups the one with the latest time is first.
    return std::pair(!seen.contains(title->id), title->time);
  });
  return titles;
}

// The user's titles, then a sample of each mood and those that show what the client can do.
Titles PageMaker::featured() const {
  Titles titles = newestOwn();
  for (const char* id :
       {samples::kFilm, "sampleSeries3", "sampleFilm2", "sampleFilm8", "sampleVariety4",
        "sampleAnimation6", samples::kLongShow, "sampleFilm5", "sampleFilm11", samples::kPaidFilm,
        "sampleDocumentary2", "sampleFilm7", "sampleFilm4", "sampleSeries8", samples::kLockedFilm,
        "sampleFilm6", samples::kVarietyShow}) {
    // value() throws when the catalogue lacks the id, so each id in this list has to remain one of
    // the samples.
    titles.push_back(&mQuestion.catalogue().find(id).value().title);
  }
  return titles;
}

// A guest's are known only to the client, which fills the component itself.
Json::Value PageMaker::followedShows(const Category& category) const {
  const std::string user = mQuestion.parameter("userId");
  Json::Value items(Json::arrayValue);
  for (const Play& play : mQuestion.plays(user)) {
    const auto entry = mQuestion.catalogue().find(play.videoId);
    // Skips single films and films that are away, and takes nothing more once a line is full.
    if (!entry || play.showId.empty() || items.size() == kLine) continue;
    // At least 1, because the length is divided by below.
    const int64_t length = std::max<int64_t>(mQuestion.films.milliseconds(*entry), 1);
    Json::Value& item = items.append(itemOf(mQuestion, entry->title, kWide));
    // The position is capped at the length, so the share never exceeds 100. 30 minutes of 45 give
    // 1800000 * 100 / 2700000, thus 66%.
    item["subtitle"] = nameWithin(entry->title, entry->video) + " 看至" +
                       std::to_string(std::min(play.milliseconds, length) * 100 / length) + "%";
    // Replaces the link to the show that itemOf() has set, so that the client opens the episode
    // last played.
    item["action"]["extra"]["value"] = "mirvo://play?vid=" + entry->video.id;
  }
  Json::Value component =
      componentOf(user.empty() ? "NUV_Q_HOME_LOACL_SUBSCRIBE" : "NUV_LUNBO_ZHUIJU", items);
  component["title"] = "我在追";
  component["extraExtend"]["position"] = category.name;
  return component;
}

Json::Value PageMaker::head(const Titles& titles, const Category& followed) const {
  const Titles turning = some(titles, 0, kCarousel);
  // The ranking leaves out what already turns in the carousel, unless fewer than 5 titles remain.
  // Of 17 titles 11 are left and serve; of 9 only 3, so all 9 are ranked.
  Titles hits(titles.begin() + static_cast<ptrdiff_t>(turning.size()), titles.end());
  if (hits.size() < kFewestHits) hits = titles;
  Json::Value hot =
      componentOf("NUV_LUNBO_REBANG", itemsOf(mQuestion, some(bestOf(hits), 0, kLine), kWide));
  hot["title"] = "热播榜";
  const Json::Value turns = componentOf("NUV_TURNS_1", itemsOf(mQuestion, turning, kBanner));
  return moduleOf("NUV_TAG_JOIN", "", {turns, followedShows(followed), hot});
}

Json::Value PageMaker::focus(const std::string& title, const Titles& titles) const {
  Json::Value items = itemsOf(mQuestion, titles, kWide);
  Json::Value& first = items[0]["property"];
  // The first item alone also gets an upright picture, besides the wide one that all have.
  first["verticalImg"] = pictureAddress(mQuestion, titles[0]->id, kTall);
  first["category"] = titles[0]->category.name;
  const Title& lead = *titles[0];
  if (!lead.isOwn())
    first["info"] = std::to_string(lead.year) + " / " + lead.area + " / " + lead.genre;
  return moduleOf("NORMAL", title, {componentOf("NUV_FOCUS_H_LIST", items, 2)});
}

constexpr const char* kWideTiles = "NUV_TILE_H_LIST";
constexpr const char* kTallTiles = "NUV_TILE_V_LIST";

Json::Value PageMaker::tiles(const char* tag, const Titles& titles) const {
  // Compares the text of the tag; two `const char*` would be compared by address.
  const Shape& shape = std::string_view(tag) == kWideTiles ? kWide : kTall;
  // Counts full lines only: 14 titles make 2 lines, 13 make 1 and fewer than 7 make none.
  return componentOf(tag, itemsOf(mQuestion, titles, shape),
                     static_cast<int>(titles.size() / kLine));
}

Json::Value PageMaker::tileModule(const std::string& title, const char* tag,
                                  const Titles& titles) const {
  return moduleOf("NORMAL", title, {tiles(tag, titles)});
}

Json::Value PageMaker::listing(const std::string& heading, Titles titles) const {
  // The list is filled up with free places to whole lines of 7, so 10 titles become 14 items in 2
  // lines. An empty list gets one line of free places, on which emptyShelf() relies.
  Json::Value items = itemsOf(mQuestion, titles, kTall);
  while (items.empty() || items.size() % kLine != 0) items.append(freePlace());
  Json::Value component = componentOf(kTallTiles, items, static_cast<int>(items.size() / kLine));
  component["extraExtend"]["wrap"] = 1;  // in lines of as many as fit
  return moduleOf("NORMAL", heading, {component});
}

Json::Value PageMaker::emptyShelf() const {
  const OwnFolder& folder = mQuestion.catalogue().ownFolder();
  const std::string path = validUtf8(folder.path);
  // Tells apart a folder that is missing, one that was looked through without a find, and one
  // whose search isn't finished. The last is the case for all other states.
  const auto [heading, hint] =
      folder.state == OwnFolder::kMissing ? std::pair("找不到影片文件夹", path)
      : folder.state == OwnFolder::kSeen ? std::pair("还没有影片", "请把影片放进 " + path)
                                         : std::pair("正在查找影片", path);
  Json::Value shelf = listing(heading, {});
  shelf["components"][0]["title"] = hint;
  return shelf;
}

Json::Value PageMaker::changingTiles(const std::string& title, const Titles& titles) const {
  Json::Value component = tiles(kTallTiles, some(titles, 0, 2 * kLine));
  // Puts back the 2 lines that tiles() has counted for 14 titles. One line is shown, and the other
  // seven are in reserve for the change that the text offers.
  component["line"] = 1;
  component["changeText"]["text"] = "换一换";
  return moduleOf("NORMAL", title, {component});
}

Json::Value PageMaker::tabs() const {
  std::vector<Json::Value> components;
  // Each category becomes a component of the same module, and the component's title names its tab.
  for (const Category& category : {kVariety, kDocumentaries, kAnimation}) {
    components.push_back(tiles(kWideTiles, some(channel(category.name), 0, kLine)));
    components.back()["title"] = category.name;
  }
  return moduleOf("NUV_TAB", "换个口味", components);
}

Json::Value PageMaker::specials() const {
  Json::Value items;
  for (const Playlist& playlist : samplePlaylists()) {
    // The first video lends the playlist its picture and is where playing starts, so a playlist
    // must not be empty.
    const std::string& first = playlist.videoIds.front();
    items.append(linkItem(playlist.name, pictureAddress(mQuestion, first, kBanner),
                          "mirvo://play?vid=" + first + "&playlist_id=" + playlist.id));
  }
  items.append(linkItem("山间慢直播", pictureAddress(mQuestion, "sampleFilm5", kBanner),
                        std::string("mirvo://live?liveid=") + samples::kLiveRoom));
  return moduleOf("NORMAL", "片单与直播", {componentOf("NUV_LUNBO_A", items)});
}

Json::Value PageMaker::pictures(const std::string& title, const Titles& titles,
                                bool inCircles) const {
  Json::Value component =
      componentOf("NUV_PIC_LIST", itemsOf(mQuestion, titles, inCircles ? kSquare : kTall));
  component["extraExtend"]["tagmodel"] = inCircles ? 0 : 1;
  return moduleOf("NORMAL", title, {component});
}

Json::Value PageMaker::rankings() const {
  Json::Value items;
  // The home channel is no category, so channel() gives all titles for it and the first tab ranks
  // across everything.
  for (const char* name : {kHomeChannel, kSeries.name, kFilms.name}) {
    Json::Value& tab = items.append(Json::objectValue);
    tab["title"] = name + std::string("榜");
    // Goes into "itemData", where addPositions() looks for nested items. They are numbered here
    // because componentOf() numbers only the tabs.
    tab["itemData"] = numbered(itemsOf(mQuestion, some(bestOf(channel(name)), 0, kRanked), kTall));
  }
  Json::Value component = componentOf("NUV_RANK_A", items);
  // The number of tabs, not of the titles in them.
  component["itemNum"] = items.size();
  return moduleOf("NORMAL", "排行榜", {component});
}

Json::Value PageMaker::track() const {
  const Titles shows = some(channel(kSeries.name), 0, 3);
  // Recommends what follows the first of the three shows, so the channel must have at least one.
  // The names of all three go along under their ids.
  Json::Value component = recommendations(shows.front()->id);
  component["recommendDrawerName"] = "猜你在追";
  for (const Title* show : shows) component["showListExtra"][show->id] = show->name;
  return moduleOf("NORMAL", "为你推荐", {component});
}

Json::Value PageMaker::recommendations(const std::string& showId) const {
  const Titles shows = channel(kSeries.name);
  // Starts behind the given show and wraps around: of 8 shows, the one at place 6 is followed by
  // 7, 0, 1 and so on up to 5, without itself. An unknown id gives the list's size as its place,
  // and the choice then begins at place 1.
  const size_t place = std::ranges::find(shows, showId, &Title::id) - shows.begin();
  return componentOf("NUV_TRACK_SPECULATE",
                     itemsOf(mQuestion, some(shows, place + 1, kLine), kTall));
}

Modules PageMaker::homePage(int64_t number) const {
  const Titles films = channel(kFilms.name);
  switch (number) {
    case 1:
      // The carousel in head() takes the first 6 featured titles and the focus the next 11. That
      // is just enough for the 17 samples; with titles of the user's in front, the last samples
      // drop out of both.
      return {head(featured(), kSeries),
              focus("正在热播", some(featured(), kCarousel, kFocus)),
              changingTiles("电影", films),
              tileModule("电视剧", kWideTiles, some(channel(kSeries.name), 0, kLine)),
              specials(),
              tabs(),
              rankings(),
              track()};
    case 2:
      // The film slices of the home pages follow on from each other: page 1 offers places 0 to 13,
      // page 2 has 14 to 20 and 21 to 27, page 3 has 28 to 41. With fewer than 42 films they begin
      // again from the front.
      return {pictures("专题", some(films, 2 * kLine, kLine), false),
              tileModule("高分电影", kTallTiles, some(bestOf(films), 0, kLine)),
              pictures("风景", some(films, 3 * kLine, kLine), true)};
    case kHomePages:
      return {tileModule("更多电影", kWideTiles, some(films, 4 * kLine, 2 * kLine))};
    default:
      return {};
  }
}

Modules PageMaker::channelPage(const std::string& name, int64_t number) const {
  const Titles titles = channel(name);
  // Only for the first page. In practice this is the user's channel, as the others fall back to
  // all titles.
  if (titles.empty() && number == 1) return {emptyShelf()};
  // With 300 titles, page 1 lists 210 and page 2 the other 90. Page 0 and pages past the end are
  // empty and give no modules.
  const auto listed = pageOf(titles, number, kListed);
  if (listed.empty()) return {};
  Modules modules;
  if (number == 1) {
    modules = {filterDrawer(name),
               head(name == kOwnChannel ? newestOwn() : titles, titles.front()->category)};
  }
  // Only the first page has a heading, so that later ones read on as the same list.
  modules.push_back(listing(number == 1 ? name : "", {listed.begin(), listed.end()}));
  return modules;
}

// Keeps unknown names out, for which titlesOfChannel() would otherwise give all titles.
bool isChannel(const std::string& name) {
  return name == kHomeChannel || name == kOwnChannel ||
         std::ranges::count(kCategories, name, &Category::name) > 0;
}

}  // namespace

Answer contentPage(const Question& question) {
  const PageMaker maker(question);
  const std::string scene = question.parameter("sence");
  const std::string channel = question.parameter("channel");
  // The two scenes are answered before the channel is checked, so they work without one.
  if (scene == "nuv_play_right") return jsonAnswer(Json::objectValue);
  if (scene == "nuv_watch_record") {
    const Json::Value component = maker.recommendations(question.parameter("showId"));
    return jsonAnswer(pageWith(scene, {moduleOf("NORMAL", "", {component})}, 1));
  }
  if (!isChannel(channel)) return notFound();

  const int number =
      static_cast<int>(std::clamp<int64_t>(question.number("pageNo", 1), 0, 100'000));
  const bool isHome = channel == kHomeChannel;
  Json::Value answer =
      pageWith(channel, isHome ? maker.homePage(number) : maker.channelPage(channel, number),
               number * kIdsOfAPage);
  answer["data"]["hasNext"] =
      isHome ? number < kHomePages : number * kListed < maker.channel(channel).size();
  return jsonAnswer(answer);
}

}  // namespace service
