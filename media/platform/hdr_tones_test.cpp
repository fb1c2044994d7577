/*
 * Fills pictures with a single colour, converts them with PixelBufferFiller and works the result
 * back to red, green and blue by BT.709. The first test compares strong and soft colours in PQ and
 * HLG; the second brings one red in other pixel formats, which are scaled to 10 bits first. The
 * odd sizes make both cover the edges where a chroma sample has fewer than four lumas.
 */
#include <gtest/gtest.h>

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <array>
#include <cmath>

#include "media/platform/pixel_buffer.h"
#include "media/rezav/base/records.h"

namespace {

using Rgb = std::array<double, 3>;

sp<AVFrame> OneColour(std::array<uint16_t, 3> codes, AVColorTransferCharacteristic transfer) {
  const sp<AVFrame> frame = NewFrame();
  frame->format = AV_PIX_FMT_YUV420P10;
  frame->width = 45;  // odd, and longer than a vector
  frame->height = 3;
  frame->color_trc = transfer;
  if (av_frame_get_buffer(frame.get(), 0) < 0) return nullptr;
  for (int plane = 0; plane < 3; ++plane) {
    const int rows = plane == 0 ? 3 : 2;
    // linesize counts bytes and includes the padding, so half of it is the number of samples to
    // fill per row.
    std::fill_n(reinterpret_cast<uint16_t*>(frame->data[plane]), frame->linesize[plane] / 2 * rows,
                codes[plane]);
  }
  return frame;
}

Rgb ShownAt(const PixelBuffer& buffer, int x, int y) {
  const auto sample = [&](int plane, int step) {
    return buffer.GetBaseAddressOfPlane(
        plane)[buffer.GetBytesPerRowOfPlane(plane) * (y / step) + x / step];
  };
  const double luma = (sample(0, 1) - 16) / 219.0;
  const double red = luma + 1.5748 * (sample(2, 2) - 128) / 224;
  const double blue = luma + 1.8556 * (sample(1, 2) - 128) / 224;
  // Green is what remains of the luma once the shares of red and blue are taken off.
  return {255 * red, 255 * (luma - 0.2126 * red - 0.0722 * blue) / 0.7152, 255 * blue};
}

// The codes are those of the same colours in a usual film, converted to BT.2020 by another program.
TEST(HdrTones, ShowStrongAndSoftColoursAsAUsualFilmDoes) {
  const struct {
    Rgb colour;
    std::array<uint16_t, 3> pq, hlg;
  } cases[] = {{{191, 0, 0}, {341, 446, 601}, {325, 427, 661}},
               {{0, 191, 0}, {468, 430, 476}, {538, 369, 437}},
               {{0, 0, 191}, {238, 655, 536}, {199, 730, 528}},
               {{191, 191, 0}, {497, 421, 518}, {593, 348, 523}},
               {{0, 191, 191}, {483, 525, 472}, {565, 538, 432}},
               {{191, 0, 191}, {366, 586, 587}, {362, 643, 643}},
               {{191, 191, 191}, {509, 512, 512}, {616, 512, 512}},
               {{221, 170, 140}, {496, 488, 531}, {591, 465, 546}},
               {{60, 30, 20}, {226, 482, 543}, {177, 487, 542}}};
  constexpr double kTolerance = 14;  // a step of a dark channel's code is as much
  // Is shared by all cases, so its tables have to change with each switch between PQ and HLG.
  PixelBufferFiller filler;
  for (const auto& c : cases) {
    for (const bool hlg : {false, true}) {
      const auto frame =
          OneColour(hlg ? c.hlg : c.pq, hlg ? AVCOL_TRC_ARIB_STD_B67 : AVCOL_TRC_SMPTE2084);
      const auto buffer = PixelBuffer::Create(frame->width, frame->height);
      ASSERT_TRUE(filler.Fill(*buffer, *frame));
      // Column 44 and row 2 are the last ones, with no neighbour to share their chroma.
      for (const auto& [x, y] : {std::pair(0, 0), std::pair(44, 2)}) {
        const Rgb shown = ShownAt(*buffer, x, y);
        for (int i = 0; i < 3; ++i)
          EXPECT_NEAR(shown[i], c.colour[i], kTolerance) << testing::PrintToString(c.colour) << hlg;
      }
    }
  }
}

// A red of PQ, BT.2020, as the formats of cameras hold it.
TEST(HdrTones, AreSeenInEveryFormat) {
  const struct {
    AVPixelFormat format;
    bool isFullRange;
  } cases[] = {{AV_PIX_FMT_YUV422P10, false},
               {AV_PIX_FMT_YUV444P12, false},
               {AV_PIX_FMT_YUV420P10, true},
               {AV_PIX_FMT_YUV420P, false}};
  // Luma from 0 to 1 and chroma around 0, taken from the first PQ case above, so that the codes of
  // other depths and ranges can be derived.
  constexpr double kSignals[] = {(341 - 64) / 876.0, (446 - 512) / 896.0, (601 - 512) / 896.0};
  for (const auto& [format, isFullRange] : cases) {
    const sp<AVFrame> frame = NewFrame();
    frame->format = format;
    frame->width = 45;
    frame->height = 3;
    frame->color_trc = AVCOL_TRC_SMPTE2084;
    frame->color_range = isFullRange ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    ASSERT_GE(av_frame_get_buffer(frame.get(), 0), 0);
    const AVPixFmtDescriptor& layout = *av_pix_fmt_desc_get(format);
    const int depth = layout.comp[0].depth, top = 1 << depth;
    for (int plane = 0; plane < 3; ++plane) {
      // With 12 bits of the video range, luma spans 3504 codes from 256 up, and the signal becomes
      // 1364, four times the 341 of 10 bits.
      const double range = isFullRange ? top - 1 : (plane ? 224 : 219) * top / 256.0;
      const double zero = plane ? top / 2 : isFullRange ? 0 : top / 16;
      const auto code = static_cast<uint16_t>(std::lround(zero + range * kSignals[plane]));
      const int rows = plane && layout.log2_chroma_h ? 2 : 3;
      // At 8 bits two samples share a 16-bit unit, so the code goes into both bytes: a luma of 85
      // is 0x55 and becomes 0x5555.
      std::fill_n(reinterpret_cast<uint16_t*>(frame->data[plane]),
                  frame->linesize[plane] / 2 * rows, depth > 8 ? code : code * 0x101);
    }
    const auto buffer = PixelBuffer::Create(frame->width, frame->height);
    ASSERT_TRUE(PixelBufferFiller().Fill(*buffer, *frame));
    // Follows from the transfer function alone: by its size, a picture of 45 by 3 would not count
    // as HD.
    EXPECT_TRUE(buffer->HasHdColours());
    const Rgb shown = ShownAt(*buffer, 44, 2), expected = {191, 0, 0};
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(shown[i], expected[i], 20) << format << isFullRange;
  }
}

}  // namespace
