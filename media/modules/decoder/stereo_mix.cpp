#include "media/modules/decoder/stereo_mix.h"

extern "C" {
#include <libavutil/frame.h>
#include <libswresample/swresample.h>
}

#include <algorithm>
#include <memory>
#include <vector>

#include "media/rezav/base/records.h"

namespace {

struct MixerDeleter {
  void operator()(SwrContext* mixer) const { swr_free(&mixer); }
};
using MixerPtr = std::unique_ptr<SwrContext, MixerDeleter>;

// What each channel gives to the left, then to the right.
std::vector<double> SharesOf(const AVChannelLayout& layout) {
  const int count = layout.nb_channels;
  std::vector<double> shares(2 * count);
  double* const left = shares.data();
  double* const right = left + count;
  if (layout.order == AV_CHANNEL_ORDER_AMBISONIC) {
    // The first is the sound from all around, the second the difference between the sides.
    left[0] = right[0] = 0.5;
    if (count > 1) right[1] = -(left[1] = 0.5);
    return shares;
  }
  // Nearly always the first two are the sides. The others may be anywhere.
  std::fill(shares.begin(), shares.end(), 1.0 / count);
  left[0] = right[1] = 2.0 / count;
  left[1] = right[0] = 0;
  return shares;
}

// Without shares it mixes by what the layout says, as the outputs would. Null on failure.
MixerPtr MakeMixer(const AVFrame& frame, AVChannelLayout input, const double* shares) {
  AVChannelLayout stereo{};
  av_channel_layout_default(&stereo, 2);
  const auto format = static_cast<AVSampleFormat>(frame.format);
  SwrContext* made = nullptr;
  swr_alloc_set_opts2(&made, &stereo, format, frame.sample_rate, &input, format, frame.sample_rate,
                      0, nullptr);
  MixerPtr mixer(made);
  const bool ready = mixer && (!shares || swr_set_matrix(made, shares, input.nb_channels) >= 0) &&
                     swr_init(made) >= 0;
  return ready ? std::move(mixer) : nullptr;
}

bool BelongsToLoudspeakers(const AVFrame& frame) {
  constexpr int kMostWithUsualPlaces = 8;
  AVChannelLayout layout = frame.ch_layout;
  if (layout.order == AV_CHANNEL_ORDER_AMBISONIC) return false;
  if (layout.nb_channels <= kMostWithUsualPlaces) return true;
  if (layout.order == AV_CHANNEL_ORDER_UNSPEC)
    av_channel_layout_default(&layout, layout.nb_channels);
  return MakeMixer(frame, layout, nullptr) != nullptr;
}

}  // namespace

void MixToStereo(AVFrame& frame) {
  if (frame.nb_samples == 0 || BelongsToLoudspeakers(frame)) return;
  const sp<AVFrame> mixed = NewFrame();
  if (!mixed || av_frame_copy_props(mixed.get(), &frame) < 0) return;
  av_channel_layout_default(&mixed->ch_layout, 2);
  mixed->format = frame.format;
  mixed->nb_samples = frame.nb_samples;
  AVChannelLayout unplaced{};
  unplaced.order = AV_CHANNEL_ORDER_UNSPEC;
  unplaced.nb_channels = frame.ch_layout.nb_channels;
  const MixerPtr mixer = MakeMixer(frame, unplaced, SharesOf(frame.ch_layout).data());
  if (!mixer || av_frame_get_buffer(mixed.get(), 0) < 0) return;
  const auto** const input = const_cast<const uint8_t**>(frame.extended_data);
  if (swr_convert(mixer.get(), mixed->extended_data, frame.nb_samples, input, frame.nb_samples) < 0)
    return;
  av_frame_unref(&frame);
  av_frame_move_ref(&frame, mixed.get());
}
