#include "media/modules/consumer/audio_consumer.h"

extern "C" {
#include <libavutil/frame.h>
}

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"
#include "media/component/manager/module_manager.h"
#include "media/modules/consumer/raw_dump.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/codec_tables.h"
#include "media/rezav/utils/component_utils.h"

namespace {
constexpr const char* kTag = "module_hal_audio_consumer";
constexpr const char* kName = "Module HAL Audio Consumer";
constexpr CClockedConsumer::Role kRole{.tag = kTag,
                                       .className = "CModuleHALAudioConsumer",
                                       .moduleName = kName,
                                       .threadName = "HALAuConsum",
                                       .mediaType = MEDIA_AUDIO,
                                       .skipsOverdue = false};

constexpr int32_t kInfoHalRecreated = 15400;
constexpr int32_t kInfoHalRefused = 15401;
constexpr int32_t kThreadPriority = -15;
constexpr int kDrainTries = 200;  // each waits a moment for room in the device
constexpr int64_t kHeldMs = 100;  // sound in the processor, before the device has got any

SMsg PlaylistMessage(const char* item, int32_t index) {
  SMsg state(MSG_DATASOURCE_STATE);
  state.param.setInt32(kDirectMessageKey, 1);
  state.param.setInt32(item, index);
  return state;
}
}  // namespace

const SModuleRegEntry CModuleHALAudioConsumer::kEntry{kName, CreateModule<CModuleHALAudioConsumer>,
                                                      ParseModule};

int32_t CModuleHALAudioConsumer::ParseModule(const ModuleRequest& request) {
  return Score(kRole, request, [](const ModuleRequest& asked) {
    return Rate(asked, !strcasestr(asked.upstream->GetModuleName(), "OMX"));
  });
}

CModuleHALAudioConsumer::CModuleHALAudioConsumer(const ModuleRequest& request)
    : CHALConsumer(kRole, request) {}

int32_t CModuleHALAudioConsumer::Construct() {
  if (const int32_t error = ConstructBases()) return error;
  mpWorkQ->GetThread()->SetPriority(kThreadPriority);
  if (ZudLogGetConfig().dumpOption == "pcm") {
    ZudLogPrint(LOG_ALWAYS, kTag, "CModuleHALAudioConsumer should dump audio pcm data.");
    OpenDumpFile("a.pcm");
  }
  ZudLogPrint(LOG_ALWAYS, kTag, "Construct done.");
  return ME_OK;
}

sp<IOutputHAL> CModuleHALAudioConsumer::GetAudioOut() {
  if (mpOutputs->CheckModuleRequested(this) == ME_OK) return mpOutputs->GetModuleHal(this);
  if (mbRequestFailed) return nullptr;

  auto* decoder = Query<IModuleDecoder>(mpUpModule.get());
  const AudioTrackInfo* track = decoder ? decoder->GetCurAudioInfo() : nullptr;
  const int32_t result = mpOutputs->RequestAudioOutHal(this, track ? &track->codec : nullptr);
  if (result == ME_REOPENED) {
    NotifyInfoCode(kInfoHalRecreated);
  } else if (result != ME_OK) {
    // Nothing paces the sound now, so the pictures must not follow it.
    mbRequestFailed = true;
    Query<IConfigTimeStamp>(mpConfig)->SetAVSyncPolicy(POLICY_APPEASEMENT);
    NotifyInfoCode(kInfoHalRefused);
    ZudLogPrint(LOG_ERROR, kTag, "RequestAudioOutHal failed!");
    return nullptr;
  }
  return mpOutputs->GetModuleHal(this);
}

// The first record stays in hand: it is the first to be played once playback begins.
void CModuleHALAudioConsumer::OnBufferTaken() {
  if (mbFirstSyncDisabled) return;
  mDeltaPTS = mCurBuffer.pts;
  PerformFirstSync();
  ZudLogPrint(LOG_VERBOSE, kTag, "PerformConsumerSync 0 mDeltaPTS=%ld", mDeltaPTS);
}

int32_t CModuleHALAudioConsumer::PerformFirstSync() {
  if (const auto result = ProcessNonData()) return *result;
  const uint32_t flags = mSpec.flags.fetch_and(~uint32_t{EFLAG_MODULE_TRACK_SWITCH});
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleHALAudioConsumer Module flag:%d", flags);
  if ((flags & EFLAG_MODULE_TRACK_SWITCH) == 0) {
    const int64_t firstPts = mCurBuffer.pts;
    ReadyOutput();
    if (!mpConfig->GetManager<CManagerModules>()->FindModule(KIND_CONSUMER, MEDIA_VIDEO))
      NotifyEngine(SMsg(MSG_FIRST_FRAME));
    ReportFirstSync(firstPts);
  }
  SetPending(ETYPE_PENDING_FIRST_SYNC);
  return ME_OK;
}

// The device and the components are long to be had for the first sound. That must be over before
// playback begins, or the pictures run ahead meanwhile.
void CModuleHALAudioConsumer::ReadyOutput() {
  const sp<IOutputHAL> hal = GetAudioOut();
  if (!hal) return;
  const int64_t duration = AudioFrameDuration90k(mCurBuffer.GetContent<AVFrame>());
  hal->ProcessOnce(mCurBuffer);
  if (mCurBuffer.GetMarker()) mPositionBase += duration;
}

// Opening the device takes time, which must pass before the clock is set.
void CModuleHALAudioConsumer::SyncCurrentBuffer() {
  if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_DATA) GetAudioOut();
  CHALConsumer::SyncCurrentBuffer();
}

std::optional<int64_t> CModuleHALAudioConsumer::PresentedTime(int64_t next) {
  const sp<IAudioOutputHAL> hal = mpOutputs->GetAudioOutHal();
  return hal ? hal->GetHeardTime(mpEnv->GetPlaySpeed(), next) : std::nullopt;
}

int32_t CModuleHALAudioConsumer::ProcessCurrentBuffer() {
  if (const auto result = ProcessNonData()) return *result;
  NotifyPlaylistMarks();
  const int32_t result = OutputBuffer();
  if (result == ME_MORE) {
    ZudLogPrint(LOG_INFO, kTag, "Audio process trynext");
    return ME_MORE;
  }
  if (result != ME_OK) ZudLogPrint(LOG_ERROR, kTag, "%s, OutputBuffer Failed, Try next", kName);
  ReturnBuffer();
  return ME_OK;
}

int32_t CModuleHALAudioConsumer::OutputBuffer() {
  // Once, and before a speed changes the length: the sum is a time of the film.
  if (!mCurBuffer.GetMarker())
    mPositionBase += AudioFrameDuration90k(mCurBuffer.GetContent<AVFrame>());
  const sp<IOutputHAL> hal = GetAudioOut();
  const bool found = ZudCheck(hal != nullptr, "CHECK (hal no NULL) failed!");
  const int32_t result = found ? hal->OutputBuffer(mCurBuffer) : ME_FAILED;
  mCurBuffer.SetMarker(true);
  mLastOutputMs = SteadyMs();
  const AVFrame* frame = mCurBuffer.GetContent<AVFrame>();
  if (mpDumpWriter && frame && result != ME_MORE) WriteSamples(*mpDumpWriter, *frame);
  return result;
}

// A record that finds the device busy comes here again; each mark is told once.
void CModuleHALAudioConsumer::NotifyPlaylistMarks() {
  if (mCurBuffer.flags & EFLAG_PLAYLIST_DISCONTINUITY) NotifyPlaylistInfo(mCurBuffer.parameter);
  mCurBuffer.flags &= ~EFLAG_PLAYLIST_DISCONTINUITY;

  const int32_t slice = mCurBuffer.sliceIndex;
  const bool begins = (mCurBuffer.flags & EFLAG_SLICE_BEGIN) || slice >= 1;
  if (begins && std::exchange(mLastSliceBegin, slice) != slice)
    NotifyPlaylistSlice("NotifyPlaylistSliceBegin", "playlist slice begin");

  if ((mCurBuffer.flags & EFLAG_SLICE_END) == 0) return;
  ZudLogPrint(LOG_INFO, kTag, "audio hal get slice end, index:%d", slice);
  if (std::exchange(mLastSliceEnd, slice) != slice)
    NotifyPlaylistSlice("NotifyPlaylistSliceEnd", "playlist slice end");
}

void CModuleHALAudioConsumer::NotifyPlaylistInfo(int32_t index) {
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleHALAudioConsumer::NotifyPlaylistInfo, index:%d", index);
  NotifyEngine(PlaylistMessage("play_list_info", index));
}

void CModuleHALAudioConsumer::NotifyPlaylistSlice(const char* operation, const char* item) {
  const int32_t index = std::max(mCurBuffer.sliceIndex, 0);
  const int64_t timeMs = mCurBuffer.pts / kTicksPerMs;
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleHALAudioConsumer::%s, index:%d, pts:%ld", operation, index,
              timeMs);
  SMsg state = PlaylistMessage(item, index);
  state.param.setInt64("consumer current pts", timeMs);
  state.param.setInt32("playlist slice type", (mCurBuffer.flags & EFLAG_SLICE_TYPE) != 0);
  NotifyEngine(std::move(state));
}

CGBuffer CModuleHALAudioConsumer::TakeHeldSound() {
  CGBuffer rest;
  rest.SetContent(NewFrame());
  rest.pts = AV_NOPTS_VALUE;
  if (auto* processor = mpConfig->GetManager<IAudioProcessor>()) processor->ProcessAudio(rest);
  return rest;
}

void CModuleHALAudioConsumer::DrainProcessor(IOutputHAL& hal) {
  CGBuffer rest = TakeHeldSound();
  const AVFrame* frame = rest.GetContent<AVFrame>();
  // Sound that ends seconds before the film does is over by now: its rest would be heard as a tick.
  const bool silent = SteadyMs() - mLastOutputMs > std::max(hal.GetLatency(), kHeldMs);
  if (silent || !frame || frame->nb_samples == 0) return;
  rest.SetMarker(true);  // processed already
  for (int tries = 0; tries < kDrainTries && hal.OutputBuffer(rest) == ME_MORE;) ++tries;
}

int32_t CModuleHALAudioConsumer::NotifyEOS() {
  const int32_t endCode = mCurBuffer.parameter;
  ZudLogPrint(LOG_VERBOSE, kTag, "CModuleHALAudioConsumer::NotifyEOS");
  ZudLogPrint(LOG_VERBOSE, kTag, "Get EOS retcode(%d).", endCode);
  ReportEndCode(endCode);
  // Without an output there is nothing to wait for, but the film must end all the same.
  // None is requested: a track that was left would take it from the one that plays.
  const sp<IOutputHAL> hal = mpOutputs->GetModuleHal(this);
  if (hal) DrainProcessor(*hal);
  const int64_t rest =
      ZudCheck(hal != nullptr, "CHECK (hal no NULL) failed!") ? hal->GetTimeToEnd() : 0;
  if (rest > 0) CThread::Sleep(std::chrono::milliseconds(rest));
  return ReportEndOfStream();
}

void CModuleHALAudioConsumer::DoPause() {
  LogStep("DoPause", "enter");
  CHALConsumer::DoPause();
  LogStep("DoPause", "eXit");
}

void CModuleHALAudioConsumer::DoResume() {
  LogStep("DoResume", "enter");
  CHALConsumer::DoResume();
  LogStep("DoResume", "eXit");
}

void CModuleHALAudioConsumer::DoFlush() {
  LogStep("DoFlush", "enter");
  CHALConsumer::DoFlush();
  // Else up to a second from before a seek would be heard after it. A track that was left has no
  // output, and the processor works for another.
  if (mpOutputs->GetModuleHal(this)) TakeHeldSound();
  LogStep("DoFlush", "eXit");
}

void CModuleHALAudioConsumer::DoStop() {
  LogStep("DoStop", "enter");
  CHALConsumer::DoStop();
  mpOutputs->ForgetModule(this);  // the output is closed: another run must ask for it anew
  LogStep("DoStop", "eXit");
}

void CModuleHALAudioConsumer::DoReset() {
  LogStep("DoReset", "enter");
  CHALConsumer::DoReset();
  mSpec.flags &= ~uint32_t{EFLAG_MODULE_TRACK_SWITCH};  // the next first sync is that of a seek
  mPositionBase = 0;
  mbRequestFailed = false;
  LogStep("DoReset", "eXit");
}
