#pragma once

#include "app/MainCenter/channel_bar/filter_strip.h"
#include "app/MainCenter/cms_view_models/exposure_reporter.h"
#include "app/MainCenter/cms_view_models/module_view_model.h"

class CMSFilterViewController;
class CMSViewModel;
class ModuleList;
class NUVNetworkErrorView;

// What the online configuration says of the bar of second-level channels; `otherwise` when nothing.
bool usesOldSecondChannel(bool otherwise);

// A channel's page: under the filter's tabs either its modules, a filter page, or that it could not
// be loaded.
class CMSView : public MVView,
                public MVScrollExposureDelegate,
                public CMSSecondChannelViewControllerDeleagte {
 public:
  explicit CMSView(QWidget* parent = nullptr);

  // While that channel's filter page is open, only that is loaded again.
  void loadCmsChanel(const QString& channel, bool closeCache);
  bool showsError() const;
  // The one that the wheel and the keys move.
  ModuleList* listInSight() const;

  MVScrollView* mv_relatedScrollView() override;
  bool mv_shouldReport() override { return true; }
  void mv_reportAction(MVPageExposureReporter*) override { reportVisibleItems(); }
  void secondChannelViewControllerDidChangeFilterItem(CMSSecondChannelViewController*,
                                                      const CMSFilterItem& item,
                                                      const QString& channelName,
                                                      int index) override;

  CMSViewModel* const cmsViewModel;
  ModuleList* const list;
  CMSSecondChannelViewController* const secondChannelVC;
  CMSFilterViewController* filterVC = nullptr;  // while it is open

 private:
  void setupBinding();
  void refreshPrismoConfigSetting() {
    mUseOldSecondChannel = usesOldSecondChannel(mUseOldSecondChannel);
  }
  void placeViews();
  void showSecondChannels(const ModuleViewModel& drawer);
  void showError();
  void reloadCMSView(bool isNewPage);
  void recalculateModuleHeight();
  int heightOfRow(int row) const;
  void loadNextPageData();
  void fillShortPage();
  void followHistory();
  void reportVisibleItems();
  void removeFilterView();
  void resizeEvent(QResizeEvent*) override { placeViews(); }
  void wheelEvent(QWheelEvent* event) override;

  NUVNetworkErrorView* mNetErrorView = nullptr;
  bool mUseOldSecondChannel = false;
  bool mHistoryHasChanged = false;  // since the page was last in front
};

// A page view that remembers which channel it was asked for.
class CMSViewController : public CMSView {
 public:
  using CMSView::CMSView;

  void loadCmsChanel(const QString& channel);
  // Past the cache.
  void reloadCmsChanelData();

  QString currentChangeParam;
};
