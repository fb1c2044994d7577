// The part of CConfigEnvContext that knows what set-top boxes and televisions can decode.

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"
#include "media/rezav/config/config_env_context.h"
#include "media/rezav/utils/codec_tables.h"
#include "media/rezav/utils/device_info.h"

namespace {

bool IsOneOf(int32_t value, std::initializer_list<int32_t> values) {
  return std::ranges::count(values, value) > 0;
}

bool Contains(const std::string& text, const char* word) { return text.find(word) != text.npos; }

bool NamesOmx(const char* name) { return name && strcasestr(name, "omx"); }

bool Mt868Decodes(int32_t codec, int32_t width, int32_t height) {
  if (codec == ETYPE_VIDEO_CODEC_RV) {
    ZudLogPrint(LOG_ERROR, kNoTag, "RealVideo is not supported on this platform.");
    return false;
  }
  const bool softOnly =
      IsOneOf(codec, {ETYPE_VIDEO_CODEC_VC1, ETYPE_VIDEO_CODEC_WMV, ETYPE_VIDEO_CODEC_WMV3,
                      ETYPE_VIDEO_CODEC_VP6, ETYPE_VIDEO_CODEC_DIVX, ETYPE_VIDEO_CODEC_DIVX3,
                      ETYPE_VIDEO_CODEC_S263});
  if (!softOnly || width <= 1280 || height <= 720) return true;
  ZudLogPrint(LOG_ERROR, kNoTag,
              "Find the stream video width(%d) large than 1280 when use soft decoder.", width);
  return false;
}

bool MonetHasCodec(int32_t codec, const std::string& ability) {
  const int32_t product = getProductNameType();
  const bool licensed = IsOneOf(product, {22, 23});
  if (IsOneOf(codec, {ETYPE_VIDEO_CODEC_VC1, ETYPE_VIDEO_CODEC_WMV3}))
    return licensed || Contains(ability, "vc1");
  if (codec == ETYPE_VIDEO_CODEC_RV) return licensed || Contains(ability, "rv40");
  return codec != ETYPE_VIDEO_CODEC_H265 || product == 23 || Contains(ability, "h265");
}

bool MonetHas4k(const std::string& ability) {
  std::string support;
  ReadPlatformProperty("ro.platform.support.4k", &support);
  if (Contains(support, "true") || Contains(ability, "h265_4k2k")) return true;
  ZudLogPrint(LOG_INFO, kNoTag,
              "Can not get ro.platform.support.4k or value is not true, 4k will be disable.");
  return false;
}

bool MonetDecodes(int32_t codec, int32_t width, int32_t height, int32_t pixelFormat) {
  std::string ability;
  ReadPlatformProperty("ro.media.ability", &ability);
  const bool hasCodec = MonetHasCodec(codec, ability);
  if (width <= 1920 && height <= 1088)
    return hasCodec && (codec != ETYPE_VIDEO_CODEC_MJPG || IsOneOf(pixelFormat, {0, 1, 13}));
  if (codec == ETYPE_VIDEO_CODEC_H265) return MonetHas4k(ability) && hasCodec;
  ZudLogPrint(LOG_ERROR, kNoTag, "Find the stream video (%dx%d) no support in ETYPE_CHIP_MSTAR338.",
              width, height);
  return false;
}

bool ChipDecodes(int32_t codec, int32_t width, int32_t height, int32_t pixelFormat) {
  switch (GetChipType()) {
    case CHIP_MT868:
      return Mt868Decodes(codec, width, height);
    case CHIP_MONET:
      return MonetDecodes(codec, width, height, pixelFormat);
    default:
      return true;
  }
}

// -1 when the property does not decide.
int32_t OmxSurfaceProperty() {
  const auto text = ZudGetProperty("debug.didozeviz.omx.surface");
  if (!text) {
    ZudLogPrint(LOG_INFO, kNoTag, "Prop debug.didozeviz.omx.surface not set.");
    return -1;
  }
  ZudLogPrint(LOG_INFO, kNoTag, "Get prop debug.didozeviz.omx.surface: %s.", text->c_str());
  int32_t value = -1;
  return sscanf(text->c_str(), "%9d", &value) == 1 ? value : -1;
}

bool HasOmxAudioDecoder(IManagerPipelines* pipelines, IModuleView* sourcer) {
  if (!pipelines) return false;
  const auto audio = pipelines->GetSiblingPipelineState(sourcer, MEDIA_AUDIO);
  return audio && NamesOmx(audio->decoderName.c_str());
}

}  // namespace

bool CConfigEnvContext::IsOmxModule(const IModuleView* module) const {
  return module && NamesOmx(module->GetModuleName());
}

bool CConfigEnvContext::IsChipMt868() const { return GetChipType() == CHIP_MT868; }

int32_t CConfigEnvContext::QueryAudioTransparentAndCapability(int32_t* transparent,
                                                              int32_t* capability) const {
  *transparent = mHdmiTransparent;
  *capability = mHdmiCapability;
  ZudLogPrint(LOG_VERBOSE, kNoTag,
              "QueryAudioTransparentAndCapability, transparent:%d, capability:%d", *transparent,
              *capability);
  return ME_OK;
}

int32_t CConfigEnvContext::GetOmxTimeoutCount() {
  const int32_t count = mOmxTimeoutCount;
  if (count == -1) return mOmxTimeoutCount = ComputeOmxTimeoutCount();
  return (mDecoderFlags & EFLAG_DECODER_NO_OMX_EXTRA) ? count : count + mOmxTimeoutExtra;
}

int32_t CConfigEnvContext::ComputeOmxTimeoutCount() {
  constexpr int32_t kUsualCount = 180;
  auto* modules = mpOwner->GetManager<IManagerModules>();
  const auto sourcer = modules ? modules->FindModuleView(KIND_SOURCER, MEDIA_ANY) : nullptr;
  if (!sourcer) return kUsualCount;

  const int32_t platform = GetPlatformType();
  int32_t count = kUsualCount;
  if (HasOmxAudioDecoder(mpOwner->GetManager<IManagerPipelines>(), sourcer.get())) count = 250;
  if (strstr(sourcer->GetModuleName(), "split")) count += 100;
  if (platform == 15) count += 250;
  if (platform == 9 && sourcer->GetCurVideoCodecType() == ETYPE_VIDEO_CODEC_H265)
    mOmxTimeoutExtra = 200;
  ZudLogPrint(LOG_INFO, kNoTag, "omx timeout count is: %d, extra count: %d.", count,
              mOmxTimeoutExtra.load());
  return count;
}

bool CConfigEnvContext::QueryOmxSurface(int32_t key) const {
  const int32_t forced = OmxSurfaceProperty();
  if (key == 0 && forced != -1) return forced != 0;
  const std::scoped_lock lock(mGeneralLock);
  return !mOmxSurfaces.contains(key) || mOmxSurfaces.at(key);
}

void CConfigEnvContext::SetOmxSurface(int32_t key, bool flag) {
  const std::scoped_lock lock(mGeneralLock);
  mOmxSurfaces[key] = flag;
}

void CConfigEnvContext::RemoveOmxSurface(int32_t key) {
  const std::scoped_lock lock(mGeneralLock);
  mOmxSurfaces.erase(key);
}

bool CConfigEnvContext::IsSoftDecoderForbidden(const VideoCodecInfo& codec) const {
  const ChipType chip = GetChipType();
  if (chip != CHIP_AMLOGIC) return chip == CHIP_SOFTWINNER;
  const int32_t platform = GetPlatformType();
  if (!IsOneOf(platform, {1, 2, 8, 9, 11})) return true;
  ZudLogPrint(LOG_ERROR, kNoTag, "PLATFORM:%d, codec%d", platform, codec.codecType);
  const bool light = IsOneOf(codec.codecType, {ETYPE_VIDEO_CODEC_MSMPEG4V3, ETYPE_VIDEO_CODEC_H263,
                                               ETYPE_VIDEO_CODEC_MSMPEG4V2});
  return !light || codec.width > 1920 || codec.height > 1080;
}

bool CConfigEnvContext::IsAudioCodecSupported(int32_t codecType) const {
  // Software decodes them all. The query only logs the choice for those that could pass through.
  if (IsOneOf(codecType, {ETYPE_AUDIO_CODEC_EAC3, ETYPE_AUDIO_CODEC_DTS}))
    QueryAudioDecoderType(codecType);
  return true;
}

bool CConfigEnvContext::IsVideoDecodeSupported(int32_t codecType, int32_t width, int32_t height,
                                               int32_t pixelFormat, int32_t, int32_t) const {
  if (!ChipDecodes(codecType, width, height, pixelFormat)) return false;
  if (codecType == ETYPE_VIDEO_CODEC_CAVS)
    return QueryVideoDecoderType(codecType) == DECODER_TYPE_HW;
  if (codecType != ETYPE_VIDEO_CODEC_H265) return true;
  const bool hardware = QueryVideoDecoderType(codecType) == DECODER_TYPE_HW ||
                        (mDecoderFlags & EFLAG_DECODER_FORCE_HW) != 0;
  if (hardware || width <= 1920 || height <= 1080) return true;
  ZudLogPrint(LOG_ERROR, kNoTag, "H265 soft only support up to 1080P.");
  return false;
}
