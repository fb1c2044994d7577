#include "player/session/tuning/item_options.h"

#include "common/osal/saturated.h"
#include "player/session/base/session_utils.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/config_pull.h"
#include "player/session/tuning/make_param.h"

namespace MirvoPlayerNS {
namespace {

constexpr int kHardwareSliceWidth = 1281;

constexpr struct {
  const char* option;
  Property property;
} kStoredOptions[] = {
    {"long_time_4_first_frame", "speed_control_first_frame_timer_ms"},
    {"enable_multi_task_abr", "multi_download_ctl_enable_for_abr"},
    {"source_video_start_timeout_ms", "video_start_buffer_control_timeout_ms"},
    {"player.hal.seek.buffer.dynamic_ratio", "dynamic_seek_buffer_ratio"},
    {"source_enable_seek_inbuffer_control", "player_enable_seek_inbuffer_control"},
    {"enable rebuild stream parser", "enable_rebuild_stream_parser"},
    {"concurrent_task_num", "multi_download_ctl_task_number"},
};

struct Writer {
  void number(const char* key, int value) const { options.add(key, intToString(value)); }
  void numberIf(bool condition, const char* key, int value) const {
    if (condition) number(key, value);
  }
  // Left out when it is empty.
  void text(const char* key, const std::string& value) const {
    if (!value.empty()) options.add(key, value);
  }
  SourceOptions& options;
};

bool isOn(int value) { return value != 0 && value != -1; }

bool usesHardware(const PlaylistItemInfo& item) {
  const bool asked = item.hardwareDecode == 1 || item.renderType == 1;
  if (item.type != kItemFirstSlice) return asked;
  if (item.scheme == kSchemeLocal && item.hd >= kHardwareSliceWidth) {
    logInfo("First slice use hardware codec with width %d", item.hd);
    return true;
  }
  logInfo("First slice use soft codec.");
  return asked;
}

void writeCommonOptions(const Writer& out, const PlaylistItemInfo& item, const SessionSettings& s) {
  const bool live = item.liveType != 0;
  if (item.startTime > 0 && !live && item.type != kItemFirstSlice) {
    logInfo("[accurate]:MirvoPlayer::setCorvaPlayerHeaders datasource_start_time_ms: %d",
            item.startTime);
    out.number("datasource_start_time_ms", item.startTime);
  }
  out.number("source aac hardware decode", isOn(item.aacHardwareDecode));
  out.number("source force hardware decode", item.hardwareDecode);
  out.number("concurrent_task_num", 3);
  for (const auto& [name, property] : kStoredOptions) out.text(name, configText(property));
  out.number("source_hd", item.hd);
  out.number("render type", item.renderType);
  out.number("render version", s.mRenderVersion);
  out.number("source enable switch ip", live ? 0 : s.mEnableSwitchIpFlag);
  out.number("source enable switch ip when buffer low", s.mEnableSwitchIpBufferLow);
  out.number("source switch cdn to p2p duration", live ? 0 : s.mSwitchCdnToP2pDuration);
  out.number("source enable netcache hls", isOn(s.mEnableNetcacheHls));
  out.numberIf(item.scheme == kSchemeRawMaster, "raw_master_m3u8", 1);
  out.numberIf(s.mEnableKeepAlive != 0, "enable keep alive", 1);
  out.number("render use new metal", item.renderUseNewMetal);
  out.number("local hdr version", item.hdrVersion);
  out.number("render half-filtered effect", item.renderHalfFiltered);
}

void writeLiveOptions(const Writer& out, const PlaylistItemInfo& item, const SessionSettings& s) {
  out.number("datasource_live_type", item.liveType);
  out.number("decoder disable drop frame", s.mDisableDecoderDropFrame);
  out.number("decoder drop frame interval", s.mDecoderDropFrameInterval);
  out.number("hls_buffer_time", s.mHlsBufferTime);
  out.number("hls_force_update_time", s.mHlsForceUpdateTime);
  out.number("hls_enable_start_index_control", s.mEnableStartIndexControl);
  out.number("enable get brakka live sei info", s.mEnableGetSeiInfo);
  out.number("get_sei_interval_ms", s.mGetSeiIntervalMs);
  out.number("hls_max_reload_times", s.mHlsMaxReloadTimes);
  if (item.type == kItemCachedMovie && item.streamType == kStreamHls) {
    logInfo("hls live start index: -1");
    out.number("hls_live_start_index", -1);
  }
}

void writeSubtitleOptions(const Writer& out, const PlaylistItemInfo& item) {
  out.text("source subtitle path1", item.subtitlePath1);
  out.text("source subtitle path2", item.subtitlePath2);
  out.number("source subtitle native render", item.subtitleNativeRender);
  out.text("source subtitle font path", item.subtitleFontPath);
  out.text("source subtitle default font", item.subtitleDefaultFont);
  out.text("source subtitle lib path", item.subtitleLibPath);
}

int selectType(const PlaylistItemInfo& item, const SessionSettings& s) {
  if (item.scheme != kSchemeRawMaster && s.mEnableNetcacheHls == 0) return 0;
  return item.liveType != 0 ? s.mLiveSourceSelectType : 1;
}

void writeFilmOptions(const Writer& out, const PlaylistItemInfo& item, const SessionSettings& s) {
  out.number("datasource_local_type", s.mIsLocalSource);
  out.number("source codec type", s.mSourceCodecType);
  out.number("source seek mode", s.mSeekMode);
  out.number("source enable calc seek buffer", s.mEnableCalcSeekBuffer);
  out.number("source adaptive type", s.mSourceAdaptiveMode);
  out.numberIf(item.streamType == kStreamHls, "source select type", selectType(item, s));
  out.number("fmp4_in_hls", s.mFmp4InHls);
  out.number("source enable accurate seek", item.accurateSeek);
  out.numberIf(item.feedMode, "feed source mode", 1);
  out.numberIf(s.mDolbyDapOnOff != -1, "dolby dap onoff", s.mDolbyDapOnOff);
  out.numberIf(s.mDolbyEndpoint != -1, "dolby stereo endpoint", s.mDolbyEndpoint);
  out.numberIf(s.mDolbyDialogEnhancer != -1, "dolby dialog enhancer", s.mDolbyDialogEnhancer);
  out.numberIf(item.streamType >= 0 && item.streamType <= 4, "source stream type", item.streamType);
  out.text("default_audio_track", item.defaultAudioTrack);
  if (item.hasTcConfigPath) out.text("tc config path", item.tcConfigPath);
  out.number("local_stream_seek_buffer", s.mLocalStreamSeekBuffer);
  out.number("source subtitle enable httpdns", s.mSubtitleEnableHttpDns);
  out.numberIf(s.mUpsNetCost >= 0, "zplayer ups net cost", s.mUpsNetCost);
  out.numberIf(s.mUpsStartGear >= 0, "zplayer ups start gear", s.mUpsStartGear);
}

int64_t sum(const std::vector<int>& seconds) {
  return std::accumulate(seconds.begin(), seconds.end(), int64_t{0});
}

}  // namespace

void fillSourceOptions(SourceOptions& options, PlaylistItemInfo& item,
                       const SessionSettings& settings, int64_t movieSeconds) {
  const Writer out{options};
  item.hardwareDecode = usesHardware(item);
  writeCommonOptions(out, item, settings);
  if (PlaylistParser::PlaylistItemIsAD(&item)) return;
  item.accurateSeek =
      (settings.mEnableAccurateSeek && settings.mEnableAccurateSeekDuration >= movieSeconds) ||
      settings.mVideoType == kVideoInteractive;
  logInfo("[REZURE]:MirvoPlayer::setCorvaPlayerHeaders accurate seek enable(%d)",
          item.accurateSeek);
  writeFilmOptions(out, item, settings);
  writeSubtitleOptions(out, item);
  if (item.liveType != 0) writeLiveOptions(out, item, settings);
}

void fillTimeouts(PlaylistItemInfo& item, const SessionSettings& s) {
  const int64_t seconds =
      PlaylistParser::PlaylistItemIsAD(&item)
          ? sum(s.mAdConnectTimeouts) + sum(s.mAdReadTimeouts)
          : sum(s.mKServerTimeouts) + sum(s.mCdnConnectTimeouts) + sum(s.mCdnReadTimeouts);
  item.prepareTimeout = Saturated(Saturated(seconds) * int64_t{1'000'000});
  item.loadingTimeout = Saturated(item.prepareTimeout * int64_t{2});
}

int hdToBufferIndex(int hd) {
  constexpr std::pair<int, int> kIndexes[] = {{0, 2}, {1, 3}, {2, 4},  {3, 4},
                                              {4, 1}, {5, 5}, {10, 6}, {14, 7}};
  for (const auto& [quality, index] : kIndexes) {
    if (quality == hd) return index;
  }
  return 0;
}

int playingBufferTime(const SessionSettings& settings, int hd) {
  const int time = settings.mPlayingBufferTimes[hdToBufferIndex(hd)];
  return time > 0 ? time : settings.mPlayingBufferTimes.front();
}

int maxBufferDuration(const SessionSettings& settings, int hd) {
  constexpr int kIndexOfQuality[] = {4, 3, 2, 0, 5, 1};
  int v[] = {360, -1, -1, -1, -1, -1};
  scanInts(settings.mMaxBufferDurations, ",,,,,", {v, v + 1, v + 2, v + 3, v + 4, v + 5});
  logInfo("res_hd is (%d) defaltValue= %d", hd, v[0]);
  return v[hd >= 0 && hd < std::ssize(kIndexOfQuality) ? kIndexOfQuality[hd] : 0];
}

Param bufferTimeList(const SessionSettings& s) {
  // A disk has no outages to bridge, so a local film gets the least that the queue allows.
  constexpr int kLeastMiB = 16;
  const bool getsLeast = s.mIsLocalSource && s.mHalBufferMaxSize == -1;
  return makeParam(s.mBufferTimeBeforePlay, s.mBufferTimePlaying, s.mForcePlayBufferTime,
                   getsLeast ? kLeastMiB : s.mHalBufferMaxSize, s.mMaxBufferDuration,
                   s.mMemFreeRate, s.mMinBufferTimeHigh, s.mSpeedRatioToAdjustHigh,
                   s.mLiveDelayMaxValue, 0, s.mMaxStealTime, s.mLoadingOptimizeMode,
                   s.mSeekBufferTime, s.mBufferChangeIpDuration, s.mBufferChangeIpDurationThreshold,
                   s.mBufferSpeedToBitrateRatio);
}

}  // namespace MirvoPlayerNS
