// The facade on the real players, with real films.

#include <QDir>
#include <QElapsedTimer>
#include <QRandomGenerator>

#include "common/osal/subtitle_fonts.h"
#include "common/osal/whole_file.h"
#include "player/playercore/contracts/scheme_player.h"
#include "player/playercore/facade/playing_fixture.h"
#include "player/playercore/views/surface_kind.h"
#include "tests/support/shell.h"
#include "tests/support/temp_folder.h"
#include "tests/support/wait_until.h"

namespace {

using namespace support;

// Plays generated films from the rig's own server through the facade and judges them by what a
// user would notice: the colour and shape of the picture, the loudness, and the order of the
// events in the journal. Tests on BothSchemes run once for each of the two values here, row 0
// being named Native; the other tests fix their scheme themselves. Films have one plain colour
// each, so a colour tells which part is on the screen. Under the thread sanitizer the platform
// runs are skipped. Most waits run the event loop until a condition holds, so the events must
// arrive through it.
INSTANTIATE_TEST_SUITE_P(, BothSchemes,
                         testing::Values(kSchemeSoftwareDecoding, kSchemePlatformPlayer),
                         [](const auto& row) { return row.index == 0 ? "Native" : "Platform"; });

TEST_F(NativeScheme, AFeatureInThreeSlicesPlaysThroughAndStopsOnce) {
  play(itemOf(serve(filmOf("red", 2)) + serve(filmOf("lime", 2)) + serve(filmOf("blue", 2))),
       kSchemeSoftwareDecoding);
  for (const QColor& colour : {QColor(Qt::red), kLime, QColor(Qt::blue)}) {
    ASSERT_TRUE(awaitColour(colour)) << story();
  }
  ASSERT_TRUE(await("stop 100")) << story();
  // A second stop would come after the first one, so the test gives it 300 ms to turn up before it
  // compares the whole story.
  QTest::qWait(300);
  EXPECT_EQ(story(), "prepared, start 1, stop 100");
  EXPECT_GE(journal.positions.size(), 4);
  // Positions must count through the feature and not begin again at 0 with each slice. Equal
  // neighbours still pass as sorted.
  EXPECT_TRUE(std::ranges::is_sorted(journal.positions));
}

TEST_F(NativeScheme, AFilmStartsSoonOnALineThatIsHardlyFasterThanIt) {
  constexpr int kSeconds = 60;
  // Noise keeps the encoder from shrinking the film to almost nothing, so the bit rate is really
  // used. With faststart the index stands at the front of the file, and playing can begin before
  // the end has arrived.
  const auto file = mediaFile({.seconds = kSeconds,
                               .more = "-vf noise=alls=9:allf=t -b:v 1M -maxrate 1M -bufsize 250k "
                                       "-movflags +faststart"});
  int tries = 0;
  EXPECT_TRUE(inOneOfTries([&] {
    const std::string path = "/film" + std::to_string(++tries) + ".mp4";
    // The whole file takes 50 seconds to send and 60 to play, so the line is only 1.2 times as
    // fast as the film. A player that first gathers a large buffer misses the 8 seconds below.
    server.serve(path, HttpReply{.file = file, .bytesPerSecond = file_size(file) / 50});
    QElapsedTimer sinceTheClick;
    sinceTheClick.start();
    play(itemOf(urlItem(server.url(path).c_str(), kSeconds)), kSchemeSoftwareDecoding);
    // The journal keeps the starts of earlier tries, so the second try has to wait for the second
    // "start 1", and so on.
    return await("start 1", tries) && sinceTheClick.elapsed() < 8000;
  }));
}

TEST_P(BothSchemes, AdvertisementsAndFeatureComeInOrderWithTheirColoursAndShapes) {
  const MXCoreURLItems midRoll = serve(filmOf("blue", 2));
  const MXCoreURLItems postRoll = serve(filmOf("white", 2));
  const auto item = itemOf(serve(filmOf("lime", 6)));
  item->preAdURLs = serve(filmOf("red", 2, {320, 240}));
  const auto shows = [&](QColor colour, double expectedShape) {
    ASSERT_TRUE(awaitColour(colour)) << colour.name().toStdString() << ": " << story();
    EXPECT_NEAR(shape(), expectedShape, 0.03);
    // Loudness is checked on the native scheme alone. It has to come within a quarter of the tone:
    // 5793 / 4 is 1448, so heights from 4346 to 7240 pass.
    EXPECT_TRUE(!isNative() || awaitLoudness(kTone)) << colour.name().toStdString();
  };
  play(item, GetParam());
  shows(Qt::red, 4.0 / 3);
  shows(kLime, 16.0 / 9);
  ASSERT_TRUE(awaitPosition(1));
  // Both advertisements are added while the feature of 6 seconds is still near its first second,
  // so the post-roll is known well before the feature ends.
  ASSERT_TRUE(player.addPostAdURLItems(postRoll));
  ASSERT_TRUE(player.addMidAdURLItems(midRoll));
  player.playMidAdFromVideoPlayedTime(player.currentTime(), 0);
  shows(Qt::blue, 16.0 / 9);
  shows(kLime, 16.0 / 9);
  shows(Qt::white, 16.0 / 9);
  ASSERT_TRUE(await("stop 100")) << story();
  // The number after start and finish tells the part: 2 is the pre-roll, 1 the feature, 4 the
  // mid-roll and 5 the post-roll. The feature starts twice, before and after the mid-roll, but
  // finishes once.
  EXPECT_EQ(journal.only({"start", "finish", "adStop", "stop"}),
            "start 2, finish 2, start 1, start 4, finish 4, start 1, finish 1, start 5, finish 5, "
            "stop 100");
}

TEST_P(BothSchemes, TheFeaturePlaysThoughItsPreRollIsMissing) {
  const auto item = itemOf(serve(filmOf("lime", 2)));
  item->preAdURLs = missing();
  play(item, GetParam());
  ASSERT_TRUE(awaitColour(kLime)) << story();
  ASSERT_TRUE(await("stop 100")) << story();
  // The missing pre-roll shows up only as its adStop, ahead of "prepared". It must have no start,
  // and the feature must not be stopped with it.
  EXPECT_EQ(story(), "adStop 2, prepared, start 1, stop 100");
}

TEST_P(BothSchemes, AMissingMidRollResumesTheFeatureAndAMissingPostRollCompletesIt) {
  play(itemOf(serve(filmOf("lime", 30))), GetParam());
  ASSERT_TRUE(await("start 1"));
  player.seekToTime(22);  // a first start so near the end would be from the beginning
  ASSERT_TRUE(await("sought"));
  ASSERT_TRUE(player.addMidAdURLItems(missing()));
  player.playMidAdFromVideoPlayedTime(player.currentTime(), 0);
  // The second "start 1" is the feature coming back after the mid-roll failed; the first was its
  // own beginning.
  ASSERT_TRUE(await("start 1", 2)) << story();
  EXPECT_GE(player.startTime(), 21);
  ASSERT_TRUE(player.addPostAdURLItems(missing()));
  player.seekToTime(30);
  ASSERT_TRUE(await("stop 100")) << story();
  // Only the native scheme reports an adStop for the missing post-roll. On both the play must
  // still end as completed.
  EXPECT_EQ(journal.only({"adStop", "stop"}),
            isNative() ? "adStop 4, adStop 5, stop 100" : "adStop 4, stop 100");
}

TEST_P(BothSchemes, SkippingThePreRollAndTheFeatureLeadsToThePostRoll) {
  const MXCoreURLItems postRoll = serve(filmOf("white", 2));
  const auto item = itemOf(serve(filmOf("lime", 30)));
  item->preAdURLs = serve(filmOf("red", 30));
  play(item, GetParam());
  ASSERT_TRUE(await("start 2"));
  player.skipCurrentAd();
  ASSERT_TRUE(await("start 1")) << story();
  ASSERT_TRUE(player.addPostAdURLItems(postRoll));
  // Pre-roll and feature last 30 seconds each, so the post-roll can come in time only if the skip
  // and this seek to the very end work. It has to be added before the seek, while the feature
  // still plays.
  player.seekToTime(30);
  EXPECT_TRUE(awaitColour(Qt::white)) << story();
  ASSERT_TRUE(await("stop 100")) << story();
  EXPECT_EQ(story(), "prepared, start 2, start 1, start 5, stop 100");
}

TEST_P(BothSchemes, AChangeOfSchemeGoesOnAtTheSamePosition) {
  // One of the two schemes in this test is the platform's, whichever it begins with, so the native
  // run is skipped under the sanitizer as well.
  if (kFollowsThreads) GTEST_SKIP();
  const auto item = itemOf(serve(filmOf("lime", 30)));
  item->startTime = 10;
  play(item, GetParam());
  ASSERT_TRUE(awaitPosition(12));
  // Emptied so that the first entry afterwards comes from the new scheme. It must be 12 or more: a
  // player that went back to the item's start time would report about 10.
  journal.positions.clear();
  player.setScheme(isNative() ? kSchemePlatformPlayer : kSchemeSoftwareDecoding);
  ASSERT_TRUE(await("start 1", 2)) << story();
  EXPECT_TRUE(awaitColour(kLime));
  ASSERT_TRUE(runUntil([&] { return !journal.positions.isEmpty(); }));
  EXPECT_GE(journal.positions.first(), 12);
  EXPECT_FALSE(player.isLoading());
}

TEST_F(NativeScheme, AQuickStartSliceLeadsIntoTheFeature) {
  const auto item = itemOf(serve(filmOf("lime", 8)));
  item->fastPlayUrl = serve(filmOf("red", 2)).first()->url;
  play(item, kSchemeSoftwareDecoding);
  ASSERT_TRUE(awaitColour(Qt::red)) << story();
  ASSERT_TRUE(awaitColour(kLime)) << story();
  ASSERT_TRUE(awaitPosition(4)) << story();
  // The quick start slice of 2 seconds stands in for the beginning of the feature and is not added
  // to its length, so the duration stays 8 and there is a single start.
  EXPECT_EQ(player.duration(), 8);
  EXPECT_EQ(story(), "prepared, start 1");
}

TEST_P(BothSchemes, AMissingFeatureEndsWithOneStopAndTheNextOnePlays) {
  QList<uint64_t> codes;
  player.playWithItem(itemOf(missing()), GetParam(), kQualityHd2, true, false, false, {},
                      [&](uint64_t code) { codes << code; });
  ASSERT_TRUE(runUntil([&] { return !codes.isEmpty(); }));
  // Leaves time for a second stop to be reported before the story is compared.
  QTest::qWait(300);
  EXPECT_EQ(story(), isNative() ? "stop 1006" : "stop 1007");
  play(itemOf(serve(filmOf("lime", 2))), GetParam());
  EXPECT_TRUE(awaitColour(kLime));
  // Still one code after the second play: the first item's callback must not be called again for
  // its successor.
  EXPECT_EQ(codes.size(), 1);
}

TEST_P(BothSchemes, AnAnamorphicFilmStartsWhereAskedSeeksAndKeepsItsLastPicture) {
  MediaOptions film = filmOf("red", 30, {240, 240});
  // The film is red up to 9 seconds, lime up to 20 and blue from there on, so the colour shows the
  // position. The single quotes keep the comma in gte(t,9) from being read as the end of the
  // filter. With setsar=2 each pixel is twice as wide as high, so 240 by 240 must appear with a
  // shape of 2.
  film.more += R"(",drawbox=t=fill:c=lime:enable='gte(t,9)'")"
               R"(",drawbox=t=fill:c=blue:enable='gte(t,20)'",setsar=2)";
  const auto item = itemOf(serve(film));
  item->startTime = 10;
  play(item, GetParam());
  ASSERT_TRUE(awaitColour(kLime));
  EXPECT_NEAR(shape(), 2, 0.03);
  ASSERT_TRUE(await("start 1"));
  player.seekToTime(22);
  ASSERT_TRUE(await("sought"));
  ASSERT_TRUE(awaitColour(Qt::blue));
  ASSERT_TRUE(awaitPosition(23));
  // Lime would also appear at 9 seconds in a film played from its beginning. The first reported
  // position rules that out, with a second of tolerance below the 10 asked for.
  EXPECT_GE(journal.positions.first(), 9);
  player.stopAndKeepingLastFrame();
  EXPECT_EQ(story(), "prepared, start 1, stop 101");
  QTest::qWait(300);
  // A new size makes the view draw again, so the last picture must really have been kept and not
  // just left on the screen.
  player.view()->resize(410, 410);
  EXPECT_TRUE(awaitColour(Qt::blue));
}

TEST_P(BothSchemes, AFilmFromAPhoneStandsUpright) {
  MediaOptions film = filmOf("red", 30);
  // Only the left three quarters are lime and the rest stays red, so a picture turned the wrong
  // way can be told from one turned correctly.
  film.more += ",drawbox=w=iw*3/4:t=fill:c=lime";
  const TempFolder folder;
  // With -c copy the pictures stay as they are and only the rotation is noted in the file. The
  // player has to turn them itself, which makes 16 by 9 into 9 by 16.
  runShell("ffmpeg -v error -i '" + mediaFile(film).string() +
               "' -c copy -metadata:s:v rotate=90 phone.mp4",
           folder.path());
  server.serve("/phone.mp4", HttpReply{.file = folder / "phone.mp4"});
  play(itemOf(urlItem(server.url("/phone.mp4").c_str(), 30)), GetParam());
  ASSERT_TRUE(awaitColour(kLime));
  EXPECT_NEAR(shape(), 9.0 / 16, 0.03);
  const QImage screen = window.grab().toImage();
  EXPECT_GT(screen.pixelColor(200, 50).red(), 200) << "its left is below";
  EXPECT_GT(screen.pixelColor(200, 350).green(), 200);
}

TEST_P(BothSchemes, PicturesShowOnTheOpenGLSurfaceToo) {
  if (kFollowsThreads) GTEST_SKIP();
  // Chosen before play, so that the view for this film is made with the OpenGL surface.
  setVideoSurfaceKind(SurfaceKind::kOpenGL);
  play(itemOf(serve(filmOf("lime", 30, {320, 240}))), GetParam());
  ASSERT_TRUE(awaitColour(kLime));
  EXPECT_NEAR(shape(), 4.0 / 3, 0.03);
}

TEST_F(NativeScheme, ASmoothSwitchChangesThePictureAndKeepsVolumeAndSpeed) {
  play(itemOf(serveAsHls(filmOf("red", 90)), serveAsHls(filmOf("blue", 90))),
       kSchemeSoftwareDecoding);
  ASSERT_TRUE(awaitPosition(0.5));
  player.setVolume(0.5);
  player.setPlaybackSpeed(2);
  ASSERT_TRUE(runUntil([&] { return !player.isLoading(); }));
  player.setQuality(kQualityHd3);
  ASSERT_TRUE(await("did 4 1")) << journal.events.join(", ").toStdString();
  EXPECT_TRUE(awaitColour(Qt::blue));
  // Half of 5793 is 2896, and with a quarter's tolerance a return to full volume after the switch
  // would fail.
  EXPECT_TRUE(awaitLoudness(kTone / 2));
  // In any one of several stretches, for a machine that is held up now and then.
  EXPECT_TRUE(runUntil([&] {
    const double before = player.internalPlayer()->currentTime();
    QElapsedTimer clock;
    clock.start();
    QTest::qWait(1000);
    // At double speed 1000 ms of waiting should move the film by about 2 seconds; more than 1.6 is
    // enough. The measured time is used because the wait may last longer than asked.
    return player.internalPlayer()->currentTime() - before > 1.6 * clock.elapsed() / 1000;
  }));
}

// In these events the second number is 1 for a smooth switch and 0 for an immediate one. With the
// switch at "0" one smooth attempt is made before the immediate one, with "1" there are two. The
// quality is missing altogether, so the immediate switch fails too and ends the play.
TEST(NativeSchemeWithSwitches, ASmoothSwitchToAMissingQualityEndsInAnImmediateOne) {
  const std::pair<const char*, const char*> cases[] = {
      {"0", "will 4 1, failed 4 1, will 4 0, stop 1006"},
      {"1", "will 4 1, failed 4 1, will 4 1, failed 4 1, will 4 0, stop 1006"}};
  for (const auto& [on, expected] : cases) {
    // Declared before the rig, so it is in force when the player is made and is undone only after
    // the player is gone.
    const RemoteSwitches switches(
        {{"switch_quality_smooth", QVariantMap{{"switch_quality_smooth", on}}}});
    PlayerRig rig;
    rig.play(itemOf(rig.serveAsHls(filmOf("red", 90)), rig.missing("m3u8")),
             kSchemeSoftwareDecoding);
    ASSERT_TRUE(runUntil([&] { return rig.player.currentTime() > 0 && !rig.player.isLoading(); }));
    rig.player.setQuality(kQualityHd3);
    EXPECT_TRUE(rig.await("stop 1006"));
    EXPECT_EQ(rig.journal.only({"will", "failed", "did", "stop"}), expected);
  }
}

TEST(PlatformScheme, AServerThatStallsForGoodEndsThePlayAfterTheTimeOut) {
  if (kFollowsThreads) GTEST_SKIP();
  const RemoteSwitches switches({{"network_retry_config", QVariantMap{{"avplayer_timeout", "4"}}}});
  PlayerRig rig;
  const MXCoreURLItems film = rig.serveAsHls(filmOf("red", 12), 7);
  rig.play(itemOf(film), kSchemePlatformPlayer);
  ASSERT_TRUE(rig.await("start 1"));
  QElapsedTimer loading;
  rig.journal.onEvent = [&](const QString& entry) {
    // Started anew at each loading, so the time below counts from the last one, the one that ended
    // in the stop. It must be close to the 4 seconds configured, so a stop for another reason does
    // not pass.
    if (entry == "loading 1") loading.start();
  };
  ASSERT_TRUE(rig.await("stop 1008")) << rig.journal.events.join(", ").toStdString();
  ASSERT_TRUE(loading.isValid());
  EXPECT_GT(loading.elapsed(), 3500);
}

TEST(PlatformScheme, InTheRateChangeModeEachStartIsReportedWhenItsPictureMoves) {
  if (kFollowsThreads) GTEST_SKIP();
  const RemoteSwitches switches({{"player_new_core", QVariantMap{{"vpm_avplayer_new", "1"}}}});
  PlayerRig rig;
  const auto item = itemOf(rig.serve(filmOf("lime", 2)));
  item->preAdURLs = rig.serve(filmOf("red", 2)) + rig.serve(filmOf("blue", 2));
  rig.play(item, kSchemePlatformPlayer);
  EXPECT_TRUE(rig.await("stop 100"));
  // Each of the two pre-rolls must report its own "start 2", though they follow each other without
  // a break.
  EXPECT_EQ(rig.journal.only({"start", "stop"}), "start 2, start 2, start 1, stop 100");
  EXPECT_FALSE(rig.player.isLoading());
}

TEST_P(BothSchemes, AFilmThatBreaksOffIsNotTakenForFinished) {
  const auto file = mediaFile({.seconds = 12, .more = "-preset ultrafast -movflags faststart"});
  server.serve("/broken.mp4", [file, asked = std::make_shared<bool>()](const HttpRequest&) {
    // The exchange returns false for the first request alone, which gets a third of the file and
    // then a cut line. Any later request gets 404, so the player cannot fetch the rest and must
    // end with an error, not as completed.
    if (std::exchange(*asked, true)) return HttpReply{.status = 404};
    return HttpReply{.file = file, .cutAfter = file_size(file) / 3};
  });
  std::optional<uint64_t> code;
  player.playWithURL(server.url("/broken.mp4").c_str(), GetParam(), false, false, {},
                     [&](uint64_t stop) { code = stop; });
  ASSERT_TRUE(runUntil([&] { return code.has_value(); })) << story();
  EXPECT_TRUE(isErrorStop(*code)) << story();
}

TEST_F(NativeScheme, TheMainThreadDoesNotWaitForAServerThatNeverAnswers) {
  server.serve("/silent.mp4", HttpReply{.delay = std::chrono::hours(1)});
  const auto next = itemOf(serve(filmOf("lime", 2)));
  EXPECT_TRUE(inOneOfTries([&] {
    const size_t before = server.requests().size();
    play(itemOf(urlItem(server.url("/silent.mp4").c_str(), 30)), kSchemeSoftwareDecoding);
    // The seek and the stop have to meet a player that is already waiting for its answer, so the
    // test first sees the request arrive. The count from before the play leaves out requests of
    // earlier tries.
    EXPECT_TRUE(runUntil([&] { return server.requests().size() > before; }));
    QElapsedTimer clock;
    clock.start();
    player.seekToTime(5);
    player.stop();
    play(next, kSchemeSoftwareDecoding);
    return clock.elapsed() < 4000;
  }));
  EXPECT_TRUE(awaitColour(kLime));
}

// How wide the white on the screen is.
int widthOfText(QWidget& window) {
  const QImage image = window.grab().toImage();
  QRect text;
  for (int y = 0; y < image.height(); ++y) {
    for (int x = 0; x < image.width(); ++x) {
      // The films under the subtitles are red and have almost no green, so strong green means
      // text. The rectangle grows around all such pixels, and with none its width stays 0, which
      // the callers wait to see change.
      if (qGreen(image.pixel(x, y)) > 128) text |= QRect(x, y, 1, 1);
    }
  }
  return text.width();
}

TEST_F(NativeScheme, AFontThatIsOnlyInTheFontFolderDrawsASubtitle) {
  // Under a name that the system does not know. Its "i" is twice as wide as any fallback's.
  QByteArray font = QByteArray::fromStdString(
      ReadWholeFile("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf").value());
  // Font names are stored here with two bytes a letter, hence the zeros and the explicit length.
  // Each replacement is as long as the original, so the offsets inside the font file stay right.
  // "DejaVu Sans Mono" becomes "MiraVu Sans Only", the name the subtitle asks for.
  font.replace(QByteArray("\0D\0e\0j\0a", 8), QByteArray("\0M\0i\0r\0a", 8));
  font.replace(QByteArray("\0M\0o\0n\0o", 8), QByteArray("\0O\0n\0l\0y", 8));
  const TempFolder folder;
  ASSERT_TRUE(WriteWholeFile(
      folder.path() / "a.ass",
      "[Script Info]\nScriptType: v4.00+\nPlayResX: 320\nPlayResY: 180\n\n[Events]\n"
      "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text\n"
      "Dialogue: 0,0:00:00.00,0:01:00.00,Default,,0,0,0,,{\\fnMiraVu Sans Only\\fs40}iiiiiiii\n"));
  player.switchSubtitle(true);
  const auto drawnWidth = [&] {
    const MXCoreURLItems film = serve(filmOf("red", 30));
    film.first()->subtitleType = "none";
    const auto item = itemOf(film);
    item->subtitleUrls = {(folder.path() / "a.ass").c_str()};
    play(item, kSchemeSoftwareDecoding);
    EXPECT_TRUE(runUntil([&] { return widthOfText(window) > 0; }));
    return widthOfText(window);
  };
  // Measured before the font is put into the folder, so this is the width in a fallback font. If
  // that is 60, the second drawing must be wider than 90.
  const int inFallback = drawnWidth();
  create_directories(SubtitleFontFolder());
  ASSERT_TRUE(WriteWholeFile(SubtitleFontFolder() / "only.ttf", font.toStdString()));
  EXPECT_GT(drawnWidth(), inFallback * 1.5);
}

TEST_P(BothSchemes, SubtitlesComeFromTheirAddressAndASeekWithinTheBufferIsNoLoading) {
  if (!isNative() && kFollowsThreads) GTEST_SKIP();
  server.serve("/a.srt", {.body = "1\n00:00:00,000 --> 00:01:00,000\nWords\n"});
  const MXCoreURLItems film = serve(filmOf("red", 30));
  film.first()->subtitleType = "none";
  const auto item = itemOf(film);
  item->subtitleUrls = {server.url("/a.srt").c_str()};
  player.switchSubtitle(true);
  play(item, GetParam());
  EXPECT_TRUE(runUntil([&] { return widthOfText(window) > 0; })) << story();

  ASSERT_TRUE(awaitPosition(1));
  const auto loadings = [&] { return QString(journal.only({"loading"}).c_str()).count("loading"); };
  const qsizetype before = loadings();
  // One alone may end between two looks at the player, and on a busy machine one may last.
  for (int seek = 1; seek <= 12; ++seek) {
    // Odd seeks go to 20 and even ones to 5, so each one is a real jump. Waiting for the matching
    // "sought" keeps the player from merging two of them.
    player.seekToTime(seek % 2 == 0 ? 5 : 20);
    ASSERT_TRUE(await("sought", seek));
  }
  EXPECT_LT(loadings() - before, 3) << story();
}

// The count includes the "." and ".." entries, which does not matter as only counts of the same
// folder are compared.
qsizetype entriesOf(const char* folder) { return QDir(folder).count(); }

void playAtRandom(int rounds) {
  PlayerRig rig;
  const auto item = itemOf(rig.serveAsHls(filmOf("red", 90)), rig.serveAsHls(filmOf("blue", 90)));
  // Seeded with the number of rounds, so the same number gives the same sequence of actions again,
  // though not the same timing.
  QRandomGenerator dice(rounds);
  for (int round = 0; round < rounds; ++round) {
    rig.journal.events.clear();
    rig.play(item, kSchemeSoftwareDecoding);
    // About one round in four does not wait for the start, so seeks, switches and stops also meet
    // a player that is still opening its film.
    if (dice.bounded(4) > 0) {
      ASSERT_TRUE(rig.await("start 1"))
          << round << ": " << rig.journal.events.join(", ").toStdString();
    }
    for (int step = dice.bounded(4); step > 0; --step) {
      QTest::qWait(dice.bounded(80));
      // Seeks stay below 60 seconds in a film of 90, so no round can reach the end. That is why
      // any stop found afterwards counts as a failure.
      dice.bounded(2) ? rig.player.seekToTime(dice.bounded(60))
                      : rig.player.setQuality(kQualityHd2 + dice.bounded(2));
    }
    QTest::qWait(dice.bounded(80));
    ASSERT_EQ(rig.journal.only({"stop", "adStop", "finish"}), "") << round;
    // In the other half of the rounds the next play, or the end of the rig, has to clear away a
    // film that is still running.
    if (dice.bounded(2)) rig.player.stop();
  }
}

// MIRVO_ROUNDS asks for more rounds.
TEST(NativeSchemeAtRandom, PlaysSeeksSwitchesAndStopsLeaveNothingBehind) {
  playAtRandom(4);  // starts what lives as long as the process
  const qsizetype threads = entriesOf("/proc/self/task");
  const qsizetype files = entriesOf("/proc/self/fd");

  // The variable can only raise the number: unset it reads as 0 and 24 is used.
  const int rounds = std::max(qEnvironmentVariableIntValue("MIRVO_ROUNDS"), 24);
  for (const int async : {0, 1}) {
    const RemoteSwitches switches({{"player_new_core", QVariantMap{{"call_async", async}}}});
    // Adding async gives the two passes different seeds as well: 24 rounds become 12 and then 13.
    playAtRandom(rounds / 2 + async);
  }
  constexpr int kIdle = 3;  // threads and connections that pools may keep
  // Threads and files may go a little after the player does, so the test waits for the counts to
  // fall instead of reading them once.
  EXPECT_TRUE(runUntil([&] { return entriesOf("/proc/self/task") <= threads + kIdle; }));
  EXPECT_TRUE(runUntil([&] { return entriesOf("/proc/self/fd") <= files + kIdle; }));
}

}  // namespace
