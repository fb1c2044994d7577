#pragma once

#include <condition_variable>
#include <cstdio>
#include <fstream>
#include <functional>
#include <mutex>

#include "media/platform/audio_queue.h"
#include "tools/play_media/options.h"

// How far the film has got.
struct Progress {
  bool prepared = false;
  int32_t begins = 0;           // one after the start and after each seek
  int32_t subtitleSources = 0;  // that were loaded
  bool over = false;
  std::string failure{};
};

// In the place of window and sound card: writes down what is played. It outlives the player.
class Recorder final : public FilmListener {
 public:
  using Condition = std::function<bool(const Progress&)>;

  // This and Finish throw std::runtime_error for a file that can't be written.
  Recorder(const Options& options, FILE* reports);
  void Finish();

  // Each also returns when the film is over.
  Progress WaitUntil(const Condition& reached);
  Progress WaitFor(FilmTime time, const Condition& reached = &Progress::over);

 private:
  void OnPrepared() override;
  void OnEnd(const std::string& failure) override;
  void OnReport(const SMsg& report) override;
  void OnPicture(const FrameDescriptor& picture, FilmTime time) override;

  void Change(const std::function<void(Progress&)>& change);
  void CheckFiles() const;

  const Options& mOptions;
  FILE* const mpReports;
  const std::shared_ptr<SoundFile> mpSound;
  const WithoutSoundCard mNoCard;
  std::ofstream mFrames;  // this and the count are the video consumer's
  int64_t mPictures = 0;
  std::ofstream mTexts;  // the engine thread's

  std::mutex mLock;  // guards the progress
  std::condition_variable mChanged;
  Progress mProgress;
};
