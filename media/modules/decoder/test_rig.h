/*
 * Runs one decoder on packets held in memory. The sourcer demuxes the film in its constructor, so
 * its packet list and track description are complete before a decoder sees them. Start then
 * creates the decoder, joins it to both pipes and sends CMD_RUN; packets go in through Feed and
 * FeedEnd, and results come out through Take and TakeUntilEnd. The rig is also the owner that the
 * decoder and the pipes are given, and what is posted to it gathers in a list behind a lock.
 */
#pragma once

// For this folder's tests: one decoder between real pipes, with a film's packets before it.

#include <gtest/gtest.h>

#include <cstdint>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <mutex>

#include "common/osal/zud_log.h"
#include "media/modules/decoder/decoders.h"
#include "media/rezav/base/active_object.h"
#include "media/rezav/base/codec_context.h"
#include "media/rezav/config/config.h"
#include "media/rezav/module/sourcer.h"
#include "media/rezav/pipe/pipe.h"
#include "media/rezav/utils/bitstream.h"
#include "media/rezav/utils/codec_tables.h"
#include "tests/support/media_file.h"
#include "tests/support/shell.h"
#include "tests/support/wait_until.h"

// Describes one stream of a film and holds all its packets.
class FilmSourcer : public CModuleSourcer {
 public:
  FilmSourcer(ZudGeneralConfig* config, const std::filesystem::path& film, MediaType type)
      : CModuleSourcer({.config = config}) {
    DescribeModule("FFMpeg test sourcer", KIND_SOURCER, {{type, 1}});
    AVFormatContext* input = nullptr;
    if (avformat_open_input(&input, film.c_str(), nullptr, nullptr) < 0)
      throw std::runtime_error("cannot open " + film.string());
    avformat_find_stream_info(input, nullptr);
    // Only the first stream is described, yet the loop below wraps every packet it reads, so the
    // film must hold a single stream.
    AVStream* const stream = input->streams[0];
    avcodec_parameters_to_context(context.get(), stream->codecpar);
    // avcodec_parameters_to_context carries no time base over, so the unit of the packets' stamps
    // is set by hand.
    context->pkt_timebase = stream->time_base;
    SetTrackTimeBase(stream->time_base.num, stream->time_base.den, type, 0);
    SetCurIdentity(0, type);
    type == MEDIA_VIDEO ? DescribeVideo(av_guess_frame_rate(input, stream, nullptr))
                        : DescribeAudio();
    // Each read gets a new packet, because the records already stored go on using the earlier
    // ones.
    for (sp<AVPacket> packet; av_read_frame(input, (packet = NewPacket()).get()) >= 0;)
      packets.push_back(Wrap(packet, type));
    avformat_close_input(&input);
  }

  int32_t QueryModuleInfo(AMessage* query) override {
    // A fixed rate that differs from the 0 CVideoDecoder puts in beforehand, so a test can tell
    // that the sourcer was really asked.
    query->setInt64("current bit rate", 4711);
    return ME_OK;
  }

  // The track description holds raw pointers to this context and to its extradata, so it must live
  // as long as the description is used.
  const sp<AVCodecContext> context = NewCodecContext();
  std::vector<CGBuffer> packets;

 private:
  void DescribeVideo(AVRational rate) {
    GetMediaInfo()->video.push_back(
        {.stream = 0,
         .codec = {.width = context->width,
                   .height = context->height,
                   .codecType = ConvertFFMpegVideoCodec(context->codec_id, context->codec_tag),
                   .codecId = context->codec_id,
                   .extradata = context->extradata,
                   .extraSize = context->extradata_size,
                   .annexB = IsAnnexBStart(SpanOf(context->extradata, context->extradata_size)),
                   .frameRate = {rate.num, rate.den},
                   .streamContext = context.get()}});
  }

  void DescribeAudio() {
    GetMediaInfo()->audio.push_back(
        {.stream = 0,
         .codec = {.codecType = ConvertFFMpegAudioCodec(context->codec_id),
                   .codecId = context->codec_id,
                   .codecTag = kFFmpegCodecTag,
                   .streamContext = context.get()}});
  }

  CGBuffer Wrap(const sp<AVPacket>& packet, MediaType type) const {
    CGBuffer buffer;
    buffer.SetBufferType(ETYPE_BUFFER_DATA);
    buffer.SetMediaType(type);
    buffer.SetContent(packet);
    // A packet without a pts has AV_NOPTS_VALUE, the smallest int64, so the test for a negative
    // number catches it too and the dts steps in.
    buffer.pts = ConvertTimestamp(packet->pts < 0 ? packet->dts : packet->pts, 0);
    if (packet->flags & AV_PKT_FLAG_KEY) buffer.flags = EFLAG_KEY_FRAME;
    return buffer;
  }
};

// Stands in for the filter too, and notes the decoder's messages.
class DecoderRig : public virtual CObject, public IEngineMsgSink {
 public:
  // Each new rig sets dropComponent to 1 again, so a test that wants another value must change it
  // after this constructor.
  DecoderRig(const support::MediaOptions& options)
      : film(support::mediaFile(options)),
        type(options.video.empty() ? MEDIA_AUDIO : MEDIA_VIDEO),
        sourcer(std::make_shared<FilmSourcer>(config.get(), film, type)) {
    // A busy machine must not make the decoder skip pictures.
    ZudLogChangeConfig([](ZudLogConfig& log) { log.dropComponent = 1; });
  }

  ~DecoderRig() override {
    // Without a decoder Start got no further, and there are no pipes to take apart.
    if (!decoder) return;
    if (!Query<IActiveObject>(decoder.get())->IsForceStopped()) Send(SCmd(CMD_MODULE_STOP));
    input->DisconnectDownstream();
    output->DisconnectUpstream();
    input->ClearPipe();
    output->ClearPipe();
    // Members are destroyed in reverse order, pipes before decoder, so the decoder is let go here
    // while both pipes still exist.
    decoder = nullptr;
  }

  void* QueryInterface(const InterfaceId& id) override { return Answer<IEngineMsgSink>(this, id); }
  // The delay is ignored: a posted message is noted at once on the calling thread.
  int32_t PostMsg(SMsg msg, int64_t) override { return MsgProc(msg); }
  int32_t SendMsg(SMsg msg) override { return MsgProc(msg); }
  int32_t MsgProc(SMsg& msg) override {
    const std::scoped_lock lock(mLock);
    mMessages.push_back(msg);
    return ME_OK;
  }

  // Filters a copy, so the lock is held only while copying and the result no longer changes when
  // more messages come.
  std::vector<SMsg> Messages(int32_t code) const {
    const std::scoped_lock lock(mLock);
    std::vector<SMsg> found = mMessages;
    std::erase_if(found, [code](const SMsg& msg) { return msg.code != code; });
    return found;
  }
  std::vector<int32_t> InfoCodes() const {
    std::vector<int32_t> codes;
    for (const SMsg& msg : Messages(MSG_DATASOURCE_INFO))
      msg.param.findInt32("info_code", &codes.emplace_back());
    return codes;
  }

  ModuleRequest Request() {
    return {.owner = this, .config = config.get(), .upstream = sourcer, .mediaType = type};
  }

  [[nodiscard]] bool Start(const SModuleRegEntry& entry) {
    decoder = entry.Create(Request());
    if (!decoder) return false;
    auto* ends = Query<CPipeAble>(decoder.get());
    // With 1000 places a test can queue a whole film before it takes the first frame, as Decode
    // does. The output gets only the number that the decoder's spec names, so it fills up when
    // nobody takes from it.
    input = CPipe::CreateModulePipe(this, "packets", 1000);
    output = CPipe::CreateModulePipe(this, "frames", decoder->GetModuleSpec()->outputs.at(type));
    input->SetMediaType(type);
    output->SetMediaType(type);
    input->ConnectDownstream(ends);
    input->SetListenerMainQ(ends->GetMainQueue());
    output->ConnectUpstream(ends);
    return Send(SCmd(CMD_RUN)) == ME_OK;
  }

  int32_t Send(SCmd cmd) { return decoder->SendModuleCmd(std::move(cmd), true); }
  void Feed(std::span<const CGBuffer> buffers) {
    for (const CGBuffer& buffer : buffers) input->PostToPipe(buffer, true);
  }
  void FeedEnd(int32_t endCode = 0) {
    CGBuffer end;
    end.SetBufferType(ETYPE_BUFFER_EOS);
    end.parameter = endCode;
    input->PostToPipe(end, true);
  }

  // An empty record when none comes.
  CGBuffer Take() {
    PipeRecord record;
    if (!support::waitUntil([&] { return output->GetBuffer(record) == ME_OK; })) return {};
    output->ReleaseBuffer(record);
    return std::get<CGBuffer>(record);
  }
  // Whatever is not data ends the loop. If Take gave up waiting, the check below fails the test,
  // but the frames so far are still returned.
  std::vector<CGBuffer> TakeUntilEnd() {
    std::vector<CGBuffer> frames;
    while ((last = Take()).GetBufferType() == ETYPE_BUFFER_DATA) frames.push_back(last);
    EXPECT_EQ(last.GetBufferType(), ETYPE_BUFFER_EOS);
    return frames;
  }
  std::vector<CGBuffer> Decode(std::span<const CGBuffer> buffers) {
    Feed(buffers);
    FeedEnd();
    return TakeUntilEnd();
  }

  // In the order in which the engine does it.
  void FlushForSeek() {
    Send(SCmd(CMD_MODULE_PAUSE));
    Send(SCmd(CMD_FLUSH));
    // Packets queued before the seek must be gone before the decoder resumes. The output is not
    // cleared here, so the tests see whether the decoder itself removes its old frames.
    input->ClearPipe();
    Send(SCmd(CMD_RESET));
    Send(SCmd(CMD_MODULE_RESUME));
  }

  // What the ffmpeg program decodes from the film, in the given raw format.
  std::string Reference(const std::string& format) const {
    // The closing dash sends the raw bytes to standard output, and -nostdin keeps the program from
    // reading the test's own input.
    return support::runShell("ffmpeg -v error -nostdin -i '" + film.string() + "' " + format +
                             " -");
  }

  // The order of these members matters: the sourcer is built from film, type and config and must
  // come after them.
  const std::filesystem::path film;
  const MediaType type;
  const Owned<ZudGeneralConfig> config = ZudGeneralConfig::Create({});
  IConfigEnvContext* const env = Query<IConfigEnvContext>(config.get());
  const sp<FilmSourcer> sourcer;
  Owned<IModule> decoder;
  sp<CPipe> input;
  sp<CPipe> output;
  CGBuffer last;  // what ended TakeUntilEnd

 private:
  mutable std::mutex mLock;
  std::vector<SMsg> mMessages;
};

// A packet of the same time that no decoder understands.
inline CGBuffer Damaged(CGBuffer buffer) {
  // The copy keeps its stamp and flags but gets a packet of its own, so the source's packet stays
  // intact. Read as a four-byte length, its first bytes give 0x7f7f7f7f, far more than the 32
  // there are.
  const sp<AVPacket> packet = NewPacket();
  av_new_packet(packet.get(), 32);
  memset(packet->data, 0x7f, packet->size);
  buffer.SetContent(packet);
  return buffer;
}
