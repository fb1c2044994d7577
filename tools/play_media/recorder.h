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
  int32_t begins = 0;  // one after the start and after each seek
  bool over = false;
  std::string failure{};
};

// In the place of window and sound card: writes down what is played. It outlives the player.
class Recorder final : private FilmWindow,
                       private corvaplayer::OnPreparedListener,
                       private corvaplayer::OnInfoExtendListener,
                       private corvaplayer::OnSubtitleDataListener,
                       private corvaplayer::OnNotifyListener {
 public:
  using Condition = std::function<bool(const Progress&)>;

  // This and Finish throw std::runtime_error for a file that can't be written.
  Recorder(const Options& options, FILE* reports);
  void Finish();
  void ListenTo(CorvaPlayer& player);

  // Each also returns when the film is over.
  Progress WaitUntil(const Condition& reached);
  Progress WaitFor(FilmTime time, const Condition& reached = &Progress::over);

 private:
  void onPrepared(CorvaPlayer*, int32_t) override;
  void onInfoExtend(CorvaPlayer*, int32_t, int32_t what, int32_t, Param) override;
  void onSubtitleData(CorvaPlayer*, int32_t, const SubtitleData& subtitle) override;
  void onNotify(CorvaPlayer*, int32_t id, int32_t event, int32_t what, int32_t extra,
                Param items) override;
  void OnPicture(const FrameDescriptor& picture) override;

  void End(const std::string& failure);
  void Change(const std::function<void(Progress&)>& change);
  void CheckFiles() const;

  const Options& mOptions;
  FILE* const mpReports;
  const std::shared_ptr<SoundFile> mpSound;
  const WithoutSoundCard mNoCard;
  std::ofstream mFrames;  // this and the count are the video consumer's
  int64_t mPictures = 0;
  FilmTime mFirstTimeStamp{};
  std::ofstream mTexts;  // these two are the notify thread's
  FilmEnd mEnd{mOptions.film};

  std::mutex mLock;  // guards the progress
  std::condition_variable mChanged;
  Progress mProgress;
};
