/*
 * Turns the video and audio streams of an opened input into the descriptions that decoders are set
 * up from. FindMediaStreams walks the streams of one type, drops those whose parameters are
 * incomplete, and hands the rest to SetupVideo or SetupAudio. These ask the platform, build a
 * codec context and append a record to `tracks`. A record holds a bare pointer to its context,
 * which mContexts owns. When no sound passes, a second and looser search takes a stream whose
 * packets carry their own parameters.
 */
#include "media/streams/catalog/stream_catalog.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/display.h>
}

#include <algorithm>
#include <cmath>
#include <span>

#include "common/osal/saturated.h"
#include "common/osal/zud_log.h"
#include "media/rezav/base/codec_context.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/bitstream.h"
#include "media/rezav/utils/codec_tables.h"

namespace {
// Bitstream readers may fetch beyond the end of the extradata, so FFmpeg wants zeroed bytes after
// it.
constexpr size_t kExtradataPadding = 128;
// Unit types from the HEVC standard: the video parameter set, and the sequence parameter set that
// holds the picture size.
constexpr int32_t kHevcVps = 32;
constexpr int32_t kHevcSps = 33;

// What our demuxers tell of a Dolby stream, and what the decoder is told for it.
constexpr struct {
  int formatFlag;
  int codecFlag;
} kDolbyFlags[] = {{0x10000000, 0x20}, {0x20000000, 0x40}};

ByteSpan ExtradataOf(const AVStream* stream) {
  return SpanOf(stream->codecpar->extradata, stream->codecpar->extradata_size);
}

// A phone stores what it films as its sensor lies, and how it was held beside that.
int32_t RotationOf(const AVStream* stream) {
  constexpr int kQuarter = 90;
  size_t size = 0;
  const uint8_t* const matrix = av_stream_get_side_data(stream, AV_PKT_DATA_DISPLAYMATRIX, &size);
  // FFmpeg's display matrix is three by three, so a full one takes 36 bytes. A shorter block can't
  // be handed to av_display_rotation_get.
  if (!matrix || size < 9 * sizeof(int32_t)) return 0;
  const double anticlockwise = av_display_rotation_get(reinterpret_cast<const int32_t*>(matrix));
  // A matrix that can't be inverted gives NaN, for which lround has no defined result.
  if (std::isnan(anticlockwise)) return 0;
  // FFmpeg counts anticlockwise from -180 to 180, and the result here is clockwise. An angle of 90
  // gives -1 quarter, then (-1 + 4) % 4 = 3, so 270; an angle of -90 gives 90. Adding 4 keeps the
  // remainder from being negative.
  const int quarters = static_cast<int>(std::lround(-anticlockwise / kQuarter));
  return (quarters + 4) % 4 * kQuarter;
}

// Some tools store a film's cover as a track before its pictures. MP4 counts them; in Matroska the
// writer tells how long the track is.
bool IsStill(const AVStream* stream) {
  // The count is 0 where the container gives none, and only then does the tag below decide.
  if (stream->nb_frames > 0) return stream->nb_frames == 1;
  // The suffix flag also accepts keys that merely begin with this word, such as "DURATION-eng".
  const AVDictionaryEntry* const length =
      av_dict_get(stream->metadata, "DURATION", nullptr, AV_DICT_IGNORE_SUFFIX);
  // True for less than one second: "00:00:00.040000000" passes, "00:00:01.000000000" doesn't.
  // Without the tag the track counts as moving.
  return length && std::string_view(length->value).starts_with("00:00:00.");
}

// The attached-picture flag settles it at once. A track with a single picture is a cover only
// beside another video that moves, so a film that consists of one picture keeps its track.
bool IsCover(const AVFormatContext& film, const AVStream* stream) {
  if (stream->disposition & AV_DISPOSITION_ATTACHED_PIC) return true;
  const auto isMotion = [](const AVStream* other) {
    return other->codecpar->codec_type == AVMEDIA_TYPE_VIDEO &&
           !(other->disposition & AV_DISPOSITION_ATTACHED_PIC) && !IsStill(other);
  };
  return IsStill(stream) && std::ranges::any_of(std::span(film.streams, film.nb_streams), isMotion);
}

// Sound of which each packet tells a decoder all that it needs.
bool DescribesItself(AVCodecID codec) {
  switch (codec) {
    case AV_CODEC_ID_AAC:
    case AV_CODEC_ID_AAC_LATM:
    case AV_CODEC_ID_AC3:
    case AV_CODEC_ID_EAC3:
    case AV_CODEC_ID_DTS:
    case AV_CODEC_ID_MP1:
    case AV_CODEC_ID_MP2:
    case AV_CODEC_ID_MP3:
      return true;
    default:
      return false;
  }
}

// Some kinds of a codec are known by name only, such as xHE-AAC, for which the decoder of AAC won't
// open. What has no decoder here may still have a device.
bool IsRefusedByDecoder(const AVCodecContext& stream) {
  // The trial opens a copy, so the caller's context stays unopened. Without a decoder, or without
  // memory for the copy, nothing is tried and the stream isn't refused.
  const AVCodec* const decoder = avcodec_find_decoder(stream.codec_id);
  const sp<AVCodecContext> trial = decoder ? CopyCodecContext(stream) : nullptr;
  return trial && avcodec_open2(trial.get(), decoder, nullptr) < 0;
}

// The type is the six bits below the top bit of the first byte: 0x40 gives 32 and 0x42 gives 33. A
// unit with nothing after its two header bytes gives -1, which equals no type, so ReadHevcSize can
// skip the header of what it finds.
int32_t HevcType(ByteSpan unit) { return unit.size() > 2 ? (unit[0] >> 1) & 0x3F : -1; }
}  // namespace

sp<AVCodecContext> CodecContextOf(const AVStream* stream) {
  const sp<AVCodecContext> context = NewCodecContext();
  if (!context || avcodec_parameters_to_context(context.get(), stream->codecpar) < 0)
    return nullptr;
  // The codec parameters carry no time base, so the unit of the packets' timestamps has to be set
  // by hand.
  context->pkt_timebase = stream->time_base;
  return context;
}

// Two things are needed: a decoder in FFmpeg, and a subtitle type of the player that the codec
// converts to.
bool HasSubtitleDecoder(const AVStream& stream, const char* tag) {
  const AVCodecParameters& codec = *stream.codecpar;
  if (!avcodec_find_decoder(codec.codec_id)) {
    ZudLogPrint(LOG_WARNING, tag, "HasCodecParams, find decoder failed.");
    ZudLogPrint(LOG_WARNING, tag, "HasCodecParams Failed, Decoder(null), Codec(%p)",
                static_cast<const void*>(&codec));
    return false;
  }
  if (ConvertFFMpegSubtitleCodec(codec.codec_id) != ETYPE_SUBTITLE_CODEC_NONE) return true;
  ZudLogPrint(LOG_ERROR, tag, "Reject Format, stream:%d, media:%d", stream.index, MEDIA_SUBTITLE);
  return false;
}

StreamCatalog::StreamCatalog(ZudGeneralConfig* config, const char* tag)
    : mpConfig(config), mpEnv(Query<IConfigEnvContext>(config)), mTag(tag) {}

// Any type but MEDIA_VIDEO is handled as audio. The records and the returned indexes are in the
// order of the input's streams.
std::vector<int32_t> StreamCatalog::FindMediaStreams(AVFormatContext* input, MediaType type,
                                                     SMediaInfo& tracks) {
  const AVMediaType media = type == MEDIA_VIDEO ? AVMEDIA_TYPE_VIDEO : AVMEDIA_TYPE_AUDIO;
  AString rejected;
  std::vector<int32_t> found;
  for (AVStream* const stream : std::span(input->streams, input->nb_streams)) {
    const AVCodecID id = stream->codecpar->codec_id;
    if (stream->codecpar->codec_type != media) continue;
    const AString format =
        AString::format("%s:%s    ", av_get_media_type_string(media), avcodec_get_name(id));
    if (!HasCodecParams(stream)) {
      const AVCodec* const decoder = avcodec_find_decoder(id);
      ZudLogPrint(LOG_WARNING, mTag,
                  "HasCodecParams Failed, Type(%d), ID(%d), Decoder(%s), Codec(%p)", media, id,
                  decoder ? decoder->name : "null", static_cast<void*>(stream->codecpar));
      // Sound that fails here isn't noted as rejected, since FindAnnouncedSound may still take it.
      if (type == MEDIA_VIDEO) rejected.append(format);
      continue;
    }
    const int32_t result = SetupStreamCodecInfo(input, stream, tracks);
    if (result == ME_OK) {
      found.push_back(stream->index);
    } else if (result == ME_NO_MODULE) {
      ZudLogPrint(LOG_WARNING, mTag, "Meet unsupport format, stream:%d, media:%d.", stream->index,
                  media);
      rejected.append(format);
    } else {
      ZudLogPrint(LOG_WARNING, mTag, "Reject bad Format, stream:%d, media:%d", stream->index,
                  media);
    }
  }
  // This comes before the report, so sound found by the second search keeps the rejected formats
  // out of the statistics.
  if (found.empty() && type == MEDIA_AUDIO) found = FindAnnouncedSound(input, tracks);
  // Rejected formats are reported only if nothing of this type can be played; one good stream is
  // enough to drop them.
  if (found.empty() && !rejected.empty()) {
    ZudLogPrint(LOG_WARNING, mTag, "Record Invalid Prepared:%s", rejected.c_str());
    AppendStatisticString(mpConfig->GetStatisticsMessages(), "static prepared invalid", rejected);
  }
  return found;
}

std::vector<int32_t> StreamCatalog::FindAnnouncedSound(const AVFormatContext* input,
                                                       SMediaInfo& tracks) {
  const std::string_view format = input->iformat->name;
  // Other containers get no second chance. The prefix test also takes a format name with aliases
  // after "hls".
  if (format != "mpegts" && !format.starts_with("hls")) return {};
  for (const AVStream* const stream : std::span(input->streams, input->nb_streams)) {
    // HasCodecParams isn't asked here, so the record may have a sample rate or channel count of
    // zero. The first stream that can be set up ends the search.
    if (DescribesItself(stream->codecpar->codec_id) && SetupAudio(input, stream, tracks) == ME_OK)
      return {stream->index};
  }
  return {};
}

int32_t StreamCatalog::SetupStreamCodecInfo(AVFormatContext* input, AVStream* stream,
                                            SMediaInfo& tracks) {
  ZudLogPrint(LOG_DEBUG, mTag, "test each stream bitrate:%ld", stream->codecpar->bit_rate);
  return stream->codecpar->codec_type == AVMEDIA_TYPE_VIDEO ? SetupVideo(input, stream, tracks)
                                                            : SetupAudio(input, stream, tracks);
}

bool StreamCatalog::HasCodecParams(AVStream* stream) const {
  const AVCodecParameters& codec = *stream->codecpar;
  // HEVC is judged by its size alone, before the test for an FFmpeg decoder, so a missing decoder
  // doesn't rule it out here. An unknown width is looked for in the extradata, and ReadHevcSize
  // writes what it finds into the stream.
  if (codec.codec_id == AV_CODEC_ID_HEVC) return codec.width > 0 || ReadHevcSize(stream);
  if (codec.codec_id == AV_CODEC_ID_NONE || !avcodec_find_decoder(codec.codec_id)) {
    ZudLogPrint(LOG_WARNING, mTag, "HasCodecParams, find decoder failed. codec_id = %d",
                codec.codec_id);
    return false;
  }
  return codec.codec_type == AVMEDIA_TYPE_VIDEO ? codec.width > 0 : HasSoundParams(stream);
}

// How much has to be known depends on the codec. Rate and channels do for the first group, the
// default also asks for a sample format, and MPEG audio needs a frame size on top of that.
bool StreamCatalog::HasSoundParams(const AVStream* stream) const {
  const AVCodecParameters& codec = *stream->codecpar;
  const bool described = codec.sample_rate != 0 && codec.ch_layout.nb_channels != 0;
  switch (codec.codec_id) {
    case AV_CODEC_ID_AC3:
    case AV_CODEC_ID_EAC3:
    case AV_CODEC_ID_DTS:
    case AV_CODEC_ID_ATRAC3:  // a device that takes these as they are needs no description
      return described || mpEnv->QueryAudioDecoderType(ConvertFFMpegAudioCodec(codec.codec_id)) ==
                              DECODER_TYPE_HW;
    case AV_CODEC_ID_MP1:
    case AV_CODEC_ID_MP2:
    case AV_CODEC_ID_MP3:
      if (codec.frame_size == 0) return false;
      [[fallthrough]];
    default:
      return described && codec.format != AV_SAMPLE_FMT_NONE;
  }
}

bool StreamCatalog::ReadHevcSize(AVStream* stream) const {
  // Only extradata with start codes can be split below; the length-prefixed hvcC form ends here.
  if (!IsAnnexBStart(ExtradataOf(stream))) {
    ZudLogPrint(LOG_WARNING, mTag, "no 00 00 00 01 start prefix");
    return false;
  }
  const std::vector<ByteSpan> units = SplitAnnexB(ExtradataOf(stream));
  // Looks for a VPS with an SPS directly after it. Types 32, 33, 34 match at the first unit, while
  // 32, 34, 33 don't match. A match always has a successor, so vps[1] below exists and is the SPS.
  const auto vps = std::ranges::adjacent_find(units, [](ByteSpan first, ByteSpan second) {
    return HevcType(first) == kHevcVps && HevcType(second) == kHevcSps;
  });
  if (vps == units.end()) {
    ZudLogPrint(LOG_WARNING, mTag, "Can find sps data!");
    return false;
  }
  HevcSps sps;
  // The parser gets the unit without its two header bytes.
  ParseHevcSps(vps[1].subspan(2), &sps);
  if (sps.width <= 0 || sps.height <= 0) return false;
  // Written only when both sides are positive, so a failure leaves the stream's parameters as they
  // were. SetupVideo reads the size from here.
  stream->codecpar->width = sps.width;
  stream->codecpar->height = sps.height;
  return true;
}

// The copy is allocated through `tracks`, and `size` leaves out the padding: 40 bytes of extradata
// take 168 and report 40. With no extradata or no memory, neither output is touched.
void StreamCatalog::CopyExtradata(const AVStream* stream, SMediaInfo& tracks, uint8_t** data,
                                  int32_t* size) {
  const ByteSpan bytes = ExtradataOf(stream);
  if (bytes.empty()) return;
  *data = tracks.AllocExtra(bytes.size() + kExtradataPadding);
  if (!*data) return;
  // The copy returns the position after its last byte, which is where the zeros begin.
  std::fill_n(std::ranges::copy(bytes, *data).out, kExtradataPadding, 0);
  *size = bytes.size();
}

// Each refusal comes before the first push_back, so a rejected stream leaves nothing in mContexts
// or `tracks`.
int32_t StreamCatalog::SetupVideo(AVFormatContext* input, AVStream* stream, SMediaInfo& tracks) {
  AVCodecParameters& codec = *stream->codecpar;
  const VideoCodecType type = ConvertFFMpegVideoCodec(codec.codec_id, codec.codec_tag);
  // With this code FindMediaStreams only logs the stream; ME_NO_MODULE would also put it among the
  // rejected formats.
  if (type == ETYPE_VIDEO_CODEC_NONE) return ME_MALFORMED;
  if (!mpEnv->IsVideoDecodeSupported(type, codec.width, codec.height, codec.format, codec.profile,
                                     codec.level)) {
    ZudLogReport(
        LOG_ERROR, mTag,
        "We not support this video codec(%d %dx%d) with (fmt %d , profile %d, level %d) on "
        "this platform!",
        type, codec.width, codec.height, codec.format, codec.profile, codec.level);
    return ME_NO_MODULE;
  }
  // A cover gets the same answer as an unsupported codec, and so it's named in the statistics if
  // no video is found.
  if (IsCover(*input, stream)) return ME_NO_MODULE;

  // For many codecs only the container knows it, and where both do the container holds.
  codec.sample_aspect_ratio = av_guess_sample_aspect_ratio(input, stream, nullptr);
  // An unknown shape has a zero in it and would spoil any scaling, so square pixels are assumed.
  if (codec.sample_aspect_ratio.num == 0 || codec.sample_aspect_ratio.den == 0)
    codec.sample_aspect_ratio = {1, 1};
  // Has to follow the lines above, because the context copies the pixel shape from the parameters.
  const sp<AVCodecContext> context = CodecContextOf(stream);
  if (!context) return ME_NO_MEMORY;
  mContexts.push_back(context);
  // Unlike the pixel shape, an unknown rate isn't replaced: FFmpeg's 0/1 goes into the record.
  const AVRational rate = av_guess_frame_rate(input, stream, nullptr);
  VideoCodecInfo info{
      .width = codec.width,
      .height = codec.height,
      .codecType = type,
      .codecId = codec.codec_id,
      .frameRate = {rate.num, rate.den},
      .timeBase = {stream->time_base.num, stream->time_base.den},
      .sampleAspectRatio = {codec.sample_aspect_ratio.num, codec.sample_aspect_ratio.den},
      .rotation = RotationOf(stream),
      .profile = codec.profile,
      .level = codec.level,
      .colorPrimaries = codec.color_primaries,
      .colorTransfer = codec.color_trc,
      .colorSpace = codec.color_space,
      .colorRange = codec.color_range};
  // A bare pointer; the entry in mContexts keeps the context alive.
  info.streamContext = context.get();
  if (codec.codec_id == AV_CODEC_ID_H264 || codec.codec_id == AV_CODEC_ID_HEVC) {
    // Tells extradata with start codes from the length-prefixed avcC and hvcC forms. Other codecs
    // keep the field's default.
    info.annexB = IsAnnexBStart(ExtradataOf(stream));
    if (ExtradataOf(stream).empty())
      ZudLogPrint(LOG_WARNING, mTag, "warining !!! no sps and pps on h264/h265\n");
  }
  CopyExtradata(stream, tracks, &info.extradata, &info.extraSize);
  // Missing extradata is only logged, and the stream is still accepted, also when the copy
  // couldn't be allocated.
  if (!info.extradata)
    ZudLogPrint(LOG_INFO, mTag, "waring, no video extradata extradata_size:%d!",
                codec.extradata_size);
  tracks.video.push_back({.stream = stream->index, .codec = info});
  return ME_OK;
}

int32_t StreamCatalog::SetupAudio(const AVFormatContext* input, const AVStream* stream,
                                  SMediaInfo& tracks) {
  const AVCodecParameters& codec = *stream->codecpar;
  // Opus and others have no type of ours. That FFmpeg decodes them is enough.
  const AudioCodecType type = ConvertFFMpegAudioCodec(codec.codec_id);
  if (!mpEnv->IsAudioCodecSupported(type)) {
    ZudLogReport(LOG_ERROR, mTag, "We not support this audio codec(%d) on this platform!", type);
    return ME_NO_MODULE;
  }
  const sp<AVCodecContext> context = CodecContextOf(stream);
  if (!context) return ME_NO_MEMORY;
  // Tried before the context is stored, so a refused stream leaves nothing behind.
  if (IsRefusedByDecoder(*context)) return ME_NO_MODULE;
  mContexts.push_back(context);
  // The first flag found on the input wins, so at most one decoder flag is set. The record below
  // points to this same context and therefore carries the flag.
  for (const auto& [formatFlag, codecFlag] : kDolbyFlags) {
    if (!(input->flags & formatFlag)) continue;
    context->flags2 |= codecFlag;
    break;
  }

  // For a stream from FindAnnouncedSound these numbers may still be zero; its decoder learns them
  // from the packets.
  AudioCodecInfo info{.codecType = type,
                      .codecId = codec.codec_id,
                      .codecTag = kFFmpegCodecTag,
                      .channels = codec.ch_layout.nb_channels,
                      .sampleRate = codec.sample_rate,
                      .sampleFormat = codec.format,
                      .bitRate = Saturated(codec.bit_rate),
                      .bitsPerCodedSample = codec.bits_per_coded_sample,
                      .blockAlign = codec.block_align,
                      .profile = codec.profile,
                      .streamContext = context.get()};
  CopyExtradata(stream, tracks, &info.extradata, &info.extraSize);
  ZudLogPrint(LOG_INFO, mTag, "Audio sample_fmt:%d, extra size: %d", info.sampleFormat,
              info.extraSize);
  tracks.audio.push_back({.stream = stream->index, .codec = info});
  return ME_OK;
}
