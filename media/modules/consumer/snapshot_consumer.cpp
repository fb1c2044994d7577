#include "media/modules/consumer/snapshot_consumer.h"

extern "C" {
#include <libavutil/common.h>
#include <libavutil/error.h>
}

#include "common/osal/ascii_text.h"
#include "common/osal/zud_log.h"
#include "media/component/hal/picture_file.h"
#include "media/component/manager/module_manager.h"
#include "media/rezav/config/config.h"

namespace {
constexpr const char* kTag = "module_snapshot_consumer";
constexpr CClockedConsumer::Role kVideoRole{.tag = kTag,
                                            .className = "CModuleSnapshotConsumer",
                                            .moduleName = "Module Snapshot Video Consumer",
                                            .threadName = "SnapViConsum",
                                            .mediaType = MEDIA_VIDEO,
                                            .skipsOverdue = false};
constexpr CClockedConsumer::Role kAudioRole{.tag = kTag,
                                            .className = "CModuleSnapshotConsumer",
                                            .moduleName = "Module Snapshot Audio Consumer",
                                            .threadName = "SnapAuConsum",
                                            .mediaType = MEDIA_AUDIO,
                                            .skipsOverdue = false};

enum JobMode : int32_t { MODE_PICTURE = 5 };
enum EndType : int32_t { END_FINISH = 1 };

// The job of a picture ends so long after what is on screen.
constexpr int64_t kPictureTailMs = 2000;
// Between the records behind a clip's end, which come only until the other track has reached it.
constexpr std::chrono::milliseconds kMoment{20};

int32_t RateSnapshot(const ModuleRequest& request) {
  constexpr int32_t kFits = 90;
  const auto* env = Query<IConfigEnvContext>(request.config);
  const bool decoder = request.upstream->GetModuleSpec()->kind == KIND_DECODER;
  return decoder && env && (env->GetPlaybackFlags() & EFLAG_PLAYBACK_SNAPSHOT) ? kFits : -100;
}

int32_t ParseVideo(const ModuleRequest& request) {
  return CClockedConsumer::Score(kVideoRole, request, RateSnapshot);
}

int32_t ParseAudio(const ModuleRequest& request) {
  return CClockedConsumer::Score(kAudioRole, request, RateSnapshot);
}

int32_t Int32Of(const SCmd& cmd, const char* item) {
  int32_t value = 0;
  cmd.param.findInt32(item, &value);
  return value;
}

int64_t Int64Of(const SCmd& cmd, const char* item) {
  int64_t value = 0;
  cmd.param.findInt64(item, &value);
  return value;
}

// A picture must not take the place of the clip that the path was given for.
std::string PictureName(const std::string& path) {
  const std::string lower = LowerCase(path);
  const auto is = [&](const char* ending) { return lower.ends_with(ending); };
  return is(".png") || is(".jpg") || is(".jpeg") ? path : path + ".png";
}
}  // namespace

const SModuleRegEntry CModuleSnapshotConsumer::kVideoEntry{
    kVideoRole.moduleName, CreateModule<CModuleSnapshotConsumer>, ParseVideo};
const SModuleRegEntry CModuleSnapshotConsumer::kAudioEntry{
    kAudioRole.moduleName, CreateModule<CModuleSnapshotConsumer>, ParseAudio};

CModuleSnapshotConsumer::CModuleSnapshotConsumer(const ModuleRequest& request)
    : CHALConsumer(request.mediaType == MEDIA_VIDEO ? kVideoRole : kAudioRole, request) {}

int32_t CModuleSnapshotConsumer::Construct() { return ConstructBases(); }

void CModuleSnapshotConsumer::OnBufferTaken() {
  const bool data = mCurBuffer.GetBufferType() == ETYPE_BUFFER_DATA;
  if (data) mLastMainTime = std::max<int64_t>(mCurBuffer.pts, 0);
  if (mbFirstSyncDisabled || !data) return;
  ReportFirstSync(mCurBuffer.pts);
  SetPending(ETYPE_PENDING_FIRST_SYNC);
}

void CModuleSnapshotConsumer::SyncCurrentBuffer() {
  if (IsBusy() || mCurBuffer.GetBufferType() == ETYPE_BUFFER_HANDLE) {
    ProcessCurrentBuffer();
    return;
  }
  mState = STATE_BUFFER;  // the record is the first of the next job
  SetPending(ETYPE_PENDING_SYNC_QUEUE);
}

int32_t CModuleSnapshotConsumer::ProcessCurrentBuffer() {
  if (mCurBuffer.GetBufferType() == ETYPE_BUFFER_HANDLE) {
    AskForDecoder();
    return ME_OK;
  }
  const bool ends = mCurBuffer.GetBufferType() == ETYPE_BUFFER_EOS;
  if (mPictureTime) {
    LookForPicture(ends);
  } else if (mpClip) {
    Follow(WriteClip(ends));
  }
  ReturnBuffer();
  if (ends) SetPending(ETYPE_PENDING_EOS);
  return ME_OK;
}

int32_t CModuleSnapshotConsumer::ProcessOwnCmd(SCmd& cmd) {
  if (cmd.code == CMD_SEEK) {
    if (mPictureTime) mPictureTime = Int64Of(cmd, "position");
    return AckCmd(cmd, ME_OK);
  }
  if (cmd.code == CMD_DIS_FIRSTSYNC) {
    mbFirstSyncDisabled = true;
    return AckCmd(cmd, ME_OK);
  }
  if (cmd.code != CMD_SNAPSHOT) return CHALConsumer::ProcessOwnCmd(cmd);
  ScreenShotInfo none;
  const ScreenShotInfo* shot = &none;
  cmd.param.findPointer("ScreenShot info", &shot);
  if (Int32Of(cmd, "picture shot image again")) {
    mPictureTime = 0;  // until a seek tells which
    mShot.outputPath = PictureName(mShot.outputPath);
  } else if (Int32Of(cmd, "operate")) {
    BeginJob(cmd, *shot);
  } else {
    EndJob(cmd, *shot);
  }
  if (IsBusy()) ClearPending(ETYPE_PENDING_SYNC_QUEUE);
  return AckCmd(cmd, ME_OK);
}

void CModuleSnapshotConsumer::BeginJob(const SCmd& cmd, const ScreenShotInfo& output) {
  mShot.outputPath = output.outputPath;
  mShot.outputWidth = output.outputWidth;
  mShot.outputHeight = output.outputHeight;
  if (Int32Of(cmd, "picture shot mode") != MODE_PICTURE || mRole.mediaType != MEDIA_VIDEO) return;
  mPictureTime = StampOf(Int64Of(cmd, "picture shot end time") - kPictureTailMs);
}

void CModuleSnapshotConsumer::EndJob(const SCmd& cmd, const ScreenShotInfo& logo) {
  mPictureTime.reset();
  mpClip.reset();
  mShot.logoPath = logo.logoPath;
  mShot.logoWidth = logo.logoWidth;
  mShot.logoHeight = logo.logoHeight;
  mShot.logoLeft = logo.logoLeft;
  mShot.logoTop = logo.logoTop;
  if (Int32Of(cmd, "picture shot end type") == END_FINISH) BeginClip(cmd);
}

void CModuleSnapshotConsumer::BeginClip(const SCmd& cmd) {
  const auto* clip = std::any_cast<sp<ClipFile>>(&cmd.second);
  if (!clip) return;
  mpClip = *clip;
  mClipBegin = StampOf(Int64Of(cmd, "picture shot start time"));
  mClipEnd = StampOf(Int64Of(cmd, "picture shot end time"));
  ClipFile::Settings settings{
      .shot = mShot,
      .crop = {Int32Of(cmd, "picture shot crop left"), Int32Of(cmd, "picture shot crop top"),
               Int32Of(cmd, "picture shot crop width"), Int32Of(cmd, "picture shot crop height")},
      .begin = mClipBegin,
      .end = mClipEnd};
  for (const MediaType type : {MEDIA_VIDEO, MEDIA_AUDIO}) {
    if (mpConfig->GetManager<CManagerModules>()->FindModule(KIND_CONSUMER, type))
      settings.tracks.insert(type);
  }
  mbTellsProgress = mRole.mediaType == *settings.tracks.begin();
  mProgress = 0;
  Follow(mpClip->Open(settings));
}

int64_t CModuleSnapshotConsumer::StampOf(int64_t filmMs) const {
  const auto question = std::make_shared<AMessage>();
  question->setInt64("start position", 0);
  Query<IParamGetHandler>(mpConfig)->GetParam(question);
  int64_t start = 0;
  question->findInt64("start position", &start);
  return av_sat_add64(start, std::clamp<int64_t>(filmMs, 0, INT32_MAX) * kTicksPerMs);
}

PictureView CModuleSnapshotConsumer::View() const {
  const VideoCodecInfo& codec = Query<IModuleDecoder>(mpUpModule.get())->GetCurVideoInfo()->codec;
  const auto [wide, high] = codec.sampleAspectRatio;
  return {wide > 0 && high > 0 ? static_cast<double>(wide) / high : 1, codec.rotation};
}

void CModuleSnapshotConsumer::LookForPicture(bool ends) {
  if (!ends && mCurBuffer.pts <= *mPictureTime) {
    mOnScreen = mCurBuffer;
    return;
  }
  if (!ends && !mOnScreen.HasContent()) mOnScreen = mCurBuffer;
  mPictureTime.reset();
  SavePicture();
  mOnScreen.Reset();
}

void CModuleSnapshotConsumer::SavePicture() {
  if (!mOnScreen.GetContent<AVFrame>() || !WritePictureFile(mOnScreen, View(), mShot))
    return ReportFailure();
  NotifyInfoCode(INFO_PICTURE_SAVED);
  SMsg name(MSG_DATASOURCE_INFO);
  name.param.setInt32("info_code", INFO_PICTURE_NAME);
  name.param.setString("snapshot image name list", AString(mShot.outputPath));
  NotifyEngine(std::move(name));
}

ClipFile::Step CModuleSnapshotConsumer::WriteClip(bool ends) {
  const MediaType type = mRole.mediaType;
  if (ends) {
    const int32_t endCode = mCurBuffer.parameter;
    const bool cutOff = endCode != 0 && endCode != AVERROR_EOF && mLastMainTime < mClipEnd;
    return cutOff ? mpClip->Fail() : mpClip->End(type);
  }
  const int64_t time = mCurBuffer.pts;
  const ClipFile::Step step =
      type == MEDIA_VIDEO ? mpClip->AddPicture(mCurBuffer, View()) : mpClip->AddSound(mCurBuffer);
  if (step != ClipFile::GOES_ON) return step;
  if (time >= mClipEnd) {
    CThread::Sleep(kMoment);
    return mpClip->End(type);
  }
  if (mbTellsProgress) {
    ReportProgress(static_cast<int32_t>(std::max<int64_t>(time - mClipBegin, 0) * 100 /
                                        (mClipEnd - mClipBegin)));
  }
  return step;
}

void CModuleSnapshotConsumer::ReportProgress(int32_t percent) {
  if (percent <= mProgress) return;
  mProgress = percent;
  SMsg progress(MSG_DATASOURCE_INFO);
  progress.param.setInt32("info_code", INFO_CLIP_PROGRESS);
  progress.param.setInt32("snapshot video progress", percent);
  NotifyEngine(std::move(progress));
}

void CModuleSnapshotConsumer::Follow(ClipFile::Step step) {
  if (step == ClipFile::GOES_ON) return;
  mpClip.reset();
  if (step == ClipFile::FAILED) ReportFailure();
  if (step != ClipFile::WHOLE) return;
  ReportProgress(100);
  NotifyInfoCode(INFO_CLIP_SAVED);
}

void CModuleSnapshotConsumer::ReportFailure() {
  SMsg failure(MSG_DATASOURCE_INFO);
  failure.param.setInt32("info_code", INFO_SNAPSHOT_FAILED);
  failure.param.setInt32("snapshot error", ME_FAILED);
  NotifyEngine(std::move(failure));
}

void CModuleSnapshotConsumer::DoStop() {
  CHALConsumer::DoStop();
  mpClip.reset();
  mOnScreen.Reset();
}

void CModuleSnapshotConsumer::DoReset() {
  CHALConsumer::DoReset();
  mOnScreen.Reset();
}
