#include "tools/play_media/play.h"

#include <unistd.h>

#include <stdexcept>

#include "common/osal/log_text.h"
#include "tools/play_media/recorder.h"

using namespace std::chrono_literals;

namespace {
constexpr FilmTime kLookInterval = 10ms;
constexpr FilmTime kReportDelay = 2s;

// Does at their times what a viewer would do.
class Viewer {
 public:
  Viewer(const Options& options, FilmPlayer& player, Recorder& recorder)
      : mOptions(options), mPlayer(player), mRecorder(recorder) {}

  // Returns why the film failed, or nothing.
  std::string Watch() {
    Progress progress = mRecorder.WaitUntil(&Progress::prepared);
    if (progress.over) return progress.failure;
    mPlayer.SetSpeed(mOptions.speed);
    if (!mPlayer.Start(mOptions.from)) return "it does not start";
    progress = AwaitBegin(progress);
    mStretchBegin = mOptions.from > 0s ? mOptions.from : mPlayer.Position();

    std::span actions(mOptions.actions);
    while (!progress.over && (!actions.empty() || mOptions.length)) {
      const FilmTime position = mPlayer.Position();
      if (mOptions.length && Played(position) >= mOptions.length) return "";
      if (actions.empty() || std::max(position, mStretchBegin) < actions.front().at) {
        progress = mRecorder.WaitFor(kLookInterval);
        continue;
      }
      progress = Perform(actions.front(), position, progress);
      actions = actions.subspan(1);
    }
    return mRecorder.WaitUntil(&Progress::over).failure;
  }

 private:
  FilmTime Played(FilmTime position) const {
    return mPlayedBefore + std::max(position - mStretchBegin, 0ms);
  }

  Progress AwaitBegin(const Progress& before) {
    return mRecorder.WaitUntil([&](const Progress& now) { return now.begins > before.begins; });
  }

  Progress Perform(const Action& action, FilmTime position, const Progress& before) {
    switch (action.kind) {
      case Action::kSeek:
        mPlayedBefore = Played(position);
        mStretchBegin = action.time;
        Require(mPlayer.Seek(action.time), "can't seek");
        return AwaitBegin(before);
      case Action::kPause:
        Require(mPlayer.Pause(), "can't pause");
        if (!mRecorder.WaitFor(action.time).over) Require(mPlayer.Resume(), "can't resume");
        break;
      case Action::kAudio:
        Require(mPlayer.SelectAudioTrack(action.track),
                "there is no audio track " + std::to_string(action.track));
        break;
      case Action::kSubtitle:
        Require(SelectSubtitles(action.track, before),
                "there is no subtitle track " + std::to_string(action.track));
        break;
    }
    return mRecorder.WaitFor(0s);
  }

  // The engine reports a success only, soon after it has served the command.
  bool SelectSubtitles(int32_t track, const Progress& before) {
    mPlayer.SelectSubtitleTrack(track);
    mPlayer.Engine().ResponseAck();
    const auto loaded = [&](const Progress& now) {
      return now.subtitleSources > before.subtitleSources;
    };
    return loaded(mRecorder.WaitFor(kReportDelay, loaded));
  }

  // An action that the film's end has overtaken is no failure.
  void Require(bool done, const std::string& failure) {
    if (!done && !mRecorder.WaitFor(kLookInterval).over) throw std::runtime_error(failure);
  }

  const Options& mOptions;
  FilmPlayer& mPlayer;
  Recorder& mRecorder;
  FilmTime mStretchBegin{};  // where the start or the last seek has led
  FilmTime mPlayedBefore{};
};
}  // namespace

void Play(const Options& options, FILE* reports) {
  // The engine would play on without them.
  for (const std::string& file : options.film.subtitleFiles) {
    if (file.find("://") == std::string::npos && access(file.c_str(), R_OK) != 0)
      throw std::runtime_error("can't read " + file);
  }
  Recorder recorder(options, reports);
  std::string failure = "there is no engine";
  if (const auto player = FilmPlayer::Open(options.film, recorder))
    failure = Viewer(options, *player, recorder).Watch();
  recorder.Finish();
  if (!failure.empty())
    throw std::runtime_error("can't play " + LogText(options.film.address) + ": " + failure);
}
