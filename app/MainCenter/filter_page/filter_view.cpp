/*
 * Stacks one row per category and turns picks into request parameters. A pick goes from the row
 * through the view model, which holds the values chosen so far, to the delegate; the first row
 * then gets or loses the chip for it. Rows and the view model's categories share the same order,
 * so an index in one is valid in the other. Changes of the fold state are reported to the delegate
 * as a total height.
 */
#include "app/MainCenter/filter_page/filter_view.h"

#include "app/ComponentCenter/controls/buttons.h"
#include "app/kit/images.h"
#include "sdk/values/safe_value.h"

void CMSFilterView::reloadWith(const CMSFilterItem& item, const QString& channelName) {
  const QList<CMSFilterCategory>& categories = item.filterCategories;
  viewModel.selectedFilterItem = item;
  viewModel.currentChannel = channelName;
  viewModel.setCategoryItems(categories);
  viewModel.resetRequestParams();
  // The property names the category that the tab itself fixes, and the tab's title is its value.
  // Tab "爱情" with "类型" always asks for that type, and the row is hidden.
  const QString fixedTitle = MVHD_stringValueForKey(item.property, "filterType");
  mCurrentSecondChannelValue =
      fixedTitle.isEmpty() ? Condition() : Condition{fixedTitle, presentText(item.title)};

  // Rows are reused when their number fits; otherwise all are made anew by the loop.
  if (categories.size() != mFilterRowViews.size()) removeAllRows();
  for (int index = 0; index < categories.size(); ++index) {
    if (index == mFilterRowViews.size()) addRow();
    mFilterRowViews[index]->reloadWithCategory(categories[index]);
    mFilterRowViews[index]->hideIfCategoryTitle(mCurrentSecondChannelValue.title);
  }
  applyCollapseState();
  if (categories.isEmpty()) return;
  // Filling a row selects its first choice without telling anyone, so the first category's value
  // has to be entered here before the request goes out.
  viewModel.updateRequestParams(categories.first().title,
                                categories.first().filterDataItems.value(0).title);
  reapplyCurrentState();
}

void CMSFilterView::reapplyCurrentState() {
  if (!mFilterRowViews.isEmpty())
    send(mCurrentSecondChannelValue.title, mCurrentSecondChannelValue.value);
}

void CMSFilterView::send(const QString& categoryTitle, const QString& value) {
  const QVariantMap params = viewModel.updateRequestParams(categoryTitle, value);
  // The old count does not belong to the new parameters. It goes before the delegate is told, so a
  // count that comes back is not hidden.
  mFilterRowViews.first()->forgetTotalResultCount();
  if (delegate) delegate->cmsFilterViewDidUpdateRequestParams(this, params);
}

void CMSFilterView::addRow() {
  // The new row is first if the list is still empty; the argument is evaluated before the row is
  // added.
  auto* row = mFilterRowViews.emplace_back(new CMSFilterRowView(mFilterRowViews.isEmpty(), this));
  row->resize(width(), 0);
  row->delegate = this;
}

void CMSFilterView::removeAllRows() {
  for (CMSFilterRowView* row : std::exchange(mFilterRowViews, {})) {
    row->hide();
    row->deleteLater();
  }
}

void CMSFilterView::resizeEvent(QResizeEvent*) {
  // Sets just the width; the row's own layout then wraps the buttons and corrects the height.
  for (CMSFilterRowView* row : std::as_const(mFilterRowViews)) row->resize(width(), row->height());
}

void CMSFilterView::showResultCount(int64_t count) {
  if (!mFilterRowViews.isEmpty()) mFilterRowViews.first()->updateTotalResultCount(count);
}

void CMSFilterView::setIsCollapsed(bool collapsed) {
  mIsCollapsed = collapsed;
  applyCollapseState();
}

// Places all rows even when folded, and only the reported height differs: rows of 40, 30 and 30
// give 100 open and 40 folded.
void CMSFilterView::applyCollapseState() {
  int selfHeight = 0;
  for (CMSFilterRowView* row : std::as_const(mFilterRowViews)) {
    row->move(0, selfHeight);
    selfHeight += row->height();
  }
  if (CMSFilterRowView* first = mFilterRowViews.value(0)) {
    first->collapseButton->setImage(
        kit::image(mIsCollapsed ? "filterview_down_button" : "filterview_up_button"));
    first->collapseButton->setAccessibleName(mIsCollapsed ? "展开筛选" : "收起筛选");
  }
  if (delegate)
    delegate->cmsFilterViewTotalHeightDidChange(this, mIsCollapsed ? firstRowHeight() : selfHeight);
}

void CMSFilterView::filterRowViewDidClickCollapse(CMSFilterRowView*) {
  setIsCollapsed(!mIsCollapsed);
  // Reported for a click only, so the delegate can tell the viewer's choice from a fold caused by
  // scrolling.
  if (delegate) delegate->cmsFilterViewCollapseDidChange(this);
}

void CMSFilterView::filterRowViewDidRemoveCondition(CMSFilterRowView*, const QString& key) {
  if (const auto index = viewModel.categoryIndexForTitle(key))
    mFilterRowViews[*index]->resetToFirstItem();
}

void CMSFilterView::filterRowViewDidSelectItem(CMSFilterRowView* row, int index,
                                               const CMSFilterDataItem& item,
                                               bool updatesCondition) {
  const qsizetype place = mFilterRowViews.indexOf(row);
  // A removed row lives on until the event loop deletes it; it has no category any more.
  if (place < 0) return;
  const QString category = viewModel.categoryItems()[place].title;
  send(category, item.title);
  // The first choice stands for no condition, so its null value removes the chip.
  if (updatesCondition)
    mFilterRowViews.first()->updateCondition(category,
                                             index == 0 ? QString() : presentText(item.title));
  qInfo("%s: %s", qUtf8Printable(category), qUtf8Printable(item.title));
}
