// The operations that check the state and hand a command to the engine's thread.

#include <utility>

#include "media/pipeline/engine/active_playback_engine.h"
#include "media/pipeline/engine/engine_log.h"

namespace {
constexpr const char* kTestNextSource = "/mnt/usbhost0/demo.mp4";

// Takes the command by value and gives it back marked, so that a fresh one can be wrapped right
// inside the call that sends it, as pause, resume and seek do.
SCmd Mergeable(SCmd cmd) {
  cmd.merge = true;
  return cmd;
}

// The handlers read the track back by the name "track" and the type from mediaType, so a changed
// item name must change in TrackOf as well.
SCmd TrackCmd(CommandCode code, MediaType type, int32_t track, bool extra) {
  SCmd cmd(code);
  cmd.mediaType = type;
  cmd.param.setInt32("track", track);
  cmd.param.setInt32("extra", extra);
  return cmd;
}

SCmd PathCmd(CommandCode code, const char* path) {
  SCmd cmd(code);
  cmd.param.setString("path", path);
  return cmd;
}
}  // namespace

// The state is read once, so the test and the log line speak of the same value. It is tested
// against a mask: with kPlaying a paused engine passes too. A yes holds just for this moment,
// since the state can change before the engine's thread reaches the command; HandleStartPlay,
// HandlePause and HandleResume therefore test it again.
bool CActivePlaybackEngine::Admits(int32_t states, const char* operation) const {
  const int32_t state = mState;
  if (state & states) return ZudAssert(mpWorkQ != nullptr, "mpWorkQ");
  ZudLogPrint(LOG_ERROR, kEngineTag, "%s wrong state ! mState=%d\n", operation, state);
  return false;
}

bool CActivePlaybackEngine::HasSource() const {
  if (InState(EPB_STATE_PREPARED | kPlaying)) return true;
  ZudLogPrint(LOG_ERROR, kEngineTag, "Engine SetSubtitleSource API is available after prepared!");
  return false;
}

SCmd CActivePlaybackEngine::SourceCmd(CommandCode code, const char* url, const AMessage& options) {
  SCmd cmd(code);
  cmd.first = Source{url, options};
  return cmd;
}

// Writes straight into the configuration on the caller's thread, with no command. Admits is asked
// here for its log line alone, and its answer stops nothing.
int32_t CActivePlaybackEngine::SetPlaybackConsumer(const HalSettings& settings, bool apply) {
  Admits(kNotYetStarted, "[REZURE]:SetPlaybackConsumer");  // unusual in other states, but done
  Query<IConfigHAL>(mpConfig.get())->SetHalSettings(settings, apply);
  return ME_OK;
}

int32_t CActivePlaybackEngine::RefreshVideoHAL(void* window) {
  ZudLogPrint(LOG_INFO, kEngineTag, "RefreshVideoSurface");
  return mpWorkQ->PostCmd(CMD_ENGINE_REFRECH_VIDEO_HAL, window);
}

// A null url is refused before a command is built from it, as in the other calls that take a
// source.
int32_t CActivePlaybackEngine::AddSource(const char* url, const AMessage& options) {
  return url ? SendCmd(SourceCmd(CMD_ENGINE_ADDSOURCE, url, options)) : ME_FAILED;
}

int32_t CActivePlaybackEngine::PrepareSource() {
  if (!Admits(EPB_STATE_INITIALIZED, "PrepareSource")) return ME_WRONG_STATE;
  return SendCmd(SCmd(CMD_ENGINE_PREPARE));
}

// Differs from PrepareSource in that it posts: the caller gets the result of queueing, while a
// sent command brings back what its handler returned.
int32_t CActivePlaybackEngine::PrepareSourceAsync() {
  if (!Admits(EPB_STATE_INITIALIZED, "PrepareSourceAsync")) return ME_WRONG_STATE;
  return PostCmd(SCmd(CMD_ENGINE_PREPARE_ASYNC));
}

// Prepared means a first start, completed means a replay. The begin position counts in the replay
// alone; HandleStartPlay does not read it when the graph starts from prepared.
int32_t CActivePlaybackEngine::StartPlay(int64_t beginPosition) {
  if (!Admits(EPB_STATE_PREPARED | EPB_STATE_COMPLETED, "StartPlay")) return ME_WRONG_STATE;
  {
    const std::scoped_lock lock(mPlayLock);
    // Must be cleared before the command goes out, because Replay reads it on the engine's thread
    // and would otherwise end in the paused state.
    mPlayFlags.pauseRequested = false;  // one that came with the end of the stream
  }
  SCmd start(CMD_ENGINE_START);
  start.param.setInt64("begin position", beginPosition);
  return SendCmd(std::move(start));
}

int32_t CActivePlaybackEngine::StopPlay() {
  if (InState(EPB_STATE_IDLE)) {
    ZudLogPrint(LOG_INFO, kEngineTag, "StopPlay on mState=%d, do nothing\n", EPB_STATE_IDLE);
    return ME_OK;
  }
  // Comes before the command: the engine's thread may be stuck in the open of a source that does
  // not answer, and would not get to the stop until that open gave up.
  InterruptSources();
  return SendCmd(SCmd(CMD_STOP));
}

// While the engine buffers, the pause is just noted and the end of the buffering acts on it;
// otherwise a command does the work. The lock ends before SendCmd, because handlers such as
// HandleResume take it on the engine's thread while this caller waits for them.
int32_t CActivePlaybackEngine::PausePlay() {
  {
    const std::scoped_lock lock(mPlayLock);
    // An underflow has already taken the engine out of the started state, so buffering has to
    // admit a pause as well.
    if (!InState(EPB_STATE_STARTED) && !mPlayFlags.buffering) {
      ZudLogPrint(LOG_ERROR, kEngineTag, "PausePlay wrong state ! mState=%d, flag:%d\n",
                  mState.load(), mPlayFlags.pauseRequested);
      return ME_WRONG_STATE;
    }
    mPlayFlags.pauseRequested = true;
    if (mPlayFlags.buffering) return ME_OK;
  }
  return SendCmd(Mergeable(SCmd(CMD_ENGINE_PAUSE)));
}

int32_t CActivePlaybackEngine::ResumePlay() {
  {
    const std::scoped_lock lock(mPlayLock);
    if (!Admits(EPB_STATE_PAUSED, "ResumePlay")) return ME_WRONG_STATE;
    mPlayFlags.pauseRequested = false;
    // Playback can't go on before the buffer is filled. With the request cleared, the end of the
    // buffering resumes by itself.
    if (mPlayFlags.buffering) return ME_OK;
  }
  return SendCmd(Mergeable(SCmd(CMD_ENGINE_RESUME)));
}

// Goes one of three ways: posted while playing or paused, done at once on the caller's thread when
// prepared, refused in other states. A posted seek tells its outcome through MSG_SEEK_COMPLETE,
// not through this result.
int32_t CActivePlaybackEngine::SeekPlay(int64_t position) {
  const int32_t state = mState;
  if (state & kPlaying) return PostCmd(Mergeable(SeekRequest(position)));
  ZudLogPrint(LOG_INFO, kEngineTag, "SeekPlay  mState=%d\n", state);
  return state == EPB_STATE_PREPARED ? SeekBeforeStart(position) : ME_WRONG_STATE;
}

int32_t CActivePlaybackEngine::FlushPlay() {
  return Admits(EPB_STATE_PAUSED, "FlushPlay") ? SendCmd(SCmd(CMD_ENGINE_FLUSH)) : ME_WRONG_STATE;
}

int32_t CActivePlaybackEngine::ResponseAck() { return SendCmd(SCmd(CMD_ENGINE_RESPONSE_ACK)); }

// While the film runs, a yes uses up the consumer's flag, so a second call answers no until the
// flag is raised again. Prepared and paused engines may seek without it, and then both flags stay
// as they are.
bool CActivePlaybackEngine::CanDoSeek() {
  if (InState(EPB_STATE_PREPARED | EPB_STATE_PAUSED)) return true;
  if (!Filters().QueryFilterFlag(KIND_CONSUMER, EFLAG_FILTER_CAN_SEEK)) return false;
  Filters().ClearFilterFlags(KIND_CONSUMER, EFLAG_FILTER_CAN_SEEK);
  Filters().ClearManagerFlag(kFirstSyncForced);
  return true;
}

int32_t CActivePlaybackEngine::GetState(EngineStateInfo* info) {
  const std::scoped_lock lock(mPlayLock);
  const auto state = static_cast<EngineState>(mState.load());
  // A pause that nobody asked for is the engine's own wait for data, and callers see it as
  // started. After PausePlay the request is set, so the same state shows as paused. The lock keeps
  // state and request from being read at different moments.
  const bool onlyWaits = state == EPB_STATE_PAUSED && !mPlayFlags.pauseRequested;
  *info = {.state = onlyWaits ? EPB_STATE_STARTED : state};
  return ME_OK;
}

int32_t CActivePlaybackEngine::SetLoopTimes(int32_t count) { return Env().SetLoopTimes(count); }

// Sent rather than posted, so a refusal reaches the caller, for example ME_BAD_PARAM for a fixed
// target that does not exist.
int32_t CActivePlaybackEngine::SetNetPolicy(int32_t policy, int32_t target) {
  SCmd cmd(CMD_ENGINE_SET_NETPOLICY);
  cmd.param.setInt32("policy", policy);
  cmd.param.setInt32("target", target);
  return SendCmd(std::move(cmd));
}

int32_t CActivePlaybackEngine::SelectTrack(MediaType type, int32_t track, bool extra) {
  if (!Admits(kPlaying, "SelectTrack")) return ME_WRONG_STATE;
  return SendCmd(TrackCmd(CMD_ENGINE_SELECT_TRACK, type, track, extra));
}

// Returns before the track has changed, so a failed selection does not show in the result.
int32_t CActivePlaybackEngine::PostSelectTrack(MediaType type, int32_t track) {
  if (!Admits(kPlaying, "SelectTrack")) return ME_WRONG_STATE;
  return PostCmd(TrackCmd(CMD_ENGINE_SELECT_TRACK, type, track, false));
}

int32_t CActivePlaybackEngine::RemoveSelectedTrack(MediaType type, int32_t track, bool extra) {
  if (!Admits(kPlaying, "RemoveSelectedTrack")) return ME_WRONG_STATE;
  return SendCmd(TrackCmd(CMD_ENGINE_REMOVE_SELECTED_TRACK, type, track, extra));
}

int32_t CActivePlaybackEngine::ChangeDataSource(const char* url, const AMessage& options) {
  // The state is judged before the url: a null url gives ME_NOT_NOW on an idle engine and
  // ME_FAILED on a prepared one.
  if (!HasSource()) return ME_NOT_NOW;
  return url ? SendCmd(SourceCmd(CMD_ENGINE_CHANGE_DATASOURCE, url, options)) : ME_FAILED;
}

int32_t CActivePlaybackEngine::AddNextSource(const char* url, const AMessage& options) {
  if (!Admits(kPlaying, "AddNextSource")) return ME_WRONG_STATE;
  return url ? SendCmd(SourceCmd(CMD_ENGINE_ADDNEXTSOURCE, url, options)) : ME_FAILED;
}

int32_t CActivePlaybackEngine::AddTestNextSource() {
  SCmd cmd = SourceCmd(CMD_ENGINE_ADDNEXTSOURCE, kTestNextSource, AMessage());
  HandleAddNextSource(cmd);
  return ME_OK;
}

int32_t CActivePlaybackEngine::AddSubtitleSource(const char* url) {
  if (!HasSource()) return ME_NOT_NOW;
  return url ? SendCmd(PathCmd(CMD_ENGINE_ADDSUBTITLE, url)) : ME_FAILED;
}

int32_t CActivePlaybackEngine::OffsetSubtitle(int32_t offset) {
  ZudLogPrint(LOG_INFO, kEngineTag, "CActivePlaybackEngine::ShiftSubtitle");
  if (!HasSource()) return ME_NOT_NOW;
  SCmd shift(CMD_ENGINE_SHIFTSUBTITLE);
  shift.param.setInt32("subtitle offset time", offset);
  return SendCmd(std::move(shift));
}

int32_t CActivePlaybackEngine::LoadSubtitleSource(const char* path) {
  if (!Admits(kPlaying, "LoadSubtitleSource")) return ME_WRONG_STATE;
  return PostCmd(PathCmd(CMD_ENGINE_SUBTITLE_LOAD_SOURCE, path));
}
