/*
 * Shows the items as rows of a scrolling table, under a title that depends on how far the table is
 * scrolled. First loading and later changes both run through loadHistoryList(), so the base's list
 * of item views stays empty here. The table asks for number, height and view of its rows through
 * callbacks that read the current view model, which must therefore be set before the table asks.
 */
#include "app/MainCenter/cms_components/list_component.h"

#include <QScrollBar>

#include "app/ComponentCenter/controls/views.h"
#include "app/MainCenter/cms_items/item_kinds.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/kit/pin_layout.h"

namespace {

constexpr int kTitleTop = 5;
constexpr int kTitleHeight = 30;
constexpr int kLeftMargin = 10;
constexpr int kSectionHeight = 25;
constexpr int kRowHeight = 60;
constexpr int kRowSpacing = 6;

MVTextField* makeTitle(QWidget* parent, const QString& text = {}) {
  return look::label(parent, look::fonts().fontPingfangMedium14(),
                     look::colors().moduleTitleColor(), text);
}

}  // namespace

CMSListComponentView::CMSListComponentView(QWidget* parent)
    : CMSComponentView(parent),
      historyListContainer(new MVView(this)),
      historyTitleLabel(makeTitle(this)),
      historyTableView(new kit::RowsView(
          {[this] { return int(rows().size()); }, [this](int row) { return heightOfRow(row); },
           [this](int row) { return viewForRow(row); }},
          this)) {
  historyListContainer->setBackgroundColor(look::colors().searchBackgroundColor());
  historyTableView->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  historyTableView->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  historyTableView->viewport()->setAutoFillBackground(false);
  historyTableView->widget()->setAutoFillBackground(false);
  historyTableView->setRowSpacing(kRowSpacing);
  // The bar is never displayed, but its value still changes with scrolling, and that is what
  // switches the title.
  connect(historyTableView->verticalScrollBar(), &QScrollBar::valueChanged, this,
          &CMSListComponentView::myBoundsChangeNotificationHandler);

  auto* pins = new kit::PinLayout(this);
  pins->pin(historyListContainer).fill();
  pins->pin(historyTitleLabel).top(kTitleTop).left(kLeftMargin).right().height(kTitleHeight);
  pins->pin(historyTableView).below(historyTitleLabel).left(kLeftMargin).right().bottom();
}

void CMSListComponentView::loadHistoryList() {
  const auto section = std::ranges::find_if(rows(), &CMSItemViewModel::isPlaceHolder);
  const bool found = section != rows().end();
  // Without a section, or with one in the very first row, this is 0 and the component's own title
  // stays.
  mPlaceHolderIndex = found ? int(section - rows().begin()) : 0;
  mPlaceHolderTitle = found ? (*section)->title : QString();
  // Collected before the reload, during which viewForRow() picks from them. Section titles fail
  // the cast and are made anew. The list is cleared afterwards, so that it holds no pointer to a
  // row that has gone.
  for (int row = 0; QWidget* view = historyTableView->rowView(row); ++row) {
    if (auto* item = dynamic_cast<CMSPlayListItemView*>(view)) mEarlierRows.append(item);
  }
  historyTableView->reloadData();
  mEarlierRows.clear();
  myBoundsChangeNotificationHandler();
}

int CMSListComponentView::heightOfRow(int row) const {
  const ItemViewModel item = rows().value(row);
  return item && item->isPlaceHolder ? kSectionHeight : kRowHeight;
}

QWidget* CMSListComponentView::viewForRow(int row) {
  const ItemViewModel& item = rows()[row];
  if (item->isPlaceHolder) return makeTitle(historyTableView->widget(), item->title);
  const auto earlier = std::ranges::find_if(mEarlierRows, [&](const CMSPlayListItemView* view) {
    return view->itemViewModel()->imgURL == item->imgURL;
  });
  if (earlier == mEarlierRows.end())
    return CMSItemView::initWithItemViewModel<CMSPlayListItemView>(item,
                                                                   historyTableView->widget());
  CMSPlayListItemView* view = *earlier;
  // Taken out so that no second row gets the same widget: if two items share a picture and one
  // earlier view has it, the second item gets a new view.
  mEarlierRows.erase(earlier);
  view->updateWithViewModel(item);
  return view;
}

void CMSListComponentView::myBoundsChangeNotificationHandler() {
  const QWidget* section =
      mPlaceHolderIndex > 0 ? historyTableView->rowView(mPlaceHolderIndex) : nullptr;
  // With rows from 0 on and three cards before it, the section starts at 3 * (60 + 6) = 198 and
  // its bottom is 222, so the title changes from a scroll value of 223.
  const bool isPassed =
      section && section->geometry().bottom() < historyTableView->verticalScrollBar()->value();
  historyTitleLabel->setText(isPassed ? mPlaceHolderTitle : componentVM()->title());
}
