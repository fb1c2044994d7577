// Buffering, segments, slices and the network.

#include "common/osal/saturated.h"
#include "player/corvaplayer/instance/log_fill.h"
#include "player/corvaplayer/instance/messages/engine_message.h"

using namespace corvaplayer;

namespace {
enum SegmentReport : int32_t { kDownloaded, kFailed, kStartsWithoutKeyFrame };
constexpr int32_t kInfoBadSegmentStart = 950;
constexpr int64_t kLoadedAboveMs = 100;
constexpr Item kConsumerPts = I64("consumer current pts", -1);

std::string DottedAddress(uint32_t address) {
  return AString::format("%d.%d.%d.%d", address >> 24, address >> 16 & 255, address >> 8 & 255,
                         address & 255)
      .c_str();
}
}  // namespace

// A message carries one report; its first known item tells which.
void EngineMessage::onSourceState() {
  int32_t extra = 0;
  const auto hlsSlice = [this](const char* index, const char* format) {
    const Values values = write({I32(index), kConsumerPts, Text("playlist hls slice vid"),
                                 Text("playlist hls slice ccode")});
    ZudLogPrint(LOG_ALWAYS, "interface_instance", "%s", FillLogText(format, values).c_str());
  };
  if (has("abnormal info")) {
    beginRecord(kReportDataSource, extra = kSourceAbnormal);
    logValues("ZudFramework report datasource abnormal info:(%d)", write({I32("abnormal info")}));
    mParcel.writeInt32(0);
  } else if (has("ts segment info")) {
    return onSegment();
  } else if (has("play_list_info")) {
    beginRecord(kReportDataSource, extra = kSourcePlayNumber);
    logValues("ProcessZudMsg in CorvaPlyerInterface, play number:%d",
              write({I32("play_list_info")}));
  } else if (has("change_source_result")) {
    beginRecord(kReportDataSource, extra = kSourceChanged);
    logValues("ProcessZudMsg in CorvaPlayerInterface, change source result:%d",
              write({I32("change_source_result"), I32("change_source_tag")}));
  } else if (has("playlist slice begin")) {
    return onSliceBegin();
  } else if (has("playlist slice end")) {
    extra = MEDIA_INFO_EXTEND_SLICE_END;
    logValues("interface get slice end msg, index:%d, pts:%lld, type:%d",
              write({I32("playlist slice end"), kConsumerPts, I32("playlist slice type")}));
  } else if (has("playlist hls slice begin")) {
    extra = MEDIA_INFO_EXTEND_HLS_SLICE_BEGIN;
    hlsSlice("playlist hls slice begin",
             "interface get hls slice begin msg, index:%d, pts:%lld, vid:%s, ccode:%s");
  } else if (has("playlist hls slice end")) {
    extra = MEDIA_INFO_EXTEND_HLS_SLICE_END;
    hlsSlice("playlist hls slice end",
             "interface get hls slice end msg, index:%d, pts:%lld, vid:%s, ccode:%s");
  } else if (has("ABR gear index")) {
    extra = MEDIA_INFO_EXTEND_ABR_STREAM_TYPE;
    logValues("interface abr stream type, gear index:%d", write({I32("ABR gear index")}));
  } else {
    return onBufferState();
  }
  report(kReportDataSource, extra);
}

void EngineMessage::onSegment() {
  const auto type = FindInt32(mItems, "ts_info_type");
  beginRecord(kReportDataSource, kSourceSegment);
  mParcel.writeInt32(type.value_or(-1));
  if (type == kDownloaded) {
    write({I32("ts_segment_number"), I64("ts_send_time"), I64("ts_first_btime"),
           I64("ts_last_btime"), I64("ts_bitrate"), I64("ts_duration"), I64("ts_length")});
    WriteCountedText(DottedAddress(int32("ts_cdn_ip_dec")), mParcel);
  } else if (type == kFailed) {
    logValues(
        "datasource ts segment err: error_code:%d, index:%d, retry_cnt:%d, ip:%u, bandwitdh:%lld",
        write({I32("ts_error_code"), I32("ts_segment_number"), I32("ts_retry_cnt"),
               I32("ts_cdn_ip_decimal"), I64("ts_bandwidth")}));
  } else if (type == kStartsWithoutKeyFrame) {
    log().verbose("datasource ts segment info: ts start with non-keyframe");
    return mInstance.notify(MEDIA_EVENT_INFO, kInfoBadSegmentStart, 9999);
  } else if (type) {
    return;
  }
  report(kReportDataSource, kSourceSegment);
}

void EngineMessage::onSliceBegin() {
  logValues("interface get slice begin msg, index:%d, pts:%lld, type:%d",
            write({I32("playlist slice begin"), kConsumerPts, I32("playlist slice type")}));
  const int32_t index = int32("playlist slice begin");
  mInstance.mCurrentSliceIndex = index;
  std::string url;
  mInstance.getSliceUrl(index, &url);
  mParcel.writeCString(url.c_str());
  logValues("slice begin with url12 %s", {url});
  report(kReportDataSource, MEDIA_INFO_EXTEND_SLICE_BEGIN);
}

void EngineMessage::onBufferState() {
  beginRecord(kReportDataSource, kSourceBufferState);
  write({I64("speed"), I32("bufferpool ratio")});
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
  write({I32("source current network score", -1)});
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
      {"statis network disconnect", 407, "ZudFramework report network disconnect."},
      {"statis network reconnect", 408, "ZudFramework report network reconnect."},
      {"statis network response", 411, "ZudFramework report network response:(%d)"},
  };
  for (const auto& [item, extra, logText] : kReports) {
    if (!has(item)) continue;
    beginRecord(kReportNetwork, extra);
    logValues(logText, write({I32(item)}));
    return report(kReportNetwork, extra);
  }
}
