/*
 * Stacks the play window's layers as child widgets of one view, pins them to its edges, and passes
 * traffic both ways. Calls about loading, time, errors and play state choose which layers are
 * shown, while actions from the bars, the list, dropped files and notifications mostly go out
 * through the delegate, which may be absent. Two results depend on what is visible: the room left
 * for the media list and the height covered at the lower edge. They are recomputed, not tracked,
 * so code that shows or hides a bar must trigger them again.
 */
#include "app/PlayCenter/play_window/root_view.h"

#include <QApplication>
#include <QClipboard>

#include "app/ComponentCenter/containers/image_views.h"
#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/controls/view_additions.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/barrage_player/barrage_manager.h"
#include "app/PlayCenter/cast_player/wireless_player.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/control_bar/progress_view.h"
#include "app/PlayCenter/error_page/error_page.h"
#include "app/PlayCenter/media_list/media_list.h"
#include "app/PlayCenter/popovers/report_view.h"
#include "app/PlayCenter/views/small_views.h"
#include "app/kit/event_monitor.h"
#include "app/kit/pin_layout.h"
#include "sdk/kit/notifications.h"

using namespace play_look;

namespace {

constexpr int kTimeFontSize = 22;
constexpr int kTimeLabelTop = 64;
constexpr QSize kTimeLabelSize(220, 44);

MVTextField* makeTimeLabel(QWidget* parent) {
  auto* label = new NUVRoundedTextCell(parent);
  label->cornerRadius = 8;
  label->setFont(mv_pingfangMediumFontWithSize(kTimeFontSize));
  label->setTextColor(Qt::white);
  label->setBackgroundColor(withAlpha(kPanelGrey, 0.75));
  label->setAlignment(Qt::AlignCenter);
  return label;
}

}  // namespace

// Siblings stack in the order in which they are created, and members are initialised in the order
// of their declaration in the header. Moving a field there therefore changes which layer covers
// which, whatever this list says.
RootLayerViewController::RootLayerViewController(QWidget* parent)
    : QWidget(parent),
      mPins(new kit::PinLayout(this)),
      mCover(new NUVImageMaskView(this)),
      mTitleShade(new BarShade(Qt::TopEdge, TitleViewController::kHeight, this)),
      mControlShade(new BarShade(Qt::BottomEdge, ControllerBarViewController::kHeight, this)),
      mPlayErrorVC(new MediaErrorViewController(this)),
      mControllerBarVC(new ControllerBarViewController(this)),
      mPlayStartVC(new MediaStartViewController(this)),
      mTitleVC(new TitleViewController(this)),
      mLoadingView(new LoadingView(this)),
      mTimeLabel(makeTimeLabel(this)),
      mPlayerMediaListVC(new PlayerMediaListViewController(this)),
      mReportVideoVC(new ReportVideoViewController(this)) {
  mTitleVC->viewControllerDelegate = this;
  mControllerBarVC->viewControllerDelegate = this;
  loadUI();
  addListener();
  setUpInput();
}

// QWidget deletes the children it still has, so the borrowed video view has to be detached before
// the base destructor runs.
RootLayerViewController::~RootLayerViewController() { unSetupPlayView(); }

void RootLayerViewController::loadUI() {
  mPins->pin(mCover).fill();
  mPins->pin(mTitleShade).left().right().top();
  mPins->pin(mControlShade).left().right().bottom();
  mPins->pin(mPlayErrorVC).fill();
  mPins->pin(mControllerBarVC).left().right().bottom().height(ControllerBarViewController::kHeight);
  mPins->pin(mPlayStartVC).fill();
  mPins->pin(mTitleVC).left().right().top().height(TitleViewController::kHeight);
  // The width and height are read once, here; a later change of the spinner's own size would not
  // reach its pins.
  mPins->pin(mLoadingView).center().width(mLoadingView->width()).height(mLoadingView->height());
  mPins->pin(mTimeLabel)
      .centerX()
      .top(kTimeLabelTop)
      .width(kTimeLabelSize.width())
      .height(kTimeLabelSize.height());
  mPins->pin(mPlayerMediaListVC)
      .top()
      .right()
      .bottom()
      .width(PlayerMediaListViewController::kWidth);

  mCover->contentGravity = ContentGravity::ResizeAspect;
  // The cover fills the window, so it would otherwise be the widget found under the pointer
  // wherever nothing lies above it. The spinner and the time label below are passed over for the
  // same reason.
  mCover->setAttribute(Qt::WA_TransparentForMouseEvents);
  // Installed after the bars are pinned, because hiding the list further down can already run
  // leaveRoomForList(), which changes their right pins.
  mPlayerMediaListVC->installEventFilter(this);
  mLoadingView->setAttribute(Qt::WA_TransparentForMouseEvents);
  mTimeLabel->setAttribute(Qt::WA_TransparentForMouseEvents);
  // Children that were not explicitly hidden appear together with their parent. These have to wait
  // for their own show().
  for (QWidget* view : std::initializer_list<QWidget*>{
           mCover, mPlayErrorVC, mPlayStartVC, mLoadingView, mTimeLabel, mPlayerMediaListVC})
    view->hide();
}

// The payload of both commands is ignored: what to share or report is asked of the delegate when
// the command arrives.
void RootLayerViewController::addListener() {
  kit::Notifications::observe(commands::kShareVideo, this,
                              [this](const QVariant&) { shareVideo(); });
  kit::Notifications::observe(commands::kReportVideo, this,
                              [this](const QVariant&) { reportVideo(); });
}

// Detaches render views left from earlier playback, then puts the new one at the bottom. They are
// found by Qt class name, since their type is not known here; setParent(nullptr) also hides them
// but does not delete them. With a null view only this clearing happens.
void RootLayerViewController::setupPlayView(QWidget* view) {
  for (QWidget* child : view::subviews(this)) {
    if (qstrcmp(child->metaObject()->className(), "MXEngineControllerView") != 0) continue;
    qInfo("remove mutile render view");
    child->setParent(nullptr);
  }
  mPlayView = view;
  if (!view) return;
  mPins->pin(view).fill();
  view->setGeometry(rect());
  // A view that joins its siblings late starts on top of them and would hide the bars and pages.
  view->lower();
  view->show();
  tellCoveredHeight();
}

// The send bar is pinned one control bar height above the lower edge, so it counts from there even
// when the control bar is hidden: a send bar 40 high gives kHeight + 40, not 40. Without it the
// result is kHeight or 0.
void RootLayerViewController::tellCoveredHeight() {
  if (!delegate) return;
  int height = mControllerBarVC->isHidden() ? 0 : ControllerBarViewController::kHeight;
  if (isBSendViewShow()) height = ControllerBarViewController::kHeight + mBsVC->height();
  delegate->rlCoveredHeightChanged(height);
}

// These two events follow an explicit show or hide, and isHidden() already gives the new state
// when they arrive. Returning false lets the list handle them as well.
bool RootLayerViewController::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::ShowToParent || event->type() == QEvent::HideToParent)
    leaveRoomForList();
  return false;
}

void RootLayerViewController::leaveRoomForList() {
  const int room = mPlayerMediaListVC->isHidden() ? 0 : PlayerMediaListViewController::kWidth;
  for (QWidget* view :
       std::initializer_list<QWidget*>{mTitleVC, mControllerBarVC, mTitleShade, mControlShade})
    mPins->pin(view).right(room);
  // The band has pins only once setupBarrage() has run, which calls this method itself after
  // switching the display on.
  if (isDisplayDM()) mPins->pin(mBarrageManager->barrageDisplayView()).right(room);
  if (!mWirelessMode) return;
  if (auto* overlay = MXCoreWirelessPlayer::shardeInstance()->view()) overlay->leaveRoom(room);
}

void RootLayerViewController::unSetupPlayView() {
  // The pointer is emptied before the view is detached, so a second call does nothing; it is also
  // null if the engine has already deleted the view.
  if (QWidget* view = std::exchange(mPlayView, nullptr)) view->setParent(nullptr);
}

void RootLayerViewController::resizeEvent(QResizeEvent*) {
  centreDeviceList();
  if (delegate) delegate->rlUpdateViewSize();
}

// The spinner outlives this page: startPlay() hides the page only, and endLoading() is left to the
// buffer state, a pause, a stop or an error.
void RootLayerViewController::showStartPlayView() {
  mPlayStartVC->show();
  startLoading();
}

// Drops what belongs to a single video. The comment manager is destroyed rather than emptied, so
// the next video builds its own.
void RootLayerViewController::resetController() {
  clearBarrage();
  dropDeviceList();
  mReportVideoVC->hide();
  mCover->hide();
}

void RootLayerViewController::showCover(const QPixmap& cover) {
  mCover->setImage(cover);
  mCover->show();
}

void RootLayerViewController::startPlay() {
  mPlayStartVC->hide();
  mControllerBarVC->updateUILayer();
  mTitleVC->updateUILayer();
  hideTimeLabel();
  // Starting a running QTimer begins its interval again, so the controls get a full one from the
  // first picture.
  refreshAutoHideTimer();
}

void RootLayerViewController::stopPlay() {
  if (delegate) delegate->rlStopPlay();
  endLoading();
}

// While the hide timer of the label runs, the label follows the player: after a seek to 100 that
// lands on 96, it changes to 96. During a drag on the progress bar it is left alone, so that it
// keeps the time being chosen.
void RootLayerViewController::updateTime(double time) {
  mCurrentPlayTime = time;
  // Without accurate seeks, the film goes on seconds from the time that was asked for.
  if (mHideTimeLabelTimer.isActive() && !mControllerBarVC->progressView->isSeeking())
    setTimeLabelText(time, mDuration);
  if (isDisplayDM()) displayBarrageAtSecond(time);
}

void RootLayerViewController::updateState(PlayState state) {
  followPlayState(state);
  // Nothing is waited for any more, and no playing state will come to say so.
  if (state == PlayState::Paused) endLoading();
}

void RootLayerViewController::updateBufferState(bool buffering) {
  buffering ? startLoading() : endLoading();
}

void RootLayerViewController::showSwitchLangView() { mPlayStartVC->show(); }

void RootLayerViewController::showErrorPage(const OPError& error, const QString& vid) {
  mPlayErrorVC->show();
  mPlayErrorVC->showErrorView(error, vid);
  // Asked only after the page has received this error, so the bar does not act on the answer for
  // an earlier one.
  mControllerBarVC->showIdle(mPlayErrorVC->canPlayAgain());
  mPlayStartVC->hide();
  endLoading();
}

PlayState RootLayerViewController::controlBarPlayState() const {
  return mControllerBarVC->playState();
}

// May be called repeatedly: a running animation is not started again, but the spinner is raised
// each time above layers shown since.
void RootLayerViewController::startLoading() {
  if (!mLoadingView->animating()) mLoadingView->startAnimating();
  mLoadingView->raise();
  mLoadingView->show();
}

void RootLayerViewController::endLoading() {
  if (mLoadingView->animating()) mLoadingView->stopAnimating();
  mLoadingView->hide();
}

void RootLayerViewController::showPlayeMediaList() {
  mPlayerMediaListVC->raise();
  // Showing the list also reaches eventFilter(), which moves the bars out of its way.
  mPlayerMediaListVC->show();
  mPlayerMediaListVC->setFocus();  // Tab goes on in it.
}

void RootLayerViewController::selectSubtitlesFilePath(const QString& fileUrl) {
  if (delegate) delegate->rlDidSelectedSubtitlePath(fileUrl);
}

void RootLayerViewController::playAgain() {
  if (mPlayErrorVC->canPlayAgain()) mPlayErrorVC->rePlay();
}

void RootLayerViewController::playerWindowDidDragFileWithPath(PlayerWindow*, const QString& path) {
  selectSubtitlesFilePath(path);
}

// Unlike a dropped subtitle, a video bypasses the delegate and is posted as a play command with
// its path.
void RootLayerViewController::playerWindowDidDragVideoWithPath(PlayerWindow*, const QString& path) {
  NUVNotification::asyncPostNotify(commands::kPlayLocalVideo,
                                   QVariantMap{{command_keys::kFilepath, path}});
}

// Only a null text means that there is nothing to share, and a missing delegate counts as the
// same; the clipboard then keeps its content.
void RootLayerViewController::shareVideo() {
  const QString address = delegate ? delegate->rlShareVideoParam() : QString();
  if (!address.isNull()) QApplication::clipboard()->setText(address);
  showAlertWithMessageText(
      address.isNull() ? "亲，该视频暂不支持分享" : "分享视频地址已复制到剪切板\n" + address, this);
}

void RootLayerViewController::reportVideo() {
  if (delegate) mReportVideoVC->reportVideo(delegate->rlReportVideoParam());
}
