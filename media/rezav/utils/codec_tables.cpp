/*
 * Translates FFmpeg codec IDs and configuration words into the player's own enums, and enum values
 * back into names. Each translation is a search through a constant table by one of three
 * templates: TypeOf goes from ID to type, ValueOf from name to value and NameOf from value to
 * name. The public functions pick the table and the value that stands for a miss, which differs
 * from one to the next. Only MPEG-4 video takes a further step, where the chip and the codec tag
 * may refine the type. The tables are constant and nothing is kept between calls.
 */
#include "media/rezav/utils/codec_tables.h"

extern "C" {
#include <libavcodec/codec_id.h>
#include <libavutil/avutil.h>
}

#include <algorithm>
#include <cstring>

#include "common/osal/ascii_text.h"
#include "common/osal/zud_log.h"
#include "media/rezav/utils/device_info.h"

namespace {

// A row from an FFmpeg ID to a type. Several IDs may share a type, so these tables are read in one
// direction only.
template <class Type>
struct Mapped {
  int32_t codecId;
  Type value;
};

// A row that is read both ways: ValueOf searches by name, NameOf by value. Each search takes the
// first row that fits, so with two names for one value the upper one would be shown.
template <class Type>
struct Named {
  const char* name;
  Type value;
};

// To support another codec, add its row here, and one in kVideoNames if it is to have a name.
// XVID, DIVX and DIVX3 are missing because FFmpeg reports them as MPEG-4; Mpeg4Type tells them
// apart.
constexpr Mapped<VideoCodecType> kVideoCodecs[] = {
    {AV_CODEC_ID_MPEG1VIDEO, ETYPE_VIDEO_CODEC_MPEG12},
    {AV_CODEC_ID_MPEG2VIDEO, ETYPE_VIDEO_CODEC_MPEG12},
    {AV_CODEC_ID_H263, ETYPE_VIDEO_CODEC_H263},
    {AV_CODEC_ID_RV10, ETYPE_VIDEO_CODEC_RV},
    {AV_CODEC_ID_RV20, ETYPE_VIDEO_CODEC_RV},
    {AV_CODEC_ID_RV30, ETYPE_VIDEO_CODEC_RV},
    {AV_CODEC_ID_RV40, ETYPE_VIDEO_CODEC_RV},
    {AV_CODEC_ID_MJPEG, ETYPE_VIDEO_CODEC_MJPG},
    {AV_CODEC_ID_MPEG4, ETYPE_VIDEO_CODEC_MPEG4},
    {AV_CODEC_ID_MSMPEG4V1, ETYPE_VIDEO_CODEC_MSMPEG4V1},
    {AV_CODEC_ID_MSMPEG4V2, ETYPE_VIDEO_CODEC_MSMPEG4V2},
    {AV_CODEC_ID_MSMPEG4V3, ETYPE_VIDEO_CODEC_MSMPEG4V3},
    {AV_CODEC_ID_WMV1, ETYPE_VIDEO_CODEC_WMV},
    {AV_CODEC_ID_WMV2, ETYPE_VIDEO_CODEC_WMV},
    {AV_CODEC_ID_FLV1, ETYPE_VIDEO_CODEC_S263},
    {AV_CODEC_ID_DVVIDEO, ETYPE_VIDEO_CODEC_DV},
    {AV_CODEC_ID_H264, ETYPE_VIDEO_CODEC_H264},
    {AV_CODEC_ID_VC1, ETYPE_VIDEO_CODEC_VC1},
    {AV_CODEC_ID_WMV3, ETYPE_VIDEO_CODEC_WMV3},
    {AV_CODEC_ID_CAVS, ETYPE_VIDEO_CODEC_CAVS},
    {AV_CODEC_ID_VP6, ETYPE_VIDEO_CODEC_VP6},
    {AV_CODEC_ID_VP6F, ETYPE_VIDEO_CODEC_VP6},
    {AV_CODEC_ID_VP8, ETYPE_VIDEO_CODEC_VP8},
    {AV_CODEC_ID_VP9, ETYPE_VIDEO_CODEC_VP9},
    {AV_CODEC_ID_HEVC, ETYPE_VIDEO_CODEC_H265},
};

// All the PCM variants end up as one type, so sample width, byte order and companding are lost
// here and must be taken from elsewhere.
constexpr Mapped<AudioCodecType> kAudioCodecs[] = {
    {AV_CODEC_ID_AAC, ETYPE_AUDIO_CODEC_AAC},
    {AV_CODEC_ID_AAC_LATM, ETYPE_AUDIO_CODEC_AAC},
    {AV_CODEC_ID_MP2, ETYPE_AUDIO_CODEC_MP2},
    {AV_CODEC_ID_MP3, ETYPE_AUDIO_CODEC_MP3},
    {AV_CODEC_ID_AC3, ETYPE_AUDIO_CODEC_AC3},
    {AV_CODEC_ID_ATRAC3, ETYPE_AUDIO_CODEC_AC3},
    {AV_CODEC_ID_EAC3, ETYPE_AUDIO_CODEC_EAC3},
    {AV_CODEC_ID_DTS, ETYPE_AUDIO_CODEC_DTS},
    {AV_CODEC_ID_COOK, ETYPE_AUDIO_CODEC_COOK},
    {AV_CODEC_ID_WMAV1, ETYPE_AUDIO_CODEC_WMA},
    {AV_CODEC_ID_WMAV2, ETYPE_AUDIO_CODEC_WMA},
    {AV_CODEC_ID_WMAPRO, ETYPE_AUDIO_CODEC_WMA},
    {AV_CODEC_ID_PCM_S16LE, ETYPE_AUDIO_CODEC_PCM},
    {AV_CODEC_ID_PCM_S16BE, ETYPE_AUDIO_CODEC_PCM},
    {AV_CODEC_ID_PCM_U16LE, ETYPE_AUDIO_CODEC_PCM},
    {AV_CODEC_ID_PCM_U16BE, ETYPE_AUDIO_CODEC_PCM},
    {AV_CODEC_ID_PCM_S8, ETYPE_AUDIO_CODEC_PCM},
    {AV_CODEC_ID_PCM_U8, ETYPE_AUDIO_CODEC_PCM},
    {AV_CODEC_ID_PCM_MULAW, ETYPE_AUDIO_CODEC_PCM},
    {AV_CODEC_ID_PCM_ALAW, ETYPE_AUDIO_CODEC_PCM},
    {AV_CODEC_ID_PCM_DVD, ETYPE_AUDIO_CODEC_PCM},
    {AV_CODEC_ID_PCM_BLURAY, ETYPE_AUDIO_CODEC_PCM},
    {AV_CODEC_ID_ADPCM_IMA_WAV, ETYPE_AUDIO_CODEC_ADPCM},
    {AV_CODEC_ID_ADPCM_MS, ETYPE_AUDIO_CODEC_ADPCM},
    {AV_CODEC_ID_ADPCM_IMA_AMV, ETYPE_AUDIO_CODEC_ADPCM},
    {AV_CODEC_ID_VORBIS, ETYPE_AUDIO_CODEC_VORBIS},
    {AV_CODEC_ID_AMR_NB, ETYPE_AUDIO_CODEC_AMR},
    {AV_CODEC_ID_APE, ETYPE_AUDIO_CODEC_APE},
    {AV_CODEC_ID_FLAC, ETYPE_AUDIO_CODEC_FLAC},
};

// The IDs for plain text and for MOV text share a type. SRT and SUBRIP, like SSA and ASS, stay
// apart.
constexpr Mapped<SubtitleCodecType> kSubtitleCodecs[] = {
    {AV_CODEC_ID_DVD_SUBTITLE, ETYPE_SUBTITLE_CODEC_DVD},
    {AV_CODEC_ID_DVB_SUBTITLE, ETYPE_SUBTITLE_CODEC_DVB},
    {AV_CODEC_ID_TEXT, ETYPE_SUBTITLE_CODEC_TEXT},
    {AV_CODEC_ID_XSUB, ETYPE_SUBTITLE_CODEC_XSUB},
    {AV_CODEC_ID_SSA, ETYPE_SUBTITLE_CODEC_SSA},
    {AV_CODEC_ID_MOV_TEXT, ETYPE_SUBTITLE_CODEC_TEXT},
    {AV_CODEC_ID_HDMV_PGS_SUBTITLE, ETYPE_SUBTITLE_CODEC_PGS},
    {AV_CODEC_ID_DVB_TELETEXT, ETYPE_SUBTITLE_CODEC_TELETEXT},
    {AV_CODEC_ID_SRT, ETYPE_SUBTITLE_CODEC_SRT},
    {AV_CODEC_ID_MICRODVD, ETYPE_SUBTITLE_CODEC_MICRODVD},
    {AV_CODEC_ID_EIA_608, ETYPE_SUBTITLE_CODEC_EIA_608},
    {AV_CODEC_ID_JACOSUB, ETYPE_SUBTITLE_CODEC_JACOSUB},
    {AV_CODEC_ID_SAMI, ETYPE_SUBTITLE_CODEC_SAMI},
    {AV_CODEC_ID_REALTEXT, ETYPE_SUBTITLE_CODEC_REALTEXT},
    {AV_CODEC_ID_SUBVIEWER1, ETYPE_SUBTITLE_CODEC_SUBVIEWER1},
    {AV_CODEC_ID_SUBVIEWER, ETYPE_SUBTITLE_CODEC_SUBVIEWER},
    {AV_CODEC_ID_SUBRIP, ETYPE_SUBTITLE_CODEC_SUBRIP},
    {AV_CODEC_ID_WEBVTT, ETYPE_SUBTITLE_CODEC_WEBVTT},
    {AV_CODEC_ID_MPL2, ETYPE_SUBTITLE_CODEC_MPL2},
    {AV_CODEC_ID_VPLAYER, ETYPE_SUBTITLE_CODEC_VPLAYER},
    {AV_CODEC_ID_PJS, ETYPE_SUBTITLE_CODEC_PJS},
    {AV_CODEC_ID_ASS, ETYPE_SUBTITLE_CODEC_ASS},
};

// Serves both GetVideoCodecTypeByName and GetVideoCodecName, so a changed name alters what is
// accepted as well as what is shown. "video" stands for all video codecs together.
constexpr Named<VideoCodecType> kVideoNames[] = {
    {"mpeg12", ETYPE_VIDEO_CODEC_MPEG12},
    {"mpeg4", ETYPE_VIDEO_CODEC_MPEG4},
    {"msmpeg4v3", ETYPE_VIDEO_CODEC_MSMPEG4V3},
    {"h263", ETYPE_VIDEO_CODEC_H263},
    {"h264", ETYPE_VIDEO_CODEC_H264},
    {"vc1", ETYPE_VIDEO_CODEC_VC1},
    {"wmv3", ETYPE_VIDEO_CODEC_WMV3},
    {"rv", ETYPE_VIDEO_CODEC_RV},
    {"mjpg", ETYPE_VIDEO_CODEC_MJPG},
    {"vp8", ETYPE_VIDEO_CODEC_VP8},
    {"vp9", ETYPE_VIDEO_CODEC_VP9},
    {"h265", ETYPE_VIDEO_CODEC_H265},
    {"msmpeg4v1", ETYPE_VIDEO_CODEC_MSMPEG4V1},
    {"msmpeg4v2", ETYPE_VIDEO_CODEC_MSMPEG4V2},
    {"xvid", ETYPE_VIDEO_CODEC_XVID},
    {"divx", ETYPE_VIDEO_CODEC_DIVX},
    {"divx3", ETYPE_VIDEO_CODEC_DIVX3},
    {"s263", ETYPE_VIDEO_CODEC_S263},
    {"cavs", ETYPE_VIDEO_CODEC_CAVS},
    {"other", ETYPE_VIDEO_CODEC_OTHER},
    {"video", ETYPE_VIDEO_CODEC_ALL},
};

constexpr Named<AudioCodecType> kAudioNames[] = {
    {"aac", ETYPE_AUDIO_CODEC_AAC},       {"mp2", ETYPE_AUDIO_CODEC_MP2},
    {"mp3", ETYPE_AUDIO_CODEC_MP3},       {"ac3", ETYPE_AUDIO_CODEC_AC3},
    {"eac3", ETYPE_AUDIO_CODEC_EAC3},     {"dts", ETYPE_AUDIO_CODEC_DTS},
    {"cook", ETYPE_AUDIO_CODEC_COOK},     {"wma", ETYPE_AUDIO_CODEC_WMA},
    {"pcm", ETYPE_AUDIO_CODEC_PCM},       {"adpcm", ETYPE_AUDIO_CODEC_ADPCM},
    {"vorbis", ETYPE_AUDIO_CODEC_VORBIS}, {"amr", ETYPE_AUDIO_CODEC_AMR},
    {"ape", ETYPE_AUDIO_CODEC_APE},       {"flac", ETYPE_AUDIO_CODEC_FLAC},
    {"audio", ETYPE_AUDIO_CODEC_ALL},
};

// Far fewer rows than kSubtitleCodecs: a type such as PGS can come from an FFmpeg ID but has no
// name, and NameOf answers with its fallback text.
constexpr Named<SubtitleCodecType> kSubtitleNames[] = {
    {"ssa", ETYPE_SUBTITLE_CODEC_SSA},
    {"srt", ETYPE_SUBTITLE_CODEC_SRT},
    {"subrip", ETYPE_SUBTITLE_CODEC_SUBRIP},
    {"ass", ETYPE_SUBTITLE_CODEC_ASS},
};

constexpr Named<DecoderType> kDecoderNames[] = {
    {"soft", DECODER_TYPE_SOFT}, {"hw", DECODER_TYPE_HW}, {"any", DECODER_TYPE_ANY}};
constexpr Named<HalType> kHalNames[] = {{"osal", HAL_TYPE_OSAL}, {"file", HAL_TYPE_FILE}};
constexpr Named<MediaType> kMediaNames[] = {
    {"video", MEDIA_VIDEO}, {"audio", MEDIA_AUDIO}, {"subtitle", MEDIA_SUBTITLE}};
constexpr Named<int32_t> kSwitchNames[] = {{"disable", 0}, {"enable", 1}};
constexpr Named<SyncPolicy> kPolicyNames[] = {{"appeasement", POLICY_APPEASEMENT},
                                              {"aggressive", POLICY_AGGRESSIVE}};

// The decoder of one chip tells the kinds of MPEG-4 apart by these parts of the codec tag.
constexpr Named<VideoCodecType> kMpeg4Tags[] = {{"XVID", ETYPE_VIDEO_CODEC_XVID},
                                                {"div3", ETYPE_VIDEO_CODEC_DIVX3},
                                                {"divx", ETYPE_VIDEO_CODEC_DIVX},
                                                {"dx", ETYPE_VIDEO_CODEC_DIVX}};

// The array is taken by reference so that its size is deduced and the search covers the whole
// table. A miss is not logged: the caller just gets `unknown`.
template <class Type, size_t size>
Type ValueOf(const Named<Type> (&table)[size], std::string_view name, Type unknown) {
  const auto row = std::ranges::find_if(table, [name](const Named<Type>& candidate) {
    return EqualsIgnoringCase(candidate.name, name);
  });
  return row == std::end(table) ? unknown : row->value;
}

// The result is never null and points to a string constant, so it can go straight into a log line
// and must not be freed.
template <class Type, size_t size>
const char* NameOf(const Named<Type> (&table)[size], int32_t value) {
  const auto row = std::ranges::find(table, value, &Named<Type>::value);
  return row == std::end(table) ? "Not Support!" : row->name;
}

template <class Type, size_t size>
Type TypeOf(const Mapped<Type> (&table)[size], int32_t codecId, Type unknown,
            const char* note = "") {
  // The first row with this ID decides; a second row for the same ID would have no effect.
  const auto row = std::ranges::find(table, codecId, &Mapped<Type>::codecId);
  if (row != std::end(table)) return row->value;
  // Reached only by an ID without a row. The miss is reported through the check and the log before
  // the caller's default is returned.
  ZudCheck(false, "Should not be here.");
  // `note` follows the number directly, so it has to bring its own separator, as the one for video
  // does with its comma.
  ZudLogPrint(LOG_ERROR, kNoTag, "AVCodecID:%d%s", codecId, note);
  return unknown;
}

// Sorts out AV_CODEC_ID_NONE before the table search, where it would run into the failing check in
// TypeOf.
bool IsCodec(int32_t codecId) {
  if (codecId == AV_CODEC_ID_NONE) ZudLogPrint(LOG_ERROR, kNoTag, "Find AV_CODEC_ID_NONE Codec");
  return codecId != AV_CODEC_ID_NONE;
}

VideoCodecType Mpeg4Type(uint32_t codecTag) {
  // A tag of 0 carries no information, and on other chips the finer types are not used. In both
  // cases plain MPEG-4 is the answer.
  if (codecTag == 0 || GetChipType() != CHIP_MT868) return ETYPE_VIDEO_CODEC_MPEG4;
  char tag[AV_FOURCC_MAX_STRING_SIZE];
  // Writes the tag's four bytes as text, lowest byte first. Bytes that cannot be printed become
  // bracketed numbers, which is why the buffer is larger than five characters.
  av_fourcc_make_string(tag, codecTag);
  // A row fits if its text occurs anywhere in the tag, in upper or lower case. "DX50" thus
  // contains "dx" and becomes DIVX, while "DIV3" becomes DIVX3. A tag that fits no row stays plain
  // MPEG-4.
  for (const auto& row : kMpeg4Tags)
    if (strcasestr(tag, row.name)) return row.value;
  return ETYPE_VIDEO_CODEC_MPEG4;
}

}  // namespace

VideoCodecType ConvertFFMpegVideoCodec(int32_t codecId, uint32_t codecTag) {
  // Stays NONE only when there is no codec at all. An ID that is merely unknown becomes OTHER, so
  // callers can tell the two apart.
  VideoCodecType type = ETYPE_VIDEO_CODEC_NONE;
  if (IsCodec(codecId))
    type = TypeOf(kVideoCodecs, codecId, ETYPE_VIDEO_CODEC_OTHER,
                  ", we set it to ETYPE_VIDEO_CODEC_OTHER");
  // The tag matters for this one type only; for the rest it is ignored.
  if (type == ETYPE_VIDEO_CODEC_MPEG4) type = Mpeg4Type(codecTag);
  ZudLogPrint(LOG_DEBUG, kNoTag, "ConvertFFMpegVideoCodec, codecid(%d), type(%d)", codecId, type);
  return type;
}

AudioCodecType ConvertFFMpegAudioCodec(int32_t codecId) {
  if (!IsCodec(codecId)) return ETYPE_AUDIO_CODEC_NONE;
  // Unlike for video, an unknown ID gives the same NONE as a missing codec; only the log shows the
  // difference.
  return TypeOf(kAudioCodecs, codecId, ETYPE_AUDIO_CODEC_NONE);
}

SubtitleCodecType ConvertFFMpegSubtitleCodec(int32_t codecId) {
  // Has no step for AV_CODEC_ID_NONE: like any ID without a row it goes through the check in
  // TypeOf and comes back as NONE.
  return TypeOf(kSubtitleCodecs, codecId, ETYPE_SUBTITLE_CODEC_NONE);
}

VideoCodecType GetVideoCodecTypeByName(std::string_view name) {
  return ValueOf(kVideoNames, name, ETYPE_VIDEO_CODEC_NONE);
}

AudioCodecType GetAudioCodecTypeByName(std::string_view name) {
  return ValueOf(kAudioNames, name, ETYPE_AUDIO_CODEC_NONE);
}

// An unknown or empty name selects the software decoder, so a misspelt setting does not show as an
// error.
DecoderType GetDecoderTypeByName(std::string_view name) {
  return ValueOf(kDecoderNames, name, DECODER_TYPE_SOFT);
}

// A miss gives the file variant, so "osal" has to be spelt out to be chosen.
HalType GetHalTypeByName(std::string_view name) { return ValueOf(kHalNames, name, HAL_TYPE_FILE); }

MediaType GetMediaTypeByName(std::string_view name) {
  return ValueOf(kMediaNames, name, MEDIA_NONE);
}

// Everything but "disable" turns the switch on: "off", "0" and an empty name all give 1.
int32_t GetSwitchByName(std::string_view name) { return ValueOf(kSwitchNames, name, 1); }

// "aggressive" has to be asked for by name; all else gives the other policy.
SyncPolicy GetPolicyByName(std::string_view name) {
  return ValueOf(kPolicyNames, name, POLICY_APPEASEMENT);
}

// Takes a plain number, so a value outside the enum is allowed and gives the fallback text of
// NameOf.
const char* GetVideoCodecName(int32_t type) { return NameOf(kVideoNames, type); }
const char* GetAudioCodecName(int32_t type) { return NameOf(kAudioNames, type); }
const char* GetSubtitleCodecName(int32_t type) { return NameOf(kSubtitleNames, type); }
