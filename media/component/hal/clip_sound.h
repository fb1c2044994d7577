#pragma once

#include <memory>

#include "media/component/hal/filter_chain.h"

struct AVAudioFifo;

// Brings a film's sound, in whatever formats and with whatever gaps, into the equal frames that an
// encoder takes. It begins at 0, and what is missing is silent. For one thread at a time.
class ClipSound {
 public:
  static constexpr int kRate = 48000;
  static constexpr int kChannels = 2;
  static constexpr AVSampleFormat kFormat = AV_SAMPLE_FMT_FLTP;

  // Cuts the sound after so many samples.
  explicit ClipSound(int64_t length);

  // The time of its first sample, in ticks, may lie before 0.
  bool Put(const AVFrame& sound, int64_t time);
  // No more comes.
  bool End();
  // Null when less than a frame is there, unless it is the last one.
  sp<AVFrame> Take(int samples);

 private:
  struct FreeFifo {
    void operator()(AVAudioFifo* fifo) const;
  };

  bool Fits(const AVFrame& sound) const;
  bool Prepare(const AVFrame& sound);
  bool Collect();

  const int64_t mLength;
  int64_t mCollected = 0;  // samples
  int64_t mTaken = 0;
  bool mbEnded = false;
  sp<AVFrame> mModel;  // the filters are for sound like this
  std::unique_ptr<FilterChain> mpFilters;
  std::unique_ptr<AVAudioFifo, FreeFifo> mpSamples;
};
