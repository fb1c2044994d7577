// Settings on their way from the store and the parameters to the core players.

#include "media/configcenter/store/config_center.h"
#include "media/libnetcache/tools/mv_codes.h"
#include "player/session/base/session_utils.h"
#include "player/session/controller/mirvo_player.h"
#include "player/session/playlist/playlist_parser.h"
#include "player/session/tuning/item_options.h"
#include "player/session/tuning/param_lists.h"
#include "player/session/tuning/source_params.h"

namespace MirvoPlayerNS {
namespace {

// An empty text means the switch is not set and gives back `absent`. Every other text goes through
// LeadingInt32, so a stored "0" overrides a default of 1.
int remoteInteger(const ConfigCenter::Provider& provider, const char* group, const char* key,
                  int absent) {
  const std::string text = ConfigCenter::getInstance()->getRemoteConfig(provider, group, key);
  if (text.empty()) return absent;
  logInfo("Get Vantor Config %s: %s", key, text.c_str());
  return LeadingInt32(text);
}

// Serves log lines only: a property that is not set shows up as "0" instead of a gap.
std::string textOrZero(Property property) {
  const std::string text = configText(property);
  return text.empty() ? "0" : text;
}

}  // namespace

// Has to run before loadConfigsForSource, which branches on mIsLocalSource and passes mWifi on to
// the config center.
void MirvoPlayer::readSourceFlags(const ParamMap& params) {
  mReports.mAbrStreamType = -1;
  // Only 0 and 1 are taken over; with another number mWifi keeps what it had.
  if (const int wifi = getMapInt(params, "is_wifi"); wifi == 0 || wifi == 1) mSettings.mWifi = wifi;
  if (const auto network = getMapString(params, "proto_network"); !network.empty()) {
    CorvaPlayer::setNetCacheProperty(kPropertyNetwork, network);
  }
  mSettings.mArchaicDevice = getMapInt(params, "archaic_device");
  // A negative number becomes 0, so the later tests for `> 0` and for `!= 0` agree on what a local
  // film is.
  mSettings.mIsLocalSource = std::max(getMapInt(params, "zplayer_is_local_source"), 0);
  const std::string codec = getMapString(params, "zplayer_source_codec_type");
  if (mSettings.mIsLocalSource > 0 && !codec.empty()) {
    // "H264" is looked for first, then "H265", so a text that names both gives 1. With a remote
    // film or an empty codec text the earlier mSourceCodecType stays.
    mSettings.mSourceCodecType = contains(codec, "H264") ? 1 : contains(codec, "H265") ? 2 : 0;
  }
}

// A film on this machine does without most remote switches.
CachedAdRule MirvoPlayer::loadConfigsForSource(const ParamMap& params) {
  // Either pulls the whole set of configs or, for a local film with the switch off, asks for just
  // the four keys below. The CachedAdRule it returns goes to finishSetUp.
  const int local = mSettings.mIsLocalSource;
  int enable = 1;
  if (local > 0) {
    // Without a remote value the default depends on the kind of local film: `local != 1` gives 0
    // for 1, so the configs are left out, and 1 for 2, so they are pulled. A remote value
    // overrides both.
    enable = remoteInteger(listener(), "network_retry_config", "enable_get_configs_for_local",
                           local != 1);
    logInfo("mIsLocalSource:%d, mSourceCodecType:%d, enable:%d", local, mSettings.mSourceCodecType,
            enable);
  }
  CachedAdRule rule;
  // Once the configs are loaded this branch is taken whatever the switch says, and pullConfigs
  // returns at once. The rule then goes back with its defaults, skip 1 and 300,000 µs; the two
  // keys for it are asked only further down.
  if (enable != 0 || mSettings.mConfigsLoaded) {
    pullConfigs(params);
    return rule;
  }
  rule.skip = remoteInteger(listener(), "player_engine_buffer", "player_cache_skip_ad", rule.skip);
  rule.timeoutUs =
      remoteInteger(listener(), "player_engine_buffer", "player_cache_ad_timeout", rule.timeoutUs);
  // Each setting is its own default, so a key without a remote value leaves it unchanged.
  const auto ask = [this](const char* key, int& setting) {
    setting = remoteInteger(listener(), "network_retry_config", key, setting);
  };
  ask("enable_accurate_seek", mSettings.mEnableAccurateSeek);
  ask("enable_accurate_seek_duration", mSettings.mEnableAccurateSeekDuration);
  logTagged("mIsLocalSource:%d, not get configs!", local);
  return rule;
}

void MirvoPlayer::pullConfigs(const ParamMap& params) {
  // The pull happens once; while mConfigsLoaded is set, later sources reuse what mSettings already
  // holds.
  if (mSettings.mConfigsLoaded) return;
  logInfo("before getConfigsFromJava");
  // The fetch comes before getConfigsFromConfigCenter, which applies the store to mSettings. In
  // the other order the settings would be filled without what this fetch brings.
  ConfigCenter::getInstance()->getConfigsFromJava(listener(), liveFlagOf(params), mSettings.mWifi);
  logInfo("after getConfigsFromJava");
  getConfigsFromConfigCenter();
  logInfo("after getConfigsFromConfigCenter");
  mSettings.mConfigsLoaded = true;
}

void MirvoPlayer::getConfigsFromConfigCenter() {
  logInfo("MirvoPlayer::getConfigsFromConfigCenter");
  // The net cache setter is handed over as a function, so one pass over the store can serve both
  // mSettings and the net cache.
  applyConfigStore(mSettings, CorvaPlayer::setNetCacheProperty, TimeOfDay::now());
}

// Reads mRemoteNetcacheHls, so setDataSource calls it after the configs. The remote value stays in
// a field of its own: a URL with the parameter sets mEnableNetcacheHls to 0, and the next URL
// without it gets the remote value back. gDisableNetcache is global and follows the URL seen last.
void MirvoPlayer::chooseNetcache(std::string_view url) {
  const bool disabled = contains(url, kDisableNetcacheParam);
  gDisableNetcache = disabled;
  mSettings.mEnableNetcacheHls = disabled ? 0 : mSettings.mRemoteNetcacheHls;
}

// Pre-rolls, first slice and movie all pass through here before addItemPlayer, so that the item
// carries its parameters when its core player is made.
void MirvoPlayer::applyDataSourceParams(const ParamMap& params, Item& item) {
  readSourceParams(params, item, mSettings, listener().get(), CorvaPlayer::setNetCacheProperty);
}

void MirvoPlayer::setCorvaPlayerHeaders(SourceOptions& options, Item& item) {
  logInfo(
      "MirvoPlayer::setCorvaPlayerHeaders, playlistItem:%d, video_type:%d, scheme:%d, "
      "stream_type:%d, AACHw:%d, isHW:%d, enableNetcacheHls:%s",
      item.isPlaylist, item.type, item.scheme, item.streamType, item.aacHardwareDecode,
      item.hardwareDecode, mSettings.mEnableNetcacheHls ? "1" : "0");
  // The length handed over is that of the movie, whichever item the options are for. For an
  // advertisement it is still the sum of the film's slices.
  fillSourceOptions(options, item, mSettings, mMoviePlayItem.totalSeconds());
  logTagged("[REZURE]:setCorvaPlayerHeaders useHW:%d", item.hardwareDecode);
  // Both lines are logged only if fillSourceOptions has put the option in, so they have to follow
  // it.
  if (options.valueOf("zplayer ups net cost")) {
    logTagged("Set Config zplayer ups net cost %d", mSettings.mUpsNetCost);
  }
  if (options.valueOf("zplayer ups start gear")) {
    logTagged("Set Config zplayer ups start gear %d", mSettings.mUpsStartGear);
  }
}

// Writes prepareTimeout and loadingTimeout into the item itself, both in µs. A null item is logged
// and left.
void MirvoPlayer::calculatePrepareAndLoadTimeout(Item* item) {
  if (!item) return logInfo("Get invalid input");
  fillTimeouts(*item, mSettings);
  logInfo("Calculate prepare and load timeout for id(%d): %d/%d", item->playerid,
          item->prepareTimeout, item->loadingTimeout);
}

// Works out the buffer times for one player, keeps them in mSettings and sends them. mSettings
// holds a single set, so the last call wins: initDataSource calls this for the movie first and
// then for the item that opens the viewing.
void MirvoPlayer::setLoadingBufferTime(int id, int hd) {
  const Item* item = getPlaylistItemByID(id);
  // `<= kItemSwitchTarget` lets in the movie (0) and a switch target (1). An advertisement (4 and
  // up) with feedMode set still gets playingBufferTime, and so does an id that belongs to no item.
  const bool feed = item && item->type <= kItemSwitchTarget && item->feedMode;
  selectMaxBufferDuration(hd);
  mSettings.mBufferTimePlaying =
      feed ? mSettings.mFeedBufferTime : playingBufferTime(mSettings, hd);
  logInfo("Set Loading Buffer Time: %d, res_hd: %d", mSettings.mBufferTimePlaying, hd);
  // Builds its list from mSettings, so both the maximum and the playing time must be stored before
  // it.
  applyBufferTimes(id);
  action_controller_loading(id);
}

void MirvoPlayer::selectMaxBufferDuration(int hd) {
  mSettings.mMaxBufferDuration = maxBufferDuration(mSettings, hd);
}

void MirvoPlayer::applyBufferTimes(int id) {
  setParameter(KEY_PARAMETER_HAL_BUFFER_TIME, bufferTimeList(mSettings), id);
}

void MirvoPlayer::action_controller_loading(int id) {
  setParameter(kKeyLoadingControl, storedList(kKeyLoadingControl), id);
}

// Runs for the movie once its player is active. Speed control goes before the multi task step,
// which logs the mSpeedControlEnabled that was set there.
void MirvoPlayer::applyNetworkConfigs(const Item& item) {
  const bool isMaster = item.scheme == kSchemeRawMaster;
  applyPlayerMonitorConfig(item.playerid);
  applySpeedControlConfig(item.playerid, item.hd, isMaster);
  applyZeruvidConfig(item.playerid);
  applyAiAbrConfig(item.playerid);
  applyMultiTaskConfig(item.playerid, isPeerUrl(item.url), isMaster);
}

void MirvoPlayer::applyPlayerMonitorConfig(int id) {
  setParameter(kKeyMonitorConfig, storedList(kKeyMonitorConfig), id);
}

void MirvoPlayer::applySpeedControlConfig(int id, int hd, bool isMaster) {
  // Only the value 1 leaves speed control out, and mSpeed then keeps its earlier contents; a local
  // film marked 2 goes on.
  if (mSettings.mIsLocalSource == 1) return;
  const Item* item = getPlaylistItemByID(id);
  const int mode = speedControlMode(mSettings.mAdaptiveCorvixSampled, item ? item->url : "",
                                    isMaster, TimeOfDay::now());
  mSpeed.mSpeedControlSession = configText("speed_control_session");
  mSpeed.mSpeedControlEnabled = mode != 0;
  mSpeed.mbEnableAASC = mode;
  // These properties carry no player id, unlike the parameters below. Mode 0 is written too, as
  // "-1" and "0", so that nothing from an earlier film with speed control stays in force.
  CorvaPlayer::setNetCacheProperty(
      kPropertyInitialSpeed, mode ? configText("adaptive_speed_control_initial_speed") : "-1");
  CorvaPlayer::setNetCacheProperty(kPropertyBufferControl, mode ? "1" : "0");
  if (mode != 0) {
    // With session "s1" and mode 2 the tag reads "VantorSession_s1, ab_enable_2".
    const std::string tag =
        "VantorSession_" + mSpeed.mSpeedControlSession + ", ab_enable_" + intToString(mode);
    CorvaPlayer::configByPlayerId(id, MV_SET_TAG, tag.c_str());
  }
  // Sent for mode 0 as well. The list is made from mSpeed, so it has to come after the fields
  // above.
  setParameter(kKeySpeedControl, speedControlList(mSpeed, hd), id);
}

void MirvoPlayer::applyZeruvidConfig(int id) {
  // The same key names the list in the store and the parameter of the player, so a further list of
  // this sort needs just its key here.
  for (const CoreKey key : {kKeyZeruvidGears, kKeyZeruvidTimeouts, kKeyZeruvidStart, kKeyImpairment,
                            kKeyExternalBuffer}) {
    setParameter(key, storedList(key), id);
  }
}

void MirvoPlayer::applyAiAbrConfig(int id) { setParameter(kKeyAiAbr, storedList(kKeyAiAbr), id); }

// isPeer and isMaster go into the log line only; the lists that are sent come from the store
// unchanged.
void MirvoPlayer::applyMultiTaskConfig(int id, bool isPeer, bool isMaster) {
  playerLogTagged(this, id, kLogInfo, kSessionTag,
                  "Multi task num: %d, speed_control: %d, p2p: %d, is_master: %d, enable_p2p: %s, "
                  "enable_abr: %s",
                  mSpeed.mCurTaskNum, mSpeed.mSpeedControlEnabled, isPeer, isMaster,
                  textOrZero("multi_download_ctl_enable_for_p2p").c_str(),
                  textOrZero("multi_download_ctl_enable_for_abr").c_str());
  mSpeed.mTaskCfgSession = configText("multi_download_ctl_session");
  setParameter(kKeyMultiTask, storedList(kKeyMultiTask), id);
  setParameter(kKeyIpTable, storedList(kKeyIpTable), id);
}

}  // namespace MirvoPlayerNS
