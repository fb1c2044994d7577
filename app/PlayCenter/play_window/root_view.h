#pragma once

#include <QPointer>
#include <QTimer>

#include <memory>
#include <optional>

#include "app/ComponentCenter/controls/keyboard_walk.h"
#include "app/PlayCenter/barrage_player/send_view.h"
#include "app/PlayCenter/cast_player/device_list_delegates.h"
#include "app/PlayCenter/control_bar/control_bar_delegates.h"
#include "app/PlayCenter/models/play_request.h"
#include "app/PlayCenter/play_window/title_bar.h"
#include "app/PlayCenter/views/player_window.h"
#include "app/kit/quick_presses.h"

class ControllerBarViewController;
class LoadingView;
class MVBarrageManager;
class MediaErrorViewController;
class MediaStartViewController;
class MultiScreenDeviceListView;
class NUVImageMaskView;
class PlayerMediaListViewController;
class ReportVideoViewController;
struct OPError;

namespace kit {
class EventMonitor;
class PinLayout;
}  // namespace kit

// What the play window asks of the playback manager.
class RootLayerViewControllerDelegate {
 public:
  virtual void rlStopPlay() = 0;
  virtual void rlResumePlay() = 0;
  virtual void rlPausePlay() = 0;
  virtual void rlSeek(int seconds) = 0;
  virtual void rlVolumeChange(int volume) = 0;
  virtual void rlFullScreen() = 0;
  virtual QVariantMap rlReportVideoParam() = 0;
  // The null text when the video has no address.
  virtual QString rlShareVideoParam() = 0;
  virtual void rlUpdateViewSize() = 0;
  // So much of the picture lies under the controls, from its lower edge.
  virtual void rlCoveredHeightChanged(int height) = 0;
  // A plain path, or an encoded "file://" address.
  virtual void rlDidSelectedSubtitlePath(const QString& path) = 0;
  virtual void rlProjCurrentVideo(const QVariantMap& deviceInfo) = 0;
  virtual QString currentVid() = 0;

 protected:
  ~RootLayerViewControllerDelegate() = default;
};

// The content of the play window. From the bottom: the video, the cover of music, the error page,
// the control bar, the start page, the comments, the title bar, and whatever is shown last. Times
// are seconds.
class RootLayerViewController : public QWidget,
                                public TitleViewViewDelegate,
                                public ControllerBarViewDelegate,
                                public BarrageSendViewDelegate,
                                public MultiScreenDeviceListDelegate,
                                public PlayerWindowDragDelegate {
 public:
  explicit RootLayerViewController(QWidget* parent = nullptr);
  ~RootLayerViewController() override;

  // The view stays its engine's: it is only placed here, and taken out again.
  void setupPlayView(QWidget* view);
  void unSetupPlayView();

  void showStartPlayView();
  void resetController();
  // In place of the pictures that music lacks, until the next play.
  void showCover(const QPixmap& cover);
  // The first picture has come.
  void startPlay();
  void stopPlay();
  void updateTime(double time);
  void updateDuration(double duration) { mDuration = duration; }
  void updateState(PlayState state);
  void updateBufferState(bool buffering);
  void showSwitchLangView();
  void showErrorPage(const OPError& error, const QString& vid);
  void wirelessModel(bool casting);
  void showControlViews();

  PlayState controlBarPlayState() const;
  TitleViewController* playerTitleViewController() const { return mTitleVC; }
  ControllerBarViewController* playerControllerBarController() const { return mControllerBarVC; }
  PlayerMediaListViewController* playerMediaListController() const { return mPlayerMediaListVC; }
  MediaErrorViewController* playerErrorViewController() const { return mPlayErrorVC; }

  // Each video gets a comment manager of its own, when its comments are first switched on.
  void showBarrageView(bool on);
  // Shows or hides the send bar.
  void barrageSendView();
  bool isDisplayDM() const;
  bool isBSendViewShow() const { return mBsVC && !mBsVC->isHidden(); }
  void BSHide(bool hide);
  void BSEnter();
  void sendBarrage(const QString& text, qint64 pos, qint64 color) override;

  void titleViewTvVideo() override;
  bool titleViewTvViewShow() override;
  bool multiScreenDeviceSelected(const std::optional<QVariantMap>& deviceInfo) override;
  void showPlayeMediaList() override;
  void showBarrage(bool on) override { showBarrageView(on); }
  void showBarrageSendView() override { barrageSendView(); }
  void selectSubtitlesFilePath(const QString& fileUrl) override;
  void playAgain() override;
  void playerWindowDidDragFileWithPath(PlayerWindow* window, const QString& path) override;
  void playerWindowDidDragVideoWithPath(PlayerWindow* window, const QString& path) override;

  kit::Weak<RootLayerViewControllerDelegate> delegate;

 protected:
  bool eventFilter(QObject* object, QEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseDoubleClickEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void leaveEvent(QEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;

 private:
  // A swipe keeps the direction that it began in: sideways it seeks, upright it sets the volume.
  struct Gesture {
    enum Direction { kNone = -1, kHorizontal = 0, kVertical = 1 };
    Direction scrollDirection = kNone;
    bool trackPadShouldEnabled = false;  // it has passed its threshold
    double tempPlayTime = 0;
    int tempVolume = 0;
  };

  // root_view.cpp
  void loadUI();
  void addListener();
  // Keeps subtitles above what lies over the film's lower edge.
  void tellCoveredHeight();
  // The list is translucent, so that the bars and the comments would shine through it.
  void leaveRoomForList();
  void startLoading();
  void endLoading();
  void shareVideo();
  void reportVideo();

  // root_view_barrage.cpp
  void createBarrage();
  void setupBarrage();
  void updateDmRowNum();
  void setupBarrageSendView();
  void clearBarrage();
  void displayBarrageAtSecond(double second);
  void followPlayState(PlayState state);
  void barragePause(bool pause) { pause ? pauseDM() : resumeDM(); }
  void pauseDM();
  void resumeDM();
  void enableControlDM();
  void disableControlDM();

  // root_view_casting.cpp
  void centreDeviceList();
  void dropDeviceList();
  void showCastingOverlay();

  // root_view_input.cpp
  void setUpInput();
  bool monitor(QEvent& event);
  void mouseMoved(const QPoint& position);
  void refreshAutoHideTimer() { mAutoHideTimer.start(); }
  void tryToHide();
  void hideControlViews();
  bool leftMouseDown(const QPoint& position);
  bool isBackground(const QPoint& position) const;
  void dragWindow(const QMouseEvent& event);
  void mouseClick(int count);
  void togglePlay();
  bool keyDown(const QKeyEvent& event);
  bool walkByKey(const QKeyEvent& event);
  bool handlePopoverKey(int key);
  bool escape();
  void seekByKey(int step);
  void changeVolumeByKey(int step);
  void gestureBegan(const QPointF& delta);
  void gestureChanged(const QPointF& delta);
  void applyGesture();
  void gestureEnded();
  void showTimeLabel(double time, double totalDuration);
  void setTimeLabelText(double time, double totalDuration);
  void hideTimeLabel();

  kit::PinLayout* const mPins;
  NUVImageMaskView* const mCover;
  BarShade* const mTitleShade;
  BarShade* const mControlShade;
  MediaErrorViewController* const mPlayErrorVC;
  ControllerBarViewController* const mControllerBarVC;
  MediaStartViewController* const mPlayStartVC;
  TitleViewController* const mTitleVC;
  LoadingView* const mLoadingView;
  MVTextField* const mTimeLabel;
  PlayerMediaListViewController* const mPlayerMediaListVC;
  ReportVideoViewController* const mReportVideoVC;
  QPointer<QWidget> mPlayView;
  MultiScreenDeviceListView* mDeviceListView = nullptr;  // made anew for each use

  std::unique_ptr<MVBarrageManager> mBarrageManager;
  QPointer<BarrageSendViewController> mBsVC;
  bool mIsSetupBarrageView = false;

  bool mWirelessMode = false;
  double mCurrentPlayTime = 0;
  double mDuration = 0;

  KeyboardWalk mKeyboard{this};
  QPointer<QWidget> mHiddenStop;  // where the keyboard was when the controls hid
  std::unique_ptr<kit::EventMonitor> mEventMonitor;
  std::optional<QPoint> mLastMouseMovedPoint;  // none while the pointer is outside
  std::optional<QPoint> mGrip;                 // where a press on the background may begin a drag
  int mClickCount = 0;                         // of the button that is down
  bool mClickCounts = false;                   // as a single one, if no other follows
  kit::QuickPresses mPressesElsewhere;         // in the other windows
  bool mClosesListOnRelease = false;
  Gesture mGesture;
  int mLastSeekPoint = -1;  // where the arrow keys or a swipe have got to
  QTimer mAutoHideTimer;
  QTimer mClickTimer;
  QTimer mGestureEndTimer;
  QTimer mHideTimeLabelTimer;
  QTimer mHideVolumeTimer;
};
