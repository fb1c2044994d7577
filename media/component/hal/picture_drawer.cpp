#include "media/component/hal/picture_drawer.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cmath>

namespace {

constexpr int kLargestSide = 16384;

// The frame is valid while the buffer lives.
void LendPlanes(const PixelBuffer& pixels, AVFrame* frame) {
  frame->format = AV_PIX_FMT_YUV420P;
  frame->width = pixels.GetWidth();
  frame->height = pixels.GetHeight();
  frame->colorspace = pixels.HasHdColours() ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
  for (int plane = 0; plane < PixelBuffer::kPlanes; ++plane) {
    frame->data[plane] = pixels.GetBaseAddressOfPlane(plane);
    frame->linesize[plane] = pixels.GetBytesPerRowOfPlane(plane);
  }
}

}  // namespace

sp<AVFrame> PictureDrawer::InMainMemory(const CGBuffer& picture) {
  const AVFrame& decoded = *picture.GetContent<AVFrame>();
  const sp<AVFrame> frame = NewFrame();
  if (picture.GetDataType() == ETYPE_BUFFER_DATA_HARDWARE) {
    LendPlanes(*static_cast<const PixelBuffer*>(decoded.opaque), frame.get());
    return frame;
  }
  if (HdrTones::Has(decoded)) {
    mToned = PixelBuffer::Create(decoded.width, decoded.height);
    if (mToned && mFiller.Fill(*mToned, decoded)) {
      LendPlanes(*mToned, frame.get());
      return frame;
    }
  }
  av_frame_ref(frame.get(), &decoded);
  return frame;
}

sp<AVFrame> PictureDrawer::Draw(const CGBuffer& picture, const PictureView& view) {
  const sp<AVFrame> frame = InMainMemory(picture);
  const Input input{frame->width,         frame->height,    frame->format,
                    HasHdColours(*frame), view.pixelAspect, view.rotation};
  if ((!mpFilters || input != mInput) && !Prepare(input)) return nullptr;
  frame->pts = mDrawn++;  // the logo begins at 0, and none comes before that
  return mpFilters->Put(frame.get()) ? mpFilters->Take() : nullptr;
}

bool PictureDrawer::Prepare(const Input& input) {
  const bool upright = input.rotation % 180 == 0;
  const auto seenWidth = static_cast<int>(std::lround(input.width * input.pixelAspect));
  const ScreenShotInfo& shot = mForm.shot;
  const bool sized = shot.outputWidth > 0 && shot.outputHeight > 0;
  const int width = sized ? shot.outputWidth : upright ? seenWidth : input.height;
  const int height = sized ? shot.outputHeight : upright ? input.height : seenWidth;
  if (std::min(width, height) < 1 || std::max(width, height) > kLargestSide) return false;

  mInput = input;
  mpFilters = std::make_unique<FilterChain>();
  AVFilterContext* const source = mpFilters->Add(
      "buffer",
      AString::format("video_size=%dx%d:pix_fmt=%d:time_base=1/%d:pixel_aspect=1/1", input.width,
                      input.height, input.format, static_cast<int>(kTicksPerSecond))
          .c_str(),
      nullptr);
  AVFilterContext* last = source;
  for (int turned = 0; turned < input.rotation; turned += 90)
    last = mpFilters->Add("transpose", "dir=clock", last);
  last = AddCrop(input, last);
  last = mpFilters->Add("scale",
                        AString::format("w=%d:h=%d:in_color_matrix=%s:%s", width, height,
                                        input.hdColours ? "bt709" : "bt601", mForm.colours)
                            .c_str(),
                        last);
  last = mpFilters->Add("format", av_get_pix_fmt_name(mForm.pixels), last);
  if (!shot.logoPath.empty()) last = AddLogo(last);
  if (mpFilters->Start(source, mpFilters->Add("buffersink", nullptr, last))) return true;
  mpFilters.reset();
  return false;
}

AVFilterContext* PictureDrawer::AddCrop(const Input& input, AVFilterContext* last) {
  const PictureArea& area = mForm.crop;
  if (area.width < 1 || area.height < 1) return last;
  // The film's pixels may be wider than those that are seen.
  const bool upright = input.rotation % 180 == 0;
  const double across = upright ? input.pixelAspect : 1;
  const double down = upright ? 1 : input.pixelAspect;
  return mpFilters->Add(
      "crop",
      AString::format("w=%ld:h=%ld:x=%ld:y=%ld", std::lround(area.width / across),
                      std::lround(area.height / down), std::lround(area.left / across),
                      std::lround(area.top / down))
          .c_str(),
      last);
}

AVFilterContext* PictureDrawer::AddLogo(AVFilterContext* last) {
  const ScreenShotInfo& shot = mForm.shot;
  AVFilterContext* logo = mpFilters->AddFile(shot.logoPath);
  if (shot.logoWidth > 0 && shot.logoHeight > 0) {
    logo = mpFilters->Add(
        "scale", AString::format("w=%d:h=%d", shot.logoWidth, shot.logoHeight).c_str(), logo);
  }
  AVFilterContext* const both = mpFilters->Add(
      "overlay", AString::format("x=%d:y=%d:format=auto", shot.logoLeft, shot.logoTop).c_str(),
      last);
  mpFilters->Join(logo, both, 1);
  return mpFilters->Add("format", av_get_pix_fmt_name(mForm.pixels), both);
}
