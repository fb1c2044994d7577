/*
 * Plays a fake film in which a picture and a sound with the same number belong together, and
 * compares the times at which the two were presented. The record is judged in three spans: before
 * the seeks, during them, and from the pause on. A thread that only sleeps runs alongside, to show
 * how much delay the machine itself adds. The forced stop is timed apart, with a film whose read
 * blocks.
 */
#include "tools/measure_sync/measure.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <thread>

#include "tests/engine_rig/engine_rig.h"

using namespace std::chrono_literals;

namespace {
using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr Milliseconds kMaxOffset{40};
constexpr Milliseconds kMaxForceStop{1000};
constexpr int32_t kSeeks = 10;
constexpr int32_t kUnitsBetweenTargets = 100000;

// Of the pictures shown in that time. The first after a start or seek is left out: it is shown
// before playback begins. So is one whose sound was still in the device when a pause came.
std::vector<Milliseconds> Offsets(const FakeFilm& film, Clock::time_point from,
                                  Clock::time_point to, Clock::time_point paused) {
  std::map<int32_t, Clock::time_point> heard;
  // A number that was heard twice keeps the time of its later entry.
  for (const PresentedUnit& unit : film.Presented(MEDIA_AUDIO)) heard[unit.number] = unit.at;
  std::vector<Milliseconds> offsets;
  for (const PresentedUnit& picture : film.Presented(MEDIA_VIDEO)) {
    const auto sound = heard.find(picture.number);
    // The end is not part of the span, so a picture at the border of two spans counts once.
    if (picture.at < from || picture.at >= to || sound == heard.end()) continue;
    // The start and the seek targets are multiples of this: the third seek goes to unit 300000.
    if (picture.number % kUnitsBetweenTargets == 0) continue;
    // The pause lasts two seconds, so one second into it divides what was presented before from
    // what came after. In the spans that end at `paused` no picture is that late, and nothing is
    // dropped here.
    if (sound->second < paused + 1s && picture.at > paused + 1s) continue;
    offsets.push_back(std::chrono::abs(picture.at - sound->second));
  }
  // Tell() needs the order for its search, the median and the worst.
  std::ranges::sort(offsets);
  return offsets;
}

// A thread that only sleeps: what holds it up is the machine, and holds up the engine as well.
class Sleeper {
 public:
  Milliseconds Worst() {
    // Assigning an empty thread asks the old one to stop and joins it, so mWorst can be read
    // without a lock.
    mThread = {};
    return mWorst;
  }

 private:
  void Run(const std::stop_token& end) {
    constexpr Milliseconds kNap{5};
    while (!end.stop_requested()) {
      const Clock::time_point start = Clock::now();
      std::this_thread::sleep_for(kNap);
      // Just the excess counts: a nap of 5 ms that took 7.5 adds 2.5.
      mWorst = std::max<Milliseconds>(mWorst, Clock::now() - start - kNap);
    }
  }

  Milliseconds mWorst{};
  // Must stay below mWorst: the thread uses it from its start, and is joined before it is
  // destroyed.
  std::jthread mThread{std::bind_front(&Sleeper::Run, this)};
};

bool Tell(const char* title, const std::vector<Milliseconds>& offsets) {
  // No pictures at all is a failure, not a perfect result.
  if (offsets.empty()) return false;
  // An offset of exactly the limit is still good: of 10, 40 and 41 ms, one is beyond.
  const auto beyond = offsets.end() - std::ranges::upper_bound(offsets, kMaxOffset);
  fprintf(stderr,
          "%-22s %5zu pictures, offset: median %.1f ms, worst %.1f ms, %td beyond %.0f ms\n", title,
          offsets.size(), offsets[offsets.size() / 2].count(), offsets.back().count(), beyond,
          kMaxOffset.count());
  return beyond == 0;
}
}  // namespace

bool MeasureSync(std::chrono::milliseconds time) {
  // One stretch for the start and one for each seek: 1100000 units, so the last target, 1000000,
  // still has film after it.
  FakeFilm film({.units = (kSeeks + 1) * kUnitsBetweenTargets});
  EngineRig rig;
  Sleeper sleeper;
  const Clock::time_point start = Clock::now();
  if (!rig.Play(film)) return false;
  std::this_thread::sleep_for(time);

  const Clock::time_point seeking = Clock::now();
  const bool undisturbed = Tell("undisturbed", Offsets(film, start, seeking, seeking));
  for (int32_t seek = 1; seek <= kSeeks; ++seek) {
    rig->SeekPlay(seek * kUnitsBetweenTargets * kFakeUnitTicks);
    std::this_thread::sleep_for(1s);
  }
  rig->PausePlay();
  const Clock::time_point paused = Clock::now();
  const bool afterSeeks = Tell("between ten seeks", Offsets(film, seeking, paused, paused));
  std::this_thread::sleep_for(2s);
  rig->ResumePlay();
  std::this_thread::sleep_for(time);
  rig->StopPlay();

  const bool afterPause =
      Tell("after these and a pause", Offsets(film, paused, Clock::now(), paused));
  fprintf(stderr, "the machine kept a sleeping thread waiting for up to %.1f ms\n",
          sleeper.Worst().count());
  return undisturbed && afterSeeks && afterPause;
}

bool MeasureForceStop() {
  FakeFilm film({.blockAtUnit = 3});
  EngineRig rig;
  if (!rig.Play(film)) return false;
  while (!film.blocked) std::this_thread::sleep_for(1ms);
  // The read is blocked by now, so the wait for that is not timed.
  const Clock::time_point start = Clock::now();
  rig->ForceStop();
  // The deletion belongs to the time, and must come before the threads are counted.
  rig.engine = nullptr;
  const Milliseconds took = Clock::now() - start;
  const int32_t threads = CThread::GetThreadCount();
  fprintf(stderr, "forced stop of a blocked read, with the deletion: %.1f ms, %d threads left\n",
          took.count(), threads);
  return took < kMaxForceStop && threads == 0;
}
