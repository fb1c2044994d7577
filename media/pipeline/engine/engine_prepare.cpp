// How a source is bound to the graph: the first, a queued next one, and a changed address.

#include <chrono>

#include "common/osal/log_text.h"
#include "media/component/monitor/quality_monitor.h"
#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/engine_log.h"
#include "media/pipeline/engine/message_items.h"
#include "media/pipeline/filter/decoder_filter.h"
#include "media/pipeline/filter/sourcer_filter.h"
#include "media/rezav/module/sourcer.h"

namespace {
// Takes a source from its address to a graph that is ready to start. The add commands store the
// source in a context, HandlePrepare lets the sourcer filter accept it, builds the pipelines and
// brings in subtitles and managers, and ReportPrepared then tells the player. A next source is
// accepted while the current one plays, and HandlePrepareNext, called at the current one's end,
// puts it in its place. Both ways share BuildPipelines and set the prepared state only after it
// has succeeded.
constexpr int32_t kSubtitlesOnRequestOnly = 1;  // the policy for subtitle files
}  // namespace

int32_t CActivePlaybackEngine::StoreSource(const SCmd& cmd, SourceContext& context) {
  // This form of any_cast gives null instead of throwing when the command carries something other
  // than a Source.
  const auto* source = std::any_cast<Source>(&cmd.first);
  if (!source) return ME_BAD_PARAM;
  context.options = source->options;
  // An address of exactly the maximum length is still accepted.
  if (source->url.size() > SourceContext::kMaxUrlLength) return ME_FAILED;
  const std::scoped_lock lock(mStateLock);  // Dump reads it
  context.url = source->url;
  return ME_OK;
}

int32_t CActivePlaybackEngine::HandleAddSource(SCmd& cmd) {
  ZudLogPrint(LOG_INFO, kEngineTag, "HandleAddSource");
  return StoreSource(cmd, *Env().GetSourceContext());
}

int32_t CActivePlaybackEngine::HandlePrepareCmd(SCmd& cmd) {
  // It may have waited behind another prepare, or behind a stop.
  if (!Admits(EPB_STATE_INITIALIZED, "PrepareSource")) return ME_WRONG_STATE;
  // The work is done on the engine's thread, so the command is acknowledged only after the source
  // has been opened or has failed.
  const int32_t result = HandlePrepare();
  CThread::SafePoint();  // an open that a forced stop broke off is no error to report
  if (result == ME_OK) {
    ReportPrepared(cmd.code == CMD_ENGINE_PREPARE_ASYNC);
  } else if (!Env().GetSourceInterrupt()) {  // what a stop breaks off is no error either
    PostAppMsg(mpConfig->GetStatisticsMessages()->TakeErrorReport());
  }
  return result;
}

// The order matters: the pipelines need an accepted source, and the managers are told of tracks
// that the source module can name only once it exists. A failure of the source or the pipelines
// ends the prepare, while one of the subtitles does not.
int32_t CActivePlaybackEngine::HandlePrepare() {
  LogStep("HandlePrepare");
  if (const int32_t error = mpSourcer->AcceptSource(&Env()))
    return FailStep(error, "mpSourcer AcceptSource Failed!\n");
  if (const int32_t error = BuildPipelines()) return error;
  if (mpManagerSubtitle) PrepareSubtitles();
  DescribeSourceToManagers();
  {
    // A speed that came before the components is still owed to them.
    const std::scoped_lock lock(mSpeedLock);
    // At 1.0 there is nothing to catch up on. Otherwise the same product is applied as in
    // ChangeAudioSpeed, which may have run before there was an output to take it.
    if (mAudioSpeed != 1.0) {
      SetAudioSpeed(mAudioSpeed * mLightBufferFactor);
      Env().SetPlaySpeed(mAudioSpeed);
    }
  }
  Dump();
  // Only a prepare that got through the steps above reaches this line; an earlier return skips it.
  EnterState(EPB_STATE_PREPARED);
  LogStep("HandlePrepare done");
  return ME_OK;
}

// The first error ends the build and is returned. Both decoders get the context before the graph
// is driven, since that is when the modules are accepted.
int32_t CActivePlaybackEngine::BuildPipelines() {
  using namespace std::chrono;
  if (const int32_t error = mpDecoderVideo->AcceptContext(&Env()))
    return FailStep(error, "mpDecoderVideo AcceptContext Failed!\n");
  if (const int32_t error = mpDecoderAudio->AcceptContext(&Env()))
    return FailStep(error, "mpDecoderAudio AcceptContext Failed!\n");

  ZudLogPrint(LOG_ALWAYS, kEngineTag, "Begin accept the dataSource, create module pipeline.");
  const auto start = steady_clock::now();
  if (const int32_t error = Filters().DriveAcceptModule())
    return FailStep(error, "DriveAcceptModule Failed!\n");
  // Only a successful build updates the time, in whole milliseconds rounded down, so 12.9 ms is
  // kept as 12. HandleMsgFirstFrame reports it later.
  mDrivePipelineTimeMs = duration_cast<milliseconds>(steady_clock::now() - start).count();
  return ME_OK;
}

void CActivePlaybackEngine::PrepareSubtitles() {
  if (Env().GetLoadSubtitlePolicy() == kSubtitlesOnRequestOnly) {
    ZudLogPrint(LOG_INFO, kEngineTag, "Auto load subtitle file is disabled!");
    return;
  }
  const AMessage& options = Env().GetSourceContext()->options;
  for (int32_t id = 0; id < std::ssize(kSubtitlePathItems); ++id) {
    // The id is the place in the item list, not a running count: if only the third item is set,
    // one source is added, with id 2.
    if (const auto path = FindString(options, kSubtitlePathItems[id]))
      mpManagerSubtitle->AddSubtitleSource(path->c_str(), id);
  }
  // A source without working subtitles can still play, so the failure is logged and not returned.
  if (mpManagerSubtitle->DriveSubtitlePipeline() != ME_OK)
    ZudLogPrint(LOG_WARNING, kEngineTag, "Driver subtitle pipeline failed!");
}

void CActivePlaybackEngine::DescribeSourceToManagers() {
  const sp<IModule> module = SourcerModule();
  auto* sourcer = Query<IModuleSourcer>(module.get());
  // The sourcer may be missing; the managers are then given null for both tracks.
  const AudioTrackInfo* audio = sourcer ? sourcer->GetCurAudioInfo() : nullptr;
  const VideoTrackInfo* video = sourcer ? sourcer->GetCurVideoInfo() : nullptr;
  ZudLogPrint(LOG_INFO, kEngineTag, "Manager Component Init CodecInfo A:V (%p, %p)",
              static_cast<const void*>(audio), static_cast<const void*>(video));
  // Both codec infos are set before the components are initialised, and audio and video are both
  // initialised before either is configured.
  if (mpManagerComponent) {
    mpManagerComponent->SetAudioCodecInfo(audio);
    mpManagerComponent->SetVideoCodecInfo(video);
    mpManagerComponent->SetPrivateData(this);
    mpManagerComponent->InitAudioComponents();
    mpManagerComponent->InitVideoComponents();
    mpManagerComponent->ConfigureAudioComponents();
    mpManagerComponent->ConfigureVideoComponents();
  }
  if (mpManagerMonitor) {
    mpManagerMonitor->SetAudioCodecInfo(audio);
    mpManagerMonitor->SetVideoCodecInfo(video);
  }
}

void CActivePlaybackEngine::ReportPrepared(bool async) {
  PostAppMsg(mpConfig->GetStatisticsMessages()->TakePreparedReport());

  const sp<AMessage> picture = Ask("resolution");
  const sp<AMessage> aspect = Ask("display aspect ratio");
  SMsg size(MSG_MEDIA_SET_VIDEO_SIZE);
  // Ask leaves the answer in items of their own, width and height, and a size that is not known
  // goes out as 0.
  size.param.setInt32("width", FindInt32(*picture, "width").value_or(0));
  size.param.setInt32("height", FindInt32(*picture, "height").value_or(0));
  size.param.setInt32("dar_width", FindInt32(*aspect, "width").value_or(0));
  size.param.setInt32("dar_height", FindInt32(*aspect, "height").value_or(0));
  SendAppMsg(size);

  const int64_t bitRate = AskInt64("current bit rate");
  const int32_t target = FindInt32(*Ask("current target"), "current target").value_or(0);
  ZudLogPrint(LOG_INFO, kEngineTag, "DKeyCurrentBitRate %ld, current target:%d", bitRate, target);
  ReportBitRate(target, bitRate);

  // A synchronous prepare stops here, since its sender gets the result with the acknowledgement of
  // the command.
  if (!async) return;
  ZudLogPrint(LOG_INFO, kEngineTag, "PostAppMsg Prepared");
  // Prepared must be posted ahead of the buffer done below, so that the player sees them in this
  // order.
  PostAppMsgCode(MSG_PLAYBACK_PREPARED);
  // The player waits for this before it calls itself prepared.
  ZudLogPrint(LOG_INFO, kEngineTag, "PostAppMsg buffer done in no bufferring case");
  PostAppMsgCode(MSG_DATASOURCE_BUFFERDONE);
}

void CActivePlaybackEngine::ReportBitRate(int32_t target, int64_t bitRate) {
  SMsg report(MSG_MEDIA_CURRENT_BITRATE);
  report.param.setInt32("current target", target);
  report.param.setInt64("current bit rate", bitRate);
  SendAppMsg(report);
}

int32_t CActivePlaybackEngine::HandleAddNextSource(SCmd& cmd) {
  ZudLogPrint(LOG_INFO, kEngineTag, "HandleAddNextSource");
  if (!Admits(kPlaying, "HandleAddNextSource")) return ME_WRONG_STATE;
  SourceContext& next = *Env().GetNextSourceContext();
  // A module in the next context means that the place is taken, and HandleMsgEos uses the same
  // test to find out whether a source is waiting. The check comes before StoreSource, which would
  // otherwise overwrite the options and address of the source already queued.
  if (next.module) return Refuse(ME_PENDING, "Already add next source! reject!");
  if (const int32_t error = StoreSource(cmd, next)) return error;
  if (mpSourcer->AcceptNextSource(&Env()) == ME_OK) return ME_OK;
  ZudLogPrint(LOG_ERROR, kEngineTag, "Accept next source(%s) failed!", LogText(next.url).c_str());
  return ME_FAILED;
}

int32_t CActivePlaybackEngine::HandlePrepareNext() {
  ZudLogPrint(LOG_INFO, kEngineTag, "HandlePrepareNext");
  Dump();
  // The old pipelines are found through the module in the current source context, so they must go
  // before PromoteNextSource changes that context.
  Pipelines().RemovePipelinesByModule(
      Modules().ShareModule(Env().GetSourceContext()->module).get());
  Env().PromoteNextSource();
  // The sourcer filter took this source in when it was queued, so only the decoders and the graph
  // are left to do. On an error the prepared state is not entered.
  if (const int32_t error = BuildPipelines()) return error;
  Dump();
  EnterState(EPB_STATE_PREPARED);
  return ME_OK;
}

int32_t CActivePlaybackEngine::HandleChangeDataSource(SCmd& cmd) {
  ZudLogPrint(LOG_INFO, kEngineTag, "HandleChangeDataSource");
  const auto* source = std::any_cast<Source>(&cmd.first);
  if (!source) return ME_BAD_PARAM;
  // The sourcer is handed bare pointers to the address and the options, so they are copied to a
  // member that outlives the command. The next change overwrites them.
  mChangedSource = *source;
  return mpSourcer->ChangeSource(SourcerModule().get(), mChangedSource.url.c_str(),
                                 &mChangedSource.options);
}
