/*
 * Runs the bar at the top of the play window. Each button is tied in the constructor to a click
 * method, which acts on the window itself, asks the playback delegate or the surrounding view, and
 * in most cases reports the action. The layout is worked out anew from the bar's width, the full
 * screen flag and the download flag, so code that changes a flag has to lay out again or hide the
 * button itself. Keeping the window on top is remembered apart from the window's real level,
 * because full screen takes that level away for a while.
 */
#include "app/PlayCenter/play_window/title_bar.h"

#include <QTimer>

#include "app/ComponentCenter/containers/popover.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/views/player_window.h"
#include "app/kit/images.h"
#include "sdk/values/safe_value.h"

using namespace play_look;

namespace {

constexpr QRect kCloseFrame(9, 12, 16, 16);
// Puts the three window buttons at x = 9, 30 and 51.
constexpr int kWindowButtonStep = 21;
constexpr QRect kHomeFrame(76, 0, 92, TitleViewController::kHeight);
constexpr int kButtonWidth = 30;
constexpr int kStickWidth = 33;
constexpr int kRightEdge = 4;
// The bar has to be wider than this: at 461 exactly, the buttons are still hidden.
constexpr int kWidestWithoutButtons = 461;
constexpr int kWidestWithoutTitle = 405;
constexpr int kMenuOffset = -32;  // keeps it within the window

// The index is the preset number that the delegate gets, so the order here must match the sizes in
// the window's controller.
constexpr const char* kPresetTitles[] = {"0.5X", "1X", "2X"};
constexpr std::chrono::seconds kRestickDelay{1};

void logAction(const char* name) { qInfo("titleview:%s", name); }

void report(const QString& action) {
  MVJsonClient::sharedInstance()->reportPV("playPage_titleView_" + action);
}

// An action of "workStyle" with 2 is reported as "playPage_titleView_workStyle_2".
void report(const QString& action, int value) { report(action + '_' + QString::number(value)); }

}  // namespace

// A setting that is missing or no number counts as borderless, as does 1. Any other number means
// the standard window.
WindowType savedWindowType() {
  const QVariant type =
      THDataManager::sharedManager()->exportWithObjectForKey(settings_keys::PlayWindowStype);
  return !isNumber(type) || MVHD_asInt(type) == 1 ? WindowType::Borderless : WindowType::Standard;
}

// Only the buttons at the left get their places during construction. The others are placed from
// the right edge, which resizeEvent() does when the bar gets its width.
TitleViewController::TitleViewController(QWidget* parent)
    : TitleView(parent),
      closeButton(makeImageButton(this, "window_close", "关闭", [this] { closeWindow(); })),
      miniButton(makeImageButton(this, "window_minimise", "最小化",
                                 [this] { window()->showMinimized(); })),
      zoomButton(makeImageButton(this, "window_zoom", "全屏", [this] { zoomWindow(); })),
      homepageBtn(makeImageButton(this, {}, {}, [this] { homepageBtnClick(); })),
      titleShow(makeLabel(this, "", 14)),
      downloadBtn(makeImageButton(this, "download", "缓存", [this] { downloadBtnClick(); })),
      windowStypeBtn(makeImageButton(this, "windowStyle", {}, [this] { windowStyleBtnClick(); })),
      frameChangeButton(makeImageButton(this, {}, "窗口大小", [this] { frameChangeBtnClick(); })),
      multiScreenBtn(makeImageButton(this, "multiScreen", "投屏", [this] { tvBtnClick(); })),
      stickBtn(makeImageButton(this, "stickoff", "置顶", [this] { stickBtnClick(); })),
      moreMenuBtn(makeImageButton(this, "moreMenu", {}, [this] { moreMenuBtnClick(); })),
      mMoreMenuPopover(new NUVPopover(this)) {
  loadUI();
  // Only after the buttons exist, since it changes the image and tooltip of one of them.
  setWindowType(savedWindowType());
}

void TitleViewController::loadUI() {
  closeButton->setGeometry(kCloseFrame);
  miniButton->setGeometry(kCloseFrame.translated(kWindowButtonStep, 0));
  zoomButton->setGeometry(kCloseFrame.translated(2 * kWindowButtonStep, 0));

  homepageBtn->setGeometry(kHomeFrame);
  homepageBtn->setFont(mv_pingfangRegularFontWithSize(12));
  homepageBtn->setNormalTitleColor(Qt::white);
  homepageBtn->setHighTitleColor(Qt::gray);
  homepageBtn->setTitle("返回首页");
  titleShow->setAlignment(Qt::AlignCenter);
  moreMenuBtn->setAccessibleName("更多");
  frameChangeButton->setFont(mv_pingfangMediumFontWithSize(12));
  frameChangeButton->setNormalTitleColor(white(0.8));
  frameChangeButton->setHighTitleColor(kHighlightBlue);
  // The button needs one of the preset titles from the start, as frameChangeBtnClick() finds the
  // current preset by that text.
  showPreset(1);

  auto* menu = new MoreMenuViewController;
  // The menu's choices come back through this, to shareVideo() and moreMenuReport().
  menu->delegate = this;
  mMoreMenuPopover->setContentViewController(menu);
  mMoreMenuPopover->setPopoverSpacing(0);
  mMoreMenuPopover->setCornerRadius(kPopUpRadius);
  mMoreMenuPopover->setXOffset(kMenuOffset);
}

// Lays the buttons out from right to left, in the order of the list. In a bar 500 wide, x starts
// at 496, and the buttons land at 466, 433, 403, 373, 343 and 313.
void TitleViewController::updateUILayer() {
  int x = width() - kRightEdge;
  for (QWidget* button :
       {moreMenuBtn, stickBtn, multiScreenBtn, frameChangeButton, windowStypeBtn, downloadBtn}) {
    // In full screen the stick button is hidden and its place shrinks to 1, so that the others
    // close up.
    const int stickWidth = mIsFullScreen ? 1 : kStickWidth;
    const int buttonWidth = button == stickBtn ? stickWidth : kButtonWidth;
    x -= buttonWidth;
    button->setGeometry(x, 0, buttonWidth, kHeight);
  }
  // Buttons without room are hidden but keep their places, so the title's room is worked out in
  // the same way at any width.
  const bool isWide = width() > kWidestWithoutButtons;
  for (QWidget* button : {multiScreenBtn, frameChangeButton, windowStypeBtn})
    button->setVisible(isWide);
  downloadBtn->setVisible(isWide && mShowDownloadBtn);
  stickBtn->setHidden(mIsFullScreen);
  // The home button ends at 167 and the stick button of a normal window begins 67 before the right
  // edge, so the home button shows from a width of 235 on.
  homepageBtn->setVisible(kHomeFrame.right() < stickBtn->x());
  titleShow->setVisible(width() > kWidestWithoutTitle);
  // Last, as the title fits between the home and download buttons and needs their new places.
  reLocationShowTitle();
}

void TitleViewController::reLocationShowTitle() {
  // In a bar 500 wide, the download button at 313 and the home button's end at 168 leave 143 for
  // the title, which then starts at (500 - 143) / 2 - 10 = 168. The lower limits of 1 keep the
  // geometry valid in a narrow bar, where the room would be negative.
  const int available = downloadBtn->x() - (homepageBtn->x() + homepageBtn->width()) - 2;
  titleShow->setGeometry(std::max((width() - available) / 2 - 10, 1), 0, std::max(available, 1),
                         kHeight);
}

void TitleViewController::resetController() {
  closeMoreMenu();
  setTitleText("");
  downloadDisable(false);
  mShowDownloadBtn = true;
  // After the flag is set, or the download button of the next video would stay hidden.
  updateUILayer();
}

void TitleViewController::setTitleText(const QString& text) {
  window()->setWindowTitle(text.isEmpty() ? "Mirvo" : text);  // Else Qt names the program's file.
  titleShow->setText(text);
  setPlainToolTip(titleShow, text);
}

void TitleViewController::hideDownload() {
  // The flag keeps later layouts from showing the button again, until resetController() sets it
  // back.
  mShowDownloadBtn = false;
  downloadBtn->hide();
}

void TitleViewController::downloadDisable(bool disabled, const QString& tooltip) {
  const QString usualTooltip = disabled ? "版权受限" : "缓存";
  setImages(downloadBtn, disabled ? "downloadDisable" : "download");
  downloadBtn->setToolTip(tooltip.isEmpty() ? usualTooltip : tooltip);
  downloadBtn->setDisabled(disabled);
}

// QWidget's own hide() isn't virtual, so a call through a QWidget pointer would skip this and
// leave the menu alone.
void TitleViewController::hide() {
  QWidget::hide();
  closeMoreMenu();
}

bool TitleViewController::closeMoreMenu() {
  // Read before closing, because the caller wants to know whether there was anything to close.
  const bool shown = mMoreMenuPopover->isShown();
  if (shown) mMoreMenuPopover->close();
  return shown;
}

// A closed menu takes no key, so Tab and Return go on to the buttons.
bool TitleViewController::handleMenuKey(int key) {
  return mMoreMenuPopover->isShown() && mMoreMenuPopover->handleKey(key);
}

// While the menu is open the bars must not hide, as the menu hangs from a button in this one.
bool TitleViewController::holdsPointer() const { return mMoreMenuPopover->isShown(); }

void TitleViewController::setWindowButtonsActive(bool active) {
  for (MVImageButton* button : {closeButton, miniButton, zoomButton}) {
    // The button under the pointer keeps the image that it shows there.
    if (!button->isMouseIn())
      button->setImage(active ? button->normalImage() : kit::image("window_inactive"));
  }
}

// Only remembers the type and updates the button. Resizing the window and saving the choice are up
// to the delegate that windowTypeChange() calls.
void TitleViewController::setWindowType(WindowType type) {
  mWindowType = type;
  const bool borderless = type == WindowType::Borderless;
  setImages(windowStypeBtn, borderless ? "windowStyleSel" : "windowStyle");
  windowStypeBtn->setToolTip(borderless ? "无边框模式" : "标准模式");
}

void TitleViewController::windowEnterFullScreen() {
  mIsFullScreen = true;
  updateUILayer();
}

void TitleViewController::windowExitFullScreen() {
  mIsFullScreen = false;
  updateUILayer();
  // The timer is bound to this object, so it does nothing once the bar has gone.
  QTimer::singleShot(kRestickDelay, this, &TitleViewController::stickAgain);
}

void TitleViewController::stickAgain() {
  // Both are asked again, since within the delay the viewer may have let the window go or returned
  // to full screen.
  if (mIsStuck && !mIsFullScreen) setWindowLevel(this, kStatusWindowLevel);
}

void TitleViewController::setStuck(bool stuck) {
  mIsStuck = stuck;
  setImages(stickBtn, stuck ? "stickon" : "stickoff");
  // In full screen only the choice is kept, and stickAgain() applies it after the window has left.
  if (!mIsFullScreen) setWindowLevel(this, stuck ? kStatusWindowLevel : kNormalWindowLevel);
}

void TitleViewController::cancelStick() {
  if (mIsStuck) setStuck(false);
}

void TitleViewController::closeWindow() {
  logAction(__func__);
  window()->close();
}

void TitleViewController::zoomWindow() {
  logAction(__func__);
  if (delegate) delegate->tbZoomPlay();
}

void TitleViewController::homepageBtnClick() {
  logAction(__func__);
  if (delegate) delegate->tbHomepage();
  report("gohome");
}

void TitleViewController::downloadBtnClick() {
  logAction(__func__);
  if (delegate) delegate->tbDownload();
  report("download");
}

void TitleViewController::windowStyleBtnClick() {
  logAction(__func__);
  windowTypeChange(mWindowType == WindowType::Borderless ? WindowType::Standard
                                                         : WindowType::Borderless);
}

void TitleViewController::windowTypeChange(WindowType type) {
  setWindowType(type);
  if (delegate) delegate->titleViewControllerPlayWindowTypeChanged(this, type);
  report("windowStyle", int(type));
}

void TitleViewController::frameChangeBtnClick() {
  const auto* current =
      std::find(std::begin(kPresetTitles), std::end(kPresetTitles), frameChangeButton->text());
  // After "2X" comes (2 + 1) % 3 = 0, which is "0.5X" again.
  const int next = int((current - kPresetTitles + 1) % std::ssize(kPresetTitles));
  WorkTypeChange(next);
  showPreset(next);
}

void TitleViewController::showPreset(int preset) {
  frameChangeButton->setTitle(kPresetTitles[preset]);
}

void TitleViewController::WorkTypeChange(int preset) {
  // Choosing a size also keeps the window on top, whatever was set before.
  setStuck(true);
  if (delegate) delegate->tbWorkTypeChange(preset);
  report("workStyle", preset);
}

void TitleViewController::tvBtnClick() {
  logAction(__func__);
  if (!viewControllerDelegate) return;
  viewControllerDelegate->titleViewTvVideo();
  // Asked after the switch, so 1 reports that the list has just opened and 0 that it has closed.
  report("tv", viewControllerDelegate->titleViewTvViewShow());
}

void TitleViewController::stickBtnClick() {
  logAction(__func__);
  // The window's real level decides, not mIsStuck, and the report carries the level from before
  // the click.
  const int level = windowLevel(this);
  setStuck(level != kStatusWindowLevel);
  report("stick", level);
}

void TitleViewController::moreMenuBtnClick() {
  logAction(__func__);
  // The popover is placed within the window, so the button's corner is first turned into the
  // window's coordinates.
  const QRect anchor(moreMenuBtn->mapTo(window(), QPoint()), moreMenuBtn->size());
  mMoreMenuPopover->showRelativeToRect(anchor, moreMenuBtn, NUVPopover::PreferredEdge::Below);
}

void TitleViewController::shareVideo() {
  // The menu goes first, and the command is posted rather than run from within the menu's own
  // click.
  mMoreMenuPopover->close();
  NUVNotification::asyncPostNotify(commands::kShareVideo);
  report("share");
}

void TitleViewController::moreMenuReport() {
  mMoreMenuPopover->close();
  NUVNotification::asyncPostNotify(commands::kReportVideo);
  report("report");
}
