/*
 * Copies the parameters of a data source into its playlist item and the session settings. Reader
 * does the lookups, range checks and logging, the read functions each cover one group of values,
 * and readSourceParams() runs them in order. A value read with take() keeps its old content when
 * the parameter is absent or out of range, while one assigned from integer() or text() is
 * overwritten with the fallback. The live type has to be read first, because it decides whether
 * the live delay is read at all.
 */
#include "player/session/tuning/source_params.h"

#include "common/osal/number_text.h"
#include "player/session/base/session_log.h"
#include "player/session/base/session_utils.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/core_keys.h"

namespace MirvoPlayerNS {
namespace {

// Stands for a missing integer, so a parameter that is given as -1 counts as missing too.
constexpr int kAbsent = -1;
constexpr int kMultiViewCentre = 8;

// Keeps a reference to the map and no copy, so the map must outlive the reader.
class Reader {
 public:
  explicit Reader(const ParamMap& params) : mParams(params) {}

  // Both bounds are inclusive, and the result tells whether target was written. With bounds of
  // 100'000 and 1'000'000, a value of 50'000 returns false and leaves target alone, while 100'000
  // is stored. For a bool target any accepted value but 0 becomes true.
  template <typename Target>
  bool take(const char* key, Target& target, int min = INT32_MIN, int max = INT32_MAX) const {
    const int value = getMapInt(mParams, key);
    if (value == kAbsent || value < min || value > max) return false;
    logInfo("Get Config %s: %d", key, value);
    target = static_cast<Target>(value);
    return true;
  }
  // Chosen over the template for strings because a plain function wins when both match equally. An
  // empty text counts as absent, so a parameter cannot clear a string this way.
  void take(const char* key, std::string& target) const {
    const std::string text = getMapString(mParams, key);
    if (text.empty()) return;
    logInfo("Get Config %s: %s", key, text.c_str());
    target = text;
  }
  // The by-value argument is both fallback and target: integer("videoRenderType", 0) gives 0 when
  // the parameter is missing and 2 when it is 2.
  int integer(const char* key, int absent = kAbsent) const {
    take(key, absent);
    return absent;
  }
  std::string text(const char* key, std::string absent = {}) const {
    take(key, absent);
    return absent;
  }

 private:
  const ParamMap& mParams;
};

// A positive isLiveSource gives type 2 when the pursue parameter is 1, otherwise type 1. Zero or a
// missing parameter leaves the item's type as it was.
void readLiveType(const Reader& params, PlaylistItemInfo& item) {
  const int live = params.integer("isLiveSource");
  if (live > 0) item.liveType = params.integer("zplayer_live_pursue_video_frame_type") == 1 ? 2 : 1;
  if (live != kAbsent) logInfo("Get Config live type: %d", item.liveType);
}

void readSubtitles(const Reader& params, PlaylistItemInfo& item) {
  params.take("zplayer_subtitle_path", item.subtitlePath1);
  params.take("zplayer_subtitle_path2", item.subtitlePath2);
  params.take("zplayer_subtitle_font_path", item.subtitleFontPath);
  params.take("zplayer_subtitle_default_font", item.subtitleDefaultFont);
  params.take("zplayer_subtitle_lib_path", item.subtitleLibPath);
  params.take("zplayer_subtitle_native_render", item.subtitleNativeRender);
}

// The source's own parameter comes before the store. For the time before play, the stored text is
// used only when the parameter is missing; a parameter of 0 changes nothing and does not fall back
// to the store.
void readBufferTimes(const Reader& params, SessionSettings& settings) {
  const int beforePlay = params.integer("zplayer_buffertime_before_play");
  if (const std::string stored = configText("buffertime_before_play");
      beforePlay == kAbsent && !stored.empty()) {
    settings.mBufferTimeBeforePlay = LeadingInt32(stored);
  } else if (beforePlay > 0) {
    settings.mBufferTimeBeforePlay = beforePlay;
  }
  auto& times = settings.mPlayingBufferTimes;
  parseLoadingTimeout(params.text("zplayer_buffertime_playing", configText("buffertime_playing")),
                      times.data(), static_cast<int>(times.size()));
  // The array outlives resetViewing(), but mBufferTimePlaying goes back to 12 there. Copying the
  // first place for every source brings the two together again, even when the source names no
  // times.
  settings.mBufferTimePlaying = times.front();
}

// The remote switch is asked only when the source names no delay and switches is not null. A delay
// of zero or less leaves the setting alone.
void readLiveDelay(const Reader& params, SessionSettings& settings, RemoteSwitchSource* switches) {
  std::string text = params.text("zplayer_buffer_live_delay_max");
  if (text.empty() && switches) {
    text = switches->getInfo("network_retry_config_live", "buffertime_playing");
  }
  if (LeadingInt32(text) > 0) settings.mLiveDelayMaxValue = LeadingInt32(text);
  logInfo("Get Vantor max liveDelay, value: %d", settings.mLiveDelayMaxValue);
}

void readSessionValues(const Reader& params, SessionSettings& settings) {
  params.take("zplayer_position_fresh_frequency", settings.mPositionUpdateInterval, 100'000,
              1'000'000);
  params.take("zplayer_ad_position_update_interval", settings.mAdPositionUpdateInterval, 100'000,
              5'000'000);
  // With 1 as both bounds the parameter can switch sampling on but not off: a 0 is out of range
  // and leaves an earlier true in place.
  params.take("zplayer_adaptive_corvix_sampled", settings.mAdaptiveCorvixSampled, 1, 1);
  params.take("zplayer_sum_player_instance", settings.mCachedCount, 0);
  // Kept as text; zero and negative sizes are skipped.
  if (const int bytes = params.integer("zplayer_max_size_add_datasource"); bytes > 0) {
    settings.mCachedDataBytes = intToString(bytes);
  }
  params.take("zplayer_dolby_dap_onoff", settings.mDolbyDapOnOff, 0, 1);
  params.take("zplayer_dolby_endpoint", settings.mDolbyEndpoint, 1, 2);
  params.take("zplayer_dolby_dialog_enhancement", settings.mDolbyDialogEnhancer, 0, 12);
  params.take("zplayer_enable_report_bufferset", settings.mEnableReportBufferState);
  params.take("zplayer_enable_get_sei_info", settings.mEnableGetSeiInfo);
  params.take("zplayer_get_sei_interval_ms", settings.mGetSeiIntervalMs);
  // Unlike its neighbours, this goes back to 0 when the source does not name it.
  settings.mFmp4InHls = params.integer("fmp4_in_hls", 0);
  params.take("zplayer_ups_net_cost", settings.mUpsNetCost, 0);
  params.take("zplayer_ups_start_gear", settings.mUpsStartGear, 0);
}

void readMovieValues(const Reader& params, SessionSettings& settings) {
  params.take("AudioMute", settings.mAudioMute, 0);
  // A movie without a video type must not inherit that of an earlier source, so both the type and
  // the vision index are cleared.
  if (!params.take("videoType", settings.mVideoType))
    settings.mVideoType = settings.mVisionIndex = 0;
  // Multi-view restarts at the centre whenever a movie source is read.
  if (settings.mVideoType == kVideoMultiView) settings.mVisionIndex = kMultiViewCentre;
}

void readDecodingAndRendering(const Reader& params, PlaylistItemInfo& item) {
  params.take("hardwareDecode", item.hardwareDecode);
  params.take("AAChardwareDecode", item.aacHardwareDecode);
  params.take("streamType", item.streamType);
  item.renderType = params.integer("videoRenderType", 0);
  item.tcConfigPath = params.text("tcConfigPath");
  // Derived from the path just assigned, which is empty when the parameter is missing, so path and
  // flag change together.
  item.hasTcConfigPath = !item.tcConfigPath.empty();
  params.take("render_use_new_metal", item.renderUseNewMetal);
  item.hdrVersion = params.integer("zplayer_hdr_version", 0);
  params.take("zplayer_render_filter_half_contrast", item.renderHalfFiltered);
  logInfo("[REZURE]:Get Config hdrVersion:%d, renderHalf(%d)", item.hdrVersion,
          item.renderHalfFiltered);
  // For an advertisement the parameter is not even looked up, and audioOnly keeps its value.
  if (!PlaylistParser::PlaylistItemIsAD(&item)) params.take("is_audiomode", item.audioOnly);
}

}  // namespace

int liveFlagOf(const ParamMap& params) { return Reader(params).integer("isLiveSource", 0); }

// Needs item.type to be set beforehand, since it selects the groups: subtitles, audio track and
// feed mode for a movie or a switch target, movie values for a movie alone.
void readSourceParams(const ParamMap& map, PlaylistItemInfo& item, SessionSettings& settings,
                      RemoteSwitchSource* switches, const PropertySetter& setProperty) {
  const Reader params(map);
  readLiveType(params, item);
  if (item.type == kItemMovie || item.type == kItemSwitchTarget) {
    readSubtitles(params, item);
    params.take("default_audio_track", item.defaultAudioTrack);
    params.take("zplayer_feeds_mode", item.feedMode);
  }
  readBufferTimes(params, settings);
  if (item.liveType != 0) readLiveDelay(params, settings, switches);
  readSessionValues(params, settings);
  if (item.type == kItemMovie) readMovieValues(params, settings);
  readDecodingAndRendering(params, item);
  // The property is set only when the parameter is given. A 1 is stored and sent as "1"; a value
  // below -1 is not stored, but the current setting is sent again.
  if (const int update = params.integer("enable_cached_duration_update"); update != kAbsent) {
    if (update >= 0) settings.mEnableCachedDurationUpdate = update;
    setProperty(kPropertyCachedDurations, intToString(settings.mEnableCachedDurationUpdate));
  }
}

}  // namespace MirvoPlayerNS
