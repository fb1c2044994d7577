/*
 * Checks the orders `TrackChoice` returns and the choices it keeps, without a player: orders
 * become short texts that are compared. A table runs the steps of a play in sequence for many
 * starting points. The other tests follow the viewer's choices into a next episode, bring in a
 * file of the viewer's own, and begin a play anew. Track names are expected in Chinese, such as 德语
 * for German.
 */
#include "app/PlayCenter/models/track_choice.h"

#include <gtest/gtest.h>

#include "app/PlayCenter/models/play_request.h"

namespace {

using Orders = TrackChoice::Orders;

constexpr auto kSound = FilmTrack::kSound;
constexpr auto kSubtitles = FilmTrack::kSubtitles;

// Sounds and subtitles are numbered separately, each from 0. Japanese is the sound that plays.
// Cases without a choice of subtitles expect track 1, the forced German ones.
const std::vector<FilmTrack> kInside{
    {kSound, 0, "eng"},
    {.number = 1, .language = "jpn", .isPlaying = true},
    {kSubtitles, 0, "fre"},
    {.kind = kSubtitles, .number = 1, .language = "ger", .isForced = true}};
// French is here as "fr" and inside the film as "fre", so a choice carried from one to the other
// has to match by language.
const QList<OfferedSubtitle> kOutside{{"a.en.srt", "http://a/1", "en"},
                                      {"a.fr.srt", "http://a/2", "fr"}};

// `toBeSaved` is left out, so no comparison of texts covers it. An empty text means that the
// player has nothing to change.
std::string text(const Orders& orders) {
  QStringList parts;
  if (orders.sound) parts << QString("sound %1").arg(*orders.sound);
  if (orders.subtitleFile) parts << "file " + *orders.subtitleFile;
  if (orders.subtitlesOn) parts << (*orders.subtitlesOn ? "on" : "off");
  if (orders.subtitleTrack) parts << QString("track %1").arg(*orders.subtitleTrack);
  return parts.join(", ").toStdString();
}

TEST(TrackChoice, FollowsTheEpisodeBeforeThenTheFilmsRecordThenTheFilm) {
  // Outside the film this matches "a.fr.srt" by name. Inside, only the language can match, which
  // gives track 0 even where the record says 1.
  const QVariant french = QStringList{"a.fr.srt", "fr"};
  // "英语 Stereo" is the name of no track in `kInside`, so "en" leads to the sound marked "eng",
  // number 0. "日语" is the sound that plays already, so it brings no order.
  const struct {
    const char* what;
    QVariantMap request;
    NUVFilmTrackRecord record;
    QList<OfferedSubtitle> outside;
    std::vector<FilmTrack> inside;
    const char* beforePlay;  // what the player must change
    const char* inPlay;
    const char* name;  // of the subtitles
  } cases[] = {
      {"a film without any", {}, {}, {}, {}, "", "", ""},
      {"the film's own", {}, {}, {}, kInside, "", "on, track 1", "德语"},
      {"the service's first", {}, {}, kOutside, kInside, "", "", "a.en.srt"},
      {"recorded, inside",
       {},
       {.soundTrack = 0, .subtitleTrack = 0},
       {},
       kInside,
       "sound 0",
       "on, track 0",
       "法语"},
      {"recorded, outside",
       {},
       {.offeredSubtitles = "a.fr.srt"},
       kOutside,
       {},
       "file http://a/2",
       "",
       "a.fr.srt"},
      {"recorded as off", {}, {.subtitlesOff = 1}, {}, kInside, "off", "", "德语"},
      {"the language before, inside",
       {{kFilmSubtitles, french}},
       {.subtitleTrack = 1},
       {},
       kInside,
       "",
       "on, track 0",
       "法语"},
      {"the name before, outside",
       {{kFilmSubtitles, french}},
       {},
       kOutside,
       {},
       "file http://a/2",
       "",
       "a.fr.srt"},
      {"on before, recorded as off",
       {{kSubtitlesOff, 0}},
       {.subtitlesOff = 1},
       {},
       kInside,
       "",
       "on, track 1",
       "德语"},
      {"the sound before",
       {{kFilmSound, QStringList{"英语 Stereo", "en"}}},
       {},
       {},
       kInside,
       "",
       "sound 0, on, track 1",
       "德语"},
      {"a sound that plays already",
       {{kFilmSound, QStringList{"日语", "ja"}}},
       {},
       {},
       kInside,
       "",
       "on, track 1",
       "德语"},
  };
  // The calls must keep this sequence, as each builds on the state left by the one before. With
  // the service's first subtitles both texts are empty, because the engine plays those by itself,
  // yet the name is already "a.en.srt".
  for (const auto& c : cases) {
    TrackChoice choice(c.request);
    choice.offer(c.outside);
    EXPECT_EQ(text(choice.recall(c.record)), c.beforePlay) << c.what;
    EXPECT_EQ(text(choice.offer(c.inside, true)), c.inPlay) << c.what;
    // The name is known even when subtitles are off: the case recorded as off still expects "德语".
    EXPECT_EQ(choice.subtitleName(), c.name) << c.what;
  }
}

TEST(TrackChoice, WhatTheViewerChoosesIsKeptAndPassedOn) {
  TrackChoice choice;
  choice.offer(kOutside);
  choice.recall({});
  choice.offer(kInside, true);
  // Replaces "a.en.srt", which the first `offer` had made current.
  EXPECT_EQ(text(choice.chooseSubtitles(trackAddress(0))), "on, track 0");
  EXPECT_EQ(text(choice.chooseSound("英语")), "sound 0");
  EXPECT_EQ(text(choice.switchSubtitles(false)), "off");
  // Switching off doesn't forget which subtitles were chosen.
  EXPECT_EQ(choice.subtitleName(), "法语");
  EXPECT_EQ(choice.record().subtitleTrack, 0);
  EXPECT_EQ(choice.record().soundTrack, 0);

  QVariantMap next;
  choice.passOn(next);
  TrackChoice second(next);
  second.offer(kOutside);
  // The chosen track was "法语" with "fre". This episode has shown nothing inside yet, so the
  // language finds the second outside file. The switch is carried over too, hence "off" after the
  // file.
  EXPECT_EQ(text(second.recall({})), "file http://a/2, off");
  QVariantMap other;
  choice.passOnToOtherFilm(other);
  // The switch was dropped for another film, and with nothing offered there is no file to order
  // either.
  EXPECT_EQ(text(TrackChoice(other).recall({})), "");

  // The path is in neither list, so it is taken as a file. Choosing it also turns the subtitles
  // back on.
  EXPECT_EQ(text(choice.chooseSubtitles("/own/b.ass")), "file /own/b.ass, on");
  EXPECT_EQ(choice.subtitleName(), "b.ass");
}

TEST(TrackChoice, WhatIsRememberedOfAnEpisodeHoldsForTheNext) {
  TrackChoice choice;
  // Sound 1 is the one that plays, so it needs no order, but it must still be passed on. The
  // viewer chooses nothing in this test.
  choice.recall({.soundTrack = 1, .subtitleTrack = 0, .subtitlesOff = 1});
  choice.offer(kInside, true);
  QVariantMap next;
  choice.passOn(next);
  EXPECT_EQ(next[kFilmSound], QVariant(QStringList{"日语", "jpn"}));
  EXPECT_EQ(next[kFilmSubtitles], QVariant(QStringList{"法语", "fre"}));
  EXPECT_EQ(next[kSubtitlesOff], 1);
}

TEST(TrackChoice, AFileOfTheViewersOwnYieldsOnlyToWhatWasChosenInsideTheFilm) {
  TrackChoice choice;
  choice.offer(kOutside);
  EXPECT_EQ(text(choice.recall({}, "/own/b.ass")), "");
  EXPECT_EQ(text(choice.offer(kInside, true)), "");
  EXPECT_EQ(choice.subtitleName(), "b.ass");
  EXPECT_TRUE(choice.subtitleOn());

  TrackChoice inside;
  // The recorded track holds the file back, so no file is current when the tracks arrive and track
  // 0 can be shown.
  inside.recall({.subtitleTrack = 0}, "/own/b.ass");
  EXPECT_EQ(text(inside.offer(kInside, true)), "on, track 0");
}

// The engine asks for the play information again when it begins anew after a
// failure.
TEST(TrackChoice, SubtitlesInsideTheFilmAreNoFileWhenThePlayBeginsAnew) {
  TrackChoice choice;
  choice.recall({.subtitleTrack = 0});
  choice.offer(kInside, true);
  // The wanted subtitles now have the address of a track, which must not go out as a subtitle
  // file.
  EXPECT_EQ(text(choice.recall(choice.record())), "");
  EXPECT_EQ(text(choice.chooseSubtitles(trackAddress(1))), "on, track 1");
  EXPECT_EQ(text(choice.recall(choice.record())), "");
}

}  // namespace
