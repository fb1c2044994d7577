#pragma once

#include <QSet>
#include <QWidget>

#include "app/MainCenter/cms_view_models/component_view_model.h"

class CMSItemView;

// The base of the views of components. It makes its item views once, and fills them anew whenever
// the view model shows other items; those that a list does not reach are hidden.
class CMSComponentView : public QWidget {
 public:
  // Constructs a view of that class, then builds it.
  template <class View>
  static View* initWithViewModel(const ComponentViewModel& model, QWidget* parent) {
    auto* view = new View(parent);
    static_cast<CMSComponentView*>(view)->build(model);
    return view;
  }

  using QWidget::QWidget;

  const ComponentViewModel& componentVM() const { return mComponentVM; }
  // The first model. The cells keep its number and shape, whichever model's items they show.
  const CMSComponentViewModel& builtFor() const { return *mBuiltFor; }
  // The model before is followed no more.
  void setComponentVM(const ComponentViewModel& model);

  // Out of sight it does nothing, unless told to ignore that.
  void updateFrameWithCalculatedResult(const CMSComponentCalculatedResult& result,
                                       bool ignoreVisibleRect);

  const QList<CMSItemView*>& allItemViews() const { return mItemViews; }
  // Those of which all can be seen.
  QList<CMSItemView*> visibleItemViews() const;
  // Reports the visible items whose position codes are not in the set, and returns them.
  ItemViewModels reportExposureItemsWithReportedObjs(const QSet<QString>& reported) const;

 protected:
  virtual void loadSubviews() = 0;
  virtual void showItems(const ItemViewModels& items);
  // Tells an item how it is shown in that place.
  virtual void prepareItem(CMSItemViewModel& item, int index) const;
  virtual bool leavesEmpty(const CMSItemViewModel&) const { return false; }
  // By default in a grid from the upper left corner.
  virtual QRectF frameOfItem(int index, const CMSComponentCalculatedResult& result) const;
  virtual void didPlaceItems() {}

  // Makes a view for each item that is shown now, and places them.
  void loadItemViews(const std::function<CMSItemView*(const ItemViewModel&, int index)>& make);
  // For items that appear without scrolling.
  void reportNewItems() const;

 private:
  void build(const ComponentViewModel& model);

  ComponentViewModel mBuiltFor;
  ComponentViewModel mComponentVM;
  QMetaObject::Connection mBinding;
  QList<CMSItemView*> mItemViews;
};

// Rows of posters.
class CMSTileComponentView : public CMSComponentView {
 public:
  using CMSComponentView::CMSComponentView;

 private:
  void loadSubviews() override;
  bool leavesEmpty(const CMSItemViewModel& item) const override { return item.isPlaceHolder; }
};

// Rows of plain or round pictures.
class CMSPictureComponentView : public CMSComponentView {
 public:
  using CMSComponentView::CMSComponentView;

 private:
  void loadSubviews() override;
};

// A large card, with two lines of posters at its right.
class CMSFocusHorizontalComponentView : public CMSComponentView {
 public:
  using CMSComponentView::CMSComponentView;

  CMSItemView* focusItemView() const { return allItemViews().value(0); }
  QList<CMSItemView*> firstLineItems() const { return allItemViews().mid(1, firstLineCount()); }
  QList<CMSItemView*> secondLineItems() const { return allItemViews().mid(1 + firstLineCount()); }

 private:
  void loadSubviews() override;
  void prepareItem(CMSItemViewModel& item, int index) const override;
  QRectF frameOfItem(int index, const CMSComponentCalculatedResult& result) const override;
  int firstLineCount() const { return int(allItemViews().size() - 1) / 2; }
};
