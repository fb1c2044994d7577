// measure_marks [SECONDS]: plays films with a flash and a beep each second through all real
// modules, and tells how far the two were apart: undisturbed for that long, then after seeks, a
// pause and changes of speed. Then it times the forced stop of a request that is never answered.

#include <algorithm>
#include <cstdio>
#include <thread>

#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
#include "media/modules/playback/media_modules.h"
#include "tests/engine_rig/engine_rig.h"
#include "tests/support/http_server.h"
#include "tests/support/media_file.h"
#include "tests/support/wait_until.h"
#include "tools/measure_marks/mark_watcher.h"

using namespace std::chrono_literals;

namespace {
using Milliseconds = MarkWatcher::Milliseconds;

constexpr Milliseconds kMaxOffset{40};
constexpr Milliseconds kMaxForceStop{1000};

// The frames of these differ in length, and so does the time that they spend in the device.
const support::MediaOptions kFilms[] = {
    {.audio = "aac"},
    {.audio = "pcm_s16le", .container = "mov", .more = "-ar 44100 -ac 2"},
    {.audio = "libopus", .container = "mkv"},
    {.audio = "ac3", .container = "ts"},
    {.audio = "flac", .container = "mkv"},
    // As a recording that was begun between two key frames.
    {.container = "ts", .more = "-bsf:v noise=drop='lt(n\\,50)'"},
};

// Ends in the middle between two marks.
bool PlayOn(CorvaPlayer& player, FilmTime length) {
  const FilmTime end = floor<std::chrono::seconds>(FilmPosition(player) + length) + 500ms;
  return support::waitUntil([&] { return FilmPosition(player) >= end; }, 2 * length + 30s);
}

// Plays on, and judges the marks that were not taken yet.
bool Judge(const char* title, CorvaPlayer& player, MarkWatcher& watcher, FilmTime length) {
  if (!PlayOn(player, length)) return false;
  const std::vector<Milliseconds> offsets = watcher.TakeOffsets();
  if (offsets.empty()) return false;
  const auto [least, most] = std::ranges::minmax(offsets);
  printf("  %-16s %3zu marks, beep after flash by %6.1f to %6.1f ms\n", title, offsets.size(),
         least.count(), most.count());
  return std::max(-least, most) <= kMaxOffset;
}

bool MeasureMarks(support::MediaOptions film, std::chrono::seconds length) {
  printf("%s in %s\n", film.audio.c_str(), film.container.c_str());
  film.marks = true;
  film.seconds = static_cast<int>(length.count()) + 30;
  MarkWatcher watcher;
  const auto player = CorvaPlayer::create();
  if (!player) return false;
  watcher.AttachTo(*player);
  player->setOnPreparedListener(&watcher);
  const int32_t id = PrepareFilm(*player, {.address = support::mediaFile(film)});
  if (id < 0 || !support::waitUntil([&] { return watcher.prepared.load(); })) return false;
  player->start(id);
  // The first flash stands still until the sound is ready.
  if (!support::waitUntil([&] { return FilmPosition(*player) > 500ms; })) return false;
  watcher.TakeOffsets();

  bool good = Judge("undisturbed", *player, watcher, length);
  for (const int32_t targetMs : {7400, 2500}) {
    player->seekTo(targetMs);
    good &= Judge("after a seek", *player, watcher, 2s);
  }
  player->pause(id);
  std::this_thread::sleep_for(1s);
  player->start(id);
  good &= Judge("after a pause", *player, watcher, 2s);
  for (const double speed : {2.0, 0.5, 1.0}) {
    SetFilmSpeed(*player, speed);
    // The device still holds sound of the speed before.
    if (!PlayOn(*player, 1s)) return false;
    watcher.TakeOffsets();
    good &=
        Judge(("at speed " + GeneralText(speed)).c_str(), *player, watcher, speed > 1 ? 6s : 3s);
  }
  return good;
}

bool MeasureForceStop() {
  support::HttpServer server;
  server.serve("/film.mp4", {.delay = 1h});
  RegisterMediaModules();
  auto rig = std::make_unique<EngineRig>();
  rig->engine->AddSource(server.url("/film.mp4").c_str(), AMessage());
  rig->engine->PrepareSourceAsync();
  if (!support::waitUntil([&] { return !server.requests().empty(); })) return false;
  const auto start = MarkWatcher::Clock::now();
  rig->engine->ForceStop();
  rig = nullptr;
  const Milliseconds took = MarkWatcher::Clock::now() - start;
  printf("forced stop of an unanswered request, with the deletion: %.1f ms\n", took.count());
  return took < kMaxForceStop;
}
}  // namespace

int main(int argc, char** argv) {
  ZudLogSetOutput(0);
  const std::chrono::seconds length(argc > 1 ? LeadingInt32(argv[1]) : 20);
  bool good = MeasureForceStop();
  for (const support::MediaOptions& film : kFilms) good &= MeasureMarks(film, length);
  return good ? 0 : 1;
}
