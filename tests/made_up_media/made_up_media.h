#pragma once

// Decoded pictures and sound, as a decoder would post them.

extern "C" {
#include <libavutil/frame.h>
}

#include <span>

#include "media/rezav/base/records.h"

struct Tone {
  int rate = 48000;
  int channels = 2;
  AVSampleFormat format = AV_SAMPLE_FMT_S16;  // or FLTP
  double pitch = 1000;
};

// It swings around half of full scale, so that no sample of it is mistaken for silence.
CGBuffer ToneBuffer(const Tone& tone, int firstSample, int samples);
// Of one channel of such a tone, whose silent stretches don't count.
double PitchOf(std::span<const int16_t> sound, int rate);

// Planar 4:2:0 with padded rows; the bytes of Y, U and V are 1, 2 and 3.
CGBuffer PictureBuffer(int64_t pts, int width, int height);
CGBuffer EndOfStream(MediaType type);
