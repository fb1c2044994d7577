/*
 * Makes up the catalogue of sample titles and playlists. Each shelf lists names, and makeTitle
 * derives the rest of a title from its place on the shelf and a number taken from its id. A few
 * fixed ids then get special traits, such as a second language or a password. Both lists are built
 * on first use and stay unchanged, so pointers and references into them remain valid.
 */
#include "service/samples.h"

#include <algorithm>
#include <sstream>

#include "service/films/scenery.h"
#include "service/texts.h"

namespace service {
namespace {

constexpr struct Shelf {
  Category category;
  const char* idStem;
  const char* episodeWord;  // none for films
  // Split at white space, so each piece of the literal but the last must end in a space. The place
  // of a name sets its id: a name put in the middle shifts all later ids, those in samples.h and
  // the playlists included.
  const char* names;
} kShelves[] = {
    {kFilms, "Film", nullptr,
     "远山来信 晴空之下 月落长河 沙丘尽头 青谷回声 紫夜列车 樱色黎明 极光旅人 落日邮差 "
     "云上牧场 星夜航线 金色驿站 雾林小屋 霓虹山丘 初雪之前 深蓝守望 黄昏渡口 风起高原 "
     "午夜灯塔 琥珀之路 竹海听雨 银河便利店 薄暮花园 北境微光 山顶的秘密 夏日远足 "
     "月亮修理铺 大漠孤烟 春山可望 流星车站 粉色地平线 夜航西飞鸟 晚霞收集者 一路向南 "
     "第七颗星 秋日长卷 苔原之歌 不眠山谷 晨雾未散 绿光海岸 归途有风 白云深处 长夜将明 "
     "暖阳小镇 松间明月"},
    {kSeries, "Series", "集",
     "千山暮色 晴川岁月 月下长亭 黄沙古道 青岭人家 紫陌星辰 朝雾小城 极夜来客 三日黄昏 "
     "云端事务所 守夜人日记 麦浪时节 茶山往事 星河彼岸"},
    {kVariety, "Variety", "期",
     "出发吧朋友 山间厨房 星空音乐会 落日脱口秀 周末去露营 深夜故事会 早安旅行团"},
    {kDocumentaries, "Documentary", "集",
     "大地的褶皱 云的一生 夜空图鉴 沙的旅程 森林呼吸 暮光之境 四季山居"},
    {kAnimation, "Animation", "集",
     "小狐狸看日落 云朵快递 月兔巡夜记 沙漠小火车 蘑菇森林 星星魔法屋 桃子山物语"},
};

constexpr const char* kBlurbs[] = {
    "翻过群山，只为见你一面", "一段慢下来的旅程", "光落下的地方就是家",    "风会记得每一个故事",
    "在路上，遇见自己",       "把日子过成风景",   "天亮之前，还有很远的路"};

int episodesOf(const Title& show) {
  if (show.id == samples::kLongShow) return 130;
  if (show.id == samples::kShortShow) return 3;
  // Outside the variety shelf a remainder of 0 to 18 gives 6 to 24 episodes.
  return show.category.id == kVariety.id ? 12 : 6 + numberOf(show.id) % 19;
}

void dub(Title& title) {
  // Works on a copy of each video, so the original keeps its id: "sampleFilm1" stays, and
  // "sampleFilm1en" joins the dubbed ones.
  for (Video video : title.videos) {
    video.id = samples::inEnglish(video.id);
    title.dubbed.push_back(video);
  }
}

// Must run last in makeTitle: it replaces the blurb set there, and dub needs the finished list of
// videos.
void addPeculiarities(Title& title) {
  if (title.id == samples::kFilm) {
    title.blurb = "国语、英语，带字幕";
    title.hasSubtitle = true;
    dub(title);
  } else if (title.id == samples::kDubbedShow) {
    title.blurb = "国语、英语";
    dub(title);
  } else if (title.id == samples::kPaidFilm) {
    title.blurb = "会员影片，可以试看";
    title.isPaid = true;
  } else if (title.id == samples::kLockedFilm) {
    title.password = samples::kPassword;
    title.blurb = "观看密码 " + title.password;
  }
}

Title makeTitle(const Shelf& shelf, int index, const std::string& name) {
  Title title{samples::kIdPrefix + (shelf.idStem + std::to_string(index + 1)), name, shelf.category,
              shelf.episodeWord != nullptr};
  const int luck = numberOf(title.id);
  title.blurb = kBlurbs[luck % std::size(kBlurbs)];
  // Genre and area go round in fives and threes, so 15 names in a row cover every pair of them
  // once.
  title.genre = kGenres[index % std::size(kGenres)];
  title.area = kAreas[index % std::size(kAreas)];
  // Remainders of 0 to 3 give the years 2026 down to 2023; the score below lies between 75 and 97.
  title.year = kNewestYear - luck % kYears;
  title.score = 75 + luck % 23;
  title.mood = index % kMoods;  // the names are in the order of the moods
  // A film is its own single video, under the same id. A show gets one per episode instead, such
  // as "sampleSeries9e3", named "三日黄昏 第3集".
  if (!title.isShow) title.videos.push_back({title.id, name});
  for (int number = 1; title.isShow && number <= episodesOf(title); ++number) {
    title.videos.push_back({samples::episodeId(title.id, number),
                            name + " 第" + std::to_string(number) + shelf.episodeWord, number});
  }
  addPeculiarities(title);
  return title;
}

// `firstFilm` counts from 1, as the ids do. They are not looked up, so the films must exist on the
// shelf: it has 45, and the two playlists use 33 to 38 and 39 to 45.
Playlist makePlaylist(const char* id, const char* name, int firstFilm, int films) {
  Playlist playlist{id, name, {}};
  for (int film = firstFilm; film < firstFilm + films; ++film) {
    playlist.videoIds.push_back(samples::kIdPrefix + ("Film" + std::to_string(film)));
  }
  return playlist;
}

}  // namespace

const std::vector<Title>& sampleTitles() {
  // Built once, even if several threads ask first, and never freed, so it can still be used while
  // the program shuts down.
  static const auto& titles = *new std::vector<Title>([] {
    std::vector<Title> all;
    for (const Shelf& shelf : kShelves) {
      std::istringstream names(shelf.names);
      // Starts anew on each shelf, so every category has its own number 1.
      int index = 0;
      for (std::string name; names >> name;) all.push_back(makeTitle(shelf, index++, name));
    }
    return all;
  }());
  return titles;
}

const std::vector<Playlist>& samplePlaylists() {
  static const auto& playlists = *new std::vector<Playlist>{
      makePlaylist(samples::kPlaylist, "周末片单", 33, 6), makePlaylist("9002", "夜色片单", 39, 7)};
  return playlists;
}

const Playlist* findPlaylist(const std::string& id) {
  const auto found = std::ranges::find(samplePlaylists(), id, &Playlist::id);
  return found == samplePlaylists().end() ? nullptr : &*found;
}

const Playlist* playlistWith(const std::string& videoId) {
  for (const Playlist& playlist : samplePlaylists()) {
    // No film is in both playlists, so the first hit is the only one.
    if (std::ranges::count(playlist.videoIds, videoId) > 0) return &playlist;
  }
  return nullptr;
}

}  // namespace service
