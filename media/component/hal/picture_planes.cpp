/*
 * Points a picture at the planes of a PixelBuffer, and turns one of 10 bits into 8 by wrapping its
 * planes in an AVFrame and filling a new PixelBuffer from it.
 */
#include "media/component/hal/picture_planes.h"

extern "C" {
#include <libavutil/frame.h>
}

#include "media/platform/pixel_buffer.h"
#include "media/rezav/base/records.h"

void PointAt(const PixelBuffer& pixels, FrameDescriptor* picture) {
  for (int plane = 0; plane < PixelBuffer::kPlanes; ++plane) {
    picture->planes[plane] = pixels.GetBaseAddressOfPlane(plane);
    picture->strides[plane] = pixels.GetBytesPerRowOfPlane(plane);
  }
}

bool ToEightBits(FrameDescriptor* picture) {
  if (!picture->deep) return true;
  const sp<AVFrame> frame = NewFrame();
  frame->format = AV_PIX_FMT_YUV420P10;
  frame->width = picture->width;
  frame->height = picture->height;
  for (int plane = 0; plane < PixelBuffer::kPlanes; ++plane) {
    frame->data[plane] = const_cast<uint8_t*>(picture->planes[plane]);
    frame->linesize[plane] = picture->strides[plane];
  }
  const sp<PixelBuffer> pixels = PixelBuffer::Create(picture->width, picture->height);
  if (!pixels || !PixelBufferFiller().Fill(*pixels, *frame)) return false;
  // Until here the picture is unchanged, so a failure leaves it as it was. Its old owner goes
  // last, once its planes have been read.
  PointAt(*pixels, picture);
  picture->owner = pixels;
  picture->deep = false;
  return true;
}
