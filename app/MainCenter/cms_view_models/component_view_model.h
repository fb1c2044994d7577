#pragma once

#include <QHash>
#include <QObject>

#include "app/MainCenter/cms_data/filter_models.h"
#include "app/MainCenter/cms_view_models/component_layout.h"
#include "app/MainCenter/cms_view_models/item_view_model.h"

class CMSComponentViewModel;
using ComponentViewModel = std::shared_ptr<CMSComponentViewModel>;

// An item of this title leaves its cell empty.
inline constexpr char kPlaceholderTitle[] = "mirvo:placeholder";

// The items of one component, those of them that are shown now, and the room that they take.
// Main thread only.
class CMSComponentViewModel : public QObject {
  Q_OBJECT

 public:
  // Of the tabs above a ranking or a track.
  static constexpr int kHeaderHeight = 40;

  // Of the class that the template asks for. It shows nothing before loadShowingData.
  static ComponentViewModel viewModelWithComponentModel(const CMSComponentModel& model);

  explicit CMSComponentViewModel(CMSComponentModel model);

  void loadShowingData();
  // On to the next whole page of items, or back to the first.
  void changeShowingData();
  // Shows the ranking under that tab. False when there is none, or it is shown already.
  bool loadRankShowingDataAtIndex(int index);
  // Appends a section with the other's title and items.
  void combineWithOtherComponentViewModel(const CMSComponentViewModel& other);

  const ItemViewModels& showingItemViewModels() const { return mShowing; }
  QStringList tabTitles() const;
  QStringList showingTabTitles() const;

  QString title() const;
  QString pageName() const { return componentModel.pageName; }
  int64_t moduleId() const { return componentModel.moduleId; }
  int64_t componentId() const { return componentModel.componentId; }
  QVariantMap showListExtra() const { return componentModel.showListExtra; }
  QString changeText() const { return componentModel.changeText; }
  QString recommendDrawerName() const;

  bool isCarousel() const {
    return type == CMSComponentTypeTurns1 || type == CMSComponentTypeLunboA;
  }
  bool isSupported() const;
  bool canShowComponent() const { return componentLineNum() > 0; }
  bool haveChangeText() const;

  virtual int numberOfItems() const { return int(dataSourceArray.size()); }
  unsigned itemType() const;
  int itemNumOfLine() const;
  int componentLineNum() const;
  int numbersOfShowingItems() const { return componentLineNum() * itemNumOfLine(); }
  // After how many cells a row ends on the screen.
  int columns() const;

  CMSComponentCalculatedResult initialMatrix() const;
  qreal componentViewHeight() const;
  qreal itemHorizontalSpacing() const { return CMSComponentViewLayout::itemHorizontalSpacing; }
  qreal itemVerticalSpacing() const;
  qreal verticalSpacing() const { return 10; }

  const CMSComponentModel componentModel;
  const CMSComponentType type;
  ItemViewModels dataSourceArray;
  int showingStartIndex = 0;
  QString moduleTitle;
  // The cells go on in the next row where the width ends. Else the rest of a line is cut off.
  bool wrapsItems = false;

 signals:
  void showingItemViewModelsChanged();

 protected:
  virtual ItemViewModels fetchDataSourceWithComponentViewModel(const CMSComponentViewModel& source);
  // What the pages of items are cut from.
  virtual const ItemViewModels& pagedItems() const { return dataSourceArray; }
  void setShowingItemViewModels(const ItemViewModels& items);
  ItemViewModels itemsOf(const CMSComponentModel& model) const;

 private:
  void configureShowingItems();
  ItemViewModels recentShows() const;
  int rankingsAtATime() const;
  int rows() const;

  ItemViewModels mShowing;
};

// Recommendations under a tab for each show, fetched when the tab is first chosen.
class CMSTrackComponentViewModel : public CMSComponentViewModel {
 public:
  // Stands for the items that came with the page.
  static constexpr char kOwnShowId[] = "fake_showid";

  using CMSComponentViewModel::CMSComponentViewModel;

  // After a failure the items before stay.
  void loadShowingDataWithShowId(const QString& showId, const QString& showIndex);

  QHash<QString, ItemViewModels> requestingData;  // by show id
  QString currentShowid;

 private:
  const ItemViewModels& pagedItems() const override;
  void takeRecommendations(const QString& showId, const QVariantMap& answer);
};

// The tabs of a channel's filter. They are its only items.
class CMSFilterComponentViewModel : public CMSComponentViewModel {
 public:
  using CMSComponentViewModel::CMSComponentViewModel;

  int numberOfItems() const override { return int(filterItems.size()); }
  QVariantMap itemMap() const { return componentModel.itemMap; }

  QList<CMSFilterItem> filterItems;

 private:
  ItemViewModels fetchDataSourceWithComponentViewModel(const CMSComponentViewModel&) override;
};
