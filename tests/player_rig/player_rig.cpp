/*
 * Runs a real player in a window against a local server, and judges it by what it reports, shows
 * and sounds like. The serve functions put generated films under fresh paths and return items for
 * play; the await functions then run the event loop until the journal or the window's pixels show
 * what is expected. RemoteSwitches replaces the host's configuration lookups for as long as it
 * lives.
 */
#include "tests/player_rig/player_rig.h"

#include <QTest>
#include <QUuid>

#include <fstream>

#include "common/osal/zud_log.h"
#include "player/playercore/queueplayer/queue_player.h"
#include "player/playercore/support/host.h"
#include "player/playercore/unit/unit_pool.h"

namespace support {
namespace {

constexpr int kPatienceMs = 25'000;

bool isNear(QColor a, QColor b) {
  // The channel that differs most decides, which leaves room for the losses of video coding: (255,
  // 0, 0) and (249, 3, 7) differ by 7 and pass.
  return std::max({qAbs(a.red() - b.red()), qAbs(a.green() - b.green()),
                   qAbs(a.blue() - b.blue())}) <= 8;
}

}  // namespace

RemoteSwitches::RemoteSwitches(const QVariantMap& groups) {
  PlayerHost::change([&](PlayerHost& host) {
    // The groups are captured by value, because the host calls these functions after the
    // constructor's argument may be gone. An unknown group reads as an empty map, so the lookup
    // below falls back to the absent value.
    host.getGroupConfigByGroupName = [groups](const QString& group) { return groups[group]; };
    host.getConfigByGroupName = [groups](const QString& group, const QString& key,
                                         const QString& absent) {
      return groups[group].toMap().value(key, absent).toString();
    };
  });
}

RemoteSwitches::~RemoteSwitches() {
  PlayerHost::change([](PlayerHost& host) {
    // Sets the lookups to null and does not bring back earlier ones, so two of these objects
    // should not overlap.
    host.getGroupConfigByGroupName = nullptr;
    host.getConfigByGroupName = nullptr;
  });
}

MXCoreURLItems urlItem(const QString& url, double seconds) {
  return {std::make_shared<MXCoreURLItem>(MXCoreURLItem{.url = url, .seconds = seconds})};
}

MediaOptions filmOf(const std::string& colour, int seconds, QSize size) {
  return {.seconds = seconds,
          .width = size.width(),
          .height = size.height(),
          .more = "-preset ultrafast -vf drawbox=t=fill:c=" + colour};
}

PlayerRig::PlayerRig()
    : mEar(SoundListener([this](std::span<const int16_t> samples, int32_t) {
        // The maximum of an empty range is undefined. What remains is the highest sample heard so
        // far, so a quieter block doesn't lower it.
        if (samples.empty()) return;
        mLoudness = std::max<int>(mLoudness, std::ranges::max(samples));
      })) {
  ZudLogSetOutput(0);
  QueuePlayer::withoutSoundCard = true;
  player.delegate = &journal;
  player.setVolume(1);
  window.resize(400, 400);
  player.view()->setParent(&window);
  player.view()->setGeometry(window.rect());
  window.show();
}

PlayerRig::~PlayerRig() {
  player.deinit();
  const auto& pool = MXCoreSoftwarePlayerUnitPool::unitPool();
  // Waits for sessions to be released after deinit, so that none reaches into the next test; one
  // that stays ends the whole run.
  if (!QTest::qWaitFor([&] { return pool.unitCount() == 0; }, kPatienceMs)) {
    qFatal("a session is not released");
  }
}

std::string PlayerRig::newPath(const std::string& extension) {
  const std::string name = QUuid::createUuid().toString(QUuid::Id128).toStdString();
  // The name serves as a folder too, so the segments of one HLS film cannot clash with those of
  // another.
  return "/" + name + "/" + name + "." + extension;
}

MXCoreURLItems PlayerRig::serve(const MediaOptions& film) {
  const std::string path = newPath(film.container);
  server.serve(path, HttpReply{.file = mediaFile(film)});
  return urlItem(server.url(path).c_str(), film.seconds);
}

MXCoreURLItems PlayerRig::serveAsHls(MediaOptions film, int answered) {
  film.container = "m3u8";
  film.more += " -hls_time 1 -hls_playlist_type vod";
  const std::filesystem::path playlist = mediaFile(film);
  const std::filesystem::path path = newPath(film.container);
  server.serve(path, HttpReply{.file = playlist});
  std::ifstream lines(playlist);
  for (std::string line; std::getline(lines, line);) {
    // Lines with # are tags of the playlist; the others name its segments, relative to the
    // playlist's own folder.
    if (line.starts_with('#')) continue;
    // With answered at 2, the first two segments come at once and each later one after an hour,
    // far beyond kPatienceMs, so loading stalls there.
    server.serve(path.parent_path() / line,
                 HttpReply{.file = playlist.parent_path() / line,
                           .delay = std::chrono::hours(answered-- > 0 ? 0 : 1)});
  }
  return urlItem(server.url(path).c_str(), film.seconds);
}

MXCoreURLItems PlayerRig::missing(const std::string& extension) {
  // The path is made up but never served, so the item points at nothing.
  return urlItem(server.url(newPath(extension)).c_str(), 30);
}

void PlayerRig::play(const MXCorePlayer::Item& item, uint64_t scheme, uint64_t quality) {
  player.playWithItem(item, scheme, quality, true, false, false);
}

bool PlayerRig::await(const QString& event, qsizetype times) {
  // Counts whole entries since the journal began, so "start 2" must be given in full, and a repeat
  // needs a higher number of times.
  return QTest::qWaitFor([&] { return journal.events.count(event) >= times; }, kPatienceMs);
}

bool PlayerRig::awaitColour(QColor colour) {
  const auto middle = [&] { return window.grab({200, 200, 1, 1}).toImage().pixelColor(0, 0); };
  return QTest::qWaitFor([&] { return isNear(middle(), colour); }, kPatienceMs);
}

double PlayerRig::shape() {
  const QImage image = window.grab().toImage();
  double width = 0;
  double height = 0;
  // Measures the picture along the middle row and column of the 400 by 400 window, whose equal
  // sides let one loop do both. A 16:9 picture covers 400 by 225 pixels and gives about 1.78. The
  // film must not be black itself, or its pixels pass for the border.
  for (int i = 0; i < image.width(); ++i) {
    width += !isNear(image.pixelColor(i, 200), Qt::black);
    height += !isNear(image.pixelColor(200, i), Qt::black);
  }
  return width / height;
}

}  // namespace support
