#include "media/platform/hdr_tones.h"

extern "C" {
#include <libavutil/frame.h>
}

#include <algorithm>
#include <cmath>

#include "media/platform/pixel_buffer.h"

namespace {

constexpr double kPeakNits = 1000;  // brighter parts are rare, and end as white
constexpr double kWhiteNits = 203;  // of a page, say, in a film of high dynamic range
constexpr double kScreenGamma = 2.4;
// How much weaker colours look in BT.2020's terms than in BT.709's, for usual colours of either.
constexpr double kColourGain[] = {1.2, 1.9};

// SMPTE ST 2084.
constexpr double kM1 = 2610 / 16384.0, kM2 = 2523 / 32.0;
constexpr double kC1 = 3424 / 4096.0, kC2 = 2413 / 128.0, kC3 = 2392 / 128.0;

double PqOf(double nits) {
  const double power = std::pow(std::clamp(nits / 10000, 0.0, 1.0), kM1);
  return std::pow((kC1 + kC2 * power) / (1 + kC3 * power), kM2);
}

double NitsOfPq(double signal) {
  const double power = std::pow(signal, 1 / kM2);
  return 10000 * std::pow(std::max(power - kC1, 0.0) / (kC2 - kC3 * power), 1 / kM1);
}

// ARIB STD-B67, on a screen of that peak.
double NitsOfHlg(double signal) {
  constexpr double kA = 0.17883277, kB = 0.28466892, kC = 0.55991073;
  const double scene =
      signal <= 0.5 ? signal * signal / 3 : (std::exp((signal - kC) / kA) + kB) / 12;
  return kPeakNits * std::pow(scene, 1.2);
}

// ITU-R BT.2390: what is darker than white stays, and the rest is pressed together below it.
double TonedPq(double pq) {
  const double peak = PqOf(kPeakNits);
  const double white = PqOf(kWhiteNits) / peak;
  const double knee = 1.5 * white - 0.5;
  const double level = std::min(pq / peak, 1.0);
  if (level < knee) return pq;
  const double t = (level - knee) / (1 - knee), t2 = t * t, t3 = t2 * t;
  return peak * ((2 * t3 - 3 * t2 + 1) * knee + (t3 - 2 * t2 + t) * (1 - knee) +
                 (3 * t2 - 2 * t3) * white);
}

// From 0 to 1, both.
double ScreenSignal(double signal, int transfer) {
  signal = std::clamp(signal, 0.0, 1.0);
  const double pq = transfer == AVCOL_TRC_SMPTE2084 ? signal : PqOf(NitsOfHlg(signal));
  return std::pow(std::min(NitsOfPq(TonedPq(pq)) / kWhiteNits, 1.0), 1 / kScreenGamma);
}

const uint16_t* Row(const AVFrame& frame, int plane, int row) {
  return reinterpret_cast<const uint16_t*>(frame.data[plane] +
                                           ptrdiff_t{frame.linesize[plane]} * row);
}

}  // namespace

bool HdrTones::Takes(const AVFrame& frame) {
  const bool high =
      frame.color_trc == AVCOL_TRC_SMPTE2084 || frame.color_trc == AVCOL_TRC_ARIB_STD_B67;
  return high && frame.format == AV_PIX_FMT_YUV420P10 && frame.color_range != AVCOL_RANGE_JPEG;
}

void HdrTones::Prepare(int transfer) {
  if (mTransfer == transfer) return;
  mTransfer = transfer;
  constexpr double kBlack = 64, kRange = 876, kStep = 0.001;
  for (int code = 0; code < kCodes; ++code) {
    const double signal = (code - kBlack) / kRange;
    mLuma[code] = static_cast<uint8_t>(std::lround(16 + 219 * ScreenSignal(signal, transfer)));
    const double slope =
        (ScreenSignal(signal + kStep, transfer) - ScreenSignal(signal - kStep, transfer)) /
        (2 * kStep);
    for (size_t i = 0; i < mGain.size(); ++i)
      mGain[i][code] = static_cast<int32_t>(std::lround(256 * slope * kColourGain[i]));
  }
}

void HdrTones::Fill(PixelBuffer& buffer, const AVFrame& frame) {
  Prepare(frame.color_trc);
  uint8_t* out = buffer.GetBaseAddressOfPlane(0);
  for (int y = 0; y < frame.height; ++y, out += buffer.GetBytesPerRowOfPlane(0)) {
    const uint16_t* const in = Row(frame, 0, y);
    for (int x = 0; x < frame.width; ++x) out[x] = mLuma[in[x] % kCodes];
  }
  FillChroma(buffer, frame, 1);
  FillChroma(buffer, frame, 2);
}

void HdrTones::FillChroma(PixelBuffer& buffer, const AVFrame& frame, int plane) const {
  constexpr int kNeutral = 512, kHalf = 512;
  uint8_t* out = buffer.GetBaseAddressOfPlane(plane);
  for (int y = 0; y < buffer.GetHeightOfPlane(plane); ++y) {
    const uint16_t* const luma = Row(frame, 0, 2 * y);
    const uint16_t* const in = Row(frame, plane, y);
    for (int x = 0; x < buffer.GetWidthOfPlane(plane); ++x) {
      const int32_t gain = mGain[plane - 1][luma[2 * x] % kCodes];
      const int32_t colour = ((in[x] % kCodes - kNeutral) * gain + kHalf) >> 10;
      out[x] = static_cast<uint8_t>(std::clamp(128 + colour, 16, 240));
    }
    out += buffer.GetBytesPerRowOfPlane(plane);
  }
}
