#pragma once

#include "app/MainCenter/cms_components/component_view.h"

class CMSPlayListItemView;
class MVTextField;
class MVView;
namespace kit {
class RowsView;
}

// Small cards under each other, to scroll through. Where a second section follows, the title is
// that of the section at the top.
class CMSListComponentView : public CMSComponentView {
 public:
  explicit CMSListComponentView(QWidget* parent);

  MVView* const historyListContainer;
  MVTextField* const historyTitleLabel;
  kit::RowsView* const historyTableView;

 private:
  void loadSubviews() override { loadHistoryList(); }
  void showItems(const ItemViewModels&) override { loadHistoryList(); }
  void loadHistoryList();
  int heightOfRow(int row) const;
  QWidget* viewForRow(int row);
  void myBoundsChangeNotificationHandler();
  const ItemViewModels& rows() const { return componentVM()->showingItemViewModels(); }

  // While the rows are made anew: those before. One with the same picture is taken again, so that
  // it needn't be fetched and the row keeps the focus.
  QList<CMSPlayListItemView*> mEarlierRows;
  int mPlaceHolderIndex = 0;  // of the first section row; 0 without any
  QString mPlaceHolderTitle;
};
