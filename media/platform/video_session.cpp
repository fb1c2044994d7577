/*
 * Decodes pictures with libavcodec behind a session interface. A format description carries either
 * parameter sets or a whole stream context, and that choice decides how the codec context is made
 * and whether a unit's lengths are turned into start codes. Each unit is copied into a packet and
 * decoded; the frames that come out are converted to pixel buffers and handed to the callback
 * within the same call. An invalidated session has no codec, which decoding, draining and flushing
 * check first.
 */
#include "media/platform/video_session.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/intreadwrite.h>
}

#include <algorithm>

#include "media/rezav/base/codec_context.h"

namespace {

constexpr uint8_t kStartCode[AccessUnit::kLengthSize] = {0, 0, 0, 1};

void Append(std::vector<uint8_t>& bytes, std::span<const uint8_t> more) {
  std::ranges::copy(more, std::back_inserter(bytes));
}

// In place. False when a length reaches beyond the end.
bool LengthsToStartCodes(std::span<uint8_t> units) {
  while (units.size() >= AccessUnit::kLengthSize) {
    const uint32_t length = AV_RB32(units.data());
    // The length is read before this overwrites it; both take four bytes, so nothing has to move.
    // 00 00 00 05 and five bytes become 00 00 00 01 and the same five, and the next length is
    // looked for at byte 9.
    std::ranges::copy(kStartCode, units.begin());
    units = units.subspan(AccessUnit::kLengthSize);
    if (length > units.size()) return false;
    units = units.subspan(length);
  }
  // One to three bytes left over at the end are tolerated and stay as they are.
  return true;
}

}  // namespace

std::optional<VideoFormatDescription> VideoFormatDescription::CreateFromH264ParameterSets(Set sps,
                                                                                          Set pps) {
  return Create(AV_CODEC_ID_H264, {sps}, pps);
}

std::optional<VideoFormatDescription> VideoFormatDescription::CreateFromHEVCParameterSets(Set vps,
                                                                                          Set sps,
                                                                                          Set pps) {
  return Create(AV_CODEC_ID_HEVC, {vps, sps}, pps);
}

VideoFormatDescription VideoFormatDescription::CreateFromStream(sp<const AVCodecContext> stream) {
  VideoFormatDescription format;
  // The codec is read before the pointer is moved away below.
  format.mCodecId = stream->codec_id;
  format.mStream = std::move(stream);
  return format;
}

std::optional<VideoFormatDescription> VideoFormatDescription::Create(
    int32_t codecId, std::initializer_list<Set> sequence, Set pps) {
  if (pps.empty() || std::ranges::any_of(sequence, &Set::empty)) return std::nullopt;
  VideoFormatDescription format;
  format.mCodecId = codecId;
  for (const Set set : sequence) {
    Append(format.mSequenceSets, kStartCode);
    Append(format.mSequenceSets, set);
  }
  Append(format.mPictureSet, kStartCode);
  Append(format.mPictureSet, pps);
  return format;
}

sp<AVCodecContext> DecompressionSession::MakeContext(const VideoFormatDescription& format) {
  if (format.mStream) return CopyCodecContext(*format.mStream);
  std::vector<uint8_t> sets = format.mSequenceSets;
  // The picture set goes last, since a PPS refers to an SPS that the decoder should know by then.
  Append(sets, format.mPictureSet);
  sp<AVCodecContext> codec = NewCodecContext();
  return codec && SetExtradata(*codec, sets) ? codec : nullptr;
}

int32_t DecompressionSession::Create(const VideoFormatDescription& format, int32_t threads,
                                     OutputCallback output,
                                     std::unique_ptr<DecompressionSession>* session) {
  const AVCodec* const decoder = avcodec_find_decoder(static_cast<AVCodecID>(format.mCodecId));
  if (!decoder) return VIDEO_SESSION_NO_DECODER;
  sp<AVCodecContext> codec = MakeContext(format);
  if (!codec) return VIDEO_SESSION_NO_MEMORY;
  // This has to be set before the codec is opened, which is when the threads are made.
  codec->thread_count = threads;
  if (avcodec_open2(codec.get(), decoder, nullptr) < 0) return VIDEO_SESSION_BAD_PARAMETER;
  session->reset(new DecompressionSession(format, std::move(output), std::move(codec)));
  return VIDEO_SESSION_OK;
}

DecompressionSession::DecompressionSession(VideoFormatDescription format, OutputCallback output,
                                           sp<AVCodecContext> codec)
    : mFormat(std::move(format)), mOutput(std::move(output)), mCodec(std::move(codec)) {}

bool DecompressionSession::CanAcceptFormatDescription(const VideoFormatDescription& format) const {
  // A changed PPS alone doesn't call for a new session: only the codec and the sequence sets are
  // compared.
  return mCodec && format.mCodecId == mFormat.mCodecId &&
         format.mSequenceSets == mFormat.mSequenceSets;
}

int32_t DecompressionSession::DecodeFrame(const AccessUnit& unit) {
  if (!mCodec) return VIDEO_SESSION_INVALID;
  if (unit.data.empty() || unit.data.size() > INT32_MAX) return VIDEO_SESSION_BAD_PARAMETER;
  const sp<AVPacket> packet = NewPacket();
  // This also allocates the padding that libavcodec needs behind the data. Working on a copy
  // leaves the lent bytes untouched when the lengths are overwritten.
  if (av_new_packet(packet.get(), static_cast<int>(unit.data.size())) < 0)
    return VIDEO_SESSION_NO_MEMORY;
  std::ranges::copy(unit.data, packet->data);
  packet->pts = unit.pts;
  if (!unit.isShown) packet->flags |= AV_PKT_FLAG_DISCARD;
  if (!mFormat.mStream && !LengthsToStartCodes({packet->data, unit.data.size()}))
    return VIDEO_SESSION_BAD_DATA;
  if (mFormat.mStream && !unit.extradata.empty()) {
    uint8_t* const extradata =
        av_packet_new_side_data(packet.get(), AV_PKT_DATA_NEW_EXTRADATA, unit.extradata.size());
    if (!extradata) return VIDEO_SESSION_NO_MEMORY;
    std::ranges::copy(unit.extradata, extradata);
  }

  std::vector<sp<AVFrame>> frames;
  const int error = DecodePacket(*mCodec, *packet, frames);
  // Frames that came out before an error are still delivered, so the callback can have run with
  // success although this call answers VIDEO_SESSION_BAD_DATA.
  for (const sp<AVFrame>& frame : frames) Deliver(*frame);
  return error < 0 ? VIDEO_SESSION_BAD_DATA : VIDEO_SESSION_OK;
}

void DecompressionSession::Deliver(const AVFrame& frame) {
  sp<PixelBuffer> picture = PixelBuffer::Create(frame.width, frame.height);
  if (!picture) return mOutput(VIDEO_SESSION_NO_MEMORY, nullptr, frame.pts);
  if (!mFiller.Fill(*picture, frame)) return mOutput(VIDEO_SESSION_BAD_DATA, nullptr, frame.pts);
  mOutput(VIDEO_SESSION_OK, std::move(picture), frame.pts);
}

void DecompressionSession::drain() {
  if (!mCodec) return;
  for (const sp<AVFrame> frame = NewFrame(); DrainFrame(*mCodec, *frame) >= 0;) Deliver(*frame);
  // Once drained, the decoder takes no new packets until its buffers are flushed.
  flush();
}

void DecompressionSession::flush() {
  if (mCodec) avcodec_flush_buffers(mCodec.get());
}

void DecompressionSession::Invalidate() {
  // Held-back pictures reach the callback here, and so from the destructor too: what the callback
  // uses must outlive the session.
  drain();
  mCodec = nullptr;
}
