// How the collected settings reach the engine.

#include "common/osal/clock_time.h"
#include "common/osal/log_text.h"
#include "media/libnetcache/tools/mv_callbacks.h"
#include "media/pipeline/engine/message_items.h"
#include "media/player_types/parcel.h"
#include "player/corvaplayer/instance/corva_player_interface.h"
#include "player/corvaplayer/instance/log_fill.h"
#include "player/corvaplayer/instance/report_codes.h"

namespace {
constexpr int32_t kPreparable = INSTANCE_INITIALIZED | INSTANCE_STOPPED;
constexpr int32_t kAlreadyPrepared = INSTANCE_PREPARING | INSTANCE_PREPARED;

// Items of the source that the engine wants among its settings too.
constexpr const char* kCopiedTexts[] = {"source subtitle path1", "source subtitle path2",
                                        "source subtitle font path", "source subtitle lib path",
                                        "source subtitle default font"};
// These are copied only if the source has them, so an absent number adds nothing to the engine's
// settings.
constexpr const char* kCopiedNumbers[] = {"source subtitle native render",
                                          "source subtitle enable httpdns", "hls_buffer_time",
                                          "hls_force_update_time"};
// These reach the engine at each prepare, with the fallback where the source has no such item.
// Without "hls_max_reload_times" the engine gets 50 and nothing is logged; if the source says 3,
// it gets 3 and the text is logged.
constexpr struct {
  const char* name;
  int32_t fallback;
  const char* logText;
} kCopiedWithDefault[] = {
    {"hls_max_reload_times", 50, "hls max reload tims is %d"},
    {"hls_enable_start_index_control", 1, "enable hls start index config is %d"},
    {"feed source mode", 0, "feed mode is %d."},
    {"source enable accurate seek", 0, "enable accurate seek is %d."},
};
}  // namespace

// Called under mLock once the state has been checked. handlePrepare() goes by mbPrepareAsync, so
// this must run first. The engine counts as spent even if the prepare then fails, for the
// renewSpentEngine() of the next one.
void CorvaPlayerInterface::beginPrepare(bool async) {
  mbReleased = false;
  mbEngineSpent = true;
  mbPrepareAsync = async;
  mCurrentState = INSTANCE_PREPARING;
}

int32_t CorvaPlayerInterface::prepare() {
  log().verbose("Begin prepare");
  const std::scoped_lock lock(mLock);
  renewSpentEngine();
  if (!hasEngineIn(kPreparable)) {
    log().error("prepare called in state %d", state());
    return state() & kAlreadyPrepared ? PLAYER_OK : PLAYER_INVALID_OPERATION;
  }
  beginPrepare(false);
  if (const int32_t error = handlePrepare()) {
    notify(MEDIA_EVENT_INFO_EXTEND, TYPE_MSG_ZPLAYER_UP, corvaplayer::kInfoPrepareFailed);
    return error;
  }
  // No message follows a synchronous prepare, but seeks and positions need these two.
  updateStartPosition();
  updateDuration();
  mCurrentState = INSTANCE_PREPARED;
  return PLAYER_OK;
}

int32_t CorvaPlayerInterface::prepareAsync() {
  log().trace("Begin prepareAsync");
  const std::scoped_lock lock(mLock);
  mPrepareStage = 0;
  // A repeated call ends here, before renewSpentEngine() and beginPrepare() can disturb a prepare
  // that runs or is done.
  if (state() & kAlreadyPrepared) return PLAYER_OK;
  renewSpentEngine();
  if (!hasEngineIn(kPreparable)) {
    log().traceError("prepareAsync called in state %d", state());
    return PLAYER_INVALID_OPERATION;
  }
  beginPrepare(true);
  mPrepareAsyncCallTime = WallMs();
  return handlePrepare();
}

// Adds to what applyOption() has already put into mpEngineParam. handlePrepare() calls it before
// SetConfig(), since items written later would miss the duplicate that the engine is given.
void CorvaPlayerInterface::completeEngineSettings() {
  AMessage& settings = *mpEngineParam;
  for (const char* name : kCopiedTexts) {
    if (const auto text = FindString(mSourceParam, name)) settings.setString(name, text->c_str());
  }
  for (const char* name : kCopiedNumbers) {
    if (const auto value = FindInt32(mSourceParam, name)) settings.setInt32(name, *value);
  }
  // applyOption() kept the callback's address as an int64 item, because options arrive as text;
  // here it turns back into a function pointer.
  if (const auto address = FindInt64(mSourceParam, "source httpdns fp cb"))
    settings.setPointer("source httpdns fp cb",
                        reinterpret_cast<mvcache_httpdns_resolver>(*address));
  for (const auto& [name, fallback, logText] : kCopiedWithDefault) {
    const auto value = FindInt32(mSourceParam, name);
    settings.setInt32(name, value.value_or(fallback));
    if (!value) continue;
    const std::string text = std::to_string(*value);
    log().verbose("CorvaPlayerInterface handlePrepare: %s",
                  FillLogText(logText, {&text, 1}).c_str());
  }
  settings.setInt32("data source id", mListenerId);
  settings.setInt32("source preload mode", mSourcePreloadMode);
  settings.setInt32("source unlimited video decode", 1);  // else H.265 above 1080p is refused
  settings.setString("video hal type", "osal");
  settings.setString("audio hal type", "osal");
  for (const char* line : {"Setup ZudFramwrAP_OK config(): [", "    Video hal type: (Osal hal)",
                           "    Audio hal type: (Osal hal)", "]."})
    log().verbose("%s", line);
}

int32_t CorvaPlayerInterface::handlePrepare() {
  // In microseconds, while mPrepareAsyncCallTime is in milliseconds; convert before subtracting
  // one from the other.
  mPrepareStartTime = WallUs();
  // Neither is required: a missing output or surface is logged and the prepare goes on.
  // setVideoNativeWindow() can still supply a surface later.
  if (!mRenderSettings.audioOutput || !mRenderSettings.renderSurface) {
    log().trace("DidOzevizDriver no Audio(%p) or no Surface(%p)!\n", mRenderSettings.audioOutput,
                mRenderSettings.renderSurface);
  }
  completeEngineSettings();
  // The || chain fixes the order of config, consumer and source, and the first failure keeps the
  // calls after it from being made.
  if (engine()->SetConfig(mpEngineParam->duplicate()) != ME_OK ||
      engine()->SetPlaybackConsumer(mRenderSettings, true) != ME_OK ||
      engine()->AddSource(mUrl.c_str(), mSourceParam) != ME_OK)
    return PLAYER_UNKNOWN_ERROR;

  // Set before the call, because the engine may already be at work in another thread when
  // PrepareSourceAsync() returns.
  if (mbPrepareAsync) mPrepareStage = 1;
  if ((mbPrepareAsync ? engine()->PrepareSourceAsync() : engine()->PrepareSource()) != ME_OK) {
    log().traceError("PrepareFile:%s Fail", LogText(mUrl).c_str());
    return PLAYER_UNKNOWN_ERROR;
  }
  setEngineRenderConfig();
  log().trace("PrepareAsync return");
  return PLAYER_OK;
}

// Sends what setRenderConfig() and the options collected before the prepare. For the four values
// tested with > 0, a 0 counts as unset; a local HDR version or render half of 0 is sent, and only
// a negative one is held back. The cut mode goes out whatever its value.
int32_t CorvaPlayerInterface::setEngineRenderConfig() {
  log().trace("[REZURE]:setEngineRenderConfig enter!");
  if (!engine()) return PLAYER_OK;
  const HalSettings& render = mRenderSettings;
  engine()->SetVideoRendCutMode(render.renderCutMode, render.renderCutValues[0],
                                render.renderCutValues[1]);
  if (render.visionIndex > 0) engine()->SetVideoVisionIndex(render.visionIndex);
  if (render.colorBlindType > 0)
    engine()->SetColorBlindType(render.colorBlindType, render.colorBlindLevel);
  if (render.bluetoothMode > 0) sendInt32("set bluetooth mode", render.bluetoothMode);
  if (render.nightModeLevel > 0) sendInt32("set night mode level", render.nightModeLevel);
  if (render.localHdrVersion >= 0) sendInt32("set local hdr version", render.localHdrVersion);
  if (render.renderHalf >= 0) sendInt32("set render half", render.renderHalf);
  return PLAYER_OK;
}

// In the two states before a prepare, values are only stored, for setEngineRenderConfig() to send
// once the engine has its source; in other states SetParameter() handles the key at once.
int32_t CorvaPlayerInterface::setRenderConfig(int32_t key, Parcel& items) {
  log().trace("[REZURE]:setRenderConfig, key:%d", key);
  const std::scoped_lock lock(mLock);
  if (!engine()) {
    log().traceError("[REZURE]:setRenderConfig mpController NULL");
    return PLAYER_NO_ENGINE;
  }
  if (!hasEngineIn(INSTANCE_IDLE | INSTANCE_INITIALIZED)) {
    SetParameter(key, items);
    return PLAYER_OK;
  }
  HalSettings& render = mRenderSettings;
  items.setDataPosition(0);
  // The order of the reads is the layout of the parcel: key 2011 holds an int32 and then floats,
  // key 2015 the type before the level. A key without a case changes nothing and still gives
  // PLAYER_OK.
  switch (key) {
    case 2011:
      render.renderCutMode = items.readInt32();
      for (float& offset : render.renderCutValues) offset = items.readFloat();
      break;
    case 2012:
      render.nightModeLevel = items.readInt32();
      break;
    case 2014:
      render.visionIndex = items.readInt32();
      break;
    case 2015:
      render.colorBlindType = items.readInt32();
      render.colorBlindLevel = items.readInt32();
      break;
    case 2018:
      render.bluetoothMode = items.readInt32();
      break;
  }
  return PLAYER_OK;
}
