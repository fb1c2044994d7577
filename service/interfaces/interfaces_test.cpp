/*
 * Asks a running service what its clients ask, and checks the JSON, pages and pictures that come
 * back. The tests put films into the folder mFilms and expect them beside the built-in samples, so
 * expected totals are often a sum of both. The service takes notice of changed files in its own
 * time, hence waitUntil where an answer may lag behind the folder. Where something has to outlast
 * the process, a test calls restart between writing and reading. Some tests write to mService
 * directly, to make accounts or to leave entries in a form that the requests wouldn't produce.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <set>

#include "service/test_client.h"
#include "tests/support/media_file.h"
#include "tests/support/wait_until.h"

namespace service {
namespace {

using Interfaces = ServiceTest;
using testing::HasSubstr;
using testing::StartsWith;

// Follows the channels from the settings through their pages, as a client would, and hands the
// components it meets to check.
TEST_F(Interfaces, EveryChannelFillsItsModulesWithTitlesThatPlay) {
  for (int i = 1; i <= 6; ++i)
    copy_file(support::mediaFile(), mFilms / ("mine " + std::to_string(i) + ".mp4"));
  // Serves twice: as the least number of items for a tag, and as the full list of tags that must
  // turn up somewhere.
  const std::map<std::string, unsigned> leastItems = {{"NUV_TURNS_1", 6},
                                                      {"NUV_LUNBO_REBANG", 5},
                                                      {"NUV_LUNBO_A", 3},
                                                      {"NUV_FOCUS_H_LIST", 11},
                                                      {"NUV_TILE_H_LIST", 7},
                                                      {"NUV_TILE_V_LIST", 7},
                                                      {"NUV_PIC_LIST", 7},
                                                      {"NUV_Q_HOME_LOACL_SUBSCRIBE", 0},
                                                      {"NUV_RANK_A", 1},
                                                      {"NUV_TRACK_SPECULATE", 7},
                                                      {"NUV_CHANNEL_FILTER_OPTIMAL", 1}};
  // Both sets gather over all channels and pages, so they stand outside the loops.
  std::set<std::string> tags, positions;
  const auto check = [&](const Json::Value& component) {
    const std::string tag = component["template"]["tag"].asString();
    tags.insert(tag);
    EXPECT_GE(component["line"].asInt(), 1) << tag;
    // at throws for a tag that the table lacks, so a new kind of component fails here until it
    // gets a line above.
    EXPECT_GE(component["itemMap"].size(), leastItems.at(tag)) << tag;
    for (const Json::Value& item : component["itemMap"]) {
      // insert tells whether the value was new; a position used twice, even on different channels,
      // fails.
      EXPECT_TRUE(positions.insert(item["action"]["reportExtend"]["spm"].asString()).second);
      const std::string link = item["action"]["extra"]["value"].asString();
      if (!link.starts_with("mirvo://play?")) continue;
      const std::string pair = link.substr(0, link.find('&'));
      EXPECT_TRUE(mService->films().catalogue()->find(pair.substr(pair.find('=') + 1))) << link;
    }
  };

  const Reply config = get("/check?action=init");
  EXPECT_EQ(config.header("Content-Type"), "text/plain");
  const Json::Value channels = config.json()["method"]["mvmac_channel"]["data"];
  for (const Json::Value& channel : channels) {
    for (const Json::Value& item : channel["channelItmes"]) {
      // Such an entry has a web page of its own instead of modules.
      if (item["type"] == "H5") {
        EXPECT_THAT(get(item["url"].asString()).body, HasSubstr("external.execute"));
        continue;
      }
      Json::Value page;
      // The first round runs before there is a page to ask for hasNext.
      for (int number = 1; number == 1 || page["hasNext"].asBool(); ++number) {
        page = get("/columnbus?channel=" + encoded(item["channelId"].asString()) +
                   "&pageNo=" + std::to_string(number))
                   .json()["data"];
        ASSERT_FALSE(page["moduleList"].empty()) << item["channelId"] << number;
        for (const Json::Value& module : page["moduleList"]) {
          for (const Json::Value& component : module["components"]) check(component);
        }
      }
    }
  }
  // Tags outside the table have thrown in check, so equal sizes mean that all of its tags were
  // seen.
  EXPECT_EQ(tags.size(), leastItems.size());
  const Json::Value home = get("/columnbus?channel=精选").json()["data"]["moduleList"];
  EXPECT_GT(home.size(), 7u);
  // With films in the folder, the home page opens with the user's own and not with a sample.
  EXPECT_THAT(home[0]["components"][0]["itemMap"]["1"]["title"].asString(), StartsWith("mine"));
}

TEST_F(Interfaces, AChannelListsEachTitleOnceAndRepeatsNoneInItsHead) {
  constexpr size_t kOwnFilms = 211;  // more than a page
  // Links can't lead to another file system.
  const std::filesystem::path film = mFilms / "film 1.mp4";
  // One copy and 210 links to it make 211 films. They have the same contents and differ in name
  // alone, and must still be listed one by one.
  copy_file(support::mediaFile(), film);
  for (size_t i = 2; i <= kOwnFilms; ++i)
    create_hard_link(film, mFilms / ("film " + std::to_string(i) + ".mp4"));
  // Collects the titles of the wrapped components over all pages. A multiset keeps repeated
  // titles, which the cases below look for.
  const auto listedIn = [&](const char* channel) {
    std::multiset<std::string> listed;
    Json::Value page;
    for (int number = 1; number == 1 || page["hasNext"].asBool(); ++number) {
      page = get("/columnbus?channel=" + encoded(channel) + "&pageNo=" + std::to_string(number))
                 .json()["data"];
      for (const Json::Value& module : page["moduleList"]) {
        for (const Json::Value& component : module["components"]) {
          std::multiset<std::string> titles;
          for (const Json::Value& item : component["itemMap"]) {
            // Placeholders share one title and would look like a film listed twice.
            if (item["title"] != "mirvo:placeholder") titles.insert(item["title"].asString());
          }
          // Must come before merge, which empties titles. It also covers the components of the
          // head, which aren't gathered.
          EXPECT_EQ(std::set(titles.begin(), titles.end()).size(), titles.size()) << channel;
          if (component["extraExtend"]["wrap"] == 1) listed.merge(titles);
        }
      }
    }
    return listed;
  };
  // The first pages don't wait until all new files are known.
  ASSERT_TRUE(support::waitUntil([&] { return listedIn("我的影片").size() == kOwnFilms; }));
  const struct {
    const char* channel;
    // The user's films count as films too, so that channel has 211 + 45 = 256 titles.
    size_t titles;
  } cases[] = {{"我的影片", kOwnFilms}, {"电影", kOwnFilms + 45}, {"综艺", 7}};
  for (const auto& c : cases) {
    const std::multiset<std::string> listed = listedIn(c.channel);
    EXPECT_EQ(listed.size(), c.titles) << c.channel;
    // The same number with and without duplicates means that no title stands twice, neither on one
    // page nor across two.
    EXPECT_EQ(std::set(listed.begin(), listed.end()).size(), c.titles) << c.channel;
  }
}

// Takes the folder through three states in turn: empty, missing, and back with a film. The service
// runs on throughout, so it has to look at the folder anew.
TEST_F(Interfaces, AnEmptyFolderTellsWhereFilmsBelongAndAMissingOneThatItIs) {
  const auto heading = [&] {
    const Json::Value module = get("/columnbus?channel=我的影片").json()["data"]["moduleList"][0];
    return module["title"].asString() + ' ' + module["components"][0]["title"].asString();
  };
  // The channel is offered even while it has nothing to show, or the hint couldn't be reached.
  EXPECT_THAT(get("/check?action=init").body, HasSubstr("我的影片"));
  EXPECT_EQ(heading(), "还没有影片 请把影片放进 " + mFilms.string());
  remove_all(mFilms);
  EXPECT_EQ(heading(), "找不到影片文件夹 " + mFilms.string());
  create_directory(mFilms);
  copy_file(support::mediaFile(), mFilms / "mine.mp4");
  // Both titles are empty now, and only the blank that heading puts between them is left.
  EXPECT_EQ(heading(), " ");
  EXPECT_THAT(get("/columnbus?channel=我的影片").body, HasSubstr("\"mine\""));
}

TEST_F(Interfaces, TheHomePageBeginsWithTheNewestFilmThatTheViewerHasNotSeen) {
  // The newest is neither the first by name nor the last one copied, so neither order can pass for
  // the right one.
  for (const auto& [name, age] : {std::pair("a.mp4", 2), {"b.mp4", 1}, {"c.mp4", 3}}) {
    copy_file(support::mediaFile(), mFilms / name);
    // The copies are made within moments of each other, so their times are set apart by hand, in
    // hours.
    last_write_time(mFilms / name,
                    std::filesystem::file_time_type::clock::now() - std::chrono::hours(age));
  }
  const auto first = [&] {
    return get("/columnbus?channel=精选&systemInfo=" + encoded(R"({"ztdid":"device"})"))
        .json()["data"]["moduleList"][0]["components"][0]["itemMap"]["1"]["title"]
        .asString();
  };
  EXPECT_EQ(first(), "b");
  // The play must be logged for the device that the page request names in systemInfo, or the page
  // wouldn't take it into account. With "b" seen, "a" is the next newest, two hours old against
  // three for "c".
  playLog("push", {{"nlid", "device"}, {"v", "b"}});
  EXPECT_EQ(first(), "a");
}

TEST_F(Interfaces, ASearchIgnoresCaseAccentsAndDotsAndKnowsEveryVideoAndFolder) {
  // One name for each difficulty: dots for blanks, Cyrillic, accents and an apostrophe, numbered
  // episodes, and folders that say more than the file does.
  for (const char* name :
       {"10.Things.mkv", "Сталкер.mp4", "Le Fabuleux Destin d’Amélie.mp4", "Show/S01E01 Pilot.mp4",
        "Show/S01E02 Zażółć.mp4", "Norway 2019/Old Harbour.mp4", "Horror/Ring.rmvb"}) {
    create_directories((mFilms / name).parent_path());
    copy_file(support::mediaFile(), mFilms / name);
  }
  // As copies from phones have.
  last_write_time(mFilms / "10.Things.mkv",
                  std::chrono::file_clock::from_sys(std::chrono::sys_seconds{}));
  // The words differ from the names in case, accents, width of letters or punctuation: "damelie"
  // has to find "d’Amélie", and "horror" finds Ring by its folder.
  const struct {
    const char* words;
    const char* found;
  } cases[] = {{"10 things", "10 Things"},
               {"сталкер", "Сталкер"},
               {"damelie", "Amélie"},
               {"Ａｍｅｌｉｅ", "Amélie"},
               {"pilot", "Show 第1季 第1集 Pilot"},
               {"zazolc", "Zażółć"},
               {"horror", "Ring"},
               {"old harbour", "Norway 2019"}};
  const auto pageFor = [&](const char* words) { return get("/search/q_" + encoded(words)).body; };
  // Reading the films may take longer than a search waits.
  ASSERT_TRUE(support::waitUntil(
      [&] { return pageFor(cases[0].words).find(cases[0].found) != std::string::npos; }));
  // Exactly one hit is wanted, so a search that is too generous fails as well: "pilot" may not
  // bring the show's other episode along.
  for (const auto& c : cases) {
    EXPECT_THAT(pageFor(c.words), testing::AllOf(HasSubstr("找到 1 部影片"), HasSubstr(c.found)))
        << c.words;
  }
}

TEST_F(Interfaces, EachTitleHasAPosterOfItsOwn) {
  const Reply first = get("/picture/sampleFilm1-tall.jpg?x-obx-process=1");
  EXPECT_EQ(first.header("Content-Type"), "image/jpeg");
  EXPECT_THAT(first.header("Cache-Control"), testing::StartsWith("max-age="));
  // JPEG data begins with the bytes FF D8, and PNG data with 89 and the letters PNG.
  EXPECT_TRUE(first.body.starts_with("\xFF\xD8"));
  // Compared inside EXPECT_TRUE, so that a failure doesn't print the bytes of two pictures.
  EXPECT_TRUE(get("/picture/sampleFilm1-square.jpg").body !=
              get("/picture/sampleFilm9-square.jpg").body);
  EXPECT_TRUE(get("/picture/mark.png").body.starts_with("\x89PNG"));
}

TEST_F(Interfaces, FilterResultsAreChosenSortedAndPaged) {
  const auto ask = [&](Parameters choices) {
    // What the cases have in common. The blank and the plus in os need encoding in a query.
    choices.insert({{"category", "电影"}, {"count", "42"}, {"os", "a b+c"}});
    return openApi("content.shows.by_category.mininuv.new", choices);
  };
  const auto items = [](const Json::Value& answer) {
    return answer["data"]["moduleList"][0]["components"][0]["itemMap"];
  };
  EXPECT_EQ(ask({})["zevidTotal"], 45);
  // 45 titles in pages of 42 leave 3 for the second.
  EXPECT_EQ(items(ask({{"page", "2"}})).size(), 3u);
  EXPECT_EQ(ask({{"genre", "爱情"}, {"area", "香港"}})["zevidTotal"], 3);
  const Json::Value best = items(ask({{"orderby", "好评"}}));
  // Compares texts, which works while the scores have equally many digits before the point: "9.1"
  // is greater than "8.7", but "10.0" would be less than both. 42 is the last item of the page.
  EXPECT_GT(best["1"]["summary"].asString(), best["42"]["summary"].asString());
  // One past the last page, one before the first, and the greatest 64-bit number, which would
  // overflow when multiplied by the count.
  for (const char* page : {"3", "0", "9223372036854775807"})
    EXPECT_TRUE(ask({{"page", page}}).empty());
}

TEST_F(Interfaces, TheListsOfEpisodesAndPlaylistsAgree) {
  const std::string show = samples::kLongShow;
  // Two pages of 60 cover episodes 1 to 120, so the third begins with 121 and has the remaining 10
  // of 130.
  const Json::Value grid =
      openApi("show.video.list.nuv", {{"showid", show}, {"pg", "3"}, {"pz", "60"}});
  EXPECT_EQ(grid["total"], 130);
  EXPECT_EQ(grid["showCategory"], 97);
  ASSERT_EQ(grid["results"].size(), 10u);
  EXPECT_EQ(grid["results"][0]["stage"], 121);
  EXPECT_EQ(grid["results"][0]["duration"], "40");

  // Three pages of 40 also end at 120, so the fourth begins with the same episode as the grid.
  const Json::Value downloads =
      openApi("content.video.byprogram.get.nuv",
              {{"q", "show_id:" + show + " state:normal,limited"}, {"pn", "4"}, {"pl", "40"}});
  // A text here, while the grid gives the same total as a number.
  EXPECT_EQ(downloads["total"], "130");
  EXPECT_EQ(downloads["results"][0]["videoid"], grid["results"][0]["vid"]);
  const Json::Value video =
      openApi("video.info.nuv", {{"q", "videoid:" + samples::episodeId(show, 121)}});
  EXPECT_EQ(video["results"][0]["show_id"], show);
  EXPECT_EQ(video["results"][0]["download_status"][0], "ALLOW");
  EXPECT_EQ(openApi("show.info.nuv", {{"q", "showid:" + show}})["results"][0]["episode_collected"],
            130);

  const Parameters playlist = {{"playlist_id", samples::kPlaylist}};
  const Json::Value videos = openApi("playlists.videos.nuv", playlist)["videos"];
  EXPECT_EQ(openApi("playlists.show.nuv", playlist)["video_count"].asUInt(), videos.size());
  // Playing the first video of the list must lead on to the second.
  EXPECT_EQ(playInfo("vid=" + videos[0]["id"].asString())["videos"]["next"]["encodevid"],
            videos[1]["id"]);
}

TEST_F(Interfaces, SuggestionsLeadToTheSearchPagesHits) {
  const Json::Value answer =
      get("/gw/kgate.mirvo.quilo.suggest.appsearch/1.0/?data=" + encoded(R"({"query":"远山"})"))
          .json();
  ASSERT_EQ(answer["data"]["r"].size(), 1u);
  // Searches for the suggested text itself, not for the words typed, because that is what a client
  // sends when a suggestion is chosen.
  EXPECT_THAT(get("/search/q_" + encoded(answer["data"]["r"][0]["w"].asString())).body,
              HasSubstr(std::string("x|play|x|videoid|x|") + samples::kFilm));
  EXPECT_EQ(
      get("/gw/kgate.mirvo.quilo.sdk.irank.rrv2/2.0/").json()["data"]["results"][0]["rank"].size(),
      10u);
}

// The closing tag stands at the end of a page, so finding it shows that the page wasn't cut short
// or replaced by a bare error.
TEST_F(Interfaces, EveryPageIsWhole) {
  for (const char* path : {"/", "/?callback=", "/static-resources/html/blank.html", "/i/100001",
                           "/u/nuvSubscribeListv2", "/live/ilproom?id=1", "/nuv/1", "/help/tp-mac",
                           "/v_page/id_sampleFilm1.html", "/bwsvip/136/c5597b1a",
                           "/feedback-web/web/subtype_170/", "/search/q_"}) {
    EXPECT_THAT(get(path).body, HasSubstr("</html>")) << path;
  }
}

TEST_F(Interfaces, ASignInOutlivesARestart) {
  // The plus in the form stands for a blank, so the name becomes "Ann Lee", which is checked
  // below.
  const Reply form = get("/passport/sign_in", "", "name=Ann+Lee&callback=" + encoded("http://a/b"));
  EXPECT_EQ(form.header("Location"), "http://a/b");
  // From here on, the service knows the viewer only by what it has stored.
  restart();

  const std::string exchange = "user.authorize.stoken.accesstoken.exchange.nuv";
  // The ptoken alone has to be enough: the exchange returns the very stoken that the sign-in set
  // as a cookie, and an access token for the requests that follow.
  const Json::Value tokens = openApi(
      exchange, {{"stoken", ""}, {"ptoken", form.behind("Set-Cookie: P_pck_rm=")}, {"mvtk", ""}});
  EXPECT_EQ(tokens["error"], 1);
  EXPECT_EQ(tokens["data"]["stoken"], form.behind("Set-Cookie: P_sck="));
  const Parameters access = {{"access_token", tokens["data"]["access_token"].asString()}};
  EXPECT_EQ(openApi("user.myinfo.nuv", {}, access)["user"]["name"], "Ann Lee");
  EXPECT_EQ(jsonText(openApi("premiums.show.valid.member.nuv", {}, access)), R"({"result":{}})");
  // Without either token there is nobody to sign in, so the answer may be anything but 1, the code
  // of success.
  EXPECT_NE(openApi(exchange, {{"stoken", ""}, {"ptoken", ""}, {"mvtk", ""}})["error"], 1);
}

TEST_F(Interfaces, OnlyAMemberDownloadsAPaidFilm) {
  const std::string film = std::string("vid=") + samples::kPaidFilm;
  // Ends in an open stoken, so that it serves both for nobody and, with a token appended, for a
  // viewer.
  const std::string download = film + "&ccode=03020201&stoken=";
  // Played without the download's parameters, the same film may be watched for a time.
  EXPECT_EQ(playInfo(film)["trial"]["type"], "time");
  EXPECT_EQ(playInfo(download)["trial"]["type"], "cannot");
  EXPECT_EQ(playInfo(download + mService->viewers().signIn("Ann", false).stoken())["trial"]["type"],
            "cannot");
  // A member's answer has no trial at all, not one of another type.
  EXPECT_FALSE(
      playInfo(download + mService->viewers().signIn("Bob", true).stoken()).isMember("trial"));
}

TEST_F(Interfaces, ADownloadWhoseFilmHasBeenReplacedTellsSo) {
  copy_file(support::mediaFile(), mFilms / "mine.mp4");
  // Taken before the file is replaced, since afterwards the name leads to another id.
  const std::string id = idOf("mine");
  EXPECT_FALSE(playInfo("vid=" + id).isMember("error"));
  // A film of another length under the same name, so the contents differ and the old id has no
  // film left.
  copy_file(support::mediaFile({.seconds = 2}), mFilms / "mine.mp4",
            std::filesystem::copy_options::overwrite_existing);
  Json::Value refusal;
  // The old film may still be answered for until the service has noticed the new file.
  ASSERT_TRUE(support::waitUntil([&] {
    refusal = playInfo("vid=" + id)["error"];
    return !refusal.isNull();
  }));
  EXPECT_THAT(refusal["note"].asString(), HasSubstr("不存在"));

  const Json::Value settings = get("/check?action=init").json()["method"]["mvmac_playerror_cfg"];
  // The client looks up its message by the code, so the settings must have the same text as the
  // refusal.
  EXPECT_EQ(settings["downloadError"][refusal["code"].asString()], refusal["note"]);
}

TEST_F(Interfaces, EachViewerHasAHistoryWithOneEntryForAShow) {
  const Account ann = mService->viewers().signIn("Ann");
  const std::string token = ann.stoken();
  // The film stands between two episodes of one show, so the second episode has to replace an
  // entry that isn't the latest.
  for (const std::string& id :
       {samples::episodeId(samples::kLongShow, 1), std::string(samples::kFilm),
        samples::episodeId(samples::kLongShow, 2)}) {
    EXPECT_EQ(playLog("push", {{"stoken", token}, {"v", id}, {"po", "14000"}})["error"], 0);
  }
  playLog("push", {{"nlid", "device"}, {"v", samples::kPlainFilm}});
  restart();

  const Json::Value plays = playLog("get", {{"stoken", token}})["results"];
  ASSERT_EQ(plays.size(), 2u);
  EXPECT_EQ(plays[0]["videoid"], samples::episodeId(samples::kLongShow, 2));
  // Plays are sent in milliseconds and listed in seconds: 14000 becomes 14, which is 35% of an
  // episode's 40 seconds.
  EXPECT_EQ(plays[0]["point"], 14);
  EXPECT_THAT(get("/columnbus?channel=精选&userId=" + ann.id).body, HasSubstr(" 看至35%"));
  // Names the show, not the episode, and takes its one entry away.
  playLog("delete", {{"stoken", token}, {"shid", samples::kLongShow}});
  EXPECT_EQ(playLog("get", {{"stoken", token}})["results"].size(), 1u);
  // The guest's history is kept apart and has lost nothing by Ann's deletion.
  EXPECT_EQ(playLog("get", {{"nlid", "device"}})["results"][0]["videoid"], samples::kPlainFilm);
}

TEST_F(Interfaces, AFilmStandsOnceInTheHistoryAlsoUnderItsFormerId) {
  copy_file(support::mediaFile(), mFilms / "holiday.mp4");
  const std::string id = idOf("holiday");
  const auto history = [&] { return playLog("get", {{"nlid", "device"}})["results"]; };
  // Written directly, since the entry has to bear the former id, here the file's name without its
  // ending.
  mService->viewers().addPlay(guestOn("device"), {"holiday", "", "", 1000, 0, 0, ""});
  EXPECT_EQ(history()[0]["videoid"], id) << "the client doesn't know it for the film that it plays";
  // The play under the present id must take over the older entry and not stand beside it.
  playLog("push", {{"nlid", "device"}, {"v", id}, {"po", "2000"}});
  ASSERT_EQ(history().size(), 1u);
  EXPECT_EQ(history()[0]["point"], 2);
  // Deleting works the other way round too: the former id finds the entry that now has the new
  // one.
  playLog("delete", {{"nlid", "device"}, {"v", "holiday"}});
  EXPECT_EQ(history().size(), 0u);
}

TEST_F(Interfaces, AFilmWhoseDriveIsAwayKeepsItsPlaceInTheHistory) {
  for (const char* name : {"Heat.mp4", "Dark/Dark 1.mp4", "Dark/Dark 2.mp4", "Dark/Dark 3.mp4"}) {
    create_directories((mFilms / name).parent_path());
    // With 4 seconds, a position of 1000 is 25% and one of 3000 is 75%.
    copy_file(support::mediaFile({.seconds = 4}), mFilms / name);
  }
  const Account ann = mService->viewers().signIn("Ann");
  const auto history = [&] {
    Json::Value plays = playLog("get", {{"stoken", ann.stoken()}})["results"];
    // The pictures are left out, so that the lists before and after can be compared as a whole.
    for (Json::Value& play : plays) play.removeMember("img");
    return plays;
  };
  const auto homePage = [&] { return get("/columnbus?channel=精选&userId=" + ann.id).body; };
  const std::string heat = idOf("Heat"), show = idOf("Dark 3");
  for (const std::string& id : {heat, show})
    playLog("push", {{"stoken", ann.stoken()}, {"v", id}, {"po", "1000"}});
  // Earlier versions knew no more.
  mService->viewers().addPlay(ann.id, {"long ago", "", "", 2000, 0, 0, ""});
  const Json::Value plays = history();
  // Three plays are stored, but while the folder can be read, one whose film isn't in it is left
  // out.
  ASSERT_EQ(plays.size(), 2u) << "a film that is missing among others was deleted";
  EXPECT_EQ(plays[0]["show_name"], "Dark");
  const std::string episode = plays[0]["videoid"].asString();
  EXPECT_EQ(plays[0]["playpercent"], 25);
  EXPECT_THAT(homePage(), HasSubstr(" 看至25%"));

  // The folder disappears as a whole, and after the restart names and lengths can only come from
  // the stored plays.
  rename(mFilms, mHome / "drive");
  restart();
  Json::Value away = history(), nameless;
  // The entry without a film shows again and, being the latest, comes first. It is taken out, and
  // the rest must equal the earlier list exactly.
  ASSERT_TRUE(away.removeIndex(0, &nameless));
  EXPECT_EQ(away, plays);
  EXPECT_EQ(nameless["point"], 2);
  EXPECT_EQ(nameless["playpercent"], 0) << "it would begin anew";
  EXPECT_NE(nameless["title"], "");
  EXPECT_THAT(homePage(), Not(HasSubstr(" 看至25%")));
  EXPECT_EQ(playInfo("vid=" + episode)["error"]["code"], kNoSuchVideo);
  // The film can't be found now, but its length is remembered: 3000 of 4000 makes 75%.
  playLog("push", {{"stoken", ann.stoken()}, {"v", episode}, {"po", "3000"}});
  EXPECT_EQ(history()[0]["playpercent"], 75) << "a film may play on for a while";
  playLog("delete", {{"stoken", ann.stoken()}, {"v", heat}});
  rename(mHome / "drive", mFilms);
  EXPECT_EQ(idOf("Dark 3"), show);
  // Only the show is left: Heat was deleted while the drive was away, and the nameless entry is
  // hidden again as the folder is back.
  EXPECT_EQ(history().size(), 1u);
}

TEST_F(Interfaces, OnlyAUserSendsACommentAndItStays) {
  const Account ann = mService->viewers().signIn("Ann");
  const std::string comment = R"({"vid":"sampleFilm1","playat":1000,"content":"a + b"})";
  // Without a token the comment is refused, and it mustn't be counted below either.
  EXPECT_EQ(comments("send", comment)["code"], -102);
  EXPECT_EQ(comments("send", comment, ann.stoken())["code"], 1);
  restart();

  EXPECT_EQ(comments("profile", R"({"vid":"sampleFilm1"})")["data"]["m_points"], "1");
  const Json::Value list =
      comments("list", R"({"vid":"sampleFilm1","mat":0,"mcount":1})")["data"]["result"];
  EXPECT_EQ(list[0]["content"], "a + b");
  EXPECT_EQ(list[0]["uid"], ann.id);
  // The second comment is a sample's, later in the film, so the list is in order of playat.
  EXPECT_EQ(list[1]["playat"], 3000);
  // mat 1 asks for a later stretch without comments, which must give an empty list and not null.
  EXPECT_EQ(jsonText(comments("list", R"({"vid":"sampleFilm1","mat":1,"mcount":1})")["data"]),
            R"({"result":[]})");
}

TEST_F(Interfaces, AFilmKeepsTheCommentsThatWereWrittenUnderItsFormerId) {
  create_directory(mFilms / "Show");
  for (const char* name : {"holiday.mp4", "at sea.mp4", "Show/1.mp4", "Show/2.mp4"})
    copy_file(support::mediaFile(), mFilms / name);
  // Two forms of former id: the bare file name, and a V with the first 16 digits of the MD5 of the
  // path inside the folder. A show goes by the path of its first episode.
  const struct {
    std::string film, formerId;
  } cases[] = {{"holiday", "holiday"},
               {"at sea", "V" + md5Text("at sea.mp4").substr(0, 16)},
               {"Show", "V" + md5Text("Show/1.mp4").substr(0, 16)}};
  const Account ann = mService->viewers().signIn("Ann");
  for (const auto& c : cases) {
    mService->viewers().addComment(c.formerId, {0, ann.id, "before", 1000, ""});
    const std::string id = idOf(c.film);
    // The beginning of a JSON object, left open so that both requests below can add their own
    // fields.
    const std::string vid = R"({"vid":")" + id + R"(",)";
    // If the ids were equal, the case would prove nothing.
    EXPECT_NE(id, c.formerId);
    comments("send", vid + R"("playat":1000,"content":"after"})", ann.stoken());
    const Json::Value list = comments("list", vid + R"("mat":0,"mcount":1})")["data"]["result"];
    ASSERT_EQ(list.size(), 2u) << c.film;
    EXPECT_EQ(list[0]["content"], "before");
    EXPECT_EQ(list[1]["content"], "after");
    // Comments stored under two ids come together in one list, and their own ids mustn't clash
    // there.
    EXPECT_NE(list[0]["id"], list[1]["id"]);
  }
}

}  // namespace
}  // namespace service
