#include "media/component/hal/picture_file.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
}

#include <cmath>
#include <span>

#include "common/osal/ascii_text.h"
#include "common/osal/whole_file.h"
#include "media/component/hal/output_hal.h"
#include "media/platform/filter_library.h"
#include "media/platform/pixel_buffer.h"
#include "media/rezav/base/codec_context.h"

namespace {

constexpr int kLargestSide = 16384;

struct ImageFormat {
  AVCodecID codec;
  AVPixelFormat pixels;
};

ImageFormat FormatOf(const std::string& path) {
  const std::string ending = LowerCase(std::filesystem::path(path).extension().string());
  if (ending == ".jpg" || ending == ".jpeg") return {AV_CODEC_ID_MJPEG, AV_PIX_FMT_YUVJ420P};
  return {AV_CODEC_ID_PNG, AV_PIX_FMT_RGB24};
}

struct ImageSize {
  int width;
  int height;
};

ImageSize SizeOf(const AVFrame& picture, const PictureView& view, const ScreenShotInfo& shot) {
  if (shot.outputWidth > 0 && shot.outputHeight > 0) return {shot.outputWidth, shot.outputHeight};
  const auto width = static_cast<int>(std::lround(picture.width * view.pixelAspect));
  return view.rotation % 180 == 0 ? ImageSize{width, picture.height}
                                  : ImageSize{picture.height, width};
}

// One chain of filters, which a second may join.
class PictureFilters {
 public:
  ~PictureFilters() {
    if (mpGraph) mFilters.freeGraph(&mpGraph);
  }

  AVFilterContext* Add(const char* filter, const char* arguments, AVFilterContext* after) {
    AVFilterContext* added = nullptr;
    if (mbFailed) return nullptr;
    const AVFilter* const kind = mFilters.findFilter(filter);
    if (!kind || mFilters.createFilter(&added, kind, nullptr, arguments, nullptr, mpGraph) < 0 ||
        (after && mFilters.link(after, 0, added, 0) < 0)) {
      mbFailed = true;
    }
    return added;
  }

  // The path is no argument text: there, its signs would have a meaning.
  AVFilterContext* AddFile(const std::string& path) {
    if (mbFailed) return nullptr;
    AVFilterContext* const file =
        mFilters.allocFilter(mpGraph, mFilters.findFilter("movie"), nullptr);
    if (!file ||
        av_opt_set(file, "filename", ("file:" + path).c_str(), AV_OPT_SEARCH_CHILDREN) < 0 ||
        mFilters.initFilter(file, nullptr) < 0) {
      mbFailed = true;
    }
    return file;
  }

  void Join(AVFilterContext* from, AVFilterContext* to, int input) {
    if (!mbFailed && mFilters.link(from, 0, to, input) < 0) mbFailed = true;
  }

  // Null on failure.
  sp<AVFrame> Run(AVFilterContext* source, AVFilterContext* sink, const AVFrame& picture) {
    const sp<AVFrame> image = NewFrame();
    if (mbFailed || mFilters.configure(mpGraph, nullptr) < 0 ||
        mFilters.putCopy(source, &picture) < 0 || mFilters.putCopy(source, nullptr) < 0 ||
        mFilters.takeFrame(sink, image.get(), 0) < 0) {
      return nullptr;
    }
    return image;
  }

 private:
  const FilterLibrary& mFilters = avfilter();
  AVFilterGraph* mpGraph = mFilters.allocGraph ? mFilters.allocGraph() : nullptr;
  bool mbFailed = mpGraph == nullptr;
};

sp<AVFrame> Draw(const AVFrame& picture, const PictureView& view, const ScreenShotInfo& shot,
                 AVPixelFormat pixels) {
  const ImageSize size = SizeOf(picture, view, shot);
  if (std::min(size.width, size.height) < 1 || std::max(size.width, size.height) > kLargestSide)
    return nullptr;
  PictureFilters filters;
  AVFilterContext* const source =
      filters.Add("buffer",
                  AString::format("video_size=%dx%d:pix_fmt=%d:time_base=1/1:pixel_aspect=1/1",
                                  picture.width, picture.height, picture.format)
                      .c_str(),
                  nullptr);
  AVFilterContext* last = source;
  for (int turned = 0; turned < view.rotation; turned += 90)
    last = filters.Add("transpose", "dir=clock", last);
  last =
      filters.Add("scale",
                  AString::format("w=%d:h=%d:in_color_matrix=%s:out_color_matrix=bt601", size.width,
                                  size.height, HasHdColours(picture) ? "bt709" : "bt601")
                      .c_str(),
                  last);
  last = filters.Add("format", av_get_pix_fmt_name(pixels), last);
  if (!shot.logoPath.empty()) {
    AVFilterContext* logo = filters.AddFile(shot.logoPath);
    if (shot.logoWidth > 0 && shot.logoHeight > 0) {
      logo = filters.Add(
          "scale", AString::format("w=%d:h=%d", shot.logoWidth, shot.logoHeight).c_str(), logo);
    }
    last = filters.Add(
        "overlay", AString::format("x=%d:y=%d:format=auto", shot.logoLeft, shot.logoTop).c_str(),
        last);
    filters.Join(logo, last, 1);
    last = filters.Add("format", av_get_pix_fmt_name(pixels), last);
  }
  return filters.Run(source, filters.Add("buffersink", nullptr, last), picture);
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

bool WritePictureFile(const AVFrame& picture, const PictureView& view, const ScreenShotInfo& shot) {
  const ImageFormat format = FormatOf(shot.outputPath);
  const sp<AVFrame> image = Draw(picture, view, shot, format.pixels);
  const sp<AVPacket> file = image ? Encode(*image, format.codec) : nullptr;
  return file && WriteWholeFile(shot.outputPath, {reinterpret_cast<const char*>(file->data),
                                                  static_cast<size_t>(file->size)});
}
