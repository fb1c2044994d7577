#include "media/modules/decoder/pts_chooser.h"

#include "common/osal/zud_log.h"
#include "media/modules/decoder/lateness_control.h"

namespace {
constexpr const char* kTag = kFFMpegVideoDecoderTag;
constexpr size_t kHistorySize = 30;

int32_t StepsBack(const std::vector<int64_t>& history) {
  int32_t steps = 0;
  for (size_t i = 1; i < history.size(); ++i) steps += history[i] < history[i - 1];
  return steps;
}

bool IsProvenOrdered(const std::vector<int64_t>& history) {
  return history.size() == kHistorySize && StepsBack(history) == 0;
}
}  // namespace

PtsChooser::Mode PtsChooser::CheckPTSMode(int64_t sourcePts, int64_t decoderPts) {
  if (mMode != MODE_UNDECIDED) return mMode;
  if (mSourceHistory.size() < kHistorySize) {
    mSourceHistory.push_back(sourcePts);
    mDecoderHistory.push_back(decoderPts);
  }
  if (IsProvenOrdered(mDecoderHistory)) {
    ZudLogPrint(LOG_VERBOSE, kTag, "ffmpeg pts have the right order.");
    mMode = MODE_FFMPEG;
  } else if (IsProvenOrdered(mSourceHistory)) {
    ZudLogPrint(LOG_VERBOSE, kTag, "source pts have the right order.");
    mMode = MODE_SOURCE;
  } else {
    ZudLogPrint(LOG_VERBOSE, kTag,
                "both source pts and ffmpeg pts is right ,we confuse!, just choose source pts "
                "instead.");
  }
  return mMode;
}

// With B-frames the source's stamps jump back and forth and belong to other pictures. So the
// decoder's count from the first picture on, unless they are the less orderly: a splice or a
// damaged picture puts a step back into both series.
bool PtsChooser::TrustsDecoder(int64_t decoderPts) const {
  if (decoderPts < 0) return false;
  return mMode == MODE_FFMPEG ||
         (mMode == MODE_UNDECIDED && StepsBack(mDecoderHistory) <= StepsBack(mSourceHistory));
}
