// Choosing tracks, and subtitles that come while a film plays.

#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/engine_log.h"
#include "media/pipeline/engine/message_items.h"
#include "media/pipeline/filter/sourcer_filter.h"
#include "media/rezav/module/sourcer.h"

namespace {
// A command without the item trips the assertion and then counts as kNoTrack.
int32_t TrackOf(const SCmd& cmd) {
  const auto track = FindInt32(cmd.param, "track");
  ZudAssert(track.has_value(), "cmd.param.findInt32(\"track\", &track)");
  return track.value_or(kNoTrack);
}

int32_t NoSubtitles() { return Refuse(ME_NOT_NOW, "Manager Subtitle is disabled!"); }
}  // namespace

// Subtitles go to their manager, sound and pictures to the sourcer; another type changes nothing
// and still gives ME_OK. The paused item is set first, so both ways receive it.
int32_t CActivePlaybackEngine::HandleSelectTrack(SCmd& cmd) {
  const int32_t track = TrackOf(cmd);
  cmd.param.setInt32("paused", InState(EPB_STATE_PAUSED));
  int32_t result = ME_OK;
  if (cmd.mediaType == MEDIA_SUBTITLE) {
    result = mpManagerSubtitle ? mpManagerSubtitle->SelectSubtitleTrack(cmd) : NoSubtitles();
  } else if (cmd.mediaType == MEDIA_VIDEO || cmd.mediaType == MEDIA_AUDIO) {
    result = SelectSourceTrack(cmd, track);
  }
  Dump();
  return result;
}

int32_t CActivePlaybackEngine::SelectSourceTrack(SCmd& cmd, int32_t track) {
  const sp<IModule> module = SourcerModule();
  auto* sourcer = Query<IModuleSourcer>(module.get());
  const int32_t check = sourcer ? sourcer->CheckSelectTrack(cmd.mediaType, track) : ME_FAILED;
  // The sourcer has taken the request and has not finished with it. That counts as success, and no
  // switch or seek is made from here.
  if (check == ME_PENDING) return ME_OK;
  if (check != ME_OK) return Refuse(check, "SelectTrack Check Failed!");

  // The sourcer is seconds ahead, so both tracks are read again from where the film stands. A
  // stream that can't go back plays the old track out first.
  const bool goesBack = cmd.mediaType == MEDIA_AUDIO && AskInt64("duration") > 0;
  // Pictures, and sound in a stream without a known duration, change track with no pause and no
  // seek.
  if (!goesBack) return mpSourcer->SelectTrack(module.get(), cmd);
  const bool plays = InState(EPB_STATE_STARTED);
  // PausePlayback leaves mState alone, so the engine still counts as started. HandleSeekPlay
  // relies on that to choose the branch that resumes afterwards.
  if (plays) PausePlayback();
  // Overrides the value that HandleSelectTrack took from the state: the graph stands still now,
  // whatever the state says.
  cmd.param.setInt32("paused", 1);
  // A remembered seek target goes before the clock's position, which may still be the old one.
  // With a seek to 70000 waiting for the network and the film at 300, the new track is read from
  // 70000.
  const int64_t position = mSeekTarget.value_or(AskInt64("current position"));
  const int32_t result = mpSourcer->SelectTrack(module.get(), cmd);
  // Calls the inner handler and not HandleSeekCmd, so the application gets no seek report for a
  // seek it did not ask for.
  if (result == ME_OK) HandleSeekPlay(SeekRequest(position));
  // A seek has resumed, unless it waits for the network.
  if (plays && (result != ME_OK || mbNetworkLost)) ResumePlayback();
  return result;
}

int32_t CActivePlaybackEngine::HandleRemoveSelectedTrack(SCmd& cmd) {
  // Called for its assertion alone; the manager reads the track from the command itself.
  TrackOf(cmd);
  if (cmd.mediaType != MEDIA_SUBTITLE)
    return Refuse(ME_NO_MODULE, "RemoveSelectedTrack only support subtitle yet!");
  cmd.param.setInt32("paused", InState(EPB_STATE_PAUSED));
  return mpManagerSubtitle ? mpManagerSubtitle->RemoveSelectedSubtitleTrack(cmd) : NoSubtitles();
}

// Wraps the real work so that each of its early returns leads to the same failure message, and the
// waiting caller still gets the precise error.
int32_t CActivePlaybackEngine::HandleAddSubtitleCmd(SCmd& cmd) {
  const int32_t result = HandleAddSubtitle(cmd);
  if (result != ME_OK) PostAppMsgCode(MSG_ADDSUBTITLE_FAILED, "addsubtitle failed", 1);
  return result;
}

// Adds the source, builds its pipeline, then brings it level with the graph. An error in the first
// two steps ends the call before anything is started.
int32_t CActivePlaybackEngine::HandleAddSubtitle(const SCmd& cmd) {
  if (!mpManagerSubtitle) return NoSubtitles();
  if (mbGraphCleared) return ME_WRONG_STATE;  // it has waited behind a stop
  const std::string url = FindString(cmd.param, "path").value_or("");
  if (const int32_t error = mpManagerSubtitle->AddSubtitleSource(url.c_str(), 0)) {
    ZudLogPrint(LOG_ERROR, kEngineTag,
                "Manager Subtitle accetp extra subtitle source failed err(%d)!", error);
    return error;
  }
  if (const int32_t error = mpManagerSubtitle->DriveSubtitlePipeline()) {
    ZudLogPrint(LOG_ERROR, kEngineTag, "Manager Subtitle DriveSubtitlePipeline failed err(%d)!",
                error);
    return error;
  }
  // The result is dropped: subtitles that were added but would not start do not make the request
  // fail.
  JoinSubtitlesToPlayback();
  Dump();
  return ME_OK;
}

// Takes new subtitle pipelines through the steps that the graph has behind it.
int32_t CActivePlaybackEngine::JoinSubtitlesToPlayback() {
  // Before the start there is nothing to catch up with, as StartGraph starts the subtitles along
  // with the rest.
  if (!InState(kPlaying)) return ME_OK;
  const int32_t result = mpManagerSubtitle->StartSubtitlePipeline();
  // Begins them here only if the first sync is already past, because that moment won't come again
  // for the late ones.
  if (mStateFirstSync) mpManagerSubtitle->BeginSubtitlePlayback(-1);
  // Has to come last: pipelines are started and begun even in a paused film, then stopped to match
  // it. A late file in a pause goes through start, begin, pause.
  if (InState(EPB_STATE_PAUSED)) mpManagerSubtitle->PauseSubtitlePipeline();
  return result;
}

int32_t CActivePlaybackEngine::HandleShiftSubtitle(SCmd& cmd) {
  if (!mpManagerSubtitle) return NoSubtitles();
  mpManagerSubtitle->OffsetSubtitleShifting(
      FindInt32(cmd.param, "subtitle offset time").value_or(0));
  return ME_OK;
}

// Replaces the subtitles that are there, where HandleAddSubtitle adds to them. After the path
// check, failures are only logged and the result stays ME_OK; the request was posted, so no caller
// waits for it.
int32_t CActivePlaybackEngine::HandleLoadSubtitle(SCmd& cmd) {
  if (!mpManagerSubtitle) return NoSubtitles();
  if (mbGraphCleared) return ME_WRONG_STATE;  // it has waited behind a stop
  const auto path = FindString(cmd.param, "path");
  if (!path) {
    ZudLogPrint(LOG_WARNING, kEngineTag, "load subtitle url is null!");
    return ME_BAD_PARAM;
  }
  mpManagerSubtitle->RemoveSubtitlePipeline();
  mpManagerSubtitle->AddSubtitleSource(path->c_str(), 0);
  if (mpManagerSubtitle->DriveSubtitlePipeline() != ME_OK)
    ZudLogPrint(LOG_WARNING, kEngineTag, "Driver subtitle pipeline failed!");
  if (JoinSubtitlesToPlayback() != ME_OK)
    ZudLogPrint(LOG_WARNING, kEngineTag, "Start subtitle pipeline failed!");
  return ME_OK;
}
