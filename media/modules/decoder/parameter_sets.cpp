/*
 * Keeps the parameter sets of a stream and makes a format description from them. Extract brings
 * the extradata into Annex B form, splits it and takes the first complete run of sets;
 * SaveVPSSPSPPS later replaces single sets with newer ones, and Describe uses what is there.
 * Extract has to come first, because it sets mbHevc, by which the others read the units.
 */
#include "media/modules/decoder/parameter_sets.h"

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/rezav/utils/codec_tables.h"

namespace {

enum NalType : int32_t { kAvcSps = 7, kAvcPps = 8, kHevcVps = 32, kHevcSps = 33, kHevcPps = 34 };

int32_t Refuse(const char* reason) {
  ZudLogPrint(LOG_ERROR, kVTBDecoderTag, "CModuleVTBVideoDecoder:%s", reason);
  return ME_FAILED;
}

bool FitsAsAnnexB(ByteSpan extradata) {
  if (!IsAnnexBStart(extradata)) {
    Refuse("No AnnexB Frames but is_annexb setted! Check Me!");
    return false;
  }
  if (extradata.size() <= ParameterSets::kAreaSize) return true;
  ZudLogPrint(LOG_ERROR, kVTBDecoderTag,
              "CModuleVTBVideoDecoder:AnnexB frame invalid extraSize(%d)!",
              static_cast<int>(extradata.size()));
  return false;
}

// Of the units in the packets, as an avcC or hvcC record tells it; 0 when it is cut off.
size_t LengthSize(ByteSpan record, bool hevc) {
  // The low two bits hold the size less one: 0xff gives 3 + 1 = 4 bytes.
  const size_t at = hevc ? 21 : 4;
  return at < record.size() ? (record[at] & 3) + 1 : 0;
}

}  // namespace

int32_t ParameterSets::Extract(const VideoCodecInfo& codec) {
  const ByteSpan extradata = SpanOf(codec.extradata, codec.extraSize);
  mbHevc = codec.codecType == ETYPE_VIDEO_CODEC_H265;
  if (extradata.empty() || (!mbHevc && codec.codecType != ETYPE_VIDEO_CODEC_H264))
    return Refuse("invalid mpVideoInfo or extradata ");

  std::vector<uint8_t> area;
  if (codec.annexB) {
    if (!FitsAsAnnexB(extradata)) return ME_FAILED;
    area.assign(extradata.begin(), extradata.end());
  } else {
    if (LengthSize(extradata, mbHevc) != AccessUnit::kLengthSize)
      return Refuse("invalid mpVideoInfo or extradata ");
    area = mbHevc ? GetAnnexbFromHvccExtradata(extradata) : GetAnnexbSPSPPSFromExtradata(extradata);
  }
  // The sets come first. Behind them encoders leave long notes about themselves.
  area.resize(std::min(area.size(), kAreaSize - 1));
  if (!IsAnnexBStart(area)) return Refuse("no 00 00 00 01 start prefix");
  return TakeFirstRun(SplitAnnexB(area)) ? ME_OK : Refuse("can not find sps or pps!");
}

// Looks for SPS and PPS, with a VPS before them for H.265, directly behind one another, by
// comparing the place each unit would go to. SPS, SPS, PPS matches from the second unit on.
// Without a match the sets stay as they are.
bool ParameterSets::TakeFirstRun(const std::vector<ByteSpan>& units) {
  const Set* const all[] = {&mVps, &mSps, &mPps};
  const auto order = std::span(all).subspan(mbHevc ? 0 : 1);
  const auto run = std::ranges::search(
      units, order, {}, [this](ByteSpan unit) -> const Set* { return PlaceOf(unit); });
  // Copies the bytes, as the spans point into a buffer that Extract gives up on return.
  for (const ByteSpan unit : run) PlaceOf(unit)->assign(unit.begin(), unit.end());
  return !run.empty();
}

ParameterSets::Set* ParameterSets::PlaceOf(ByteSpan unit) {
  if (unit.empty()) return nullptr;
  if (!mbHevc) {
    // A header byte of 0x67 gives 7, an SPS. For H.265 the type sits one bit higher: 0x42 gives
    // 33.
    const int32_t type = unit[0] & 0x1f;
    return type == kAvcSps ? &mSps : type == kAvcPps ? &mPps : nullptr;
  }
  switch (unit[0] >> 1 & 0x3f) {
    case kHevcVps:
      return &mVps;
    case kHevcSps:
      return &mSps;
    case kHevcPps:
      return &mPps;
    default:
      return nullptr;
  }
}

bool ParameterSets::SaveVPSSPSPPS(ByteSpan unit) {
  Set* const place = PlaceOf(unit);
  if (!place) return false;
  // The set that is replaced does not count: 24 + 40 + 8 bytes with a new SPS of 60 for the 40
  // make 92. If the total is too large, the old set stays.
  const size_t total = mVps.size() + mSps.size() + mPps.size() - place->size() + unit.size();
  if (total > kAreaSize) {
    ZudLogPrint(LOG_ERROR, kVTBDecoderTag,
                "CModuleVTBVideoDecoder:SaveVPSSPSPPS invalid %d size(%d)", mbHevc ? 265 : 264,
                static_cast<int>(total));
    return false;
  }
  place->assign(unit.begin(), unit.end());
  return true;
}

std::optional<VideoFormatDescription> ParameterSets::Describe() const {
  return mbHevc ? VideoFormatDescription::CreateFromHEVCParameterSets(mVps, mSps, mPps)
                : VideoFormatDescription::CreateFromH264ParameterSets(mSps, mPps);
}
