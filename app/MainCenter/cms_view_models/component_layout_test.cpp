/*
 * Checks how many columns of wide and upright posters fit a page and how wide they get, down to a
 * page width of 0.
 */
#include "app/MainCenter/cms_view_models/component_layout.h"

#include <gtest/gtest.h>

namespace {

using Fit = std::pair<int, int>;  // columns, and the width of an item in whole points

Fit columnsAt(qreal width, CMSComponentType type) {
  const auto fit =
      CMSComponentSizeTool::resultWithWidth(width, CMSComponentViewLayout::initWithComponent(type));
  return {fit.totalItems, int(fit.itemWidth)};
}

TEST(ComponentLayout, FitsItemsIntoPagesOfAnyWidth) {
  // Five posters of 147 with four gaps of 12 and the margins of 40 take exactly 823; one point
  // less leaves four of 186.
  const struct {
    qreal width;
    Fit wide, upright;
  } cases[] = {
      {1589, {7, 211}, {7, 211}}, {1200, {7, 155}, {7, 155}}, {1000, {6, 150}, {6, 150}},
      {823, {5, 147}, {5, 147}},  {822, {4, 186}, {4, 186}},  {600, {3, 178}, {3, 178}},
      {480, {2, 211}, {2, 211}},  {300, {1, 211}, {1, 211}},  {0, {1, 147}, {1, 147}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(columnsAt(c.width, CMSComponentTypeHList), c.wide) << c.width;
    EXPECT_EQ(columnsAt(c.width, CMSComponentTypeVList), c.upright) << c.width;
  }
}

}  // namespace
