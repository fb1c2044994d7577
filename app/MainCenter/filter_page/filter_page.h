/*
 * A page widget that is the delegate of both its parts, so that neither has to know the other.
 * Picks travel from the filter to the results as parameters, while the total count and scroll
 * offset travel back.
 */
#pragma once

#include "app/ComponentCenter/controls/views.h"
#include "app/MainCenter/filter_page/filter_view.h"
#include "app/MainCenter/filter_page/result_view.h"

// A filter over its results. The filter folds up to its first row while the results are scrolled.
class CMSFilterViewController : public MVView,
                                public CMSFilterViewDelegate,
                                public CMSFilterResultViewDeleagate {
 public:
  explicit CMSFilterViewController(QWidget* parent = nullptr);

  void reloadWith(const CMSFilterItem& item, const QString& channelName);
  void reloadCurrentPage();
  void clean() { filterResultView->clean(); }

  // Measures the next fold from here, or a filter opened far down the list would fold again at the
  // next scroll step.
  void cmsFilterViewCollapseDidChange(CMSFilterView*) override {
    mScrollOffsetStart = filterResultView->visibleOffsetY();
  }
  void cmsFilterViewTotalHeightDidChange(CMSFilterView*, int height) override;
  void cmsFilterViewDidUpdateRequestParams(CMSFilterView*, const QVariantMap& params) override;
  void cmsFilterResultViewDidScrollToOffset(CMSFilterResultView*, int offset) override;
  void cmsFilterResultViewDidUpdateTotalCount(CMSFilterResultView*, int64_t total) override {
    filterView->showResultCount(total);
  }

  CMSFilterView* const filterView;
  CMSFilterResultView* const filterResultView;

 private:
  void resizeEvent(QResizeEvent*) override { placeViews(); }
  // A wheel turn that reaches the page, such as one over the filter, scrolls the results.
  void wheelEvent(QWheelEvent* event) override { filterResultView->forwardScrollWheel(event); }
  void placeViews();

  // Holds until the filter reports its first height.
  int mFilterHeight = 200;
  int mScrollOffsetStart = 0;  // where the viewer last folded or opened the filter
};
