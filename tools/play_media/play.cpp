/*
 * Plays one film in a CorvaPlayer and does the user's seeks and pauses at their times. Play checks
 * the local subtitle files, sets up the Recorder and calls Watch, which creates the player,
 * attaches the recorder and lets a Viewer follow the film. The Viewer learns of the preparation,
 * of begins and of the end by waiting on the recorder's Progress, and looks at the player's
 * position in between. A failure to play comes back as text, which Play throws after
 * Recorder::Finish, while a failed action throws at once.
 */
#include "tools/play_media/play.h"

#include <unistd.h>

#include <stdexcept>

#include "common/osal/log_text.h"
#include "common/osal/saturated.h"
#include "tools/play_media/recorder.h"

using namespace std::chrono_literals;

namespace {
constexpr FilmTime kLookInterval = 10ms;

// Does at their times what a viewer would do.
class Viewer {
 public:
  Viewer(const Options& options, CorvaPlayer& player, int32_t id, Recorder& recorder)
      : mOptions(options), mPlayer(player), mId(id), mRecorder(recorder) {}

  // Returns why the film failed, or nothing.
  std::string Watch() {
    Progress progress = mRecorder.WaitUntil(&Progress::prepared);
    if (progress.over) return progress.failure;
    SetFilmSpeed(mPlayer, mOptions.speed);
    if ((mOptions.from > 0s && !Seek(mOptions.from)) || mPlayer.start(mId) != PLAYER_OK)
      return "it does not start";
    // Begins are counted against the progress seen at the preparation, so one that comes before
    // this wait is not missed.
    progress = AwaitBegin(progress);
    mStretchBegin = mOptions.from > 0s ? mOptions.from : FilmPosition(mPlayer);

    std::span actions(mOptions.actions);
    while (!progress.over && (!actions.empty() || mOptions.length)) {
      const FilmTime position = FilmPosition(mPlayer);
      if (mOptions.length && Played(position) >= mOptions.length) return "";
      // Right after a seek the position may still lie before the target, so the target counts
      // instead: after seek:12, an action at 10 is due at once.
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
  // Counts film time over the stretches between seeks: after playing from 0 to 0.5 and seeking
  // back to 0, position 1.5 gives 0.5 + 1.5 = 2 seconds.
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
        Require(Seek(action.time), "can't seek");
        return AwaitBegin(before);
      case Action::kPause:
        Require(mPlayer.pause(mId) == PLAYER_OK, "can't pause");
        if (!mRecorder.WaitFor(action.time).over)
          Require(mPlayer.start(mId) == PLAYER_OK, "can't resume");
        break;
    }
    return mRecorder.WaitFor(0s);
  }

  bool Seek(FilmTime target) { return mPlayer.seekTo(Saturated(target.count())) == PLAYER_OK; }

  // An action that the film's end has overtaken is no failure.
  void Require(bool done, const std::string& failure) {
    // The film may end a moment before the recorder tells of it, so that news gets one look
    // interval to arrive.
    if (!done && !mRecorder.WaitFor(kLookInterval).over) throw std::runtime_error(failure);
  }

  const Options& mOptions;
  CorvaPlayer& mPlayer;
  const int32_t mId;
  Recorder& mRecorder;
  FilmTime mStretchBegin{};  // where the start or the last seek has led
  FilmTime mPlayedBefore{};
};

std::string Watch(const Options& options, Recorder& recorder) {
  const std::unique_ptr<CorvaPlayer> player = CorvaPlayer::create();
  if (!player) return "there is no player";
  // Listening has to begin before the preparation, whose outcome the Viewer waits for.
  recorder.ListenTo(*player);
  const int32_t id = PrepareFilm(*player, options.film);
  return id < 0 ? "the player refuses it" : Viewer(options, *player, id, recorder).Watch();
}
}  // namespace

void Play(const Options& options, FILE* reports) {
  // The engine would play on without them.
  for (const std::string& file : options.film.subtitleFiles) {
    if (file.find("://") == std::string::npos && access(file.c_str(), R_OK) != 0)
      throw std::runtime_error("can't read " + file);
  }
  Recorder recorder(options, reports);
  const std::string failure = Watch(options, recorder);
  recorder.Finish();
  if (!failure.empty())
    throw std::runtime_error("can't play " + LogText(options.film.address) + ": " + failure);
}
