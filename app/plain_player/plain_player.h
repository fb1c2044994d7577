#pragma once

#include <QLabel>
#include <QTimer>

#include "app/plain_player/film_view.h"
#include "media/modules/playback/film_player.h"

// Plays one film, and is worked with a few keys. It stands in for the play window.
class PlainPlayer final : public FilmView, private FilmListener {
 public:
  // The film, then its subtitle files; without these, one that lies beside it is taken. Without a
  // film it only tells how to name one.
  explicit PlainPlayer(const QStringList& files, QWidget* parent = nullptr);

 private:
  void OnPrepared() override;
  void OnEnd(const std::string& failure) override;
  void OnReport(const SMsg& report) override;
  void OnPicture(const FrameDescriptor& picture, FilmTime) override { showPicture(picture); }
  void OnOverlay(OverlayPicture& overlay) override { showOverlay(overlay); }

  void start();
  void end(const QString& failure);
  void keyPressEvent(QKeyEvent* event) override;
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
  std::unique_ptr<FilmPlayer> mPlayer;  // the last member: it calls until it is gone
};
