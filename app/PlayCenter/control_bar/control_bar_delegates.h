#pragma once

#include <QVariant>

#include <optional>

class PlayerModel;

// What the control bar asks of the playback manager.
class ControllerBarViewControllerDelegate {
 public:
  virtual void cbPausePlay() = 0;
  virtual void cbResumePlay() = 0;
  virtual void cbPlayNext(bool automatic) = 0;
  virtual void cbSeek(int seconds) = 0;
  virtual void cbVolumeChange(int volume) = 0;
  virtual void cbPlaySpeed(double speed) = 0;
  virtual void cbSwitchLang(const QString& name) = 0;
  virtual void cbSwitchResolution(const QString& quality) = 0;
  virtual void cbFullScreen() = 0;
  // An empty quality keeps the saved one.
  virtual void cbRestartPlayer(const QString& quality) = 0;
  virtual std::optional<QVariantMap> cbNextPlayParam() = 0;
  virtual PlayerModel* cbPlayerModel() = 0;
  // A cast nears the end of its trial, or with the null text the end of the video.
  virtual void cbStopWirelessTrialPaly(const QString& trialTime) = 0;

  virtual bool cbShowSubtitlesButton() = 0;
  virtual bool cbSubtitleOn() = 0;
  virtual QString cbSubtitleName() = 0;
  // During a cast, only those inside the film's own file are shown.
  virtual bool cbSubtitlesAreInFilm() = 0;
  virtual float cbSubtitleDelayTime() = 0;
  virtual void cbSubtitleSwitchDidChanged(bool on) = 0;
  virtual void cbSubtitleDelayTimeChanged(float seconds) = 0;

 protected:
  ~ControllerBarViewControllerDelegate() = default;
};

// What it asks of the view that it lies in.
class ControllerBarViewDelegate {
 public:
  virtual void showPlayeMediaList() = 0;
  virtual void showBarrage(bool on) = 0;
  virtual void showBarrageSendView() = 0;
  virtual void selectSubtitlesFilePath(const QString& fileUrl) = 0;
  // From the page that stands in place of a picture.
  virtual void playAgain() = 0;

 protected:
  ~ControllerBarViewDelegate() = default;
};

// Tells the bar of a switch. Its value is the new one, but after a failure the one from before.
struct SwitchNotice {
  enum Type { kQuality, kLanguage };

  Type switchType;
  QString qualityParam = {};
  QString oldQuality = {};     // at the end of a switch
  QString languageParam = {};  // a code
};
