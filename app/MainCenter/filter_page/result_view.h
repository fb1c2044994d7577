#pragma once

#include <QWidget>

#include "app/MainCenter/filter_page/result_view_model.h"
#include "sdk/kit/weak.h"

class CMSFilterResultView;
class MVTextField;
class ModuleList;
class NUVNetworkErrorView;

class CMSFilterResultViewDeleagate {
 public:
  virtual void cmsFilterResultViewDidScrollToOffset(CMSFilterResultView* view, int offset) = 0;
  virtual void cmsFilterResultViewDidUpdateTotalCount(CMSFilterResultView* view, int64_t total) = 0;

 protected:
  ~CMSFilterResultViewDeleagate() = default;
};

// A filter's results. It fetches the next batch when its end comes near.
class CMSFilterResultView : public QWidget {
 public:
  explicit CMSFilterResultView(QWidget* parent = nullptr);
  ~CMSFilterResultView() override { endLoadingSign(); }

  // Clean it first.
  void reloadWith(const QVariantMap& params);
  void clean();
  void forwardScrollWheel(QWheelEvent* event);
  int visibleOffsetY() const;

  kit::Weak<CMSFilterResultViewDeleagate> delegate;
  CMSFilterResultViewModel* const viewModel;
  ModuleList* const list;
  MVTextField* const noResultTextField;
  NUVNetworkErrorView* const netErrorView;  // when not even the first results have come

 private:
  void setupUI();
  int batchCount() const { return int(viewModel->moduleViewModels().size()); }
  int heightOfRow(int row) const;
  QWidget* viewForRow(int row);
  // Without any, those of the request that failed.
  void requestFirst(const std::optional<QVariantMap>& params);
  void scrollBoundsChanged();
  void viewBoundsChanged();
  void loadMoreIfNearEnd();
  void showBatches(bool reachedEnd);
  void showFailure();
  void endLoadingSign();
  void hideEvent(QHideEvent*) override;

  bool mShouldReloadData = false;  // no request runs, and there is a list to go on with
  bool mNoMoreResult = false;
  bool mIsReloading = false;
  bool mShowsLoadingSign = false;
};
