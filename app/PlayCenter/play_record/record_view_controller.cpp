/*
 * Shows the play history as a small list and starts the film whose row is clicked. The rows are
 * built from mRows, a copy of the manager's list taken at each reload. Clicks and deletions
 * therefore look the entry up in the manager again instead of using the row's number. A click
 * posts a play request, closes the popover and reloads the rows. Showing and hiding the view
 * report the page to analytics, and hiding it also reports the entries as seen.
 */
#include "app/PlayCenter/play_record/record_view_controller.h"

#include <QBoxLayout>
#include <QDebug>
#include <QPainter>

#include "app/ComponentCenter/analytics/analytics.h"
#include "app/ComponentCenter/containers/popover.h"
#include "app/ComponentCenter/controls/image_button.h"
#include "app/ComponentCenter/controls/popup_look.h"
#include "app/ComponentCenter/controls/screen_reader.h"
#include "app/ComponentCenter/controls/text_views.h"
#include "app/ComponentCenter/controls/theme.h"
#include "app/NUVNotification/commands.h"
#include "app/PlayCenter/models/play_request.h"
#include "app/PlayCenter/play_record/play_record_manage.h"
#include "app/PlayCenter/views/play_look.h"
#include "app/kit/pin_layout.h"
#include "sdk/values/safe_value.h"

using namespace play_look;

namespace {

constexpr int kWidth = 280;
constexpr int kRowHeight = 26;
constexpr int kFewestRows = 3;
constexpr int kHeadHeight = 36;
constexpr int kPadding = 12;
// The table stands 4 in from the edge, and a cell takes these 4 off its own padding: 4 + 8 puts
// the titles at 12, in line with the heading.
constexpr int kRowInset = 4;
constexpr int kHoverRadius = 4;

MVColorManager* colors() { return MVColorManager::sharedManager(); }
PlayRecordManage* playRecordManage() { return PlayRecordManage::sharedInstance(); }

QString scmOf(const NUVPlayLogItemModel& item) {
  return MVHD_stringValueForKey(item.playParam, "scm");
}

MirvoMacAnalytics::TrackInfo trackInfoOf(const NUVPlayLogItemModel& item) {
  const QVariant info = MVHD_dictionaryValueForKey(item.playParam, "track_info");
  if (!info.isValid()) return {};
  return info.toMap();
}

}  // namespace

PlayRecordCellView::PlayRecordCellView(const NUVPlayLogItemModel& item,
                                       std::function<void()> deleteAction)
    : userNameTextField(makeLabel(this, item.videoTitle, 13, colors()->moduleTitleColor())),
      progressTextField(makeLabel(this, "", 12, colors()->searchTextColor())),
      delButton(makeImageButton(this, "panel_close", "删除", std::move(deleteAction))) {
  setCursor(Qt::PointingHandCursor);
  // The row is reached with Tab, while a mouse click doesn't move the focus to it.
  setFocusPolicy(Qt::TabFocus);
  setPlainToolTip(this, item.videoTitle);
  setAccessibleName(item.videoTitle);
  // A percentage outside 0 to 100 isn't shown; the label stays empty.
  if (item.playpercent >= 0 && item.playpercent <= 100)
    progressTextField->setText(QString::number(item.playpercent) + '%');
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins(kPadding - kRowInset, 0, kPadding / 2 - kRowInset, 0);
  row->addWidget(userNameTextField, 1);
  row->addWidget(progressTextField);
  row->addWidget(delButton);
}

void PlayRecordCellView::paintEvent(QPaintEvent*) {
  if (!isMouseIn()) return;
  QPainter painter(this);
  kit::Layer{.background = popup_look::kHover, .cornerRadius = kHoverRadius}.paint(painter, rect());
}

// rowsSource() is called before mRows is constructed, since tableView is declared first. It may
// therefore only capture this, and must leave reading the rows to its callbacks.
RecordViewController::RecordViewController(QWidget* parent)
    : MVView(parent),
      tableView(new NUVSubClickableTableView(rowsSource(), this)),
      messageLabel(makeLabel(this, "还没有播放记录", 13, colors()->searchTextColor())) {
  setBackgroundColor({});
  messageLabel->setAlignment(Qt::AlignCenter);
  auto* pins = new kit::PinLayout(this);
  pins->pin(makeLabel(this, "播放记录", 12, colors()->searchTextColor()))
      .left(kPadding)
      .right()
      .top()
      .height(kHeadHeight);
  pins->pin(tableView).left(kRowInset).right(kRowInset).top(kHeadHeight);
  pins->pin(messageLabel).left().right().top(kHeadHeight).bottom(kHeadHeight / 2);
  connect(tableView, &kit::RowsView::selectionChanged, this,
          &RecordViewController::tableViewSelectionDidChange);
  reloadPlayLogData();
}

kit::RowsSource RecordViewController::rowsSource() {
  return {
      .numberOfRows = [this] { return int(mRows.size()); },
      .heightOfRow = [](int) { return kRowHeight; },
      .viewForRow =
          [this](int row) {
            // The button's action holds a copy of the item, so it still names the right entry
            // after the history has moved on.
            return new PlayRecordCellView(mRows[row],
                                          [this, item = mRows[row]] { deletePlayRecord(item); });
          },
      .shouldSelectRow = [](int) { return true; },
  };
}

void RecordViewController::setPopoverDegelate(NUVPopover* popover) { mPopoverDegelate = popover; }

void RecordViewController::reloadPlayLogData() {
  reloadRows();
  // With fewer than three rows the height stays at 36 + 3 * 26 + 6 = 120, which leaves room for
  // the message of an empty history. Ten rows give 302.
  resize(kWidth,
         kHeadHeight + std::max(int(mRows.size()), kFewestRows) * kRowHeight + kPadding / 2);
}

// Leaves the view's size alone, so the popover doesn't shrink under the pointer when a row is
// deleted.
void RecordViewController::reloadRows() {
  mRows = playRecordManage()->showPlayLogArray();
  tableView->reloadData();
  messageLabel->setVisible(mRows.isEmpty());
}

void RecordViewController::deletePlayRecord(const NUVPlayLogItemModel& item) {
  // The index is looked up at the moment of deletion, because plays since the last reload may have
  // shifted it.
  playRecordManage()->delPlayRecord(playRecordManage()->indexOf(item));
  reloadRows();
}

QString RecordViewController::spmC() const {
  return playRecordManage()->isLocalRecord() ? "local" : "online";
}

QString RecordViewController::spmOf(const NUVPlayLogItemModel& item) const {
  return QStringList{controlName, spmC(), item.videoid}.join('.');
}

void RecordViewController::showEvent(QShowEvent* event) {
  // Spontaneous events come from the window system, for example when the window is minimised.
  // Skipping them here and in hideEvent keeps the page's start and end in pairs.
  if (!event->spontaneous())
    MirvoMacAnalytics::sharedInstance()->collectSPMPageStart(this, pageName, {}, {});
}

void RecordViewController::hideEvent(QHideEvent* event) {
  if (event->spontaneous()) return;
  auto* analytics = MirvoMacAnalytics::sharedInstance();
  analytics->collectSPMPageEnd(this, pageName, {}, {{command_keys::kSpmCnt, controlName}});
  for (const auto& item : playRecordManage()->showPlayLogArray()) {
    analytics->reportExposure(pageName, spmOf(item), scmOf(item), trackInfoOf(item));
  }
}

void RecordViewController::tableViewSelectionDidChange(int row) {
  // A negative row means that nothing is selected, and a negative index that the entry has left
  // the history; neither plays anything. The item is read from the manager, so it resumes at the
  // latest place and not at the one the row was built with. mRows must be read before reloadRows()
  // replaces it.
  const qsizetype index = row < 0 ? -1 : playRecordManage()->indexOf(mRows[row]);
  if (index >= 0) play(playRecordManage()->playRecordItems()[index]);
  if (mPopoverDegelate) mPopoverDegelate->close();
  reloadRows();
}

void RecordViewController::play(const NUVPlayLogItemModel& item) {
  using namespace command_keys;
  const QString spm = spmOf(item);
  // The resume point is in seconds and the request in milliseconds: 95 becomes 95'000.
  QVariantMap request{{"point", double(item.resumePoint()) * kMillisecondsPerSecond},
                      {kVvSource, "mac_playedlist"},
                      {kSpmUrl, spm},
                      {kScm, spm},
                      {kPageName, pageName}};
  MVHD_setObject(request, item.videoid, kVid);
  MVHD_setObject(request, item.albumid, kFid);
  if (!item.langName.isEmpty()) request["lang"] = item.langName;
  qInfo("播放记录点击 isLocal: %d, showid: %s, vid:%s", playRecordManage()->isLocalRecord(),
        qUtf8Printable(item.showid), qUtf8Printable(item.videoid));
  MirvoMacAnalytics::sharedInstance()->reportControlClick(pageName, spm, spm, scmOf(item),
                                                          trackInfoOf(item));
  // The request is posted rather than handled here, so the popover closes without waiting for the
  // film to start.
  NUVNotification::asyncPostNotify(commands::kPlayVideo, request);
}
