/*
 * Carries settings for picture and sound from the caller straight to the part that acts on them.
 * Picture settings pass through one template that looks up the video output, while sound settings
 * go to the audio output, to the component manager, or as a command to an audio module. A film
 * recording is instead a CMD_SNAPSHOT command that is sent to the consumer filters one after
 * another until one fails. The outputs are looked up anew for each call, and a setting that finds
 * no output is answered with ME_NOT_NOW and not kept here for later.
 */
#include "media/pipeline/engine/engine_controls.h"

#include <utility>

#include "media/component/hal/clip_file.h"
#include "media/pipeline/engine/engine_log.h"

namespace {
constexpr int32_t kTriggerSpeed = 1;

// A path that is short enough, or empty, comes back whole. Position 0 is within every string, so
// substr cannot throw for it.
std::string CutPath(const std::string& path) {
  return path.substr(0, ScreenShotInfo::kMaxPathLength);
}

// Builds the command that starts a recording (operate 1) or ends it (operate 0). Span fields that
// were never set are sent as -1 rather than left out, so a receiver finds these items in both
// commands.
SCmd SnapshotCmd(int32_t operate, const ShotSpan& span, ScreenShotInfo shot) {
  SCmd cmd(CMD_SNAPSHOT);
  // The record moves to the heap first, so that its address stays the same while the command is
  // copied and moved.
  const auto held = std::make_shared<const ScreenShotInfo>(std::move(shot));
  cmd.first = held;  // every copy of the command keeps the record, also when its sender is ended
  cmd.param.setInt32("operate", operate);
  cmd.param.setInt32("picture shot mode", span.mode);
  // The item is a bare pointer and owns nothing. It is valid only as long as some copy of the
  // command still holds the record in its first argument.
  cmd.param.setPointer("ScreenShot info", held.get());
  cmd.param.setInt64("picture shot start time", span.startTime);
  cmd.param.setInt64("picture shot end time", span.endTime);
  return cmd;
}
}  // namespace

// Gives null when there is no HAL manager yet, or when the manager has no video output. Callers
// turn that null into ME_NOT_NOW.
sp<IVideoOutputHAL> CEngineControls::VideoHal() const {
  sp<IVideoOutputHAL> hal = mpManagerHAL ? mpManagerHAL->GetVideoOutHal() : nullptr;
  // Without a manager the output is null as well, so one test covers both cases and the manager is
  // asked about again only to name the culprit: "Hal Manager is disabled!" or "Video Hal is
  // disabled!".
  if (!hal)
    ZudLogPrint(LOG_ERROR, kEngineTag, "%s is disabled!",
                mpManagerHAL ? "Video Hal" : "Hal Manager");
  return hal;
}

// Works as VideoHal does, for sound. The callers test the result themselves, as there is no shared
// template on this side.
sp<IAudioOutputHAL> CEngineControls::AudioHal() const {
  sp<IAudioOutputHAL> hal = mpManagerHAL ? mpManagerHAL->GetAudioOutHal() : nullptr;
  if (!hal)
    ZudLogPrint(LOG_ERROR, kEngineTag, "%s is disabled!",
                mpManagerHAL ? "Audio Hal" : "Hal Manager");
  return hal;
}

// Parameters are deduced from the method and Arguments from the values. One shared pack would fail
// to compile where the two differ, as with a const reference parameter and the plain value passed
// for it. The template is defined here and not in the header, so a call from another source file
// would not link.
template <class... Parameters, class... Arguments>
int32_t CEngineControls::CallVideoHal(const char* name,
                                      int32_t (IOutputHAL::*operation)(Parameters...),
                                      Arguments... arguments) {
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "%s", name);
  // The local reference keeps the output alive until the operation returns, even if the manager
  // lets go of it meanwhile.
  const sp<IOutputHAL> hal = VideoHal();
  // The star before hal binds tighter than the member pointer operator, so this calls the chosen
  // method on the output itself, and a virtual one reaches the actual output's version.
  return hal ? (*hal.*operation)(arguments...) : ME_NOT_NOW;
}

int32_t CEngineControls::SetRenderMode(int32_t mode, int32_t vrType) {
  return CallVideoHal("CActivePlaybackEngine::SetRenderMode", &IOutputHAL::SetRenderMode, mode,
                      vrType);
}

int32_t CEngineControls::SetSurfaceSize(int32_t width, int32_t height) {
  return CallVideoHal("CActivePlaybackEngine::SetSurfaceSize", &IOutputHAL::SetSurfaceSize, width,
                      height);
}

int32_t CEngineControls::SetVideoRendCutMode(int32_t mode, float xOffset, float yOffset) {
  return CallVideoHal("CActivePlaybackEngine::SetVideoRendCutMode",
                      &IOutputHAL::SetVideoRendCutMode, mode, xOffset, yOffset);
}

int32_t CEngineControls::SetVideoVisionIndex(int32_t index) {
  return CallVideoHal("CActivePlaybackEngine::SetVideoVisionIndex",
                      &IOutputHAL::SetVideoVisionIndex, index);
}

int32_t CEngineControls::SetNightMode(int32_t level) {
  return CallVideoHal("[REZURE]:CActivePlaybackEngine::SetNightMode", &IOutputHAL::SetNightMode,
                      level);
}

int32_t CEngineControls::SetHdrVersion(int32_t version) {
  return CallVideoHal("[REZURE]:CActivePlaybackEngine::SetHdrVersion", &IOutputHAL::SetHdrVersion,
                      version);
}

int32_t CEngineControls::SetRenderHalf(int32_t value) {
  return CallVideoHal("[REZURE]:CActivePlaybackEngine::SetRenderHalf", &IOutputHAL::SetRenderHalf,
                      value);
}

int32_t CEngineControls::SetColorBlindType(int32_t type, int32_t level) {
  return CallVideoHal("[REZURE]:CActivePlaybackEngine::SetColorBlindType",
                      &IOutputHAL::SetColorBlindType, type, level);
}

int32_t CEngineControls::SetTcConfigParam(int32_t lux) {
  return CallVideoHal("[REZURE]:CActivePlaybackEngine::SetTcConfigParam",
                      &IOutputHAL::SetTcConfigParam, lux);
}

int32_t CEngineControls::SetDetectImage(int32_t on, int32_t interval) {
  return CallVideoHal("[REZURE]:CActivePlaybackEngine::SetDetectImage", &IOutputHAL::SetDetectImage,
                      on, interval);
}

// The mark is copied on its way through CallVideoHal, but its data member is a pointer, and what
// that points to is not copied here.
int32_t CEngineControls::SetWaterMarkInfo(const WaterMarkInfo& mark) {
  return CallVideoHal("[REZURE]:CActivePlaybackEngine::SetWaterMarkInfo",
                      &IOutputHAL::SetWaterMarkInfo, mark);
}

int32_t CEngineControls::SetGyroscopeParam(float x, float y, float z, float w) {
  return CallVideoHal("CActivePlaybackEngine::SetGyroscopeParam", &IOutputHAL::SetGyroscopeParam, x,
                      y, z, w);
}

// Only the pointer is handed on, so the caller's array has to stay valid at least until this
// returns.
int32_t CEngineControls::SetGyroscopeMatrix(int32_t length, const float* matrix, int32_t type) {
  return CallVideoHal("CActivePlaybackEngine::SetGyroscopeMatrix", &IOutputHAL::SetGyroscopeMatrix,
                      length, matrix, type);
}

int32_t CEngineControls::SetGyroscopActive(bool active) {
  return CallVideoHal("CActivePlaybackEngine::SetGyroscopActive", &IOutputHAL::SetGyroscopActive,
                      active);
}

int32_t CEngineControls::SetOrientation(int32_t orientation) {
  return CallVideoHal("CActivePlaybackEngine::SetOrientation", &IOutputHAL::SetOrientation,
                      orientation);
}

int32_t CEngineControls::SetBinocularMode(bool on) {
  return CallVideoHal("CActivePlaybackEngine::SetBinocularMode", &IOutputHAL::SetBinocularMode, on);
}

// Takes the record by value, so the paths can be cut in place without changing the caller's. A
// single picture goes to the video output directly, not as a command to the consumers, and the
// answer is the output's own.
int32_t CEngineControls::PictureShot(ScreenShotInfo shot) {
  shot.outputPath = CutPath(shot.outputPath);
  shot.logoPath = CutPath(shot.logoPath);
  return CallVideoHal("CActivePlaybackEngine::PictureShot", &IOutputHAL::PictureShot, shot);
}

// The new window comes as the command's first argument. A null one is answered with ME_FAILED
// before anything is looked up, so it never reaches RefreshSurface.
int32_t CEngineControls::HandleRefreshVideoHAL(SCmd& cmd) {
  ZudLogPrint(LOG_INFO, kEngineTag, "HandleRefreshVideoHAL");
  void* const window = cmd.First<void>();
  if (!window) return ME_FAILED;
  // The HAL manager belongs to the configuration, so this is asked before VideoHal uses it.
  if (!mpConfig) return Refuse(ME_NOT_NOW, "Config Manager is disabled!");
  const sp<IOutputHAL> hal = VideoHal();
  return hal ? hal->RefreshSurface(window) : ME_NOT_NOW;
}

// Any value but 0 mutes: 2 has the same effect as 1.
int32_t CEngineControls::SetAudioMute(int32_t mute) {
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "CActivePlaybackEngine::SetAudioMute");
  const sp<IOutputHAL> hal = AudioHal();
  return hal ? hal->SetMuted(mute != 0) : ME_NOT_NOW;
}

// ME_OK says only that an output was there to take the volume. The value is passed on as it came,
// with no range applied here.
int32_t CEngineControls::SetVolume(float volume) {
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "CActivePlaybackEngine::SetVolume");
  const sp<IOutputHAL> hal = AudioHal();
  if (!hal) return ME_NOT_NOW;
  hal->SetVolume(volume);
  return ME_OK;
}

// Writes to volume only when it answers ME_OK. Without an audio output the caller's variable keeps
// its old value. The pointer must not be null.
int32_t CEngineControls::GetVolume(float* volume) {
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "CActivePlaybackEngine::GetVolume");
  const sp<IOutputHAL> hal = AudioHal();
  if (!hal) return ME_NOT_NOW;
  *volume = hal->GetVolume();
  return ME_OK;
}

int32_t CEngineControls::SetBlueToothMode(int32_t mode) {
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "[REZURE]:CActivePlaybackEngine::SetBlueToothMode %d", mode);
  const sp<IOutputHAL> hal = AudioHal();
  return hal ? hal->SetBlueToothMode(mode) : ME_NOT_NOW;
}

int32_t CEngineControls::SetAudioSurround(int32_t on) {
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "CActivePlaybackEngine::SetAudioSurround");
  if (!mpManagerComponent) return Refuse(ME_FAILED, "Component Manager is invalid!");
  return mpManagerComponent->SetAudioSurround(on != 0);
}

// Passes the speed to the components only. The engine's own mAudioSpeed is not changed here.
int32_t CEngineControls::SetAudioSpeed(double speed) {
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "CActivePlaybackEngine::SetAudioSpeed %f", speed);
  if (!mpManagerComponent) return Refuse(ME_FAILED, "SetAudioSpeed Component Manager is invalid!");
  return mpManagerComponent->SetAudioSpeed(kTriggerSpeed, speed);
}

// Sends one number to an audio module as a command of its own. SetDolbyDAP(1), for example,
// becomes CMD_DOLBY_DAP with "dolby dap onoff" set to 1, for the audio decoder's module. ME_OK
// does not mean that the value arrived: with no such module it is dropped, and it is not repeated
// for a module that appears later.
int32_t CEngineControls::CommandAudioModule(const char* name, ModuleKind kind, CommandCode code,
                                            const char* item, int32_t value) {
  ZudLogPrint(LOG_VERBOSE, kEngineTag, "CActivePlaybackEngine::%s %d", name, value);
  if (!mpConfig) return Refuse(ME_NOT_NOW, "mpConfig is invalid!");
  if (const sp<IModule> module = Modules().FindModule(kind, MEDIA_AUDIO)) {
    SCmd cmd(code);
    cmd.param.setInt32(item, value);
    module->SendModuleCmd(std::move(cmd), false);  // modules do not answer these
  }
  return ME_OK;
}

int32_t CEngineControls::SetDolbyDAP(int32_t on) {
  return CommandAudioModule("SetDolbyDAP", KIND_DECODER, CMD_DOLBY_DAP, "dolby dap onoff", on);
}

int32_t CEngineControls::SetDolbyEndPoint(int32_t endpoint) {
  return CommandAudioModule("SetDolbyEndPoint", KIND_DECODER, CMD_DOLBY_ENDPOINT,
                            "dolby stereo endpoint", endpoint);
}

int32_t CEngineControls::SetDolbyDialogEnhancer(int32_t level) {
  return CommandAudioModule("SetDolbyDialogEnhancer", KIND_DECODER, CMD_DOLBY_DIALOG_ENHANCER,
                            "dolby dialog enhancer", level);
}

int32_t CEngineControls::SetDownloadEndPosition(int32_t position) {
  return CommandAudioModule("SetDownloadEndPosition", KIND_SOURCER, CMD_DOWNLOAD_END_POSITION,
                            "download data end position", position);
}

// Gives each video decoder filter the new window, one after another. The window travels as a bare
// pointer, so the caller has to keep it alive.
int32_t CEngineControls::ResetDecoder(void* window) {
  ZudLogPrint(LOG_INFO, kEngineTag, "[REZURE]:ResetDecoder Enter window(%p)! \n", window);
  if (!window) return Refuse(ME_FAILED, "[REZURE]:ResetDecoder invalid window! \n");
  SCmd reset(CMD_RESET_DECODER);
  reset.param.setPointer("nativeWindow", window);
  // With no video decoder filter the loop does not run and the answer is ME_OK.
  for (const sp<IFilter>& filter : Filters().GetFilterByType(KIND_DECODER, MEDIA_VIDEO)) {
    const int32_t result = filter->SendCmd(reset);
    if (result == ME_OK) continue;
    ZudLogPrint(LOG_ERROR, kEngineTag, "[REZURE]:CMD_RESET_DECODER %s returns %d\n",
                filter->GetObjectName(), result);
    // The first failure ends the loop, and later decoders are not asked. The caller gets
    // ME_FAILED; the decoder's own code appears only in the log.
    return ME_FAILED;
  }
  return ME_OK;
}

// Goes through the media types in the order given, and through all consumers of one type before
// the next. If an audio consumer refuses a command meant for audio and video, the video consumers
// never get it.
int32_t CEngineControls::SendSnapshot(const SCmd& cmd, std::initializer_list<MediaType> media) {
  for (const MediaType type : media) {
    for (const sp<IFilter>& filter : Filters().GetFilterByType(KIND_CONSUMER, type)) {
      if (filter->SendCmd(cmd) != ME_OK)
        return Refuse(ME_FAILED, "[ZSCREENSHOT]: CMD_SNAPSHOT Error! \n");
    }
  }
  return ME_OK;
}

int32_t CEngineControls::VideoShotStart(const ShotSpan& span, const ScreenShotInfo& output) {
  ZudLogPrint(LOG_INFO, kEngineTag, "[ZSCREENSHOT]:CActivePlaybackEngine VideoShotStart enter!");
  // The manager is not used below. Its absence means that the engine has not been configured yet.
  if (!mpManagerHAL) return Refuse(ME_NOT_NOW, "[ZSCREENSHOT]:Hal Manager is disabled!");
  // Only these three fields are taken over. Others, such as the output format, stay at their
  // defaults even if the caller filled them in; a recording's format is sent with its end.
  const SCmd start = SnapshotCmd(1, span,
                                 {.outputPath = CutPath(output.outputPath),
                                  .outputWidth = output.outputWidth,
                                  .outputHeight = output.outputHeight});
  return SendSnapshot(start, {MEDIA_AUDIO, MEDIA_VIDEO});
}

// Ends a recording on both kinds of consumers, with the crop, the format and an optional logo.
int32_t CEngineControls::VideoShotEnd(const ShotSpan& span, const ShotEnding& ending,
                                      const ScreenShotInfo& logo) {
  // This is the path before it is cut, so the log can show a longer one than the consumers
  // receive.
  const std::string& path = logo.logoPath;
  ZudLogPrint(LOG_INFO, kEngineTag,
              "[ZSCREENSHOT]:CActivePlaybackEngine VideoShotEnd enter!, logoPath(%s)",
              path.c_str());
  if (!mpManagerHAL) return Refuse(ME_NOT_NOW, "[ZSCREENSHOT]:Hal Manager is disabled!");
  ZudLogPrint(LOG_INFO, kEngineTag,
              "[ZSCREENSHOT]:CActivePlaybackEngine VideoShotEnd logoPath(%s), len(%zu)",
              path.c_str(), path.size());

  // Without a logo path the whole record stays at its defaults, so a logo size or position given
  // alone is not sent.
  SCmd end = SnapshotCmd(0, span,
                         path.empty() ? ScreenShotInfo()
                                      : ScreenShotInfo{.logoPath = CutPath(path),
                                                       .logoWidth = logo.logoWidth,
                                                       .logoHeight = logo.logoHeight,
                                                       .logoLeft = logo.logoLeft,
                                                       .logoTop = logo.logoTop});
  // Made once, before anything is sent, so that the audio and the video consumers share one
  // object. It lives as long as the last copy of the command or the last consumer that keeps it.
  end.second = std::make_shared<ClipFile>();
  end.param.setInt32("picture shot out fmt", ending.outputFormat);
  end.param.setInt32("picture shot end type", ending.endType);
  end.param.setInt32("picture shot crop left", ending.cropLeft);
  end.param.setInt32("picture shot crop top", ending.cropTop);
  end.param.setInt32("picture shot crop width", ending.cropWidth);
  end.param.setInt32("picture shot crop height", ending.cropHeight);
  return SendSnapshot(end, {MEDIA_AUDIO, MEDIA_VIDEO});
}

// Sends the same operate value as a start, and the extra item tells the two apart. This command
// has neither a span nor a record, so a consumer must not count on "ScreenShot info" being there.
// Sound has no part in it, so only the video consumers are asked.
int32_t CEngineControls::VideoImageShotAgain() {
  ZudLogPrint(LOG_INFO, kEngineTag,
              "[ZSCREENSHOT]:CActivePlaybackEngine VideoImageShotAgain enter!");
  SCmd again(CMD_SNAPSHOT);
  again.param.setInt32("operate", 1);
  again.param.setInt32("picture shot image again", 1);
  return SendSnapshot(again, {MEDIA_VIDEO});
}
