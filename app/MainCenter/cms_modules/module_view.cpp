/*
 * Builds the rows of a page from module view models. The factory picks a class by the module's
 * type, and initWithViewModel constructs it and then calls its layoutContainerUI, which could not
 * reach the subclass from the base constructor. addComponent loads a component's data, makes its
 * view and records it in componentViews. stackComponents and the exposure report both walk that
 * list. Two sets of pins place things: mPins within the row, mContainerPins within the container
 * below the title.
 */
#include "app/MainCenter/cms_modules/module_view.h"

#include "app/ComponentCenter/controls/buttons.h"
#include "app/ComponentCenter/controls/status_views.h"
#include "app/MainCenter/cms_components/component_factory.h"
#include "app/MainCenter/cms_components/header_controls.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/MainCenter/cms_view_models/exposure_reporter.h"
#include "app/kit/live_resize.h"
#include "app/kit/pin_layout.h"
#include "sdk/kit/notifications.h"

namespace {

constexpr int kRightMargin = 20;
constexpr int kTabsGap = 10;
constexpr int kWidestTitle = 600;
constexpr int kListWidth = 262;
constexpr int kShortList = 5;

// Searches from the end, so the last of several matches wins. std::invoke takes a lambda as well
// as a member function such as isCarousel.
template <class Test>
ComponentViewModel lastOf(const QList<ComponentViewModel>& components, Test test) {
  const auto found = std::find_if(components.rbegin(), components.rend(),
                                  [&](const auto& model) { return std::invoke(test, *model); });
  return found == components.rend() ? nullptr : *found;
}

// What stands beside the carousel: the viewer's shows, with the popular ones below a few, or those
// alone. Null when there are none.
ComponentViewModel chooseList(const CMSModuleViewModel& module) {
  const auto lastShowable = [&](CMSComponentType one, CMSComponentType other) {
    return lastOf(module.dataSource, [=](const CMSComponentViewModel& model) {
      return (model.type == one || model.type == other) && model.canShowComponent();
    });
  };
  const auto own = lastShowable(CMSComponentTypeLunboZhuiju, CMSComponentTypeLocalHistory);
  // One type will do here, so it fills both places.
  const auto hot = lastShowable(CMSComponentTypeLunboRebang, CMSComponentTypeLunboRebang);
  // With five own items the popular ones are still added; with six the viewer's shows stand alone.
  if (own && hot && own->numberOfItems() <= kShortList)
    own->combineWithOtherComponentViewModel(*hot);
  return own ? own : hot;
}

}  // namespace

// The model is moved into the first member, so the later initialisers and the body must read that
// member and not the parameter.
CMSModuleView::CMSModuleView(ModuleViewModel model)
    : moduleViewModel(std::move(model)),
      titleTextField(look::label(this, mv_systemFontOfSize(20, look::kMediumWeight),
                                 look::colors().moduleTitleColor(), moduleViewModel->title)),
      changeTextButton(makeChangeButton(this, moduleViewModel->showChangeTextButtonText(),
                                        [this] { moduleViewModel->changeShowingModuleData(); })),
      containerView(new QWidget(this)),
      mPins(new kit::PinLayout(this)),
      mContainerPins(new kit::PinLayout(containerView)) {
  const int titleHeight = moduleViewModel->titleHeight();
  const int left = CMSModuleViewModel::leftSpacing;
  // The title is as wide as its text, up to 600, and the tabs of a tab module start right after
  // it.
  mPins->pin(titleTextField)
      .top()
      .left(left)
      .height(titleHeight)
      .width(std::min(look::textWidth(titleTextField), kWidestTitle));
  mPins->pin(changeTextButton).top().right(kRightMargin).height(titleHeight);
  mPins->pin(containerView)
      .top(titleHeight + moduleViewModel->titleComponentSpacing())
      .left(left)
      .right(kRightMargin)
      .bottom();
  changeTextButton->setVisible(moduleViewModel->showChangeTextButton());
  // Runs long after construction, so the virtual call reaches the subclass.
  kit::Notifications::observe(kit::kDidEndLiveResize, this,
                              [this](auto&) { updateModuleView(true); });
}

CMSComponentView* CMSModuleView::addComponent(const ComponentViewModel& model) {
  model->loadShowingData();
  CMSComponentView* view =
      CMSComponentViewFactory::createComponentViewWithViewModel(model, containerView);
  // A component without a view is not recorded, so the next one moves up into its place.
  if (view) componentViews.append(view);
  return view;
}

// Works in two passes: all views get their places first, then each lays out its items. It can run
// again at every resize, as it pins the recorded views anew.
void CMSModuleView::stackComponents(bool ignoreVisibleRect) {
  int top = 0;
  for (CMSComponentView* view : std::as_const(componentViews)) {
    const CMSComponentViewModel& model = view->builtFor();
    const qreal height = model.componentViewHeight();
    mContainerPins->pin(view).left().right().top(top).height(int(height));
    // Cut to whole pixels at each step: from 0, a height of 100.6 and a spacing of 24 put the next
    // view at 124.
    top = int(top + height + model.verticalSpacing());
  }
  // The places must be settled before the second pass, since what is in sight depends on where a
  // view stands.
  mContainerPins->activate();
  for (CMSComponentView* view : std::as_const(componentViews))
    view->updateFrameWithCalculatedResult(view->builtFor().initialMatrix(), ignoreVisibleRect);
}

void CMSModuleView::hideTitleBar() {
  titleTextField->hide();
  changeTextButton->hide();
}

QStringList CMSModuleView::reportExposureItemsWithReportedObjs(
    const QSet<QString>& reported) const {
  QStringList spms;
  for (const CMSComponentView* view : componentViews) {
    for (const ItemViewModel& item : view->reportExposureItemsWithReportedObjs(reported))
      spms.append(item->spmString);
  }
  return spms;
}

void CMSModuleView::reportVisibleItems() const {
  MVPageExposureReporter* reporter = MVPageExposureReporter::sharedInstance();
  // The reporter's set is read before the new codes are added, so items already in it can be left
  // out.
  reporter->addNewReportObjectWithSpms(
      reportExposureItemsWithReportedObjs(reporter->reportedItems()));
}

void CMSModuleNormalView::layoutContainerUI() {
  if (moduleViewModel->isCarouselWithfirstComponent()) hideTitleBar();
  for (const ComponentViewModel& model : std::as_const(moduleViewModel->dataSource))
    addComponent(model);
  stackComponents(false);
  // For a module that is put straight into sight.
  QTimer::singleShot(MVPageExposureReporter::exposureTime, this, [this] { reportVisibleItems(); });
}

void CMSModuleEmptyView::layoutContainerUI() {
  hideTitleBar();
  auto* page = new QWidget(this);
  mPins->pin(page).fill();
  // The first component's title gives the reason, so the module must hold at least one component.
  fillEmptyPage(page, "emptyFilms", moduleViewModel->title,
                moduleViewModel->dataSource.first()->title());
}

void CMSModuleTabView::layoutContainerUI() {
  setUpTabLook(mvTabView);
  mvTabView->delegate = this;
  // The tab view returns the width that its buttons need, and the pin below uses it.
  const qreal width = mvTabView->setButtonWithTitleArray(moduleViewModel->tabTitles());
  mPins->pin(mvTabView).rightOf(titleTextField, kTabsGap).top().width(width).height(kTabBarHeight);
  mvTabView->raise();  // A carousel or a ranking leaves no line for them.
  // One view serves all tabs, and a click gives it another model. Without components there is no
  // view, and clicks do nothing.
  if (!moduleViewModel->dataSource.isEmpty()) addComponent(moduleViewModel->dataSource.first());
  stackComponents(false);
}

void CMSModuleTabView::tabViewDidClickButtonAtIndex(MVTabView*, int index, CMSChannelButton*) {
  CMSComponentView* view = componentViews.value(0);
  const ComponentViewModel model = moduleViewModel->dataSource.value(index);
  // Leaves when there is no view, when the index has no component, or when the chosen tab is
  // already in view.
  if (!view || !model || view->componentVM() == model) return;
  model->loadShowingData();
  view->setComponentVM(model);
  // The new tab's items came into sight without a scroll, so they are reported from here.
  reportVisibleItems();
}

void CMSModuleCombinedView::layoutContainerUI() {
  hideTitleBar();
  // The module's height leaves no room for a title, whichever component is the first.
  mPins->pin(containerView).top();
  // Chosen before the carousel is placed, because placeCarousel reads mList to know how much room
  // to leave.
  mList = chooseList(*moduleViewModel);
  if (const auto carousel =
          lastOf(moduleViewModel->dataSource, &CMSComponentViewModel::isCarousel)) {
    mCarousel = addComponent(carousel);
    placeCarousel();
  }
  showList();
}

void CMSModuleCombinedView::takeListOf(const CMSModuleViewModel& newer) {
  mList = chooseList(newer);
  // The carousel is placed anew, as the list may have come or gone.
  if (mCarousel) placeCarousel();
  showList();
}

void CMSModuleCombinedView::placeCarousel() {
  // Leaves 262 at the right for a list, or takes the full width without one.
  mContainerPins->pin(mCarousel).fill().right(mList ? kListWidth : 0);
  carouselComponentView = mList ? mCarousel : nullptr;
}

void CMSModuleCombinedView::showList() {
  // The view is hidden and kept, so that a later list can use it again.
  if (mListView) mListView->setVisible(mList != nullptr);
  // Does nothing more without a list, or when the view already shows this very model.
  if (!mList || (mListView && mListView->componentVM() == mList)) return;
  if (mListView) {
    mList->loadShowingData();
    return mListView->setComponentVM(mList);
  }
  mListView = addComponent(mList);
  mContainerPins->pin(mListView).top().bottom().right().width(kListWidth);
  // Qt keeps a child hidden that is added to a visible parent, as happens when the first list
  // comes with a newer model.
  mListView->show();
}

CMSModuleView* CMSModuleViewFactory::createModuleViewWithViewModel(const ModuleViewModel& model) {
  switch (model->type) {
    case CMSModuleTypeTab:
      return CMSModuleView::initWithViewModel<CMSModuleTabView>(model);
    case CMSModuleTypeTagJoin:
      return CMSModuleView::initWithViewModel<CMSModuleCombinedView>(model);
    case CMSModuleTypeNormal:
      if (model->isEmptyPage()) return CMSModuleView::initWithViewModel<CMSModuleEmptyView>(model);
      return CMSModuleView::initWithViewModel<CMSModuleNormalView>(model);
    case CMSModuleTypeFilterDrawer:
    case CMSModuleTypeUnknown:
      // The base class adds no components, so the title bar stands over an empty container.
      return CMSModuleView::initWithViewModel<CMSModuleView>(model);
  }
  // Reached by a value outside the enum.
  return nullptr;
}
