/*
 * Takes one film from its file names to its end and lets the keys steer it. The constructor
 * prepares the film, and once onPrepared has been called, start plays it. The engine's calls may
 * come on other threads, so what they change in the player's state is queued to the main thread,
 * where mState decides what a key or a late call may do. A failure drops the engine and leaves a
 * message in its place.
 */
#include "app/plain_player/plain_player.h"

#include <QDir>
#include <QFileInfo>
#include <QKeyEvent>
#include <QTime>
#include <QVBoxLayout>
#include <algorithm>

#include "common/osal/saturated.h"

using namespace std::chrono_literals;

namespace {
constexpr auto kSeekStep = 10s;
constexpr double kSpeedStep = 0.25;
constexpr int kVolumeStep = 10;
constexpr auto kNoticeTime = 3s;
constexpr int kMargin = 20;

constexpr const char* kKeys =
    "Space  pause      ← →  seek      ↑ ↓  volume      [ ]  speed      S  subtitles      F  full "
    "screen";
constexpr const char* kMessageStyle =
    "color: #aaa; background: #c0000000; font-size: 17px; padding: 14px";
constexpr const char* kNoticeStyle =
    "color: white; background: #b0000000; font-size: 15px; padding: 8px 14px; border-radius: 6px";

// Needs at least one file. The first suffix that exists wins, so .ass goes before .srt, and only
// the last suffix of the film is replaced: for "a.b.mkv" it looks for "a.b.ass" first.
Film filmOf(const QStringList& files) {
  Film film{.address = files.front().toStdString(), .drawSubtitles = true};
  for (const QString& file : files.mid(1)) film.subtitleFiles.push_back(file.toStdString());
  const QFileInfo info(files.front());
  for (const char* suffix : {".ass", ".ssa", ".srt", ".vtt"}) {
    const QString beside = info.dir().filePath(info.completeBaseName() + suffix);
    if (film.subtitleFiles.empty() && QFileInfo::exists(beside))
      film.subtitleFiles.push_back(beside.toStdString());
  }
  return film;
}

// 5,025,000 ms give "1:23:45". QTime wraps at midnight, so 24 hours read "0:00:00" again.
QString clockText(FilmTime time) {
  return QTime(0, 0).addMSecs(static_cast<int>(time.count())).toString("H:mm:ss");
}
}  // namespace

PlainPlayer::PlainPlayer(const QStringList& files, QWidget* parent)
    : FilmView(parent), mName(QFileInfo(files.value(0)).fileName()) {
  setFocusPolicy(Qt::StrongFocus);
  mMessage.setTextFormat(Qt::PlainText);
  mMessage.setAlignment(Qt::AlignCenter);
  mMessage.setStyleSheet(kMessageStyle);
  (new QVBoxLayout(this))->addWidget(&mMessage, 0, Qt::AlignCenter);
  mNotice.setStyleSheet(kNoticeStyle);
  mNotice.move(kMargin, kMargin);
  mNotice.hide();
  mNoticeTimer.setSingleShot(true);
  mNoticeTimer.callOnTimeout(&mNotice, &QWidget::hide);

  if (files.isEmpty()) {
    mMessage.setText("To play a film, start Mirvo with its name:\n\n./run FILM [SUBTITLES]");
    return;
  }
  mMessage.hide();
  const Film film = filmOf(files);
  // Before the listeners are set, as onNotify uses it unchecked.
  mEnd.emplace(film);
  mPlayer = CorvaPlayer::create();
  if (mPlayer) {
    AttachTo(*mPlayer);
    mPlayer->setOnPreparedListener(this);
    mPlayer->setOnNotifyListerner(this);
    mId = PrepareFilm(*mPlayer, film);
  }
  // mId is still -1 if no player was created, so both failures end here.
  if (mId < 0) end("the player can't be set up");
}

void PlainPlayer::onPrepared(CorvaPlayer*, int32_t) {
  // Until start has run, mState stays kNoFilm and the keys do nothing to the film.
  QMetaObject::invokeMethod(this, &PlainPlayer::start, Qt::QueuedConnection);
}

void PlainPlayer::onNotify(CorvaPlayer* player, int32_t, int32_t event, int32_t what, int32_t extra,
                           Param items) {
  // An empty text is the film's regular end, any other says what failed; without a value the film
  // goes on.
  if (const auto failure = mEnd->Follow(event, what, extra, items)) {
    QMetaObject::invokeMethod(
        this, [this, failure] { end(QString::fromStdString(*failure)); }, Qt::QueuedConnection);
  }
  // Every first picture comes by here, also that of a plain start; pauseAtTarget sorts out by the
  // state which one counts.
  if (event == MEDIA_EVENT_INFO_EXTEND && what == TYPE_MSG_FIRST_FRAME_TIME)
    QMetaObject::invokeMethod(this, &PlainPlayer::pauseAtTarget, Qt::QueuedConnection);
  if (event != MEDIA_EVENT_SET_VIDEO_SIZE) return;
  if (Param shape; player->getParameter(DKeyDisplayAspectRatio, &shape) == PLAYER_OK)
    setShape({shape.getInt32(0), shape.getInt32(1)});
}

// A film that has ended goes on from there.
bool PlainPlayer::seek(FilmTime target) {
  // Leaves mState to the caller, who knows whether the film was paused, playing or at its end.
  return mPlayer->seekTo(Saturated(target.count())) == PLAYER_OK &&
         (mState != State::kEnded || play());
}

void PlainPlayer::start() {
  // A failure queued earlier may have dropped the player by now.
  if (!mPlayer) return;
  if (!play()) return end("it does not start");
  mState = State::kPlaying;
  tell(kKeys);
}

void PlainPlayer::end(const QString& failure) {
  if (failure.isEmpty()) {
    // An end that arrives after a failure must not leave kNoFilm, as the keys would then reach a
    // player that is gone.
    if (!mPlayer) return;
    enter(State::kEnded);
    return tell("The end. Space plays it again.");
  }
  mState = State::kNoFilm;
  mPlayer.reset();
  mMessage.setText(QString("“%1” can't be played:\n%2.").arg(mName, failure));
  mMessage.show();
}

// The way into and out of kSeekingPaused, since that state is muted: set directly, mState would
// leave the old volume in force. Changes between other states may do without it.
void PlainPlayer::enter(State state) {
  mState = state;
  applyVolume();
}

void PlainPlayer::keyPressEvent(QKeyEvent* event) {
  // The functions below use mPlayer unchecked, and this keeps them from running without one.
  if (mState == State::kNoFilm) return FilmView::keyPressEvent(event);
  switch (event->key()) {
    case Qt::Key_Space:
      return togglePause();
    case Qt::Key_Left:
      return seekBy(-kSeekStep);
    case Qt::Key_Right:
      return seekBy(kSeekStep);
    case Qt::Key_Up:
      return changeVolume(kVolumeStep);
    case Qt::Key_Down:
      return changeVolume(-kVolumeStep);
    case Qt::Key_BracketLeft:
      return changeSpeed(-kSpeedStep);
    case Qt::Key_BracketRight:
      return changeSpeed(kSpeedStep);
    case Qt::Key_S:
      return toggleSubtitles();
    case Qt::Key_F:
      // Flips the one bit, so a maximised window is maximised again afterwards.
      return window()->setWindowState(window()->windowState() ^ Qt::WindowFullScreen);
    default:
      return FilmView::keyPressEvent(event);
  }
}

void PlainPlayer::togglePause() {
  if (mState == State::kPlaying) {
    if (!pause()) return;
    mState = State::kPaused;
    return tell("Paused at " + clockText(FilmPosition(*mPlayer)));
  }
  // While a paused film seeks, the engine runs already, and only the state and the sound have to
  // change. An ended film starts again from 0. If the engine refuses, the state stays as it was.
  if (mState == State::kSeekingPaused || (mState == State::kEnded ? seek(0s) : play()))
    enter(State::kPlaying);
  mNotice.hide();
}

void PlainPlayer::seekBy(std::chrono::seconds step) {
  const FilmTime duration = FilmDuration(*mPlayer);
  // From the end of a film of 1:30:00, a step back leads to 1:29:50, whatever position the engine
  // reports there.
  const FilmTime from = mState == State::kEnded ? duration : FilmPosition(*mPlayer);
  const FilmTime target = std::max(from + step, 0ms);
  // A step back at 0:04 goes to 0, but a step forward that would reach the end is ignored. With a
  // duration of 0 no target passes.
  if (target >= duration || !seek(target)) return;
  if (mState == State::kEnded) mState = State::kPlaying;
  if (mState == State::kPaused) {
    // Muted before it runs, so that nothing is heard on the way to the picture.
    enter(State::kSeekingPaused);
    if (!play()) enter(State::kPaused);
  }
  tell(clockText(target) + " / " + clockText(duration));
}

void PlainPlayer::pauseAtTarget() {
  // With several seeks in a row, the picture of an earlier one may arrive while the next is under
  // way; the pause then waits for a later picture.
  if (mState != State::kSeekingPaused || mPlayer->isSeeking()) return;
  // If it can't be paused the film is running, so it counts as playing and gets its sound back.
  enter(pause() ? State::kPaused : State::kPlaying);
}

void PlainPlayer::changeSpeed(double step) {
  // Steps of 0.25 are exact in a double, so going up and down again returns to exactly 1.
  mSpeed = std::clamp(mSpeed + step, 0.5, 2.0);
  SetFilmSpeed(*mPlayer, mSpeed);
  tell(QString("Speed %1×").arg(mSpeed));
}

void PlainPlayer::changeVolume(int step) {
  mVolumePercent = std::clamp(mVolumePercent + step, 0, 100);
  applyVolume();
  tell(QString("Volume %1 %").arg(mVolumePercent));
}

void PlainPlayer::applyVolume() {
  // A volume changed during the muted seek is kept in mVolumePercent and heard once enter leaves
  // that state.
  const bool muted = mState == State::kSeekingPaused;
  SetFilmVolume(*mPlayer, muted ? 0 : static_cast<float>(mVolumePercent) / 100);
}

void PlainPlayer::toggleSubtitles() {
  mbSubtitles = !mbSubtitles;
  ShowFilmSubtitles(*mPlayer, mbSubtitles);
  tell(mbSubtitles ? "Subtitles on" : "Subtitles off");
}

void PlainPlayer::tell(const QString& text) {
  mNotice.setText(text);
  mNotice.adjustSize();
  mNotice.show();
  // Starting a running timer begins its time anew, so a new text gets its full three seconds.
  mNoticeTimer.start(kNoticeTime);
}
