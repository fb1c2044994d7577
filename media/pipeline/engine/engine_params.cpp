// Questions and parameters of the player, served on the caller's thread.

#include "media/component/monitor/quality_monitor.h"
#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/engine_log.h"
#include "media/pipeline/engine/message_items.h"
#include "media/pipeline/engine/tuning_params.h"

namespace {
// Answers the player's questions and spreads its parameters over the source, the outputs, the
// subtitles and the configuration. A question is an AMessage holding an item with the asked name,
// and the answer is written into the same message; Ask and AskInt64 wrap this for the engine's own
// use. SetPlaybackParam works through the items in a fixed order and at the end hands the whole
// message to the configuration. The speed is shared with the engine's thread and is guarded by
// mSpeedLock.
constexpr const char* kAccurateSeek = "source enable accurate seek";
constexpr const char* kSubtitleTrack = "source subtitle track";  // of the source named with it

int32_t NoSubtitles() { return Refuse(ME_NOT_NOW, "mpManagerSubtitle is invalid!"); }
}  // namespace

// The items are tested in order and the first match alone is answered, so a message should carry
// one question. The value put in with the question is not looked at. What matches nothing here
// goes to the configuration.
int32_t CActivePlaybackEngine::GetPlaybackParam(const sp<AMessage>& query) {
  if (!query) return ME_BAD_PARAM;
  if (FindInt32(*query, "get audio volume")) {
    float volume = 0;
    GetVolume(&volume);
    query->setFloat("get audio volume", volume);
    return ME_OK;
  }
  if (FindInt32(*query, "get slice url")) {
    const sp<IModule> sourcer = mpManagerComponent ? SourcerModule() : nullptr;
    return sourcer ? sourcer->QueryModuleInfo(query.get()) : ME_FAILED;
  }
  if (FindInt32(*query, "player_monitor_info"))
    return mpManagerMonitor ? mpManagerMonitor->GetMonitorInfo(query.get()) : ME_FAILED;
  return Query<IParamGetHandler>(mpConfig.get())->GetParam(query);
}

// The result code is dropped, so a caller must allow for answers that are missing. The asked item
// itself starts out as 0.
sp<AMessage> CActivePlaybackEngine::Ask(const char* question) {
  const auto query = std::make_shared<AMessage>();
  query->setInt32(question, 0);
  GetPlaybackParam(query);
  return query;
}

int64_t CActivePlaybackEngine::AskInt64(const char* question) {
  const auto query = std::make_shared<AMessage>();
  // The item is put in as 64 bits, the type it is read back with; if nobody answers, the 0 placed
  // here is returned.
  query->setInt64(question, 0);
  GetPlaybackParam(query);
  return FindInt64(*query, question).value_or(0);
}

AMessage CActivePlaybackEngine::AskSourcer(AMessage question) const {
  // Without a source module the question comes back unchanged, so callers look up each answer as
  // one that may be missing.
  if (const sp<IModule> sourcer = SourcerModule()) sourcer->QueryModuleInfo(&question);
  return question;
}

void CActivePlaybackEngine::TellSourcer(const AMessage& params) const {
  // Without a source module the parameters are dropped here, not kept for a later one.
  if (const sp<IModule> sourcer = SourcerModule()) sourcer->SetModuleParam(params);
}

int32_t CActivePlaybackEngine::CapturePicture(const char* path) {
  if (!path) return ME_BAD_PARAM;
  ZudLogPrint(LOG_INFO, kEngineTag, "Capture Picture to picfile %s", path);
  const auto query = std::make_shared<AMessage>();
  // No test in GetPlaybackParam matches this item, so the request ends up at the configuration,
  // which finds the path in the same message.
  query->setInt32("capture picture", 0);
  query->setString("picfile", path);
  return GetPlaybackParam(query);
}

int32_t CActivePlaybackEngine::IsPrePlayingWhileParseList() {
  return mpConfig->GetInt32("pre playing while parse list");
}

int32_t CActivePlaybackEngine::SetPlaybackParam(const sp<AMessage>& params) {
  if (!params) return ME_BAD_PARAM;
  const AMessage& items = *params;
  IConfigEnvContext& env = Env();
  StoreBufferTuning(items, env);
  ApplySourceParams(items);
  ApplyOutputParams(items);
  // Zero, negative and NaN speeds fail the comparison and leave the current speed alone.
  if (double speed = 0; items.findDouble("audio speed", &speed) && speed > 0)
    ChangeAudioSpeed(speed);
  // A result here ends the call: the items below are not applied and the configuration does not
  // get the message, though the items above have already taken effect.
  if (const auto result = ApplyPictureRequest(items)) return *result;

  if (const auto on = FindInt32(items, kAccurateSeek)) mpConfig->SetInt32(kAccurateSeek, *on);
  if (const auto on = FindInt32(items, "enable force play")) env.SetForcePlay(*on != 0);
  if (const auto on = FindInt32(items, "adjust live buffer size"))
    env.SetAdjustLiveBufferSize(*on != 0);
  ApplyDolbyParams(items);
  ApplySubtitleParams(items);
  if (const auto position = FindInt32(items, "download data end position"))
    SetDownloadEndPosition(*position);
  StoreBitrateTuning(items, env);
  if (const auto on = FindInt32(items, "speed_control_enable_dynamic")) {
    ZudLogPrint(LOG_INFO, kEngineTag, "Get Speed Contrl Switch: %d", *on);
    TellSourcer(items);
  }
  return Query<IParamSetHandler>(mpConfig.get())->SetParam(params);
}

void CActivePlaybackEngine::ApplySourceParams(const AMessage& params) {
  IConfigEnvContext& env = Env();
  // A missing item compares unequal to 1, so the source is told only if the switch is 1 and a
  // target size is given as well.
  if (FindInt32(params, "speed control runtime") == 1 &&
      FindInt32(params, "speed control target buffer size"))
    TellSourcer(params);
  if (const auto full = FindInt64(params, "buffer_full_switch")) {
    ZudLogPrint(LOG_INFO, kEngineTag, "Get BufferFull when Switch: %ld", *full);
    TellSourcer(params);
  }
  if (const auto count = FindInt32(params, "source open retry count"))
    env.SetSourceOpenRetryCount(*count);

  const auto offset = FindInt32(params, "subtitle offset time");
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "SetPlaybackParam:offsettime:%d", offset.value_or(0));
  if (offset) {
    // The configuration keeps milliseconds, while OffsetSubtitle takes the ticks as they came. The
    // integer division drops any part of a millisecond.
    mpConfig->SetInt32("subtitle offset time", *offset / kTicksPerMs);  // for a later start
    OffsetSubtitle(*offset);
  }

  if (const auto on = FindInt32(params, "source interrupt")) env.SetSourceInterrupt(*on != 0);
  if (const auto on = FindInt32(params, "start sei check")) env.SetStartSeiCheck(*on != 0);
  if (const auto on = FindInt32(params, "enable get sei info")) env.SetEnableSeiInfo(*on != 0);
}

void CActivePlaybackEngine::ChangeAudioSpeed(double speed) {
  // HandlePrepare reads the speed on the engine's thread, so storing it and applying it must not
  // be split.
  const std::scoped_lock lock(mSpeedLock);
  mAudioSpeed = speed;
  // The output gets the product, the environment the plain speed: with 1.5 asked and a light
  // buffer factor of 1.2, the output runs at 1.8 and the environment is told 1.5.
  SetAudioSpeed(speed * mLightBufferFactor);
  Env().SetPlaySpeed(speed);
}

void CActivePlaybackEngine::ApplySubtitleParams(const AMessage& params) {
  if (const auto on = FindInt32(params, "subtitle switch onoff")) SwitchSubtitle(*on);
  if (const auto reset = FindInt32(params, "subtitle reset style"))
    SetSubtitleStyle(*reset, nullptr);
  if (const SubtitleStyle* style = nullptr; params.findPointer("subtitle set style", &style))
    SetSubtitleStyle(1, style);

  // The track that was asked of one source must not be looked for in the next.
  const auto sourceAt = [&](const char* item) {
    const auto source = FindString(params, item);
    // The track is stored before the source is loaded. If none was named along with the source, 0
    // replaces the earlier choice.
    if (source) mpConfig->SetInt32(kSubtitleTrack, FindInt32(params, kSubtitleTrack).value_or(0));
    return source;
  };
  for (int32_t id = 0; id < std::ssize(kSubtitlePathItems); ++id) {
    // The index of the item serves as the id of the subtitle source, as it does in
    // PrepareSubtitles.
    if (const auto url = sourceAt(kSubtitlePathItems[id])) LoadSubtitleUrl(id, url->c_str());
  }
  if (const auto path = sourceAt("source subtitle load path")) LoadSubtitleSource(path->c_str());
  if (const auto track = FindInt32(params, "film sound track"))
    PostSelectTrack(MEDIA_AUDIO, *track);
}

int32_t CActivePlaybackEngine::SwitchSubtitle(int32_t on) {
  if (!mpManagerSubtitle) return NoSubtitles();
  mpManagerSubtitle->SwitchSubtitle(on);
  return ME_OK;
}

int32_t CActivePlaybackEngine::SetSubtitleStyle(int32_t flag, const SubtitleStyle* style) {
  if (!mpManagerSubtitle) return NoSubtitles();
  mpManagerSubtitle->SetSubtitleStyle(flag, style);
  return ME_OK;
}

int32_t CActivePlaybackEngine::LoadSubtitleUrl(int32_t id, const char* url) {
  if (!mpManagerSubtitle) return NoSubtitles();
  mpManagerSubtitle->LoadSubtitleUrl(id, url);
  return ME_OK;
}
