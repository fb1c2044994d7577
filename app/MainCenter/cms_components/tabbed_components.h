#pragma once

#include "app/ComponentCenter/containers/scroll_view.h"
#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/tabs/tab_views.h"
#include "app/MainCenter/cms_components/component_view.h"

// Rankings under tabs: one row of numbered posters that two arrows turn.
class CMSRankComponentView : public CMSTileComponentView,
                             public MVTabViewDelegate,
                             public MVScrollViewDelegate {
 public:
  explicit CMSRankComponentView(QWidget* parent);

  void tabViewDidClickButtonAtIndex(MVTabView*, int index, CMSChannelButton*) override;
  void scrollViewDocumentPositionIsBeginning(MVScrollView*, bool isBeginning, bool isEnd) override;

  MVNoScrollView* const scrollView;
  QWidget* const containerView;
  MVTabView* const mvTabView;
  QAbstractButton* const previousButton;
  QAbstractButton* const nextButton;

 private:
  void loadSubviews() override;
  void showItems(const ItemViewModels& items) override;
  QRectF frameOfItem(int index, const CMSComponentCalculatedResult& result) const override;
  void didPlaceItems() override;
  const QWidget* itemArea() const override { return containerView; }
  void showTabs();
  void changeComponentData();
};

// Recommendations, with a tab for each show that they can be based on.
class CMSTrackComponentView : public CMSTileComponentView, public NUVSpinTabViewDelegate {
 public:
  explicit CMSTrackComponentView(QWidget* parent);

  void tabViewDidClickButtonAtIndex(NUVSpinTabView*, int index, CMSChannelButton*) override;

  NUVSpinTabView* const mvTabView;
  QStringList titles;
  QStringList showids;  // one for each title

 private:
  void loadSubviews() override;
  void showItems(const ItemViewModels& items) override;
  QRectF frameOfItem(int index, const CMSComponentCalculatedResult& result) const override;
  void collectShows();
  void showTabs();
  // Null while a tab module has put another kind in its place.
  CMSTrackComponentViewModel* trackViewModel() const;
};
