#include "media/modules/decoder/dolby_settings.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <cstring>
#include <span>

#include "common/osal/zud_log.h"

namespace {

constexpr const char* kTag = kFFMpegAudioDecoderTag;

struct Setting {
  const char* key;  // among the source's options, and in commands
  const char* option;
  const char* openingText;
  int32_t command = 0;  // none: it is given once, at the first opening
  const char* commandText = nullptr;
};

constexpr Setting kSettings[] = {
    {"dolby dap onoff", "dap_onoff", "dap", CMD_DOLBY_DAP, "dap on/off"},
    {"dolby stereo endpoint", "stereo_endpoint", "endpoint", CMD_DOLBY_ENDPOINT, "endpoint"},
    {"dolby dialog enhancer", "dialog_enhancer", "dialog", CMD_DOLBY_DIALOG_ENHANCER,
     "dialog enhancer"},
    {"dolby dump file", "dump_file", "dump file"},
};

// The sourcer sets these in the stream's second flag word.
constexpr int kFlagDdp = 0x20;
constexpr int kFlagDdpJoc = 0x40;

// In such an entry the data is the key and the size is the value. The type lies beyond FFmpeg's
// enumeration, so it is read and written as bytes.
constexpr int32_t kSettingType = 85;
constexpr int kMaxSideData = 85;
static_assert(sizeof(AVPacketSideData::type) == sizeof(kSettingType));

bool HoldsSetting(const AVPacketSideData& entry, const char* key) {
  return memcmp(&entry.type, &kSettingType, sizeof(kSettingType)) == 0 &&
         strcmp(reinterpret_cast<const char*>(entry.data), key) == 0;
}

bool AppendSetting(AVCodecContext& context, const char* key, int32_t value) {
  auto* const entries = static_cast<AVPacketSideData*>(av_realloc_array(
      context.coded_side_data, context.nb_coded_side_data + 1, sizeof(AVPacketSideData)));
  if (!entries) return false;
  context.coded_side_data = entries;
  AVPacketSideData& entry = entries[context.nb_coded_side_data];
  entry.data = reinterpret_cast<uint8_t*>(av_strdup(key));
  if (!entry.data) return false;
  entry.size = value;
  memcpy(&entry.type, &kSettingType, sizeof(kSettingType));
  ++context.nb_coded_side_data;
  return true;
}

void SetDecoderType(AVDictionary** options, int flags) {
  if ((flags & (kFlagDdp | kFlagDdpJoc)) == 0) return;
  const bool plain = (flags & kFlagDdp) != 0;
  av_dict_set(options, "decoder_type", plain ? "0" : "1", 0);
  ZudLogPrint(LOG_VERBOSE, kTag, "dolby flag decoder type %s", plain ? "DDP" : "DDP JOC");
}

}  // namespace

int OpenWithDolbySettings(AVCodecContext& context, const AVCodec* decoder,
                          const AMessage& sourceParam, DolbyOpening opening) {
  const bool first = opening == DolbyOpening::kFirst;
  AVDictionary* options = nullptr;
  for (const Setting& setting : kSettings) {
    AString value;
    if ((!first && !setting.command) || !sourceParam.findString(setting.key, &value)) continue;
    av_dict_set(&options, setting.option, value.c_str(), 0);
    if (first) {
      ZudLogPrint(LOG_VERBOSE, kTag, "dolby ConstructFFMpeg %s %s", setting.openingText,
                  value.c_str());
    }
  }
  if (first) SetDecoderType(&options, context.flags2);
  const int result = avcodec_open2(&context, decoder, &options);
  av_dict_free(&options);
  return result;
}

bool ApplyDolbyCmd(AVCodecContext* context, const SCmd& cmd) {
  const auto setting = std::ranges::find(kSettings, cmd.code, &Setting::command);
  if (setting == std::end(kSettings) || !setting->command) return false;
  if (int32_t value = 0; cmd.param.findInt32(setting->key, &value)) {
    ZudLogPrint(LOG_VERBOSE, kTag, "CModuleFFMpegAudioDecoder::ProcessCmd get %s:%d",
                setting->commandText, value);
    AddCodecSideData(context, setting->key, value);
  }
  return true;
}

void AddCodecSideData(AVCodecContext* context, const char* key, int32_t value) {
  constexpr const char* kName = "CModuleFFMpegAudioDecoder::AddCodecSideData";
  if (!context || !key) return;
  ZudLogPrint(LOG_VERBOSE, kTag, "%s name %s , size %d", kName, key, value);
  for (AVPacketSideData& entry : std::span(context->coded_side_data, context->nb_coded_side_data)) {
    if (!HoldsSetting(entry, key)) continue;
    ZudLogPrint(LOG_VERBOSE, kTag, "%s update value %d -> %d", kName, static_cast<int>(entry.size),
                value);
    entry.size = value;
    return;
  }
  if (context->nb_coded_side_data >= kMaxSideData) {
    ZudLogPrint(LOG_ERROR, kTag, "%s reach max limit, return.", kName);
  } else if (AppendSetting(*context, key, value)) {
    ZudLogPrint(LOG_VERBOSE, kTag, "%s add new side data", kName);
  } else {
    ZudLogPrint(LOG_ERROR, kTag, "%s no memory, return.", kName);
  }
}
