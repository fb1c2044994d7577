#include "media/modules/consumer/hal_consumer.h"

extern "C" {
#include <libavutil/common.h>
}

#include "common/osal/zud_log.h"
#include "media/rezav/config/config.h"

namespace {
constexpr int32_t kScoreBesideSnapshot = 60;
constexpr int32_t kInfoEndedWithError = 40001;

// No record is read this long before its time: its stamp has jumped.
constexpr int64_t kMaxAhead = 30 * kTicksPerSecond;
constexpr std::chrono::milliseconds kMoment{20};
}  // namespace

int32_t CHALConsumer::Rate(const ModuleRequest& request, bool servesDecoder) {
  const auto* env = Query<IConfigEnvContext>(request.config);
  if (env && (env->GetPlaybackFlags() & EFLAG_PLAYBACK_SNAPSHOT)) return kScoreBesideSnapshot;
  const bool decoder = request.upstream->GetModuleSpec()->kind == KIND_DECODER;
  return decoder && servesDecoder ? kScoreFits : kScoreUnfit;
}

CHALConsumer::~CHALConsumer() {
  if (mpOutputs) mpOutputs->ForgetModule(this);
}

int32_t CHALConsumer::ConstructBases() {
  ZudLogPrint(LOG_ALWAYS, mRole.tag, "Begin Construct");
  if (const int32_t error = CClockedConsumer::ConstructBases()) return error;
  mpOutputs = mpConfig->GetManager<CManagerHAL>();
  return ZudCheck(mpOutputs != nullptr, "CHECK (mpManagerHAL no NULL) failed!") ? ME_OK : ME_FAILED;
}

void CHALConsumer::Delete() {
  const char* const tag = mRole.tag;
  ZudLogPrint(LOG_ALWAYS, tag, "Begin Delete");
  DeleteBases();
  ZudLogPrint(LOG_ALWAYS, tag, "Delete done.");
}

void CHALConsumer::OpenDumpFile(const char* path) {
  mpDumpWriter = CFileWriter::Create();
  if (mpDumpWriter->Open(path) == ME_OK) return;
  ZudLogPrint(LOG_ERROR, mRole.tag, "Cant createFile for writer");
  mpDumpWriter.reset();
}

void CHALConsumer::LogStep(const char* operation, const char* step) const {
  ZudLogPrint(LOG_ALWAYS, mRole.tag, "%s::%s %s", mRole.className, operation, step);
}

int32_t CHALConsumer::ProcessOwnCmd(SCmd& cmd) {
  if (cmd.code != CMD_BEGIN_PLAYBACK) return CClockedConsumer::ProcessOwnCmd(cmd);
  BeginOutput();
  AckCmd(cmd, ME_OK);
  return NotifyEngine(SMsg(MSG_CANDOSEEK));
}

void CHALConsumer::BeginOutput() {
  mbFirstSyncDisabled = true;
  if (!IsPending(ETYPE_PENDING_FIRST_SYNC)) return OnForcedBegin();
  ClearPending(ETYPE_PENDING_FIRST_SYNC);
  mpOutputs->AvoidModuleDeviceDelay(this);
  ZudLogPrint(LOG_VERBOSE, mRole.tag, "%s output break from device delay.",
              mRole.mediaType == MEDIA_VIDEO ? "Video" : "Audio");
}

void CHALConsumer::SyncCurrentBuffer() {
  mbAwaitsClock = mbAwaitsClock && IsAheadOfClock();
  if (!mbAwaitsClock) return CClockedConsumer::SyncCurrentBuffer();
  CThread::Sleep(kMoment);
  mState = STATE_BUFFER;  // it comes again after the commands
}

bool CHALConsumer::IsAheadOfClock() {
  const sp<CClockObserver> observer = GetClockObserver();
  if (!observer || mCurBuffer.GetBufferType() != ETYPE_BUFFER_DATA) return false;
  const int64_t ahead = av_sat_sub64(mCurBuffer.pts, observer->GetTime());
  return ahead > kMoment.count() * kTicksPerMs && ahead < kMaxAhead;
}

void CHALConsumer::ReportFirstSync(int64_t pts) {
  SMsg first = MessageOfMedia(MSG_BEGIN_PLAYBACK);
  first.param.setInt64("first pts", pts);
  NotifyEngine(std::move(first));
}

void CHALConsumer::AskForDecoder() {
  SMsg adapt(MSG_PROCESS_ADAPT);
  adapt.param.setPointer<IObject>("The module which post msg", this);
  NotifyEngine(std::move(adapt));
  SetPending(ETYPE_PENDING_EOS);
  ReturnBuffer();
}

void CHALConsumer::ReportEndCode(int32_t endCode) {
  if (endCode == 0) return;
  SMsg info(MSG_DATASOURCE_INFO);
  info.param.setInt32("info_code", kInfoEndedWithError);
  info.param.setInt32("info_extend_code", endCode);
  NotifyEngineDirect(info);
}

void CHALConsumer::DoPause() {
  mpOutputs->PauseModuleHal(this);
  CClockedConsumer::DoPause();
}

void CHALConsumer::DoResume() {
  mpOutputs->ResumeModuleHal(this);
  CClockedConsumer::DoResume();
}

void CHALConsumer::DoFlush() {
  mpOutputs->FlushModuleHal(this);
  CClockedConsumer::DoFlush();
}

void CHALConsumer::DoStop() {
  mpOutputs->StopModuleHal(this);
  CClockedConsumer::DoStop();
}

void CHALConsumer::DoReset() {
  CClockedConsumer::DoReset();
  mbAwaitsClock = false;
}
