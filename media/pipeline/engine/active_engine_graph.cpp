// What an engine does to all its filters at once.

#include <algorithm>
#include <chrono>

#include "common/osal/zud_log.h"
#include "media/pipeline/engine/active_engine.h"

namespace {
// Fans one command out over the filters that the filter manager lists. PerformCmd walks the whole
// graph across the kinds, while CommandFilters serves a single kind. Pause, resume, flush and seek
// pair such a walk with a call to the subtitle manager, which drives its own pipeline and may be
// absent. Starting and transport steps give up at the first filter that fails; the stop sequences
// go on regardless and end by removing the filters.
constexpr const char* kTag = "fw_base_engine";
// Lets the main consumers set the clock before the subtitles look at it.
constexpr std::chrono::milliseconds kSubtitleResumeDelay{10};

// The media type is the one the caller seeks, not that of the receiver: SeekModules for
// MEDIA_VIDEO sends this to the audio decoders too, with MEDIA_VIDEO inside.
SCmd SeekCmd(int64_t target, MediaType media) {
  SCmd seek(CMD_SEEK);
  seek.mediaType = media;
  seek.param.setInt64("position", target);
  return seek;
}
}  // namespace

std::vector<sp<IFilter>> CActiveEngine::AllFilters(bool reverse, MediaType media) const {
  ModuleKind kinds[] = {KIND_SOURCER, KIND_DECODER, KIND_CONSUMER};
  // Only the order of the kinds turns round: consumers, decoders, sourcers. Within a kind the
  // manager's order stays.
  if (reverse) std::ranges::reverse(kinds);
  std::vector<sp<IFilter>> filters;
  for (const ModuleKind kind : kinds)
    std::ranges::move(Filters().GetFilterByType(kind, media), std::back_inserter(filters));
  return filters;
}

// Filters ahead of the failing one keep the command; nothing is taken back. The filter's own error
// goes to the log only, and a kind without filters gives ME_OK.
int32_t CActiveEngine::CommandFilters(ModuleKind kind, MediaType media, const SCmd& cmd,
                                      Delivery delivery, const char* failure) {
  for (const sp<IFilter>& filter : Filters().GetFilterByType(kind, media)) {
    const int32_t result =
        delivery == Delivery::kSend ? filter->SendCmd(cmd) : filter->PostCmd(cmd);
    if (result == ME_OK) continue;
    ZudLogPrint(LOG_ERROR, kTag, "%s %s  returns %d\n", failure, filter->GetObjectName(), result);
    return ME_FAILED;
  }
  return ME_OK;
}

// With kGoOn each filter gets the command, yet one failure among them still makes the result
// ME_FAILED.
int32_t CActiveEngine::PerformCmd(int32_t code, bool reverse, MediaType media, OnFailure rule) {
  SCmd cmd(code);
  cmd.mediaType = media;
  bool failed = false;
  for (const sp<IFilter>& filter : AllFilters(reverse, media)) {
    const int32_t result = filter->SendCmd(cmd);
    if (result == ME_OK) continue;
    ZudLogPrint(LOG_ERROR, kTag, "Run %s  returns %d\n", filter->GetObjectName(), result);
    failed = true;
    if (rule == OnFailure::kGiveUp) break;
  }
  if (failed) return ME_FAILED;
  ZudLogPrint(LOG_VERBOSE, kTag, "AllFilterPerformCmd OK, cmd.code:%d, isReverse:%d\n", code,
              reverse);
  return ME_OK;
}

int32_t CActiveEngine::AllFilterPerformCmd(int32_t code, bool reverse, MediaType media) {
  return PerformCmd(code, reverse, media, OnFailure::kGiveUp);
}

int32_t CActiveEngine::RunAllFilters() {
  for (const sp<IFilter>& filter : AllFilters(true, MEDIA_ANY)) {
    if (filter->Run() == ME_OK) continue;
    ZudLogPrint(LOG_ERROR, kTag, "Run %s Failed\n", filter->GetObjectName());
    return ME_FAILED;
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "RunAllFilters OK\n");
  return ME_OK;
}

// The subtitles pause whatever media is asked for, and before the filters do.
int32_t CActiveEngine::PauseAllFilters(MediaType media) {
  if (auto* subtitles = Subtitles()) subtitles->PauseSubtitlePipeline();
  return AllFilterPerformCmd(CMD_MODULE_PAUSE, true, media);
}

// The reverse of the pause: filters first, subtitles last. The sleep blocks the calling thread, so
// it is spent only when there is a subtitle unit. Subtitles resume even if a filter has failed,
// and the result tells of the filters alone.
int32_t CActiveEngine::ResumeAllFilters(MediaType media) {
  const int32_t result = AllFilterPerformCmd(CMD_MODULE_RESUME, true, media);
  if (auto* subtitles = Subtitles()) {
    if (subtitles->GetUnitCount() > 0) CThread::Sleep(kSubtitleResumeDelay);
    subtitles->ResumeSubtitlePipeline();
  }
  return result;
}

int32_t CActiveEngine::FlushAllFilters(MediaType media) {
  if (auto* subtitles = Subtitles()) subtitles->FlushSubtitlePipeline();
  // A pass of its own, so that the end-of-stream marks are dealt with throughout the graph before
  // the first filter is flushed. Its result is dropped, and the flush is tried either way.
  AllFilterPerformCmd(CMD_CLEAR_EOS, true, media);
  return AllFilterPerformCmd(CMD_FLUSH, true, media);
}

int32_t CActiveEngine::RefreshAllFilters(MediaType media) {
  if (auto* subtitles = Subtitles()) subtitles->RefreshSubtitlePipeline();
  // Cleared before the reset, so that flags raised after it count for the new synchronisation.
  // This covers all consumers, not just those of the given media.
  Filters().ClearFilterFlags(KIND_CONSUMER, EFLAG_FILTER_EOS | EFLAG_FILTER_FIRST_SYNC);
  return AllFilterPerformCmd(CMD_RESET, true, media);
}

int32_t CActiveEngine::SeekPlayback(int64_t target, MediaType media) {
  ZudLogPrint(LOG_ALWAYS, kTag, "SeekPlayback, target:%ld", target);
  // The sourcers go first: if one refuses, decoders, consumers and subtitles are left where they
  // are.
  if (const int32_t error = CommandFilters(KIND_SOURCER, media, SeekCmd(target, media),
                                           Delivery::kSend, "SendCmd CMD_SEEK"))
    return error;
  // The result is dropped on purpose of the flow: once the sourcers have moved, the seek counts as
  // done even if the accurate part fails.
  SeekModules(target, media);
  if (auto* subtitles = Subtitles()) subtitles->SeekSubtitlePipeline(target);
  return ME_OK;
}

int32_t CActiveEngine::SeekModules(int64_t target, MediaType media) {
  if (!mpConfig) {
    ZudLogPrint(LOG_ERROR, kTag, "[accurate]:SeekModules invalid mpConfig! \n");
    return ME_FAILED;
  }
  const int32_t accurate = mpConfig->GetInt32("source enable accurate seek");
  ZudLogReport(LOG_ALWAYS, kTag, "accurate seek, enableAccurateSeek(%d)", accurate);
  if (accurate == 0) return ME_OK;
  // What lies before the target needs no decoding for its own sake.
  for (const MediaType decoded : {MEDIA_VIDEO, MEDIA_AUDIO})
    CommandFilters(KIND_DECODER, decoded, SeekCmd(target, media), Delivery::kSend,
                   "accurate seek CMD_SEEK");
  // Only this result is returned; decoders that fail are merely logged. Audio consumers are not
  // told.
  return CommandFilters(KIND_CONSUMER, MEDIA_VIDEO, SeekCmd(target, media), Delivery::kSend,
                        "accurate seek CMD_SEEK");
}

int32_t CActiveEngine::AckConsumerSync(int64_t forceTime) {
  // Before they begin: what they flag from then on belongs to the next first sync.
  const std::vector<sp<IFilter>> consumers = Filters().GetFilterByType(KIND_CONSUMER, MEDIA_ANY);
  for (const sp<IFilter>& filter : consumers)
    Filters().ClearFilterFlag(filter.get(), EFLAG_FILTER_FIRST_SYNC);
  if (const int32_t error = CommandFilters(KIND_CONSUMER, MEDIA_ANY, SCmd(CMD_BEGIN_PLAYBACK),
                                           Delivery::kPost, "SendCmd CMD_BEGIN_PLAYBACK"))
    return error;

  const sp<IModule> first = consumers.empty() ? nullptr : consumers.front()->GetModule(0);
  // A negative time leaves the clock alone, while 0 is a real position: -1 skips the sync, 0 sets
  // the clock to 0.
  auto* listener = forceTime >= 0 ? Query<IClockListener>(first.get()) : nullptr;
  // The clock is reached through the first module of the first consumer. Without a listener or an
  // observer there, playback begins all the same and the result is ME_OK.
  if (const auto observer = listener ? Clock().FindObserverOfListener(listener) : nullptr) {
    ZudLogPrint(LOG_INFO, kTag, "Find clock observer ,set to forceTime:%ld", forceTime);
    observer->SyncTime(forceTime);
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "AckConsumerSync Done");
  return ME_OK;
}

int32_t CActiveEngine::AckSourcerSync() {
  if (const int32_t error = CommandFilters(KIND_SOURCER, MEDIA_ANY, SCmd(CMD_BEGIN_PLAYBACK),
                                           Delivery::kPost, "SendCmd CMD_BEGIN_PLAYBACK"))
    return error;
  ZudLogPrint(LOG_VERBOSE, kTag, "AckSourcerSync Done");
  return ME_OK;
}

// Each code reaches all filters before the next code starts, so no filter loses its modules while
// another has yet to pause. The result is that of the removal alone.
int32_t CActiveEngine::StopFiltersWith(std::initializer_list<CommandCode> codes) {
  for (const CommandCode code : codes) PerformCmd(code, true, MEDIA_ANY, OnFailure::kGoOn);
  return RemoveAllFilters();
}

// The order matters: modules are quiet, flushed and stopped before they are removed, and
// CMD_STOP_RUN comes last so that the earlier commands still meet running filters.
int32_t CActiveEngine::StopAllFilters() {
  return StopFiltersWith(
      {CMD_MODULE_PAUSE, CMD_PAUSE, CMD_FLUSH, CMD_MODULE_STOP, CMD_REMOVE_MODULES, CMD_STOP_RUN});
}

int32_t CActiveEngine::StopIdleFilters() {
  return StopFiltersWith({CMD_PAUSE, CMD_REMOVE_MODULES, CMD_STOP_RUN});
}

int32_t CActiveEngine::ForceRemoveAllModules() {
  for (const sp<IFilter>& filter : AllFilters(true, MEDIA_ANY)) {
    // A copy that shares the modules, so unplugging them cannot disturb this loop or end a module
    // in the middle of its turn.
    const std::vector<sp<IModule>> modules = filter->GetModules();
    ZudLogPrint(LOG_INFO, kTag, "ForceRemoveAllModules filter(%s) has module size(%ld)",
                filter->GetObjectName(), std::ssize(modules));
    for (const sp<IModule>& module : modules) Modules().UnplugAndRemove(module.get());
  }
  return ME_OK;
}
