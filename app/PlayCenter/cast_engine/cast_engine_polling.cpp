// Asking the renderer how the cast goes, and the events that its answers become.

#include <QNetworkInterface>
#include <QUrl>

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

// Some renderers answer a command before they obey, and tell the state before for so long.
constexpr std::chrono::seconds kObeyingTime{2};

// Without a position for so long, a renderer that plays may be playing something else.
constexpr std::chrono::seconds kPositionMissed{5};

constexpr double kLongestStartNotSought = 10'000;  // milliseconds
constexpr double kEndMargin = 5;                   // seconds

}  // namespace

void MXCoreMultiScreevIzudirInternal::p_keepConnect() {
  if (hasMovedAway()) return p_sendWirelessPlayerErrorEvent();
  if (mCast.state == kPlaying && mayAsk(mCast.positionQuestion)) {
    player->getCurrentPosition(
        asking<int64_t>(mCast.positionQuestion, [this](int64_t time) { positionAnswered(time); }),
        nullptr);
  }
  if (mCast.state != kPlaying && mCast.lastPositionTime) mCast.lastPositionTime = now();
  if (mayAsk(mCast.stateQuestion) && !isObeying()) {
    const auto answered = [this, askedAt = now()](const QString& state) {
      if (askedAt > mCast.command.askedAt) transportStateAnswered(state);
    };
    player->getTransportState(asking<QString>(mCast.stateQuestion, answered), nullptr);
  }
  // Some renderers never say that a video has ended, and would be asked for ever.
  const bool isOver = !delegate && mCast.total > 0 && mCast.position >= mCast.total - kEndMargin;
  if (!isOver) mCast.lastTimeUnderWay = now();
  if (now() - mCast.lastTimeUnderWay > kSettlingTime) {
    player->offerHttpFile({});
    return wirelessPlayerStopEvent();
  }

  if (now() - mCast.lastGetStateTime <= mCast.projAliveTime) return;
  positionTimer.stop();
  sendError(MXCoreWirelessPlayerDelegate::kRendererSilent);
  notifyProjAliveTimeout();
}

// The renderer fetches a film from an address that this machine no longer has. It may say for good
// that it plays.
bool MXCoreMultiScreevIzudirInternal::hasMovedAway() const {
  return isFromHere(curPlayingUrl) &&
         !QNetworkInterface::allAddresses().contains(QHostAddress(QUrl(curPlayingUrl).host()));
}

bool MXCoreMultiScreevIzudirInternal::mayAsk(const Question& question) const {
  return question.request.expired() || now() - question.askedAt >= kPatience;
}

bool MXCoreMultiScreevIzudirInternal::isObeying() const {
  return !mayAsk(mCast.command) || now() - mCast.command.askedAt < kObeyingTime;
}

void MXCoreMultiScreevIzudirInternal::positionAnswered(int64_t milliseconds) {
  if (mCast.state == kStopped) return;
  if (milliseconds > 0 && !isOldPosition(milliseconds)) {
    if (!std::exchange(mCast.lastPositionTime, now())) askAddress();
    if (std::exchange(isNeedNotifyPlayingSuc, false)) notifyProjSucc();
    mCast.position = static_cast<double>(milliseconds) / 1000;
    repeatDroppedStartSeek();
    firstSignOfPlay("PROG");
  }
  mCast.lastGetStateTime = now();
  if (delegateAnswers(Message::UpdatePosition)) {
    delegate->wirelessPlayerUpdatePosition(this, mCast.position);
  }
}

// Until it plays the new video, a renderer may go on telling where the one before ended. That would
// end the new one at once, so its position counts only once it has moved.
bool MXCoreMultiScreevIzudirInternal::isOldPosition(int64_t milliseconds) {
  if (!mCast.oldPosition) mCast.oldPosition = milliseconds;
  if (milliseconds != mCast.oldPosition) mCast.mayTellOldPosition = false;
  return mCast.mayTellOldPosition;
}

void MXCoreMultiScreevIzudirInternal::transportStateAnswered(const QString& transportState) {
  mCast.lastGetStateTime = now();
  // Said by a renderer that was switched off and on, but also before one has opened the address.
  const bool hasLostMedia = isEverGetPlayingState && transportState == "NO_MEDIA_PRESENT";
  if (transportState == "STOPPED" || hasLostMedia) return stoppedAnswered();
  mCast.stoppedCount = 0;
  if (transportState == "PLAYING") playingAnswered();
  if (transportState == "PAUSED_PLAYBACK") wirelessPlayerPauseEvent();
}

void MXCoreMultiScreevIzudirInternal::playingAnswered() {
  if (!std::exchange(isEverGetPlayingState, true)) mCast.firstPlayingStateTime = now();
  wirelessPlayerPlayEvent();
  if (std::exchange(isNeedNotifySuccPlay, false)) notifyProjSuccPlay();
  if (isNeedNotifyTPPlaySuc) {
    firstSignOfPlay("STAT");
    mCast.isStartSeekInDoubt = !isLivePlaying;
  }
  // The control point keeps back the position of any other video.
  const bool isPositionMissing =
      mCast.lastPositionTime && now() - *mCast.lastPositionTime > kPositionMissed;
  if (isPositionMissing && mayAsk(mCast.addressQuestion)) askAddress();
}

void MXCoreMultiScreevIzudirInternal::askAddress() {
  player->getCurrentURI(
      asking<QString>(mCast.addressQuestion, [this](const QString& url) { addressAnswered(url); }),
      nullptr);
}

void MXCoreMultiScreevIzudirInternal::addressAnswered(const QString& url) {
  if (mCast.state == kStopped || !url.startsWith("http")) return;
  if (mCast.toldAddress.isEmpty()) mCast.toldAddress = url;
  if (url == mCast.toldAddress || url == curPlayingUrl) return;

  // Somebody else casts to the renderer by now. What it plays is not ours to stop.
  mMayRendererPlay = false;
  player->offerHttpFile({});
  positionTimer.stop();
  mCast.state = kStopped;
  sendError(MXCoreWirelessPlayerDelegate::kStoppedEarly);
}

// Some renderers say PLAYING before they have opened the stream, and drop a seek until they have.
void MXCoreMultiScreevIzudirInternal::repeatDroppedStartSeek() {
  if (!std::exchange(mCast.isStartSeekInDoubt, false)) return;
  if (mCast.startPlayPosition - mCast.position * 1000 > kLongestStartNotSought)
    seekTo(mCast.startPlayPosition / 1000);
}

void MXCoreMultiScreevIzudirInternal::stoppedAnswered() {
  const bool hasPlayed = isEverGetPlayingState && mCast.state != kStopped;
  const bool hasSettled = hasPlayed && now() - mCast.firstPlayingStateTime > kSettlingTime;
  if (mCast.stoppedCount++ < kStoppedAnswersForgiven && !hasSettled) return;
  mCast.stoppedCount = 1;
  mMayRendererPlay = false;
  player->offerHttpFile({});
  if (hasPlayed) return wirelessPlayerStopEvent();
  positionTimer.stop();
  if (mCast.state != kStopped) sendError(MXCoreWirelessPlayerDelegate::kStoppedEarly);
}

// A renderer can seek only once it plays.
void MXCoreMultiScreevIzudirInternal::firstSignOfPlay(const QString& reason) {
  if (!std::exchange(isNeedNotifyTPPlaySuc, false)) return;
  notifyProjSuccEx(reason);
  if (!isLivePlaying && mCast.startPlayPosition > kLongestStartNotSought)
    seekTo(mCast.startPlayPosition / 1000);
  cancelTryNotifyProjSuccTimeout();
}

void MXCoreMultiScreevIzudirInternal::wirelessPlayerPlayEvent() {
  if (mCast.state == kPlaying || !delegateAnswers(Message::ContinuePlay)) return;
  mCast.state = kPlaying;
  delegate->wirelessPlayerContinuePlay(this);
}

void MXCoreMultiScreevIzudirInternal::wirelessPlayerPauseEvent() {
  if (mCast.state == kPaused || !delegateAnswers(Message::PausePlay)) return;
  mCast.state = kPaused;  // first: the playback manager believes the event only while isPausing()
  delegate->wirelessPlayerPausePlay(this);
}

void MXCoreMultiScreevIzudirInternal::wirelessPlayerStopEvent() {
  positionTimer.stop();
  if (std::exchange(mCast.state, kStopped) == kStopped) return;
  mCast.airPlaying = false;
  const bool isAtEnd =
      mCast.total > 0 && std::round(mCast.position) >= std::round(mCast.total) - kEndMargin;
  const bool isLive = projPage == "liveplayer";
  if (isAtEnd) mCast.position = isLive ? 0 : mCast.total;
  if (!isAtEnd || isLive) return sendError(MXCoreWirelessPlayerDelegate::kStoppedEarly);
  if (delegateAnswers(Message::EndPlay)) delegate->wirelessPlayerEndPlay(this);
}

void MXCoreMultiScreevIzudirInternal::p_sendWirelessPlayerErrorEvent() {
  positionTimer.stop();
  sendError(MXCoreWirelessPlayerDelegate::kNetworkChanged);
}
