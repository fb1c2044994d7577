#pragma once

#include <QLabel>
#include <QTimer>

#include "app/plain_player/film_view.h"
#include "player/corvaplayer/film/film.h"

// Plays one film, and is worked with a few keys. It stands in for the play window.
class PlainPlayer final : public FilmView,
                          private FilmWindow,
                          private corvaplayer::OnPreparedListener,
                          private corvaplayer::OnNotifyListener {
 public:
  // The film, then its subtitle files; without these, one that lies beside it is taken. Without a
  // film it only tells how to name one.
  explicit PlainPlayer(const QStringList& files, QWidget* parent = nullptr);

 private:
  void onPrepared(CorvaPlayer*, int32_t) override;
  void onNotify(CorvaPlayer* player, int32_t, int32_t event, int32_t what, int32_t extra,
                Param items) override;
  void OnPicture(const FrameDescriptor& picture) override { showPicture(picture); }
  void OnOverlay(OverlayPicture& overlay) override { showOverlay(overlay); }

  void start();
  void end(const QString& failure);
  void keyPressEvent(QKeyEvent* event) override;
  bool play() { return mPlayer->start(mId) == PLAYER_OK; }
  bool pause() { return mPlayer->pause(mId) == PLAYER_OK; }
  bool seek(FilmTime target);
  void togglePause();
  void seekBy(std::chrono::seconds step);
  void pauseAtTarget();
  void changeSpeed(double step);
  void changeVolume(int step);
  void applyVolume();
  void toggleSubtitles();
  // For a few seconds, in a corner.
  void tell(const QString& text);

  // Only a running engine brings the picture of a seek: for that long, a paused film runs muted.
  enum class State { kNoFilm, kPlaying, kPaused, kSeekingPaused, kEnded };
  void enter(State state);

  const QString mName;
  QLabel mMessage{this};
  QLabel mNotice{this};
  QTimer mNoticeTimer;
  State mState = State::kNoFilm;
  double mSpeed = 1;
  int mVolumePercent = 100;
  bool mbSubtitles = true;
  int32_t mId = -1;
  std::optional<FilmEnd> mEnd;           // the notify thread's
  std::unique_ptr<CorvaPlayer> mPlayer;  // the last member: it calls until it is gone
};
