/*
 * Works out how wide and high a component's items are, and how many stand in a row, at a given
 * page width. calculatedComponentSize runs one method per kind of component; each looks up the
 * limits for its type, fits a row or a carousel into them and stores the outcome in its own field
 * of the shared tool. Those fields are zero until then, and have to be computed again when the
 * width changes.
 */
#include "app/MainCenter/cms_view_models/component_layout.h"

#include <algorithm>
#include <cmath>

namespace {

// Looked up by position, so a row's first number has to equal its place in the table.
constexpr CMSComponentViewLayout kLayouts[] = {
    {0, 0, 0, 290, 440, 1, 1, 0, 46},          // one slide
    {1, 0, 0, 276, 300, 1, 1, 0, 46},          // slides side by side
    {2, 147, 211, 127, 183, 4, 7, 1.78f, 46},  // focus
    {3, 147, 211, 276, 372, 5, 7, 0.67f, 46},  // upright posters
    {4, 147, 211, 127, 183, 4, 7, 1.78f, 46},  // wide posters
    {5, 147, 211, 276, 372, 5, 7, 0.74f, 30},  // pictures
    {6, 147, 210, 202, 224, 4, 7, 1, 10},      // circles
    {7, 292, 292, 276, 440, 1, 1, 0, 46},      // list
};
// By component type.
constexpr CMSComponentLayoutType kLayoutTypes[] = {2, 4, 3, 0, 1, 7, 7, 7, 0, 3, 5, 6, 3, 0, 0};

constexpr qreal kPageMargins = 40;
constexpr qreal kRoomAbovePoster = 3;
constexpr qreal kFocusHeightByWidth = 9.0 / 16;
constexpr qreal kCarouselHeightByWidth = 0.28;

// Leaves the height to the caller. With one or two columns the items may not fill the row.
CMSComponentCalculatedResult fitRow(qreal width, const CMSComponentViewLayout& layout,
                                    const char* tooNarrow) {
  const qreal usable = width - kPageMargins;
  // Seven posters of 211 with six gaps of 12 take 1549, so from a page width of 1589 on they keep
  // their greatest width. For a layout of one column the limit is 0, which a page width of 40
  // already reaches.
  if (usable >= layout.containerMaxWidth()) return {layout.maxWidth, 0, layout.maxItemPerRow};
  const auto itemWidth = [&](int columns) {
    return (usable - layout.itemHorizontalSpacing * (columns - 1)) / columns;
  };
  // At a page width of 1000 the usable 960 give seven columns 126.9 each, below the least width of
  // 147, and six columns 150, so there are six. One column remains however narrow the page is.
  int columns = layout.maxItemPerRow;
  while (columns > 1 && itemWidth(columns) < layout.minWidth) --columns;
  if (columns < layout.minItemPerRow) qInfo("%s", tooNarrow);
  // The clamp may make the row wider than the page: at width 0 one poster of 147 remains.
  return {std::clamp(itemWidth(columns), layout.minWidth, layout.maxWidth), 0, columns};
}

void updateRow(CMSComponentCalculatedResult& shared, CMSComponentType type, qreal width) {
  // This fit comes without the room above the poster; updateWithItemWidth adds it.
  const auto fit =
      CMSComponentSizeTool::resultWithWidth(width, CMSComponentViewLayout::initWithComponent(type));
  shared.updateWithItemWidth(fit.itemWidth, fit.itemHeight, fit.totalItems);
}

void updateCarousel(CMSComponentCalculatedResult& shared, CMSComponentType type, qreal width) {
  const auto layout = CMSComponentViewLayout::initWithComponent(type);
  // A page width of 1000 gives 280, which the one-slide layout lifts to its least height of 290;
  // with the room above, 293 is stored. The item width stays 0.
  shared.updateWithItemWidth(
      0, std::clamp(kCarouselHeightByWidth * width, layout.minHeight, layout.maxHeight), 1);
}

}  // namespace

CMSComponentViewLayout CMSComponentViewLayout::initWithComponent(CMSComponentType type) {
  // The type serves as an index, so a new one needs its entry in kLayoutTypes.
  return kLayouts[kLayoutTypes[type]];
}

qreal CMSComponentViewLayout::containerMaxWidth() const {
  return maxItemPerRow > 1 ? maxItemPerRow * maxWidth + itemHorizontalSpacing * (maxItemPerRow - 1)
                           : 0;
}

void CMSComponentCalculatedResult::updateWithItemWidth(qreal width, qreal height, int items) {
  *this = {width, height + kRoomAbovePoster, items};
}

QString CMSComponentCalculatedResult::description() const {
  return QString::asprintf("width: %f height: %f totalPerRow: %d", itemWidth, itemHeight,
                           totalItems);
}

CMSComponentSizeTool* CMSComponentSizeTool::sharedInstance() {
  static auto* tool = new CMSComponentSizeTool;
  return tool;
}

void CMSComponentSizeTool::calculatedComponentSize(qreal width) {
  focusHorizontalComponent(width);
  horizontalComponent(width);
  verticalComponent(width);
  picListComponent(width);
  picListCircleComponent(width);
  calculatedCarouselTurn1Component(width);
  calculatedCarouselLunboComponent(width);
}

CMSComponentCalculatedResult CMSComponentSizeTool::resultWithWidth(
    qreal width, const CMSComponentViewLayout& layout) {
  auto fit = fitRow(width, layout, "vertical组件坑位低于最小值...");
  // An upright poster 150 wide gets 46 + 150 / 0.67, cut to 269.
  fit.itemHeight = std::trunc(layout.textContainerHeight + fit.itemWidth / layout.imageRatio);
  return fit;
}

void CMSComponentSizeTool::focusHorizontalComponent(qreal width) {
  const auto layout = CMSComponentViewLayout::initWithComponent(CMSComponentTypeFocusHList);
  const auto fit = fitRow(width, layout, "focus horizontal组件坑位低于最小值...");
  // The picture's height follows the fixed 9 to 16 here, not the layout's imageRatio.
  const qreal height = std::trunc(layout.textContainerHeight + kFocusHeightByWidth * fit.itemWidth);
  focusHorizontalResult.updateWithItemWidth(fit.itemWidth, height, fit.totalItems);
}

void CMSComponentSizeTool::horizontalComponent(qreal width) {
  updateRow(horizontalResult, CMSComponentTypeHList, width);
}

void CMSComponentSizeTool::verticalComponent(qreal width) {
  updateRow(verticalResult, CMSComponentTypeVList, width);
}

void CMSComponentSizeTool::picListComponent(qreal width) {
  updateRow(picListResult, CMSComponentTypePicList, width);
}

void CMSComponentSizeTool::picListCircleComponent(qreal width) {
  updateRow(picListCircleResult, CMSComponentTypePicListCircle, width);
}

void CMSComponentSizeTool::calculatedCarouselTurn1Component(qreal width) {
  updateCarousel(carouselTurn1Result, CMSComponentTypeTurns1, width);
}

void CMSComponentSizeTool::calculatedCarouselLunboComponent(qreal width) {
  updateCarousel(carouselLunboResult, CMSComponentTypeLunboA, width);
}
