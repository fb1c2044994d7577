// What the control bar says while the quality or the language is switched.

#include "app/ComponentCenter/settings/data_manager.h"
#include "app/ComponentCenter/settings/settings_keys.h"
#include "app/PlayCenter/control_bar/control_bar.h"
#include "app/PlayCenter/popovers/animate_image_view.h"
#include "app/PlayCenter/video_tools/quality_tool.h"
#include "app/PlayCenter/views/small_views.h"
#include "app/kit/pin_layout.h"

using namespace play_look;

namespace {

// The width is an upper limit and the height is fixed, so a view placed above the bar shrinks
// sideways with a narrow window but keeps its 40 pixels.
constexpr QSize kMessageSize(450, 40);
// The longest stay of the message that a switch is under way. An outcome message restarts the same
// timer with its own shorter time, which cuts this wait short.
constexpr int kSwitchTimeoutMs = 10'000;
constexpr int kOutcomeMs = 2'000;

QString labelOf(const SwitchNotice& notice) {
  return VideoQualityTool::qualityParam2Quality(notice.qualityParam);
}

QString languageOf(const SwitchNotice& notice) {
  return VideoLangTool::sharedInstance()->langForLangCode(notice.languageParam);
}

// The cast is unchecked, so the container must already have a PinLayout as its layout.
kit::PinLayout::Pin& pinIn(QWidget* container, QWidget* view) {
  return static_cast<kit::PinLayout*>(container->layout())->pin(view);
}

}  // namespace

// Shows the running message and records the switch for keepPendingQuality. A language notice that
// leaves qualityParam at its empty default also empties pendingQuality, so no quality is saved on
// its behalf.
void ControllerBarViewController::switchStart(const SwitchNotice& notice) {
  QString text;
  if (notice.switchType == SwitchNotice::kLanguage) {
    // A null name means that the code gave no language, and the sentence then does without one.
    const QString name = languageOf(notice);
    text = name.isNull() ? "提醒您正在切换语种，请稍等..."
                         : QString("提醒您正在切换到%1，请稍等...").arg(name);
  } else if (VideoQualityTool::isHDR(notice.qualityParam)) {
    text = QString("正在为你切换会员专享的 %1 画质").arg(labelOf(notice));
    setEmphasis(text, kMembershipGold);
  } else {
    text = QString("正在切换到%1，请稍后...").arg(labelOf(notice));
  }
  showMessage(text, kSwitchTimeoutMs);
  mVideo.isSwitch = true;
  mVideo.pendingQuality = notice.qualityParam;
  qDebug("qualitySwitchStart");
}

// Clears the switching flag first for both kinds. A language switch needs just the message, while
// a quality switch also updates the bar, the saved setting and, for HDR, the badge.
void ControllerBarViewController::switchEnd(const SwitchNotice& notice) {
  mVideo.isSwitch = false;
  qDebug("qualitySwitchEnd");
  if (notice.switchType == SwitchNotice::kLanguage)
    return showMessage("提醒您已经切换到" + languageOf(notice), kOutcomeMs);

  updateCurrentQuality(notice.qualityParam);
  // The quality is saved once the switch has succeeded; switchFailed leaves the setting alone.
  THDataManager::sharedManager()->importWithObject(notice.qualityParam,
                                                   settings_keys::kPlayerQuality);
  if (VideoQualityTool::isHDR(notice.qualityParam)) showHdrBadge();
  showMessage(qualityEndMessage(notice), kOutcomeMs);
}

// Besides building the text this sets the emphasis on the message view, so call it right before
// showing the result. The new quality is tested before the old one: HDR to HDR gives the
// membership text, and the text about losing it needs a switch from HDR to something else.
QString ControllerBarViewController::qualityEndMessage(const SwitchNotice& notice) {
  const QString label = labelOf(notice);
  if (VideoQualityTool::isHDR(notice.qualityParam)) {
    const QString text = QString("已为你开启会员专享的 %1 画质").arg(label);
    setEmphasis(text, kMembershipGold);
    return text;
  }
  setEmphasis(label, kHighlightBlue);
  if (VideoQualityTool::isHDR(notice.oldQuality))
    return QString("您已切换到%1，不再享受最酷视听体验啦").arg(label);
  return "提醒您已经切换到" + label;
}

// The notice carries the value from before the switch, so these updates put the bar back to what
// is still playing.
void ControllerBarViewController::switchFailed(const SwitchNotice& notice) {
  mVideo.isSwitch = false;
  qDebug("qualitySwitchFailed");
  if (notice.switchType == SwitchNotice::kQuality) {
    updateCurrentQuality(notice.qualityParam);
    showMessage("提醒您清晰度切换失败，请稍后重试", kOutcomeMs);
  } else {
    updateCurrentLang(languageOf(notice));
    showMessage("提醒您语种切换失败，请稍后重试", kOutcomeMs);
  }
}

// Saves the chosen quality while its switch is still running, before switchEnd could do so. The
// flag must be tested too, because pendingQuality keeps its value after a switch has ended.
void ControllerBarViewController::keepPendingQuality() const {
  if (mVideo.isSwitch && !mVideo.pendingQuality.isEmpty())
    THDataManager::sharedManager()->importWithObject(mVideo.pendingQuality,
                                                     settings_keys::kPlayerQuality);
}

void ControllerBarViewController::placeAboveBar(QWidget* view) {
  view->setMaximumWidth(kMessageSize.width());  // The window may be narrower.
  pinIn(containerView, view).left().right().bottom(kHeight).height(kMessageSize.height());
}

// All messages share one view and one timer, and starting the timer again drops the time left. An
// outcome that comes 3 seconds into a switch therefore stays for 2 seconds, not for the remaining
// 7.
void ControllerBarViewController::showMessage(const QString& text, int milliseconds) {
  playMessageView->setShowtext(text);
  playMessageView->raise();
  playMessageView->show();
  mQualityTimer.start(milliseconds);
}

// The switch's own end, or its time-out, takes it away.
void ControllerBarViewController::showBusyMessage() {
  // Replaces just the text. Going through showMessage would restart the timer and so prolong the
  // time-out of the running switch.
  playMessageView->setShowtext("提醒您正在切换中，请稍后重试");
}

void ControllerBarViewController::setEmphasis(const QString& text, const QColor& color) {
  playMessageView->emphasisText = text;
  playMessageView->emphasisColor = color;
}

void ControllerBarViewController::showHdrBadge() {
  auto* badge = new PlayerAnimateImageView(containerView);
  pinIn(containerView, badge).fill();
  // Keeps the bar visible above the badge, which fills the whole container. Stacking works between
  // siblings, so the bar must be a child of containerView as well.
  badge->stackUnder(this);
  badge->show();
  // The badge is still running its own handler at this point, so its deletion waits for the event
  // loop.
  badge->startAnimateWithCompletionHandler([badge] { badge->deleteLater(); });
}
