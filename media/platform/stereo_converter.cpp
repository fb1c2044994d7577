/*
 * Wraps libswresample to turn sound into interleaved 16-bit stereo. Creation sets up one
 * resampler, which keeps its state from call to call, so consecutive pieces of one sound must go
 * through the same object in order.
 */
#include "media/platform/stereo_converter.h"

extern "C" {
#include <libswresample/swresample.h>
}

std::unique_ptr<StereoConverter> StereoConverter::Create(const AVChannelLayout& layout,
                                                         int sampleFormat, int inputRate,
                                                         int outputRate) {
  AVChannelLayout input = layout;  // only read: it shares what `layout` owns
  if (input.order == AV_CHANNEL_ORDER_UNSPEC) av_channel_layout_default(&input, layout.nb_channels);
  AVChannelLayout stereo{};
  av_channel_layout_default(&stereo, kStereoChannels);

  std::unique_ptr<StereoConverter> converter(new StereoConverter);
  if (swr_alloc_set_opts2(&converter->mResampler, &stereo, AV_SAMPLE_FMT_S16, outputRate, &input,
                          static_cast<AVSampleFormat>(sampleFormat), inputRate, 0, nullptr) < 0)
    return nullptr;
  // The move is needed because a conditional expression doesn't move a local by itself.
  return swr_init(converter->mResampler) < 0 ? nullptr : std::move(converter);
}

StereoConverter::~StereoConverter() { swr_free(&mResampler); }

std::optional<std::span<const int16_t>> StereoConverter::Convert(const uint8_t* const* planes,
                                                                 int frames) {
  // This is an upper bound that includes samples held back earlier; the count really made is known
  // only after the conversion, so the result is cut to it.
  const int room = swr_get_out_samples(mResampler, frames);
  if (room < 0) return std::nullopt;
  mOutput.resize(static_cast<size_t>(room) * kStereoChannels);
  auto* output = reinterpret_cast<uint8_t*>(mOutput.data());
  const int made =
      swr_convert(mResampler, &output, room, const_cast<const uint8_t**>(planes), frames);
  if (made < 0) return std::nullopt;
  return std::span(mOutput).first(static_cast<size_t>(made) * kStereoChannels);
}
