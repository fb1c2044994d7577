/*
 * Recognises a wrapped download by its mark and finds the media format inside. Reading the header
 * means peeking at its fixed fields, taking the header's length from them, moving the stream's
 * start behind it and probing what then comes first. The result goes to the caller and into the
 * context's side block.
 */
#include "media/streams/input/download_wrapper.h"

#include "common/osal/download_header.h"
#include "media/streams/input/format_probe.h"
#include "media/streams/input/input_driver.h"
#include "media/streams/input/media_input.h"

namespace streams {
namespace {
int Failed(AVFormatContext& context, int error) {
  av_log(&context, AV_LOG_ERROR, "mv_read_header failed");
  return error;
}
}  // namespace

const AVInputFormat* WrapperFormat() {
  static const AVInputFormat format = [] {
    AVInputFormat named = NamedFormat("mv", "MIRVO (MV DownLoad Video)");
    named.extensions = "mv";
    return named;
  }();
  return &format;
}

int mv_probe(std::string_view head) {
  av_log(nullptr, AV_LOG_TRACE, "mv_probe: enter");
  if (head.size() >= 2) av_log(nullptr, AV_LOG_TRACE, "mv_probe: %c %c", head[0], head[1]);
  return head.starts_with(kDownloadMark) ? AVPROBE_SCORE_MAX : 0;
}

int mv_read_header(AVFormatContext& context, const char* url, const AVInputFormat** inner) {
  HlxFFmpegData& extra = *ZudFormatContextGetExtra(&context);
  ByteStream& bytes = *extra.bytes;
  // An input that ends before the fields are complete fails here too, since Peek then gives
  // AVERROR_EOF. So first() below has all the bytes it needs.
  if (bytes.Peek(kDownloadFieldsSize) < 0) return Failed(context, AVERROR_INVALIDDATA);
  const std::optional<uint8_t> length =
      DownloadHeaderLength(bytes.head().first<kDownloadFieldsSize>());
  if (!length) return Failed(context, AVERROR_INVALIDDATA);
  if (*length == 0) return Failed(context, -1);

  av_log(&context, AV_LOG_DEBUG, "mv_read_header offset %d", *length);
  // Stored before the probe, so both values are there even when no inner format is found.
  extra.wrapperFormat = WrapperFormat();
  extra.wrapperHeaderLength = *length;
  // Must come before the probe, which would otherwise judge the header's bytes.
  bytes.SetStartOffset(*length);
  const int result = av_probe_input_buffer_ext(bytes, url, context.format_probesize,
                                               Candidates::kStockOnly, inner, nullptr);
  if (const auto head = bytes.head(); head.size() >= 3)
    av_log(&context, AV_LOG_DEBUG, "mv_real_prob %c %c %c", head[0], head[1], head[2]);
  if (result == AVERROR_INVALIDDATA) {
    av_log(&context, AV_LOG_ERROR, "mv_read_header invalid context 2");
    return -1;
  }
  // Other errors keep their value, kUnplayableDownload among them when the inner file begins
  // "QMV".
  if (result < 0) return Failed(context, result);
  extra.innerFormat = *inner;
  return 0;
}

}  // namespace streams
