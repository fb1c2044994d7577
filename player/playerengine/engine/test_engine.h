#pragma once

#include <gmock/gmock.h>

#include <QJsonDocument>
#include <QUrlQuery>

#include "player/playerengine/base/controller.h"
#include "player/playerengine/engine/engine_player.h"
#include "tests/player_rig/player_rig.h"
#include "tests/qt_main/test_window.h"
#include "tests/statistics_rig/statistics_rig.h"
#include "tests/support/temp_folder.h"

// For the engine's tests.
namespace support {

// Writes down what the delegate hears.
struct EngineListener : QObject, MXEnginePlayerDelegate {
  void enginePlayerPlayerStateSwitchTo(MXEnginePlayer*, const QString& to, const QString&,
                                       const QVariantMap& userInfo) override {
    if (to == kStateInitial) ends << userInfo;
    lastInfo[to] = userInfo;
    states << to.mid(5);
    hear(to);
  }
  void enginePlayerPlaybackStateSwitchTo(MXEnginePlayer*, const QString& to, const QString&,
                                         const QVariantMap&) override {
    hear(to);
  }
  void enginePlayerCurrentTime(MXEnginePlayer*, double seconds, double) override {
    positions << seconds;
    if (onReport) onReport("position");
  }
  void enginePlayerDidReportLoading(const QVariantMap&) override {
    if (onReport) onReport("stall");
  }
  void hear(const QString& name) {
    reports << name;
    if (onReport) onReport(name);
  }
  std::string story() const { return states.join(' ').toStdString(); }

  QStringList reports;  // of both kinds of state
  QStringList states;   // of the player, without "State"
  QMap<QString, QVariantMap> lastInfo;
  QList<QVariantMap> ends;
  QList<double> positions;
  std::function<void(const QString&)> onReport;
};

inline QVariantMap segmentsStream(const MXCoreURLItems& slices, const char* type = "mp4hd",
                                  const char* language = "guoyu") {
  QVariantList segments;
  for (const auto& slice : slices) {
    segments << QVariantMap{{"cdn_url", slice->url},
                            {"total_milliseconds_video", slice->seconds * 1000}};
  }
  return {{"stream_type", type}, {"audio_lang", language}, {"segs", segments}};
}

inline QVariantMap hlsStream(const MXCoreURLItems& playlist, const char* type = "mp4hd",
                             const char* language = "guoyu") {
  return {{"stream_type", type},
          {"audio_lang", language},
          {"m3u8_url", playlist.first()->url},
          {"milliseconds_video", playlist.first()->seconds * 1000}};
}

inline QVariantMap dataWith(const QVariantList& streams, QVariantMap more = {}) {
  more["stream"] = streams;
  return more;
}

inline QVariantMap fileItem(const std::filesystem::path& file) {
  return dataWith({segmentsStream(urlItem(file.c_str(), 0), "mp4")});
}

inline HttpReply answerOf(const QVariantMap& data) {
  return {.body = QJsonDocument::fromVariant(QVariantMap{{"data", data}}).toJson().toStdString()};
}

inline QString parameterOf(const HttpRequest& request, const char* name) {
  return QUrlQuery(QUrl(request.target.c_str())).queryItemValue(name);
}

// A real engine in the rig's window, whose play information comes from the rig's server.
class EngineTest : public testing::Test, public PlayerRig {
 protected:
  EngineTest() { makeEngine(); }
  ~EngineTest() override {
    engine.reset();
    resetDiagnosis();
  }

  void makeEngine(const MXEngineConfigurationItem& item = {}) {
    engine.reset();
    heard = std::make_unique<EngineListener>();
    engine = std::make_unique<MXEnginePlayer>(item);
    engine->setPlayerDelegate(heard.get());
    engine->setVolume(1);
    engine->view()->setParent(&window);
    engine->view()->setGeometry(window.rect());
    engine->view()->show();
  }

  // The data objects by their ids; any other id gets 404.
  void answer(const QMap<QString, QVariantMap>& videos) {
    server.serve("/ups/get.json", [videos](const HttpRequest& request) {
      const auto found = videos.find(parameterOf(request, "vid"));
      return found == videos.end() ? HttpReply{.status = 404} : answerOf(*found);
    });
  }
  void playOnline(const QVariantMap& extraInfo = {}, const QString& vid = "film") {
    engine->playWithMirvoVid(vid, "mp4", kSchemeSoftwareDecoding, extraInfo);
  }
  void playFile(const std::filesystem::path& file, const QVariantMap& extraInfo = {}) {
    engine->playWithPlayItem(fileItem(file), "mp4", kSchemeSoftwareDecoding, true, extraInfo);
  }

  [[nodiscard]] bool awaitEnds(qsizetype count = 1) {
    return runUntil([&] { return heard->ends.size() >= count; });
  }
  [[nodiscard]] bool awaitPlaying() {
    return runUntil([&] { return engine->state() == kStateVideoPlaying; });
  }
  [[nodiscard]] bool awaitPosition(double seconds) {
    return runUntil([&] { return !heard->positions.isEmpty() && position() >= seconds; });
  }
  double position() const { return heard->positions.last(); }

  const TempHome home;
  const ScopedVariable address{"MIRVO_SERVICE", server.url("")};
  const MadeUpPings pings;
  std::unique_ptr<EngineListener> heard;
  std::unique_ptr<MXEnginePlayer> engine;
};

}  // namespace support
