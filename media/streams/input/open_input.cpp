// From a URL to a context with a demuxer: the bytes, their format, its header.

#include <utility>

#include "common/osal/clock_time.h"
#include "common/osal/osal.h"
#include "media/streams/input/dictionary.h"
#include "media/streams/input/download_wrapper.h"
#include "media/streams/input/extend_utils.h"
#include "media/streams/input/format_probe.h"
#include "media/streams/input/input_driver.h"

namespace streams {
namespace {

// Stores the time of failed steps too. The counter is written after the step, so it must outlive
// it. Those in HlxFFmpegData do, even where FFmpeg frees the context.
template <class Step>
int Timed(int64_t* milliseconds, Step step) {
  const int64_t start = SteadyMs();
  const int result = step();
  *milliseconds = SteadyMs() - start;
  return result;
}

// For the further files that one of FFmpeg's demuxers asks for.
int OpenFurther(AVFormatContext* context, AVIOContext** io, const char* url, int /*flags*/,
                AVDictionary** options) {
  const CThread::NoExit calledFromC;
  const HlxFFmpegData* const extra = ZudFormatContextGetExtra(context);
  if (extra && extra->isAlone) return AVERROR(EPERM);
  // A further file inherits the limits of the bytes that name it. Where those are unknown, the
  // strictest origin applies.
  const Origin origin = extra && extra->bytes ? extra->bytes->origin() : Origin::kNetwork;
  std::unique_ptr<ByteStream> bytes;
  const int result = OpenByteStream({url, context->interrupt_callback, options, origin}, &bytes);
  // From here the AVIOContext stands for the stream's ownership, until CloseFurther finds the
  // ByteStream behind it and deletes it.
  if (result >= 0) *io = bytes.release()->io();
  return result;
}

// Some demuxers open by themselves what they close through here.
int CloseFurther(AVFormatContext*, AVIOContext* io) {
  const CThread::NoExit calledFromC;
  const std::unique_ptr<ByteStream> ours(ByteStream::Of(io));
  return ours ? 0 : avio_close(io);
}

// Owns the context from construction until Finish hands it back. One of the init functions runs
// first, and its result goes into Finish. The context must already have its HlxFFmpegData.
class Opener {
 public:
  Opener(AVFormatContext* context, const char* url, const AVInputFormat* format,
         AVDictionary** options, int32_t* phaseCode)
      : mContext(context),
        mExtra(*ZudFormatContextGetExtra(context)),
        mUrl(url),
        mFormat(format),
        mOptions(options),
        mGivenOptions(options ? *options : nullptr),
        mPhaseCode(phaseCode) {}

  // Finds the bytes and their format.
  int init_input_ext(int32_t hint) {
    // Bytes that the caller supplied are probed without a phase code, so a failure here leaves the
    // caller's value as it was.
    if (mExtra.bytes) return Probe(hint, nullptr);
    // With a `pb` from the caller, or a format that opens its input itself, `bytes` stays null,
    // and ReadHeader goes straight to FFmpeg.
    if (mContext->pb || NeedsNoFile()) return 0;
    const OpenRequest request{mUrl, mContext->interrupt_callback, mOptions, Origin::kProgram,
                              mPhaseCode};
    const int result =
        Timed(&mExtra.avioOpenTime, [&] { return OpenByteStream(request, &mExtra.bytes); });
    if (result < 0) return result;
    return Timed(&mExtra.probeTime, [&] { return Probe(hint, mPhaseCode); });
  }
  int init_input_slice() { return init_input_ext(mExtra.containerHint); }

  // Fills the slot, or clears it when this or the step before has failed.
  int Finish(int found, AVFormatContext** slot) {
    const int result = found < 0 ? found : ReadHeader();
    // An earlier failure has stored its own phase, such as 11015 for the probe, which must not be
    // overwritten.
    if (found >= 0 && result < 0 && mPhaseCode) *mPhaseCode = PHASE_READ_HEADER;
    *slot = result < 0 ? nullptr : mContext.release();
    return result;
  }

 private:
  bool NeedsNoFile() {
    if (mFormat) return mFormat->flags & AVFMT_NOFILE;
    const AVProbeData name{mUrl, nullptr, 0, nullptr};
    int score = AVPROBE_SCORE_RETRY;
    // With 0 for "not opened", FFmpeg considers just the formats that need no file, judging by the
    // name alone.
    mFormat = av_probe_input_format2(&name, 0, &score);
    return mFormat != nullptr;
  }

  int Probe(int32_t hint, int32_t* phaseCode) {
    // A format given by the caller wins, then one that the hint leads to. Reading and comparing
    // all candidates comes last.
    if (!mFormat) mFormat = ProbeHinted(*mExtra.bytes, mUrl, hint);
    if (mFormat) return 0;
    return av_probe_input_buffer_ext(*mExtra.bytes, mUrl, mContext->format_probesize,
                                     Candidates::kAll, &mFormat, phaseCode);
  }

  int ReadHeader() {
    if (!mExtra.bytes) return OpenStock();
    mContext->pb = mExtra.bytes->io();
    // A driver's context never passes through avformat_open_input, which would set this. Without
    // it, avformat_close_input would close the `pb` that belongs to `bytes`.
    mContext->flags |= AVFMT_FLAG_CUSTOM_IO;
    if (mFormat == WrapperFormat()) {
      // May replace the format, so it has to come before the search for a driver.
      if (const int error = mv_read_header(*mContext, mUrl, &mFormat)) return error;
    }
    if (const InputDriverRow* const row = FindInputDriver(mFormat)) {
      if (mExtra.isAlone) return AVERROR_INVALIDDATA;
      return Timed(&mExtra.readHeaderTime, [&] { return OpenDriver(*row); });
    }
    ConfineStock();
    if (mFormat && mFormat->name == std::string_view("mpegts")) mExtra.bytes->RenumberTracks();
    return OpenStock();
  }

  // Fills in what avformat_open_input would have set. The driver is stored before it opens, so
  // that after a failure ZudFormatContextFree still destroys it ahead of the context.
  int OpenDriver(const InputDriverRow& row) {
    mContext->iformat = row.format;
    mContext->url = av_strdup(mUrl);
    if (!mContext->url) return AVERROR(ENOMEM);
    mContext->start_time = mContext->duration = AV_NOPTS_VALUE;
    mExtra.driver = row.create(*mContext);
    return mExtra.driver->Open(*mGivenOptions.slot());
  }

  // Bytes of our own bring no limits on what the demuxer may open besides.
  void ConfineStock() {
    // A whitelist that the caller has set stays in force.
    if (!mContext->protocol_whitelist)
      mContext->protocol_whitelist =
          av_strdup(mExtra.isAlone ? "" : ProtocolWhitelist(mExtra.bytes->origin()));
    if (mExtra.refusesFurtherFiles) return;
    mContext->io_open = OpenFurther;
    mContext->io_close2 = CloseFurther;
  }

  int OpenStock() {
    // FFmpeg frees the context when opening fails and sets the pointer to null. Had `mContext`
    // kept it, it would be freed twice.
    AVFormatContext* context = mContext.release();
    const int result = Timed(&mExtra.readHeaderTime, [&] {
      return avformat_open_input(&context, mUrl, mFormat, mOptions);
    });
    mContext.reset(context);
    if (result >= 0) return result;
    if (mExtra.wrapperFormat) av_log(nullptr, AV_LOG_ERROR, "mv_read_header failed");
    mOrphan.reset(&mExtra);  // FFmpeg has freed the rest
    return result;
  }

  FormatContextPtr mContext;
  HlxFFmpegData& mExtra;
  // Set when FFmpeg has freed the context but not its `opaque`. `mContext` is null by then, so the
  // data has one owner.
  std::unique_ptr<HlxFFmpegData> mOrphan;
  const char* const mUrl;
  const AVInputFormat* mFormat;
  AVDictionary** const mOptions;
  Dictionary mGivenOptions;  // with those that the protocol takes: a driver opens more URLs
  int32_t* const mPhaseCode;
};
}  // namespace

int avformat_open_input_ext(AVFormatContext** context, const char* url, const AVInputFormat* format,
                            AVDictionary** options, int32_t* phaseErrorCode) {
  // The slot is empty while the opener works, and Finish fills it again on success.
  Opener opener(std::exchange(*context, nullptr), url, format, options, phaseErrorCode);
  return opener.Finish(opener.init_input_ext(CONTAINER_HINT_NONE), context);
}

// Differs from the function above in heeding the `containerHint` of the context and in reporting
// no phase.
int avformat_open_input_slice(AVFormatContext** context, const char* url,
                              const AVInputFormat* format, AVDictionary** options) {
  Opener opener(std::exchange(*context, nullptr), url, format, options, nullptr);
  return opener.Finish(opener.init_input_slice(), context);
}

}  // namespace streams
