#include "media/modules/consumer/raw_dump.h"

extern "C" {
#include <libavutil/frame.h>
}

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/platform/pixel_buffer.h"

void WritePicture(CFileWriter& writer, const AVFrame& frame, int width, int height) {
  if (!ZudAssert(frame.data[0] && IsPlanar420(frame), "frame is planar 4:2:0")) return;
  for (int plane = 0; plane < PixelBuffer::kPlanes; ++plane) {
    const int shrink = plane == 0 ? 1 : 2;
    const int rowBytes = std::clamp(width, 0, frame.width) / shrink;
    const int rows = std::clamp(height, 0, frame.height) / shrink;
    for (ptrdiff_t row = 0; row < rows; ++row)
      writer.Write(frame.data[plane] + row * frame.linesize[plane], rowBytes);
  }
}

void WriteSamples(CFileWriter& writer, const AVFrame& frame) {
  const auto format = static_cast<AVSampleFormat>(frame.format);
  const int channels = frame.ch_layout.nb_channels;
  int planeSize = 0;
  const int size = av_samples_get_buffer_size(&planeSize, channels, frame.nb_samples, format, 1);
  const int planar = av_sample_fmt_is_planar(format);
  ZudLogPrint(LOG_VERBOSE, kNoTag, "sampleSize:%d, planar:%d, planeSize%d", size, planar,
              planeSize);
  if (size <= 0) return;
  for (int plane = 0; plane < (planar ? channels : 1); ++plane)
    writer.Write(frame.extended_data[plane], planeSize);
}
