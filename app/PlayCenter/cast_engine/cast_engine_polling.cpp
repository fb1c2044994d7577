// Asking the renderer how the cast goes, and the events that its answers become.

#include <cmath>

#include "app/PlayCenter/cast_engine/cast_engine.h"

namespace {

// Renderers say STOPPED while they load, and some again soon after they began. So many answers
// are forgiven, and after the first PLAYING only for so long.
constexpr int kStoppedAnswersForgiven = 10;
constexpr std::chrono::seconds kSettlingTime{20};

// Each request to a renderer that hangs takes one of the few threads for half a minute. Asked every
// second all the same, it would soon hold up what the viewer asks of another renderer.
constexpr std::chrono::seconds kPatience{10};

constexpr double kLongestStartNotSought = 10'000;  // milliseconds
constexpr double kEndMargin = 5;                   // seconds

}  // namespace

void MXCoreMultiScreevIzudirInternal::p_keepConnect() {
  if (state == kPlaying && mayAsk(mPositionQuestion)) {
    player->getCurrentPosition(
        asking<int64_t>(mPositionQuestion, [this](int64_t time) { positionAnswered(time); }),
        nullptr);
  }
  if (mayAsk(mStateQuestion)) {
    player->getTransportState(
        asking<QString>(mStateQuestion,
                        [this](const QString& answer) { transportStateAnswered(answer); }),
        nullptr);
  }
  if (now() - lastGetStateTime <= projAliveTime) return;
  positionTimer.stop();
  sendError(MXCoreWirelessPlayerDelegate::kRendererSilent);
  notifyProjAliveTimeout();
}

bool MXCoreMultiScreevIzudirInternal::mayAsk(const Question& question) const {
  return question.request.expired() || now() - question.askedAt >= kPatience;
}

void MXCoreMultiScreevIzudirInternal::positionAnswered(int64_t milliseconds) {
  if (state == kStopped) return;
  if (milliseconds > 0 && !isOldPosition(milliseconds)) {
    if (std::exchange(isNeedNotifyPlayingSuc, false)) notifyProjSucc();
    position = static_cast<double>(milliseconds) / 1000;
    repeatDroppedStartSeek();
    firstSignOfPlay("PROG");
  }
  lastGetStateTime = now();
  if (delegateAnswers(Message::UpdatePosition)) {
    delegate->wirelessPlayerUpdatePosition(this, position);
  }
}

// Until it plays the new video, a renderer may go on telling where the one before ended. That would
// end the new one at once, so its position counts only once it has moved.
bool MXCoreMultiScreevIzudirInternal::isOldPosition(int64_t milliseconds) {
  if (!mOldPosition) mOldPosition = milliseconds;
  if (milliseconds != mOldPosition) mMayTellOldPosition = false;
  return mMayTellOldPosition;
}

void MXCoreMultiScreevIzudirInternal::transportStateAnswered(const QString& transportState) {
  lastGetStateTime = now();
  if (transportState == "STOPPED") return stoppedAnswered();
  mStoppedCount = 0;
  if (transportState == "PLAYING") playingAnswered();
  if (transportState == "PAUSED_PLAYBACK") wirelessPlayerPauseEvent();
}

void MXCoreMultiScreevIzudirInternal::playingAnswered() {
  if (!std::exchange(isEverGetPlayingState, true)) firstPlayingStateTime = now();
  wirelessPlayerPlayEvent();
  if (std::exchange(isNeedNotifySuccPlay, false)) notifyProjSuccPlay();
  if (isNeedNotifyTPPlaySuc) {
    firstSignOfPlay("STAT");
    mIsStartSeekInDoubt = !isLivePlaying;
  }
}

// Some renderers say PLAYING before they have opened the stream, and drop a seek until they have.
void MXCoreMultiScreevIzudirInternal::repeatDroppedStartSeek() {
  if (!std::exchange(mIsStartSeekInDoubt, false)) return;
  if (startPlayPosition - position * 1000 > kLongestStartNotSought)
    seekTo(startPlayPosition / 1000);
}

void MXCoreMultiScreevIzudirInternal::stoppedAnswered() {
  const bool hasPlayed = isEverGetPlayingState && state != kStopped;
  const bool hasSettled = hasPlayed && now() - firstPlayingStateTime > kSettlingTime;
  if (mStoppedCount++ < kStoppedAnswersForgiven && !hasSettled) return;
  mStoppedCount = 1;
  if (hasPlayed) return wirelessPlayerStopEvent();
  positionTimer.stop();
  if (state != kStopped) sendError(MXCoreWirelessPlayerDelegate::kStoppedEarly);
}

// A renderer can seek only once it plays.
void MXCoreMultiScreevIzudirInternal::firstSignOfPlay(const QString& reason) {
  if (!std::exchange(isNeedNotifyTPPlaySuc, false)) return;
  notifyProjSuccEx(reason);
  if (!isLivePlaying && startPlayPosition > kLongestStartNotSought)
    seekTo(startPlayPosition / 1000);
  cancelTryNotifyProjSuccTimeout();
}

void MXCoreMultiScreevIzudirInternal::wirelessPlayerPlayEvent() {
  if (state == kPlaying || !delegateAnswers(Message::ContinuePlay)) return;
  state = kPlaying;
  delegate->wirelessPlayerContinuePlay(this);
}

void MXCoreMultiScreevIzudirInternal::wirelessPlayerPauseEvent() {
  if (state == kPaused || !delegateAnswers(Message::PausePlay)) return;
  state = kPaused;  // first: the playback manager believes the event only while isPausing()
  delegate->wirelessPlayerPausePlay(this);
}

void MXCoreMultiScreevIzudirInternal::wirelessPlayerStopEvent() {
  positionTimer.stop();
  if (std::exchange(state, kStopped) == kStopped) return;
  const bool isAtEnd =
      !lastProjVid.isEmpty() && std::round(position) >= std::round(total) - kEndMargin;
  const bool isLive = projPage == "liveplayer";
  if (isAtEnd && isLive) position = 0;
  if (!isAtEnd || isLive) return sendError(MXCoreWirelessPlayerDelegate::kStoppedEarly);
  if (delegateAnswers(Message::EndPlay)) delegate->wirelessPlayerEndPlay(this);
}

void MXCoreMultiScreevIzudirInternal::p_sendWirelessPlayerErrorEvent() {
  positionTimer.stop();
  airPlaying = false;
  sendError(MXCoreWirelessPlayerDelegate::kNetworkChanged);
}
