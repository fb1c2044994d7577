/*
 * Scales and converts frames with swscale into a picture laid out in the caller's memory or its
 * own. OnDestinationInitialize has to succeed first; the caller then takes the picture from
 * GetDestination and passes it to OnSourceFrame. One lock guards the destination and the scaler,
 * which is kept from frame to frame.
 */
#include "media/component/hal/vizudir_frame.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/imgutils.h>
#include <libswscale/swscale.h>
}

#include "media/rezav/base/records.h"

vizudirFrame::~vizudirFrame() { sws_freeContext(mScaler); }

bool vizudirFrame::OnDestinationInitialize(int width, int height, int format,
                                           IMemoryBuffer* buffer) {
  if (width < 1 || height < 1 || format == AV_PIX_FMT_NONE) return false;
  const auto pixelFormat = static_cast<AVPixelFormat>(format);
  const int needed = av_image_get_buffer_size(pixelFormat, width, height, 1);
  if (needed <= 0) return false;

  const std::scoped_lock lock(mLock);
  // The old picture points into memory that may be resized below, so it goes first. After a
  // failure from here on there is no destination.
  mDestination.reset();
  IMemoryBuffer& memory = buffer ? *buffer : mOwnBuffer;
  if (memory.GetSize() < needed && memory.Resize(needed) < needed) return false;
  const sp<AVFrame> frame = NewFrame();
  // The frame only points into the memory, which therefore has to outlive it. An alignment of 1
  // leaves no padding between rows, as in the size computed above.
  if (av_image_fill_arrays(frame->data, frame->linesize, memory.GetPointer(), pixelFormat, width,
                           height, 1) < 0)
    return false;
  frame->width = width;
  frame->height = height;
  frame->format = format;
  mDestination = frame;
  return true;
}

bool vizudirFrame::OnSourceFrame(const AVFrame& source, AVFrame* destination) {
  const std::scoped_lock lock(mLock);
  if (!destination || !CheckSwsContext(source.format, source.width, source.height, *destination))
    return false;
  destination->pts = source.pts;
  return sws_scale(mScaler, source.data, source.linesize, 0, source.height, destination->data,
                   destination->linesize) > 0;
}

sp<AVFrame> vizudirFrame::GetDestination() const {
  const std::scoped_lock lock(mLock);
  return mDestination;
}

bool vizudirFrame::CheckSwsContext(int format, int width, int height, const AVFrame& destination) {
  if (width < 1 || height < 1 || destination.width < 1 || destination.height < 1) return false;
  const auto from = static_cast<AVPixelFormat>(format);
  const auto to = static_cast<AVPixelFormat>(destination.format);
  if (!sws_isSupportedInput(from) || !sws_isSupportedOutput(to)) return false;
  // The same sizes and formats give the same context back; otherwise the old one is freed and
  // replaced.
  mScaler = sws_getCachedContext(mScaler, width, height, from, destination.width,
                                 destination.height, to, SWS_POINT, nullptr, nullptr, nullptr);
  return mScaler != nullptr;
}
