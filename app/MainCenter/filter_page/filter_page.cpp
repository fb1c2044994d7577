/*
 * Connects the filter with the result list below it. New parameters from the filter clear and
 * reload the results, and the height it reports decides where the list begins. The scroll offset
 * of the results folds the filter on the way down and opens it near the top.
 */
#include "app/MainCenter/filter_page/filter_page.h"

#include "app/MainCenter/cms_items/page_look.h"
#include "app/MainCenter/cms_modules/module_list.h"

namespace {

constexpr int kCollapseDistance = 300;

}  // namespace

CMSFilterViewController::CMSFilterViewController(QWidget* parent)
    : MVView(parent),
      filterView(new CMSFilterView(this)),
      filterResultView(new CMSFilterResultView(this)) {
  setBackgroundColor(look::colors().cmsBackgroundColor());
  filterView->delegate = this;
  filterResultView->delegate = this;
}

void CMSFilterViewController::placeViews() {
  const int rowWidth = std::min(width(), ModuleList::kTableViewMaxWidth);
  filterView->setGeometry((width() - rowWidth) / 2, 0, rowWidth, mFilterHeight);
  filterResultView->setGeometry(0, mFilterHeight, width(), std::max(0, height() - mFilterHeight));
}

void CMSFilterViewController::reloadWith(const CMSFilterItem& item, const QString& channelName) {
  clean();
  filterView->reloadWith(item, channelName);
}

void CMSFilterViewController::reloadCurrentPage() {
  clean();
  filterView->reapplyCurrentState();
}

void CMSFilterViewController::cmsFilterViewTotalHeightDidChange(CMSFilterView*, int height) {
  // Lays out only when the height differs, as the filter may report the same one repeatedly.
  if (std::exchange(mFilterHeight, height) != height) placeViews();
}

void CMSFilterViewController::cmsFilterViewDidUpdateRequestParams(CMSFilterView*,
                                                                  const QVariantMap& params) {
  clean();
  filterResultView->reloadWith(params);
}

void CMSFilterViewController::cmsFilterResultViewDidScrollToOffset(CMSFilterResultView*,
                                                                   int offset) {
  // The distance counts from where the viewer last used the button: opened at offset 500, the
  // filter folds beyond 800.
  if (!filterView->isCollapsed() && offset - mScrollOffsetStart > kCollapseDistance) {
    // Folding makes room. A list that would then be back near its top would open the filter again.
    const int gained = mFilterHeight - filterView->firstRowHeight();
    // The largest offset the list can reach. With content of 1500 in a list of 700 it is 800; if
    // folding gains 150, 650 remain, which is enough to fold.
    const int farthest =
        filterResultView->list->tableView->height() - filterResultView->list->height();
    if (farthest - gained >= kCollapseDistance) filterView->setIsCollapsed(true);
  } else if (filterView->isCollapsed() && offset < kCollapseDistance) {
    // Folding by code does not reset the start, so it is done here; the next fold is again
    // measured from the top.
    mScrollOffsetStart = 0;
    filterView->setIsCollapsed(false);
  }
}
