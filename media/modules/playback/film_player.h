#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "media/component/hal/render_events.h"
#include "media/pipeline/engine/playback_engine.h"

// Counted from the film's beginning, whatever its first time stamp is.
using FilmTime = std::chrono::milliseconds;

struct Film {
  static constexpr size_t kMaxSubtitleFiles = 2;

  std::string address{};  // a path or a URL
  std::vector<std::string> subtitleFiles{};
  bool drawSubtitles = false;  // else their texts come as reports
  bool hardware = false;
};

// Called on the pipeline's threads, several at once. It must not call the player, nor wait for a
// thread that does. What it is given is valid during the call.
class FilmListener {
 public:
  // The player waits for Start now.
  virtual void OnPrepared() = 0;
  // `failure` tells a viewer why the film does not go on; it is empty at the film's own end.
  virtual void OnEnd(const std::string& failure) = 0;
  // Each of the engine's reports, before the two above that follow from it.
  virtual void OnReport(const SMsg&) {}
  // It is due now. Read it by its `planes`.
  virtual void OnPicture(const FrameDescriptor&, FilmTime) {}
  virtual void OnOverlay(OverlayPicture&) {}

 protected:
  ~FilmListener() = default;
};

// Plays one film on an engine of its own. One thread at a time calls it. Operations answer false
// when the engine refuses them.
class FilmPlayer {
 public:
  // Begins to prepare the film, and does not wait for it. Null when no engine can be set up.
  static std::unique_ptr<FilmPlayer> Open(Film film, FilmListener& listener);
  // Breaks off whatever the engine waits for. The listener is not called afterwards.
  ~FilmPlayer();

  bool Start(FilmTime from = {});
  bool Pause() { return mpEngine->PausePlay() == ME_OK; }
  bool Resume() { return mpEngine->ResumePlay() == ME_OK; }
  // Accurate, and does not wait: MSG_BEGIN_PLAYBACK tells when the film goes on. Also from the end.
  // A paused film goes on only when it is resumed, and shows no new picture until then.
  bool Seek(FilmTime target);
  bool IsSeeking() const { return mTargetMs != kNoTarget; }
  // From 0.5 to 2, once the film is prepared.
  void SetSpeed(double speed);
  // From 0 to 1; 1 at first.
  void SetVolume(float volume);
  // Tracks of each kind count from 0.
  bool SelectAudioTrack(int32_t track);
  // One of the film's own, in place of all that was shown. Does not wait: MSG_STATISTICS_SUBTITLE
  // tells that it was found.
  void SelectSubtitleTrack(int32_t track);
  void ShowSubtitles(bool shown);

  // The target, while a seek is under way.
  FilmTime Position();
  FilmTime Duration();
  IPlaybackEngine& Engine() { return *mpEngine; }

 private:
  static constexpr int64_t kNoTarget = -1;

  FilmPlayer(Film film, FilmListener& listener);
  bool Prepare();
  sp<AMessage> EngineSettings() const;
  AMessage SourceOptions() const;
  void Set(const AMessage& params) { mpEngine->SetPlaybackParam(params.duplicate()); }
  int64_t AskTicks(const char* question);

  static void OnRenderEvent(void* self, int event, void* record);
  void OnReport(const SMsg& report);
  void OnInfo(const AMessage& items);
  std::string EndFailure() const;
  std::string PrepareFailure(const AMessage& items) const;

  const Film mFilm;
  FilmListener& mListener;
  std::atomic<int64_t> mStartTicks{0};
  std::atomic<int64_t> mTargetMs{kNoTarget};
  std::atomic<bool> mbTargetSought{false};  // the next begin is that of the target
  std::atomic<int32_t> mReadError{0};
  std::atomic<bool> mbEndIsPlausible{false};  // something was played, or skipped
  Owned<IPlaybackEngine> mpEngine;            // the last member: it reports until it is gone
};
