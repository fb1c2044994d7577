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
  Property property;
  int S::*member;
  Range accepted{};
} kIntegers[] = {
    {"hal_buffer_size", &S::mHalBufferMaxSize},
    {"loading_minimum_buffer_time", &S::mForcePlayBufferTime, kPositive},
    {"netcache_memory_free_rate", &S::mMemFreeRate, {1, 100}},
    {"buffertime_min_high", &S::mMinBufferTimeHigh, kPositive},
    {"seek_buffertime_ms", &S::mSeekBufferTime, kPositive},
    {"buffer_change_ip_duration_ms", &S::mBufferChangeIpDuration, kPositive},
    {"buffer_change_ip_duration_threshold_ms", &S::mBufferChangeIpDurationThreshold, kPositive},
    {"enable_switch_ip_flag", &S::mEnableSwitchIpFlag, kNotNegative},
    {"switch_cdn_to_p2p_duration", &S::mSwitchCdnToP2pDuration, kNotNegative},
    {"enable_switch_ip_buffer_low", &S::mEnableSwitchIpBufferLow, kNotNegative},
    {"stealtime_max", &S::mMaxStealTime, kPositive},
    {"loading_optimize_mode", &S::mLoadingOptimizeMode, kPositive},
    {"speed_ratio_to_adjust_high", &S::mSpeedRatioToAdjustHigh, kPositive},
    {"enable_netcache_hls", &S::mRemoteNetcacheHls},
    {"enable_netcache_hls", &S::mEnableNetcacheHls},
    {"enable_accurate_seek", &S::mEnableAccurateSeek},
    {"enable_accurate_seek_duration", &S::mEnableAccurateSeekDuration},
    {"disable_decoder_drop_frame", &S::mDisableDecoderDropFrame},
    {"decoder_drop_frame_interval", &S::mDecoderDropFrameInterval},
    {"enableRenderVersion", &S::mRenderVersion},
    {"seekbufferdone_checkinterval", &S::mSeekCompleteCheckInterval, {201}},
    {"enable_seekcache", &S::mEnableSeekCache, kFlag},
    {"hls_force_update_time", &S::mHlsForceUpdateTime},
    {"enable_start_index_control", &S::mEnableStartIndexControl},
    {"source_adaptive_mode", &S::mSourceAdaptiveMode, {0, 2}},
    {"live_source_select_type", &S::mLiveSourceSelectType, kFlag},
    {"enable_keep_alive", &S::mEnableKeepAlive, kFlag},
    {"enable_upload_m3u8_param_normal", &S::mEnableUploadM3U8ParamNormal, kFlag},
    {"seek_mode", &S::mSeekMode},
    {"enable_calc_seek_buffer", &S::mEnableCalcSeekBuffer},
    {"pcdn_heartbeat_interval", &S::mPcdnHeartbeatInterval},
    {"local_stream_seek_buffer", &S::mLocalStreamSeekBuffer, kPositive},
    {"zplayer_subtitle_enable_httpdns", &S::mSubtitleEnableHttpDns, kFlag},
    {"buffertime_for_feed", &S::mFeedBufferTime},
};

constexpr struct {
  Property property;
  std::vector<int> S::*member;
  const char* name;
  const char* fallback = "";
} kTimeoutLists[] = {
    {"key_timeout", &S::mKServerTimeouts, "K timeout"},
    {"cdn_timeout", &S::mCdnConnectTimeouts, "CDN connect timeout", "4,4,8"},
    {"cdn_read_timeout", &S::mCdnReadTimeouts, "CDN read timeout"},
    {"cdn_timeout_local_ad", &S::mAdConnectTimeouts, "CDN connect timeout for AD", "2,2"},
    {"cdn_read_timeout_local_ad", &S::mAdReadTimeouts, "CDN read timeout for AD"},
};

constexpr struct {
  Property property;
  std::atomic<int>* parserSwitch;
} kParserSwitches[] = {
    {"enable_m3u8_netcache", &gNetcacheM3u8},       {"enable_netcache_rtmp", &gNetcacheRtmp},
    {"enable_rtmpe_via_netcache", &gNetcacheRtmpe}, {"enable_netcache_httpflv", &gNetcacheHttpFlv},
    {"enable_ad_netcache", &gNetcacheAd},
};

// These go to the network cache's property of the same number, as they are.
constexpr Property kPlainProperties[] = {"netcache_size",
                                         "play_limit_highestspeed",
                                         "preload_limit_highestspeed",
                                         "play_limit_lowestspeed",
                                         "preload_limit_lowestspeed",
                                         "disable_p2p_playbegin",
                                         "ip_validity_duration",
                                         "enable_use_current_speed",
                                         "ip_speed_check_duration",
                                         "enable_ip_fast_switch",
                                         "switch_speed_multiple",
                                         "jitter_monitor_duration_threshold",
                                         "jitter_monitor_lowspeed_threshold",
                                         "enable_p2p_switch_to_cdn",
                                         "enable_reset_download_handle",
                                         "delete_preload_task_async",
                                         "network_retry_total_timeout",
                                         "network_retry_rounds",
                                         "network_tcp_connect_timeout",
                                         "max_redirect_times",
                                         "timeout_first_packet",
                                         "timeout_data_receive",
                                         "timeout_complete_init",
                                         "timeout_complete_max",
                                         "timeout_complete_inc",
                                         "netcache_tcp_proto_info_upload_on",
                                         "preload_task_num"};

// A value outside the range is replaced, or else left out.
constexpr struct {
  Property property;
  Range accepted;
  const char* replacement = nullptr;
  const char* line = nullptr;
} kCheckedProperties[] = {
    {"switch_multi_cdn", kFlag, "0", "Set multi cnd config 0"},
    {"multi_task_config", {1, 10}, "1", "Set mult task config 1"},
    {"netcache_memory_free_rate", {1, 100}},
    {"enable_ipv6", kFlag},
};

std::string loggedText(Property property) {
  const std::string text = configText(property);
  if (!text.empty()) logInfo("Get Vantor Config %d: %s", property.number, text.c_str());
  return text;
}

std::optional<int> integerOf(Property property, Range accepted = {}) {
  const std::string text = loggedText(property);
  if (text.empty() || !accepted.holds(LeadingInt32(text))) return std::nullopt;
  return LeadingInt32(text);
}

void applyTimeoutLists(S& settings, const PropertySetter& setProperty) {
  for (const auto& row : kTimeoutLists) {
    const std::string stored = configText(row.property);
    const std::string text = stored.empty() ? row.fallback : stored;
    if (text.empty()) continue;
    logInfo("Get Vantor Config %s%s: %s", row.name, stored.empty() ? " use default" : "",
            text.c_str());
    (settings.*row.member).clear();
    splitIntList(text, settings.*row.member);
    setProperty(row.property.number, text);
  }
}

void applyConvertedValues(S& settings) {
  if (const auto text = loggedText("max_mem_duration"); !text.empty())
    settings.mMaxBufferDurations = text;
  if (const double ratio = LeadingReal(loggedText("buffer_speed_to_bitrate_ratio")); ratio > 0) {
    settings.mBufferSpeedToBitrateRatio = ratio;
  }
  if (const auto seconds = integerOf("speed_sample_interval", kPositive)) {
    settings.mSpeedSampleInterval = Saturated(*seconds * int64_t{1'000'000});
  }
  if (const auto kilobytes = integerOf("midad_speed_limit", {100})) {
    settings.mMidAdSpeedLimit = Saturated(*kilobytes * int64_t{1024});
  }
  logInfo("Get speed limit for midAD, value: %d B", settings.mMidAdSpeedLimit);
  if (const auto time = integerOf("hls_buffer_time"))
    settings.mHlsBufferTime = *time > 0 ? std::max(*time, 10) : *time;
  if (const auto times = integerOf("hls_max_reload_times"))
    settings.mHlsMaxReloadTimes = std::max(*times, 3);
  if (const auto ms = integerOf("switch_buffer_ms")) settings.mSwitchBufferTime = *ms;
  if (const auto ms = integerOf("pause_buffer_ms")) settings.mPauseBufferTime = *ms;
  if (const auto on = integerOf("mvplayer_enable_ios_release_lock"))
    settings.mEnableIOSReleaseLock = *on != 0;
}

bool wantsBufferControl(int hour) {
  constexpr int kHasTimeWindow = 0x10;
  constexpr int kBufferControl = 0x40;
  const int flags = integerOf("adaptive_speed_control_enable").value_or(0);
  int start = 0;
  int end = 24;
  if (flags & kHasTimeWindow) scanInts(configText("speed_control_time"), ",", {&start, &end});
  return (flags & kBufferControl) && hour >= start && hour < end;
}

void applyProperties(const S& settings, const PropertySetter& setProperty, int hour) {
  for (const Property property : kPlainProperties) {
    if (const auto text = loggedText(property); !text.empty()) setProperty(property.number, text);
  }
  for (const auto& row : kCheckedProperties) {
    const std::string text = loggedText(row.property);
    if (text.empty()) continue;
    if (row.accepted.holds(LeadingInt32(text))) {
      setProperty(row.property.number, text);
    } else if (row.replacement) {
      logDebug("%s", row.line);
      setProperty(row.property.number, row.replacement);
    }
  }
  setProperty(propertyNumber("parse_content_length"), loggedText("parse_content_length"));
  setProperty(kPropertyBufferControl, wantsBufferControl(hour) ? "1" : "0");
  const std::string size = settings.mArchaicDevice >= 1 ? loggedText("extsize_in_fast_mode_archaic")
                                                        : loggedText("extsize_in_fast_mode");
  if (!size.empty()) setProperty(kPropertyFastModeSize, size);
}

}  // namespace

TimeOfDay TimeOfDay::now() {
  const time_t seconds = std::time(nullptr);
  tm local{};
  localtime_r(&seconds, &local);
  return {local.tm_hour, local.tm_min};
}

std::string configText(Property property) {
  return ConfigCenter::getInstance()->getConfigString(property.number);
}

void applyConfigStore(SessionSettings& settings, const PropertySetter& setProperty, TimeOfDay now) {
  applyTimeoutLists(settings, setProperty);
  for (const auto& row : kIntegers) {
    if (const auto value = integerOf(row.property, row.accepted)) settings.*row.member = *value;
  }
  for (const auto& [property, parserSwitch] : kParserSwitches) {
    if (const auto value = integerOf(property)) *parserSwitch = *value;
  }
  applyConvertedValues(settings);
  applyProperties(settings, setProperty, now.hour);
}

}  // namespace MirvoPlayerNS
