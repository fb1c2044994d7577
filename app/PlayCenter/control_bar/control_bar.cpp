/*
 * Builds the bar of playback controls, lays it out and keeps its texts, icons and progress in step
 * with the video. Facts about the video come in through the update calls and are kept in mVideo;
 * updateUILayer places the controls by them and hides what has no room. A place chosen on the
 * progress bar goes out through progressSeekToDouble to the playback delegate. resetController
 * begins each video with an empty mVideo, so the new one's facts must be told after it, and its
 * trial time before its duration.
 */
#include "app/PlayCenter/control_bar/control_bar.h"

#include <QGraphicsOpacityEffect>
#include <QMouseEvent>
#include <QPainter>
#include <QPropertyAnimation>

#include <utility>

#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/video_tools/quality_tool.h"
#include "app/PlayCenter/views/small_views.h"
#include "app/kit/images.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/time_texts.h"

using namespace play_look;

namespace {

constexpr int kProgressHeight = 12;
constexpr int kRowCenter = 30;
constexpr int kEdge = 8;
constexpr int kGap = 10;
constexpr QSize kIconSize(32, 32);
constexpr int kOutlinedHeight = 22;
constexpr int kOutlinedWidth = 53;
constexpr int kListWidth = 72;
constexpr int kTimeFontSize = 12;

constexpr QSize kHintSize(65, 15);
constexpr int kHintFontSize = 11;
constexpr int kHintPadding = 6;
constexpr int kHoverReach = 10;  // below the progress bar
constexpr int kHintFadeMs = 150;

// A renderer tells its position seldom, so a cast ends this early.
constexpr double kCastTrialMargin = 10;
constexpr double kCastEndMargin = 1;

QString timeText(double seconds) { return MVPlayTimeString(MVHD_asLongLong(seconds)); }

QVariant setting(const char* key) {
  return THDataManager::sharedManager()->exportWithObjectForKey(key);
}

int rightEdge(const QWidget* view) { return view->x() + view->width(); }

// It lies on the film, which may be as bright as its text, so it has the messages' ground.
class HintLabel : public MVTextField {
 public:
  explicit HintLabel(QWidget* parent) : MVTextField(parent) {
    resize(kHintSize);
    setFont(mv_pingfangRegularFontWithSize(kHintFontSize));
    setTextColor(Qt::white);
    setAlignment(Qt::AlignCenter);
    setAttribute(Qt::WA_TransparentForMouseEvents);
  }

 protected:
  // The label keeps its fixed size and only the ground follows the text. A text 43 wide needs 55
  // of the 65, so the ground is drawn 5 in from each side.
  void drawWithFrame(QPainter& painter, const QRect& frame) override {
    const int width = fontMetrics().horizontalAdvance(text()) + 2 * kHintPadding;
    kit::Layer{.background = kMessageGround, .cornerRadius = kMessageRadius}.paint(
        painter, frame.adjusted((frame.width() - width) / 2, 0, (width - frame.width()) / 2, 0));
    MVTextField::drawWithFrame(painter, frame);
  }
};

// `pauses` is what a click would do, not what the player is doing.
void showPlayAction(MVImageButton* button, bool pauses) {
  setImages(button, pauses ? "pause" : "play");
  button->setAccessibleName(pauses ? "暂停" : "播放");
}

int resolutionButtonWidth(const QString& title) {
  if (title == "HDR 720P") return 82;
  return title == "HDR 1080P" ? 85 : kOutlinedWidth;
}

}  // namespace

ControllerBarViewController::ControllerBarViewController(QWidget* container)
    : ControllerBarView(container),
      containerView(container),
      progressView(new MVProgressView(this)),
      playBtn(makeImageButton(this, "pause", {}, [this] { playBtnClick(); })),
      nextBtn(makeImageButton(this, "next", {}, [this] { nextBtnClick(); })),
      currentTimeLabel(makeLabel(this, "", kTimeFontSize)),
      durationTimeLabel(makeLabel(this, "", kTimeFontSize, white(0.6))),
      playSpeedButton(makeOutlinedButton(this, "1.0X", [this] { playSpeedBtnClick(); })),
      barrageButton(
          makeImageButton(this, "barrage_play_off", "弹幕", [this] { barrageBtnClick(); })),
      barrageSendButton(
          makeImageButton(this, "barrage_send", "发弹幕", [this] { barrageSendBtnClick(); })),
      langButton(makeOutlinedButton(this, "", [this] { langBtnClick(); })),
      resolutionButton(makeOutlinedButton(this, "", [this] { resolutionBtnClick(); })),
      listButton(makeOutlinedButton(this, "播放列表", [this] { listBtnClick(); })),
      subtitlesButton(makeOutlinedButton(this, "字幕", [this] { openSubtitles(); })),
      volumeButton(makeImageButton(this, "voice_big", {}, [this] { voiceBtnClick(); })),
      fullScreenButton(
          makeImageButton(this, "fullscreen", "全屏", [this] { fullScreenBtnClick(); })),
      hintTime(new HintLabel(container)),
      playMessageView(new PlayMessageView(container)),
      mBuyNoti(new PlayBuyVipNotiView(container)) {
  // loadUI makes mHintFade, which resetController uses through setHintShown, so it must run first.
  loadUI();
  // While isSwitch is set, further choices of language or quality are refused, so this also frees
  // the viewer from a switch whose end was not told.
  setUpOneShot(mQualityTimer, 0, [this] {
    mVideo.isSwitch = false;
    playMessageView->hide();
  });
  kit::Notifications::observe(commands::kLogout, this, [this](const QVariant&) { logoutAction(); });
  resetController(PlayType::None);
}

void ControllerBarViewController::loadUI() {
  progressView->delegate = this;
  for (QWidget* button :
       {playBtn, nextBtn, barrageButton, barrageSendButton, volumeButton, fullScreenButton})
    button->resize(kIconSize);
  for (QWidget* button : {playSpeedButton, langButton, resolutionButton, subtitlesButton})
    button->resize(kOutlinedWidth, kOutlinedHeight);
  listButton->resize(kListWidth, kOutlinedHeight);
  currentTimeLabel->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
  barrageButton->setCheckable(true);
  nextBtn->setAccessibleName("下一集");
  volumeButton->setAccessibleName("音量");
  nextBtn->setHoverAction([this] { layoutNextTipPopover(); });

  auto* opacity = new QGraphicsOpacityEffect(hintTime);
  opacity->setOpacity(0);
  hintTime->setGraphicsEffect(opacity);
  mHintFade = new QPropertyAnimation(opacity, "opacity", this);
  mHintFade->setDuration(kHintFadeMs);

  placeAboveBar(mBuyNoti);
  placeAboveBar(playMessageView);
}

// Takes all of mVideo away and gives back only the two flags that the play type decides. A
// downloaded video gets the list but no choice of quality.
void ControllerBarViewController::resetController(PlayType playType) {
  // Under the end page the viewer can still choose from the list.
  const Video before = std::exchange(mVideo, {});
  const bool atEnd = playType == PlayType::None;
  const bool isOnline = playType == PlayType::Online;
  mVideo.haveResolutionBtn = atEnd ? before.haveResolutionBtn : isOnline;
  mVideo.haveListBtn = atEnd ? before.haveListBtn : isOnline || playType == PlayType::Downloaded;
  // Left running, it would clear isSwitch and hide the message in the middle of the new video.
  mQualityTimer.stop();
  playMessageView->hide();
  mBuyNoti->hide();
  closePopovers();  // they tell of the video before

  showPlayAction(playBtn, true);
  playBtn->show();
  langButton->setTitle("语种");
  resolutionButton->setTitle("清晰度");
  if (const QVariant volume = setting(settings_keys::kPlayerVolume); isNumber(volume))
    showVolumeImage(MVHD_asInt(volume));
  progressView->resetProgress();
  currentTimeLabel->setText(timeText(0));
  durationTimeLabel->setText(" / " + timeText(0));
  setHintShown(false);
  updateUILayer();
}

// The play state is left as it was; isIdle alone makes playBtnClick ask for a replay.
void ControllerBarViewController::showIdle(bool canPlayAgain) {
  mVideo.isIdle = true;
  showPlayAction(playBtn, false);
  playBtn->setVisible(canPlayAgain);
  setHintShown(false);
  updateUILayer();
}

void ControllerBarViewController::updateState(PlayState state) {
  mVideo.playState = state;
  // Stopped leaves the icon alone, so the one from resetController stays until the player tells
  // that it plays or pauses.
  if (state != PlayState::Stopped) showPlayAction(playBtn, state == PlayState::Playing);
}

bool ControllerBarViewController::isSeeking() const { return progressView->isSeeking(); }

// A time is dropped while a seek is pending, as it would pull the bar back from the chosen place,
// and when it ends a cast. A negative time counts as 0, and without a duration only the label
// moves.
void ControllerBarViewController::updateTime(double time) {
  if (isSeeking() || (mWirelessMode && endsCast(time))) return;
  mVideo.currentTime = std::max(time, 0.0);
  currentTimeLabel->setText(timeText(mVideo.currentTime));
  if (mVideo.duration > 0) progressView->setPlayDoubleValue(mVideo.currentTime / mVideo.duration);
}

// True when the cast is over, even with no delegate to tell. In a trial of 360 seconds 350 is
// still inside, and 351 ends it with the text "360.00"; a film of 5400 seconds ends at 5399 with
// an empty text. The trial wins when both are reached, and lengths of a second or less are not
// looked at.
bool ControllerBarViewController::endsCast(double time) {
  const bool atTrialEnd = mVideo.trialTime > 1 && time + kCastTrialMargin > mVideo.trialTime;
  const bool atEnd = mVideo.duration > 1 && time + kCastEndMargin >= mVideo.duration;
  if (!atTrialEnd && !atEnd) return false;
  if (playControllerDelegate)
    playControllerDelegate->cbStopWirelessTrialPaly(
        atTrialEnd ? QString::number(mVideo.trialTime, 'f', 2) : QString());
  return true;
}

void ControllerBarViewController::updateDuration(double duration) {
  // Written this way round it turns away NaN as well as zero and negative lengths.
  if (!(duration > 0)) return;
  mVideo.duration = duration;
  durationTimeLabel->setText(" / " + timeText(duration));
  // The sign sits at a fraction of the length: 360 of 5400 seconds is about 0.067. A trial time
  // told later is not drawn until the next duration comes.
  if (mVideo.trialTime != 0)
    progressView->showTestSeeSign(mVideo.trialTime / duration, mVideo.trialTime);
  updateUILayer();
}

void ControllerBarViewController::updateVolume(int volume) {
  showVolumeImage(volume);
  if (mVolumeVC) mVolumeVC->updateVolume(volume);
}

void ControllerBarViewController::showVolumeImage(int volume) {
  setImages(volumeButton, volume != 0 ? "voice_big" : "voice_silent_big");
}

void ControllerBarViewController::updateBarrageSetting() {
  mVideo.haveBarrageBtn = true;
  // The viewer's saved switch sets both the button and the comments, so that they start out alike.
  barrageButton->setChecked(booleanOf(setting(settings_keys::BarrageSwitch)));
  if (viewControllerDelegate) viewControllerDelegate->showBarrage(barrageButton->isChecked());
  showBarrageState();
}

void ControllerBarViewController::showBarrageState() {
  setImages(barrageButton, barrageButton->isChecked() ? "barrage_play_on" : "barrage_play_off");
  updateUILayer();
}

void ControllerBarViewController::updateCurrentLang(const QString& name) {
  mVideo.currentLang = name;
  if (mLanguages) {
    mLanguages->currentLang = name;
    mLanguages->tableView->reloadData();
  }
  // Only the button's text is shortened. mVideo.currentLang keeps the full name, by which later
  // choices are compared and the language code is looked up.
  langButton->setTitle(
      langButton->fontMetrics().elidedText(name, Qt::ElideRight, langButton->width() - 6));
}

void ControllerBarViewController::updateCurrentQuality(const QString& param) {
  mVideo.curQualityParam = param;
  if (mQualities) {
    mQualities->curQualityParam = param;
    mQualities->tableView->reloadData();
  }
  resolutionButton->setTitle(VideoQualityTool::qualityTitleForParam(param));
  // The title decides the button's width, so the row must be laid out again.
  updateUILayer();
}

void ControllerBarViewController::updateLangArrary(const QStringList& names) {
  mVideo.haveLangBtn = names.size() >= 2;
  if (mVideo.haveLangBtn) mVideo.langArrary = names;
  updateUILayer();
}

void ControllerBarViewController::loadSingleVideo() {
  mVideo.haveListBtn = false;
  updateUILayer();
}

void ControllerBarViewController::wirelessModel(bool casting) {
  mWirelessMode = casting;
  // Starting a cast ends the idle state; ending one leaves it unchanged.
  if (casting && std::exchange(mVideo.isIdle, false)) updateUILayer();
}

void ControllerBarViewController::hideControllerBar() {
  hide();
  // The subtitles' popover is left out here. The slider is hidden but not deleted, and
  // showVolumeSlider uses it again.
  for (MVImageButton* button : {langButton, playSpeedButton, resolutionButton, nextBtn})
    closePopover(button);
  if (mVolumeVC) mVolumeVC->hide();
  setHintShown(false);
}

bool ControllerBarViewController::holdsPointer() const {
  return std::ranges::any_of(mPopovers, &NUVPopover::isShown) ||
         (isVolumeShown() && mVolumeVC->mouseInView());
}

void ControllerBarViewController::windowEnterFullScreen() {
  setImages(fullScreenButton, "fullscreen_selected");
}

void ControllerBarViewController::windowExitFullScreen() {
  setImages(fullScreenButton, "fullscreen");
}

void ControllerBarViewController::logoutAction() {
  // mediaResolutionDidSelected gives HDR only to signed-in members, so playback in it is started
  // again once the viewer has signed out.
  if (VideoQualityTool::isHDR(mVideo.curQualityParam) && playControllerDelegate)
    playControllerDelegate->cbRestartPlayer({});
}

// Places hidden controls too, since updateUILayer decides by the positions what fits. From the
// left the play button is at 8, the next button at 40 and the time at 77. In a bar 800 wide the
// full screen button is at 760 and the volume at 728.
void ControllerBarViewController::placeControls() {
  progressView->setGeometry(kEdge / 2, 0, width() - kEdge, kProgressHeight);
  resolutionButton->resize(resolutionButtonWidth(resolutionButton->text()), kOutlinedHeight);
  // As wide as the longest time of this video, so that nothing moves while it plays.
  const QFontMetrics metrics = currentTimeLabel->fontMetrics();
  currentTimeLabel->resize(metrics.horizontalAdvance(timeText(mVideo.duration)) + 2,
                           kOutlinedHeight);
  durationTimeLabel->resize(metrics.horizontalAdvance(durationTimeLabel->text()) + 2,
                            kOutlinedHeight);

  const std::pair<QWidget*, int> fromLeft[] = {{playBtn, kEdge},
                                               {nextBtn, 0},
                                               {currentTimeLabel, kGap / 2},
                                               {durationTimeLabel, 0},
                                               {playSpeedButton, kGap + 2},
                                               {barrageButton, kGap},
                                               {barrageSendButton, 0}};
  int x = 0;
  for (const auto& [control, gap] : fromLeft) {
    control->move(x + gap, kRowCenter - control->height() / 2);
    x = rightEdge(control);
  }
  x = width() - kEdge;
  for (QWidget* control : {fullScreenButton, volumeButton}) {
    x -= control->width();
    control->move(x, kRowCenter - control->height() / 2);
  }
}

void ControllerBarViewController::updateUILayer() {
  // This must come first: the tests below compare the positions that it sets.
  placeControls();
  progressView->setHidden(mVideo.isIdle);
  // The times give way only to the full screen button. They may reach into the volume button's
  // place, and then the next test hides that button.
  for (QWidget* time : {currentTimeLabel, durationTimeLabel})
    time->setVisible(!mVideo.isIdle && rightEdge(time) <= fullScreenButton->x());
  const auto endsBefore = [](const QWidget* left, const QWidget* right) {
    return rightEdge(left) + kGap < right->x();
  };
  volumeButton->setVisible(endsBefore(durationTimeLabel, volumeButton));
  playSpeedButton->setVisible(!mVideo.isIdle && endsBefore(playSpeedButton, volumeButton));
  // Room is asked for both comment buttons even while only the first is shown, so that switching
  // the comments on does not run into the volume button.
  barrageButton->setVisible(!mVideo.isIdle && mVideo.haveBarrageBtn &&
                            endsBefore(barrageSendButton, volumeButton));
  // Reads the state that was just set, so it must follow. isVisible would not do, as it is false
  // for every control while the bar itself is hidden.
  barrageSendButton->setHidden(barrageButton->isHidden() || !barrageButton->isChecked());

  const QWidget* lastOnLeft = playSpeedButton;
  if (mVideo.haveBarrageBtn)
    lastOnLeft = barrageSendButton->isHidden() ? barrageButton : barrageSendButton;
  const std::pair<QWidget*, bool> fromRight[] = {
      {subtitlesButton, playControllerDelegate && playControllerDelegate->cbShowSubtitlesButton()},
      {listButton, mVideo.haveListBtn},
      {resolutionButton, mVideo.haveResolutionBtn},
      {langButton, mVideo.haveLangBtn}};
  // Goes leftward from the volume. From 728, with a quality button 53 wide, the subtitles land at
  // 665, the list at 583, the quality at 520 and the language at 457. A wanted button without room
  // still moves x, so those after it drop out too, and the language is the first to go.
  int x = volumeButton->x();
  for (const auto& [button, offered] : fromRight) {
    const bool isWanted = offered && (!mVideo.isIdle || button == listButton);
    if (isWanted) x -= button->width() + kGap;
    button->move(x, kRowCenter - button->height() / 2);
    button->setVisible(isWanted && rightEdge(lastOnLeft) + kGap <= x);
  }
}

bool ControllerBarViewController::event(QEvent* event) {
  if (event->type() == QEvent::Resize || event->type() == QEvent::Show) updateUILayer();
  if (event->type() == QEvent::Leave) setHintShown(false);
  if (event->type() == QEvent::MouseMove) {
    const auto& move = static_cast<const QMouseEvent&>(*event);
    updateHintTimeWithEvent(move);
    closeVolumeUnlessAt(move.pos());
  }
  return ControllerBarView::event(event);
}

// The progress bar and 10 pixels below it count as hovering. The hint is centred on the pointer
// but kept inside: at 10 it would start at -22 and is put at 0, and at 790 of 800 it starts at
// 735. The lower bound is applied last, so it wins in a bar narrower than the hint.
void ControllerBarViewController::updateHintTimeWithEvent(const QMouseEvent& event) {
  const bool hovers = !mVideo.isIdle &&
                      progressView->geometry().adjusted(0, 0, 0, kHoverReach).contains(event.pos());
  setHintShown(hovers);
  if (!hovers) return;
  hintTime->setText(timeText(calculateHintTime(event)));
  const int left = std::min(event.pos().x() - kHintSize.width() / 2, width() - kHintSize.width());
  hintTime->move(std::max(left, 0), y() - kHintSize.height() - 2);
  hintTime->raise();
}

// With Ctrl alone it counts from the current time.
double ControllerBarViewController::calculateHintTime(const QMouseEvent& event) const {
  // In the middle of 5400 seconds, with 2000 played, this tells 2700, or 700 with Ctrl. With Ctrl,
  // places before the current time give 0.
  double time = mVideo.duration * progressView->progressValue(event.globalPosition());
  if (event.modifiers() == Qt::ControlModifier) time -= mVideo.currentTime;
  return std::clamp(time, 0.0, mVideo.duration);
}

void ControllerBarViewController::setHintShown(bool shown) {
  shown ? progressView->enlargeHeight() : progressView->normalHeight();
  const QVariant opacity = shown ? 1.0 : 0.0;
  // Mouse moves come here again and again, so a fade already on its way to this value is left
  // alone. No start value is set, so turning round halfway goes on from the opacity reached.
  if (mHintFade->endValue() == opacity) return;
  mHintFade->stop();
  mHintFade->setEndValue(opacity);
  mHintFade->start();
}

void ControllerBarViewController::seekToPoint(double time) {
  if (mVideo.duration <= 0) return;
  // The label tells the target at once while the seek waits in progressView; until then isSeeking
  // keeps updateTime from overwriting it.
  currentTimeLabel->setText(timeText(time));
  progressView->startSeekTimeOut(time / mVideo.duration);
}

void ControllerBarViewController::progressSeekToDouble(double fraction) {
  // Without a length a fraction stands for no time, so the bar goes back to its start and no seek
  // is sent.
  if (mVideo.duration <= 0) return progressView->setPlayDoubleValue(0);
  // A whole second that was divided by the duration must come back as that second.
  constexpr double kRoundingError = 1e-6;
  // For second 29 of 100 the product is 28.999999999999996, which cut to whole seconds would be
  // 28.
  const int time = MVHD_asInt(mVideo.duration * fraction + kRoundingError);
  mVideo.currentTime = time;
  currentTimeLabel->setText(timeText(time));
  if (playControllerDelegate) playControllerDelegate->cbSeek(time);
}
