// Whole plays and their switches, on the real core.

#include <QUuid>

#include "player/playercore/contracts/core_player_delegate.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/engine/test_engine.h"
#include "service/local_service.h"
#include "tests/support/child_process.h"
#include "tests/support/shell.h"

namespace {

using namespace support;
using testing::ElementsAre;
namespace fs = std::filesystem;

// "lime" is the colour name for full green, whereas "green" would be only half as bright.
const QColor kLime(0, 255, 0);

class Playing : public EngineTest {
 protected:
  // `story` holds the states expected before VideoInfoReady: "Requesting " for an online play,
  // nothing for a file. The engine is replaced at the end, so one test can check several plays in
  // turn.
  void expectWholePlay(const std::string& story, double seconds) {
    // The size is checked inside the report, since it must already be known when a listener hears
    // that the film plays.
    heard->onReport = [this](const QString& name) {
      if (name == kStateVideoPlaying) {
        EXPECT_EQ(engine->getVideoSize(), QSizeF(320, 180));
      }
    };
    ASSERT_TRUE(awaitColour(kLime)) << heard->story();
    ASSERT_TRUE(awaitEnds()) << heard->story();
    // Gives surplus reports after the end the time to arrive, so that they would spoil the story
    // below.
    QTest::qWait(200);
    EXPECT_EQ(heard->story(), story + "VideoInfoReady AssetReady Prepared VideoPlaying Initial");
    EXPECT_EQ(heard->reports.value(heard->reports.indexOf(kStateVideoPlaying) + 1),
              kPlaybackStatePlaying);
    EXPECT_THAT(heard->reports.last(2), ElementsAre(kPlaybackStateStoped, kStateInitial));
    EXPECT_EQ(engine->errorCode(), kEndCompleted);
    EXPECT_NEAR(engine->duration(), seconds, 0.3);
    // end_play_time is in milliseconds: for a film of 3 seconds, values from 2400 to 3600 pass.
    EXPECT_NEAR(heard->ends[0]["StatisticsInfo"].toMap()["end_play_time"].toDouble(),
                seconds * 1000, 600);
    makeEngine();
  }
};

TEST_F(Playing, AFilmPlaysByItsIdAsItWasDownloadedAndAsAFile) {
  const TempFolder films;
  fs::copy(mediaFile(filmOf("lime", 3)), films / "one.mp4");
  service::LocalService service({.films = films.path(), .segmentSeconds = 1});
  const ScopedVariable serviceAddress("MIRVO_SERVICE", service.baseAddress());
  playOnline({}, "one");
  expectWholePlay("Requesting ", 3);

  // The downloader runs idle and takes its commands as lines on its input: one adds the film
  // "one", the next starts it. The test then waits for the finished name to appear in the cache
  // folder.
  ChildProcess daemon({MXGET, "--idle"}, home.path());
  daemon.write("add mvseg://id_one.html?st=mp4&cf=mp4&sn=one&tf=" + (home / "segments").string() +
               "\nstart 1\n");
  const fs::path download = home / "VideoCache/one.qvx";
  ASSERT_TRUE(runUntil([&] { return fs::exists(download); }));
  playFile(download);
  expectWholePlay("", 3);

  // The name goes into the file address unescaped. Its spaces and its percent sign, which begins
  // no valid escape, must survive as they are.
  fs::copy(mediaFile({.container = "mkv", .more = filmOf("lime", 3).more}), films / "50% a b.mkv");
  playFile("file://" + (films / "50% a b.mkv").string());
  // A local file is played without asking the service, so there is no answer to show.
  EXPECT_TRUE(engine->upsInfo().isEmpty());
  expectWholePlay("", 3);
}

TEST_F(Playing, ASampleOfTheServiceSwitchesItsQualityAndLanguage) {
  service::LocalService service;
  const ScopedVariable serviceAddress("MIRVO_SERVICE", service.baseAddress());
  service.films().find(service::samples::kFilm);
  // The language is wished for by its name here, and by its code "en" further down.
  playOnline({{"langcode", "国语"}}, service::samples::kFilm);
  ASSERT_TRUE(awaitPosition(0.5)) << heard->story();
  EXPECT_EQ(engine->getVideoSize(), QSizeF(640, 360));
  engine->setQuality("hd2");
  // The size of the picture proves the switch: 640x360 before, 1024x576 after. awaitPlaying() then
  // makes sure that the state allows the next switch, which would otherwise be ignored.
  ASSERT_TRUE(runUntil([&] { return engine->getVideoSize() == QSizeF(1024, 576); }))
      << heard->story() << engine->getVideoSize().width();
  ASSERT_TRUE(awaitPlaying());
  engine->setLangcode("en");
  ASSERT_TRUE(awaitPlaying());
  // The other language is a film with a vid of its own, and the quality chosen before must outlast
  // the change.
  EXPECT_EQ(engine->vid(), service::samples::kFilmInEnglish);
  EXPECT_EQ(engine->quality(), "hd2");
  EXPECT_THAT(heard->ends, testing::IsEmpty());
}

TEST_F(Playing, AFilmIsAsWideAsItIsShown) {
  for (const char* container : {"mp4", "mkv", "ts"}) {
    // setsar=2 makes each pixel twice as wide as it is high, so 320x180 stored pixels are shown as
    // 640x180. The containers store this ratio in different ways, hence the loop.
    playFile(mediaFile({.container = container, .more = "-vf setsar=2"}));
    ASSERT_TRUE(awaitPosition(0.1)) << heard->story();
    EXPECT_EQ(engine->getVideoSize(), QSizeF(640, 180)) << container;
    makeEngine();
  }
}

TEST_F(Playing, ItStartsWhereItIsToldAndSkipsTheCredits) {
  // The red part lasts 5 seconds and the lime one 15, so a start at 5000 milliseconds falls on the
  // border of two segments.
  answer(
      {{"film", dataWith({segmentsStream(serve(filmOf("red", 5)) + serve(filmOf("lime", 15)))})}});
  playOnline({{"from", "5000"}});
  ASSERT_TRUE(awaitPosition(0.1));
  EXPECT_NEAR(heard->positions.first(), 5.5, 1);

  makeEngine({.enableSkip = true});
  const auto slices = serve(filmOf("red", 5)) + serve(filmOf("lime", 3)) + serve(filmOf("red", 5));
  // Head and tail are positions in seconds, one given as a number and one as text. Of the 13
  // seconds only those from 5 to 7 are to be played.
  answer({{"film", dataWith({segmentsStream(slices)},
                            {{"dvd", QVariantMap{{"head", 5}, {"tail", "7"}}}})}});
  playOnline();
  ASSERT_TRUE(awaitEnds());
  EXPECT_EQ(engine->errorCode(), kEndCompleted);
  // The index below needs at least two positions.
  ASSERT_GE(heard->positions.size(), 2);
  EXPECT_GE(heard->positions.first(), 4.5);
  // The last position is left out of the check, as it may lie at the tail or just past it. The one
  // before it must still be under 7.
  EXPECT_LT(heard->positions[heard->positions.size() - 2], 7);
}

TEST_F(Playing, WhatIsOnlyListedIsAskedForAnew) {
  const auto stream = [this](const char* colour, const char* type, const char* language) {
    MediaOptions film = filmOf(colour, 40);
    // A key frame at least every 25 frames lets a new stream start close to the position of the
    // old one.
    film.more += " -g 25";
    return segmentsStream(serve(film), type, language);
  };
  // The answer for "film" has a stream in "guoyu" only and lists "en" under the vid "inEnglish".
  // That second answer has a stream for the quality "mp4" and merely lists the type of "hd2".
  const QVariantList languages = {QVariantMap{{"langcode", "en"}, {"vid", "inEnglish"}}};
  const QVariantMap types = {{"en", QVariantList{"mp4hd", "mp4hd2"}}};
  const QVariantMap inEnglish =
      dataWith({stream("red", "mp4hd", "en")}, {{"video", QVariantMap{{"stream_types", types}}}});
  answer({{"film", dataWith({stream("lime", "mp4hd", "guoyu")},
                            {{"dvd", QVariantMap{{"audiolang", languages}}}})},
          {"inEnglish", inEnglish}});
  playOnline({{"langcode", "en"}});
  ASSERT_TRUE(awaitPlaying());
  // Two answers were needed, yet the state Requesting is entered only once.
  EXPECT_EQ(heard->story(), "Requesting VideoInfoReady AssetReady Prepared VideoPlaying");
  EXPECT_EQ(engine->vid() + ' ' + engine->langcode(), "inEnglish en");

  // "hd2" is listed, so it is asked for, but the new answer still has no stream for it. The switch
  // fails and the quality is "mp4" again.
  engine->setQuality("hd2");
  ASSERT_TRUE(awaitPlaying());
  // The default "none" tells a missing entry from a real false.
  EXPECT_EQ(heard->lastInfo[kStateVideoPlaying].value("succeed", "none"), false);
  EXPECT_EQ(engine->quality(), "mp4");
  // Now the answer does have the stream, and the same command leads to the lime picture.
  answer({{"inEnglish", dataWith({stream("lime", "mp4hd2", "en")})}});
  engine->setQuality("hd2");
  EXPECT_TRUE(awaitColour(kLime)) << heard->story();
  EXPECT_THAT(heard->ends, testing::IsEmpty());
}

TEST_F(Playing, ALivePlaylistPlaysOnPastItsFirstLength) {
  const TempFolder folder;
  // A new name for each run gives the playlist and its segments addresses that were not used
  // before.
  const std::string name = QUuid::createUuid().toString(QUuid::Id128).toStdString();
  // ffmpeg repeats the film without end at its real speed. The playlist names the latest 6
  // segments of about 1 second each, so whoever reads it only once runs out of film after some 6
  // seconds.
  ChildProcess encoder({"ffmpeg", "-v", "error", "-re", "-stream_loop", "-1", "-i",
                        mediaFile({.seconds = 10, .more = "-g 25"}), "-c", "copy", "-hls_time", "1",
                        "-hls_list_size", "6", name + ".m3u8"},
                       folder.path());
  // A copy of the path: a late request may still come when the folder has gone.
  const auto fromFolder = [path = fs::path(folder.path())](const HttpRequest& request) {
    // The leading slash is cut off, because joining a folder with an absolute path would drop the
    // folder.
    return HttpReply{.file = path / request.path().substr(1)};
  };
  server.serve("/" + name + ".m3u8", fromFolder);
  // The addresses are registered before the segments exist. 99 of them last for well over a minute
  // of film.
  for (int i = 0; i < 99; ++i) server.serve("/" + name + std::to_string(i) + ".ts", fromFolder);
  // Once segment 3 has been begun, the segments 0 to 2 are complete.
  ASSERT_TRUE(runUntil([&] { return fs::exists(folder / (name + "3.ts")); }));

  answer({{"film", dataWith({hlsStream(urlItem(server.url("/" + name + ".m3u8").c_str(), 0))})}});
  // 9000 milliseconds lie beyond what the playlist holds at this time. The play must start all the
  // same.
  playOnline({{"from", 9000}});
  ASSERT_TRUE(awaitPlaying()) << heard->story();
  // A live play takes no seek, so the player must not be left waiting for one to finish.
  engine->seekToTime(1);
  EXPECT_FALSE(engine->controller()->player->isSeeking());
  ASSERT_TRUE(awaitPosition(0.1));
  // 6 seconds past the first position can only be reached if the playlist is read again.
  ASSERT_TRUE(awaitPosition(heard->positions.first() + 6)) << heard->story();
  EXPECT_THAT(heard->ends, testing::IsEmpty());
  // The engine goes first, while the encoder and its folder are still there. Otherwise it would
  // outlive these locals, being a member of the fixture.
  engine.reset();
}

TEST_F(Playing, PreRollsReachTheModulesInOrder) {
  // Writes down what a module is told. For an end it keeps only the names in the info, which come
  // out in alphabetical order because the map is sorted.
  struct Pieces : MXEngineModule {
    void moduleControllerStartPlayWithType(MXEngineController*, int type, int64_t index,
                                           const QVariantMap&) override {
      heard << QString("start %1/%2").arg(type).arg(index);
    }
    void moduleControllerEndPlayWithType(MXEngineController*, int type, int64_t,
                                         const QVariantMap& info) override {
      heard << QString("end %1 %2").arg(type).arg(info.keys().join(','));
    }
    QStringList heard;
  };
  const auto pieces = std::make_shared<Pieces>();
  engine->controller()->installModule(pieces);
  // The address of the film exists, but its reply takes an hour. The real core thus stays quiet at
  // AssetReady, and the events below come from the test alone.
  MXCoreURLItems silent = missing();
  server.serve(QUrl(silent[0]->url).path().toStdString(),
               HttpReply{.delay = std::chrono::hours(1)});
  answer({{"film", dataWith({segmentsStream(silent)})}});
  playOnline();
  ASSERT_TRUE(runUntil([&] { return engine->state() == kStateAssetReady; }));

  // The player is the delegate of the core, so the test can call it in the core's place. The cast
  // to a reference throws if the player is no such delegate.
  auto& core = dynamic_cast<MXCorePlayerDelegate&>(*engine->controller()->player);
  core.corePlayerPrepareDone(nullptr);
  core.corePlayerStartPlayVideoWithType(nullptr, kShowVipPreAd, 0);
  core.corePlayerFinishPlayVideoWithType(nullptr, kShowVipPreAd, 0);
  core.corePlayerStartPlayVideoWithType(nullptr, kShowPreAd, 1);
  // The second advert stops with an error while the first one finished. The modules see the
  // difference in the info: "isFinished" for the one, the error and isStopAdFlag for the other.
  core.corePlayerStopAdWithType(nullptr, kShowPreAd, 1, kStopPlayError, {1002, 11000});
  core.corePlayerStartPlayVideoWithType(nullptr, kShowFeature, 0);
  // The handlers only queue their work, so the state has not moved although six events were sent.
  EXPECT_EQ(engine->state(), kStateAssetReady) << "events are handled later";
  ASSERT_TRUE(awaitPlaying());
  // Two adverts in a row make one AdvPlaying, while the modules hear of each by itself.
  EXPECT_EQ(heard->story(),
            "Requesting VideoInfoReady AssetReady Prepared AdvPlaying VideoPlaying");
  EXPECT_THAT(pieces->heard, ElementsAre("start 170/0", "end 170 isFinished", "start 70/1",
                                         "end 70 ErrorCode,ErrorInfo,isStopAdFlag", "start 0/0"));
}

// The qualities differ in colour, and the languages in loudness.
class Switching : public EngineTest, public testing::WithParamInterface<bool> {
 protected:
  static constexpr int kLoud = 5793;
  // A quarter, to match the volume=0.25 that stream() gives to the English films: 5793 / 4 is
  // 1448.
  static constexpr int kSoft = kLoud / 4;

  QVariantMap stream(const char* colour, const char* type, const char* language) {
    MediaOptions film = filmOf(colour, 40);
    film.more += language == std::string("en") ? " -g 25 -af volume=0.25" : " -g 25";
    // The parameter chooses the form of the stream, so each test below runs once with HLS and once
    // with plain segments.
    return GetParam() ? hlsStream(serveAsHls(film), type, language)
                      : segmentsStream(serve(film), type, language);
  }
  // "fr" is listed with a vid that the tests give no answer for, so a switch to it begins and then
  // fails.
  static QVariantMap languages() {
    QVariantList list;
    for (const auto& [code, vid] :
         {std::pair{"guoyu", "film"}, {"en", "inEnglish"}, {"fr", "gone"}}) {
      list << QVariantMap{{"langcode", code}, {"vid", vid}};
    }
    return {{"dvd", QVariantMap{{"audiolang", list}}}};
  }
  [[nodiscard]] bool awaitLoudness(int height) {
    // The first result is dropped, so that sound from before the call does not count.
    takeLoudness();
    // A quarter of tolerance keeps the two levels apart: the loud one passes from 4346 to 7240,
    // the soft one from 1087 to 1809.
    return runUntil([&] { return qAbs(takeLoudness() - height) < height / 4; });
  }
  // Whether it succeeded. It must not lose the position.
  bool switchBy(void (MXEnginePlayer::*command)(const QString&), const QString& target) {
    const double before = position();
    const qsizetype known = heard->positions.size();
    (*engine.*command)(target);
    // The command enters the switching state before it returns. A command that is ignored would
    // fail here.
    EXPECT_EQ(engine->state(), kStateQualitySwitching);
    EXPECT_TRUE(awaitPlaying()) << heard->story();
    // The position of a paused play does not advance, so waiting for it would only run into the
    // time limit.
    if (!engine->isPausing()) {
      EXPECT_TRUE(awaitPosition(position() + 0.1));
    }
    // Only positions heard since the command count. They may fall back by up to 1.5 seconds, but
    // not to the start of the film.
    for (const double later : heard->positions.mid(known)) EXPECT_GT(later, before - 1.5);
    return heard->lastInfo[kStateVideoPlaying]["succeed"].toBool();
  }
};

INSTANTIATE_TEST_SUITE_P(, Switching, testing::Bool(),
                         [](const auto& row) { return row.param ? "Hls" : "Segments"; });

TEST_P(Switching, PictureOrSoundChangesAndPositionPauseAndVolumeStay) {
  answer({{"film", dataWith({stream("red", "mp4hd", "guoyu"), stream("lime", "mp4hd2", "guoyu")},
                            languages())},
          {"inEnglish", dataWith({stream("red", "mp4hd", "en"), stream("lime", "mp4hd2", "en")})}});
  playOnline({{"from", 5000}});
  ASSERT_TRUE(awaitColour(Qt::red));
  ASSERT_TRUE(awaitPosition(5.1));
  // Neither "hd3" nor "de" is offered or listed, so both commands are ignored and the state stays
  // as it is.
  engine->setQuality("hd3");
  engine->setLangcode("de");
  EXPECT_EQ(engine->state(), kStateVideoPlaying);

  EXPECT_TRUE(switchBy(&MXEnginePlayer::setQuality, "hd2"));
  ASSERT_TRUE(awaitColour(kLime));
  EXPECT_TRUE(awaitLoudness(kLoud));

  // The target was already written into the langcode when the switch began, so this also checks
  // that a failure puts the old one back.
  EXPECT_FALSE(switchBy(&MXEnginePlayer::setLangcode, "fr"));
  EXPECT_EQ(engine->langcode(), "guoyu");
  // Cleared so that the loading report can only come from the next switch. A change of language is
  // never smooth, and the gap in the picture is to be reported.
  heard->reports.clear();
  EXPECT_TRUE(switchBy(&MXEnginePlayer::setLangcode, "en"));
  EXPECT_TRUE(heard->reports.contains(kPlaybackStateLoadingNextPlay)) << "there is no picture";
  EXPECT_EQ(engine->vid() + ' ' + engine->quality(), "inEnglish hd2");
  EXPECT_TRUE(engine->upsInfo().contains("dvd"));
  EXPECT_TRUE(awaitLoudness(kSoft));

  engine->pause();
  // The core resumes when it switches, so the engine has to pause it again afterwards.
  EXPECT_TRUE(switchBy(&MXEnginePlayer::setQuality, "mp4"));
  ASSERT_TRUE(awaitColour(Qt::red));
  ASSERT_TRUE(runUntil([&] { return engine->playBackState() == kPlaybackStatePausing; }));
  const double pausedAt = position();
  QTest::qWait(2000);
  // A play that went on would advance by about 2 seconds in this time. 1.2 leaves room for a late
  // last position.
  EXPECT_LT(position(), pausedAt + 1.2);
  engine->play();
  EXPECT_TRUE(awaitLoudness(kSoft));
  EXPECT_THAT(heard->ends, testing::IsEmpty());
}

TEST_P(Switching, AMissingTargetFailsAndTheOldStreamGoesOn) {
  // The stream is offered, but its address leads nowhere. The switch therefore gets as far as the
  // core and fails there, unlike one that fails for want of an answer.
  const QVariantMap gone =
      GetParam() ? hlsStream(missing("m3u8"), "mp4hd2") : segmentsStream(missing(), "mp4hd2");
  answer({{"film", dataWith({stream("red", "mp4hd", "guoyu"), gone})}});
  playOnline({{"from", 5000}});
  ASSERT_TRUE(awaitPosition(5.1));
  // The HLS run also covers the paused play, and the run with segments the playing one.
  const bool isPaused = GetParam();
  if (isPaused) engine->pause();
  engine->setQuality("hd2");
  ASSERT_TRUE(awaitEnds()) << heard->story();
  EXPECT_EQ(heard->lastInfo[kStateVideoPlaying]["succeed"], false);
  // The end is marked as a replay: the old stream is started anew, and the play as a whole goes
  // on.
  EXPECT_EQ(heard->ends[0]["isReplay"], true);
  // Cleared so that the positions awaited below belong to the replay.
  heard->positions.clear();
  ASSERT_TRUE(awaitPlaying()) << heard->story();
  EXPECT_EQ(engine->isPausing(), isPaused);
  engine->play();
  ASSERT_TRUE(awaitPosition(0.1)) << heard->story();
  // The replay resumes near the 5 seconds where the play was, not at the beginning.
  EXPECT_GT(position(), 4);
  EXPECT_EQ(engine->quality(), "mp4");
}

}  // namespace
