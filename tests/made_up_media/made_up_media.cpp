/*
 * Makes decoded buffers by arithmetic and measures the pitch of sound that comes back. ToneBuffer
 * and PictureBuffer fill an AVFrame and wrap it through DataBuffer, while an end of stream carries
 * no frame. PitchOf depends on how ToneBuffer shapes its wave: no sample of it is zero, so zeros
 * can be dropped as silence.
 */
#include "tests/made_up_media/made_up_media.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace {
CGBuffer DataBuffer(MediaType type, int64_t pts, sp<AVFrame> frame) {
  CGBuffer buffer;
  buffer.SetBufferType(ETYPE_BUFFER_DATA);
  buffer.SetMediaType(type);
  buffer.SetContent(std::move(frame));
  buffer.pts = pts;
  return buffer;
}
}  // namespace

CGBuffer ToneBuffer(const Tone& tone, int firstSample, int samples) {
  const sp<AVFrame> frame = NewFrame();
  frame->sample_rate = tone.rate;
  frame->format = tone.format;
  frame->nb_samples = samples;
  av_channel_layout_default(&frame->ch_layout, tone.channels);
  av_frame_get_buffer(frame.get(), 0);
  for (int i = 0; i < samples; ++i) {
    const double time = static_cast<double>(firstSample + i) / tone.rate;
    // The value stays between 0.25 and 0.75, which becomes 8192 to 24576 in 16 bits.
    const double value = 0.5 + 0.25 * std::sin(2 * std::numbers::pi * tone.pitch * time);
    for (int channel = 0; channel < tone.channels; ++channel) {
      // Planar sound has an array for each channel, interleaved sound has one for all: in stereo,
      // sample 3 of channel 1 is at index 7.
      if (tone.format == AV_SAMPLE_FMT_FLTP)
        reinterpret_cast<float*>(frame->data[channel])[i] = value;
      else
        reinterpret_cast<int16_t*>(frame->data[0])[i * tone.channels + channel] = value * 32768;
    }
  }
  return DataBuffer(MEDIA_AUDIO, firstSample * kTicksPerSecond / tone.rate, frame);
}

double PitchOf(std::span<const int16_t> sound, int rate) {
  std::vector<int16_t> heard(sound.begin(), sound.end());
  std::erase(heard, 0);
  if (heard.empty()) return 0;
  int64_t sum = 0;
  for (const int16_t sample : heard) sum += sample;
  const int64_t middle = sum / std::ssize(heard);
  int rises = 0;
  // The wave rises through its mean once in each period. In one second at 48000 Hz, a 1000 Hz tone
  // gives about 1000 rises, and so about 1000 as the result.
  for (size_t i = 1; i < heard.size(); ++i) rises += heard[i - 1] < middle && heard[i] >= middle;
  return static_cast<double>(rises) * rate / heard.size();
}

CGBuffer PictureBuffer(int64_t pts, int width, int height) {
  const sp<AVFrame> frame = NewFrame();
  frame->format = AV_PIX_FMT_YUV420P;
  frame->width = width;
  frame->height = height;
  av_frame_get_buffer(frame.get(), 0);
  // The chroma planes have half the rows: 18 for a height of 36. Using linesize fills the padding
  // too.
  for (int plane = 0; plane < 3; ++plane)
    std::memset(frame->data[plane], plane + 1, frame->linesize[plane] * height / (plane ? 2 : 1));
  return DataBuffer(MEDIA_VIDEO, pts, frame);
}

CGBuffer EndOfStream(MediaType type) {
  CGBuffer buffer;
  buffer.SetBufferType(ETYPE_BUFFER_EOS);
  buffer.SetMediaType(type);
  return buffer;
}
