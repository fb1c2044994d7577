// What the viewer chooses, what only members may, and the request that comes of it.

#include <QCheckBox>
#include <QDialog>

#include "app/ComponentCenter/controls/alert.h"
#include "app/ComponentCenter/controls/custom_button.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/network/json_client.h"
#include "app/ComponentCenter/settings/data_manager.h"
#include "app/DownloadCenter/download_manager/download_window.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/video_tools/quality_tool.h"
#include "app/PlayCenter/views/episode_button.h"
#include "app/UserCenter/session/user_manager.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr char kMembersOnlyNote[] = "亲~会员视频仅支持黄金会员下载";
// Compared with the quality parameter, not with the label that the viewer sees.
constexpr char kMembersQuality[] = "hd3";
constexpr double kReportTimeout = 30;

}  // namespace

// An episode without a card counts as open here, so callers that need a card look for it
// themselves.
bool DownloadWnd::isClosedToViewer(int episode) const {
  const MPCard* card = cards().cardOfEpisode(episode);
  return card && card->operationLimit == operation_limits::kVipAllow &&
         !UserManager::sharedInstance()->isPowerVip();
}

// The button has already toggled, so refusing an episode means unselecting it again. A click that
// clears a choice goes straight to the recount.
void DownloadWnd::listCellSelected(DownloadCellView*, EpisodeBtn* button) {
  if (button->selected() && isClosedToViewer(button->index)) {
    button->setSelected(false);
    button->setDown(false);  // The alert takes the release away.
    showAlertWithMessageText(kMembersOnlyNote, window());
  }
  updateStartDownloadBtnValidate();
}

// Works from the state the check box has after the click. Clearing, or choosing as a member,
// handles whole rows; a guest's choice goes button by button, and one alert after the loop covers
// whatever was passed over. With ALLOW, VIP_ALLOW, DISABLED, ALLOW a guest gets 1 and 4: two
// chosen of three available, so the recount unchecks the box again.
void DownloadWnd::selectedAll() {
  const bool isOn = selectedPageCheckBoxBtn->isChecked();
  const bool isMember = UserManager::sharedInstance()->isPowerVip();
  bool passedOver = false;
  for (DownloadCellView* row : std::as_const(downloadCellViewDic)) {
    if (!isOn || isMember) {
      row->selectAllCell(isOn);
      continue;
    }
    for (EpisodeBtn* button : row->downloadShowBtn()) {
      if (!cards().cardOfEpisode(button->index)) continue;
      button->setSelected(!isClosedToViewer(button->index));
      passedOver |= !button->selected();
    }
  }
  if (passedOver) showAlertWithMessageText(kMembersOnlyNote, window());
  updateStartDownloadBtnValidate();
}

void DownloadWnd::clearSelectedItem() {
  for (DownloadCellView* row : std::as_const(downloadCellViewDic)) row->selectAllCell(false);
}

// startDownload() does not ask about limits again, so a member's choice must not outlast the
// session.
void DownloadWnd::loginOut() {
  clearSelectedItem();
  updateStartDownloadBtnValidate();
}

// Has to follow every change of the selection: the count, the check box and the download button
// are all derived here from the rows.
void DownloadWnd::updateStartDownloadBtnValidate() {
  qsizetype selected = 0;
  qsizetype available = 0;
  for (const DownloadCellView* row : std::as_const(downloadCellViewDic)) {
    selected += row->downloadSelectedIndex().size();
    available += row->curViewExistItemNum();
  }
  selectedPageCheckBoxBtn->setText(QString("全选当前页(%1)").arg(selected));
  // Without the first test, a page with nothing to choose would show as fully chosen, since 0
  // equals 0.
  selectedPageCheckBoxBtn->setChecked(available > 0 && selected == available);
  // startDownload() reads this flag.
  downloadBtn->disable = selected == 0;
  downloadBtn->updateEnable(selected > 0);
  downloadBtn->titleText->setTextColor(selected > 0 ? Qt::white : Qt::gray);
}

int DownloadWnd::numberOfRow(const CustomComboBoxView* view) const {
  return static_cast<int>(view->qualityArr.size());
}

void DownloadWnd::clickQualityBtn() {
  if (resolutionListView->isVisible()) return resolutionListView->hide();
  resolutionListView->setCurrentQuality(downloadResolutionBtn->titleText->text());
  resolutionListView->show();
}

// A refused quality leaves the shown label, the parameter and the stored setting as they were; the
// row still counts as handled.
bool DownloadWnd::SelectRow(int index) {
  const QString label = resolutionListView->qualityArr.value(index);
  resolutionListView->hide();
  if (!mayDownloadIn(VideoQualityTool::downloadQuality2QualityParam(label))) return true;
  showQuality(label);
  THDataManager::sharedManager()->importWithObject(qualityParam, settings_keys::kDownloadQuality);
  resolutionListView->setCurrentQuality(label);
  return true;
}

// The setting holds a parameter, so it is turned back into a label before the search. The fallback
// is shown but not stored.
void DownloadWnd::updateQualityControl() {
  const QString stored = VideoQualityTool::qualityParam2DownloadQuality(textOf(
      THDataManager::sharedManager()->exportWithObjectForKey(settings_keys::kDownloadQuality)));
  const QStringList& offered = resolutionListView->qualityArr;
  showQuality(offered.contains(stored) ? stored : VideoQualityTool::maxDownloadQuality(offered));
}

void DownloadWnd::showQuality(const QString& label) {
  downloadResolutionBtn->setTextTitle(presentText(label));
  // After the new text, because the chevron stands behind it.
  placeChevron();
  qualityParam = presentText(VideoQualityTool::downloadQuality2QualityParam(label));
}

bool DownloadWnd::mayDownloadIn(const QString& param) const {
  if (param != kMembersQuality || !UserManager::sharedInstance()->mmid.isEmpty()) return true;
  showAlertWithMessageText("亲~1080P仅支持会员下载", window());
  return false;
}

// The quality is checked again because updateQualityControl() can preselect one without asking
// mayDownloadIn().
void DownloadWnd::startDownload() {
  if (downloadBtn->disable || !mayDownloadIn(qualityParam)) return;
  QVariantList chosen;
  // QMap iterates by key, so episodes enter the request row by row from the top.
  for (const DownloadCellView* row : std::as_const(downloadCellViewDic)) {
    for (const int episode : row->downloadSelectedIndex()) {
      const MPCard* card = cards().cardOfEpisode(episode);
      // Happens on a page whose cards did not arrive. The request is posted even if this leaves
      // the array empty.
      if (!card) continue;
      chosen.append(QVariantMap{{"vid", card->vid}, {"title", card->title}, {"episode", episode}});
    }
  }
  QVariantMap request{{"vidArray", chosen}};
  MVHD_setObject(request, videoInfo.category, "category");
  MVHD_setObject(request, videoInfo.fid, "fid");
  MVHD_setObject(request, qualityParam, "quality");
  MVHD_setObject(request, type, "type");

  MVJsonClient::sharedInstance()->reportPV("mac_download",
                                           {{"addNum", QString::number(chosen.size())}},
                                           kReportTimeout, nullptr, nullptr);
  NUVNotification::syncPostNotify(commands::kDownloadVideosArray, request);
  window()->close();
}
