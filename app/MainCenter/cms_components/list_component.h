#pragma once

#include "app/MainCenter/cms_components/component_view.h"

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
  QWidget* viewForRow(int row) const;
  void myBoundsChangeNotificationHandler();
  const ItemViewModels& rows() const { return componentVM()->showingItemViewModels(); }

  int mPlaceHolderIndex = 0;  // of the first section row; 0 without any
  QString mPlaceHolderTitle;
};
