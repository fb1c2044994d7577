#include "media/rezav/config/config_env_context.h"

#include "common/osal/zud_log.h"
#include "media/configcenter/manager/audio_decoder_capability.h"
#include "media/configcenter/manager/config_manager_center_interface.h"
#include "media/configcenter/manager/video_decoder_capability.h"
#include "media/rezav/config/config.h"
#include "media/rezav/config/playback_config_xml.h"
#include "media/rezav/utils/codec_tables.h"

Owned<CConfigEnvContext> CConfigEnvContext::Create(ZudGeneralConfig* owner) {
  return Owned<CConfigEnvContext>(new (std::nothrow) CConfigEnvContext(owner));
}

void* CConfigEnvContext::QueryInterface(const InterfaceId& id) {
  return Answer<IConfigEnvContext, IConfigNetPolicy, IObject>(this, id);
}

int32_t CConfigEnvContext::SetupContext(const sp<AMessage>& config) {
  ReadSettings(*config);
  int32_t aacInHardware = 0;
  config->findInt32("source aac hardware decode", &aacInHardware);
  ReadCapabilities();
  ReadDecoderTypes(aacInHardware);
  if (int32_t on = 0; config->findInt32("source unlimited video decode", &on) && on != 0)
    LiftVideoLimits();
  ReadEnabledMedia();
  return ME_OK;
}

void CConfigEnvContext::ReadSettings(const AMessage& config) {
  const auto read = [&](std::string_view name, std::atomic<int32_t>& member) {
    int32_t value = 0;
    const bool found = config.findInt32(name, &value);
    if (found) member = value;
    return found;
  };
  if (read("load subtitle policy", mLoadSubtitlePolicy)) {
    ZudLogPrint(LOG_VERBOSE, kNoTag, "CConfigEnvContext, DKeyLoadSubtitlePolicy %d",
                GetLoadSubtitlePolicy());
  }
  read("looptimes", mLoopTimes);
  read("audio hdmi transparent", mHdmiTransparent);
  read("audio hdmi transparent capability", mHdmiCapability);
  read("audio dobly range", mDolbyRange);
  read("net adaption policy", mNetPolicy);
  read("app package name", mAppPackageType);
  if (read("data source id", mDataSourceId))
    ZudLogPrint(LOG_VERBOSE, kNoTag, "CConfigEnvContext source id:%d", GetDataSourceId());
  ZudLogPrint(LOG_INFO, kNoTag, "EnvContext for audio:hdmi_transparent:%d, hdmi_capabilit%d",
              mHdmiTransparent.load(), mHdmiCapability.load());
}

// Of the codecs that the device is configured to decode in hardware.
void CConfigEnvContext::ReadCapabilities() {
  const auto read = [this](auto capability, int32_t codecs, DecoderTypes& types) {
    for (int32_t codec = 0; codec < codecs; ++codec) {
      capability.codecIndex = codec;
      if (!IConfigManagerCenter::GetConfigManager()->QueryCapability(capability)) continue;
      const std::scoped_lock lock(mGeneralLock);
      types[codec] = DECODER_TYPE_HW;
    }
  };
  read(CVideoDecoderCapability(), ETYPE_VIDEO_CODEC_ALL, mVideoDecoderTypes);
  read(CAudioDecoderCapability(), ETYPE_AUDIO_CODEC_ALL, mAudioDecoderTypes);
}

void CConfigEnvContext::ReadDecoderTypes(int32_t aacInHardware) {
  const auto store = [this](DecoderTypes& types, int32_t codecType, int32_t decoderType) {
    const std::scoped_lock lock(mGeneralLock);
    types[codecType] = decoderType;
  };
  if (aacInHardware != 0) store(mAudioDecoderTypes, ETYPE_AUDIO_CODEC_AAC, DECODER_TYPE_HW);
  for (const auto& [name, value] : mpOwner->GetPlaybackConfigXML()->GetPriConfig()) {
    ZudLogPrintId(LOG_INFO, GetObjectName(), mDataSourceId, "SetupContext name:%s, value:%s",
                  name.c_str(), value.c_str());
    const int32_t video = GetVideoCodecTypeByName(name);
    const int32_t audio = GetAudioCodecTypeByName(name);
    // The player's choice for AAC holds over the file's.
    if (audio == ETYPE_AUDIO_CODEC_AAC && aacInHardware == 1) continue;
    if (video >= 0) store(mVideoDecoderTypes, video, GetDecoderTypeByName(value));
    if (audio >= 0) store(mAudioDecoderTypes, audio, GetDecoderTypeByName(value));
  }
}

// These two are limited unless they are configured for the hardware. Which decoder takes them is
// still for the decoder flags to say.
void CConfigEnvContext::LiftVideoLimits() {
  const std::scoped_lock lock(mGeneralLock);
  for (const int32_t codecType : {ETYPE_VIDEO_CODEC_H265, ETYPE_VIDEO_CODEC_CAVS})
    mVideoDecoderTypes.try_emplace(codecType, DECODER_TYPE_HW);
}

void CConfigEnvContext::ReadEnabledMedia() {
  const std::scoped_lock lock(mGeneralLock);
  for (const auto& [name, value] : mpOwner->GetPlaybackConfigXML()->GetFuncConfig()) {
    const MediaType type = GetMediaTypeByName(name);
    if (type != MEDIA_NONE) mMediaEnabled[type] = GetSwitchByName(value);
  }
}

int32_t CConfigEnvContext::PromoteNextSource() {
  mSource.module = mNextSource.module.exchange(nullptr);
  mSource.url = mNextSource.url.substr(0, SourceContext::kMaxUrlLength);
  mSource.options = mNextSource.options;
  return ME_OK;
}

int32_t CConfigEnvContext::QueryVideoDecoderType(int32_t codecType) const {
  return QueryDecoderType(mVideoDecoderTypes, codecType, ETYPE_VIDEO_CODEC_ALL);
}

int32_t CConfigEnvContext::QueryAudioDecoderType(int32_t codecType) const {
  return QueryDecoderType(mAudioDecoderTypes, codecType, ETYPE_AUDIO_CODEC_ALL);
}

int32_t CConfigEnvContext::QueryDecoderType(const DecoderTypes& types, int32_t codecType,
                                            int32_t wildcard) const {
  int32_t type = DECODER_TYPE_SOFT;
  {
    const std::scoped_lock lock(mGeneralLock);
    if (types.contains(wildcard)) type = types.at(wildcard);
    if (types.contains(codecType)) type = types.at(codecType);
  }
  ZudLogPrint(LOG_VERBOSE, kNoTag, "QueryDecoderType, codec(%d), type(%d)", codecType, type);
  return type;
}

bool CConfigEnvContext::IsMediaEnabled(MediaType type) const {
  const std::scoped_lock lock(mGeneralLock);
  const auto found = mMediaEnabled.find(type);
  return found != mMediaEnabled.end() && found->second;
}

int32_t CConfigEnvContext::SetLoopTimes(int32_t times) {
  mLoopTimes = times;
  return ME_OK;
}

int32_t CConfigEnvContext::DecreaseLoopTimes() {
  --mLoopTimes;
  return ME_OK;
}

int32_t CConfigEnvContext::SetDecoderFlag(uint32_t bits) {
  mDecoderFlags |= bits;
  return ME_OK;
}

int32_t CConfigEnvContext::ClearDecoderFlag(uint32_t bits) {
  mDecoderFlags &= ~bits;
  return ME_OK;
}

int32_t CConfigEnvContext::SetPlaybackFlag(uint32_t bits) {
  mPlaybackFlags |= bits;
  return ME_OK;
}

int32_t CConfigEnvContext::ClearPlaybackFlag(uint32_t bits) {
  mPlaybackFlags &= ~bits;
  return ME_OK;
}

void CConfigEnvContext::SetExtraContext(void* pointer, int32_t value) {
  const std::scoped_lock lock(mGeneralLock);
  mpExtraContext = pointer;
  mExtraValue = value;
}

int32_t CConfigEnvContext::GetExtraContext(void** pointer, int32_t* value) const {
  const std::scoped_lock lock(mGeneralLock);
  *pointer = mpExtraContext;
  *value = mExtraValue;
  return mExtraValue;
}

IManagerPipelines* CConfigEnvContext::FindPipelines() const {
  auto* registry = Query<IConfigManager>(mpOwner);
  if (!registry) {
    ZudLogPrint(LOG_ERROR, kNoTag, "NULL==configManager");
    return nullptr;
  }
  auto* pipelines = registry->GetManager<IManagerPipelines>();
  if (!pipelines) ZudLogPrint(LOG_ERROR, kNoTag, "NULL==managerModulePipelines");
  return pipelines;
}

bool CConfigEnvContext::IsVideoPipelinesEmpty() const {
  IManagerPipelines* pipelines = FindPipelines();
  return pipelines && pipelines->IsVideoPipelinesEmpty();
}

bool CConfigEnvContext::IsAudioPipelinesEmpty() const {
  IManagerPipelines* pipelines = FindPipelines();
  return pipelines && pipelines->IsAudioPipelinesEmpty();
}

int32_t CConfigEnvContext::GetBufferedCounts(int32_t* video, int32_t* audio) const {
  *video = 0;
  *audio = 0;
  auto* pipelines = mpOwner->GetManager<IManagerPipelines>();
  return pipelines ? pipelines->GetBufferedCounts(video, audio) : 0;
}

int32_t CConfigEnvContext::SetNetPolicy(int32_t policy) {
  mNetPolicy = policy;
  return ME_OK;
}

int32_t CConfigEnvContext::SetNetAdaptSwitch(bool on) {
  mbNetAdaptSwitch = on;
  return ME_OK;
}

int32_t CConfigEnvContext::IgnoreNetAdaption(bool raise) const {
  const int32_t policy = mNetPolicy;
  const bool ignore = (mbNetAdaptSwitch && IsChipMt868()) || policy == NET_POLICY_FIXED_TARGET ||
                      policy == NET_POLICY_NO_ADAPTION ||
                      policy == (raise ? NET_POLICY_NEVER_RAISE : NET_POLICY_NEVER_LOWER);
  return ignore ? ME_NOT_NOW : ME_OK;
}
