/*
 * Keeps running totals in step with a queue of samples: Push adds a sample to them and Take
 * subtracts it again, so questions about the whole queue need no walk. Newest and BytesSpanning
 * sum up one end of the queue until the longer of picture and sound exceeds the given time.
 * FlushBufferQueueTime looks back from the newest sample for a key frame to start from and drops
 * older samples through Take.
 */
#include "media/modules/sourcer/sample_queue.h"

#include "common/osal/zud_log.h"

// Take passes -1, which undoes exactly what Push added, as long as spare, valid, type, size and
// duration don't change in between.
void SampleTotals::Add(const QueuedSample& sample, int32_t sign) {
  if (sample.spare) {
    spareBytes += sign * int64_t{sample.size};
    return;
  }
  // Such samples stay in the queue and count in size(), but not in the totals.
  if (!sample.valid || (sample.type != MEDIA_VIDEO && sample.type != MEDIA_AUDIO)) return;
  TrackTotals& track = sample.type == MEDIA_VIDEO ? video : audio;
  track.count += sign;
  track.duration += sign * int64_t{sample.duration};
  track.bytes += sign * int64_t{sample.size};
}

std::optional<size_t> SampleQueue::FindFirst(const FullTracks& full) const {
  // Behind the end of the sound there may be thousands of pictures.
  const int32_t held = full.Has(MEDIA_VIDEO) ? mTotals.video.count : 0;
  // Equal counts mean that the queue holds nothing but pictures of a full track, or nothing at
  // all, so the search is skipped.
  if (held == std::ssize(mSamples)) return std::nullopt;
  const auto free = [&](const QueuedSample& sample) { return !full.Has(sample.type); };
  const auto found = std::ranges::find_if(mSamples, free);
  if (found == mSamples.end()) return std::nullopt;
  return found - mSamples.begin();
}

void SampleQueue::Push(QueuedSample sample) {
  mTotals.Add(sample);
  mSamples.push_back(std::move(sample));
}

QueuedSample SampleQueue::Take(size_t index) {
  QueuedSample sample = std::move(mSamples[index]);
  mSamples.erase(mSamples.begin() + index);
  mTotals.Add(sample, -1);
  return sample;
}

SampleTotals SampleQueue::Newest(int64_t milliseconds) const {
  // Samples without durations would make every call walk the whole queue.
  if (mTotals.Longer() <= milliseconds) return mTotals;
  SampleTotals totals;
  // Needs no check for the end: the totals of all samples are longer than the limit, so the loop
  // stops at the oldest one at the latest. With samples of 40 ms and a limit of 100 it takes
  // three, 120 ms.
  for (auto sample = mSamples.rbegin(); totals.Longer() <= milliseconds; ++sample)
    totals.Add(*sample);
  return totals;
}

std::optional<int64_t> SampleQueue::BytesSpanning(int64_t milliseconds, bool videoOnly) const {
  SampleTotals totals;
  for (const QueuedSample& sample : mSamples) {
    if (!videoOnly || sample.type == MEDIA_VIDEO) totals.Add(sample);
    if (totals.Longer() <= milliseconds) continue;
    // The limit was passed only with the newest sample, so no shorter run would do.
    return &sample == &mSamples.back() ? std::nullopt : std::optional(totals.Bytes());
  }
  return 0;
}

void SampleQueue::FlushBufferQueueTime(int64_t keepMs, const char* tag) {
  ZudLogPrint(LOG_INFO, tag,
              "CHalSourcerFFMpegQueue::FlushBufferQueue videopacketduration(%ld), leftTime(%ld).",
              mTotals.video.duration, keepMs);
  if (keepMs >= mTotals.video.duration) {
    ZudLogPrint(LOG_INFO, tag,
                "FlushBufferQueueTime, mVideoPacketduration is samller than leftTime.");
    return;
  }
  SampleTotals kept;
  size_t key = size();
  do {
    // No key frame lies far enough back, so nothing is dropped.
    if (key == 0) return;
    kept.Add(mSamples[--key]);
  } while (kept.video.duration <= keepMs || !mSamples[key].IsVideoKey());
  ZudLogPrint(LOG_INFO, tag,
              "CHalSourcerFFMpegQueue::FlushBufferQueue found(%zu), left_duration(%ld)", key,
              kept.video.duration);

  const int64_t keyPts = mSamples[key].pts;
  // Runs from the key frame down to 0, because Take shifts only the samples behind the one it
  // removes. Sound from the key frame's time on stays even if it was read earlier, and so do
  // samples of other types.
  for (size_t index = key; index-- > 0;) {
    const QueuedSample& older = mSamples[index];
    if (older.type == MEDIA_VIDEO || (older.type == MEDIA_AUDIO && older.pts < keyPts)) Take(index);
  }
  ZudLogPrint(LOG_INFO, tag,
              "CHalSourcerFFMpegQueue::FlushBufferQueueTime done index(%zu), queuesize(%zu), "
              "videoduration(%ld), audioduration(%ld)",
              key, size(), mTotals.video.duration, mTotals.audio.duration);
}
