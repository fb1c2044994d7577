/*
 * Creates and copies FFmpeg codec contexts, sets their extradata, works out a thread count and
 * runs the send and receive calls of decoding. Contexts are held by counted pointers that free
 * them with the last owner. DecodePacket serves while packets come, DrainFrame once they have
 * ended.
 */
#include "media/rezav/base/codec_context.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <cmath>
#include <thread>

namespace {

int ReceiveFrames(AVCodecContext& context, std::vector<sp<AVFrame>>& frames) {
  for (;;) {
    sp<AVFrame> frame = NewFrame();
    const int result = avcodec_receive_frame(&context, frame.get());
    // EAGAIN only says that the decoder wants another packet, so it is the normal way out;
    // AVERROR_EOF is passed on like an error.
    if (result < 0) return result == AVERROR(EAGAIN) ? 0 : result;
    frames.push_back(std::move(frame));
  }
}

}  // namespace

sp<AVCodecContext> NewCodecContext() {
  AVCodecContext* const context = avcodec_alloc_context3(nullptr);
  if (!context) return nullptr;
  return {context, [](AVCodecContext* last) { avcodec_free_context(&last); }};
}

sp<AVCodecContext> CopyCodecContext(const AVCodecContext& stream) {
  const sp<AVCodecContext> copy = NewCodecContext();
  AVCodecParameters* parameters = avcodec_parameters_alloc();
  const bool copied = copy && parameters &&
                      avcodec_parameters_from_context(parameters, &stream) >= 0 &&
                      avcodec_parameters_to_context(copy.get(), parameters) >= 0;
  // Reached on failure too, so the parameters are freed on every path.
  avcodec_parameters_free(&parameters);
  if (!copied) return nullptr;
  // The codec parameters do not carry these two fields, so they are copied by hand.
  copy->pkt_timebase = stream.pkt_timebase;
  copy->flags2 = stream.flags2;
  return copy;
}

int32_t DecoderThreads(int32_t width, int32_t height, ZudRational frameRate) {
  constexpr double kUsualRate = 30, kHighestRate = 120;  // files tell absurd ones too
  constexpr double kPixelsPerThread = 1920 * 1088 * kUsualRate;
  constexpr unsigned kMostThreads = 16;  // FFmpeg advises against more
  double rate = frameRate.den > 0 ? static_cast<double>(frameRate.num) / frameRate.den : 0;
  if (rate < 1 || rate > kHighestRate) rate = kUsualRate;
  // 3840x2160 at 60 a second gives 7.94, so 8 threads; a rate of 1000 counts as 30.
  const double wanted = std::ceil(rate * width * height / kPixelsPerThread);
  // hardware_concurrency may return 0 when it does not know; the clamp makes that 1.
  const unsigned most = std::clamp(std::thread::hardware_concurrency(), 1u, kMostThreads);
  return static_cast<int32_t>(std::clamp<double>(wanted, 1, most));
}

bool SetExtradata(AVCodecContext& context, std::span<const uint8_t> extradata) {
  av_freep(&context.extradata);
  // Pointer and size are cleared together, so an empty input or a failed allocation leaves a
  // context without extradata.
  context.extradata_size = 0;
  if (extradata.empty()) return true;
  context.extradata =
      static_cast<uint8_t*>(av_mallocz(extradata.size() + AV_INPUT_BUFFER_PADDING_SIZE));
  if (!context.extradata) return false;
  std::ranges::copy(extradata, context.extradata);
  // Counts the data without the zeroed padding, into which FFmpeg's readers may run.
  context.extradata_size = static_cast<int>(extradata.size());
  return true;
}

int DecodePacket(AVCodecContext& context, const AVPacket& packet,
                 std::vector<sp<AVFrame>>& frames) {
  // Containers mark a repeated picture with an empty packet; the decoder would take it for the end.
  if (packet.size <= 0) return 0;
  int result = avcodec_send_packet(&context, &packet);
  if (result == AVERROR(EAGAIN)) {  // an error has left frames of the packet before behind
    ReceiveFrames(context, frames);
    result = avcodec_send_packet(&context, &packet);
  }
  return result < 0 ? result : ReceiveFrames(context, frames);
}

int DrainFrame(AVCodecContext& context, AVFrame& frame) {
  avcodec_send_packet(&context, nullptr);  // refused from the second time on, without harm
  return avcodec_receive_frame(&context, &frame);
}
