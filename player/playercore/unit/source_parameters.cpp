/*
 * Turns the caller's user information into the text parameters that a session takes with a source.
 * apply() stores the lasting part in a UnitSettings, and each builder then makes a fresh map from
 * it, some also reading the call's own dictionary or the remote switches. forDataSource() extends
 * the map of forQualitySwitch(), and forBranch() extends that of forMidRolls(). Nothing here
 * locks: the unit calls apply() under its mutex and runs the builders on copies.
 */
#include "player/playercore/unit/source_parameters.h"

#include "player/playercore/native/native_listener.h"
#include "player/playercore/native/software_statics.h"
#include "player/playercore/native/software_utility.h"
#include "player/playercore/support/core_utility.h"
#include "player/playercore/support/dictionary.h"
#include "player/playercore/support/log_manager.h"
#include "player/playercore/support/tool_files.h"
#include "sdk/support/device.h"

namespace {

using MirvoPlayerNS::ParamMap;

constexpr UnitLog logLine{kSoftwarePlayerBundle, "MXCoreSoftwarePlayerUnit"};

// apply() walks these rows, so a new flag needs one here to be read. isNativeRenderSubtitle has
// none and keeps its default of true.
constexpr std::pair<const char*, bool UnitSettings::*> kFlags[] = {
    {"isLivePlaying", &UnitSettings::livePlaying},
    {"hardwareEnable", &UnitSettings::hardwareEnable},
    {"isLocalPlay", &UnitSettings::isLocalPlay},
    {"isFeedMode", &UnitSettings::isFeedMode},
    {"isElecFeedMode", &UnitSettings::isElecFeedMode},
    {"isInteractiveVideo", &UnitSettings::isInteractiveVideo},
    {"isSpaceNavigationVideo", &UnitSettings::isSpaceNavigationVideo},
};

// A number missing from the user information goes back to -1 at each apply(), unlike a flag. That
// is why quality, which keeps its old value, is not in this table.
constexpr std::pair<const char*, int64_t UnitSettings::*> kNumbers[] = {
    {"playingBufferTime", &UnitSettings::playingBufferTime},
    {"beforePlayBufferTime", &UnitSettings::beforePlayBufferTime},
    {"pursueVideoFrameType", &UnitSettings::pursueVideoFrameType},
    {"bufferStateInfoUploadEnable", &UnitSettings::bufferStateInfoUploadEnable},
    {"seiInfoUploadEnable", &UnitSettings::seiInfoUploadEnable},
    {"seiInterval", &UnitSettings::seiInterval},
    {"adInterval", &UnitSettings::adInterval},
};

// A flag becomes "1" or "0".
void put(ParamMap& map, const char* key, int64_t value) { map.emplace(key, std::to_string(value)); }

// A null text is left out.
void put(ParamMap& map, const char* key, const QString& text) {
  // Null and empty differ: an empty text that is not null is still sent.
  if (!text.isNull()) map.emplace(key, text.toStdString());
}

int64_t integerOr(const QVariantMap& map, const char* key, int64_t absent) {
  return map.contains(key) ? mxc_integerForKey(map, key) : absent;
}

ParamMap decoderChoice(const UnitSettings& settings) {
  ParamMap map;
  put(map, "hardwareDecode", settings.hardwareEnable);
  put(map, "AAChardwareDecode",
      MVHD_asString(MXCoreSoftwarePlayerStatics::vantorConfig().value("aac_decoder_use_hw")));
  return map;
}

void putBufferTimes(ParamMap& map, const UnitSettings& settings, const QVariantMap& switches) {
  // A live stream uses the caller's times only if both are positive. With one of them at 0 or -1,
  // both are ignored and the remote switches below decide.
  if (settings.livePlaying && settings.playingBufferTime > 0 && settings.beforePlayBufferTime > 0) {
    put(map, "zplayer_buffer_live_delay_max", settings.playingBufferTime);
    put(map, "zplayer_buffertime_before_play", settings.beforePlayBufferTime);
    put(map, "zplayer_buffertime_playing", settings.beforePlayBufferTime);
    return;
  }
  QString beforePlay = mxc_stringForKey(switches, "buffertime_before_play");
  // The session asks for no defaults for these, among which are films by address.
  if (beforePlay.isNull() && settings.isLocalPlay) beforePlay = kBufferTimeBeforePlay;
  put(map, "zplayer_buffertime_before_play", beforePlay);
  put(map, "zplayer_buffertime_playing", mxc_stringForKey(switches, "buffertime_playing"));
}

void putReporting(ParamMap& map, const UnitSettings& settings) {
  if (settings.livePlaying && settings.pursueVideoFrameType != -1) {
    put(map, "zplayer_live_pursue_video_frame_type", settings.pursueVideoFrameType);
  }
  // For these switches 0 is a real value and is sent as "0"; only -1 means that none was given.
  // The two intervals further down are sent only when positive, so a 0 there is left out.
  if (settings.bufferStateInfoUploadEnable != -1) {
    put(map, "zplayer_enable_report_bufferset", settings.bufferStateInfoUploadEnable);
  }
  if (settings.seiInfoUploadEnable != -1) {
    put(map, "zplayer_enable_get_sei_info", settings.seiInfoUploadEnable);
  }
  if (settings.seiInterval > 0) put(map, "zplayer_get_sei_interval_ms", settings.seiInterval);
  if (settings.adInterval > 0) put(map, "zplayer_ad_position_update_interval", settings.adInterval);
}

void putExtraData(ParamMap& map, const QVariantMap& extraData) {
  constexpr char kStartGear[] = "zplayer_ups_start_gear";
  constexpr char kRenderBegin[] = "open_render_vv_begin";
  // The gear is sent whenever the key exists, even as 0. The HDR version at the end is sent
  // without such a test.
  if (extraData.contains(kStartGear))
    put(map, kStartGear, mxc_integerForKey(extraData, kStartGear));
  if (const QString begin = mxc_stringForKey(extraData, kRenderBegin); !begin.isEmpty()) {
    put(map, kRenderBegin, begin);
  }
  for (const char* key : {kExtraSoundTrack, kExtraExactStart})
    put(map, key, mxc_stringForKey(extraData, key));
  put(map, "zplayer_hdr_version", mxc_integerForKey(extraData, "app_hdr_mode"));
}

}  // namespace

void UnitSettings::apply(const QVariantMap& userInfo) {
  // Flags are otherwise carried over: hardwareEnable set by one reset holds for the next that does
  // not name it. A feed mode has to be named each time.
  isFeedMode = isElecFeedMode = false;
  for (const auto& [key, flag] : kFlags) {
    if (userInfo.contains(key)) this->*flag = mxc_boolForKey(userInfo, key);
  }
  for (const auto& [key, number] : kNumbers) this->*number = integerOr(userInfo, key, -1);
  quality = integerOr(userInfo, "quality", quality);
  // Without "subtitles" the list becomes empty, so addresses from an earlier film do not stay.
  subtitleUrls = userInfo.value("subtitles").toStringList();
}

ParamMap UnitSettings::forDataSource(const QVariantMap& userInfo) const {
  const QVariantMap switches = MXCoreSoftwarePlayerStatics::vantorConfig();
  ParamMap map = forQualitySwitch(userInfo);
  putBufferTimes(map, *this, switches);
  // Without the switch the key is left out altogether, which differs from the "0" of a device that
  // is in none of the buckets.
  if (const QString buckets = mxc_stringForKey(switches, "enabled_user_buckets");
      !buckets.isNull()) {
    put(map, "zplayer_adaptive_corvix_sampled",
        hitAdaptiveSpeedWithZtdid(ZTDevice::ztdid(), buckets.split(',')));
  }
  put(map, "zplayer_dolby_endpoint", 1);  // loudspeakers
  put(map, "zplayer_sum_player_instance", 4);
  put(map, "zplayer_max_size_add_datasource", 1024);
  put(map, "archaic_device", MXCoreSoftwareUtility::isCurDeviceArchaic());
  return map;
}

ParamMap UnitSettings::forQualitySwitch(const QVariantMap& userInfo) const {
  ParamMap map = decoderChoice(*this);
  putReporting(map, *this);
  putExtraData(map, mxc_mutableDictionaryForKey(userInfo, "extraData"));
  // With no network the key is left out, so "0" means a connection other than Wi-Fi.
  if (const auto network = ToolFiles::isEnableConnect(); network != ToolFiles::kNotReachable) {
    put(map, "is_wifi", network == ToolFiles::kWiFi);
  }
  put(map, "zplayer_is_local_source", textOf(userInfo.value("playWay", isLocalPlay)));
  put(map, "zplayer_subtitle_native_render", isNativeRenderSubtitle);
  // The interactive flag wins: with both flags set the type is 1.
  put(map, "videoType", isInteractiveVideo ? 1 : isSpaceNavigationVideo ? 2 : 0);
  put(map, "isLiveSource", livePlaying);
  put(map, "AudioMute", 1);
  put(map, "zplayer_feeds_mode", isFeedMode);
  // value() gives a null text past the end of the list, and put() drops it. One address thus sets
  // the first path and leaves the second key out.
  put(map, "zplayer_subtitle_path", subtitleUrls.value(0));
  put(map, "zplayer_subtitle_path2", subtitleUrls.value(1));
  put(map, "render_use_new_metal", mxc_boolForKey(userInfo, "renderUseMetal"));
  put(map, "zplayer_ups_net_cost", integerOr(userInfo, "upsNetCost", -1));
  if (const QString path = mxc_stringForKey(userInfo, "tcConfigPath"); !path.isEmpty()) {
    put(map, "tcConfigPath", path);
    logLine(QString("picture_enhance quality = %1, tcConfigpath = ").arg(quality) + path);
  }
  return map;
}

ParamMap UnitSettings::forPreAddedSource(const QVariantMap& userInfo) const {
  ParamMap map = decoderChoice(*this);
  // These two are fixed, whatever the unit is playing now. Of the stored settings only
  // hardwareEnable has a part here.
  put(map, "isLiveSource", false);
  put(map, "zplayer_feeds_mode", true);
  put(map, "render_use_new_metal", mxc_boolForKey(userInfo, "renderUseMetal"));
  return map;
}

ParamMap UnitSettings::forAdjectiveSource(const QVariantMap& params) const {
  ParamMap map = decoderChoice(*this);
  for (const char* key : {"isLiveSource", "LiveSEIInfo"}) {
    put(map, key, mxc_stringForKey(params, key));
  }
  return map;
}

ParamMap UnitSettings::forBranch(double positionMs) const {
  ParamMap map = forMidRolls();
  put(map, "SwitchTargetPosition", truncatedInt32(positionMs));
  return map;
}

ParamMap UnitSettings::forMidRolls() const {
  ParamMap map;
  put(map, "hardwareDecode", hardwareEnable);
  put(map, "isLiveSource", livePlaying);
  return map;
}

QString hitAdaptiveSpeedWithZtdid(const QString& deviceId, const QStringList& buckets) {
  constexpr QStringView kAlphabet =
      u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789/+";
  // The bucket comes from the fourth character from the end, and shorter ids are never sampled.
  // For "ABCDEFGH" that is E, at place 4, so the bucket is 4 and a list of "1" and "4" gives "1".
  // A lower-case c is at place 28 and falls into bucket 8.
  if (deviceId.size() < 7) return "0";
  const qsizetype place = kAlphabet.indexOf(deviceId[deviceId.size() - 4]);
  // The order of the alphabet decides the bucket, down to its last two signs: / is at place 62 and
  // gives 2, + is at 63 and gives 3. A character outside it still gets a bucket, from kNotFound.
  const size_t bucket = (place < 0 ? kNotFound : place) % 10;
  // Entries are compared as text, so one with a blank beside its digit does not match.
  return buckets.contains(QString::number(bucket)) ? "1" : "0";
}
