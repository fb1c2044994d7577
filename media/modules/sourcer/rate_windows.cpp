/*
 * Computes a bitrate, a download speed and a recent buffer peak from what its owner reports. The
 * two rate windows walk from the newest entry back, add up time until three minutes are exceeded,
 * and erase the rest. BitrateWindow does this when it is asked, DownloadSpeedWindow with each
 * addition, so that its value is ready to read.
 */
#include "media/modules/sourcer/rate_windows.h"

#include "media/modules/sourcer/source_values.h"

namespace {
constexpr int64_t kWindowMs = 180000;
constexpr int64_t kSlotSeconds = 10;

int32_t Rate(int64_t bytes, int64_t milliseconds) {
  return milliseconds < 1 ? 0 : Saturated(bytes * 1000 / milliseconds);
}
}  // namespace

void BitrateWindow::Add(const QueuedSample& sample) {
  if (!sample.spare && (sample.type == MEDIA_VIDEO || sample.type == MEDIA_AUDIO))
    mEntries.push_front({sample.type, sample.size, sample.duration});
}

int32_t BitrateWindow::Value() {
  int64_t bytes = 0;
  int64_t video = 0;
  int64_t audio = 0;
  auto entry = mEntries.begin();
  for (; entry != mEntries.end(); ++entry) {
    bytes += entry->size;
    (entry->type == MEDIA_VIDEO ? video : audio) += entry->duration;
    // The entry that crosses the limit still counts in this result, but is erased together with
    // the older ones.
    if (std::max(video, audio) > kWindowMs) break;
  }
  mEntries.erase(entry, mEntries.end());
  // Sound and picture play side by side, so the longer of the two is the time, not their sum:
  // 3,000,000 bytes with 60 s of video and 59 s of audio give 50,000.
  return Rate(bytes, std::max(video, audio));
}

void DownloadSpeedWindow::Add(int64_t totalBytes, int64_t elapsedMs) {
  mEntries.push_front({totalBytes, elapsedMs});
  int64_t elapsed = 0;
  // The totals are cumulative, so the bytes of the window are the newest total minus the oldest
  // one reached. A single entry gives a rate of 0.
  int64_t oldestTotal = totalBytes;
  auto entry = mEntries.begin();
  for (; entry != mEntries.end(); ++entry) {
    elapsed += entry->elapsedMs;
    oldestTotal = entry->totalBytes;
    if (elapsed > kWindowMs) break;
  }
  mEntries.erase(entry, mEntries.end());
  mValue = Rate(totalBytes - oldestTotal, elapsed);
}

void BufferHistory::Note(int64_t bytes, int64_t nowMs) {
  const int64_t second = nowMs / 1000;
  // The slots are used in a ring: second 125 is in the ten seconds numbered 12, and 12 % 6 gives
  // slot 0.
  Slot& slot = mSlots[second / kSlotSeconds % mSlots.size()];
  const bool stale = second - slot.second > kSlotSeconds * std::ssize(mSlots);
  if (stale || bytes >= slot.bytes) slot = {bytes, second};
}

int64_t BufferHistory::Maximum() const { return std::ranges::max(mSlots, {}, &Slot::bytes).bytes; }
