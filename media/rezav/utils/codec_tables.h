#pragma once

// The framework's codec types, and the names under which settings speak of them.

#include <cstdint>
#include <string_view>

#include "common/osal/zud_types.h"

enum VideoCodecType : int32_t {
  ETYPE_VIDEO_CODEC_NONE = -1,
  ETYPE_VIDEO_CODEC_MPEG12 = 0,
  ETYPE_VIDEO_CODEC_MPEG4 = 1,
  ETYPE_VIDEO_CODEC_MSMPEG4V3 = 2,
  ETYPE_VIDEO_CODEC_H263 = 4,
  ETYPE_VIDEO_CODEC_H264 = 5,
  ETYPE_VIDEO_CODEC_VC1 = 6,
  ETYPE_VIDEO_CODEC_WMV = 7,
  ETYPE_VIDEO_CODEC_WMV3 = 8,
  ETYPE_VIDEO_CODEC_RV = 9,
  ETYPE_VIDEO_CODEC_MJPG = 10,
  ETYPE_VIDEO_CODEC_VP6 = 11,
  ETYPE_VIDEO_CODEC_VP8 = 12,
  ETYPE_VIDEO_CODEC_VP9 = 13,
  ETYPE_VIDEO_CODEC_H265 = 14,
  ETYPE_VIDEO_CODEC_MSMPEG4V1 = 15,
  ETYPE_VIDEO_CODEC_MSMPEG4V2 = 16,
  ETYPE_VIDEO_CODEC_DV = 17,
  ETYPE_VIDEO_CODEC_XVID = 18,
  ETYPE_VIDEO_CODEC_DIVX = 19,
  ETYPE_VIDEO_CODEC_DIVX3 = 20,
  ETYPE_VIDEO_CODEC_S263 = 21,
  ETYPE_VIDEO_CODEC_CAVS = 22,
  ETYPE_VIDEO_CODEC_OTHER = 23,
  ETYPE_VIDEO_CODEC_ALL = 24,  // in settings: every video codec
};

enum AudioCodecType : int32_t {
  ETYPE_AUDIO_CODEC_NONE = -1,
  ETYPE_AUDIO_CODEC_AAC = 0,
  ETYPE_AUDIO_CODEC_MP2 = 1,
  ETYPE_AUDIO_CODEC_MP3 = 2,
  ETYPE_AUDIO_CODEC_AC3 = 3,
  ETYPE_AUDIO_CODEC_EAC3 = 4,
  ETYPE_AUDIO_CODEC_DTS = 5,
  ETYPE_AUDIO_CODEC_COOK = 6,
  ETYPE_AUDIO_CODEC_WMA = 7,
  ETYPE_AUDIO_CODEC_PCM = 8,
  ETYPE_AUDIO_CODEC_ADPCM = 9,
  ETYPE_AUDIO_CODEC_VORBIS = 10,
  ETYPE_AUDIO_CODEC_AMR = 11,
  ETYPE_AUDIO_CODEC_APE = 12,
  ETYPE_AUDIO_CODEC_FLAC = 13,
  ETYPE_AUDIO_CODEC_ALL = 14,  // in settings: every audio codec
};

enum SubtitleCodecType : int32_t {
  ETYPE_SUBTITLE_CODEC_NONE = -1,
  ETYPE_SUBTITLE_CODEC_DVD = 1,
  ETYPE_SUBTITLE_CODEC_DVB = 2,
  ETYPE_SUBTITLE_CODEC_TEXT = 3,
  ETYPE_SUBTITLE_CODEC_XSUB = 4,
  ETYPE_SUBTITLE_CODEC_SSA = 5,
  ETYPE_SUBTITLE_CODEC_PGS = 7,
  ETYPE_SUBTITLE_CODEC_TELETEXT = 8,
  ETYPE_SUBTITLE_CODEC_SRT = 9,
  ETYPE_SUBTITLE_CODEC_MICRODVD = 10,
  ETYPE_SUBTITLE_CODEC_EIA_608 = 11,
  ETYPE_SUBTITLE_CODEC_JACOSUB = 12,
  ETYPE_SUBTITLE_CODEC_SAMI = 13,
  ETYPE_SUBTITLE_CODEC_REALTEXT = 14,
  ETYPE_SUBTITLE_CODEC_SUBVIEWER1 = 15,
  ETYPE_SUBTITLE_CODEC_SUBVIEWER = 16,
  ETYPE_SUBTITLE_CODEC_SUBRIP = 17,
  ETYPE_SUBTITLE_CODEC_WEBVTT = 18,
  ETYPE_SUBTITLE_CODEC_MPL2 = 19,
  ETYPE_SUBTITLE_CODEC_VPLAYER = 20,
  ETYPE_SUBTITLE_CODEC_PJS = 21,
  ETYPE_SUBTITLE_CODEC_ASS = 22,
};

enum DecoderType : int32_t { DECODER_TYPE_SOFT, DECODER_TYPE_HW, DECODER_TYPE_ANY };

enum HalType : int32_t {
  HAL_TYPE_OSAL,  // the platform's output
  HAL_TYPE_OWN,   // the consumer puts out by itself
  HAL_TYPE_FILE,
};

enum SyncPolicy : int32_t { POLICY_APPEASEMENT = 0, POLICY_AGGRESSIVE = 2 };

// The codecTag of streams that FFmpeg demultiplexes: "gpff".
constexpr uint32_t kFFmpegCodecTag = 0x66667067;

// From FFmpeg's codec identifiers. A video codec without a type of its own is "other"; for sound
// and subtitles there is none.
VideoCodecType ConvertFFMpegVideoCodec(int32_t codecId, uint32_t codecTag);
AudioCodecType ConvertFFMpegAudioCodec(int32_t codecId);
SubtitleCodecType ConvertFFMpegSubtitleCodec(int32_t codecId);

// Case does not matter. Beside each stands what an unknown name gives.
VideoCodecType GetVideoCodecTypeByName(std::string_view name);  // none
AudioCodecType GetAudioCodecTypeByName(std::string_view name);  // none
DecoderType GetDecoderTypeByName(std::string_view name);        // soft
HalType GetHalTypeByName(std::string_view name);                // file
MediaType GetMediaTypeByName(std::string_view name);            // none
int32_t GetSwitchByName(std::string_view name);                 // 1, enabled
SyncPolicy GetPolicyByName(std::string_view name);              // appeasement

// "Not Support!" for a type that has no name.
const char* GetVideoCodecName(int32_t type);
const char* GetAudioCodecName(int32_t type);
const char* GetSubtitleCodecName(int32_t type);
