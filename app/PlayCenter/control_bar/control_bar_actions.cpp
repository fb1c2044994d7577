// What the control bar's buttons and popovers do.

#include <QFileInfo>
#include <QUrl>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/models/media_list_model.h"
#include "app/PlayCenter/models/play_request.h"
#include "app/PlayCenter/models/player_model.h"
#include "app/PlayCenter/popovers/subtitles_view.h"
#include "app/PlayCenter/video_tools/quality_tool.h"
#include "app/PlayCenter/video_tools/video_tool.h"
#include "app/PlayCenter/views/small_views.h"
#include "app/UserCenter/login_windows/login.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr int kPopoverSpacing = 12;
constexpr int kNextTipSpacing = 22;
constexpr std::chrono::seconds kDelayForNewMember{1};
constexpr char kNoCommentsWhileCasting[] = "亲～投屏不支持弹幕";

void logAction(const char* name) { qInfo("controlview:%s", name); }

// Empty for an online video.
QString fileOf(const PlayerModel& model) {
  const QString path = MVHD_stringValueForKey(model.playParam, command_keys::kFilepath);
  return path.startsWith("file://") ? QUrl(path).toLocalFile() : path;
}

}  // namespace

// isIdle is asked before the play state, which showIdle leaves as it was. In the Stopped state a
// click does nothing. The icon is not touched here; it follows when updateState is told of the
// change.
void ControllerBarViewController::playBtnClick() {
  logAction(__func__);
  if (mVideo.isIdle && viewControllerDelegate) return viewControllerDelegate->playAgain();
  if (!playControllerDelegate) return;
  if (mVideo.playState == PlayState::Playing) return playControllerDelegate->cbPausePlay();
  if (mVideo.playState == PlayState::Paused) playControllerDelegate->cbResumePlay();
}

void ControllerBarViewController::nextBtnClick() {
  logAction(__func__);
  // The tip names the video that is about to start.
  closePopover(nextBtn);
  if (playControllerDelegate) playControllerDelegate->cbPlayNext(false);
}

void ControllerBarViewController::barrageBtnClick() {
  logAction(__func__);
  // The click has already turned the checkable button over, so a refusal must turn it back. After
  // this isChecked is the new state, which is saved for updateBarrageSetting to read again.
  if (refusesWhileCasting(kNoCommentsWhileCasting)) return barrageButton->toggle();
  if (viewControllerDelegate) viewControllerDelegate->showBarrage(barrageButton->isChecked());
  showBarrageState();
  THDataManager::sharedManager()->importWithObject(barrageButton->isChecked(),
                                                   settings_keys::BarrageSwitch);
}

void ControllerBarViewController::barrageSendBtnClick() {
  logAction(__func__);
  if (refusesWhileCasting(kNoCommentsWhileCasting)) return;
  if (viewControllerDelegate) viewControllerDelegate->showBarrageSendView();
}

void ControllerBarViewController::listBtnClick() {
  logAction(__func__);
  if (viewControllerDelegate) viewControllerDelegate->showPlayeMediaList();
}

void ControllerBarViewController::fullScreenBtnClick() {
  logAction(__func__);
  if (playControllerDelegate) playControllerDelegate->cbFullScreen();
}

// True means that the caller must stop, and the viewer has then been told why. Outside of casting
// it is silent.
bool ControllerBarViewController::refusesWhileCasting(const QString& message) {
  if (mWirelessMode) showAlertWithMessageText(message, this);
  return mWirelessMode;
}

NUVPopover* ControllerBarViewController::popoverOf(MVImageButton* button) {
  // A reference into the hash: a missing entry is made here as null and filled below, so the next
  // call finds the same popover. The bar is its parent and deletes it.
  NUVPopover*& popover = mPopovers[button];
  if (popover) return popover;
  popover = new NUVPopover(this);
  popover->setDelegate(this);
  popover->setPopoverSpacing(kPopoverSpacing);
  popover->setCornerRadius(play_look::kPopUpRadius);
  popover->setMouseMoveAcceptingView(containerView);
  return popover;
}

void ControllerBarViewController::showPopover(MVImageButton* button,
                                              std::unique_ptr<QWidget> content) {
  NUVPopover* popover = popoverOf(button);
  // An open popover keeps its content, and the new one dies with its unique_ptr.
  if (popover->isShown()) return;
  const QRect anchor(button->mapTo(window(), QPoint()), button->size());
  // The next button's offset comes from layoutNextTipPopover and must not be overwritten. For the
  // others, take a window 800 wide and content of 120: with the button's centre at 744 the sum 800
  // - 744 - 60 - 12 gives an offset of -16, while at 400 it is positive and the offset stays 0.
  if (button != nextBtn) {
    // It stays within the window, whose edge may be the screen's.
    popover->setXOffset(std::min(
        0, window()->width() - anchor.center().x() - content->width() / 2 - kPopoverSpacing));
  }
  popover->setContentViewController(content.release());
  popover->showRelativeToRect(anchor, button, NUVPopover::PreferredEdge::Above);
}

void ControllerBarViewController::closePopover(MVImageButton* button) {
  // With [] a button without a popover would get a null entry, which the loops over mPopovers
  // would then call into.
  if (NUVPopover* popover = mPopovers.value(button); popover && popover->isShown())
    popover->close();
}

bool ControllerBarViewController::closePopovers() {
  // Read before the slider is closed, or closing it alone would be answered with false.
  bool closed = isVolumeShown();
  closeVolumeSlider();
  for (NUVPopover* popover : std::as_const(mPopovers)) {
    if (!popover->isShown()) continue;
    popover->close();
    closed = true;
  }
  return closed;
}

bool ControllerBarViewController::handlePopoverKey(int key) {
  return std::ranges::any_of(mPopovers, [key](NUVPopover* popover) {
    return popover->isShown() && popover->handleKey(key);
  });
}

void ControllerBarViewController::selectButtonOf(NUVPopover* popover, bool selected) {
  // The hash is searched backward, from popover to button. Only these three buttons show that
  // their popover is open.
  MVImageButton* button = mPopovers.key(popover);
  if (button == langButton || button == playSpeedButton || button == resolutionButton)
    button->setSelected(selected);
}

void ControllerBarViewController::playSpeedBtnClick() {
  logAction(__func__);
  if (refusesWhileCasting("亲～投屏不支持倍速")) return;
  auto speeds = std::make_unique<NUVPlaySpeedViewController>();
  speeds->delegate = this;
  speeds->currentIndex = mCurrentPlaySpeedIndex;
  showPopover(playSpeedButton, std::move(speeds));
}

void ControllerBarViewController::speedViewControllerDidSelected(NUVPlaySpeedViewController*,
                                                                 int index, const QString& title) {
  mCurrentPlaySpeedIndex = index;
  // "1.5X" loses its last character and becomes 1.5. Being outside mVideo, the speed outlives
  // resetController.
  mCurrentPlaySpeed = title.chopped(1).toDouble();
  playSpeedButton->setTitle(title);
  if (playControllerDelegate) playControllerDelegate->cbPlaySpeed(mCurrentPlaySpeed);
  closePopover(playSpeedButton);
}

void ControllerBarViewController::langBtnClick() {
  logAction(__func__);
  // A renderer gets the whole film, and takes the sound that it likes.
  if (playControllerDelegate && playControllerDelegate->cbPlayerModel()->offersFilmSound() &&
      refusesWhileCasting("亲～投屏不支持切换音轨"))
    return;
  auto languages = std::make_unique<NUVPlayerLangViewController>(mVideo.langArrary);
  languages->delegate = this;
  languages->currentLang = mVideo.currentLang;
  // Taken before the list is moved away, so that updateCurrentLang can refresh it while it is
  // open. The QPointer turns null when the list is deleted.
  mLanguages = languages.get();
  showPopover(langButton, std::move(languages));
}

void ControllerBarViewController::playerLangViewControllerDidSelected(int, const QString& lang) {
  closePopover(langButton);
  // A choice during a switch, or of the language already set, closes the list and changes nothing
  // else, the saved language included.
  if (mVideo.isSwitch) return showBusyMessage();
  if (lang == mVideo.currentLang) return;
  updateCurrentLang(lang);
  if (playControllerDelegate) playControllerDelegate->cbSwitchLang(lang);
  // A film's tracks say nothing about the next online film.
  if (playControllerDelegate && playControllerDelegate->cbPlayerModel()->offersFilmSound()) return;
  THDataManager::sharedManager()->importWithObject(
      VideoLangTool::sharedInstance()->langCodeForLang(lang), settings_keys::kPlayerLangcode);
}

void ControllerBarViewController::resolutionBtnClick() {
  logAction(__func__);
  // The qualities are filed by language code. A language without a code looks under "default", and
  // if nothing is found no popover opens.
  const QStringList qualities =
      mVideo.qualityParamDic.value(mVideo.langCodeDic.value(mVideo.currentLang, "default"));
  if (qualities.isEmpty()) return;
  auto resolutions = std::make_unique<MediaResolutionViewController>(qualities);
  resolutions->delegate = this;
  resolutions->curQualityParam = mVideo.curQualityParam;
  mQualities = resolutions.get();
  showPopover(resolutionButton, std::move(resolutions));
}

// True only when the quality went on to applyQuality. HDR needs a signed-in member: without an
// account the login window comes, and with one the membership is asked for again. Neither applies
// the quality within this call.
bool ControllerBarViewController::mediaResolutionDidSelected(int, const QString& quality) {
  if (mVideo.isSwitch) {
    showBusyMessage();
    return false;
  }
  // Kept for showMembershipNotice, which runs from a later reply and names this quality.
  mSwitchingQuality = quality;
  const UserManager* user = UserManager::sharedInstance();
  if (!VideoQualityTool::isHDR(quality) || (user->isLogin() && user->isPowerVip())) {
    applyQuality(quality);
    return true;
  }
  if (user->isLogin()) {
    checkMembership(quality);
  } else {
    closePopover(resolutionButton);
    // Not from within the row's click: the window runs an event loop of its own.
    QTimer::singleShot(0, this, [] { runLoginWindow(); });
  }
  return false;
}

void ControllerBarViewController::applyQuality(const QString& quality) {
  // Choosing the quality that is already set only closes the list.
  if (quality != mVideo.curQualityParam && playControllerDelegate)
    playControllerDelegate->cbSwitchResolution(quality);
  closePopover(resolutionButton);
}

// The viewer may have become a member since signing in.
void ControllerBarViewController::checkMembership(const QString& quality) {
  // The bar may be gone when the reply comes, hence the QPointer. The reply's own flag is ignored;
  // what counts is what UserManager holds by then. For a new member the switch waits one second
  // more, and as the bar is the timer's context, it is dropped if the bar is deleted meanwhile.
  UserManager::userInfoDetailWithCompletion([self = QPointer(this), quality](bool) {
    if (!self) return;
    if (!UserManager::sharedInstance()->isPowerVip()) return self->showMembershipNotice();
    QTimer::singleShot(kDelayForNewMember, self, [self, quality] { self->applyQuality(quality); });
  });
}

void ControllerBarViewController::showMembershipNotice() {
  mBuyNoti->setQualityText(VideoQualityTool::qualityTitleForParam(mSwitchingQuality));
  mBuyNoti->setVipClickBlock([] {
    NUVNotification::asyncPostNotify(commands::kShowVipCenter,
                                     "spm=a2h03.12092128.mac_usercard.vip_btn");
  });
  mBuyNoti->raise();
  mBuyNoti->show();
  closePopover(resolutionButton);
}

void ControllerBarViewController::openSubtitles() {
  if (!playControllerDelegate) return;
  // While casting, only subtitles from outside the film are refused.
  if (!playControllerDelegate->cbSubtitlesAreInFilm() &&
      refusesWhileCasting("亲～投屏不支持外挂字幕"))
    return;
  const QString film = fileOf(*playControllerDelegate->cbPlayerModel());
  auto panel = std::make_unique<NUVSubtitlesViewController>();
  panel->sheetWindow = window();
  panel->filmFolder = QFileInfo(film).path();
  panel->subtitleOn = playControllerDelegate->cbSubtitleOn();
  panel->subtitleName = playControllerDelegate->cbSubtitleName();
  for (const OfferedSubtitle& each : playControllerDelegate->cbPlayerModel()->subtitles())
    panel->offered.append({each.name, each.url});
  panel->takesFiles = playControllerDelegate->cbPlayerModel()->playType == PlayType::LocalFile;
  panel->delayTime = playControllerDelegate->cbSubtitleDelayTime();
  // Holds the path of the film that was playing when the panel opened, to compare it with the one
  // playing when a file is chosen.
  panel->subtitlesChangedClosure = [film, self = QPointer(this)](const QString& url) {
    // The next film may have begun while the viewer was looking for the file.
    if (!self || !self->playControllerDelegate ||
        fileOf(*self->playControllerDelegate->cbPlayerModel()) != film)
      return;
    // The panel would still tell of the file before, and lies over the new subtitles.
    self->closePopover(self->subtitlesButton);
    if (self->viewControllerDelegate) self->viewControllerDelegate->selectSubtitlesFilePath(url);
  };
  // This and the next closure go straight to the player and hold it weakly, so they do nothing
  // once it is gone.
  panel->subtitlesSwitchChanged = [player = playControllerDelegate](bool on) {
    if (player) player->cbSubtitleSwitchDidChanged(on);
  };
  panel->subtitlesDelayTimeChanged = [player = playControllerDelegate](float seconds) {
    if (player) player->cbSubtitleDelayTimeChanged(seconds);
  };
  showPopover(subtitlesButton, std::move(panel));
}

void ControllerBarViewController::layoutNextTipPopover() {
  if (!playControllerDelegate) return;
  // With no next video this is an empty map, whose title is empty, and no tip is shown.
  const QVariant next = playControllerDelegate->cbNextPlayParam().value_or(QVariantMap());
  QString title = MVHD_stringValueForKey(next, "title");
  if (title.isEmpty()) return;
  if (MVHD_integerValueForKey(next, "showCategory") == MirvoVideoTool::kVarietyCategory) {
    // Stage 12 with the title A gives 12期 A.
    title = QString::number(MVHD_integerValueForKey(next, "stage")) + "期 " + title;
  }
  NUVPopover* popover = popoverOf(nextBtn);
  // Takes back the button's own distance from the bar's left edge, which is 40 in placeControls.
  popover->setXOffset(-nextBtn->x());
  popover->setAlignment(NUVPopover::Alignment::Left);
  popover->setPopoverSpacing(kNextTipSpacing);
  popover->setPassClickEvent(true);

  auto tip = std::make_unique<NUVNextTipViewController>();
  tip->clickBlock = [this] { nextBtnClick(); };
  // Only our own records may name a file.
  const bool isDownload =
      MVHD_stringValueForKey(next, data_sources::kKey) == data_sources::kDownloads;
  const QString picture = listedPicture(next);
  // A download's picture is a local file, so no URL is passed for it and the pixmap is read
  // directly.
  tip->loadWithImageURL(isDownload ? QString() : picture, title,
                        MVHD_stringValueForKey(next, "rcTitle"));
  if (isDownload) tip->showPicture(QPixmap(picture));
  showPopover(nextBtn, std::move(tip));
}

void ControllerBarViewController::voiceBtnClick() {
  logAction(__func__);
  if (isVolumeShown()) return closeVolumeSlider();
  showVolumeSlider();
}

void ControllerBarViewController::showVolumeSlider() {
  if (isVolumeShown()) return;
  // Null at first and after closeVolumeSlider, but only hidden after hideControllerBar; in that
  // case the same slider is shown again.
  if (!mVolumeVC) {
    mVolumeVC = new VolumeViewController(containerView);
    mVolumeVC->delegate = this;
  }
  mVolumeVC->updateVolume(MVHD_asInt(
      THDataManager::sharedManager()->exportWithObjectForKey(settings_keys::kPlayerVolume)));
  // The middle of the button's top edge, in the container's coordinates, is where the slider's
  // bottom centre goes. With the foot at (744, 560) a slider of 30 by 120 is put at (729, 440).
  const QPoint foot = volumeButton->mapTo(containerView, QPoint(volumeButton->width() / 2, 0));
  mVolumeVC->move(foot - QPoint(mVolumeVC->width() / 2, mVolumeVC->height()));
  mVolumeVC->raise();
  mVolumeVC->show();
}

void ControllerBarViewController::closeVolumeSlider() {
  if (!isVolumeShown()) return;
  // Clearing the pointer first makes isVolumeShown false at once. The deletion is put off because
  // the slider itself may be the caller, through volumnViewControllerLocationInWindow.
  VolumeViewController* view = std::exchange(mVolumeVC, nullptr);
  view->hide();
  view->deleteLater();
}

// The pointer must be in the bar's coordinates, as the button's geometry is.
void ControllerBarViewController::closeVolumeUnlessAt(const QPoint& pointer) {
  if (isVolumeShown() && !mVolumeVC->mouseInView() && !volumeButton->geometry().contains(pointer))
    closeVolumeSlider();
}

void ControllerBarViewController::changeVolume(int volume) {
  // The value is only passed on; the icon changes when updateVolume is called.
  if (playControllerDelegate) playControllerDelegate->cbVolumeChange(volume);
}

void ControllerBarViewController::volumnViewControllerLocationInWindow(VolumeViewController*,
                                                                       const QPoint& location) {
  // The slider tells a place in the window, which must be mapped to the bar first.
  closeVolumeUnlessAt(mapFrom(window(), location));
}
