#include "media/rezav/config/config_hal.h"

#include <strings.h>

#include "common/osal/number_text.h"
#include "common/osal/product_folders.h"
#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"
#include "media/rezav/config/playback_config_xml.h"
#include "media/rezav/utils/codec_tables.h"
#include "media/rezav/utils/component_utils.h"
#include "media/rezav/utils/device_info.h"

namespace {

constexpr struct {
  const char* setting;
  MediaType type;
} kHalTypeSettings[] = {{"video hal type", MEDIA_VIDEO}, {"audio hal type", MEDIA_AUDIO}};

int32_t PlatformAudioLatency() {
  static constexpr struct {
    int32_t platform;
    int32_t latency;
  } kLatencies[] = {{3, 333}, {5, 303}, {6, 50}, {7, 303}, {15, 333}};

  const int32_t platform = GetPlatformType();
  for (const auto& row : kLatencies)
    if (row.platform == platform) return row.latency;
  return IConfigHAL::kUsualAudioLatency;
}

int32_t DefaultAudioLatency() {
  const auto property = ZudGetProperty("debug.didozeviz.audio.laten");
  if (!property) return PlatformAudioLatency();
  const int32_t latency = LeadingInt32(*property);
  ZudLogPrint(LOG_INFO, kNoTag, "Get prop debug.didozeviz.audio.laten: %s.", property->c_str());
  ZudLogPrint(LOG_INFO, kNoTag, "Get prop audio lateness: %d.", latency);
  return latency;
}

}  // namespace

Owned<CConfigHAL> CConfigHAL::Create(ZudGeneralConfig* owner) {
  return Owned<CConfigHAL>(new CConfigHAL(owner));
}

CConfigHAL::CConfigHAL(ZudGeneralConfig* owner)
    : mpOwner(owner), mAudioLatency(DefaultAudioLatency()) {}

void* CConfigHAL::QueryInterface(const InterfaceId& id) {
  return Answer<IConfigHAL, IObject>(this, id);
}

int32_t CConfigHAL::SetupContext(const sp<AMessage>& config) {
  const CPlaybackConfigXML* file = mpOwner->GetPlaybackConfigXML();
  for (const auto& [setting, type] : kHalTypeSettings) {
    if (AString text; config->findString(setting, &text)) SetHalType(type, GetHalTypeByName(text));
    for (const auto& [name, value] : file->GetPriConfig())
      if (strcasecmp(name.c_str(), setting) == 0) SetHalType(type, GetHalTypeByName(value));
  }
  SetHalType(MEDIA_SUBTITLE, HAL_TYPE_OWN);
  for (const auto& [name, value] : file->GetParamConfig())
    if (strcasecmp(name.c_str(), "audio latency") == 0) mAudioLatency = GetIntByStr(value);
  return ME_OK;
}

int32_t CConfigHAL::SetHalSettings(const HalSettings& settings, bool apply) {
  {
    const std::scoped_lock lock(mLock);
    mSettings = settings;
  }
  if (!apply) return ME_OK;
  if (auto* outputs = mpOwner->GetManager<IManagerHAL>()) outputs->ApplyHalSettings();
  return ME_OK;
}

HalSettings CConfigHAL::GetHalSettings() const {
  const std::scoped_lock lock(mLock);
  return mSettings;
}

int32_t CConfigHAL::SetHalFlag(uint8_t flag) {
  mHalFlag = flag;
  return ME_OK;
}

const char* CConfigHAL::GetDumpFileName(MediaType type) const {
  switch (type) {
    case MEDIA_VIDEO:
      return VideoDumpPath();
    case MEDIA_AUDIO:
      return "zud_audio.pcm";
    case MEDIA_SUBTITLE:
      return "zud_subtitle.txt";
    default:
      return nullptr;
  }
}

const char* CConfigHAL::VideoDumpPath() const {
  std::call_once(mVideoDumpPathMade,
                 [this] { mVideoDumpPath = FolderPath(ProductFolder::kLog) / "zud_video.yuv"; });
  return mVideoDumpPath.c_str();
}

void CConfigHAL::SetHalType(MediaType type, int32_t halType) {
  const std::scoped_lock lock(mLock);
  mHalTypes[type] = halType;
}

int32_t CConfigHAL::GetHalType(MediaType type) const {
  const std::scoped_lock lock(mLock);
  const auto found = mHalTypes.find(type);
  return found != mHalTypes.end() ? found->second : HAL_TYPE_FILE;
}
