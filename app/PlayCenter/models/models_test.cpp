/*
 * Checks the models with small JSON answers and with files in a temporary folder. The play
 * information is tested over several answers to one model, since what it keeps between them
 * matters. The lists are tested for their positions, and the subtitles for names that survive from
 * one episode to the next.
 */
#include <gtest/gtest.h>

#include <QFileInfo>

#include "app/PlayCenter/models/film_subtitles.h"
#include "app/PlayCenter/models/media_list_model.h"
#include "app/PlayCenter/models/player_model.h"
#include "common/osal/whole_file.h"
#include "sdk/values/text_additions.h"
#include "tests/support/temp_folder.h"

TEST(PlayerModel, KeepsWhatALaterAnswerLacks) {
  PlayerModel model;
  EXPECT_FALSE(model.parseOnlineVideo(R"({"error":{"code":-2002}})"));
  EXPECT_EQ(model.upsMediaInfo.errorCode, "-2002");
  // The line break inside the title is a raw control character, which JSON does not allow in a
  // text. It is removed before parsing, hence "ab".
  ASSERT_TRUE(model.parseOnlineVideo(R"({"trial":{"time":360},"video":{"title":"a
b","seconds":600,"id":123456,"type":["channel_vip"],
      "stream_types":{"guoyu":["mp4hd2","cmaf4hd2","mp4hd"],"yue":["3gphd"]}}})"));
  EXPECT_EQ(model.videoTitle(), "ab");
  // "mp4hd2" and "cmaf4hd2" are both "hd2", which is listed once. "yue" is missing because its one
  // type yields no quality.
  EXPECT_EQ(model.upsMediaInfo.qualityDic, QualityDic({{"guoyu", {"hd2", "mp4"}}}));

  // The seconds are a text here, not a number, and so are ignored. The new type lacks
  // "channel_vip", yet the flag stays set.
  ASSERT_TRUE(model.parseOnlineVideo(R"({"video":{"seconds":"7","type":["bullet"]}})"));
  EXPECT_EQ(model.upsMediaInfo.duration, 600);
  EXPECT_EQ(model.upsMediaInfo.numid, "123456");
  EXPECT_EQ(model.upsMediaInfo.trialTime, "360");
  EXPECT_TRUE(model.upsMediaInfo.isChannelVipVideo);
}

// The time may come as a number or as a text; zero and an empty text make no trial in either form.
TEST(PlayerModel, OnlyATimeMakesATrial) {
  for (const auto& [time, isTrial] : {std::pair("0", false),
                                      {R"("0")", false},
                                      {R"("")", false},
                                      {"360", true},
                                      {R"("6")", true}}) {
    PlayerModel model;
    model.parseOnlineVideo(QString(R"({"trial":{"time":%1}})").arg(time));
    EXPECT_EQ(model.upsMediaInfo.isTrial(), isTrial) << time;
  }
}

TEST(PlayerModel, FindsAVideoInItsListInWhateverLanguageThatIs) {
  PlayerModel model;
  model.parseOnlineVideo(R"({"dvd":{"audiolang":[{"lang":"国语","langcode":"guoyu","vid":"b"},
                                                 {"lang":"英语","langcode":"en","vid":"b2"}]},
      "videos":{"list":[{"encodevid":"a","seq":1},{"encodevid":"b","seq":2}]}})");
  EXPECT_EQ(model.videoListSeq("a"), 1);
  // "b2" is not in the list, but the languages name it beside "b", so it has the place of "b".
  EXPECT_EQ(model.videoListSeq("b2"), 2);
  EXPECT_FALSE(model.videoListSeq("c").isValid());
}

TEST(PlayerModel, CastsTheNearestStream) {
  PlayerModel model;
  model.parseOnlineVideo(R"({"dvd":{"audiolang":[{"lang":"粤语","langcode":"yue","vid":"v"}]},
      "stream":[{"n":0,"stream_type":"flvhd"},{"n":1,"stream_type":"mp4hd","audio_lang":"yue"},
                {"n":2,"stream_type":"mp4hd","audio_lang":"en"}]})");
  EXPECT_EQ(model.getProjVideoStream("mp4", "粤语")["n"], 1);
  // This language is not among the answer's, so its code falls back to "guoyu". No stream has
  // that, and the last one of the quality is taken.
  EXPECT_EQ(model.getProjVideoStream("mp4", "日语")["n"], 2);
  // No stream has this quality, so the first one is taken.
  EXPECT_EQ(model.getProjVideoStream("hd3", "粤语")["n"], 0);
}

// Page 2 of 30 puts "a" at 30 and "c" at 32, with nothing at 31. The paused download leaves no
// such gap, so "b" is at 0.
TEST(PlayerMediaListModel, PlacesPagesWithGapsAndDownloadsWithout) {
  PlayerMediaListModel playlist;
  playlist.praseFidInfo(
      toDictionary(R"({"total":33,"videos":[{"id":"a"},null,{"id":"c"}]})").toMap(), 2, 30);
  EXPECT_EQ(playlist.indexByVid("c"), 32);
  EXPECT_EQ(playlist.indexByVid({}), -1);

  PlayerMediaListModel downloads;
  downloads.praseDownloadInfo(toDictionary(R"({"fid":"9","videos":[{"state":"暂停","filepath":"a"},
      {"state":"完成","filepath":"b"}]})")
                                  .toMap());
  EXPECT_EQ(downloads.total, 1);
  EXPECT_EQ(downloads.videoVid(0), "b");
  EXPECT_EQ(downloads.videoInfo(0)["fid"], "9");
}

TEST(FilmSubtitles, AreToldApartByNameAndFoundByLanguageInTheNextEpisode) {
  const auto online =
      subtitlesIn(toDictionary(R"({"subtitle":[{"url":"a"},{"url":"b"},{"url":"c"}]})"));
  // Without numbers the three would share a name, and the first, "a", would be found.
  EXPECT_EQ(subtitleLike(online, online.at(1)).url, "b");

  const support::TempFolder folder;
  for (const char* name : {"1.0.1.en.srt", "1.1.1.fr.srt", "2.0.2.en.srt", "2.1.2.fr.srt"})
    ASSERT_TRUE(WriteWholeFile(folder / name, std::string("words")));
  const QString path = folder.path().c_str();
  const auto first = downloadedSubtitles(path + "/1.mp4");
  // The choice is named "1.fr.srt", which the second film does not have, so the language decides.
  EXPECT_EQ(subtitleLike(downloadedSubtitles(path + "/2.mp4"), first.at(1)).name, "2.fr.srt");
}

// The film's part must stay whole, because downloadedSubtitles finds the file by it. The
// subtitle's name gives way from its front and keeps its language and suffix.
TEST(FilmSubtitles, FitBesideAFilmWithALongName) {
  const QString title(60, u'片');
  const QString path =
      pathBeside("/films/" + title + ".qvx", 0, {title + ".zh.srt", "http://films/a.srt"});
  const QString name = QFileInfo(path).fileName();
  EXPECT_LT(name.toUtf8().size(), 250);
  EXPECT_TRUE(name.startsWith(title + ".0.")) << path.toStdString();
  EXPECT_TRUE(name.endsWith("片.zh.srt")) << path.toStdString();
}
