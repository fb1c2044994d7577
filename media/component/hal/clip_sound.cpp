/*
 * Converts sound to 48000 Hz float stereo with a chain of filters and keeps the result in a queue,
 * from which it is taken in frames of the wanted size. Put sends sound into the filters, Collect
 * moves their output into the queue up to the set length, and Take reads from there. When the
 * format changes, Prepare drains the old chain into the queue before it builds the next, so the
 * order of the sound is kept. End must be called before Take gives out a last, shorter frame.
 */
#include "media/component/hal/clip_sound.h"

extern "C" {
#include <libavutil/audio_fifo.h>
#include <libavutil/samplefmt.h>
}

#include <algorithm>
#include <array>
#include <cstdio>

namespace {
// Only the size to begin with: the queue grows when more is written.
constexpr int kFewSamples = 4096;
}

void ClipSound::FreeFifo::operator()(AVAudioFifo* fifo) const { av_audio_fifo_free(fifo); }

ClipSound::ClipSound(int64_t length)
    : mLength(length), mpSamples(av_audio_fifo_alloc(kFormat, kChannels, kFewSamples)) {}

// False as long as there is no model, so the first Put builds the filters.
bool ClipSound::Fits(const AVFrame& sound) const {
  return mModel && mModel->format == sound.format && mModel->sample_rate == sound.sample_rate &&
         av_channel_layout_compare(&mModel->ch_layout, &sound.ch_layout) == 0;
}

bool ClipSound::Prepare(const AVFrame& sound) {
  if (mpFilters && !End()) return false;  // the filters still hold some of the earlier sound
  // End has set this while draining the old chain; left so, the new chain would not be drained in
  // its turn.
  mbEnded = false;
  mModel = NewFrame();
  mModel->format = sound.format;
  mModel->sample_rate = sound.sample_rate;
  if (av_channel_layout_copy(&mModel->ch_layout, &sound.ch_layout) < 0) return false;
  // Some decoders tell only how many channels there are.
  std::array<char, 128> layout{};
  if (sound.ch_layout.order == AV_CHANNEL_ORDER_UNSPEC)
    std::snprintf(layout.data(), layout.size(), "%dc", sound.ch_layout.nb_channels);
  else
    av_channel_layout_describe(&sound.ch_layout, layout.data(), layout.size());

  mpFilters = std::make_unique<FilterChain>();
  const char* const format = av_get_sample_fmt_name(static_cast<AVSampleFormat>(sound.format));
  AVFilterContext* const source = mpFilters->Add(
      "abuffer",
      AString::format("time_base=1/%d:sample_rate=%d:sample_fmt=%s:channel_layout=%s",
                      sound.sample_rate, sound.sample_rate, format ? format : "none", layout.data())
          .c_str(),
      nullptr);
  // Gaps are filled with silence, and the output begins at the count of samples collected so far.
  // If the first sound comes at half a second, 24000 silent samples precede it; what lies before
  // the start is cut off.
  AVFilterContext* const steady = mpFilters->Add(
      "aresample", AString::format("%d:async=1:first_pts=%ld", kRate, mCollected).c_str(), source);
  AVFilterContext* const last = mpFilters->Add(
      "aformat",
      AString::format("sample_fmts=%s:channel_layouts=stereo", av_get_sample_fmt_name(kFormat))
          .c_str(),
      steady);
  return mpFilters->Start(source, mpFilters->Add("abuffersink", nullptr, last));
}

bool ClipSound::Put(const AVFrame& sound, int64_t time) {
  if (!Fits(sound) && !Prepare(sound)) return false;
  const sp<AVFrame> frame = NewFrame();
  // A new reference shares the samples, so the time stamp can be set without changing the caller's
  // frame.
  if (av_frame_ref(frame.get(), &sound) < 0) return false;
  // The source's time base is one sample at the sound's own rate.
  frame->pts = av_rescale(time, sound.sample_rate, kTicksPerSecond);
  return mpFilters->Put(frame.get()) && Collect();
}

bool ClipSound::End() {
  // The filters are told of the end just once, however often this is called.
  if (mbEnded) return true;
  mbEnded = true;
  return !mpFilters || (mpFilters->Put(nullptr) && Collect());
}

bool ClipSound::Collect() {
  while (const sp<AVFrame> ready = mpFilters->Take()) {
    // With a length of 48000 and 47500 collected, a frame of 1024 gives 500 samples.
    const auto count = static_cast<int>(std::min<int64_t>(ready->nb_samples, mLength - mCollected));
    // Goes on rather than stops, so that the filters are emptied even after the length is reached.
    if (count <= 0) continue;
    if (!mpSamples ||
        av_audio_fifo_write(mpSamples.get(), reinterpret_cast<void**>(ready->extended_data),
                            count) < count) {
      return false;
    }
    mCollected += count;
  }
  return true;
}

sp<AVFrame> ClipSound::Take(int samples) {
  const int held = mpSamples ? av_audio_fifo_size(mpSamples.get()) : 0;
  // With 1500 samples held and 1024 wanted, one frame comes out and the other 476 wait for more
  // sound or for End.
  if (held == 0 || (held < samples && !mbEnded)) return nullptr;
  const sp<AVFrame> frame = NewFrame();
  frame->format = kFormat;
  frame->sample_rate = kRate;
  frame->nb_samples = std::min(samples, held);
  frame->pts = mTaken;
  av_channel_layout_default(&frame->ch_layout, kChannels);
  if (av_frame_get_buffer(frame.get(), 0) < 0) return nullptr;
  av_audio_fifo_read(mpSamples.get(), reinterpret_cast<void**>(frame->extended_data),
                     frame->nb_samples);
  mTaken += frame->nb_samples;
  return frame;
}
