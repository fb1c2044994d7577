/*
 * Decides from an input's first bytes which demuxer fits it. The main search peeks at a growing
 * head, asks the wrapper and the drivers first and FFmpeg second, and stops at the first guess
 * that is strong enough. A hinted format is instead checked once, against a small head.
 */
#include "media/streams/input/format_probe.h"

#include <algorithm>

#include "common/osal/ascii_text.h"
#include "media/streams/input/download_wrapper.h"
#include "media/streams/input/input_driver.h"
#include "media/streams/input/media_input.h"

namespace streams {
namespace {
constexpr int kSmallestProbe = 2048;
constexpr int kLargestProbe = 1 << 20;
constexpr size_t kHintProbe = 128;
constexpr int kHintScore = 50;

std::string_view HeadText(const ByteStream& bytes) {
  return {reinterpret_cast<const char*>(bytes.head().data()), bytes.head().size()};
}

const AVInputFormat* ProbeOurs(std::string_view head) {
  return mv_probe(head) > 0 ? WrapperFormat() : ProbeInputDrivers(head);
}

void LogFound(const AVInputFormat& format, int size, int score) {
  if (score > AVPROBE_SCORE_RETRY) {
    av_log(nullptr, AV_LOG_DEBUG, "Format %s probed with size=%d and score=%d\n", format.name, size,
           score);
  } else {
    av_log(nullptr, AV_LOG_WARNING,
           "Format %s detected only with low score of %d, misdetection possible!\n", format.name,
           score);
  }
}

int Failed(int32_t* phaseCode, PhaseCode phase, int error) {
  if (phaseCode) *phaseCode = phase;
  return error;
}
}  // namespace

const AVInputFormat* ProbeHead(const ByteStream& bytes, const char* url, int* score) {
  // FFmpeg's probes may read past the end of the data, so AVPROBE_PADDING_SIZE zero bytes must
  // follow it. The size passed on leaves them out.
  std::vector<uint8_t> padded(bytes.head().size() + AVPROBE_PADDING_SIZE);
  std::ranges::copy(bytes.head(), padded.begin());
  const AVProbeData data{url, padded.data(), static_cast<int>(bytes.head().size()), nullptr};
  return av_probe_input_format3(&data, 1, score);
}

int av_probe_input_buffer_ext(ByteStream& bytes, const char* url, int maxSize,
                              Candidates candidates, const AVInputFormat** format,
                              int32_t* phaseCode) {
  // Larger limits are cut to 1 MiB. One below 2048, negative ones included, is refused without a
  // phase code.
  maxSize = maxSize == 0 ? kLargestProbe : std::min(maxSize, kLargestProbe);
  if (maxSize < kSmallestProbe) return AVERROR(EINVAL);
  *format = EqualsIgnoringCase(bytes.mimeType(), "audio/aacp") ? FindInputFormat("aac") : nullptr;

  // Sizes double and end exactly at the limit: for 5000 they are 2048, 4096 and 5000. The last
  // round either finds a format or returns, and a format already set by the MIME type skips the
  // loop.
  for (int size = kSmallestProbe; !*format; size = std::min(size * 2, maxSize)) {
    const int read = bytes.Peek(size);
    // An input shorter than `size` is no failure: it is probed with what there is, as the last
    // round.
    if (read < 0 && read != AVERROR_EOF) return Failed(phaseCode, PHASE_PROBE_READ, read);
    if (HeadText(bytes).starts_with("QMV")) return kUnplayableDownload;

    // Stands for our own formats, which are reported only when their probe is sure. FFmpeg's guess
    // overwrites it.
    int score = AVPROBE_SCORE_MAX;
    const AVInputFormat* guess =
        candidates == Candidates::kAll ? ProbeOurs(HeadText(bytes)) : nullptr;
    if (!guess) guess = ProbeHead(bytes, url, &score);
    // A weak guess counts only when no more bytes can better it.
    const bool isLast = read == AVERROR_EOF || size == maxSize;
    // AVPROBE_SCORE_RETRY is 25, so a score of 20 leads to another round at first but is accepted
    // in the last.
    if (guess && score > (isLast ? 0 : AVPROBE_SCORE_RETRY)) {
      LogFound(*guess, size, score);
      *format = guess;
    } else if (isLast) {
      return Failed(phaseCode, PHASE_NO_FORMAT, AVERROR_INVALIDDATA);
    }
  }
  return 0;
}

const AVInputFormat* ProbeHinted(ByteStream& bytes, const char* url, int32_t hint) {
  if (hint != CONTAINER_HINT_HLS && hint != CONTAINER_HINT_MP4) return nullptr;
  if (const int read = bytes.Peek(kHintProbe); read < 0 && read != AVERROR_EOF) return nullptr;
  const AVInputFormat* const hinted = FindInputFormat(hint == CONTAINER_HINT_HLS ? "hls" : "mp4");
  // FindInputFormat prefers a driver's format, and only the drivers' probe can confirm such a one.
  // A stock format needs FFmpeg's best guess to be the same object, with a score above 50.
  if (ProbeInputDrivers(HeadText(bytes)) == hinted) return hinted;
  int score = 0;
  return ProbeHead(bytes, url, &score) == hinted && score > kHintScore ? hinted : nullptr;
}

}  // namespace streams
