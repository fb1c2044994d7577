#include "media/component/hal/picture_file.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "common/osal/ascii_text.h"
#include "common/osal/whole_file.h"
#include "media/rezav/base/codec_context.h"

namespace {

struct ImageFormat {
  AVCodecID codec;
  AVPixelFormat pixels;
};

ImageFormat FormatOf(const std::string& path) {
  const std::string ending = LowerCase(std::filesystem::path(path).extension().string());
  if (ending == ".jpg" || ending == ".jpeg") return {AV_CODEC_ID_MJPEG, AV_PIX_FMT_YUVJ420P};
  return {AV_CODEC_ID_PNG, AV_PIX_FMT_RGB24};
}

sp<AVPacket> Encode(AVFrame& image, AVCodecID codec) {
  constexpr int kJpegScale = 2;  // the finest that all readers take
  const AVCodec* const encoder = avcodec_find_encoder(codec);
  const sp<AVCodecContext> context = NewCodecContext();
  if (!encoder || !context) return nullptr;
  context->width = image.width;
  context->height = image.height;
  context->pix_fmt = static_cast<AVPixelFormat>(image.format);
  context->time_base = {1, 1};
  context->flags |= AV_CODEC_FLAG_QSCALE;
  context->global_quality = image.quality = kJpegScale * FF_QP2LAMBDA;
  const sp<AVPacket> packet = NewPacket();
  if (avcodec_open2(context.get(), encoder, nullptr) < 0 ||
      avcodec_send_frame(context.get(), &image) < 0 ||
      avcodec_send_frame(context.get(), nullptr) < 0 ||
      avcodec_receive_packet(context.get(), packet.get()) < 0) {
    return nullptr;
  }
  return packet;
}

}  // namespace

bool WritePictureFile(const CGBuffer& picture, const PictureView& view,
                      const ScreenShotInfo& shot) {
  const ImageFormat format = FormatOf(shot.outputPath);
  PictureDrawer drawer({shot, format.pixels, "out_color_matrix=bt601"});
  const sp<AVFrame> image = drawer.Draw(picture, view);
  const sp<AVPacket> file = image ? Encode(*image, format.codec) : nullptr;
  return file && WriteWholeFile(shot.outputPath, {reinterpret_cast<const char*>(file->data),
                                                  static_cast<size_t>(file->size)});
}
