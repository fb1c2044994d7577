#include "media/modules/consumer/video_consumer.h"

extern "C" {
#include <libavutil/common.h>
#include <libavutil/frame.h>
}

#include <chrono>

#include "common/osal/clock_time.h"
#include "common/osal/zud_log.h"
#include "media/component/manager/module_manager.h"
#include "media/modules/consumer/raw_dump.h"
#include "media/rezav/base/seek_window.h"
#include "media/rezav/config/config.h"
#include "media/rezav/utils/component_utils.h"
#include "media/rezav/utils/time_rate_control.h"

namespace {
constexpr const char* kTag = "module_hal_video_onsumer";
constexpr const char* kName = "Module HAL Video Consumer";
constexpr CClockedConsumer::Role kRole{.tag = kTag,
                                       .className = "CModuleHALVideoConsumer",
                                       .moduleName = kName,
                                       .threadName = kName,
                                       .mediaType = MEDIA_VIDEO,
                                       .skipsOverdue = true};

constexpr int32_t kInfoAccurateSeekDone = 1010;
constexpr int32_t kInfoDeviceWontOpen = 15001;
constexpr int32_t kInfoSetupFailed = 40002;

constexpr int32_t kOpenFailuresPerReport = 126;
constexpr int kMaxSpeedTerm = 1000;
// For a film that tells none: without a rate, no picture would wait for its time.
constexpr ZudRational kAssumedFrameRate{25, 1};
constexpr int32_t kDropMaskRenderAll = 2;
}  // namespace

const SModuleRegEntry CModuleHALVideoConsumer::kEntry{kName, CreateModule<CModuleHALVideoConsumer>,
                                                      ParseModule};

int32_t CModuleHALVideoConsumer::ParseModule(const ModuleRequest& request) {
  return Score(kRole, request, [](const ModuleRequest& asked) {
    return Rate(asked, asked.upstream->GetModuleSpec()->flags == 0);
  });
}

CModuleHALVideoConsumer::CModuleHALVideoConsumer(const ModuleRequest& request)
    : CHALConsumer(kRole, request) {}

int32_t CModuleHALVideoConsumer::Construct() {
  if (const int32_t error = ConstructBases()) return error;
  if (const int32_t error = SetupContext()) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleHALVideoConsumer Construct SetupContext failed!");
    NotifyInfoCode(kInfoSetupFailed);
    return error;
  }
  SetPaceRate();
  if (ZudLogGetConfig().dumpOption == "yuv") {
    ZudLogPrint(LOG_ALWAYS, kTag, "CModuleHALVideoConsumer should dump video yuv data.");
    OpenDumpFile("v.yuv");
  }
  ZudLogPrint(LOG_ALWAYS, kTag, "Construct done.");
  return ME_OK;
}

const VideoTrackInfo* CModuleHALVideoConsumer::Description() const {
  return Query<IModuleDecoder>(mpUpModule.get())->GetCurVideoInfo();
}

int32_t CModuleHALVideoConsumer::SetupContext() {
  if (mpOutputs->RequestVideoOutHal(this, Description()) == ME_OK)
    mpOutput = std::dynamic_pointer_cast<IVideoOutputHAL>(mpOutputs->GetModuleHal(this));
  if (!ZudCheck(mpOutput != nullptr, "CHECK (mpOutput no NULL) failed!")) return ME_FAILED;

  AString path;
  mpOutput->SetTcConfigPath(mpConfig->FindString("tc config path", &path) ? path.c_str() : nullptr);
  if (const int32_t intervalMs = mpEnv->GetMaxUnsyncInterval(); intervalMs != -1)
    mMaxUnsyncInterval = intervalMs * kTicksPerMs;
  mpRateControl->SetSteadyStamps(mpConfig->GetInt32("source steady time stamps") != 0);
  ZudLogPrint(LOG_ALWAYS, kTag, "CModuleHALVideoConsumer SetupContext mMaxUnsyncInterval(%ld)",
              mMaxUnsyncInterval);
  return ME_OK;
}

int32_t CModuleHALVideoConsumer::GetModuleParam(int32_t kind, int32_t* first, int32_t*) {
  if (kind != MODULE_PARAM_AV_UNSYNC) return ME_FAILED;
  *first = mAVUnsyncCount;
  return ME_OK;
}

int32_t CModuleHALVideoConsumer::SendModuleCmd(SCmd cmd, bool wait) {
  int64_t position = 0;
  if (cmd.code == CMD_SEEK && !mbFirstSyncDisabled && cmd.param.findInt64("position", &position))
    mRenderPos = position;
  return CHALConsumer::SendModuleCmd(std::move(cmd), wait);
}

void CModuleHALVideoConsumer::OnBufferTaken() {
  if (!mbFirstSyncDisabled) PerformFirstSync();
}

void CModuleHALVideoConsumer::PerformFirstSync() {
  if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_EOS) {
    ProcessNonData();
    return;
  }
  ZudAssert(mCurBuffer.GetBufferType() == ETYPE_BUFFER_DATA,
            "mCurBuffer.GetBufferType() == ETYPE_BUFFER_DATA");
  int64_t pts = mCurBuffer.pts;
  const int64_t target = mRenderPos;
  const bool late = target != kNoTarget && av_sat_sub64(pts, target) > kLateAfterTarget;
  if (late && !mbMainConsumer && ShowLastBeforeTarget()) {
    pts = target;  // the next picture stays in hand
  } else {
    ProcessCurrentBuffer();
  }
  if (!PassesAccurateSeek(pts)) {
    ZudLogPrint(LOG_ERROR, kTag, "[accurate]:PerformFirstSync not reach start pos, pts(%ld)", pts);
    return;
  }
  FollowLateBeginning();
  ReportFirstFrame();
  ZudLogPrint(LOG_ERROR, kTag, "[accurate]:consumer post firstmsg, pts(%ld)", pts);
  ReportFirstSync(pts);
  SetPending(ETYPE_PENDING_FIRST_SYNC);
}

// The first picture is shown at once, but the sound may begin seconds before it.
void CModuleHALVideoConsumer::FollowLateBeginning() {
  if (!mbMainConsumer) AwaitClock();
}

void CModuleHALVideoConsumer::ReportFirstFrame() {
  SMsg first(MSG_FIRST_FRAME);
  first.param.setInt64("decode first frame time", GetTimeMs());
  NotifyEngine(std::move(first));
  mLastGear = kNoGear;
}

bool CModuleHALVideoConsumer::PassesAccurateSeek(int64_t pts) {
  int64_t target = mRenderPos;
  if (target == kNoTarget) return true;
  const int64_t past = av_sat_sub64(pts, target);
  // Far behind the target lie the pictures from before a seek back, but also those after a gap.
  const bool ledUp = mLastBeforeTarget.GetBufferType() == ETYPE_BUFFER_DATA;
  const bool stale =
      past > kMaxAfterTarget && !ledUp && !mbBegunWithoutPicture && !PicturesBeginAfter(target);
  if (past < -kMaxBeforeTarget || stale) {
    ZudLogPrint(LOG_ERROR, kTag,
                "CModuleHALVideoConsumer accurate seek drop frame pts(%ld), mRenderPos(%ld)!", pts,
                target);
    return false;
  }
  if (past > kLateAfterTarget && !mbMainConsumer) AwaitClock();
  NotifyInfoCode(kInfoAccurateSeekDone);
  ZudLogPrint(LOG_VERBOSE, kTag, "VideoConsumer accurate seek start pos(%ld), target(%ld)!", pts,
              target);
  mLastBeforeTarget.Reset();
  mRenderPos.compare_exchange_strong(target, kNoTarget);  // a newer target stays
  return true;
}

bool CModuleHALVideoConsumer::PicturesBeginAfter(int64_t target) const {
  const sp<IModule> module =
      mpConfig->GetManager<CManagerModules>()->FindModule(KIND_SOURCER, MEDIA_VIDEO);
  auto* const sourcer = Query<IModuleSourcer>(module.get());
  return sourcer && sourcer->HasNothingNear(MEDIA_VIDEO, target);
}

bool CModuleHALVideoConsumer::ShowLastBeforeTarget() {
  if (mLastBeforeTarget.GetBufferType() != ETYPE_BUFFER_DATA || OpenDevice() != ME_OK) return false;
  std::swap(mCurBuffer, mLastBeforeTarget);
  Render(2);
  std::swap(mCurBuffer, mLastBeforeTarget);
  mLastBeforeTarget.Reset();
  return true;
}

void CModuleHALVideoConsumer::SyncCurrentBuffer() {
  if (HoldBackPicture()) {
    mState = STATE_BUFFER;  // it comes again after the commands
    return;
  }
  CHALConsumer::SyncCurrentBuffer();
}

bool CModuleHALVideoConsumer::HoldBackPicture() {
  const sp<CClockObserver> observer = GetClockObserver();
  if (!observer || mCurBuffer.GetBufferType() != ETYPE_BUFFER_DATA || mRenderPos != kNoTarget)
    return false;
  const int64_t newest = Query<IModuleDecoder>(mpUpModule.get())->GetNewestPts();
  mCurBuffer.pts = mpRateControl->DueTime(mCurBuffer.pts, newest);
  return mpRateControl->HoldBack(observer->GetTime(), mCurBuffer.pts, mbMainConsumer);
}

int32_t CModuleHALVideoConsumer::ProcessCurrentBuffer() {
  if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_HANDLE) {
    AskForDecoder();
    return ME_NOT_NOW;
  }
  if (const auto result = ProcessNonData()) return *result;

  if (PassesAccurateSeek(mCurBuffer.pts)) {
    if (OutputBuffer() == ME_OK) {
      NotifyABRStreamType(mCurBuffer.identity);
    } else {
      ZudLogPrint(LOG_ERROR, kTag, "%s, OutputBuffer Failed, Try next", kName);
    }
  } else if (mCurBuffer.pts < mRenderPos) {
    mLastBeforeTarget = mCurBuffer;
  }
  ReturnBuffer();
  return ME_OK;
}

void CModuleHALVideoConsumer::NotifyABRStreamType(int32_t gear) {
  if (gear == kNoGear || gear == mLastGear) return;
  mLastGear = gear;
  ZudLogPrint(LOG_ERROR, kTag, "CModuleHALVideoConsumer::NotifyABRStreamType, gearindex:%d", gear);
  SMsg state(MSG_DATASOURCE_STATE);
  state.param.setInt32(kDirectMessageKey, 1);
  state.param.setInt32("ABR gear index", gear);
  NotifyEngine(std::move(state));
}

int32_t CModuleHALVideoConsumer::OutputBuffer() {
  if (const int32_t error = OpenDevice()) return error;
  const sp<CClockObserver> observer = GetClockObserver();
  if (!observer) {
    ZudLogPrint(LOG_ERROR, kTag, "Video invalid mpClockObserver=%p", static_cast<void*>(nullptr));
    return ME_FAILED;
  }
  observer->SetSpeed(mpEnv->GetPlaySpeed());
  // Until playback has begun the clock tells nothing, and the first picture must not wait for it.
  const int32_t verdict = Pace(mbFirstSyncDisabled ? observer->GetTime() : mCurBuffer.pts);
  if (mpDumpWriter) DumpPicture();

  if (verdict != ME_DROP_RATIO || mpEnv->GetPlaySpeed() < 1.0) return Render(2);
  return ZudLogGetConfig().dropComponent & kDropMaskRenderAll ? Render(1) : ME_OK;
}

int32_t CModuleHALVideoConsumer::OpenDevice() {
  if (mbDeviceOpened) return ME_OK;
  std::unique_lock lock(mConsumerLock);  // a capture must not find it half open
  const int32_t result = mpOutput->OpenDevice(Description());
  lock.unlock();
  mbDeviceOpened = result == ME_OK;
  if (mbDeviceOpened) {
    mOpenFailures = 0;
    return ME_OK;
  }
  ZudLogPrint(LOG_ERROR, kTag, "Video HAL open device failed:err=%d", result);
  if (++mOpenFailures == kOpenFailuresPerReport) {
    mOpenFailures = 0;
    NotifyInfoCode(kInfoDeviceWontOpen);
  }
  return result;
}

int32_t CModuleHALVideoConsumer::Pace(int64_t now) {
  using Clock = std::chrono::steady_clock;
  using Ticks = std::chrono::duration<int64_t, std::ratio<1, kTicksPerSecond>>;
  const Clock::time_point start = Clock::now();
  FollowSpeed();
  TimeRateControl::Report report = mpRateControl->GetReport(now, mCurBuffer.pts, mbMainConsumer);
  if (report.message.code == MSG_AVSYNC_DETECT) NotifyEngine(std::move(report.message));

  const int64_t diff = av_sat_sub64(now, mCurBuffer.pts);
  Query<IModuleDecoder>(mpUpModule.get())->NoteLateness(diff);
  if (diff >= mMaxUnsyncInterval || diff <= -mMaxUnsyncInterval) {
    ZudLogPrint(LOG_ERROR, kTag, "[REZURE]:av Unsync happened diff:%ld, mAVUnsyncCount(%d)", diff,
                ++mAVUnsyncCount);
  }
  ZudLogPrint(LOG_VERBOSE, kTag, "video pts and stc(90KHZ) : %ld, %ld, diff : %ld, sleep:%ld",
              mCurBuffer.pts, now, diff,
              std::chrono::duration_cast<Ticks>(Clock::now() - start).count());
  return report.result;
}

void CModuleHALVideoConsumer::FollowSpeed() {
  const AVRational speed = av_d2q(mpEnv->GetPlaySpeed(), kMaxSpeedTerm);
  if (speed.num <= 0 || speed.den <= 0 || av_cmp_q(speed, {mPacedSpeed.num, mPacedSpeed.den}) == 0)
    return;
  mPacedSpeed = {speed.num, speed.den};
  SetPaceRate();
}

void CModuleHALVideoConsumer::SetPaceRate() {
  ZudRational own = Description()->codec.frameRate;
  if (own.num <= 0 || own.den <= 0) own = kAssumedFrameRate;
  const AVRational rate = av_mul_q({own.num, own.den}, {mPacedSpeed.num, mPacedSpeed.den});
  mpRateControl->SetSpeed(mPacedSpeed);
  mpRateControl->SetRate({rate.num, rate.den});
}

void CModuleHALVideoConsumer::DumpPicture() {
  if (mCurBuffer.GetDataType() == ETYPE_BUFFER_DATA_FFMPEGFRM) {
    const AVFrame* frame = mCurBuffer.GetContent<AVFrame>();
    if (!frame) return;
    WritePicture(*mpDumpWriter, *frame, frame->width, frame->height);
    ZudLogPrint(LOG_VERBOSE, kTag, "have recored1 %d frames, %d,%d", ++mDumpedFrames,
                frame->linesize[0], frame->linesize[1]);
  } else if (mCurBuffer.GetDataType() == ETYPE_BUFFER_DATA_MEMORY) {
    const VideoCodecInfo& codec = Description()->codec;
    const int64_t luma = int64_t{codec.width} * codec.height;
    mpDumpWriter->Write(mCurBuffer.PureDataPtr(),
                        std::min<size_t>(luma + luma / 4 * 2, mCurBuffer.PureDataSize()));
    ZudLogPrint(LOG_VERBOSE, kTag, "have recored2 %d frames, %d,%d", ++mDumpedFrames, codec.width,
                codec.height);
  } else {
    ZudLogPrint(LOG_WARNING, kTag, "todo for buffer data type");
  }
}

int32_t CModuleHALVideoConsumer::Render(int32_t announcedFrame) {
  const int32_t result = mpOutput->OutputBuffer(mCurBuffer);
  if (++mRenderedFrames == announcedFrame) {
    NotifyEngine(SMsg(MSG_FRAME_NOTIFY));
    ZudLogPrint(LOG_ERROR, kTag, "consumer post MSG_FRAME_NOTIFY pts(%ld)", mCurBuffer.pts);
  }
  return result;
}

int32_t CModuleHALVideoConsumer::NotifyEOS() {
  ZudLogPrint(LOG_VERBOSE, kTag, "%s", "NotifyEOS");
  if (mRenderPos != kNoTarget) ShowLastBeforeTarget();
  if (mbMainConsumer) ReportEndCode(mCurBuffer.parameter);  // else the sound does
  const int32_t result = ReportEndOfStream();
  mpOutputs->PauseModuleHal(this);
  return result;
}

int32_t CModuleHALVideoConsumer::ProcessOwnCmd(SCmd& cmd) {
  switch (cmd.code) {
    case CMD_DIS_FIRSTSYNC:
      ZudLogPrint(LOG_VERBOSE, kTag, "CMD_DIS_FIRSTSYNC");
      mbFirstSyncDisabled = true;
      return AckCmd(cmd, ME_OK);
    case CMD_SEEK:
      return AckCmd(cmd, SetAccurateSeekPosition(cmd));
    default:
      return CHALConsumer::ProcessOwnCmd(cmd);
  }
}

int32_t CModuleHALVideoConsumer::SetAccurateSeekPosition(const SCmd& cmd) {
  int64_t position = 0;
  if (!cmd.param.findInt64("position", &position)) {
    ZudLogPrint(LOG_ERROR, kTag, "CModuleHALVideoConsumer find accurate seek position error!");
    return ME_NO_TARGET;
  }
  mRenderPos = position;
  ZudLogPrint(LOG_ERROR, kTag, "CModuleHALVideoConsumer accurate seek mRenderPos(%ld)", position);
  return ME_OK;
}

void CModuleHALVideoConsumer::OnForcedBegin() {
  ZudLogPrint(LOG_WARNING, kTag, "We force post first frame now! mState:%d", int32_t{mState});
  mbBegunWithoutPicture = true;
  FollowLateBeginning();
  ReportFirstFrame();
}

void CModuleHALVideoConsumer::DoPause() {
  LogStep("DoPause", "enter");
  CHALConsumer::DoPause();
  mLastGear = kNoGear;
  if (!mPausedSince) mPausedSince = SteadyUs();
  LogStep("DoPause", "exit");
}

void CModuleHALVideoConsumer::DoResume() {
  if (mPausedSince) mpRateControl->Postpone(std::chrono::microseconds(SteadyUs() - *mPausedSince));
  mPausedSince.reset();
  CHALConsumer::DoResume();
}

void CModuleHALVideoConsumer::DoStop() {
  ZudLogPrint(LOG_ALWAYS, kTag, "DoStop");
  CHALConsumer::DoStop();
  mbDeviceOpened = false;
  mOpenFailures = 0;
  mRenderedFrames = 0;
}

void CModuleHALVideoConsumer::DoReset() {
  ZudLogPrint(LOG_ALWAYS, kTag, "DoRest");
  CHALConsumer::DoReset();
  mpRateControl->Restart();
  mLastBeforeTarget.Reset();
  mbBegunWithoutPicture = false;
}
