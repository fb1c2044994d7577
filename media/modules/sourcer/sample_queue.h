#pragma once

#include <deque>
#include <optional>

#include "media/modules/sourcer/hal_sourcer.h"

struct QueuedSample : CMediaSample {
  bool IsVideoKey() const { return valid && type == MEDIA_VIDEO && IsKeyFrame(); }
  int64_t PtsMs() const { return pts / 1000; }

  // Of a sound track that was not playing when it was read. It counts by its bytes alone.
  bool spare = false;
};

struct TrackTotals {
  int32_t count = 0;
  int64_t duration = 0;  // milliseconds
  int64_t bytes = 0;
};

// Picture and sound of a run of samples.
struct SampleTotals {
  void Add(const QueuedSample& sample, int32_t sign = 1);
  int64_t Longer() const { return std::max(video.duration, audio.duration); }
  int64_t Shorter() const { return std::min(video.duration, audio.duration); }
  int64_t Bytes() const { return video.bytes + audio.bytes + spareBytes; }

  TrackTotals video{};
  TrackTotals audio{};
  int64_t spareBytes = 0;
};

// Samples in the order they were read, index 0 the oldest, with their totals. Its owner locks.
class SampleQueue {
 public:
  bool empty() const { return mSamples.empty(); }
  size_t size() const { return mSamples.size(); }
  const QueuedSample& operator[](size_t index) const { return mSamples[index]; }
  const SampleTotals& Totals() const { return mTotals; }

  // The oldest sample of the tracks that aren't full.
  std::optional<size_t> FindFirst(const FullTracks& full) const;
  void Push(QueuedSample sample);
  QueuedSample Take(size_t index = 0);
  void Clear() { *this = {}; }

  // The newest samples, as far as they cover more than this time; all when they cover less.
  SampleTotals Newest(int64_t milliseconds) const;
  // The bytes of the oldest samples that cover more than this time: 0 when all cover less, and
  // nothing when it takes all of them.
  std::optional<int64_t> BytesSpanning(int64_t milliseconds, bool videoOnly) const;
  // Drops the oldest picture and sound so that a key frame and more than this much video are left.
  void FlushBufferQueueTime(int64_t keepMs, const char* tag);

 private:
  std::deque<QueuedSample> mSamples;
  SampleTotals mTotals;
};
