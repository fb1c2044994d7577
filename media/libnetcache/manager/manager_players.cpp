// CMVCacheManager: statistics and settings by player.

#include <algorithm>
#include <cstring>

#include "media/libnetcache/manager/manager_log.h"
#include "media/libnetcache/manager/mv_cache_manager.h"
#include "media/libnetcache/tools/mv_callbacks.h"

namespace {
// Settings that carry no value.
constexpr std::pair<int32_t, MVCommand> kBareCommands[] = {
    {MV_SET_STOP_DOWNLOAD, MV_CMD_ABORT},
    {MV_SET_RESUME_DOWNLOAD, MV_CMD_RESUME},
    {MV_SET_SWITCH_TO_P2P, MV_CMD_SWITCH_TO_P2P},
    {MV_SET_REPORT_URLS, MV_CMD_REPORT_URLS},
    {MV_SET_SPARE, MV_CMD_SPARE},
};

// `configByPlayerId` refuses these without a value, because `commandFor` or `setTag` is going to
// read it. A new key whose value is read there belongs in this list too.
constexpr int32_t kSettingsWithValue[] = {
    MV_SET_LIMIT_SPEED, MV_SET_PRELOAD_SIZE, MV_SET_TAG,           MV_SET_SWITCH_IP,
    MV_SET_STREAM_TYPE, MV_SET_MAX_TASK_NUM, MV_SET_SWITCH_DOMAIN,
};

// These go to each source of the player, other settings only to the first one in the list.
constexpr int32_t kSettingsOfAllPeriods[] = {
    MV_SET_LIMIT_SPEED,
    MV_SET_STOP_DOWNLOAD,
    MV_SET_RESUME_DOWNLOAD,
};

// The cast is unchecked: `T` must be the type that the caller's pointer really has for the code at
// hand.
template <class T>
const T& In(const void* value) {
  return *static_cast<const T*>(value);
}

// Returns 0. Without a value, `out` stays as it is.
template <class T>
int32_t Answer(void* out, std::optional<T> value) {
  if (value) *static_cast<T*>(out) = *value;
  return 0;
}
}  // namespace

// An unknown code, or a player without a running source, also gives 0 and leaves the request as it
// was. So the caller has to look for the answer in the request, not in the result.
int32_t CMVCacheManager::query(int32_t playerId, MVMessage& request) {
  if (request.msgCode == MV_QUERY_DOWNLOAD_SPEED) return queryDownloadSpeed(playerId, request);
  if (request.msgCode != MV_QUERY_SOURCE_INFO) return 0;
  if (const auto source = mSources.findRunning(playerId)) source->getInfo(request);
  return 0;
}

int32_t CMVCacheManager::queryDownloadSpeed(int32_t playerId, MVMessage& request) {
  MVDownloadStatInfo info;
  const bool told = getDownloadStatInfo(playerId, info) == 0;
  if (!told && playerId < 0) return -1;
  // The source's own figure comes first; the player's statistics stand in when the source answers
  // with an error.
  request.setDouble("download_speed", told ? info.speed : mPlayers->speed(playerId));
  return 0;
}

int32_t CMVCacheManager::getDownloadStatInfo(int32_t playerId, MVDownloadStatInfo& info) {
  TRACE_CALL("playerid[%d]", playerId);
  const auto source = mSources.findRunning(playerId);
  const int32_t result = source ? source->getDownloadStatInfo(info) : 0;
  TRACE_CALL("playerid[%d], ret[%d]", playerId, result);
  return result;
}

// The code decides what `out` must point to: an `int32_t` for MV_PLAYER_PERIOD_BYTES, an `int64_t`
// for MV_PLAYER_TOTAL_BYTES, a `char*` for MV_PLAYER_HOST_NAME. A smaller object would be written
// past its end. A code without a case leaves `out` alone and gives 0.
int32_t CMVCacheManager::getInfoByPlayerId(int32_t playerId, int32_t code, void* out) {
  if (playerId < 0 || !out) return -1;
  MVPlayerStatistics& players = *mPlayers;
  switch (code) {
    case MV_PLAYER_PERIOD_BYTES:
      // Limited while it still has 64 bits: 3,000,000,000 bytes are answered as 2,147,483,647 and
      // don't turn negative.
      return Answer<int32_t>(out, std::min<int64_t>(players.takePeriodBytes(playerId), INT32_MAX));
    case MV_PLAYER_FREE_MEMORY:
      return Answer<int64_t>(out, mvcache_get_free_memory_kb());
    case MV_PLAYER_INITIAL_SPEED:
      // The setting is written first and then read back through `out`. One that isn't above 0
      // gives way to "initial_speed", or to -1 without that. When no setting is stored, it is the
      // caller's own value that is tested, so `out` must be initialized.
      Answer(out, players.speedSetting(playerId));
      return In<int32_t>(out) > 0 ? 0 : Answer<int32_t>(out, initialSpeedOr(-1));
    case MV_PLAYER_TOTAL_BYTES:
      return Answer<int64_t>(out, players.totalBytes(playerId));
    case MV_PLAYER_DOWNLOAD_TIME:
      return Answer<int64_t>(out, players.takeDownloadTimeUs(playerId));
    case MV_PLAYER_STORAGE_BYTES:
      // Storage always gets an answer, 0 if nothing was counted. The two cases below leave `out`
      // as it is when there is no count.
      return Answer<int64_t>(out, players.bytesFrom(playerId, players.kStorage).value_or(0));
    case MV_PLAYER_DIRECT_BYTES:
      return Answer(out, players.bytesFrom(playerId, players.kDirect));
    case MV_PLAYER_PEER_BYTES:
      return Answer(out, players.bytesFrom(playerId, players.kPeer));
    case MV_PLAYER_TASK_LIMIT:
    case MV_SET_MAX_TASK_NUM:
      return Answer<int32_t>(out, players.taskLimit(playerId));
    case MV_PLAYER_ERROR_EVENTS:
      return Answer<int32_t>(out, players.errorEvents(playerId));
    case MV_PLAYER_HOST_NAME:
      return getHostName(playerId, static_cast<char**>(out));
    case MV_SET_TAG:
      // Hands out the pointer that the statistics returned; no copy is made here, unlike for the
      // host name.
      if (const char* tag = players.tag(playerId)) Answer<const char*>(out, tag);
      return 0;
    default:
      return 0;
  }
}

// On success `*name` comes from `strdup`, and the caller must free it. Without a source it isn't
// written at all.
int32_t CMVCacheManager::getHostName(int32_t playerId, char** name) const {
  kManagerLog.log(LOG_INFO, "enter get host name, %d", playerId);
  const auto source = mSources.findOfPlayer(playerId);
  if (!source) {
    kManagerLog.log(LOG_INFO, "cannot find source");
    return -1;
  }
  MVMessage query;
  // If the source fills in no host, the caller gets an empty string and 0, not an error.
  query.setString("host_name", "");
  source->getInfo(query);
  const std::string host = query.stringOr("host_name");
  *name = strdup(host.c_str());
  if (!*name) return -1;
  kManagerLog.log(LOG_INFO, "get host name: %s, %s", host.c_str(), *name);
  return 0;
}

// The types differ from those of `getInfoByPlayerId`: MV_PLAYER_STORAGE_BYTES is added as an
// `int32_t` but answered as an `int64_t`, and MV_PLAYER_DOWNLOAD_TIME takes a mark here but
// answers with a time. Only MV_PLAYER_ERROR_EVENTS may come without a value, since it just counts.
int32_t CMVCacheManager::setInfoByPlayerId(int32_t playerId, int32_t code, const void* value) {
  if (playerId < 0 || (!value && code != MV_PLAYER_ERROR_EVENTS)) return -1;
  MVPlayerStatistics& players = *mPlayers;
  switch (code) {
    case MV_PLAYER_PERIOD_BYTES:
      players.addBytes(playerId, In<int32_t>(value));
      break;
    case MV_PLAYER_DOWNLOAD_TIME:
      // 0 marks the start of a download and 1 its end; other values do nothing.
      if (In<int32_t>(value) == 0) players.downloadStarted(playerId);
      if (In<int32_t>(value) == 1) players.downloadEnded(playerId);
      break;
    case MV_PLAYER_SPEED:
      players.setSpeed(playerId, In<double>(value));
      break;
    case MV_PLAYER_STORAGE_BYTES:
      players.addBytesFrom(playerId, players.kStorage, In<int32_t>(value));
      break;
    case MV_PLAYER_DIRECT_BYTES:
      players.addBytesFrom(playerId, players.kDirect, In<int32_t>(value));
      break;
    case MV_PLAYER_PEER_BYTES:
      players.addBytesFrom(playerId, players.kPeer, In<int32_t>(value));
      break;
    case MV_PLAYER_ERROR_EVENTS:
      players.countErrorEvent(playerId);
      break;
  }
  return 0;
}

int32_t CMVCacheManager::configByPlayerId(int32_t playerId, int32_t key, const void* value) {
  kManagerLog.trace("Enter configByPlayerId, Id(%d), key(%d)", playerId, key);
  if (playerId < 0 || (!value && std::ranges::count(kSettingsWithValue, key) > 0)) return -1;
  // Neither this key nor the next needs a source, so both are handled before the search that may
  // fail. This one acts on the storage as a whole, whatever the player.
  if (key == MV_SET_CLEAR_CACHE) {
    if (const auto storage = getStorage()) storage->clearCachedFiles();
    return 0;
  }
  if (key == MV_SET_CLEAR_COUNTERS) {
    mPlayers->clearCounters(playerId);
    return 0;
  }
  // Stored before the search, so that the tag is kept even if the player has no source yet and the
  // call gives -1.
  if (key == MV_SET_TAG) mPlayers->setTag(playerId, static_cast<const char*>(value));

  // The latest source has to come first, since `resize(1)` below keeps the front one. The list
  // must not be empty by then, or `resize` would add a null reference.
  auto sources = mSources.allOfPlayer(playerId);
  if (sources.empty()) {
    kManagerLog.report(LOG_INFO, playerId, "cannot find source by playerid: %d", playerId);
    return -1;
  }
  // A stream has a source for each period, and it is the latest that downloads.
  if (std::ranges::count(kSettingsOfAllPeriods, key) == 0) sources.resize(1);
  // Built once, before the loop, so that what `commandFor` remembers is stored once, however many
  // sources there are. A key that gives no command, such as MV_SET_TAG, still ends with 0.
  if (std::optional<MVMessage> command = commandFor(playerId, key, value)) {
    for (const MVRefPtr<MVSource>& source : sources) source->config(*command);
  }
  return 0;
}

// Also remembers what later sources of the player need. Nothing for a key that tells a source
// nothing.
std::optional<MVMessage> CMVCacheManager::commandFor(int32_t playerId, int32_t key,
                                                     const void* value) {
  // These come first and don't touch `value`, which may be null for them.
  for (const auto& [setting, code] : kBareCommands) {
    if (key == setting) return MVMessage(code);
  }
  // The speed limit and the preload size leave `msgCode` at its default and are told apart by
  // their keys. The other settings name a command.
  MVMessage command;
  switch (key) {
    case MV_SET_LIMIT_SPEED:
      // Sources get the speed that was settled on, not the negative one that the caller may have
      // passed.
      command.setInt32("limit_speed", applySpeedSetting(playerId, In<int32_t>(value)));
      return command;
    case MV_SET_PRELOAD_SIZE:
      command.setInt64("preload_size", In<int32_t>(value));
      return command;
    case MV_SET_SWITCH_IP:
      command.msgCode = MV_CMD_SWITCH_IP;
      command.setInt32("dl_water_level_switch_ip", In<MVSwitchIpRequest>(value).waterLevelMs);
      command.setString("candidate_ip", In<MVSwitchIpRequest>(value).candidateIp);
      return command;
    case MV_SET_STREAM_TYPE:
      command.msgCode = MV_CMD_STREAM_TYPE;
      command.setString("streamtypecode", static_cast<const char*>(value));
      return command;
    case MV_SET_MAX_TASK_NUM:
      mPlayers->setTaskLimit(playerId, In<int32_t>(value));
      command.msgCode = MV_CMD_MAX_TASK_NUM;
      command.setInt32("max_task_num", In<int32_t>(value));
      return command;
    case MV_SET_SWITCH_DOMAIN:
      command.msgCode = MV_CMD_SWITCH_DOMAIN;
      command.setString("switchDomainName", static_cast<const char*>(value));
      return command;
    default:
      return std::nullopt;
  }
}

// A negative speed asks for the configured one: with "initial_speed" at 800, -1 is stored and
// returned as 800, and without that entry it stays -1. 0 is kept as it is.
int32_t CMVCacheManager::applySpeedSetting(int32_t playerId, int32_t speed) {
  kManagerLog.log(LOG_INFO, "config download speed(%d)(%d)", playerId, speed);
  if (speed < 0) speed = initialSpeedOr(speed);
  mPlayers->setSpeedSetting(playerId, speed);
  kManagerLog.log(LOG_INFO, "config download speed -- (%d)(%d)", playerId, speed);
  return speed;
}

// The fallback serves both when there is no configuration and when it lacks the entry.
int32_t CMVCacheManager::initialSpeedOr(int32_t fallback) const {
  const auto config = getConfig();
  return config ? config->getInt32("initial_speed", fallback) : fallback;
}

void CMVCacheManager::setActivePlayer(int32_t playerId, int32_t flag) {
  mPlayers->setActivePlayer(playerId, flag != 0);
}

bool CMVCacheManager::checkActivePlayer(int32_t playerId) {
  return mPlayers->checkActivePlayer(playerId);
}
