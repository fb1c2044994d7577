// Every play ends once, with a code that tells why.

#include <fstream>
#include <random>

#include "common/osal/clock_time.h"
#include "player/playerengine/base/play_state.h"
#include "player/playerengine/engine/test_engine.h"
#include "player/playerengine/playinfo/play_service.h"

namespace {

using namespace support;
using namespace std::chrono_literals;
using Ending = EngineTest;

TEST_F(Ending, ABadAnswerEndsThePlayWithItsCode) {
  const struct {
    HttpReply reply;
    int code;
    int cause = 0;
    const char* vid = "film";
  } cases[] = {
      {{.status = 404}, 400, 20404},
      {{.body = "<html>"}, 400, 20102},
      {{.body = R"({"data": []})"}, 400, 20102},
      {{.delay = 1h}, 400, 20101},
      {{}, 400, 27001, ""},
      {{.body = R"({"data": {"error": {"code": "2002"}}})"}, -2002},
      {{.body = R"({"e": {"code": -6001}})"}, -6001},
      {{.body = R"({"data": {"trial": {"type": "cannot"}}})"}, -3001},
      {answerOf(fileItem("/etc/passwd")), -4006},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.reply.body + std::to_string(row.cause));
    // The limit is static, so each row sets it anew: 300 ms for the reply held back for an hour,
    // 15 s for the others.
    HLPPlayService::longestSilence = row.reply.delay > 0s ? 300ms : 15s;
    server.serve("/ups/get.json", row.reply);
    makeEngine();
    playOnline({}, row.vid);
    EXPECT_EQ(engine->state(), kStateRequesting);
    ASSERT_TRUE(awaitEnds());
    EXPECT_EQ(heard->story(), "Requesting Initial");
    const QVariantMap& end = heard->ends[0];
    EXPECT_EQ(end["ErrorCode"], row.code);
    EXPECT_EQ(end["ErrorInfo"].toList().value(1).toInt(), row.cause);
    // A refusal has a negative code and repeats it under "UPSError". The other failures lack that
    // key, which reads as 0: a row with -2002 expects -2002, one with 400 expects 0.
    EXPECT_EQ(end["UPSError"].toMap().value("ErrorCode").toInt(), std::min(row.code, 0));
  }
}

TEST_F(Ending, APasswordIsAskedForAndThenAcceptedByItsDigest) {
  const HttpReply film = answerOf(dataWith({segmentsStream(serve(filmOf("red", 5)))}));
  // The film is given only for the digest of the typed password, and for an id that came as a
  // show's, which the "sequence" key brings about.
  server.serve("/ups/get.json", [film](const HttpRequest& request) {
    const bool isRight = parameterOf(request, "password") == "81aaec388138a8a2b5d0e79943c660c6" &&
                         parameterOf(request, "showid") == "show";
    return isRight ? film : answerOf({{"error", QVariantMap{{"code", -2002}, {"note", "密码"}}}});
  });
  playOnline({{"sequence", "0"}}, "show");
  ASSERT_TRUE(awaitEnds());
  EXPECT_EQ(engine->errorCode(), -2002);
  // The refused answer stays readable after the end, with the note that came along.
  EXPECT_EQ(engine->upsInfo()["error"].toMap()["note"], "密码");
  playOnline({{"sequence", "0"}, {"password", "1234"}}, "show");
  EXPECT_TRUE(awaitPlaying());
}

TEST_F(Ending, ATrialEndsByPlayingAndBySeeking) {
  for (const int limit : {2, 25}) {
    answer({{"film", dataWith({segmentsStream(serve(filmOf("red", 30)))},
                              {{"trial", QVariantMap{{"time", limit}}}})}});
    makeEngine();
    // 20 s is past a limit of 2 s, and within the last 10 s before one of 25 s, so both plays are
    // expected to begin at 0.
    playOnline({{"from", 20'000}});
    ASSERT_TRUE(awaitPlaying());
    // The short limit is reached by playing, the long one by a seek. The end comes only after that
    // call has returned, so the state is still the playing one.
    if (limit > 2) engine->seekToTime(limit);
    EXPECT_EQ(engine->state(), kStateVideoPlaying);
    ASSERT_TRUE(awaitEnds());
    EXPECT_EQ(engine->errorCode(), kEndTrialLimit);
    for (const double seconds : heard->positions) EXPECT_LT(seconds, 2);
  }
}

TEST_F(Ending, AddressesThatExpireAreRenewedOnce) {
  // The first answer's second slice is gone, and the second answer's third.
  const MXCoreURLItems red = serve(filmOf("red", 3));
  const HttpReply first = answerOf(dataWith({segmentsStream(red + missing())}));
  const HttpReply second =
      answerOf(dataWith({segmentsStream(red + serve(filmOf("blue", 2)) + missing())}));
  // The handler's own captures are constant while it runs, and copies of it must count together,
  // so the counter is shared.
  server.serve("/ups/get.json",
               [first, second, asked = std::make_shared<int>()](const HttpRequest&) {
                 return (*asked)++ == 0 ? first : second;
               });
  playOnline();
  const QString session = engine->sessionid();
  ASSERT_TRUE(awaitEnds()) << heard->story();
  EXPECT_EQ(heard->ends[0]["errorHandleType"], "replay") << heard->ends[0]["ErrorCode"].toInt();
  const double reached = position();
  heard->positions.clear();
  ASSERT_TRUE(awaitColour(Qt::blue)) << heard->story();
  EXPECT_EQ(heard->lastInfo[kStateVideoInfoReady]["isReplay"], true);
  EXPECT_EQ(engine->sessionid(), session);

  // The first renewal came at about 3 s and this failure comes at about 5 s. That is less than 30
  // s on, so the engine does not start again.
  ASSERT_TRUE(awaitEnds(2));
  // The replay goes on near the failure instead of at 0. The positions were cleared after the
  // first end, so the first one here is the replay's.
  EXPECT_GT(heard->positions.value(0), reached - 1.1);
  EXPECT_GT(engine->errorCode(), 1000);
  EXPECT_FALSE(heard->ends[1].contains("isReplay") || heard->ends[1].contains("errorHandleType"));
  EXPECT_EQ(engine->state(), kStateInitial);
}

TEST_F(Ending, AddressesThatExpireLaterAreRenewedAgain) {
  const MXCoreURLItems red = serve(filmOf("red", 3));
  const MXCoreURLItems blue = serve(filmOf("blue", 10));
  // The missing slice comes after 3 + 4 * 10 = 43 s.
  const MXCoreURLItems both = red + blue + blue + blue + blue;
  const HttpReply answers[] = {
      answerOf(dataWith({segmentsStream(red + missing())})),
      answerOf(dataWith({segmentsStream(both + missing())})),
      answerOf(dataWith({segmentsStream(both + serve(filmOf("yellow", 15)))}))};
  server.serve("/ups/get.json", [&answers, asked = std::make_shared<int>()](const HttpRequest&) {
    return answers[std::min((*asked)++, 2)];
  });
  playOnline();
  // Beyond the first answer's 3 s of film, so the first renewal is done.
  ASSERT_TRUE(awaitPosition(4)) << heard->story();
  // The next failure, at about 43 s, is some 40 s from the renewal at 3 s. The distance alone is
  // over 30 s and allows another renewal, though little was played in between.
  engine->seekToTime(41);
  EXPECT_TRUE(awaitColour(Qt::yellow)) << heard->story();
}

// As those of a live channel, whose position begins anew with each renewal.
TEST_F(Ending, AddressesThatExpireAtTheSamePositionAreRenewedAsLongAsTheyPlay) {
  constexpr int kExpiry = 40;
  answer({{"film", dataWith({segmentsStream(serve(filmOf("red", 60)))})}});
  playOnline();
  int ends = 0;
  // The first failure is always renewed. The second comes at the same position, 40, but after 40 s
  // of play, which is over 30. The third comes with nothing played since, so that play ends for
  // good.
  for (const int played : {kExpiry, kExpiry, 0}) {
    ASSERT_TRUE(awaitPlaying()) << heard->story();
    auto& core = dynamic_cast<MXCorePlayerDelegate&>(*engine->controller()->player);
    // The positions are told in the core's place, so that 40 s of play take no time.
    for (int at = kExpiry - played; at <= kExpiry; ++at) {
      core.corePlayerUpdateVideoCurrentTime(nullptr, at, 0);
    }
    core.corePlayerStopWithErrorCode(nullptr, kStopNetworkError, {});
    ASSERT_TRUE(awaitEnds(++ends));
    EXPECT_EQ(heard->ends.last().contains("isReplay"), played > 0);
  }
}

// A second of it comes each second. The first address holds for 5 s.
TEST_F(Ending, AChannelPlaysOnWhileItsAddressIsRenewed) {
  MediaOptions film = filmOf("red", 30);
  film.container = "m3u8";
  film.more += " -g 25 -hls_time 1 -hls_playlist_type vod";
  const std::filesystem::path whole = mediaFile(film);
  std::vector<std::string> segments;
  std::ifstream lines(whole);
  for (std::string line; std::getline(lines, line);) {
    if (line.starts_with('#')) continue;
    segments.push_back(line);
    server.serve("/" + line, HttpReply{.file = whole.parent_path() / line});
  }
  // A window of six segments that moves on by one each second: at second 7 it starts with sequence
  // number 7 and lists segments 7 to 12. Both addresses use copies with the same start time, so
  // the second goes on where the first stands.
  const auto list = [segments, began = SteadyMs()](const HttpRequest& request) {
    const size_t second = (SteadyMs() - began) / 1000;
    if (second >= 5 && request.path() == "/1.m3u8") return HttpReply{.status = 403};
    std::string text =
        "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:" + std::to_string(second) + "\n";
    for (size_t i = second; i < std::min(second + 6, segments.size()); ++i)
      text += "#EXTINF:1,\n" + segments[i] + "\n";
    return HttpReply{.body = text};
  };
  server.serve("/1.m3u8", list);
  server.serve("/2.m3u8", list);
  server.serve("/ups/get.json", [this, asked = std::make_shared<int>()](const HttpRequest&) {
    // The first request gets /1.m3u8, and the renewal /2.m3u8.
    const std::string path = "/" + std::to_string(++*asked) + ".m3u8";
    return answerOf(dataWith({QVariantMap{{"stream_type", "mp4hd"},
                                          {"audio_lang", "guoyu"},
                                          {"m3u8_url", server.url(path).c_str()}}}));
  });
  playOnline();
  ASSERT_TRUE(awaitPlaying()) << heard->story();
  heard->reports.clear();
  // The first address last answers during second 4, with segments 4 to 9. Position 12 therefore
  // needs segments that only the second address lists. Any report on the way, be it a stall or an
  // end, fails the test.
  ASSERT_TRUE(awaitPosition(12)) << heard->story();
  EXPECT_THAT(heard->reports, testing::IsEmpty()) << "it stood still";
  EXPECT_TRUE(
      engine->upsInfo()["stream"].toList()[0].toMap()["m3u8_url"].toString().endsWith("/2.m3u8"));
}

TEST_F(Ending, WhatTheCoreToldOfOnePlayDoesNotEndTheNext) {
  answer({{"film", dataWith({segmentsStream(serve(filmOf("red", 30)))})}});
  playOnline();
  ASSERT_TRUE(awaitPlaying());
  // The core's stop is not handled within this call, so the new play begins before its turn comes.
  dynamic_cast<MXCorePlayerDelegate&>(*engine->controller()->player)
      .corePlayerStopWithErrorCode(nullptr, kStopCompleted, {});
  playOnline();
  ASSERT_TRUE(
      runUntil([&] { return heard->ends.size() > 1 || heard->states.count("VideoPlaying") > 1; }));
  // The one end is that of the first play, which the second replaced. Another would mean that the
  // old stop had reached the new play.
  EXPECT_EQ(heard->ends.size(), 1) << heard->story();
}

TEST_F(Ending, APlayThatBeginsWhileASeekEndsAStallIsNotSought) {
  answer({{"film", dataWith({segmentsStream(serve(filmOf("red", 30)))})}});
  playOnline();
  ASSERT_TRUE(awaitPlaying());
  MXEnginePlayState& state = *engine->controller()->player;
  dynamic_cast<MXCorePlayerDelegate&>(state).corePlayerGeneralCorvaCoreMsg(nullptr, 1003,
                                                                           {{"param", 0}});
  QTest::qWait(300);  // shorter ones are no stalls
  // The seek closes the stall first, and its report starts a new play while `seekToTime` is still
  // running. What is left of that call must not touch the new play.
  heard->onReport = [&](const QString& name) {
    if (name == "stall") playOnline();
  };
  engine->seekToTime(20);
  EXPECT_EQ(heard->ends.size(), 1);
  EXPECT_FALSE(state.isSeeking());
  EXPECT_EQ(state.currentTime, 0);
}

TEST_F(Ending, AModuleMayStopThePlayAtAPositionThatTheDelegateThenDoesNotHear) {
  struct Stopper : MXEngineModule {
    void moduleControllerCurrentTime(MXEngineController*, double, double) override { stop(); }
    std::function<void()> stop;
  };
  const auto stopper = std::make_shared<Stopper>();
  stopper->stop = [this] { engine->stop(); };
  // Modules hear a position before the delegate does, so the stop comes in between, and the
  // delegate must not get the position of a play that has ended.
  engine->controller()->installModule(stopper);
  playFile(mediaFile(filmOf("red", 5)));
  ASSERT_TRUE(awaitEnds());
  EXPECT_THAT(heard->positions, testing::IsEmpty());
}

TEST_F(Ending, TheDelegateMayStopReplaceOrDeleteTheEngineInAnyReport) {
  const MXCoreURLItems film = serve(filmOf("red", 30));
  answer({{"film", dataWith({segmentsStream(film)})}});
  // 36 rounds go through each of the six stopping points six times. The variable can only raise
  // the number; unset, it reads as 0.
  const int rounds = std::max(qEnvironmentVariableIntValue("MIRVO_ROUNDS"), 36);
  // Seeded with the number of rounds, so the same number gives the same choices again.
  std::mt19937 random(rounds);
  for (int round = 0; round < rounds; ++round) {
    makeEngine();
    // From here the test deletes the engine itself, and the pointer turns null when it is gone.
    const QPointer<MXEnginePlayer> doomed = engine.release();
    int plays = 1;
    qsizetype reportsAtDeinit = -1;
    const auto finish = [&] {
      doomed->deinit();
      reportsAtDeinit = heard->reports.size();
      // The engine is still at work in the report that calls this, so it may only be deleted
      // later.
      doomed->deleteLater();
    };
    // A play has six reports up to its picture, and its end two more.
    const int stopAt = 1 + round % 6;
    const int nextAt = stopAt + static_cast<int>(random() % 3);
    const bool playsAgain = random() % 2;
    int count = 0;
    heard->onReport = [&](const QString&) {
      // `stop` reports from within this handler and moves `count` on, so each call keeps its own
      // number.
      const int report = ++count;
      if (report == stopAt && nextAt != stopAt) doomed->stop();
      // With stopAt 3 and nextAt 5, report 3 stops the play, and reports 4 and 5 come from within
      // that stop. Report 5 finishes the round, and report 3 then finds a count of 5 and returns.
      // Had the count only come to 4, report 3 would finish the round itself.
      if (report != nextAt && (report != stopAt || count >= nextAt)) return;
      if (playsAgain) {
        ++plays;
        doomed->playWithMirvoVid("film", "mp4", kSchemeSoftwareDecoding, {});
      }
      finish();
    };
    doomed->playWithMirvoVid("film", "mp4", kSchemeSoftwareDecoding, {});
    ASSERT_TRUE(runUntil([&] { return !doomed; })) << heard->story();
    // A play that is stopped, replaced or cut off by `deinit` still ends exactly once.
    EXPECT_EQ(heard->ends.size(), plays) << heard->story();
    // Nothing may be heard after `deinit`, not even the rest of an end that was being reported.
    EXPECT_EQ(heard->reports.size(), reportsAtDeinit) << heard->story();
  }
}

}  // namespace
