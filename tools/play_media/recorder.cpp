/*
 * Turns the player's callbacks into lines in the files and on the report stream, and into a shared
 * Progress that another thread can wait on. The callbacks alter Progress only through Change,
 * which holds the lock and wakes the waiters; these get a copy. Once End has set over, Progress
 * stays as it is. Finish closes the files and reads the picture count without the lock, so it
 * belongs after the last callback.
 */
#include "tools/play_media/recorder.h"

#include <stdexcept>

#include "media/platform/sound_file.h"
#include "tools/play_media/lines.h"

namespace {
void Require(bool written, const std::string& path) {
  if (!written) throw std::runtime_error("can't write " + path);
}
}  // namespace

Recorder::Recorder(const Options& options, FILE* reports)
    : mOptions(options),
      mpReports(reports),
      mpSound(options.soundFile.empty() ? nullptr : SoundFile::Create(options.soundFile)),
      mNoCard(mpSound) {
  // A null sound is a failure only when a sound file was asked for.
  Require(mpSound || options.soundFile.empty(), options.soundFile);
  if (!options.framesFile.empty()) mFrames.open(options.framesFile);
  if (!options.textsFile.empty()) mTexts.open(options.textsFile);
  CheckFiles();
}

void Recorder::ListenTo(CorvaPlayer& player) {
  AttachTo(player);
  player.setOnPreparedListener(this);
  player.setOnInfoExtendListener(this);
  player.setOnSubtitleDataListener(this);
  player.setOnNotifyListerner(this);

  // Only the sound rate and the times in the frames file need the film's facts. Without both, the
  // first time stamp stays zero and is never written.
  if (!mpSound && !mFrames.is_open()) return;
  const FilmFacts facts = ReadFilmFacts(mOptions.film);
  mFirstTimeStamp = facts.firstTimeStamp;
  // The speed component hands all sound on at 44.1 kHz.
  if (mpSound) mpSound->SetRate(facts.sampleRate);
}

void Recorder::Finish() {
  Require(!mpSound || mpSound->Finish(), mOptions.soundFile);
  if (mFrames.is_open()) mFrames.close();
  if (mTexts.is_open()) mTexts.close();
  // Closing writes out what is still buffered, so a full disk may show only now.
  CheckFiles();
  fprintf(mpReports, "pictures %ld\n", mPictures);
  fflush(mpReports);
}

// A stream that was never opened is still good, so a file that wasn't asked for passes.
void Recorder::CheckFiles() const {
  Require(mFrames.good(), mOptions.framesFile);
  Require(mTexts.good(), mOptions.textsFile);
}

Progress Recorder::WaitUntil(const Condition& reached) {
  std::unique_lock lock(mLock);
  mChanged.wait(lock, [&] { return mProgress.over || reached(mProgress); });
  return mProgress;
}

// After a timeout the progress comes back as it stands, so the caller must look at it to tell what
// happened.
Progress Recorder::WaitFor(FilmTime time, const Condition& reached) {
  std::unique_lock lock(mLock);
  mChanged.wait_for(lock, time, [&] { return mProgress.over || reached(mProgress); });
  return mProgress;
}

void Recorder::Change(const std::function<void(Progress&)>& change) {
  const std::scoped_lock lock(mLock);
  // The first end wins: a failure that comes after the last wanted picture doesn't replace the
  // empty one.
  if (!mProgress.over) change(mProgress);
  mChanged.notify_all();
}

void Recorder::onPrepared(CorvaPlayer*, int32_t) {
  Change([](Progress& progress) { progress.prepared = true; });
}

void Recorder::End(const std::string& failure) {
  Change([&](Progress& progress) {
    progress.over = true;
    progress.failure = failure;
  });
}

void Recorder::onInfoExtend(CorvaPlayer*, int32_t, int32_t what, int32_t, Param) {
  if (what == TYPE_MSG_BEGIN_PLAYBACK) Change([](Progress& progress) { ++progress.begins; });
}

void Recorder::onSubtitleData(CorvaPlayer*, int32_t, const SubtitleData& subtitle) {
  if (const auto text = TextLine(subtitle); text && mTexts.is_open()) mTexts << *text << std::endl;
}

void Recorder::onNotify(CorvaPlayer*, int32_t id, int32_t event, int32_t what, int32_t extra,
                        Param items) {
  if (id < 0) return;  // a line of the log
  fprintf(mpReports, "%s\n", EventLine(event, what, extra, items).c_str());
  fflush(mpReports);
  if (const auto failure = mEnd.Follow(event, what, extra, items)) End(*failure);
}

void Recorder::OnPicture(const FrameDescriptor& picture) {
  const FilmTime time = FilmTime(picture.timeMs) - mFirstTimeStamp;
  // With a limit of 3, the third picture is written and ends the film without a failure; a fourth
  // stops here.
  if (mPictures == mOptions.pictures) return;
  if (mFrames.is_open()) mFrames << PictureLine(picture, time) << std::endl;
  if (++mPictures == mOptions.pictures) End("");
}
