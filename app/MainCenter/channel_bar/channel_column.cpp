#include "app/MainCenter/channel_bar/channel_column.h"

#include <QKeyEvent>
#include <QScrollBar>
#include <QTimer>

#include "app/ComponentCenter/containers/scroll_view.h"
#include "app/ComponentCenter/tabs/channel_buttons.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/NUVNotification/commands.h"
#include "app/kit/pin_layout.h"
#include "sdk/kit/notifications.h"

namespace {

constexpr int kRowHeight = 38;
constexpr int kNoRow = -1;
constexpr std::chrono::milliseconds kScrollDelay{100};

void setUpLook(CMSChannelButton* button) {
  const MVColorManager& colors = look::colors();
  button->midTextAlignment = false;
  button->titlePositionOffsetX = 8;
  button->backgroundColor = colors.mainBackgroundColor();
  button->normalBackgroundColor = Qt::transparent;
  button->selectedBackgroundColor = colors.channelSelectedBackgroundColor();
  button->normalTextColor = colors.channelNormalTitleColor();
  button->selectedTextColor = button->hoverColor = colors.channelSelectedTitleColor();
  button->normalFont = look::fonts().fontYaheiRegular14();
  button->selectedFont = look::fonts().fontYaheiBold14();
  button->setChangeCursorWhenHover(true);
  button->setFocusPolicy(Qt::TabFocus);
}

// The keys are for the page beside it.
class ColumnScrollView : public MVScrollView {
 public:
  using MVScrollView::MVScrollView;

 protected:
  void keyPressEvent(QKeyEvent* event) override { event->ignore(); }
};

}  // namespace

CMSChannelView::CMSChannelView(kit::RowsSource source, QWidget* parent)
    : MVView(parent),
      tableContainerView(new ColumnScrollView(this)),
      tableView(new NUVSubClickableTableView(std::move(source))) {
  setBackgroundColor(look::colors().mainBackgroundColor());
  tableContainerView->setWidgetResizable(true);
  tableContainerView->setDocumentView(tableView);
  tableContainerView->outerScroller()->setKnobColor(look::colors().scrollerColor());
  (new kit::PinLayout(this))->pin(tableContainerView).fill();
  // The first layout may have moved it.
  QTimer::singleShot(kScrollDelay, this, [this] {
    qInfo("scroo to point");
    tableContainerView->verticalScrollBar()->setValue(0);
  });
}

CMSChannelViewController::CMSChannelViewController(QWidget* parent)
    : QWidget(parent),
      cmsChannelVM(new CMSChannelViewModel(this)),
      channelView(new CMSChannelView(
          {[this] { return cmsChannelVM->channelCount(); }, [](int) { return kRowHeight; },
           [this](int row) { return viewForRow(row); }},
          this)) {
  (new kit::PinLayout(this))->pin(channelView).fill();
  channelView->reload();
  kit::Notifications::observe(commands::kBuildinWebView, this,
                              [this](auto&) { channelClick(kNoRow); });
  connect(cmsChannelVM, &CMSChannelViewModel::refreshChannelViewSubject, this,
          &CMSChannelViewController::followNewList);
}

void CMSChannelViewController::showEvent(QShowEvent*) {
  if (!std::exchange(mHaveFirstAppear, true)) loadFirstChannel();
}

QWidget* CMSChannelViewController::viewForRow(int row) {
  const QString title = cmsChannelVM->channelTitle(row);
  if (title.isNull()) {
    mChannelBtnArray.remove(row);
    return nullptr;
  }
  QPointer<CMSChannelButton>& button = mChannelBtnArray[row];
  if (!button) {
    button = new CMSChannelButton(this);
    button->tag = row;
    setUpLook(button);
    connect(button, &QAbstractButton::clicked, this, [this, row] { channelClick(row); });
  }
  button->setTitle(title);
  return button;
}

void CMSChannelViewController::followNewList() {
  mChannelBtnArray.removeIf(
      [this](const auto& row) { return row.key() >= cmsChannelVM->channelCount(); });
  channelView->reload();
  if (!mHaveFirstAppear || mSelectedRow == kNoRow || !delegate) return;
  for (int row = 0; row < cmsChannelVM->channelCount(); ++row) {
    if (delegate->keepPageAmong(cmsChannelVM->secondChannel(row))) return select(row);
  }
  delegate->isPageCovered() ? select(kNoRow) : loadFirstChannel();
}

void CMSChannelViewController::setCovered(bool covered) {
  mIsCovered = covered;
  select(mSelectedRow);
}

void CMSChannelViewController::select(int row) {
  mSelectedRow = row;
  for (CMSChannelButton* button : std::as_const(mChannelBtnArray))
    button->setSelected(!mIsCovered && button->tag == row);
}

void CMSChannelViewController::channelClick(int row) {
  select(row);
  if (delegate) delegate->loadSecondChannelView(cmsChannelVM->secondChannel(row));
}
