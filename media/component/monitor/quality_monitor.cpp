/*
 * Runs the loop that reads the playback's counts about once a second and passes on the reports
 * that come of them. Start, pause, resume and stop arrive as commands and are carried out by that
 * loop, which also does the checks; codec info, the first frame and snapshots are handled directly
 * in the caller's own call. Both sides use mQuality, so it is touched under mLock, while modules
 * are asked and messages posted without it. No reading is taken before the first picture has been
 * announced.
 */
#include "media/component/monitor/quality_monitor.h"

#include <chrono>

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"
#include "media/component/hal/hal_manager.h"
#include "media/component/manager/filter_manager.h"
#include "media/rezav/config/app_reporter.h"
#include "media/rezav/config/config.h"

namespace {
constexpr const char* kTag = kMonitorTag;
constexpr std::chrono::milliseconds kWakeInterval{200};
// A check is due once more than this has passed, tested when a wait ends without a command. With
// waits of 200 ms, one that ends at exactly 1000 is too early and the next, at 1200, is taken.
constexpr int64_t kCheckIntervalMs = 1000;

void Announce(const char* step) { ZudLogReport(LOG_ALWAYS, kTag, "CManagerDaduzarur::%s", step); }

int32_t Refuse(const char* reason) {
  ZudLogPrint(LOG_ERROR, kTag, "%s", reason);
  return ME_FAILED;
}

sp<IModule> FirstModule(const CManagerFilters* manager, ModuleKind kind, MediaType type) {
  if (!manager) return nullptr;
  const std::vector<sp<IFilter>> filters = manager->GetFilterByType(kind, type);
  return filters.empty() ? nullptr : filters.front()->GetModule(0);
}

// A nullopt_t converts to an optional of any type, so both Ask functions can log and return in one
// statement.
std::nullopt_t NoAnswer(const char* what) {
  ZudLogPrint(LOG_ERROR, kTag, "CManagerDaduzarur::get %s failed!", what);
  return std::nullopt;
}

// For the hardware kind and the unsync count the callers use output alone.
std::optional<DecoderCounts> Ask(IModule& module, ModuleParamKind kind, const char* what) {
  DecoderCounts counts;
  if (module.GetModuleParam(kind, &counts.output, &counts.input) != ME_OK) return NoAnswer(what);
  return counts;
}

// A missing output is not an error and leaves no log line; a refused request does.
std::optional<HalParam> Ask(IOutputHAL* output, HalParamKind kind, const char* what) {
  if (!output) return std::nullopt;
  HalParam counts;
  if (output->GetHalParam(kind, &counts) != ME_OK) return NoAnswer(what);
  return counts;
}
}  // namespace

// Gathered anew for each pass. When getPlayerModuls returns ME_OK the consumer and both decoders
// are set, which lets Read dereference them without a test.
struct CManagerDaduzarur::Watched {
  sp<IAudioOutputHAL> audioOutput;  // these two may be missing
  sp<IVideoOutputHAL> videoOutput;
  sp<IModule> videoConsumer;
  sp<IModule> videoDecoder;
  sp<IModule> audioDecoder;
  int32_t hardware = 0;
};

Owned<CManagerDaduzarur> CManagerDaduzarur::Create(ZudGeneralConfig* owner) {
  Owned<CManagerDaduzarur> monitor = CreateObject<CManagerDaduzarur>(owner);
  if (!monitor) ZudLogPrint(LOG_ERROR, kTag, "CManagerDaduzarur::Create failed!");
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::Create done.");
  return monitor;
}

int32_t CManagerDaduzarur::Construct() {
  if (const int32_t error = CActiveObject::Construct()) {
    ZudLogPrint(LOG_ERROR, kTag, "CManagerDaduzarur inherited Construct failed(%d)!", error);
    return error;
  }
  mpWorkQ->SendCmd(CMD_RUN);
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::Construct done.");
  return ME_OK;
}

void CManagerDaduzarur::Delete() {
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::Delete");
  // onStop clears mbRun, so a loop that was already told to end is not sent another stop.
  if (mbRun) Stop();
  CActiveObject::Delete();
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::Delete Done.");
}

void CManagerDaduzarur::Dump() { ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::Dump"); }

int32_t CManagerDaduzarur::SetupContext(const sp<AMessage>&) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::SetupContext done.");
  return ME_OK;
}

// Needs mLock held by the caller. The configuration is applied once; while the context is missing,
// the next codec info tries again. The snapshot flag is looked at after Apply, so it switches
// checks off whatever the configuration says.
void CManagerDaduzarur::LoadSettings() {
  MonitorSettings& settings = mQuality.Settings();
  if (const auto* env = Query<IConfigEnvContext>(mpOwner); env && !mbSettingsLoaded) {
    settings.Apply(env->GetPlayerMonitorConfig());
    if (env->GetPlaybackFlags() & EFLAG_PLAYBACK_SNAPSHOT) settings.mbEnableCheck = false;
    mbSettingsLoaded = true;
  }
  settings.Log();
}

// Returns a copy, so the caller can go on using it after the lock is released.
MonitorSettings CManagerDaduzarur::Settings() {
  const std::scoped_lock lock(mLock);
  return mQuality.Settings();
}

int32_t CManagerDaduzarur::SetAudioCodecInfo(const AudioTrackInfo* audio) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::SetAudioCodecInfo");
  const std::scoped_lock lock(mLock);
  LoadSettings();
  if (!audio) return Refuse("CManagerDaduzarur::SetAudioCodecInfo Audio codec info invalid!");
  mQuality.SetAudioCodecInfo(audio->codec);
  return ME_OK;
}

int32_t CManagerDaduzarur::SetVideoCodecInfo(const VideoTrackInfo* video) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::SetVideoCodecInfo");
  const std::scoped_lock lock(mLock);
  LoadSettings();
  if (!video) return Refuse("CManagerDaduzarur::SetVideoCodecInfo Video codec info invalid!");
  mQuality.SetVideoCodecInfo(video->codec);
  return ME_OK;
}

// Queues the command; its effect comes when the loop reaches ProcessCmd.
int32_t CManagerDaduzarur::Command(const char* name, CommandCode code) {
  Announce(name);
  return ZudAssert(mpWorkQ != nullptr, "mpWorkQ") ? mpWorkQ->SendCmd(code) : ME_FAILED;
}

int32_t CManagerDaduzarur::FirstFrame() {
  Announce("FirstFrame");
  // Set directly rather than through the queue; until then CheckPass takes no readings.
  mbFirstFrame = true;
  return ME_OK;
}

int32_t CManagerDaduzarur::GetMonitorInfo(AMessage* info) {
  const std::scoped_lock lock(mLock);
  mQuality.GetMonitorInfo(*info);
  return ME_OK;
}

int32_t CManagerDaduzarur::PostAppMsg(SMsg& msg) {
  if (!AppReporter::Of(*mpOwner).Post(msg))
    return Refuse("CManagerDaduzarur::PostAppMsg invalid post param!");
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::PostAppMsg!");
  return ME_OK;
}

void CManagerDaduzarur::OnRun() {
  mState = STATE_RUNNING;
  SetPending(ETYPE_PENDING_START);
  Reply(ME_OK);
  for (SCmd cmd; mbRun;) {
    // Read once, so that the branch, the check and the log line judge the same value.
    const int32_t state = mState;
    if (state == STATE_RUNNING) {
      WaitOrCheck();
      continue;
    }
    if (!ZudCheck(state == STATE_PENDING || state == STATE_ERROR, "Should not be here."))
      ZudLogPrint(LOG_ERROR, kTag, "mState %d.", state);
    GetCmd(cmd);
    ProcessCmd(cmd);
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur OnRun Exit");
}

// Commands come first: one that arrives ends the wait and puts the check off to a later round. The
// time is taken before the pass, so the pass itself counts towards the next interval.
void CManagerDaduzarur::WaitOrCheck() {
  if (SCmd cmd; GetCmdQueue()->WaitMsgRelative(cmd, kWakeInterval) == ME_OK) {
    ProcessCmd(cmd);
    return;
  }
  const int64_t now = SteadyMs();
  if (now - mLastCheckTime <= kCheckIntervalMs) return;
  CheckPass(now);
  mLastCheckTime = now;
}

int32_t CManagerDaduzarur::ProcessCmd(SCmd& cmd) {
  switch (cmd.code) {
    case CMD_MONITOR_START:
      onStart();
      break;
    case CMD_MONITOR_PAUSE:
      onPause();
      break;
    case CMD_MONITOR_RESUME:
      onResume();
      break;
    case CMD_MONITOR_STOP:
      onStop();
      break;
    // Nothing to do: its arrival has ended the wait, and the loop reads mState again.
    case CMD_PENDING_CHANGED:
      break;
    default:
      ZudCheck(false, "Should not be here.");
      ZudLogPrint(LOG_ERROR, kTag, "No expect cmd code:%d", cmd.code);
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur ProcessCMD exit:%d", cmd.code);
  return AckCmd(cmd, ME_OK);
}

void CManagerDaduzarur::onStart() {
  Announce("onStart");
  // A start lifts a pause as well, so no resume is needed after it.
  for (const PendingFlag flag : {ETYPE_PENDING_START, ETYPE_PENDING_PAUSE}) {
    if (IsPending(flag)) ClearPending(flag);
  }
  mLastCheckTime = SteadyMs();
  const std::scoped_lock lock(mLock);
  mQuality.Start(mLastCheckTime);
}

void CManagerDaduzarur::onPause() {
  Announce("onPause");
  SetPending(ETYPE_PENDING_PAUSE);
  const std::scoped_lock lock(mLock);
  mQuality.Pause(SteadyMs());
}

void CManagerDaduzarur::onResume() {
  Announce("onResume");
  if (IsPending(ETYPE_PENDING_PAUSE)) ClearPending(ETYPE_PENDING_PAUSE);
  // Without this a pause of a minute would count as time since the last check, and the first quiet
  // wait would take a reading at once.
  mLastCheckTime = SteadyMs();
  const std::scoped_lock lock(mLock);
  mQuality.Resume(mLastCheckTime);
}

void CManagerDaduzarur::onStop() {
  Announce("onStop");
  mbRun = false;
}

void CManagerDaduzarur::CheckPass(int64_t now) {
  if (const bool enabled = Settings().mbEnableCheck; !enabled || !mbFirstFrame) {
    ZudLogPrint(LOG_VERBOSE, kTag,
                "CManagerDaduzarur invalid state, mbEnableCheck(%d), mbFirstFrame(%d)", enabled,
                mbFirstFrame.load());
    return;
  }
  // The lock must be free here, because Read can reach StartImageDetection, which takes it through
  // Settings.
  const std::optional<PlayReadings> readings = Read();
  if (!readings) return;

  std::unique_lock lock(mLock);
  std::optional<SMsg> report = mQuality.Check(*readings, now);
  // Released before posting, so that handing over the message does not hold up callers of
  // GetMonitorInfo.
  lock.unlock();
  if (report) PostAppMsg(*report);
}

// A missing module ends the whole pass, while a refused count leaves just its own field empty,
// which keeps no answer apart from a count of 0.
std::optional<PlayReadings> CManagerDaduzarur::Read() {
  Watched watched;
  if (getPlayerModuls(watched) != ME_OK) return std::nullopt;
  PlayReadings readings{
      .hardware = watched.hardware,
      .videoDecoder = Ask(*watched.videoDecoder, MODULE_PARAM_VIDEO_DECODE, "video decode frames"),
      .audioDecoder = Ask(*watched.audioDecoder, MODULE_PARAM_AUDIO_DECODE, "audio decode frames"),
      .videoOutput = Ask(watched.videoOutput.get(), HAL_PARAM_VIDEO_RENDER, "Video render count"),
      .audioOutput = Ask(watched.audioOutput.get(), HAL_PARAM_AUDIO_RENDER, "audio render count")};
  int32_t unused = 0;
  watched.audioDecoder->GetModuleParam(MODULE_PARAM_SAMPLES_PER_FRAME, &readings.samplesPerFrame,
                                       &unused);
  if (const auto unsync = Ask(*watched.videoConsumer, MODULE_PARAM_AV_UNSYNC, "ac unsync count"))
    readings.unsyncCount = unsync->output;
  return readings;
}

int32_t CManagerDaduzarur::getPlayerModuls(Watched& watched) {
  auto* managers = Query<IConfigManager>(mpOwner);
  if (!managers) return Refuse("cant get IConfigManager!");
  const auto* outputs = managers->GetManager<CManagerHAL>();
  if (!outputs) return Refuse("cant get CManagerHAL!");
  watched.audioOutput = outputs->GetAudioOutHal();
  watched.videoOutput = outputs->GetVideoOutHal();
  // Done before the modules are looked up, so a pass that fails below may still have started
  // detection.
  if (watched.videoOutput && !mbDetectionSettled) StartImageDetection(*watched.videoOutput);

  const auto* filters = managers->GetManager<CManagerFilters>();
  watched.videoConsumer = FirstModule(filters, KIND_CONSUMER, MEDIA_VIDEO);
  if (!watched.videoConsumer) return Refuse("cant get video consumer!");
  watched.videoDecoder = FirstModule(filters, KIND_DECODER, MEDIA_VIDEO);
  if (!watched.videoDecoder) return Refuse("cant get video decoder!");
  const auto hardware = Ask(*watched.videoDecoder, MODULE_PARAM_HARDWARE, "video decode frames");
  if (!hardware) return ME_FAILED;
  watched.hardware = hardware->output;
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::video decode type isHw(%d)!",
              watched.hardware);
  watched.audioDecoder = FirstModule(filters, KIND_DECODER, MEDIA_AUDIO);
  if (!watched.audioDecoder) return Refuse("cant get video decoder!");
  ZudLogPrint(LOG_VERBOSE, kTag, "CManagerDaduzarur::getPlayerModuls done.");
  return ME_OK;
}

// Tried again on later passes until the parameter handler is there, then settled for good,
// whatever the duration turns out to be.
void CManagerDaduzarur::StartImageDetection(IVideoOutputHAL& output) {
  auto* handler = Query<IParamGetHandler>(mpOwner);
  if (!handler) return;
  mbDetectionSettled = true;

  const auto query = std::make_shared<AMessage>();
  // This 0 is what gets read back if GetParam leaves the item as it is.
  query->setInt64("duration", 0);
  handler->GetParam(query);
  int64_t duration = 0;
  if (!query->findInt64("duration", &duration))
    ZudLogPrint(LOG_ERROR, kTag, "get DKeyDuration from message failed, check me!");
  const int64_t durationMs = duration / kTicksPerMs;
  ZudLogPrint(LOG_ERROR, kTag, "CManagerDaduzarur:: media duration(%ld)!", durationMs);

  const MonitorSettings settings = Settings();
  // The comparison is strict: with a tolerance of 60000 ms, a film of 60000 ms is left out and one
  // of 60001 ms is included.
  if (settings.mDetectDurationTolerance < durationMs)
    output.SetDetectImage(settings.mDetectMode, settings.mDetectInterval);
}
