#pragma once

#include <QMap>
#include <QWidget>

#include <atomic>

#include "media/platform/audio_queue.h"
#include "player/playercore/facade/core_player.h"
#include "tests/player_rig/event_journal.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"

namespace support {

// The remote switches, as groups of texts, while it lives.
class RemoteSwitches {
 public:
  explicit RemoteSwitches(const QVariantMap& groups);
  ~RemoteSwitches();
};

struct ItemInQualities : MXCorePlayerItem {
  MXCoreURLItems videoURLsWithQuality(uint64_t wanted) const override { return slices[wanted]; }
  bool isAtomsHDRURL(uint64_t wanted) const override { return wanted == kQualityDolby; }

  QMap<uint64_t, MXCoreURLItems> slices;
};

MXCoreURLItems urlItem(const QString& url, double seconds);

// A film of one colour, as ffmpeg names it, with a tone.
MediaOptions filmOf(const std::string& colour, int seconds, QSize size = {320, 180});

// A facade in a window of 400 × 400, a server for its films, and an ear in place of the sound card.
class PlayerRig {
 public:
  PlayerRig();
  // Waits until the sessions are released, which happens in the background.
  ~PlayerRig();

  // Each has an address of its own, which no cache has seen.
  MXCoreURLItems serve(const MediaOptions& film);
  // In segments of a second, of which those after the first `answered` never come.
  MXCoreURLItems serveAsHls(MediaOptions film, int answered = INT_MAX);
  MXCoreURLItems missing(const std::string& extension = "mp4");
  void play(const MXCorePlayer::Item& item, uint64_t scheme, uint64_t quality = kQualityHd2);

  // These run the event loop, for as long as a loaded machine may need.
  [[nodiscard]] bool await(const QString& event, qsizetype times = 1);
  [[nodiscard]] bool awaitColour(QColor colour);
  // Width over height of what is not black.
  double shape();
  // The highest sample since the last call; of the native stack only.
  int takeLoudness() { return mLoudness.exchange(0); }

 private:
  std::string newPath(const std::string& extension);

  std::atomic<int> mLoudness = 0;
  const WithoutSoundCard mEar;

 public:
  HttpServer server;
  EventJournal journal;
  QWidget window;
  MXCorePlayer player;
};

}  // namespace support
