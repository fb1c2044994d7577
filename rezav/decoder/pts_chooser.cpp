#include "rezav/decoder/pts_chooser.h"

#include <algorithm>

#include "osal/zud_log.h"
#include "rezav/decoder/lateness_control.h"

namespace {
constexpr const char* kTag = kFFMpegVideoDecoderTag;
constexpr size_t kHistorySize = 30;

bool IsProvenOrdered(const std::vector<int64_t>& history) {
  return history.size() == kHistorySize && std::ranges::is_sorted(history);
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
// decoder's count from the first picture on, until they are seen out of order.
bool PtsChooser::TrustsDecoder(int64_t decoderPts) const {
  if (decoderPts < 0) return false;
  return mMode == MODE_FFMPEG ||
         (mMode == MODE_UNDECIDED && std::ranges::is_sorted(mDecoderHistory));
}
