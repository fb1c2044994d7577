#pragma once

#include <QPointer>
#include <QTimer>

#include "app/ComponentCenter/containers/popover.h"
#include "app/PlayCenter/control_bar/control_bar_delegates.h"
#include "app/PlayCenter/control_bar/progress_view.h"
#include "app/PlayCenter/models/media_info_model.h"
#include "app/PlayCenter/models/play_request.h"
#include "app/PlayCenter/popovers/list_popovers.h"
#include "app/PlayCenter/popovers/volume_view.h"

class PlayBuyVipNotiView;
class PlayMessageView;
class QPropertyAnimation;

// The controls along the bottom of the play window. The playback manager tells it what is playing,
// and it tells its delegates what the viewer does. Its hover time, volume slider and messages lie
// above it, as children of `containerView`. Times are seconds.
class ControllerBarViewController : public ControllerBarView,
                                    public MVProgressViewDelegate,
                                    public NUVPopoverDelegate,
                                    public NUVPlaySpeedViewControllerDelegate,
                                    public NUVPlayerLangViewControllerDelegate,
                                    public MediaResoltionViewControllerDelegate,
                                    public VolumeViewControllerDelegate {
 public:
  static constexpr int kHeight = 50;

  // The container becomes its parent, and must have a kit::PinLayout.
  explicit ControllerBarViewController(QWidget* container);

  // Before each video. The speed and the casting mode stay.
  void resetController(PlayType playType);
  // Until the next video or a cast there is nothing to seek in, and the play button plays again.
  void showIdle(bool canPlayAgain);
  void updateState(PlayState state);
  void updateTime(double time);
  // A renderer ends a film some seconds after the last time that it has told.
  void moveToEnd() { mVideo.currentTime = std::max(mVideo.currentTime, mVideo.duration); }
  void updateDuration(double duration);
  void updateTrialTime(double time) { mVideo.trialTime = time; }
  void updateCacheTime(double fraction) { progressView->setCacheDoubleValue(fraction); }
  void updateVolume(int volume);
  // The video has bullet comments.
  void updateBarrageSetting();
  void updateCurrentLang(const QString& name);
  void updateCurrentQuality(const QString& param);
  void updateLangArrary(const QStringList& names);
  void updateQualityDic(const QualityDic& qualities) { mVideo.qualityParamDic = qualities; }
  void updateLangCodeDic(const LangCodeDic& codes) { mVideo.langCodeDic = codes; }
  void loadSingleVideo();
  void wirelessModel(bool casting);
  void switchStart(const SwitchNotice& notice);
  void switchEnd(const SwitchNotice& notice);
  void switchFailed(const SwitchNotice& notice);
  // Saves the quality of a switch that is under way, for the next video.
  void keepPendingQuality() const;

  PlayState playState() const { return mVideo.playState; }
  double currentTime() const { return mVideo.currentTime; }
  // A place on the bar was chosen, and is soon told as a time by the present length.
  bool isSeeking() const;
  double currentPlaySpeed() const { return mCurrentPlaySpeed; }  // 0 until one is chosen

  // Also closes the popovers, except that of the subtitles.
  void hideControllerBar();
  // Whether the viewer is at a popover or the volume slider.
  bool holdsPointer() const;
  // False when none was open.
  bool closePopovers();
  // Tab and Return in the one that is open.
  bool handlePopoverKey(int key);
  // Places the controls, and hides those that have no room.
  void updateUILayer();
  void showVolumeSlider();
  void closeVolumeSlider();
  // Shows the time at once, and seeks when no further call follows.
  void seekToPoint(double time);
  void windowEnterFullScreen();
  void windowExitFullScreen();

  void playBtnClick();
  void nextBtnClick();
  void barrageBtnClick();
  void barrageSendBtnClick();
  void playSpeedBtnClick();
  void langBtnClick();
  void resolutionBtnClick();
  void listBtnClick();
  void voiceBtnClick();
  void fullScreenBtnClick();
  void openSubtitles();

  void progressSeekToDouble(double fraction) override;
  void nuvpopoverDidShow(NUVPopover* popover) override { selectButtonOf(popover, true); }
  void nuvpopoverDidDisappear(NUVPopover* popover) override { selectButtonOf(popover, false); }
  void speedViewControllerDidSelected(NUVPlaySpeedViewController* sender, int index,
                                      const QString& title) override;
  void playerLangViewControllerDidSelected(int row, const QString& lang) override;
  bool mediaResolutionDidSelected(int row, const QString& quality) override;
  void changeVolume(int volume) override;
  void volumnViewControllerLocationInWindow(VolumeViewController* sender,
                                            const QPoint& location) override;

  kit::Weak<ControllerBarViewControllerDelegate> playControllerDelegate;
  kit::Weak<ControllerBarViewDelegate> viewControllerDelegate;
  QWidget* const containerView;

  MVProgressView* const progressView;
  MVImageButton* const playBtn;
  MVImageButton* const nextBtn;
  MVTextField* const currentTimeLabel;
  MVTextField* const durationTimeLabel;
  MVImageButton* const playSpeedButton;
  MVImageButton* const barrageButton;
  MVImageButton* const barrageSendButton;
  MVImageButton* const langButton;
  MVImageButton* const resolutionButton;
  MVImageButton* const listButton;
  MVImageButton* const subtitlesButton;
  MVImageButton* const volumeButton;
  MVImageButton* const fullScreenButton;
  MVTextField* const hintTime;
  PlayMessageView* const playMessageView;

 protected:
  bool event(QEvent* event) override;

 private:
  // What is forgotten with each video. "have": the video offers it, whether or not there is room.
  struct Video {
    QStringList langArrary;
    QualityDic qualityParamDic;
    LangCodeDic langCodeDic;
    QString curQualityParam;
    QString currentLang;
    bool haveLangBtn = false;
    bool haveResolutionBtn = false;
    bool haveBarrageBtn = false;
    bool haveListBtn = false;
    double duration = 0;
    double trialTime = 0;  // 0 for none
    double currentTime = 0;
    PlayState playState = PlayState::Stopped;
    bool isSwitch = false;
    QString pendingQuality;  // of that switch
    bool isIdle = false;
  };

  // control_bar.cpp
  void loadUI();
  void placeControls();
  void showVolumeImage(int volume);
  void showBarrageState();
  bool endsCast(double time);
  void updateHintTimeWithEvent(const QMouseEvent& event);
  double calculateHintTime(const QMouseEvent& event) const;
  void setHintShown(bool shown);
  void logoutAction();

  // control_bar_actions.cpp
  bool refusesWhileCasting(const QString& message);
  NUVPopover* popoverOf(MVImageButton* button);
  void showPopover(MVImageButton* button, std::unique_ptr<QWidget> content);
  void closePopover(MVImageButton* button);
  void selectButtonOf(NUVPopover* popover, bool selected);
  void layoutNextTipPopover();
  void applyQuality(const QString& quality);
  void checkMembership(const QString& quality);
  void showMembershipNotice();
  bool isVolumeShown() const { return mVolumeVC && !mVolumeVC->isHidden(); }
  void closeVolumeUnlessAt(const QPoint& pointer);

  // control_bar_messages.cpp
  void placeAboveBar(QWidget* view);
  void showMessage(const QString& text, int milliseconds);
  void showBusyMessage();
  void setEmphasis(const QString& text, const QColor& color);
  QString qualityEndMessage(const SwitchNotice& notice);
  void showHdrBadge();

  Video mVideo;
  int mCurrentPlaySpeedIndex = NUVPlaySpeedViewController::kNormalSpeedIndex;
  double mCurrentPlaySpeed = 0;
  bool mWirelessMode = false;
  QString mSwitchingQuality;  // the last one chosen

  QHash<MVImageButton*, NUVPopover*> mPopovers;  // each made on first use
  // A switch may end while its list is open.
  QPointer<NUVPlayerLangViewController> mLanguages;
  QPointer<MediaResolutionViewController> mQualities;
  QPointer<VolumeViewController> mVolumeVC;
  PlayBuyVipNotiView* const mBuyNoti;
  QPropertyAnimation* mHintFade = nullptr;
  QTimer mQualityTimer;  // takes the message away, and ends a switch that never did
};
