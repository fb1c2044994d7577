/*
 * Keeps the times of white pictures and of loud sounds in two lists, written under one lock as
 * pictures and samples arrive. Taking the offsets empties the flashes but keeps the beeps, so a
 * beep can still be matched with a flash that is noted after it.
 */
#include "tools/measure_marks/mark_watcher.h"

#include <algorithm>
#include <utility>

using namespace std::chrono_literals;

namespace {
constexpr uint8_t kWhite = 225;
constexpr int16_t kLoud = 5000;
}  // namespace

void MarkWatcher::OnPicture(const FrameDescriptor& picture) {
  const std::span firstRow(picture.planes[0], picture.width);
  if (std::ranges::min(firstRow) < kWhite) return;
  const std::scoped_lock lock(mLock);
  mFlashes.push_back(Clock::now());
}

void MarkWatcher::Hear(std::span<const int16_t> samples, int32_t sampleRate) {
  const Clock::time_point now = Clock::now();  // when the last of them was played
  const int64_t frames = std::ssize(samples) / 2;
  const std::scoped_lock lock(mLock);
  for (int64_t frame = 0; frame < frames; ++frame) {
    ++mQuietFrames;
    // Each loud sample resets the count, so only the first one after more than a tenth of a second
    // begins a beep: at 48000 Hz, after more than 4800 frames.
    if (samples[frame * 2] > kLoud && std::exchange(mQuietFrames, 0) > sampleRate / 10)
      mBeeps.push_back(now - (frames - frame) * 1000000us / sampleRate);
  }
}

std::vector<MarkWatcher::Milliseconds> MarkWatcher::TakeOffsets() {
  const std::scoped_lock lock(mLock);
  std::vector<Milliseconds> offsets;
  for (const Clock::time_point flash : std::exchange(mFlashes, {})) {
    const auto distance = [flash](Clock::time_point beep) { return abs(beep - flash); };
    const auto beep = std::ranges::min_element(mBeeps, {}, distance);
    // Negative if the beep came first.
    offsets.push_back(beep == mBeeps.end() ? Milliseconds(1h) : Milliseconds(*beep - flash));
  }
  return offsets;
}
