// What real plays leave in the log folder.

#include <QUuid>

#include "common/osal/product_folders.h"
#include "common/osal/whole_file.h"
#include "player/playerengine/engine/test_engine.h"
#include "player/playerengine/statistics/recorders/heart_beat.h"
#include "player/playerengine/statistics/recorders/statistics_timer.h"
#include "sdk/http/http_client.h"

namespace {

using namespace support;
using namespace std::chrono_literals;
using testing::HasSubstr;
using Statistics = EngineTest;

// The time of the figures, which goes on only by what is added. No busy machine changes it.
class MadeUpClock {
 public:
  MadeUpClock() {
    TimerInternal::now = [this] { return mUs; };
  }
  ~MadeUpClock() { TimerInternal::now = SteadyUs; }
  MadeUpClock(const MadeUpClock&) = delete;
  MadeUpClock& operator=(const MadeUpClock&) = delete;

  void add(int milliseconds) { mUs += milliseconds * 1000; }

 private:
  int64_t mUs = 0;
};

TEST_F(Statistics, APlayWithAStallAndAPauseHasTrueFigures) {
  // A film that is slow to start would wait for more than is served before the stall.
  const RemoteSwitches switches(
      {{"player_common_config", QVariantMap{{"interval", "1"}}},
       {"player_engine_buffer", QVariantMap{{"video_start_buffer_control_timeout_ms", "0"}}}});
  MXPlayerHeartBeat::sharedInstance()->beatInterval = 0;
  MediaOptions film = filmOf("red", 7);
  film.more += " -g 25";
  const MXCoreURLItems playlist = serveAsHls(film);
  film.container = "m3u8";
  film.more += " -hls_time 1 -hls_playlist_type vod";
  const std::filesystem::path made = mediaFile(film);
  const std::filesystem::path held =
      made.parent_path() /
      QString(ReadWholeFile(made)->c_str()).split('\n').filter(".ts")[4].toStdString();
  const auto folder =
      std::filesystem::path(QUrl(playlist[0]->url).path().toStdString()).parent_path();
  const auto mayCome = std::make_shared<std::atomic<bool>>(false);
  server.serve(folder / held.filename(),
               {.file = held, .mayFinish = [mayCome] { return mayCome->load(); }});
  answer({{"film", dataWith({hlsStream(playlist)})}});

  MadeUpClock clock;
  const auto spend = [&](int milliseconds, const QString& state) {
    const bool isReached = runUntil([&] { return engine->playBackState() == state; });
    clock.add(milliseconds);
    return isReached;
  };
  playOnline();
  ASSERT_TRUE(awaitPosition(0.5) && spend(2000, kPlaybackStatePlaying));
  engine->pause();
  ASSERT_TRUE(spend(30'000, kPlaybackStatePausing));
  engine->play();
  ASSERT_TRUE(runUntil([] { return !commits("startLoading").isEmpty(); }) &&
              spend(700, kPlaybackStateLoadingNextPlay));
  *mayCome = true;
  ASSERT_TRUE(awaitEnds());

  ASSERT_EQ(commits("onePlay:begin").size(), 1);
  ASSERT_EQ(commits("onePlay:end").size(), 1);
  ASSERT_EQ(commits("impairment").size(), 1);
  EXPECT_DOUBLE_EQ(commits("impairment")[0].number("impairmentDuration"), 700);
  const Commit end = commits("onePlay:end")[0];
  EXPECT_DOUBLE_EQ(end.number("duration"), 2700);
  EXPECT_NEAR(end.number("videoPlayDuration"), 7000, 300);
  EXPECT_NEAR(end.number("videoFrameRate"), 25, 1);
  EXPECT_GT(end.number("totalDownloadBufferSize"), 0);
  EXPECT_EQ(end.text("vvId"), engine->sessionid());
  const QList<Commit> beats = commits("playHeartbeat");
  EXPECT_GE(beats.size(), 3);
  for (int i = 0; i < beats.size(); ++i) EXPECT_EQ(beats[i].text("index"), QString::number(i));
}

TEST_F(Statistics, AMediaServerThatDiesLeavesOneErrorAndOneAnalysis) {
  const QVariantMap seconds = {
      {"key_timeout", "1"}, {"cdn_timeout", "2"}, {"cdn_read_timeout", "2"}};
  const RemoteSwitches impatience({{"player_engine_buffer", seconds}});
  server.serve("/", HttpReply{.status = 503});
  auto media = std::make_unique<HttpServer>();
  const std::string name = '/' + QUuid::createUuid().toString(QUuid::Id128).toStdString();
  media->serve(name + "a.mp4", HttpReply{.file = mediaFile(filmOf("red", 3))});
  media->serve(name + "b.mp4", HttpReply{.delay = std::chrono::hours(1)});
  answer({{"film", dataWith({segmentsStream(urlItem(media->url(name + "a.mp4").c_str(), 3) +
                                            urlItem(media->url(name + "b.mp4").c_str(), 30))})}});
  playOnline();
  ASSERT_TRUE(awaitPosition(0.5));
  media.reset();
  ASSERT_TRUE(awaitEnds());
  ASSERT_TRUE(awaitEnds(2)) << heard->story() << engine->errorCode();
  ASSERT_TRUE(runUntil([] { return !commits("analysis").isEmpty(); }));
  EXPECT_EQ(std::ranges::count(commits(), "0", [](auto& c) { return c.text("isSuccess"); }), 1);
  ASSERT_EQ(commits("analysis").size(), 1);
  EXPECT_EQ(commits("analysis")[0].text("k_responseCode"), "503");
}

TEST_F(Statistics, ThreeFailuresLeaveOneDiagnosisWithoutSecrets) {
  http::storeCookie({.name = "P_pck_rm", .value = "SECRETcookie", .domain = "127.0.0.1"});
  const auto failThrice = [&](const HttpReply& segment) {
    const MXCoreURLItems slice = missing();
    server.serve(QUrl(slice[0]->url).path().toStdString(), segment);
    slice[0]->url += "?expires=1&sign=SECRETsign";
    HttpReply reply = answerOf(dataWith({segmentsStream(slice)}));
    reply.headers = {"Set-Cookie: visit=SECRETvisit"};
    server.serve("/ups/get.json", reply);
    const qsizetype reports = logRecords("playlink.log").size();
    for (int play = 0; play < 3; ++play) {
      makeEngine();
      playOnline({{"password", "1234"}});
      EXPECT_TRUE(awaitEnds());
    }
    EXPECT_TRUE(runUntil([&] { return logRecords("playlink.log").size() == reports + 1; }));
    return logRecords("playlink.log").value(reports)["exceptionDetail"].toString();
  };

  const QString slow = failThrice({.body = std::string(50'000'000, 'x')});
  EXPECT_THAT(slow.toStdString(), HasSubstr("[0] Reply from 127.0.0.1: bytes=56"));
  EXPECT_THAT(slow.toStdString(), HasSubstr("Load CDN data succeed."));
  EXPECT_NEAR(slow.section("KbytesWritten, ", 1).section(' ', 0, 0).toDouble(), 5100, 100);
  const std::string refused = failThrice({.body = "gone", .status = 404}).toStdString();
  EXPECT_THAT(refused, HasSubstr("error is Request failed with status 404"));
  EXPECT_THAT(refused, HasSubstr("/ups/get.json?"));
  EXPECT_THAT(refused, HasSubstr("errorMsg : 视频文件不存在"));

  const HttpRequest asked = server.requests().front();
  EXPECT_THAT(asked.headers.at("cookie"), HasSubstr("SECRETcookie"));
  for (const auto& file : std::filesystem::directory_iterator(FolderPath(ProductFolder::kLog))) {
    const QString text = ReadWholeFile(file).value_or("").c_str();
    for (const QString& secret :
         {QString("SECRET"), parameterOf(asked, "password"), parameterOf(asked, "ckey")}) {
      const qsizetype at = text.indexOf(secret);
      EXPECT_EQ(at, -1) << file << text.mid(at - 80, 100).toStdString();
    }
  }
  http::removeAllCookies();
}

}  // namespace
