/*
 * Matches what a video needs against decoder descriptions, texts such as
 * "enable:1,width:640,height:480" stored under a name per codec and kind. Query finds the
 * description through the decoder family and checks each limit in kLimits against it. Merging
 * works on the same table: both texts are parsed into records with a mark for missing numbers,
 * gaps in the update are filled from the stored one, and the result is written out again.
 */
#include "media/configcenter/manager/video_decoder_capability.h"

#include <algorithm>

#include "media/configcenter/manager/capability_text.h"
#include "media/configcenter/manager/decoder_family.h"

namespace {
constexpr DecoderKeys kCodecs[] = {
    {0, "hw_video_dec_mpeg12", "sw_video_dec_mpeg12"},
    {5, "hw_video_dec_h264", "sw_video_dec_h264"},
    {4, "hw_video_dec_h263", "sw_video_dec_h263"},
    {1, "hw_video_dec_mpeg4", "sw_video_dec_mpeg4"},
    {2, "hw_video_dec_msmpeg4v3", "sw_video_dec_msmpeg4v3"},
    {6, "hw_video_dec_vc1", "sw_video_dec_vc1"},
    {8, "hw_video_dec_wmv3", "sw_video_dec_wmv3"},
    {10, "hw_video_dec_mjpg", "sw_video_dec_mjpg"},
    {14, "hw_video_dec_h265", "sw_video_dec_h265"},
    {23, "hw_video_dec_other", "sw_video_dec_other"},
    {15, "hw_video_dec_msmpeg4v1", "sw_video_dec_msmpeg4v1"},
    {16, "hw_video_dec_msmpeg4v2", "sw_video_dec_msmpeg4v2"},
    {18, "hw_video_dec_xvid", "sw_video_dec_xvid"},
    {19, "hw_video_dec_divx", "sw_video_dec_divx"},
    {20, "hw_video_dec_divx3", "sw_video_dec_divx3"},
    {21, "hw_video_dec_s263", "sw_video_dec_s263"},
    {12, "hw_video_dec_vp8", "sw_video_dec_vp8"},
    {13, "hw_video_dec_vp9", "sw_video_dec_vp9"},
    {22, "hw_video_dec_cavs", "sw_video_dec_cavs"},
    {9, "hw_video_dec_rv", "sw_video_dec_rv"},
    {24, "hw_video_dec_video", "sw_video_dec_video"},
};
constexpr DecoderFamily kVideoDecoders = {kCodecs, "hw_video_dec_default", "sw_video_dec_default"};

// The member pointer lets one loop parse, merge, print or check each limit, so a new limit needs
// only a field and a row.
struct Limit {
  const char* name;
  int32_t CVideoDecoderCapability::*field;
};
// In the order in which a merged text names them.
constexpr Limit kLimits[] = {
    {"width", &CVideoDecoderCapability::width},
    {"height", &CVideoDecoderCapability::height},
    {"framerate", &CVideoDecoderCapability::framerate},
    {"bitrate", &CVideoDecoderCapability::bitrate},
    {"profile", &CVideoDecoderCapability::profile},
    {"level", &CVideoDecoderCapability::level},
};

// Marks what a text does not say. 0 would not do, because "enable:0" is a real setting.
constexpr int32_t kUnset = -1001;

CVideoDecoderCapability parseMarkingUnset(std::string_view text) {
  const CapabilityText items(text);
  CVideoDecoderCapability record;
  record.enable = items.enable().value_or(kUnset);
  for (const Limit& limit : kLimits)
    record.*limit.field = items.number(limit.name).value_or(kUnset);
  return record;
}

bool hasSize(const CVideoDecoderCapability& record) {
  return record.width != kUnset && record.height != kUnset;
}

// Writes only enable and the limits in kLimits, so other items of a merged text are not carried
// over.
std::string toText(const CVideoDecoderCapability& record) {
  std::string text = "enable:" + std::to_string(record.enable);
  for (const Limit& limit : kLimits) {
    const int32_t value = record.*limit.field;
    if (value != kUnset) text += std::string(",") + limit.name + ":" + std::to_string(value);
  }
  return text;
}
}  // namespace

bool CVideoDecoderCapability::Query(IConfigManagerCenter& manager, void* /*argument*/) {
  return kVideoDecoders.canDecode(manager, codecIndex, software,
                                  [this](const CapabilityText& decoder) {
                                    return std::ranges::all_of(kLimits, [&](const Limit& limit) {
                                      return decoder.allows(limit.name, this->*limit.field);
                                    });
                                  });
}

bool isVideoDecoderKey(std::string_view name) {
  return std::ranges::any_of(kCodecs, [name](const DecoderKeys& keys) {
    return name == keys.hardware || name == keys.software;
  });
}

bool isUsableVideoCapability(std::string_view text) {
  const CVideoDecoderCapability record = parseMarkingUnset(text);
  // Stricter than canDecode, which also accepts a missing enable and any number but 0.
  return record.enable == 1 && hasSize(record);
}

MergedVideoCapability mergeVideoCapability(std::string_view stored, std::string_view update) {
  CVideoDecoderCapability merged = parseMarkingUnset(update);
  if (merged.enable == kUnset) return {kConfigEnableMissing};
  // A new width with the old height would be a size that neither text gave.
  if ((merged.width == kUnset) != (merged.height == kUnset)) return {kConfigSizeIncomplete};

  const CVideoDecoderCapability old = parseMarkingUnset(stored);
  // Stored "enable:1,width:640,height:480" with the update "enable:0" gives
  // "enable:0,width:640,height:480"; enable itself is never inherited.
  for (const Limit& limit : kLimits) {
    if (merged.*limit.field == kUnset) merged.*limit.field = old.*limit.field;
  }
  // Reached with "enable:1" when the stored text has no complete size.
  if (!hasSize(merged)) return {kConfigSizeMissing};
  return {kConfigOk, toText(merged)};
}
