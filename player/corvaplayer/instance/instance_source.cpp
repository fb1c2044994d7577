// What an instance is told before its prepare: the source with its options, and the window.

#include <unistd.h>

#include <algorithm>

#include "common/osal/clock_time.h"
#include "common/osal/number_text.h"
#include "player/corvaplayer/instance/corva_player_interface.h"
#include "player/corvaplayer/instance/log_fill.h"

namespace {
constexpr const char* kStartTime = "datasource_start_time_ms";

// What an option's text becomes: an item of the source's, of the engine's settings, or neither.
enum Effect { kText, kInt32, kInt64, kDouble, kEngineInt32, kEngineInt32AndText, kNoItem };

struct OptionRule {
  std::string_view key;
  Effect effect;
  const char* logText = nullptr;
  const char* emptyError = nullptr;  // for an option that must not be empty
};

// A macro, since string literals are joined only when they stand side by side in the source text;
// a constant couldn't be put in front of them. It is undefined again after the table.
#define P "CorvaPlayerInterface :SetDataSource, "
// The effect settles the type under which an item is stored, and it must suit the reader:
// completeEngineSettings() asks for "hls_buffer_time" with FindInt32() and for "source httpdns fp
// cb" with FindInt64(). A key that is missing here is stored as text, so a new number needs a row.
// With two rows for one key, the first counts.
constexpr OptionRule kOptionRules[] = {
    {kStartTime, kText, "SetDataSource,The last history position :(%ld)"},
    {"source force hardware decode", kInt32,
     "[REZURE]:CorvaPlayerInterface SetDataSource, isHW(%d) "},
    {"enable decoder hw retry soft", kEngineInt32,
     "CorvaPlayerInterface setDataSource, enableDecoderRetry(%d)"},
    {"render type", kEngineInt32AndText, "[REZURE]:" P "renderType(%d) "},
    {"consumer type", kText, "[ZSCREENSHOT]:CorvaPlayerInterface DConsumerType(%s) "},
    {"source aac hardware decode", kEngineInt32,
     "CorvaPlayerInterface:SetDataSource key(source aac hardware decode), isHW(%d) "},
    {"source subtitle path1", kText, "CorvaPlayerInterface :SetDataSubtitleSource, path:(%s) "},
    {"source subtitle path2", kText, "CorvaPlayerInterface :SetDataSubtitleSource, path:(%s) "},
    {"source subtitle native render", kInt32},
    {"source subtitle font path", kText,
     "CorvaPlayerInterface :SetDataSubtitleFontSource, path:(%s) "},
    {"source subtitle lib path", kText,
     "CorvaPlayerInterface :SetDataSubtitleLibSource, path:(%s) "},
    {"source subtitle default font", kText,
     "CorvaPlayerInterface :SetDataSubtitleDefaultFontSource, path:(%s) "},
    {"source httpdns fp cb", kInt64},
    {"source subtitle enable httpdns", kInt32},
    {"source enable netcache hls", kInt32, P "enableNetcacheHls(%d) "},
    {"datasource_live_type", kInt32, P "type(%d) "},
    {"datasource_local_type", kInt32, P "source's local type(%d) "},
    {"source codec type", kInt32, P "source's codec type(%d) "},
    {"decoder disable drop frame", kInt32, P "dropFrame(%d) "},
    {"decoder drop frame interval", kInt32, P "dropFrame(%d) "},
    {"source enable switch ip", kInt32, P "enableSwitchIpFlag(%d) "},
    {"source switch cdn to p2p duration", kInt32, P "switchCdnToP2pDuration(%d) "},
    {"source enable switch ip when buffer low", kInt32, P "enableSwitchIpBufferLow(%d) "},
    {"enable get brakka live sei info", kInt32, P "enable get sei (%d) "},
    {"get_sei_interval_ms", kInt32, P "get sei interval ms (%d) "},
    {"feed source mode", kInt32, "SetDataSource, enable FeedMode(%d) "},
    {"source enable accurate seek", kInt32, "SetDataSource, enable accurate seek(%d) "},
    {"source stream type", kInt32, "SetDataSource, get streamType(%d) "},
    {"source auto switch", kInt32, "SetDataSource, get autoSwitch(%d) "},
    {"hls_buffer_time", kInt32, "SetDataSource, hls buffer time(%d)"},
    {"hls_force_update_time", kInt32, "SetDataSource, hls force update time(%d)"},
    {"hls_enable_start_index_control", kInt32, "SetDataSource, hls start index control(%d)"},
    {"hls_max_reload_times", kInt32, "SetDataSource, hls max reload times(%d)"},
    {"source adaptive type", kInt32, "SetDataSource, get adaptiveType(%d) "},
    {"zplayer ups net cost", kInt32, "SetDataSource, get zplayer ups net cost(%d) "},
    {"zplayer ups start gear", kInt32, "SetDataSource, get zplayer ups start gear(%d) "},
    {"source select type", kInt32, "SetDataSource, get sourceSelectType(%d) "},
    {"fmp4_in_hls", kInt32, "SetDataSource, get fmp4_in_hls(%d) "},
    {"source seek mode", kInt32, "SetDataSource, seek speedup mode(%d)"},
    {"source enable calc seek buffer", kInt32,
     "SetDataSource, source enable calc seek buffer val(%d)"},
    {"hls_live_start_index", kInt32, "SetDataSource, hls live start index(%d)"},
    {"local_stream_seek_buffer", kInt32, "SetDataSource, get local stream seek buffer(%d) "},
    {"video-id", kText, "video-id:%s"},
    {"video-name", kText, "video-name:%s"},
    {"x-hide-urls-from-log", kNoItem},
    {"tc config path", kText, P "DSourceTcConfigPath value(%s) ",
     "SetDataSource set DSourceTcConfigPath but value is empty."},
    {"enable rebuild stream parser", kInt32, P "DSourceEnableRebuildStreamParser value(%d) ",
     "SetDataSource set DSourceEnableRebuildStreamParser but value is empty."},
    {"render use new metal", kNoItem},
    {"local hdr version", kNoItem},
    {"render half-filtered effect", kNoItem},
    {"long_time_4_first_frame", kNoItem},
    {"source_video_start_timeout_ms", kInt32, nullptr, P "DSourceVideoStartTimeoutMs empty"},
    {"player.hal.seek.buffer.dynamic_ratio", kDouble, nullptr,
     P "DSourceDynamicSeekBufferRatio empty"},
    {"source_enable_seek_inbuffer_control", kInt32, nullptr,
     P "DSourceEnableSeekInBufferControl empty"},
};
#undef P

// An unknown key gets a rule of its own: a text item, no log and no check for emptiness. That
// rule's key is only a view of the caller's string and mustn't outlive it.
OptionRule RuleOf(std::string_view key) {
  const auto* rule = std::ranges::find(kOptionRules, key, &OptionRule::key);
  return rule == std::end(kOptionRules) ? OptionRule{key, kText} : *rule;
}

// Numbers for the engine go into the settings, other items into the source, and "render type" into
// both: "3" becomes the text 3 in the source and the number 3 in the settings. kNoItem meets none
// of the conditions.
void SetItems(Effect effect, const std::string& key, const std::string& value, AMessage& source,
              AMessage& settings) {
  if (effect == kText || effect == kEngineInt32AndText) source.setString(key, value.c_str());
  if (effect == kInt32) source.setInt32(key, LeadingInt32(value));
  if (effect == kInt64) source.setInt64(key, LeadingInteger(value));
  if (effect == kDouble) source.setDouble(key, LeadingReal(value));
  if (effect == kEngineInt32 || effect == kEngineInt32AndText)
    settings.setInt32(key, LeadingInt32(value));
}
}  // namespace

int32_t CorvaPlayerInterface::SetDataSource(const char* url, const SourceOptionMap* options) {
  const std::scoped_lock lock(mLock);
  if (!url) return PLAYER_UNKNOWN_ERROR;
  // Only the first url counts: a later call returns PLAYER_OK and changes neither url nor options.
  // An empty url leaves mUrl empty, so the next call is again taken as the first.
  if (!mUrl.empty()) return PLAYER_OK;
  mUrl = url;
  // Before the options, which may be more than a message holds.
  mSourceParam.setPointer("keyedvector headers", &mSourceOptions);
  mSourceParam.setInt64("source_create_time", WallUs());
  if (!options) return PLAYER_OK;

  // mSourceParam holds the address of this member, set above, so the map is filled in place and
  // must live as long as the message is in use.
  mSourceOptions = *options;
  for (const auto& [key, value] : *options) applyOption(key, value);
  // Renames the entry in the map, overwriting a "datasource_buffer_high" that is already there.
  // The text item "buffer", which applyOption() put into mSourceParam, stays.
  if (auto buffer = mSourceOptions.extract("buffer"))
    mSourceOptions["datasource_buffer_high"] = buffer.mapped();
  // Must come after the loop, which has stored the same name as text; the number is to have the
  // last word.
  if (const auto offset = options->find("source offset"); offset != options->end()) {
    // The option is in milliseconds and the item in ticks. Clamping before the multiplication
    // keeps the product within int64, on the negative side too.
    constexpr int64_t kMost = INT64_MAX / kTicksPerMs;
    mSourceParam.setInt64(offset->first,
                          std::clamp(LeadingInteger(offset->second), -kMost, kMost) * kTicksPerMs);
  }
  if (const auto length = options->find("source length"); length != options->end())
    mSourceParam.setInt64(length->first, LeadingInteger(length->second));
  return PLAYER_OK;
}

void CorvaPlayerInterface::applyOption(const std::string& key, const std::string& value) {
  const OptionRule rule = RuleOf(key);
  // Leaves before an item or member is written, so an earlier value stays.
  if (rule.emptyError && value.empty()) return log().error("%s", rule.emptyError);
  SetItems(rule.effect, key, value, mSourceParam, *mpEngineParam);
  if (rule.logText) log().verbose("%s", FillLogText(rule.logText, {&value, 1}).c_str());

  const int32_t number = LeadingInt32(value);
  // Options that the player itself needs, beside or instead of an item. The three render options
  // have kNoItem as their effect, so mRenderSettings is where their numbers are kept; mLiveType is
  // read by askPosition().
  const std::pair<std::string_view, int32_t*> members[] = {
      {"datasource_live_type", &mLiveType},
      {"source enable switch ip", &mEnableSwitchIp},
      {"render use new metal", &mRenderSettings.useNewMetal},
      {"local hdr version", &mRenderSettings.localHdrVersion},
      {"render half-filtered effect", &mRenderSettings.renderHalf}};
  for (const auto& [name, member] : members) {
    if (key == name) *member = number;
  }
  if (key == "long_time_4_first_frame") mLongTime4FirstFrameMs = number;
  // Until mbWaiPtsFlag is cleared, getCurrentPosition() answers with this start time instead of
  // asking the engine.
  if (key == kStartTime) {
    mLastHistoryPosition = number;
    mbWaiPtsFlag = true;
  }
}

int32_t CorvaPlayerInterface::setStartTime(int32_t msec) {
  const std::scoped_lock lock(mLock);
  mLastHistoryPosition = msec;
  log().verbose("set start time %d", msec);
  log().error("set start time %d", msec);
  mSourceParam.setString(kStartTime, std::to_string(msec).c_str());
  return PLAYER_OK;
}

// Takes over the descriptor. The first one is kept: after a 7, a 9 is closed here and 7 stays,
// while a second 7 is left alone, as closing it would close the kept one. 0 is treated as no
// descriptor and refused.
int32_t CorvaPlayerInterface::setFileHandler(int fd) {
  const std::scoped_lock lock(mLock);
  if (fd == 0) {
    log().error("DidOzevizDriver file handler is NULL!\n");
    return PLAYER_UNKNOWN_ERROR;
  }
  if (mFd == -1) {
    mFd = fd;
  } else if (fd != mFd) {
    close(fd);
  }
  return PLAYER_OK;
}

// Read by completeEngineSettings(), so a change takes effect with the next prepare.
int32_t CorvaPlayerInterface::setSourcePreloadMode(int32_t mode) {
  const std::scoped_lock lock(mLock);
  mSourcePreloadMode = mode;
  return PLAYER_OK;
}

int32_t CorvaPlayerInterface::setVideoNativeWindow(void* window, RenderCallback function) {
  log().trace("[REZURE]:setVideoNativeWindow, window:%p, func:%p, state(%d)", window,
              reinterpret_cast<void*>(function), state());
  const std::scoped_lock lock(mLock);
  if (!engine()) return PLAYER_NO_ENGINE;
  // A null window doesn't detach the old one: the stored surface and callback stay, and the call
  // succeeds.
  if (!window) {
    log().traceError("setVideoNativeWindow, NULL");
    return PLAYER_OK;
  }
  // Stored as well as sent, because handlePrepare() gives the same settings to the engine again.
  mRenderSettings.renderSurface = window;
  mRenderSettings.renderCallback = function;
  if (function && hasEngineIn(INSTANCE_PREPARING | INSTANCE_PREPARED))
    engine()->RefreshVideoHAL(window);
  // In every state, since the engine keeps a copy of the settings.
  engine()->SetPlaybackConsumer(mRenderSettings, true);
  return PLAYER_OK;
}
