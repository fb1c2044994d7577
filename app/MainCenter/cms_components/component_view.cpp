#include "app/MainCenter/cms_components/component_view.h"

#include <cmath>

#include "app/ComponentCenter/controls/view_additions.h"
#include "app/MainCenter/cms_items/item_kinds.h"
#include "app/MainCenter/cms_view_models/exposure_reporter.h"

namespace {

constexpr int kMostBesideFocus = 5;

}  // namespace

void CMSComponentView::build(const ComponentViewModel& model) {
  mBuiltFor = model;
  setComponentVM(model);
  loadSubviews();
}

void CMSComponentView::setComponentVM(const ComponentViewModel& model) {
  const bool isBuilt = mComponentVM != nullptr;
  disconnect(mBinding);
  mComponentVM = model;
  const auto follow = [this] { showItems(mComponentVM->showingItemViewModels()); };
  mBinding =
      connect(model.get(), &CMSComponentViewModel::showingItemViewModelsChanged, this, follow);
  if (isBuilt) follow();
}

void CMSComponentView::loadItemViews(
    const std::function<CMSItemView*(const ItemViewModel&, int)>& make) {
  for (const ItemViewModel& item : mComponentVM->showingItemViewModels()) {
    const int index = int(mItemViews.size());
    prepareItem(*item, index);
    mItemViews.append(make(item, index));
    if (leavesEmpty(*item)) mItemViews.last()->hide();
  }
  updateFrameWithCalculatedResult(mComponentVM->initialMatrix(), true);
}

void CMSComponentView::showItems(const ItemViewModels& items) {
  for (int index = 0; index < mItemViews.size(); ++index) {
    const ItemViewModel item = items.value(index);
    mItemViews[index]->setVisible(item && !leavesEmpty(*item));
    if (!item) continue;
    prepareItem(*item, index);
    mItemViews[index]->updateWithViewModel(item);
  }
}

void CMSComponentView::prepareItem(CMSItemViewModel& item, int) const {
  item.type = mBuiltFor->itemType();
  item.resizeType = CMSItemViewModel::kToMaxWidth;
}

void CMSComponentView::updateFrameWithCalculatedResult(const CMSComponentCalculatedResult& result,
                                                       bool ignoreVisibleRect) {
  if (!ignoreVisibleRect && !view::isVisible(this)) return;
  for (int index = 0; index < mItemViews.size(); ++index) {
    view::setFrameWithIntegral(mItemViews[index], frameOfItem(index, result));
    if (ignoreVisibleRect && isVisible()) mItemViews[index]->viewDidEndLiveResize();
  }
  didPlaceItems();
}

QRectF CMSComponentView::frameOfItem(int index, const CMSComponentCalculatedResult& result) const {
  const auto [row, column] = std::div(index, mBuiltFor->columns());
  return {std::trunc((result.itemWidth + mBuiltFor->itemHorizontalSpacing()) * column),
          std::trunc((result.itemHeight + mBuiltFor->itemVerticalSpacing()) * row),
          result.itemWidth, result.itemHeight};
}

QList<CMSItemView*> CMSComponentView::visibleItemViews() const {
  QList<CMSItemView*> views = mItemViews;
  views.removeIf([](const QWidget* item) {
    return item->size().isEmpty() || view::visibleRect(item) != item->rect();
  });
  return views;
}

ItemViewModels CMSComponentView::reportExposureItemsWithReportedObjs(
    const QSet<QString>& reported) const {
  ItemViewModels seen;
  for (const CMSItemView* view : visibleItemViews()) {
    const ItemViewModel& item = view->itemViewModel();
    if (item->spmString.isNull() || reported.contains(item->spmString)) continue;
    reportExposureOf(*item);
    seen.append(item);
  }
  return seen;
}

void CMSComponentView::reportNewItems() const {
  MVPageExposureReporter* reporter = MVPageExposureReporter::sharedInstance();
  reporter->addNewReportObjectWithItemViewModels(
      reportExposureItemsWithReportedObjs(reporter->reportedItems()));
}

void CMSTileComponentView::loadSubviews() {
  loadItemViews([this](const ItemViewModel& item, int) {
    return CMSItemView::initWithItemViewModel(item, this);
  });
}

void CMSPictureComponentView::loadSubviews() {
  loadItemViews([this](const ItemViewModel& item, int) -> CMSItemView* {
    if (componentVM()->type == CMSComponentTypePicListCircle)
      return CMSItemView::initWithItemViewModel<CMSPictureCircleItemView>(item, this);
    return CMSItemView::initWithItemViewModel<CMSPictureItemView>(item, this);
  });
}

void CMSFocusHorizontalComponentView::loadSubviews() {
  loadItemViews([this](const ItemViewModel& item, int) {
    return CMSItemView::itemViewWithViewModel(item, this);
  });
}

void CMSFocusHorizontalComponentView::prepareItem(CMSItemViewModel& item, int index) const {
  CMSComponentView::prepareItem(item, index);
  item.type = index == 0 ? CMSItemViewModel::kFocus : CMSItemViewModel::kHorizontal;
}

QRectF CMSFocusHorizontalComponentView::frameOfItem(
    int index, const CMSComponentCalculatedResult& result) const {
  const qreal across = result.itemWidth + builtFor().itemHorizontalSpacing();
  const qreal down = result.itemHeight + builtFor().itemVerticalSpacing();
  if (index == 0) return {0, 0, across + result.itemWidth, down + result.itemHeight};
  const bool isUpper = index <= firstLineCount();
  const int place = index - 1 - (isUpper ? 0 : firstLineCount());
  if (place >= kMostBesideFocus) return {};
  return {std::trunc(across * (2 + place)), isUpper ? 0 : down, result.itemWidth,
          result.itemHeight};
}
