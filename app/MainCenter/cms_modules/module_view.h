#pragma once

#include <QSet>
#include <QWidget>

#include "app/ComponentCenter/tabs/tab_views.h"
#include "app/MainCenter/cms_view_models/module_view_model.h"

class CMSComponentView;
class MVButton;
class MVTextField;
namespace kit {
class PinLayout;
}

// One row of a page: a title and a change button over a container. The subclasses fill that.
class CMSModuleView : public QWidget {
 public:
  // Constructs a view of that class, then builds it.
  template <class View>
  static View* initWithViewModel(const ModuleViewModel& model) {
    auto* view = new View(model);
    static_cast<CMSModuleView*>(view)->layoutContainerUI();
    return view;
  }

  explicit CMSModuleView(ModuleViewModel model);

  // Follows the page's width. Components out of sight wait, unless told to ignore that; they catch
  // up when the module is shown and when a resize has ended.
  virtual void updateModuleView(bool /*ignoreVisibleRect*/) {}
  // Returns the position codes of the items that it has reported.
  QStringList reportExposureItemsWithReportedObjs(const QSet<QString>& reported) const;
  // The same with the exposure reporter's set, which learns of them.
  void reportVisibleItems() const;

  const ModuleViewModel moduleViewModel;
  MVTextField* const titleTextField;
  MVButton* const changeTextButton;
  QWidget* const containerView;
  QList<CMSComponentView*> componentViews;

 protected:
  virtual void layoutContainerUI() {}
  // Null when the component has no view.
  CMSComponentView* addComponent(const ComponentViewModel& model);
  void stackComponents(bool ignoreVisibleRect);
  void hideTitleBar();
  void showEvent(QShowEvent*) override { updateModuleView(true); }

  kit::PinLayout* const mPins;
  kit::PinLayout* const mContainerPins;
};

// All components under each other.
class CMSModuleNormalView : public CMSModuleView {
 public:
  using CMSModuleView::CMSModuleView;

  void updateModuleView(bool ignoreVisibleRect) override { stackComponents(ignoreVisibleRect); }

 private:
  void layoutContainerUI() override;
};

// Fills the page with the reason why it has no items.
class CMSModuleEmptyView : public CMSModuleView {
 public:
  using CMSModuleView::CMSModuleView;

 private:
  void layoutContainerUI() override;
};

// One component view, which shows the component of the chosen tab.
class CMSModuleTabView : public CMSModuleView, public MVTabViewDelegate {
 public:
  using CMSModuleView::CMSModuleView;

  void updateModuleView(bool ignoreVisibleRect) override { stackComponents(ignoreVisibleRect); }
  void tabViewDidClickButtonAtIndex(MVTabView*, int index, CMSChannelButton*) override;

  MVTabView* const mvTabView = new MVTabView(this);

 private:
  void layoutContainerUI() override;
};

// A carousel, with the viewer's shows or the popular ones in a list at its right.
class CMSModuleCombinedView : public CMSModuleView {
 public:
  using CMSModuleView::CMSModuleView;

  // The list of a newer model takes the place of the one in view. The carousel stays as it is.
  void takeListOf(const CMSModuleViewModel& newer);

  CMSComponentView* carouselComponentView = nullptr;  // null unless a list stands beside it

 private:
  void layoutContainerUI() override;
  void placeCarousel();
  void showList();

  CMSComponentView* mCarousel = nullptr;
  CMSComponentView* mListView = nullptr;
  ComponentViewModel mList;  // null when nothing stands beside the carousel
};

struct CMSModuleViewFactory {
  // The view has no parent yet. Null for a type that is none.
  static CMSModuleView* createModuleViewWithViewModel(const ModuleViewModel& model);
};
