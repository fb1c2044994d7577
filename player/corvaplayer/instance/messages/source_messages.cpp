// Buffering, segments, slices and the network.

#include "common/osal/saturated.h"
#include "player/corvaplayer/instance/log_fill.h"
#include "player/corvaplayer/instance/messages/engine_message.h"

using namespace corvaplayer;

namespace {
constexpr int32_t kInfoBadSegmentStart = 950;
constexpr int64_t kLoadedAboveMs = 100;

std::string DottedAddress(uint32_t address) {
  return AString::format("%d.%d.%d.%d", address >> 24, address >> 16 & 255, address >> 8 & 255,
                         address & 255)
      .c_str();
}
}  // namespace

// A message carries one report; its first known item tells which.
void EngineMessage::onSourceState() {
  static constexpr struct {
    const char* item;
    int32_t extra;
    const char* logText;
  } kReports[] = {
      {"play_list_info", kSourcePlayNumber, "ProcessZudMsg in CorvaPlyerInterface, play number:%d"},
      {"change_source_result", kSourceChanged,
       "ProcessZudMsg in CorvaPlayerInterface, change source result:%d"},
      {"playlist slice begin", MEDIA_INFO_EXTEND_SLICE_BEGIN,
       "interface get slice begin msg, index:%d, pts:%lld, type:%d"},
      {"playlist slice end", MEDIA_INFO_EXTEND_SLICE_END,
       "interface get slice end msg, index:%d, pts:%lld, type:%d"},
      {"playlist hls slice begin", MEDIA_INFO_EXTEND_HLS_SLICE_BEGIN,
       "interface get hls slice begin msg, index:%d, pts:%lld, vid:%s, ccode:%s"},
      {"playlist hls slice end", MEDIA_INFO_EXTEND_HLS_SLICE_END,
       "interface get hls slice end msg, index:%d, pts:%lld, vid:%s, ccode:%s"},
      {"ABR gear index", MEDIA_INFO_EXTEND_ABR_STREAM_TYPE,
       "interface abr stream type, gear index:%d"},
  };
  if (has("abnormal info"))
    return report(kReportDataSource, kSourceAbnormal,
                  "ZudFramework report datasource abnormal info:(%d)");
  if (has("ts segment info")) return onSegment();
  for (const auto& [item, extra, logText] : kReports) {
    if (!has(item)) continue;
    if (extra == MEDIA_INFO_EXTEND_SLICE_BEGIN) noteSlice(int32(item));
    return report(kReportDataSource, extra, logText);
  }
  onBufferState();
}

void EngineMessage::onSegment() {
  const auto kind = FindInt32(mItems, "ts_info_type");
  if (kind == kSegmentStartsWithoutKeyFrame) {
    log().verbose("datasource ts segment info: ts start with non-keyframe");
    return mInstance.notify(MEDIA_EVENT_INFO, kInfoBadSegmentStart, 9999);
  }
  if (kind && kind != kSegmentDownloaded && kind != kSegmentFailed) return;
  mItems.setString("address", DottedAddress(int32("ts_cdn_ip_dec")).c_str());
  write(MEDIA_EVENT_INFO_EXTEND, kReportDataSource, kSourceSegment);
  const Values values = WriteItems(SegmentItems(kind.value_or(-1)), mItems, mParcel);
  if (kind == kSegmentFailed)
    logValues(
        "datasource ts segment err: error_code:%d, index:%d, retry_cnt:%d, ip:%u, bandwitdh:%lld",
        values);
  send(kReportDataSource, kSourceSegment);
}

void EngineMessage::noteSlice(int32_t index) {
  mInstance.mCurrentSliceIndex = index;
  std::string url;
  mInstance.getSliceUrl(index, &url);
  mItems.setString("slice url", url.c_str());
  logValues("slice begin with url12 %s", {url});
}

void EngineMessage::onBufferState() {
  report(kReportDataSource, kSourceBufferState);

  const int64_t position =
      mInstance.mbSeeking ? mInstance.mSeekPosition : mInstance.mLastHistoryPosition;
  const int64_t duration = mInstance.mDuration;
  if (position < 0 || duration < 0) return;
  const int64_t buffered = Saturated(int64("bufferpool duration in ms"));
  if (buffered > kLoadedAboveMs) mInstance.mLoadingStage = 0;
  mInstance.notify(MEDIA_EVENT_BUFFERING_UPDATE,
                   duration == 0 ? 0 : Saturated((buffered + position) * 100 / duration));
}

void EngineMessage::onUnderflow() {
  log().trace("ZudFramework report buffer underflow!");
  if (const auto estimate = FindInt64(mItems, "estimate buffer time in ms"))
    log().verbose("buffer underflow, estimate buffer time is %ld ms", *estimate);
  mInstance.mLoadingStage = -1;
  write(MEDIA_EVENT_INFO, MEDIA_INFO_BUFFERING_START);
  mInstance.notify(MEDIA_EVENT_INFO, MEDIA_INFO_BUFFERING_START,
                   int32("hal buffer underflow during state idle"), &mParcel);
}

void EngineMessage::onBufferDone() {
  log().trace("ZudFramework report buffer done!");
  const auto estimate = FindInt64(mItems, "estimate play time in ms");
  if (estimate) log().verbose("buffer done, estimate play time is %ld ms", *estimate);
  mInstance.notify(MEDIA_EVENT_INFO, MEDIA_INFO_BUFFERING_END,
                   static_cast<int32_t>(estimate.value_or(0)));
}

void EngineMessage::onNetwork() {
  static constexpr struct {
    const char* item;
    int32_t extra;
    const char* logText;
  } kReports[] = {
      {"statis network disconnect", kNetworkDisconnect, "ZudFramework report network disconnect."},
      {"statis network reconnect", kNetworkReconnect, "ZudFramework report network reconnect."},
      {"statis network response", kNetworkResponse, "ZudFramework report network response:(%d)"},
  };
  for (const auto& [item, extra, logText] : kReports) {
    if (has(item)) return report(kReportNetwork, extra, logText);
  }
}
