#include "tools/play_media/recorder.h"

#include <stdexcept>

#include "common/osal/number_text.h"
#include "media/pipeline/engine/message_items.h"
#include "media/platform/sound_file.h"
#include "tools/play_media/lines.h"

namespace {
void Require(bool written, const std::string& path) {
  if (!written) throw std::runtime_error("can't write " + path);
}

// Of the first track, which is the one that plays at first. 0 for a film without sound.
int32_t SampleRateOf(const SMsg& prepared) {
  constexpr std::string_view kLabel = "samplerate:";
  const std::string tracks = FindString(prepared.param, "statis audio track info").value_or("");
  const size_t at = tracks.find(kLabel);
  return at == std::string::npos ? 0 : LeadingInt32(tracks.substr(at + kLabel.size()));
}
}  // namespace

Recorder::Recorder(const Options& options, FILE* reports)
    : mOptions(options),
      mpReports(reports),
      mpSound(options.soundFile.empty() ? nullptr : SoundFile::Create(options.soundFile)),
      mNoCard(mpSound) {
  Require(mpSound || options.soundFile.empty(), options.soundFile);
  if (!options.framesFile.empty()) mFrames.open(options.framesFile);
  if (!options.textsFile.empty()) mTexts.open(options.textsFile);
  CheckFiles();
}

void Recorder::Finish() {
  Require(!mpSound || mpSound->Finish(), mOptions.soundFile);
  if (mFrames.is_open()) mFrames.close();
  if (mTexts.is_open()) mTexts.close();
  CheckFiles();
}

void Recorder::CheckFiles() const {
  Require(mFrames.good(), mOptions.framesFile);
  Require(mTexts.good(), mOptions.textsFile);
}

Progress Recorder::WaitUntil(const Condition& reached) {
  std::unique_lock lock(mLock);
  mChanged.wait(lock, [&] { return mProgress.over || reached(mProgress); });
  return mProgress;
}

Progress Recorder::WaitFor(FilmTime time, const Condition& reached) {
  std::unique_lock lock(mLock);
  mChanged.wait_for(lock, time, [&] { return mProgress.over || reached(mProgress); });
  return mProgress;
}

void Recorder::Change(const std::function<void(Progress&)>& change) {
  const std::scoped_lock lock(mLock);
  if (!mProgress.over) change(mProgress);
  mChanged.notify_all();
}

void Recorder::OnPrepared() {
  Change([](Progress& progress) { progress.prepared = true; });
}

void Recorder::OnEnd(const std::string& failure) {
  Change([&](Progress& progress) {
    progress.over = true;
    progress.failure = failure;
  });
}

void Recorder::OnReport(const SMsg& report) {
  fprintf(mpReports, "%s\n", ReportLine(report).c_str());
  fflush(mpReports);
  if (report.code == MSG_BEGIN_PLAYBACK) Change([](Progress& progress) { ++progress.begins; });
  if (report.code == MSG_STATISTICS_SUBTITLE)
    Change([](Progress& progress) { ++progress.subtitleSources; });
  // The speed component hands all sound on at 44.1 kHz.
  if (report.code == MSG_STATISTICS_PREPARED && mpSound) mpSound->SetRate(SampleRateOf(report));
  if (const auto text = TextLine(report); text && mTexts.is_open()) mTexts << *text << std::endl;
}

void Recorder::OnPicture(const FrameDescriptor& picture, FilmTime time) {
  if (mPictures == mOptions.pictures) return;
  if (mFrames.is_open()) mFrames << PictureLine(picture, time) << std::endl;
  if (++mPictures == mOptions.pictures) OnEnd("");
}
