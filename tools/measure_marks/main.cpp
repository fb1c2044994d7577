// measure_marks [SECONDS]: plays films with a flash and a beep each second through all real
// modules, and tells how far the two were apart: undisturbed for that long, then after seeks, a
// pause and changes of speed. Then it times the forced stop of a request that is never answered.

#include <algorithm>
#include <cstdio>
#include <thread>

#include "common/osal/number_text.h"
#include "common/osal/zud_log.h"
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
};

// Ends in the middle between two marks.
bool PlayOn(FilmPlayer& player, FilmTime length) {
  const FilmTime end = floor<std::chrono::seconds>(player.Position() + length) + 500ms;
  return support::waitUntil([&] { return player.Position() >= end; }, 2 * length + 30s);
}

// Plays on, and judges the marks that were not taken yet.
bool Judge(const char* title, FilmPlayer& player, MarkWatcher& watcher, FilmTime length) {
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
  const auto player = FilmPlayer::Open({.address = support::mediaFile(film)}, watcher);
  if (!player || !support::waitUntil([&] { return watcher.prepared.load(); })) return false;
  player->Start();
  // The first flash stands still until the sound is ready.
  if (!support::waitUntil([&] { return player->Position() > 500ms; })) return false;
  watcher.TakeOffsets();

  bool good = Judge("undisturbed", *player, watcher, length);
  for (const FilmTime target : {7400ms, 2500ms}) {
    player->Seek(target);
    good &= Judge("after a seek", *player, watcher, 2s);
  }
  player->Pause();
  std::this_thread::sleep_for(1s);
  player->Resume();
  good &= Judge("after a pause", *player, watcher, 2s);
  for (const double speed : {2.0, 0.5, 1.0}) {
    player->SetSpeed(speed);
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
  MarkWatcher watcher;
  auto player = FilmPlayer::Open({.address = server.url("/film.mp4")}, watcher);
  if (!player || !support::waitUntil([&] { return !server.requests().empty(); })) return false;
  const auto start = MarkWatcher::Clock::now();
  player->Engine().ForceStop();
  player = nullptr;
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
