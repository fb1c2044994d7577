#pragma once

#include "app/MainCenter/filter_page/filter_row_view.h"
#include "app/MainCenter/filter_page/filter_view_model.h"

class CMSFilterView;

class CMSFilterViewDelegate {
 public:
  // By the viewer's click.
  virtual void cmsFilterViewCollapseDidChange(CMSFilterView* view) = 0;
  // The height to give the view: while it is collapsed, that of its first row.
  virtual void cmsFilterViewTotalHeightDidChange(CMSFilterView* view, int height) = 0;
  virtual void cmsFilterViewDidUpdateRequestParams(CMSFilterView* view,
                                                   const QVariantMap& params) = 0;

 protected:
  ~CMSFilterViewDelegate() = default;
};

// The rows of a filter. The parameters that it hands out are always what the rows show.
class CMSFilterView : public QWidget, public CMSFilterRowViewDelegate {
 public:
  using QWidget::QWidget;

  // An item without categories leaves no rows and sends no parameters.
  void reloadWith(const CMSFilterItem& item, const QString& channelName);
  // Sends the parameters again.
  void reapplyCurrentState();
  void showResultCount(int64_t count);

  bool isCollapsed() const { return mIsCollapsed; }
  void setIsCollapsed(bool collapsed);
  int firstRowHeight() const {
    return mFilterRowViews.isEmpty() ? 0 : mFilterRowViews.first()->height();
  }
  const QList<CMSFilterRowView*>& filterRowViews() const { return mFilterRowViews; }

  void filterRowViewDidClickCollapse(CMSFilterRowView*) override;
  void filterRowViewHeightDidChange(CMSFilterRowView*, int) override { applyCollapseState(); }
  void filterRowViewDidRemoveCondition(CMSFilterRowView*, const QString& key) override;
  void filterRowViewDidSelectItem(CMSFilterRowView* row, int index, const CMSFilterDataItem& item,
                                  bool updatesCondition) override;

  kit::Weak<CMSFilterViewDelegate> delegate;
  CMSFilterViewModel viewModel;

 private:
  // What a tab such as "喜剧" fixes; its row is hidden.
  struct Condition {
    QString title = "";
    QString value = "";
  };

  void resizeEvent(QResizeEvent*) override;
  void addRow();
  void removeAllRows();
  void applyCollapseState();
  void send(const QString& categoryTitle, const QString& value);

  Condition mCurrentSecondChannelValue;
  QList<CMSFilterRowView*> mFilterRowViews;  // one for each category
  bool mIsCollapsed = false;
};
