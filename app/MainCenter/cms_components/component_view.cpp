/*
 * Builds the item views of a component, places them and refills them when the view model shows
 * other items. In loadSubviews() a subclass hands over a maker of item views: loadItemViews() uses
 * it at once, while reserveItemViews() stores it until makeItemView() is called. The number of
 * places is fixed then, and later items go into the same places. Tile views make theirs when items
 * are placed or the window comes near; the view with the large card makes them at once and
 * computes its own frames.
 */
#include "app/MainCenter/cms_components/component_view.h"

#include <cmath>

#include "app/ComponentCenter/controls/view_additions.h"
#include "app/MainCenter/cms_items/item_kinds.h"
#include "app/MainCenter/cms_view_models/exposure_reporter.h"

namespace {

// Counted in each of the two lines, so at most ten posters stand beside the large card.
constexpr int kMostBesideFocus = 5;
// In heights of the window.
constexpr qreal kMakeWithin = 0.75;
// So few that no frame of scrolling is late.
constexpr int kMadeAtATime = 4;

}  // namespace

// Both models must be set before loadSubviews(), which takes the number of items from one and
// their type and frames from the other.
void CMSComponentView::build(const ComponentViewModel& model) {
  mBuiltFor = model;
  setComponentVM(model);
  loadSubviews();
}

void CMSComponentView::setComponentVM(const ComponentViewModel& model) {
  // On the first call, from build(), nothing is refilled, since loadSubviews() is still to come.
  const bool isBuilt = mComponentVM != nullptr;
  disconnect(mBinding);
  mComponentVM = model;
  const auto follow = [this] { showItems(mComponentVM->showingItemViewModels()); };
  mBinding =
      connect(model.get(), &CMSComponentViewModel::showingItemViewModelsChanged, this, follow);
  if (isBuilt) follow();
}

void CMSComponentView::loadItemViews(ItemViewMaker make) {
  reserveItemViews(std::move(make));
  for (int index = 0; index < mItemViews.size(); ++index) makeItemView(index);
  updateFrameWithCalculatedResult(mComponentVM->initialMatrix(), true);
}

void CMSComponentView::reserveItemViews(ItemViewMaker make) {
  mMakeItemView = std::move(make);
  // New places start as null. A later list that is longer than this shows only its first items.
  mItemViews.resize(mComponentVM->showingItemViewModels().size());
}

CMSItemView* CMSComponentView::makeItemView(int index) {
  const ItemViewModel item = mComponentVM->showingItemViewModels().value(index);
  if (!item || leavesEmpty(*item, index)) return nullptr;
  // Prepared before the maker runs, so that it finds the type and the way of resizing already set
  // on the item.
  prepareItem(*item, index);
  return mItemViews[index] = mMakeItemView(item, index);
}

void CMSComponentView::showItems(const ItemViewModels& items) {
  for (int index = 0; index < mItemViews.size(); ++index) {
    if (!mItemViews[index]) continue;
    const ItemViewModel item = items.value(index);
    // With ten views and six items, value() gives null for places 6 to 9. Those views are hidden
    // and keep their old item.
    mItemViews[index]->setVisible(item && !leavesEmpty(*item, index));
    if (!item) continue;
    prepareItem(*item, index);
    mItemViews[index]->updateWithViewModel(item);
  }
}

// Writes into the view model's own item, not into a copy.
void CMSComponentView::prepareItem(CMSItemViewModel& item, int) const {
  item.type = mBuiltFor->itemType();
  item.resizeType = CMSItemViewModel::kToMaxWidth;
}

void CMSComponentView::updateFrameWithCalculatedResult(const CMSComponentCalculatedResult& result,
                                                       bool ignoreVisibleRect) {
  if (!ignoreVisibleRect && !view::isVisible(this)) return;
  for (int index = 0; index < mItemViews.size(); ++index) {
    if (!mItemViews[index]) continue;
    view::setFrameWithIntegral(mItemViews[index], frameOfItem(index, result));
    if (ignoreVisibleRect && isVisible()) mItemViews[index]->viewDidEndLiveResize();
  }
  didPlaceItems();
}

QRectF CMSComponentView::frameOfItem(int index, const CMSComponentCalculatedResult& result) const {
  // The quotient is the row and the remainder the column, so columns() must not be 0. With 5
  // columns, index 7 is in row 1, column 2; at 100.6 wide and 12 apart it starts at 225.2, cut to
  // 225.
  const auto [row, column] = std::div(index, mBuiltFor->columns());
  return {std::trunc((result.itemWidth + mBuiltFor->itemHorizontalSpacing()) * column),
          std::trunc((result.itemHeight + mBuiltFor->itemVerticalSpacing()) * row),
          result.itemWidth, result.itemHeight};
}

QList<CMSItemView*> CMSComponentView::visibleItemViews() const {
  QList<CMSItemView*> views = mItemViews;
  views.removeIf([](const QWidget* item) {
    return !item || item->size().isEmpty() || view::visibleRect(item) != item->rect();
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
  // The argument is evaluated first: the reports go out, then their items are recorded, so that
  // the next call can leave them out.
  reporter->addNewReportObjectWithItemViewModels(
      reportExposureItemsWithReportedObjs(reporter->reportedItems()));
}

void CMSTileComponentView::loadSubviews() {
  reserveItemViews([this](const ItemViewModel& item, int) {
    return CMSItemView::initWithItemViewModel(item, this);
  });
}

// The base refills only views that exist. A place whose item was a placeholder may have a real one
// now, and needs its view made.
void CMSTileComponentView::showItems(const ItemViewModels& items) {
  CMSComponentView::showItems(items);
  didPlaceItems();
}

// What can be seen is never missing.
void CMSTileComponentView::didPlaceItems() {
  // The limit is the number of places, so nothing in sight has to wait for another round.
  makeItemViewsIn(view::visibleRect(itemArea()), int(allItemViews().size()));
}

void CMSTileComponentView::review(qreal distance) {
  if (distance > kMakeWithin || !isVisible()) return;
  didPlaceItems();
  const int ahead = int(kMakeWithin * window()->height());
  const QRect near = window()->rect().adjusted(0, -ahead, 0, ahead);
  const QWidget* area = itemArea();
  // Moves the strip from window to area coordinates. In a window 800 high it spans -600 to 1400;
  // for an area that starts at 1000 that becomes -1600 to 400, of which 0 to 400 is left.
  if (makeItemViewsIn(area->rect() & near.translated(-area->mapTo(window(), QPoint())),
                      kMadeAtATime))
    scheduleReview();
}

bool CMSTileComponentView::makeItemViewsIn(const QRect& part, int most) {
  if (part.isEmpty()) return false;
  const CMSComponentCalculatedResult result = builtFor().initialMatrix();
  for (int index = 0; index < allItemViews().size() && most > 0; ++index) {
    if (allItemViews()[index]) continue;
    const QRectF frame = frameOfItem(index, result);
    if (!frame.intersects(part)) continue;
    CMSItemView* made = makeItemView(index);
    if (!made) continue;
    view::setFrameWithIntegral(made, frame);
    // Qt keeps a child that is added to a visible parent hidden until it is shown.
    made->show();
    --most;
  }
  // Also true if exactly the last ones were made; the next round then makes none and ends the
  // chain.
  return most == 0;
}

void CMSPictureComponentView::loadSubviews() {
  reserveItemViews([this](const ItemViewModel& item, int) -> CMSItemView* {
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
  // The base sets a type too, so it has to run before the type is chosen by place.
  CMSComponentView::prepareItem(item, index);
  item.type = index == 0 ? CMSItemViewModel::kFocus : CMSItemViewModel::kHorizontal;
}

bool CMSFocusHorizontalComponentView::leavesEmpty(const CMSItemViewModel&, int index) const {
  return index > 0 && placeInLine(index) >= kMostBesideFocus;
}

QRectF CMSFocusHorizontalComponentView::frameOfItem(
    int index, const CMSComponentCalculatedResult& result) const {
  // The large card covers two columns and two lines with the gaps between. With items 100 wide and
  // 10 apart it is 210 wide, and the lines start at 220. Of nine places, 1 to 4 are in the first
  // line and 5 to 8 in the second.
  const qreal across = result.itemWidth + builtFor().itemHorizontalSpacing();
  const qreal down = result.itemHeight + builtFor().itemVerticalSpacing();
  if (index == 0) return {0, 0, across + result.itemWidth, down + result.itemHeight};
  return {std::trunc(across * (2 + placeInLine(index))), index <= firstLineCount() ? 0 : down,
          result.itemWidth, result.itemHeight};
}
