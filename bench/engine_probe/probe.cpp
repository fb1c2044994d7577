/*
 * Times the start of playback and a test download, each in a local event loop that a callback
 * ends. For a start, a delegate stamps the state switches, and the total is then split with the
 * help of two parts that are run again on their own: the engine's first records and the play
 * request. That request is read from the playlink manager, so it can be repeated only after a
 * play.
 */
#include "bench/engine_probe/probe.h"

#include <QEventLoop>
#include <QWidget>

#include <cstdio>

#include "common/osal/clock_time.h"
#include "media/platform/audio_queue.h"
#include "player/playercore/contracts/player_codes.h"
#include "player/playerengine/base/controller.h"
#include "player/playerengine/engine/engine_player.h"
#include "player/playerengine/statistics/playlink/cdn_downloader.h"
#include "player/playerengine/statistics/playlink/playlink_manager.h"
#include "sdk/http/http_client.h"

namespace {

// When the delegate heard of each state, in microseconds.
struct Times : QObject, MXEnginePlayerDelegate {
  void enginePlayerPlayerStateSwitchTo(MXEnginePlayer*, const QString& to, const QString&,
                                       const QVariantMap&) override {
    // A state heard twice keeps its later time.
    heard[to] = SteadyUs();
    // Back in the initial state, the engine has given up; the wait ends there too, and
    // measureStart then answers false.
    if (to == kStateVideoPlaying || to == kStateInitial) loop.quit();
  }

  QMap<QString, int64_t> heard;
  QEventLoop loop;
};

// The same request again, without the engine.
int64_t bareRequestUs() {
  QEventLoop loop;
  const int64_t start = SteadyUs();
  // Failure ends the loop as well as success, so a refused request is timed just the same.
  http::send(
      MXPlaylinkManager::sharedInstance()->latestPlaylinkErrorInfo->request,
      [&](const auto&) { loop.quit(); }, [&](const auto&, const auto&) { loop.quit(); });
  loop.exec();
  return SteadyUs() - start;
}

}  // namespace

bool measureStart(const QString& vid) {
  const WithoutSoundCard silence;
  Times times;
  MXEnginePlayer engine(MXEngineConfigurationItem{});
  engine.setPlayerDelegate(&times);
  engine.view()->resize(640, 360);
  engine.view()->show();
  const int64_t start = SteadyUs();
  engine.playWithMirvoVid(vid, "mp4", kSchemeSoftwareDecoding, {});
  times.loop.exec();
  if (engine.state() != kStateVideoPlaying) return false;

  // What the engine does on the core's time is its first records; the same are made at a stop.
  const int64_t whole = times.heard[kStateVideoPlaying] - start;
  const int64_t untilCore = times.heard[kStateAssetReady] - start;
  // Starts at minus the beginning and gets the end added, which leaves the duration.
  int64_t records = -SteadyUs();
  engine.controller()->relay(&MXEngineModule::moduleControllerPlayerStateSwitchTo, kStateInitial,
                             kStateVideoPlaying, QVariantMap());
  records += SteadyUs();
  const int64_t request = bareRequestUs();
  // The three parts add up to the total: with 900 ms in all, 300 until the core, 20 of records and
  // 200 of the request, the core gets 580 and the engine 120.
  std::printf("%.1f ms in all, %.1f of the request, %.1f of the core, %.1f of the engine\n",
              whole / 1e3, request / 1e3, (whole - untilCore - records) / 1e3,
              (untilCore - request + records) / 1e3);
  return true;
}

bool measureTestDownload(const QString& url) {
  QEventLoop loop;
  QString speed;
  std::make_shared<MXCDNFileDownloader>()->getCDNTest(url, [&](const QString& result) {
    // From "speed is 512 KB/s" this keeps 512; without the marker the text stays empty, which
    // counts as not measured.
    speed = result.section("speed is ", 1).section(' ', 0, 0);
    loop.quit();
  });
  loop.exec();
  std::puts(qPrintable(speed));
  return !speed.isEmpty();
}
