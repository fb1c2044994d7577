#pragma once

#include <QPointer>
#include <QTimer>

#include <functional>

#include "app/ComponentCenter/controls/views.h"

class MVImageButton;
class MVTextField;
class NUVButton;

// Chooses a film's subtitles, switches them, and moves them in time. Set the state before it is
// shown.
class NUVSubtitlesViewController : public MVView {
 public:
  explicit NUVSubtitlesViewController(QWidget* parent = nullptr);

  void addSubtitles();
  void chooseOffered();
  void switchDidClick();
  void minorDelayTime() { moveDelay(-1); }
  void plusDelayTime() { moveDelay(1); }

  QPointer<QWidget> sheetWindow;
  QString filmFolder;  // where the choice of a file begins
  bool subtitleOn = false;
  float delayTime = 0;  // seconds
  QString subtitleName;
  QList<std::pair<QString, QString>> offered;  // names and addresses; none: a file is chosen
  bool takesFiles = false;                     // besides those that are offered
  std::function<void(const QString& fileUrl)> subtitlesChangedClosure;
  std::function<void(bool on)> subtitlesSwitchChanged;
  // Once for a run of clicks.
  std::function<void(float seconds)> subtitlesDelayTimeChanged;

 protected:
  void showEvent(QShowEvent* event) override;

 private:
  NUVButton* makeDelayButton(const QString& title, void (NUVSubtitlesViewController::*action)());
  void placeSubviews();
  void updateUI();
  void updateDelayTimeUI();
  void moveDelay(int steps);
  void timerAction();

  MVTextField* const mSubtitlesIndicateLabel;
  MVImageButton* const mAddSubtitlesButton;
  MVTextField* const mSubtitleTextLabel;
  MVTextField* const mSubtitleStatusLabel;
  MVImageButton* const mSubtitlesSwitch;
  MVTextField* const mDelayTimeLabel;
  NUVButton* const mDelayMinorsButton;
  MVTextField* const mDelayTextField;
  NUVButton* const mDelayPlusButton;
  QTimer mLongPressTimer;
};
