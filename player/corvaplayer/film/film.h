#pragma once

// What the programs share that play a single film on a CorvaPlayer, without a session.

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "media/component/hal/render_events.h"
#include "player/corvaplayer/facade/corva_player.h"

// Counted from the film's beginning, whatever its first time stamp is.
using FilmTime = std::chrono::milliseconds;

struct Film {
  static constexpr size_t kMaxSubtitleFiles = 2;

  std::string address{};  // a path or a URL
  std::vector<std::string> subtitleFiles{};
  bool drawSubtitles = false;  // else their texts come as events
  bool hardware = false;
  bool adaptive = false;  // HLS through the extractor that chooses the bitrate
  bool live = false;
};

// Makes the film the player's active source, at full volume, and begins to prepare it. Answers its
// id, or a negative result. Starts the network cache for a film that needs it.
int32_t PrepareFilm(CorvaPlayer& player, const Film& film);

// Of the active source.
void SetFilmSpeed(CorvaPlayer& player, double speed);   // from 0.5 to 2
void SetFilmVolume(CorvaPlayer& player, float volume);  // from 0 to 1
void ShowFilmSubtitles(CorvaPlayer& player, bool shown);
FilmTime FilmPosition(CorvaPlayer& player);

// What no listener is told. Finding it out opens the film once more, and waits. Only once a
// player was created.
struct FilmFacts {
  FilmTime firstTimeStamp{};
  int32_t sampleRate = 0;  // of the first sound track
};
FilmFacts ReadFilmFacts(const Film& film);

// A player's window. It is called on the pipeline's threads, and must not call the player. What it
// is given is valid during the call.
class FilmWindow {
 public:
  // It outlives the player.
  void AttachTo(CorvaPlayer& player);

 protected:
  ~FilmWindow() = default;

 private:
  // It is due now. Read it by its `planes`.
  virtual void OnPicture(const FrameDescriptor& picture) = 0;
  virtual void OnOverlay(OverlayPicture&) {}
};

// Follows the events of one film, and words its end for a viewer.
class FilmEnd {
 public:
  explicit FilmEnd(Film film) : mFilm(std::move(film)) {}

  // Nothing while the film goes on; empty at its own end; else why it does not go on.
  std::optional<std::string> Follow(int32_t event, int32_t what, int32_t extra, const Param& param);

 private:
  std::string Failure(int32_t what) const;

  const Film mFilm;
  int32_t mReadError = 0;
  bool mbEndIsPlausible = false;  // something was played, or skipped
};
