#pragma once

#include <QSet>
#include <QWidget>

#include "app/MainCenter/cms_items/near_window_view.h"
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

  // By their place; null for one that is yet to be made.
  const QList<CMSItemView*>& allItemViews() const { return mItemViews; }
  // Those of which all can be seen.
  QList<CMSItemView*> visibleItemViews() const;
  // Reports the visible items whose position codes are not in the set, and returns them.
  ItemViewModels reportExposureItemsWithReportedObjs(const QSet<QString>& reported) const;
  // For a component that can show another source in place. None can.
  virtual void changeDisplaySource() {}

 protected:
  virtual void loadSubviews() = 0;
  virtual void showItems(const ItemViewModels& items);
  // Tells an item how it is shown in that place.
  virtual void prepareItem(CMSItemViewModel& item, int index) const;
  virtual bool leavesEmpty(const CMSItemViewModel&, int /*index*/) const { return false; }
  // By default in a grid from the upper left corner.
  virtual QRectF frameOfItem(int index, const CMSComponentCalculatedResult& result) const;
  virtual void didPlaceItems() {}

  using ItemViewMaker = std::function<CMSItemView*(const ItemViewModel&, int index)>;
  // Makes a view for each item that is shown now and has a place, and places them.
  void loadItemViews(ItemViewMaker make);
  // The same, but leaves the making to makeItemView().
  void reserveItemViews(ItemViewMaker make);
  // Null, and nothing is made, where no item is shown.
  CMSItemView* makeItemView(int index);
  // For items that appear without scrolling.
  void reportNewItems() const;

 private:
  void build(const ComponentViewModel& model);

  ComponentViewModel mBuiltFor;
  ComponentViewModel mComponentVM;
  QMetaObject::Connection mBinding;
  QList<CMSItemView*> mItemViews;
  ItemViewMaker mMakeItemView;
};

// Rows of posters. There may be thousands, so each gets its view only when it comes near the
// window.
class CMSTileComponentView : public CMSComponentView, private NearWindowView {
 public:
  explicit CMSTileComponentView(QWidget* parent) : CMSComponentView(parent), NearWindowView(this) {}

 protected:
  void loadSubviews() override;
  void showItems(const ItemViewModels& items) override;
  void didPlaceItems() override;
  // Holds the item views.
  virtual const QWidget* itemArea() const { return this; }

 private:
  bool leavesEmpty(const CMSItemViewModel& item, int) const override { return item.isPlaceHolder; }
  void paintEvent(QPaintEvent*) override { scheduleReview(); }
  void review(qreal distance) override;
  // Returns whether it has made that many; then others may be waiting.
  bool makeItemViewsIn(const QRect& part, int most);
};

// Rows of plain or round pictures.
class CMSPictureComponentView : public CMSTileComponentView {
 public:
  using CMSTileComponentView::CMSTileComponentView;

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
  bool leavesEmpty(const CMSItemViewModel&, int index) const override;
  QRectF frameOfItem(int index, const CMSComponentCalculatedResult& result) const override;
  int firstLineCount() const { return int(allItemViews().size() - 1) / 2; }
  // From the left, behind the large card.
  int placeInLine(int index) const {
    return index <= firstLineCount() ? index - 1 : index - 1 - firstLineCount();
  }
};
