/*
 * Turns PQ and HLG pictures into 8-bit BT.709 ones with tables and integer arithmetic. Prepare
 * makes the tables for a transfer function, and Fill then walks the chroma rows in spans that fit
 * the fixed arrays. In FillSpan a span goes from codes to linear light, through the change of
 * primaries, to gamma levels and on to luma and chroma. Fill rewrites the tables when the transfer
 * function changes, so one object must not fill from two threads at once.
 */
#include "media/platform/hdr_tones.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cmath>

#include "media/platform/pixel_buffer.h"

namespace {

constexpr double kPeakNits = 1000;  // brighter parts are rare, and end as white
constexpr double kWhiteNits = 203;  // of a page, say, in a film of high dynamic range
constexpr double kScreenGamma = 2.4;
constexpr int kChromaNeutral = 512;  // of 10 bits
constexpr int kCodeMask = 1023;      // damaged pictures may have higher ones
constexpr int kSpan = 256;           // chroma samples that are worked on at a time

// SMPTE ST 2084.
constexpr double kM1 = 2610 / 16384.0, kM2 = 2523 / 32.0;
constexpr double kC1 = 3424 / 4096.0, kC2 = 2413 / 128.0, kC3 = 2392 / 128.0;

double PqOf(double nits) {
  const double power = std::pow(std::clamp(nits / 10000, 0.0, 1.0), kM1);
  return std::pow((kC1 + kC2 * power) / (1 + kC3 * power), kM2);
}

double NitsOfPq(double signal) {
  const double power = std::pow(signal, 1 / kM2);
  // Black has a power of 0, which is below kC1. Without the maximum, a fractional power of a
  // negative number would give NaN.
  return 10000 * std::pow(std::max(power - kC1, 0.0) / (kC2 - kC3 * power), 1 / kM1);
}

// ARIB STD-B67, on a screen of that peak.
double NitsOfHlg(double signal) {
  constexpr double kA = 0.17883277, kB = 0.28466892, kC = 0.55991073;
  const double scene =
      signal <= 0.5 ? signal * signal / 3 : (std::exp((signal - kC) / kA) + kB) / 12;
  // The exponent applies to the scene's light, from 0 to 1. A signal of 0.5 is 1/12 of it, which
  // comes to about 51 nits.
  return kPeakNits * std::pow(scene, 1.2);
}

// ITU-R BT.2390: what is darker than white stays, and the rest is pressed together below it.
double TonedPq(double pq) {
  const double peak = PqOf(kPeakNits);
  const double white = PqOf(kWhiteNits) / peak;
  // White is about 0.77 of the peak here, so the knee lies at about 0.66 of it; signals below that
  // pass unchanged.
  const double knee = 1.5 * white - 0.5;
  const double level = std::min(pq / peak, 1.0);
  if (level < knee) return pq;
  // A cubic curve from the knee at t = 0 to white at t = 1. Its slope is 1 at the start, so that
  // it joins the unchanged part without a kink, and 0 at the end.
  const double t = (level - knee) / (1 - knee), t2 = t * t, t3 = t2 * t;
  return peak * ((2 * t3 - 3 * t2 + 1) * knee + (t3 - 2 * t2 + t) * (1 - knee) +
                 (3 * t2 - 2 * t3) * white);
}

// The light that the screen is to give for a signal. From 0 to 1, both.
double ScreenLight(double signal, int transfer) {
  signal = std::clamp(signal, 0.0, 1.0);
  const double pq = transfer == AVCOL_TRC_SMPTE2084 ? signal : PqOf(NitsOfHlg(signal));
  return std::min(NitsOfPq(TonedPq(pq)) / kWhiteNits, 1.0);
}

// One step of the way for a whole span, so that the compiler makes vector instructions of it.
// "Codes" are the film's, "levels" the screen's from 0 to kWhiteLevel.
using Channel = std::array<int16_t, kSpan>;
using Light = std::array<float, kSpan>;
constexpr int kWhiteLevel = 4096;

struct Colours {
  Channel red, green, blue;
};

int16_t Times(int16_t chroma, int16_t factor) {
  // Yields quarters of a code. Centred chroma lies from -512 to 511, so 64 times it just fits 16
  // bits. For a chroma of 89 and kRed, 5905, that is 5696 * 5905 >> 16 = 513, or about 128 codes.
  return static_cast<int16_t>(static_cast<int16_t>(chroma * 64) * factor >> 16);
}

int16_t QuarterCode(int value) {
  // The limits keep the result an index of mLight's 1024 entries.
  return std::clamp<int16_t>(static_cast<int16_t>(value + 2) >> 2, 0, kCodeMask);
}

// BT.2020. The chroma's range is a little wider than the luma's.
void ToRgb(const Channel& luma, const uint16_t* blue, const uint16_t* red, int count,
           Colours& codes) {
  constexpr double kUnit = 4096 * 876.0 / 896;
  constexpr int16_t kRed = 1.4746 * kUnit, kBlue = 1.8814 * kUnit;
  constexpr int16_t kGreenOfBlue = 0.16455 * kUnit, kGreenOfRed = 0.57135 * kUnit;
  for (int i = 0; i < count; ++i) {
    const int16_t u = (blue[i] & kCodeMask) - kChromaNeutral;
    const int16_t v = (red[i] & kCodeMask) - kChromaNeutral;
    const int y = 4 * luma[i];
    // Luma 341 and red chroma 601 give 1364 + 513 = 1877 quarters, which is code 469.
    codes.red[i] = QuarterCode(y + Times(v, kRed));
    codes.green[i] = QuarterCode(y - Times(u, kGreenOfBlue) - Times(v, kGreenOfRed));
    codes.blue[i] = QuarterCode(y + Times(u, kBlue));
  }
}

// From BT.2020's primaries to BT.709's.
void ChangePrimaries(const Light& r, const Light& g, const Light& b, int count, Colours& steps,
                     float last) {
  const auto step = [last](float light) {
    return static_cast<int16_t>(std::min(std::max(light + 0.5f, 0.0f), last));
  };
  for (int i = 0; i < count; ++i) {
    // The factors of each row add up to 1 but for rounding, so greys stay grey. Colours outside
    // BT.709 come out negative or too large, and step cuts them off at the ends of mLevel.
    steps.red[i] = step(1.6605f * r[i] - 0.5876f * g[i] - 0.0728f * b[i]);
    steps.green[i] = step(-0.1246f * r[i] + 1.1329f * g[i] - 0.0083f * b[i]);
    steps.blue[i] = step(-0.0182f * r[i] - 0.1006f * g[i] + 1.1187f * b[i]);
  }
}

// BT.709, in 8 bits of the video range.
void ToYuv(const Colours& levels, int count, Channel& luma, uint8_t* blue, uint8_t* red) {
  // The weights add up to 4096, so white has a y of 4096 and ends as 16 + 219 = 235.
  constexpr int16_t kRed = 871, kGreen = 2929, kBlue = 296;  // of 4096
  constexpr int16_t kLumaRange = 219, kHalf = kWhiteLevel / 2;
  constexpr int16_t kBlueRange = 224 / 1.8556 * 128, kRedRange = 224 / 1.5748 * 128;
  for (int i = 0; i < count; ++i) {
    const int16_t y =
        (kRed * levels.red[i] + kGreen * levels.green[i] + kBlue * levels.blue[i] + kHalf) >> 12;
    const int16_t u = levels.blue[i] - y, v = levels.red[i] - y;
    luma[i] = 16 + ((y * kLumaRange + kHalf) >> 12);
    // For pure blue y is 296 and u is 3800. With kBlueRange, 15451, the product rounds to 112
    // after the shift, which makes 240, the top of the range.
    blue[i] = 128 + ((u * kBlueRange + (1 << 18)) >> 19);
    red[i] = 128 + ((v * kRedRange + (1 << 18)) >> 19);
  }
}

void AddToPairs(const Channel& difference, int count, uint8_t* luma) {
  for (int i = 0; i < count; ++i) {
    luma[2 * i] = std::clamp(luma[2 * i] + difference[i], 16, 235);
    // With an odd width, the second luma of the last pair falls into the padding at the row's end.
    luma[2 * i + 1] = std::clamp(luma[2 * i + 1] + difference[i], 16, 235);
  }
}

const uint16_t* Row(const AVFrame& frame, int plane, int row) {
  return reinterpret_cast<const uint16_t*>(frame.data[plane] +
                                           ptrdiff_t{frame.linesize[plane]} * row);
}

}  // namespace

bool HdrTones::Has(const AVFrame& frame) {
  if (frame.color_trc != AVCOL_TRC_SMPTE2084 && frame.color_trc != AVCOL_TRC_ARIB_STD_B67)
    return false;
  const auto* const format = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame.format));
  return format && !(format->flags & (AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_HWACCEL));
}

bool HdrTones::Takes(const AVFrame& frame) {
  return Has(frame) && frame.format == AV_PIX_FMT_YUV420P10 &&
         frame.color_range != AVCOL_RANGE_JPEG;
}

void HdrTones::Prepare(int transfer) {
  // mTransfer starts as 0, which is neither PQ nor HLG, so the first picture makes the tables.
  if (mTransfer == transfer) return;
  mTransfer = transfer;
  constexpr double kBlack = 64, kRange = 876;
  for (int code = 0; code < kCodes; ++code) {
    const double light = ScreenLight((code - kBlack) / kRange, transfer);
    mLight[code] = static_cast<float>(light * (kLightSteps - 1));
    mLuma[code] = static_cast<uint8_t>(std::lround(16 + 219 * std::pow(light, 1 / kScreenGamma)));
  }
  for (int step = 0; step < kLightSteps; ++step) {
    const double light = step / (kLightSteps - 1.0);
    mLevel[step] =
        static_cast<int16_t>(std::lround(kWhiteLevel * std::pow(light, 1 / kScreenGamma)));
  }
}

void HdrTones::Fill(PixelBuffer& buffer, const AVFrame& frame) {
  Prepare(frame.color_trc);
  const int width = buffer.GetWidthOfPlane(1);
  for (int row = 0; row < buffer.GetHeightOfPlane(1); ++row) {
    for (int from = 0; from < width; from += kSpan)
      FillSpan(buffer, frame, row, from, std::min(kSpan, width - from));
  }
}

// Of a row of chroma, and the two rows of luma that belong to it.
void HdrTones::FillSpan(PixelBuffer& buffer, const AVFrame& frame, int row, int from,
                        int count) const {
  // An odd height leaves one luma row for the last chroma row, and it is then used twice: in a
  // picture of 3 rows, chroma row 1 takes rows 2 and 2.
  const int rows[] = {2 * row, std::min(2 * row + 1, frame.height - 1)};
  const uint16_t* const lumas[] = {Row(frame, 0, rows[0]) + 2 * from,
                                   Row(frame, 0, rows[1]) + 2 * from};
  Channel luma;
  for (int i = 0; i < count; ++i)
    luma[i] = ((lumas[0][2 * i] & kCodeMask) + (lumas[1][2 * i] & kCodeMask) + 1) >> 1;

  Colours colours;
  ToRgb(luma, Row(frame, 1, row) + from, Row(frame, 2, row) + from, count, colours);
  Light red, green, blue;
  for (int i = 0; i < count; ++i) {
    red[i] = mLight[colours.red[i]];
    green[i] = mLight[colours.green[i]];
    blue[i] = mLight[colours.blue[i]];
  }
  ChangePrimaries(red, green, blue, count, colours, kLightSteps - 1);
  for (Channel* const channel : {&colours.red, &colours.green, &colours.blue}) {
    for (int i = 0; i < count; ++i) (*channel)[i] = mLevel[(*channel)[i]];
  }
  const auto out = [&buffer](int plane, int y) {
    return buffer.GetBaseAddressOfPlane(plane) +
           static_cast<ptrdiff_t>(buffer.GetBytesPerRowOfPlane(plane)) * y;
  };
  Channel difference;
  ToYuv(colours, count, difference, out(1, row) + from, out(2, row) + from);
  // Turns the luma of the converted colour into its distance from the table's luma for a grey of
  // the same code. For a grey it is about 0.
  for (int i = 0; i < count; ++i) difference[i] -= mLuma[luma[i]];

  const int lumaCount = std::min(2 * count, frame.width - 2 * from);
  for (int i = 0; i < 2; ++i) {
    uint8_t* const target = out(0, rows[i]) + 2 * from;
    // Written anew before the difference is added. Where both rows are the same one, the second
    // pass would otherwise add it twice.
    for (int x = 0; x < lumaCount; ++x) target[x] = mLuma[lumas[i][x] & kCodeMask];
    AddToPairs(difference, count, target);
  }
}
