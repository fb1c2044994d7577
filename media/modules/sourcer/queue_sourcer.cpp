// The run loop and the commands.

#include "media/modules/sourcer/queue_sourcer.h"

#include <algorithm>

#include "common/osal/zud_log.h"
#include "media/modules/sourcer/source_values.h"
#include "media/rezav/utils/component_utils.h"

namespace {
constexpr std::chrono::milliseconds kEmptyQueuePause{5};
constexpr std::chrono::seconds kPausedCheckInterval{1};
}  // namespace

CQueueSourcer::CQueueSourcer(const Names& names, const ModuleRequest& request)
    : CActiveSourcer(names.thread, request),
      mNames(names),
      mTag(names.tag),
      mUrl(request.source ? request.source->url : ""),
      mOptions(request.source ? request.source->options : AMessage()) {}

void* CQueueSourcer::QueryInterface(const InterfaceId& id) {
  return id == CDataSource::kId ? mpDataSource.get() : CActiveSourcer::QueryInterface(id);
}

void CQueueSourcer::OnRun() {
  // Set before the reply, so that whoever waits for it finds the module running.
  mState = STATE_RUNNING;
  Reply(ME_OK);
  while (mbRun) Step();
}

void CQueueSourcer::Step() {
  // A pause comes before everything else; then commands come before data. Outside the running
  // state the thread blocks for a command and reads nothing.
  if (IsPending(ETYPE_PENDING_PAUSE)) return WaitWhilePaused();
  SCmd cmd;
  if (mState != STATE_RUNNING) {
    GetCmd(cmd);
    ProcessCmd(cmd);
  } else if (PeekCmd(cmd)) {
    ProcessCmd(cmd);
  } else if (const int32_t result = Deliver(); result == kEndOfStream) {
    FillEos();
  } else if (result == ME_FAILED) {
    EnterErrorState(result);
  }
}

// The queue's state is still to be reported, and a forced play to be noticed.
void CQueueSourcer::WaitWhilePaused() {
  if (SCmd cmd; GetCmdQueue()->WaitMsgRelative(cmd, kPausedCheckInterval) == ME_OK) {
    const bool pipeNews = cmd.code == CMD_PIPE_SPACE || cmd.code == CMD_PENDING_CHANGED;
    ProcessCmd(cmd);
    if (pipeNews) return;  // a flush brings one for every record
  }
  // Asked again because the command may just have ended the pause or the loop.
  if (mbRun && IsPending(ETYPE_PENDING_PAUSE)) mpSourcerHal->CheckBuffer();
}

// A track whose pipe is full doesn't hold up the others: where sound and pictures lie far apart in
// the input, one would starve behind the other.
int32_t CQueueSourcer::Deliver() {
  if (!TakeWaitingBuffer()) {
    if (const int32_t result = TakeNextSample()) return result;
  }
  if (!ZudCheck(mCurOutPipe != nullptr, "CHECK (mCurOutPipe no NULL) failed!")) return ME_FAILED;

  const char* const type = MediaTypeName(mCurBuffer.GetMediaType());
  const int32_t room = mCurOutPipe->GetPipeFreeCount();
  if (room < 1) {
    ZudLogPrint(LOG_VERBOSE, mTag, "Wait for output pipe, type:%s", type);
    // Parks the buffer with its pipe and time, and empties the current one so that
    // TakeWaitingBuffer doesn't take it for a buffer in hand. ME_MORE lets the next Step try
    // another track.
    mWaiting.push_back({std::exchange(mCurBuffer, {}), std::exchange(mCurOutPipe, {}), mCurTime});
    return ME_MORE;
  }
  BeforePost();
  ZudLogPrint(LOG_VERBOSE, mTag, "(%s)Post to pipe(%p), pipe free count:%d", type,
              static_cast<void*>(mCurOutPipe.get()), room);
  // The pipe's "full" has the number of our end of stream.
  const int32_t result = mCurOutPipe->PostToPipe(std::exchange(mCurBuffer, {}));
  // Left as it is, the pipe's refusal would make Step call FillEos.
  return result == ME_NOT_NOW ? ME_PENDING : result;
}

// True when there is a current buffer, which has room unless it has just come.
bool CQueueSourcer::TakeWaitingBuffer() {
  if (mCurBuffer.GetBufferType() != ETYPE_BUFFER_NONE) return true;
  const auto found = std::ranges::find_if(
      mWaiting, [](const WaitingBuffer& one) { return one.pipe->GetPipeFreeCount() > 0; });
  if (found == mWaiting.end()) return false;
  mCurBuffer = std::move(found->buffer);
  mCurOutPipe = std::move(found->pipe);
  mCurTime = found->time;
  mWaiting.erase(found);
  return true;
}

// Needs at least one waiting buffer. The target is set before the flag, so that it is in place
// once the wait is visible. CMD_PIPE_SPACE ends the wait.
int32_t CQueueSourcer::WaitForRoom() {
  mPending.SetWaitTarget(mWaiting.front().pipe.get());
  SetPending(ETYPE_PENDING_WAITOUT);
  return ME_PENDING;
}

int32_t CQueueSourcer::TakeNextSample() {
  FullTracks full;
  // Tells the queue which tracks are blocked, and from what time on, so that it can choose a
  // sample with that in mind.
  for (const WaitingBuffer& one : mWaiting) full.Add(one.buffer.GetMediaType(), one.time);
  CMediaSample sample;
  const int32_t result = mpSourcerHal->ReadFrame(&sample, full);
  if (result == ME_PENDING) return WaitForRoom();
  // A short rest keeps an empty queue from spinning the thread; the result still goes back, so
  // Step looks for commands between attempts.
  if (result == kNoDataYet) CThread::Sleep(kEmptyQueuePause);
  if (result != ME_OK) return result;
  // Success without a packet is how the queue says that the stream is over.
  if (!sample.packet) return kEndOfStream;

  mCurTime = sample.pts;
  mCurBuffer.SetContent(sample.packet);
  mCurBuffer.SetSource(this);
  mCurBuffer.SetBufferType(ETYPE_BUFFER_DATA);
  mCurBuffer.SetMediaType(sample.type);
  CoverToCGBuffer(sample);
  // Leaves before Count, so unwanted samples don't enter the statistics.
  if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_NONE) return ME_MORE;  // nobody wants it
  Count(sample);
  return ME_OK;
}

void CQueueSourcer::Count(const CMediaSample& sample) {
  CStreamStat& stat = sample.type == MEDIA_VIDEO   ? mVideoStat
                      : sample.type == MEDIA_AUDIO ? mAudioStat
                                                   : mSubtitleStat;
  stat.IncreaseOutCount();
  // The buffer carries its running number within its kind; FinalDataProcess compares it with the
  // number of video buffers given back.
  mCurBuffer.count = stat.GetOutCount();
  if (sample.type != MEDIA_SUBTITLE) mConsumedBytes += sample.size;
  if (sample.type != MEDIA_VIDEO) return;

  if (++mVideoFrames == 1) mFirstFrameTime = GetTimeMs();
  mVideoBytes += sample.size;
  mVideoDuration += sample.duration;
  if (!sample.IsKeyFrame()) return;
  mCurBuffer.flags |= EFLAG_KEY_FRAME;
  mKeyFrameBytes += sample.size;
  ++mKeyFrames;
}

void CQueueSourcer::FillEos() {
  ZudLogPrint(LOG_INFO, mTag, "Source fill eos to pipe!!");
  AMessage query;
  query.setInt32("hal source last read ret", 0);
  mpSourcerHal->GetParameter(&query);
  CGBuffer end;
  end.SetBufferType(ETYPE_BUFFER_EOS);
  end.SetSource(this);
  end.parameter = Int32Or(query, "hal source last read ret");
  ZudLogPrint(LOG_INFO, mTag, "Get hal source last read retcode(%d).", end.parameter);
  for (const sp<IPipe>& pipe : GetOutputPipes(MEDIA_ANY)) {
    // The one record is reused for all pipes, with the media type changed for each.
    end.SetMediaType(pipe->GetPipeSpec()->media_type);
    pipe->PostToPipe(end, true);
  }
  // Stays set until a flush clears it, so the end isn't delivered over and over.
  SetPending(ETYPE_PENDING_EOS);
  mCurBuffer.Reset();
}

int32_t CQueueSourcer::OnReleaseFromPipe(PipeRecord& record) {
  auto* const buffer = std::get_if<CGBuffer>(&record);
  const int32_t result = buffer ? FinalDataProcess(*buffer) : ME_NOT_EXIST;
  // Posted after the buffer is released, whatever the record was. The releasing thread may not be
  // the module's, so the waiting flag is left to the module, which clears it on this command.
  PostCmd(SCmd(CMD_PIPE_SPACE));
  return result;
}

// On the thread of whoever gives the buffer back.
int32_t CQueueSourcer::FinalDataProcess(CGBuffer& buffer) {
  // End marks and empty buffers leave here uncounted, which is why Flush may pass mCurBuffer
  // without looking at it.
  if (buffer.GetBufferType() != ETYPE_BUFFER_DATA) {
    ZudLogPrint(LOG_DEBUG, mTag, "Sourcer release get no data buffer, Buffertype=%d.\n",
                buffer.GetBufferType());
    return ME_NOT_EXIST;
  }
  if (buffer.GetMediaType() == MEDIA_AUDIO) mAudioStat.IncreaseInCount();
  if (buffer.GetMediaType() == MEDIA_VIDEO) {
    mVideoStat.IncreaseInCount();
    // A flush overtakes the buffer that the decoder holds, so this is for the log alone.
    if (buffer.count != mVideoStat.GetInCount())
      ZudLogPrint(LOG_DEBUG, mTag,
                  "assertion failed: buffer->GetCount() == mVideoStat.GetInCount()");
  }
  buffer.ReleaseContent();
  buffer.Reset();
  return ME_OK;
}

// Empties the pipes first, then the buffers still held here, and only then lifts the end and
// waiting flags so that reading can go on. A pause is left in force.
void CQueueSourcer::Flush() {
  for (const sp<IPipe>& pipe : GetOutputPipes(MEDIA_ANY)) pipe->ClearPipe();
  FinalDataProcess(mCurBuffer);
  mCurOutPipe = nullptr;
  for (WaitingBuffer& one : mWaiting) FinalDataProcess(one.buffer);
  mWaiting.clear();
  for (const PendingFlag flag : {ETYPE_PENDING_EOS, ETYPE_PENDING_WAITOUT}) {
    if (IsPending(flag)) ClearPending(flag);
  }
  mpSourcerHal->ResetLastSeek();
}

int32_t CQueueSourcer::ProcessCmd(SCmd& cmd) {
  // A command that RunCommand doesn't know is acknowledged with ME_OK too, so its sender isn't
  // left waiting. The acknowledgement follows the work, not the receipt.
  const int32_t result = RunCommand(cmd).value_or(ME_OK);
  AckCmd(cmd, result);
  return result;
}

std::optional<int32_t> CQueueSourcer::RunCommand(const SCmd& cmd) {
  switch (cmd.code) {
    case CMD_MODULE_PAUSE:
      ZudLogPrint(LOG_INFO, mTag, "%s::%s enter", mNames.className, "DoPause");
      SetPending(ETYPE_PENDING_PAUSE);
      return mpSourcerHal->Pause(true);
    case CMD_MODULE_RESUME:
      ClearPending(ETYPE_PENDING_PAUSE);
      mpSourcerHal->Resume(true);
      return ME_OK;
    case CMD_FLUSH:
      Flush();
      return ME_OK;
    case CMD_MODULE_STOP:
      DoStop();
      return ME_OK;
    case CMD_DISABLE_TRACK:
      return DoTrackCommand(cmd, "disable track");
    case CMD_ENABLE_TRACK:
      return DoTrackCommand(cmd, "enable track");
    case CMD_SELECT_MODULE_TRACK:
      return DoTrackCommand(cmd, "select track");
    case CMD_PIPE_SPACE:
      // Room may be gone again or lie elsewhere by the time the command is read, so the pipes are
      // asked anew.
      if (IsPending(ETYPE_PENDING_WAITOUT) && HasRoomyOutputPipe())
        ClearPending(ETYPE_PENDING_WAITOUT);
      return ME_OK;
    // Drops only what is held here. Unlike CMD_FLUSH it leaves the pipes, the pending flags and
    // the release counts as they are.
    case CMD_RESET:
      ZudLogPrint(LOG_INFO, mTag, "%s DoRest", mNames.className);
      mCurBuffer.Reset();
      mWaiting.clear();
      return ME_OK;
    case CMD_BEGIN_PLAYBACK:
      return DoBeginPlayback();
    case CMD_SEEK:
      return DoSeek(cmd);
    case CMD_ADVANCE_BUFFLEVEL:
      return mpDataSource ? mpDataSource->SetSession(Int32Or(cmd.param, "session")) : ME_OK;
    // Nothing to do: its arrival ends the wait for a command, and the next Step looks at the flags
    // again.
    case CMD_PENDING_CHANGED:
      return ME_OK;
  }
  return std::nullopt;
}

bool CQueueSourcer::HasNothingNear(MediaType type, int64_t pts) {
  // Ticks become microseconds; multiplying first keeps the fraction of a millisecond.
  return mpSourcerHal && mpSourcerHal->HasNothingNear(type, pts * 1000 / kTicksPerMs);
}

int32_t CQueueSourcer::SeekTo(int64_t target, int32_t flags) {
  // With the lowest bit set the target is only recorded, without pausing the queue. Otherwise the
  // seek runs right here on the caller's thread instead of being posted.
  if (flags & 1) {
    ZudLogPrint(LOG_INFO, mTag, "Module record seek target(%ld)ms.", target / kTicksPerMs);
    mpSourcerHal->Seek(target, true);
    return ME_OK;
  }
  ZudLogPrint(LOG_INFO, mTag, "SeekTo, target:%ld", target);
  SCmd seek(CMD_SEEK);
  seek.param.setInt64("position", target);
  return DoSeek(seek);
}

int32_t CQueueSourcer::DoSeek(const SCmd& cmd) {
  int64_t position = 0;
  // Checked before the queue is paused, so a command without a position changes nothing.
  if (!cmd.param.findInt64("position", &position)) return ME_NO_TARGET;
  mpSourcerHal->Pause(false);
  ZudLogPrint(LOG_INFO, mTag, "mpSourcerHal seek begin");
  mpSourcerHal->Seek(position, false);
  ZudLogPrint(LOG_INFO, mTag, "mpSourcerHal seek done");
  return ME_OK;
}

int32_t CQueueSourcer::DoTrackCommand(const SCmd& cmd, const char* item) {
  int32_t track = kNoTrack;
  ZudAssert(cmd.param.findInt32(item, &track),
            AString::format("cmd.param.findInt32(\"%s\", &track)", item).c_str());
  // Both this and the pipe are checked before ChangeTrack, so that a rejected command leaves the
  // tracks as they were.
  const int32_t identity = FindIdentity(track, cmd.mediaType);
  if (identity == kNoTrack) {
    ZudLogPrint(LOG_ERROR, mTag, "%s meet wrong track:%d",
                cmd.code == CMD_DISABLE_TRACK ? "DoDisableTrack" : "DoEnableTrack", track);
    return ME_NOT_EXIST;
  }
  if (!GetIdentityOutputPipe(cmd.mediaType, identity)) {
    ZudLogPrint(LOG_ERROR, mTag, "Outpipe for track(%d) type(%d) is not exist!", track,
                cmd.mediaType);
    return ME_NOT_EXIST;
  }
  ChangeTrack(cmd.code, track, cmd.mediaType);
  // Only after the change, as it goes by the tracks that are enabled now.
  DropBufferOfLeftTrack();
  return ME_OK;
}

// The pipe of a track that was left is soon read no more: room in it would be awaited for ever.
void CQueueSourcer::DropBufferOfLeftTrack() {
  const auto sound = std::ranges::find_if(
      mWaiting, [](const WaitingBuffer& one) { return one.buffer.GetMediaType() == MEDIA_AUDIO; });
  if (sound == mWaiting.end()) return;
  for (const int32_t identity : GetEnabledIdentities(MEDIA_AUDIO)) {
    // An enabled track still feeds this pipe, so the buffer stays.
    if (GetIdentityOutputPipe(MEDIA_AUDIO, identity) == sound->pipe) return;
  }
  FinalDataProcess(sound->buffer);
  mWaiting.erase(sound);
  // The wait may have been for the pipe just given up. If others are still full, WaitForRoom sets
  // the flag again.
  if (IsPending(ETYPE_PENDING_WAITOUT)) ClearPending(ETYPE_PENDING_WAITOUT);
}

void CQueueSourcer::ChangeTrack(int32_t command, int32_t track, MediaType type) {
  if (command == CMD_DISABLE_TRACK) DisableTrack(track, type);
  if (command == CMD_ENABLE_TRACK) EnableTrack(track, type);
  if (command == CMD_SELECT_MODULE_TRACK) EnableOnlyTrack(track, type);
}

int32_t CQueueSourcer::DoBeginPlayback() {
  ZudLogPrint(LOG_INFO, mTag, "CModuleFFMpegQueueSourcer DoBeginPlayback");
  if (!mpDataSource) return ME_OK;
  const VideoTrackInfo* const video = GetCurVideoInfo();
  const sp<IPipe> pipe = GetOutputPipe(MEDIA_VIDEO);
  if (!video || !pipe) return mpDataSource->BeginPlayback(0);
  const ZudRational rate = video->codec.frameRate;
  const int32_t queued = pipe->GetPipeDataCount();
  // The playing time of the frames queued in the pipe: 60 frames at 30/1 give 60 * 1 * 1000 / 30 =
  // 2000 ms. An unknown rate gives 0.
  const int64_t time = rate.num > 0 ? int64_t{queued} * rate.den * 1000 / rate.num : 0;
  ZudLogPrint(LOG_INFO, mTag, "DoBeginPlayback: pipe cnt:%d, frame rate:%d/%d, timeMs%ld", queued,
              rate.num, rate.den, time);
  return mpDataSource->BeginPlayback(time);
}

void CQueueSourcer::SetupDataSource(sp<CDataSource> source) {
  // The old source loses its listener before it is let go, as others may still hold it.
  DetachDataSource();
  mpDataSource = std::move(source);
  if (mpDataSource) mpDataSource->SetListener(this);
}

void CQueueSourcer::DetachDataSource() {
  // Only the listener goes; the source stays, and QueryInterface still hands it out.
  if (mpDataSource) mpDataSource->SetListener(nullptr);
}

void CQueueSourcer::DoStop() {
  DetachDataSource();
  mpSourcerHal->Pause(false);
  // Ends OnRun's loop once the current step is done.
  mbRun = false;
}

bool CQueueSourcer::IsInterrupted() { return mbClosing || mpEnv->GetSourceInterrupt(); }

// The module's thread has ended. The queue stays, empty, for those who still ask it.
int32_t CQueueSourcer::ForceStop() {
  // Both flags come first, so that IsInterrupted is true during all that follows. With the thread
  // gone, Flush and DoStop are called directly instead of by command. The queue is stopped last,
  // since both still use it.
  mbClosing = true;
  mpEnv->SetSourceInterrupt(true);
  Flush();
  DoStop();
  mpSourcerHal->Stop();
  return ME_OK;
}

void CQueueSourcer::StopListening() {
  mbClosing = true;
  DetachDataSource();
  if (mpWorkQ) mpWorkQ->End();
}

void CQueueSourcer::CheckNoPipes() const {
  ZudCheck(GetOutputPipes(MEDIA_ANY).empty(), "mOutputPipe.isEmpty()");
  ZudCheck(GetInputPipes().empty(), "mInputPipe.isEmpty()");
}

int32_t CQueueSourcer::SetModuleInfo(const AMessage& settings) {
  // Before there is a queue the settings are dropped, and the result is ME_OK all the same.
  if (mpSourcerHal) mpSourcerHal->ConfigHal(settings);
  return ME_OK;
}

void CQueueSourcer::ConfigHal(const char* name, int32_t value) {
  AMessage settings;
  settings.setInt32(name, value);
  SetModuleInfo(settings);
}

int32_t CQueueSourcer::MsgProc(SMsg& msg) {
  // Passes the new target on under the name that the queue's ConfigHal looks for, which then
  // raises or lowers its full limit if the limiter's mode allows. The base class still gets the
  // message afterwards.
  if (msg.code == MSG_TARGET_BUFFER_CHANGED)
    ConfigHal("current target buffer", Int32Or(msg.param, "afterTargetBuffer"));
  return CModuleSourcer::MsgProc(msg);
}

void CQueueSourcer::Dump() {
  ZudLogPrint(LOG_ALWAYS, mTag, "\t\t\t*****Module:%s, state:%d, pending%d*****", GetModuleName(),
              mState.load(), mPending.flags.load());
  const auto dump = [this](const char* side, const std::vector<sp<IPipe>>& pipes) {
    for (const sp<IPipe>& pipe : pipes) {
      ZudLogPrint(LOG_ALWAYS, mTag, "\t\t\t*****%s pipe(%s), size:%d, free count:%d*****", side,
                  MediaTypeName(pipe->GetPipeSpec()->media_type), pipe->GetBufferCnt(),
                  pipe->GetPipeFreeCount());
    }
  };
  dump("Input", GetInputPipes());
  dump("Output", GetOutputPipes(MEDIA_ANY));
}
