#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

struct AVChannelLayout;
struct SwrContext;

// What the audio queue plays: 16-bit samples, left and right in turn.
constexpr int kStereoChannels = 2;
constexpr int kStereoFrameBytes = kStereoChannels * sizeof(int16_t);

// Turns sound of one layout, sample format and rate into that. For one thread at a time.
class StereoConverter {
 public:
  // Null when FFmpeg can't convert it. Channels without an order get the usual one for their count.
  static std::unique_ptr<StereoConverter> Create(const AVChannelLayout& layout, int sampleFormat,
                                                 int inputRate, int outputRate);
  ~StereoConverter();
  StereoConverter(const StereoConverter&) = delete;
  StereoConverter& operator=(const StereoConverter&) = delete;

  // The result is valid until the next call; nothing on failure. Between different rates a few
  // samples are held back, which a call without planes brings out.
  std::optional<std::span<const int16_t>> Convert(const uint8_t* const* planes, int frames);

 private:
  StereoConverter() = default;

  SwrContext* mResampler = nullptr;
  std::vector<int16_t> mOutput;
};
