/*
 * Builds one subtitle pipeline at a time out of a sourcer, a decoder and a consumer, and replaces
 * it when another file or track is chosen. AcceptExtraSubtitleFile only notes the path;
 * DriveSubtitlePipeline then clears the old pipeline away and builds the new one, and
 * StartSubtitlePipeline sets it running, in that order. Rebuild joins the last two for changes of
 * track. mbExtra picks the source: a sourcer made here for the extra file, or the main sourcer,
 * which is borrowed and must go on running when the subtitles are removed.
 */
#include "media/modules/subtitle/subtitle_unit.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <ranges>
#include <system_error>
#include <utility>

#include "common/osal/log_text.h"
#include "common/osal/zud_log.h"
#include "media/modules/subtitle/subtitle_consumer.h"
#include "media/modules/subtitle/subtitle_decoder.h"
#include "media/modules/subtitle/subtitle_input.h"
#include "media/modules/subtitle/subtitle_sourcer.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/component_utils.h"

namespace {
constexpr const char* kTag = kSubtitleManagerTag;

// The module's name alone tells the two kinds of sourcer apart, in whatever case it is written. A
// subtitle sourcer whose name lacks the word would be taken for the main one and be paused and
// resumed instead of removed.
bool IsExtraSourcer(const IModule& sourcer) {
  return strcasestr(sourcer.GetModuleName(), "subtitle") != nullptr;
}

bool Succeeded(int32_t result) { return ZudCheck(result == ME_OK, "CHECK (err == ME_OK) failed!"); }

struct TrackChoice {
  explicit TrackChoice(const SCmd& cmd) {
    cmd.param.findInt32("track", &track);
    cmd.param.findInt32("extra", &extra);
    cmd.param.findInt32("paused", &paused);
  }

  int32_t track = 0;
  int32_t extra = 0;
  int32_t paused = 0;
};
}  // namespace

int32_t CManagerSubtitleUnit::Construct() {
  mSpec.index = NextFilterIndex();
  mSpec.name = "Subtitle Process Pipeline";
  mSpec.mediaType = MEDIA_ANY;
  mbLive = ParserHeaders(mpConfig, kTag);
  return ME_OK;
}

void* CManagerSubtitleUnit::QueryInterface(const InterfaceId& id) {
  void* answer = Answer<IMsgSink, IEngineMsgSink>(this, id);
  return answer ? answer : CActiveFilter::QueryInterface(id);
}

int32_t CManagerSubtitleUnit::AcceptExtraSubtitleFile(std::string_view given) {
  constexpr std::string_view kFileScheme = "file://";
  if (given.starts_with(kFileScheme)) given.remove_prefix(kFileScheme.size());
  const std::string path(given);
  const std::string shown = LogText(path);
  // Only a plain path can be looked up on the disk, so addresses and file lists pass unchecked.
  // The access call stands last in the condition, which leaves errno as it set it for the message
  // below.
  if (!IsNetworkUrl(path) && !IsFileList(path) && access(path.c_str(), R_OK) != 0) {
    ZudLogPrint(LOG_ERROR, kTag, "File(%s) check failed err:%s.", shown.c_str(),
                std::generic_category().message(errno).c_str());
    ZudLogPrint(LOG_ERROR, kTag, "The extra subtitle file(%s) is not exist!", shown.c_str());
    return ME_NOT_EXIST;
  }
  mExtraPath = path.substr(0, SourceContext::kMaxUrlLength);
  ZudLogPrint(LOG_INFO, kTag, "Accept the extra subtitle file(%s)", shown.c_str());
  // Nothing is opened yet. The flags make the next DriveSubtitlePipeline rebuild with the extra
  // source, while a present pipeline stays as it is until then.
  mbNeedDrive = true;
  mbExtra = true;
  return ME_OK;
}

int32_t CManagerSubtitleUnit::DriveSubtitlePipeline() {
  // The flag is taken down as it is read, so a second drive without a new file or a Rebuild
  // between them leaves the present pipeline alone.
  if (!std::exchange(mbNeedDrive, false)) {
    ZudLogPrint(LOG_INFO, kTag, "No need redrive the subtitle pipeline.");
    return ME_OK;
  }
  RemoveSubtitlePipeline();
  int32_t result = CreateSubtitleSource();
  if (result != ME_OK) {
    ZudLogPrint(LOG_ERROR, kTag, "Create subtitle source failed!");
  } else if (result = CreateProcesserAndConsumer(); result != ME_OK) {
    ZudLogPrint(LOG_ERROR, kTag, "Create subtitle processer/consumer failed!");
  }
  // A failure can come after the sourcer or the decoder has joined the module manager. The removal
  // takes these out again, so that the next drive starts from nothing.
  if (result != ME_OK) RemoveSubtitlePipeline();
  return result;
}

int32_t CManagerSubtitleUnit::CreateSubtitleSource() {
  return mbExtra ? CreateExtraSource() : UseIntraSource();
}

int32_t CManagerSubtitleUnit::CreateExtraSource() {
  ZudLogPrint(LOG_INFO, kTag, "Create extra subtitle source(%s)", LogText(mExtraPath).c_str());
  const SModuleRegEntry& entry = CModuleFFMpegSubtitleSourcer::kEntry;
  SourceContext source{.url = mExtraPath};
  const ModuleRequest request{.owner = this, .config = mpConfig, .source = &source};
  // A negative score means that the sourcer cannot read this source, and then none is made. The
  // score is reported either way, so the app hears of a refusal too.
  const int32_t score = entry.ParseModule(request);
  // Before the report: whoever hears it may open another input on this thread.
  sp<IModule> sourcer = score >= 0 ? entry.Create(request) : nullptr;

  SMsg statistics(MSG_DATASOURCE_INFO);
  statistics.param.setInt32("subtitle statistics", score);
  statistics.param.setString("subtitle sts url", mExtraPath.c_str());
  PostAppMsg(statistics);
  if (score < 0) {
    ZudLogPrint(LOG_ERROR, kTag, "Cannot find adapter subtitle Sourcer");
    return ME_FAILED;
  }
  if (!ZudCheck(sourcer != nullptr, "CHECK (source no NULL) failed!")) return ME_FAILED;
  // The member is set only once the manager has the module. BindSourcePipe reads the member, so it
  // has to come after.
  if (const int32_t error = mpManagerModules->AddModule(this, sourcer)) return error;
  mpSourcer = std::move(sourcer);
  return BindSourcePipe();
}

// Another unit's sourcer offers subtitles too, but is not ours to read from.
sp<IModule> CManagerSubtitleUnit::FindMainSourcer() const {
  sp<IModule> sourcer = mpManagerModules->FindModule(KIND_SOURCER, MEDIA_SUBTITLE);
  if (sourcer && !IsExtraSourcer(*sourcer)) return sourcer;
  ZudLogPrint(LOG_WARNING, kTag, "Don't find a subtitle source intra.");
  return nullptr;
}

int32_t CManagerSubtitleUnit::UseIntraSource() {
  ZudLogPrint(LOG_INFO, kTag, "Use intra subtitle source and pipe.");
  mpSourcer = FindMainSourcer();
  if (!mpSourcer) return ME_FAILED;
  if (const int32_t error = BindSourcePipe()) return error;

  // The item goes in as 0 and is read back after the sourcer has had the chance to put its current
  // track there. After SelectIntraTrack this is how mTrackIndex follows the new choice.
  AMessage query;
  int32_t index = 0;
  query.setInt32(kTrackIndexItem, index);
  mpSourcer->QueryModuleInfo(&query);
  query.findInt32(kTrackIndexItem, &index);
  mTrackIndex = index;
  return ME_OK;
}

int32_t CManagerSubtitleUnit::BindSourcePipe() {
  const int32_t result = mpManagerModules->BindModuleOutputPipe(mpSourcer.get(), MEDIA_SUBTITLE);
  if (result == ME_OK)
    mpSourcePipe = Query<CPipeAble>(mpSourcer.get())->GetActiveOutputPipe(MEDIA_SUBTITLE);
  return result;
}

sp<IModule> CManagerSubtitleUnit::AppendModule(const SModuleRegEntry& entry,
                                               const sp<IModule>& upstream, const char* role,
                                               const char* checkText) {
  const ModuleRequest request{
      .owner = this, .config = mpConfig, .upstream = upstream, .mediaType = MEDIA_SUBTITLE};
  // As with the sourcer, a score below zero means unfit, and the module is not even made.
  if (entry.ParseModule(request) < 0) {
    ZudLogPrint(LOG_ERROR, kTag, "Cannot find adapter subtitle %s", role);
    return nullptr;
  }
  const sp<IModule> module = entry.Create(request);
  // The chain stops at the first step that fails. A module that was added but not connected stays
  // with the manager, and the caller's failure leads DriveSubtitlePipeline to remove it.
  const bool joined =
      ZudCheck(module != nullptr, checkText) &&
      Succeeded(mpManagerModules->AddModule(this, module)) &&
      Succeeded(mpManagerModules->ConnectModule(module.get(), upstream.get(), MEDIA_SUBTITLE));
  return joined ? module : nullptr;
}

int32_t CManagerSubtitleUnit::CreateProcesserAndConsumer() {
  ZudLogPrint(LOG_INFO, kTag, "Create subtitle processer...");
  const sp<IModule> processer = AppendModule(CModuleFFMpegSubtitleDecoder::kEntry, mpSourcer,
                                             "Processer", "CHECK (processer no NULL) failed!");
  // The decoder's output pipe has to exist before the consumer is appended, since the consumer is
  // connected to the decoder as its upstream.
  if (!processer ||
      !Succeeded(mpManagerModules->BindModuleOutputPipe(processer.get(), MEDIA_SUBTITLE)))
    return ME_FAILED;

  ZudLogPrint(LOG_INFO, kTag, "Create subtitle consumer...");
  // The config is how the track's number reaches the consumer, so it is set before that module is
  // scored and made.
  mpConfig->SetInt32(kTrackIndexItem, mTrackIndex);
  if (!AppendModule(CModuleSubtitleConsumer::kEntry, processer, "Consumer",
                    "CHECK (consumer no NULL) failed!"))
    return ME_FAILED;

  sp<CPipeline> pipeline =
      mpConfig->GetManager<CManagerPipelines>()->FindPipeline(mpSourcer.get(), mpSourcePipe);
  if (!ZudCheck(pipeline != nullptr, "CHECK (mpSubtitlePipeline no NULL) failed!"))
    return ME_FAILED;
  // The pointer is published last, when all three modules are connected. Commands from other
  // threads therefore find either no pipeline or a whole one. The search above runs outside the
  // lock, which guards nothing but the pointer.
  const std::scoped_lock lock(mLock);
  mpSubtitlePipeline = std::move(pipeline);
  return ME_OK;
}

int32_t CManagerSubtitleUnit::StartSubtitlePipeline() {
  const sp<CPipeline> pipeline = RequirePipeline();
  if (!pipeline) return ME_NOT_EXIST;
  // Adding a file starts all units again, also those that run.
  if (std::exchange(mbStarted, true)) return ME_OK;
  // The clock is handed over while the consumer is not yet running. mbStarted is already true by
  // now, which the shift at the end needs: OffsetSubtitleShifting answers ME_NOT_NOW without it.
  ApplyModuleSync(*pipeline);
  if (mbExtra && !mbLive) {
    StartAtPlaybackPosition(*pipeline);
  } else {
    if (mbExtra)
      ZudLogPrint(LOG_INFO, kTag, "StartSubtitlePipeline, live subtitle only start pipeline");
    // With an intra source this runs only the modules downstream, since the main sourcer is not
    // this unit's to start.
    pipeline->RunPipeline(OwnModules());
  }
  // The viewer's shift outlives a change of files.
  if (const int64_t offsetMs = mpConfig->GetInt32(kOffsetItem))
    OffsetSubtitleShifting(offsetMs * kTicksPerMs);
  return ME_OK;
}

void CManagerSubtitleUnit::ApplyModuleSync(const CPipeline& pipeline) {
  sp<CClockObserver> observer;
  for (const MediaType type : {MEDIA_AUDIO, MEDIA_VIDEO}) {
    const sp<IModule> leader = mpManagerModules->FindModule(KIND_CONSUMER, type);
    // Audio is asked first, so its clock wins when both have one. Video's is taken when there is
    // no audio consumer or no observer for it. With neither, the consumer is given a null
    // observer.
    if (auto* listener = Query<IClockListener>(leader.get()); listener && !observer)
      observer = mpConfig->GetManager<CManagerClock>()->FindObserverOfListener(listener);
  }
  ZudLogPrint(LOG_INFO, kTag, "ManagerSubtitle ApplyModuleSync, pClockObserver[0x%p]",
              static_cast<void*>(observer.get()));
  const sp<IModule> module = pipeline.GetModule(SELECT_CONSUMER);
  if (auto* consumer = Query<IModuleConsumer>(module.get())) consumer->SetClockObserver(observer);
}

void CManagerSubtitleUnit::StartAtPlaybackPosition(CPipeline& pipeline) {
  // The sourcer has to run before it can be paused and sought. Held still, it seeks to the present
  // position, and the flush drops what it read from the file's beginning. Only then do decoder and
  // consumer run, so for playback at ten minutes they do not first get the cues of minute zero.
  pipeline.RunPipeline(SELECT_SOURCER);
  pipeline.PausePipeline(SELECT_SOURCER);
  ZudLogPrint(LOG_INFO, kTag, "CManagerSubtitleUnit handle seek on StartSubtitlePipeline");
  SCmd seek(CMD_SEEK);
  seek.param.setInt64("position", GetPlaybackPosition());
  pipeline.SendPipelineCmd(seek, SELECT_SOURCER);
  pipeline.FlushPipeline(SELECT_SOURCER);
  pipeline.RunPipeline(SELECT_DOWNSTREAM);
  pipeline.ResumePipeline(SELECT_SOURCER);
}

// Also clears away what a drive has left that failed, or that a forced stop broke off.
int32_t CManagerSubtitleUnit::RemoveSubtitlePipeline() {
  // The pointer is taken out under the lock, and the slow work follows without it. A command that
  // fetched the pipeline earlier keeps its own reference; later ones find none.
  std::unique_lock lock(mLock);
  const sp<CPipeline> pipeline = std::move(mpSubtitlePipeline);
  lock.unlock();
  const sp<IModule> sourcer = mpSourcer;
  if (pipeline && !sourcer)
    ZudLogPrint(LOG_ERROR, kTag, "RemoveSubtitlePipeline, mpSourcer is NULL, please check !");

  // The sourcer itself is asked, not mbExtra. Rebuild and AcceptExtraSubtitleFile have by now set
  // that flag for the coming source, while the pipeline to be removed may still be of the other
  // kind.
  if (pipeline && sourcer && IsExtraSourcer(*sourcer)) {
    ZudLogPrint(LOG_INFO, kTag, "Remove the extra subtitle pipeline.");
    mpConfig->GetManager<CManagerPipelines>()->RemovePipelinesByModule(sourcer.get());
  } else if (pipeline && sourcer) {
    ZudLogPrint(LOG_INFO, kTag, "Remove the intra subtitle pipeline.");
    // The main sourcer also serves the playback, so it is not removed. It is paused while the
    // modules behind it are retired, and resumed afterwards; without the last step it would stay
    // paused.
    pipeline->PausePipeline(SELECT_SOURCER);
    pipeline->RetireDownstream(PIPELINE_DESTROY_SOURCE_PIPE);
    sourcer->SendModuleCmd(SCmd(CMD_MODULE_RESUME), true);
  }
  if (mpManagerModules->HasFilterModules(mSpec.index)) {
    // These are the modules registered under this unit's index, so the borrowed main sourcer is
    // not among them. Going backwards takes the later ones out first: consumer, decoder, then an
    // extra sourcer.
    const std::vector<sp<IModule>> left = GetModules();
    for (const sp<IModule>& module : left | std::views::reverse)
      mpManagerModules->UnplugAndRemove(module.get());
  }
  if (mpSourcePipe) mpManagerPipes->DestroyOutputPipes(sourcer.get(), mpSourcePipe);
  mpSourcePipe = nullptr;
  mpSourcer = nullptr;
  // Without this the next StartSubtitlePipeline would return at once and leave the new pipeline
  // standing still.
  mbStarted = false;
  return ME_OK;
}

int32_t CManagerSubtitleUnit::Rebuild(bool extra, bool paused) {
  // Raised by hand because a change of track brings no new file, and DriveSubtitlePipeline would
  // otherwise do nothing.
  mbNeedDrive = true;
  mbExtra = extra;
  if (!Succeeded(DriveSubtitlePipeline()) || !Succeeded(StartSubtitlePipeline())) return ME_FAILED;
  // Starting leaves the pipeline running, so a paused player needs the pause afterwards. The
  // consumer is told that playback begins in both cases.
  if (paused) PauseSubtitlePipeline();
  return BeginSubtitlePlayback();
}

int32_t CManagerSubtitleUnit::SelectSubtitleTrack(const SCmd& cmd) {
  const TrackChoice choice(cmd);
  ZudLogPrint(LOG_INFO, kTag, "SelectSubtitleTrack(track:%d, extra:%d, paused:%d), mbExtra(%d)",
              choice.track, choice.extra, choice.paused, mbExtra.load());
  if (choice.extra != 1) return SelectIntraTrack(choice.track, choice.paused);
  // There is one extra file at a time, so when it already has a pipeline there is nothing to
  // change. After a removal mbExtra may be set without one, hence the second test.
  if (mbExtra && Pipeline()) {
    ZudLogPrint(LOG_INFO, kTag, "Well, select track only extra/noextra yet.");
    return ME_OK;
  }
  // Removing the extra pipeline does not clear the path, so the same file can be chosen again
  // later.
  if (!mExtraPath.empty()) return Rebuild(true, choice.paused);
  ZudLogPrint(LOG_ERROR, kTag, "Extra Subtitle file is removed, cannot select it.");
  return ME_NOT_EXIST;
}

int32_t CManagerSubtitleUnit::SelectIntraTrack(int32_t track, bool paused) {
  const sp<IModule> sourcer = FindMainSourcer();
  if (!sourcer) return ME_FAILED;
  if (!mbExtra) {
    ZudLogPrint(LOG_INFO, kTag, "Use intra subtitle source.");
    // ME_OK means that the track can be changed to. With other answers the present pipeline stays
    // and the call still reports success, except for ME_PENDING without a pipeline, which
    // rebuilds. Coming from an extra file the question is skipped, as the pipeline must change
    // anyway.
    const int32_t check =
        Query<IModuleSourcer>(sourcer.get())->CheckSelectTrack(MEDIA_SUBTITLE, track);
    ZudLogPrint(LOG_INFO, kTag, "CheckSelectTrack (track:%d), ret:%d", track, check);
    // A track that was removed is still enabled, but nothing shows it.
    const bool removed = check == ME_PENDING && !Pipeline();
    if (check != ME_OK && !removed) return ME_OK;
  }
  // The old pipeline goes before the sourcer changes its track, so its decoder gets nothing of the
  // new one. The rebuild comes last and asks the sourcer for the track it now has.
  RemoveSubtitlePipeline();
  SCmd select(CMD_SELECT_SUBTITLE_TRACK);
  select.mediaType = MEDIA_SUBTITLE;
  select.param.setInt32("select track", track);
  sourcer->SendModuleCmd(std::move(select), true);
  return Rebuild(false, paused);
}

int32_t CManagerSubtitleUnit::RemoveSelectedSubtitleTrack(const SCmd& cmd) {
  if (!RequirePipeline()) return ME_NOT_EXIST;
  const TrackChoice choice(cmd);
  ZudLogPrint(LOG_INFO, kTag, "RemoveSelectedSubtitleTrack(%d, %d), mbExtra(%d)", choice.track,
              choice.extra, mbExtra.load());
  // Only the kind that is now in use can be removed. A request with extra 0 while the extra file
  // is in use changes nothing and answers ME_OK.
  if ((choice.extra != 0) != mbExtra) {
    ZudLogPrint(LOG_INFO, kTag, "RemoveSelectedSubtitleTrack do nothing.");
    return ME_OK;
  }
  ZudLogPrint(LOG_INFO, kTag, "RemoveSelectedSubtitleTrack remove %s subtitle.",
              mbExtra ? "extra" : "intra");
  RemoveSubtitlePipeline();
  if (!mbExtra) {
    ZudLogPrint(LOG_INFO, kTag, "RemoveSelectedSubtitleTrack remove done, no subtitle left.");
    return ME_OK;
  }
  ZudLogPrint(LOG_INFO, kTag, "Extra subtitle removed, try to start intra subtitle");
  // Taking the extra file away falls back to the main sourcer's subtitles. If there are none, the
  // rebuild fails and so does this call, though the extra pipeline is gone.
  const int32_t result = Rebuild(false, choice.paused);
  if (result == ME_OK)
    ZudLogPrint(LOG_INFO, kTag, "RemoveSelectedSubtitleTrack remove extra done.");
  return result;
}
