#pragma once

#include <QString>

enum CMSComponentType : unsigned {
  CMSComponentTypeFocusHList = 0,
  CMSComponentTypeHList = 1,
  CMSComponentTypeVList = 2,
  CMSComponentTypeTurns1 = 3,
  CMSComponentTypeLunboA = 4,
  CMSComponentTypeLunboZhuiju = 5,
  CMSComponentTypeLocalHistory = 6,
  CMSComponentTypeLunboRebang = 7,
  CMSComponentTypeFeeds = 8,
  CMSComponentTypeRankA = 9,
  CMSComponentTypePicList = 10,
  CMSComponentTypePicListCircle = 11,
  CMSComponentTypeTrack = 12,
  CMSComponentTypeFilter = 13,
  CMSComponentTypeUnknown = 14,
};

using CMSComponentLayoutType = unsigned;

// The limits within which the items of a component are sized, in points.
struct CMSComponentViewLayout {
  static CMSComponentViewLayout initWithComponent(CMSComponentType type);
  // The width that the most items of the greatest width take; 0 unless the items form rows.
  qreal containerMaxWidth() const;

  static constexpr qreal itemHorizontalSpacing = 12;
  static constexpr qreal itemVerticalSpacing = 12;

  CMSComponentLayoutType layoutType;
  qreal minWidth;
  qreal maxWidth;
  qreal minHeight;
  qreal maxHeight;
  int minItemPerRow;
  int maxItemPerRow;
  float imageRatio;  // width by height
  qreal textContainerHeight;
};

struct CMSComponentCalculatedResult {
  // Adds the room that stays free above a poster to the height.
  void updateWithItemWidth(qreal width, qreal height, int items);
  QString description() const;

  qreal itemWidth = 0;
  qreal itemHeight = 0;
  int totalItems = 0;  // of a row
};

// The sizes of all kinds of item at the page's present width. Main thread only.
class CMSComponentSizeTool {
 public:
  static CMSComponentSizeTool* sharedInstance();

  void calculatedComponentSize(qreal width);

  void focusHorizontalComponent(qreal width);
  void horizontalComponent(qreal width);
  void verticalComponent(qreal width);
  void picListComponent(qreal width);
  void picListCircleComponent(qreal width);
  void calculatedCarouselTurn1Component(qreal width);
  void calculatedCarouselLunboComponent(qreal width);
  // As many columns as fit, in a narrow page also fewer than the layout's least.
  static CMSComponentCalculatedResult resultWithWidth(qreal width,
                                                      const CMSComponentViewLayout& layout);

  CMSComponentCalculatedResult focusHorizontalResult;
  CMSComponentCalculatedResult horizontalResult;
  CMSComponentCalculatedResult verticalResult;
  CMSComponentCalculatedResult picListResult;
  CMSComponentCalculatedResult picListCircleResult;
  CMSComponentCalculatedResult carouselTurn1Result;
  CMSComponentCalculatedResult carouselLunboResult;
};
