// Errors, and the info codes of modules, cache and data sources.

extern "C" {
#include <libavutil/error.h>
}

#include "common/osal/clock_time.h"
#include "media/libnetcache/tools/mv_error.h"
#include "player/corvaplayer/instance/messages/engine_message.h"

using namespace corvaplayer;

namespace {
constexpr int32_t kSourceErrorToIgnore = 100000;

struct Error {
  int32_t what;
  int32_t extra = 0;
};

// A hardware decoder that stays unreleased for long calls for a restart. All instances share it.
class DecoderReleaseRule {
 public:
  void reset() { mFirstReportUs = mGapStartUs = 0; }

  Error report() {
    const int64_t now = SteadyUs();
    if (mFirstReportUs == 0) {
      mFirstReportUs = now;
      return {kErrorDecoderUnreleased};
    }
    if (mGapStartUs == 0) mGapStartUs = now;
    const int64_t gap = now - mGapStartUs;
    EngineMessage::log().info("HW error , fatal gap time:%ld(us)", gap);
    if (gap < kFatalGapUs) return {kErrorDecoderUnreleased};
    EngineMessage::log().info("Force restart service to ensure release hw");
    reset();
    return {kErrorRestartService, -880};
  }

 private:
  static constexpr int64_t kFatalGapUs = 10'000'000;

  std::atomic<int64_t> mFirstReportUs{0};
  std::atomic<int64_t> mGapStartUs{0};
};
DecoderReleaseRule decoderReleaseRule;

std::optional<Error> ErrorOf(const AMessage& items) {
  const PlayerLog log = EngineMessage::log();
  if (FindInt32(items, "statis error prepared unsupported")) {
    log.verbose("Statistics error: prepraed failed, unsupport media!");
    return Error{kErrorUnsupported};
  }
  if (const auto cause = FindInt32(items, "statis error source")) {
    if (*cause == kSourceErrorToIgnore) return std::nullopt;
    return Error{kErrorSource, *cause};
  }
  if (FindInt32(items, "statis error prepared malformed")) return Error{kErrorMalformed};
  if (FindInt32(items, "statis error prepared unsupported 4k yet!")) {
    log.verbose("Statistics error: 4K now is unsupported!");
    return Error{kErrorUnsupported4k};
  }
  if (FindInt32(items, "static error hw decoder un release")) {
    log.verbose("Statistics error: omx hardware unreleased!");
    return decoderReleaseRule.report();
  }
  if (const auto cause = FindInt32(items, "statis error io")) {
    log.verbose("Statistics error: io error! error code:(%d)", *cause);
    return Error{kErrorIo, *cause};
  }
  return Error{kErrorUnknown};
}

// An item that makes a report of its own.
struct Feature {
  Item item;
  int32_t code;  // 0: the message's own
  const char* logText = nullptr;
};

// The first of these ends the message.
constexpr Feature kSoleFeatures[] = {
    {I32("snapshot video progress"), 0},
    {I32("snapshot error"), 0},
    {Text("snapshot image name list"), 0},
    {I32("video is hw"), kInfoVideoIsHardware, "get video hw state upload:%d"},
    {Text("video codec"), kInfoVideoCodec, "get video codec:%s"},
    {I32("upload drop frame count"), 0, "CorvaPlayerInterface receive drop frame msg, %d"},
};
// These add up in one parcel, which all later reports of the message carry too.
constexpr Feature kTextFeatures[] = {
    {Text("statis sei info"), STATIC_SEI_INFO, "CorvaPlayerInterface receive sei msg, %s"},
    {Text("display msg"), MEDIA_INFO_DISPLAY_INFO},
    {Text("cur display msg"), STATIC_CUR_DISPLAY_INFO,
     "CorvaPlayerInterface receive cur display info msg, %s"},
};
}  // namespace

void EngineMessage::resetDecoderReleaseRule() { decoderReleaseRule.reset(); }

void EngineMessage::onError() {
  log().verbose("ZudFramework Report a error!");
  const std::optional<Error> error = ErrorOf(mItems);
  if (!error) return;
  log().verbose("MSG_STATISTICS_ERROR %d", error->what);
  mInstance.notify(MEDIA_EVENT_ERROR, error->what, error->extra);
}

void EngineMessage::onInfo() {
  const int32_t code = int32("info_code");
  const auto cause = FindInt32(mItems, "info_extend_code");
  if ((cause && reportFailure(code, *cause)) || reportFeature(code)) return;

  if (takeValue(Text("cached_durations"))) {
    mParcel.clear();
    return reportInfo(kInfoCachedDurations, "CorvaPlayerInterface, cached durations:%s");
  }
  WriteItems(RequestItems(), mItems, mParcel);
  send(TYPE_MSG_ZPLAYER_UP, code);
}

// Of an open or a read. False when the message is about something else.
bool EngineMessage::reportFailure(int32_t code, int32_t cause) {
  if (code != kInfoReadEnded && !IsOpenFailure(code)) return false;
  if (const int32_t cacheError = mv_error_to_player_code(cause, code)) {
    mItems.setInt32("value", cacheError);
    reportInfo(kInfoNetCacheError, code == kInfoReadEnded
                                       ? "upload http err during read frame. %d"
                                       : "upload openinput format err when http err. %d");
    return true;
  }
  if (code != kInfoReadEnded) return false;
  if (cause == kInfoSoundKeepsFailing || cause == ERRCODE_VIDEO_CODEC_CHANGED_ERR) {
    send(TYPE_MSG_ZPLAYER_UP, cause);
  } else if (cause != AVERROR_EOF) {
    log().verbose("upload ERRCODE_PLAYING_NET_ERR. %d, val32_2:%d", 0, cause);
    mItems.setInt32("value", cause);
    reportInfo(ERRCODE_PLAYING_NET_ERR);
  }
  return true;
}

// True when that was all of the message.
bool EngineMessage::reportFeature(int32_t code) {
  const auto tell = [&](const Feature& feature) {
    if (!takeValue(feature.item)) return false;
    reportInfo(feature.code != 0 ? feature.code : code, feature.logText);
    return true;
  };
  if (std::ranges::any_of(kSoleFeatures, tell)) return true;
  std::ranges::for_each(kTextFeatures, tell);

  if (has("subtitle statistics")) {
    reportInfo(kInfoSubtitleStatistics);
    return true;
  }
  if (int32("static error hw decoder not support") != 1) return false;
  send(TYPE_MSG_ZPLAYER_UP, kInfoHardwareUnsupported);
  return true;
}
