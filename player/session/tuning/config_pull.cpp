#include "player/session/tuning/config_pull.h"

#include <ctime>
#include <optional>

#include "common/osal/number_text.h"
#include "common/osal/saturated.h"
#include "media/configcenter/store/config_center.h"
#include "player/session/base/session_log.h"
#include "player/session/base/session_utils.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/core_keys.h"

namespace MirvoPlayerNS {
namespace {

using S = SessionSettings;

struct Range {
  bool holds(int value) const { return value >= min && value <= max; }
  int min = INT32_MIN;
  int max = INT32_MAX;
};
constexpr Range kPositive{1};
constexpr Range kNotNegative{0};
constexpr Range kFlag{0, 1};

constexpr struct {
  int key;
  int S::*member;
  Range accepted{};
} kIntegers[] = {
    {11, &S::mHalBufferMaxSize},
    {22, &S::mForcePlayBufferTime, kPositive},
    {33, &S::mMemFreeRate, {1, 100}},
    {23, &S::mMinBufferTimeHigh, kPositive},
    {130, &S::mSeekBufferTime, kPositive},
    {140, &S::mBufferChangeIpDuration, kPositive},
    {141, &S::mBufferChangeIpDurationThreshold, kPositive},
    {208, &S::mEnableSwitchIpFlag, kNotNegative},
    {225, &S::mSwitchCdnToP2pDuration, kNotNegative},
    {226, &S::mEnableSwitchIpBufferLow, kNotNegative},
    {28, &S::mMaxStealTime, kPositive},
    {29, &S::mLoadingOptimizeMode, kPositive},
    {24, &S::mSpeedRatioToAdjustHigh, kPositive},
    {40, &S::mRemoteNetcacheHls},
    {40, &S::mEnableNetcacheHls},
    {52, &S::mEnableAccurateSeek},
    {53, &S::mEnableAccurateSeekDuration},
    {238, &S::mDisableDecoderDropFrame},
    {240, &S::mDecoderDropFrameInterval},
    {131, &S::mRenderVersion},
    {49, &S::mSeekCompleteCheckInterval, {201}},
    {50, &S::mEnableSeekCache, kFlag},
    {237, &S::mHlsForceUpdateTime},
    {103, &S::mEnableStartIndexControl},
    {109, &S::mSourceAdaptiveMode, {0, 2}},
    {120, &S::mLiveSourceSelectType, kFlag},
    {118, &S::mEnableKeepAlive, kFlag},
    {119, &S::mEnableUploadM3U8ParamNormal, kFlag},
    {108, &S::mSeekMode},
    {150, &S::mEnableCalcSeekBuffer},
    {213, &S::mPcdnHeartbeatInterval},
    {370, &S::mLocalStreamSeekBuffer, kPositive},
    {301, &S::mSubtitleEnableHttpDns, kFlag},
    {250, &S::mFeedBufferTime},
};

constexpr struct {
  int key;
  std::vector<int> S::*member;
  const char* name;
  const char* fallback = "";
} kTimeoutLists[] = {
    {1, &S::mKServerTimeouts, "K timeout"},
    {2, &S::mCdnConnectTimeouts, "CDN connect timeout", "4,4,8"},
    {3, &S::mCdnReadTimeouts, "CDN read timeout"},
    {4, &S::mAdConnectTimeouts, "CDN connect timeout for AD", "2,2"},
    {5, &S::mAdReadTimeouts, "CDN read timeout for AD"},
};

constexpr std::pair<int, std::atomic<int>*> kParserSwitches[] = {
    {100, &gNetcacheM3u8},    {41, &gNetcacheRtmp}, {34, &gNetcacheRtmpe},
    {101, &gNetcacheHttpFlv}, {42, &gNetcacheAd},
};

// These go to the network cache's property of the same number, as they are.
constexpr int kPlainProperties[] = {10,  43,  44,  45,  46,  72,  73,  74,  75,
                                    76,  77,  178, 179, 84,  221, 239, 308, 309,
                                    310, 454, 438, 439, 440, 441, 442, 480, 482};

// A value outside the range is replaced, or else left out.
constexpr struct {
  int key;
  Range accepted;
  const char* replacement = nullptr;
  const char* line = nullptr;
} kCheckedProperties[] = {
    {30, kFlag, "0", "Set multi cnd config 0"},
    {31, {1, 10}, "1", "Set mult task config 1"},
    {33, {1, 100}},
    {106, kFlag},
};

std::string loggedText(int key) {
  const std::string text = configText(key);
  if (!text.empty()) logInfo("Get Vantor Config %d: %s", key, text.c_str());
  return text;
}

std::optional<int> integerOf(int key, Range accepted = {}) {
  const std::string text = loggedText(key);
  if (text.empty() || !accepted.holds(LeadingInt32(text))) return std::nullopt;
  return LeadingInt32(text);
}

void applyTimeoutLists(S& settings, const PropertySetter& setProperty) {
  for (const auto& row : kTimeoutLists) {
    const std::string stored = configText(row.key);
    const std::string text = stored.empty() ? row.fallback : stored;
    if (text.empty()) continue;
    logInfo("Get Vantor Config %s%s: %s", row.name, stored.empty() ? " use default" : "",
            text.c_str());
    (settings.*row.member).clear();
    splitIntList(text, settings.*row.member);
    setProperty(row.key, text);
  }
}

void applyConvertedValues(S& settings) {
  if (const auto text = loggedText(27); !text.empty()) settings.mMaxBufferDurations = text;
  if (const double ratio = LeadingReal(loggedText(142)); ratio > 0) {
    settings.mBufferSpeedToBitrateRatio = ratio;
  }
  if (const auto seconds = integerOf(47, kPositive)) {
    settings.mSpeedSampleInterval = Saturated(*seconds * int64_t{1'000'000});
  }
  if (const auto kilobytes = integerOf(67, {100})) {
    settings.mMidAdSpeedLimit = Saturated(*kilobytes * int64_t{1024});
  }
  logInfo("Get speed limit for midAD, value: %d B", settings.mMidAdSpeedLimit);
  if (const auto time = integerOf(102))
    settings.mHlsBufferTime = *time > 0 ? std::max(*time, 10) : *time;
  if (const auto times = integerOf(105)) settings.mHlsMaxReloadTimes = std::max(*times, 3);
  if (const auto ms = integerOf(201)) settings.mSwitchBufferTime = *ms;
  if (const auto ms = integerOf(206)) settings.mPauseBufferTime = *ms;
  if (const auto on = integerOf(126)) settings.mEnableIOSReleaseLock = *on != 0;
}

bool wantsBufferControl(int hour) {
  constexpr int kHasTimeWindow = 0x10;
  constexpr int kBufferControl = 0x40;
  const int flags = integerOf(54).value_or(0);
  int start = 0;
  int end = 24;
  if (flags & kHasTimeWindow) scanInts(configText(122), ",", {&start, &end});
  return (flags & kBufferControl) && hour >= start && hour < end;
}

void applyProperties(const S& settings, const PropertySetter& setProperty, int hour) {
  for (const int key : kPlainProperties) {
    if (const auto text = loggedText(key); !text.empty()) setProperty(key, text);
  }
  for (const auto& row : kCheckedProperties) {
    const std::string text = loggedText(row.key);
    if (text.empty()) continue;
    if (row.accepted.holds(LeadingInt32(text))) {
      setProperty(row.key, text);
    } else if (row.replacement) {
      logDebug("%s", row.line);
      setProperty(row.key, row.replacement);
    }
  }
  setProperty(104, loggedText(104));
  setProperty(kPropertyBufferControl, wantsBufferControl(hour) ? "1" : "0");
  const std::string size = loggedText(settings.mArchaicDevice >= 1 ? 351 : 123);
  if (!size.empty()) setProperty(kPropertyFastModeSize, size);
}

}  // namespace

TimeOfDay TimeOfDay::now() {
  const time_t seconds = std::time(nullptr);
  tm local{};
  localtime_r(&seconds, &local);
  return {local.tm_hour, local.tm_min};
}

std::string configText(int key) { return ConfigCenter::getInstance()->getConfigString(key); }

void applyConfigStore(SessionSettings& settings, const PropertySetter& setProperty, TimeOfDay now) {
  applyTimeoutLists(settings, setProperty);
  for (const auto& row : kIntegers) {
    if (const auto value = integerOf(row.key, row.accepted)) settings.*row.member = *value;
  }
  for (const auto& [key, parserSwitch] : kParserSwitches) {
    if (const auto value = integerOf(key)) *parserSwitch = *value;
  }
  applyConvertedValues(settings);
  applyProperties(settings, setProperty, now.hour);
}

}  // namespace MirvoPlayerNS
