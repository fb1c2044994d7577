/*
 * Adds tabs and an optional change button to tiled components. The ranking puts its posters in one
 * line inside a container that scrolls sideways, and the other lays them out as a grid under the
 * header. A click on a tab or on the change button goes to the view model, and new items come back
 * through showItems() when the model signals them. The tile base then makes the posters that are
 * in sight.
 */
#include "app/MainCenter/cms_components/tabbed_components.h"

#include <QScrollBar>

#include "app/ComponentCenter/controls/buttons.h"
#include "app/MainCenter/cms_components/header_controls.h"
#include "app/MainCenter/cms_items/item_kinds.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/kit/pin_layout.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/text_additions.h"

namespace {

constexpr int kHeaderHeight = CMSComponentViewModel::kHeaderHeight;
constexpr int kChangeButtonLift = 6;
constexpr int kPreviousLeft = 5;
constexpr int kNextRight = 15;
constexpr int kArrowLift = 5;
// The visible posters and the gap after each are this much wider than the component. Paging by any
// other width would cut the first poster.
constexpr int kPageOverhang = 4;
constexpr int kSingleTitleOverhang = 16;  // the button's own margin

// The cast is unchecked: the view must have been given a PinLayout in its constructor, and no
// other layout later.
kit::PinLayout& pinsOf(QWidget* view) { return *static_cast<kit::PinLayout*>(view->layout()); }

// Runs only while the subviews are loaded. A view model that is set later neither adds nor removes
// the button, nor changes its title.
void showChangeTextIfNeeded(CMSComponentView* view, std::function<void()> change) {
  if (!view->componentVM()->haveChangeText()) return;
  MVButton* button = makeChangeButton(view, view->componentVM()->changeText(), std::move(change));
  pinsOf(view).pin(button).top(-kChangeButtonLift).right().height(kHeaderHeight);
}

}  // namespace

CMSRankComponentView::CMSRankComponentView(QWidget* parent)
    : CMSTileComponentView(parent),
      scrollView(new MVNoScrollView(this)),
      containerView(new QWidget),
      mvTabView(new MVTabView(this)),
      previousButton(makePictureButton(this, "rankLeftArrow", "上一页",
                                       [this] { scrollView->scrollToPreviousPage(); })),
      nextButton(makePictureButton(this, "rankRightArrow", "下一页",
                                   [this] { scrollView->scrollToNextPage(); })) {
  scrollView->setDocumentView(containerView);
  scrollView->setShowVerticalScroller(false);
  scrollView->scrollToStartWhenResizing = true;
  scrollView->delegate = this;
  // Scrolling sideways brings new places into sight, whose posters are made here. The qualified
  // call leaves out this class's own override, which would also resize the container and set the
  // arrows.
  connect(scrollView->horizontalScrollBar(), &QScrollBar::valueChanged, this,
          [this] { CMSTileComponentView::didPlaceItems(); });
  setUpTabLook(mvTabView);
  mvTabView->delegate = this;

  auto* pins = new kit::PinLayout(this);
  pins->pin(scrollView).left().right(-kPageOverhang).top(kHeaderHeight).bottom();
  pins->pin(previousButton).left(kPreviousLeft).centerY(-kArrowLift);
  pins->pin(nextButton).right(kNextRight).centerY(-kArrowLift);
}

void CMSRankComponentView::loadSubviews() {
  showTabs();
  showChangeTextIfNeeded(this, [this] { changeComponentData(); });
  // The index starts at 0, the number handed to the poster at 1.
  reserveItemViews([this](const ItemViewModel& item, int index) {
    return CMSItemView::initWithItemViewModel<CMSRankItemView>(item, containerView, index + 1);
  });
}

void CMSRankComponentView::showTabs() {
  // The width is known only once the titles are set, so the bar is pinned afterwards, and again
  // whenever the titles are renewed.
  const qreal width = mvTabView->setButtonWithTitleArray(componentVM()->showingTabTitles());
  pinsOf(this).pin(mvTabView).top().centerX().width(width).height(kTabBarHeight);
}

// Goes back to the start before the base refills, because the base ends with didPlaceItems(),
// which sets the arrows by the scroll position and makes the posters in sight.
void CMSRankComponentView::showItems(const ItemViewModels& items) {
  scrollView->horizontalScrollBar()->setValue(0);
  scrollView->scrollToBegin();  // ends a turn that the last ranking has begun
  CMSTileComponentView::showItems(items);
}

QRectF CMSRankComponentView::frameOfItem(int index,
                                         const CMSComponentCalculatedResult& result) const {
  // The index is the column, so the line never wraps as the base's grid does. At 120 wide and 16
  // apart, index 3 starts at 408.
  const qreal left =
      std::trunc((result.itemWidth + componentVM()->itemHorizontalSpacing()) * index);
  return {left, 0, result.itemWidth, result.itemHeight};
}

void CMSRankComponentView::didPlaceItems() {
  const CMSComponentCalculatedResult result = builtFor().initialMatrix();
  // A ranking shorter than the first leaves hidden views at the end, and the container must not
  // extend over them. With ten places and six items the width is taken from where the seventh
  // would start.
  const int shown =
      int(std::min(allItemViews().size(), componentVM()->showingItemViewModels().size()));
  // Rounded down, so that no last point is left to page to.
  containerView->resize(int(frameOfItem(shown, result).left()) - 1, int(result.itemHeight));
  const QScrollBar* position = scrollView->horizontalScrollBar();
  // The arrows are set here as well as through the delegate, since other items can change the
  // range without moving the position. If everything fits, value and maximum are both 0 and both
  // arrows hide.
  scrollViewDocumentPositionIsBeginning(scrollView, position->value() == 0,
                                        position->value() == position->maximum());
  // Comes after the resize, because the visible part of the container depends on its size.
  CMSTileComponentView::didPlaceItems();
}

void CMSRankComponentView::scrollViewDocumentPositionIsBeginning(MVScrollView*, bool isBeginning,
                                                                 bool isEnd) {
  previousButton->setHidden(isBeginning);
  nextButton->setHidden(isEnd);
}

void CMSRankComponentView::tabViewDidClickButtonAtIndex(MVTabView*, int index, CMSChannelButton*) {
  if (componentVM()->loadRankShowingDataAtIndex(index)) reportNewItems();
}

void CMSRankComponentView::changeComponentData() {
  // The data changes first, since showTabs() reads its titles from the view model.
  componentVM()->changeShowingData();
  showTabs();
}

CMSTrackComponentView::CMSTrackComponentView(QWidget* parent)
    : CMSTileComponentView(parent), mvTabView(new NUVSpinTabView(this)) {
  // Not kept in a member, because pinsOf() gets it back as the view's layout.
  new kit::PinLayout(this);
  setUpTabLook(mvTabView);
  // Replaces sizes that setUpTabLook() has just set, so it has to follow that call.
  mvTabView->normalFont = mv_systemFontOfSize(12);
  mvTabView->selectedFont = mvTabView->buttonTitleFont =
      mv_systemFontOfSize(16, look::kHeavyWeight);
  mvTabView->delegate = this;
}

void CMSTrackComponentView::loadSubviews() {
  collectShows();
  showTabs();
  showChangeTextIfNeeded(this, [this] { componentVM()->changeShowingData(); });
  reserveItemViews([this](const ItemViewModel& item, int) {
    return CMSItemView::initWithItemViewModel(item, this);
  });
  // No poster exists yet at this point, so the report waits for the event loop. With this view as
  // context, the call is dropped if the view is destroyed before.
  QTimer::singleShot(0, this, [this] { reportNewItems(); });
}

// Titles and ids are appended in pairs and must stay in step, since the index of a clicked tab
// selects the id. The lists aren't cleared, so a second call would double the tabs.
void CMSTrackComponentView::collectShows() {
  if (!componentVM()->moduleTitle.isEmpty()) {
    titles.append(unescapedHTMLString(componentVM()->moduleTitle));
    showids.append(CMSTrackComponentViewModel::kOwnShowId);
  }
  const QVariantMap shows = componentVM()->showListExtra();
  // A QVariantMap is sorted by key, so these tabs follow the order of the ids. An entry without a
  // text as title is left out with its id.
  for (const auto& [id, title] : shows.asKeyValueRange()) {
    if (textOf(title).isNull()) continue;
    titles.append(unescapedHTMLString(textOf(title)));
    showids.append(id);
  }
}

void CMSTrackComponentView::showTabs() {
  const bool isTitle = titles.size() == 1;
  // A single tab serves as a heading: its fonts are all the same, so being chosen doesn't alter
  // it. They must be set before the width is computed.
  if (isTitle) {
    mvTabView->normalFont = mvTabView->selectedFont = mvTabView->buttonTitleFont =
        mv_systemFontOfSize(20, look::kMediumWeight);
    mvTabView->buttonTitleSelectedColor = look::colors().moduleTitleColor();
  }
  const qreal width = mvTabView->setButtonWithTitleArray(titles);
  auto& pin = pinsOf(this).pin(mvTabView).top().width(width).height(kTabBarHeight);
  // Moved left by the button's margin, so that the text itself starts at the edge of the posters.
  isTitle ? pin.left(-kSingleTitleOverhang) : pin.centerX();
}

void CMSTrackComponentView::showItems(const ItemViewModels& items) {
  CMSTileComponentView::showItems(items);
  reportNewItems();
}

QRectF CMSTrackComponentView::frameOfItem(int index,
                                          const CMSComponentCalculatedResult& result) const {
  return CMSComponentView::frameOfItem(index, result).translated(0, kHeaderHeight);
}

void CMSTrackComponentView::tabViewDidClickButtonAtIndex(NUVSpinTabView*, int index,
                                                         CMSChannelButton*) {
  if (index >= showids.size() || !trackViewModel()) return;
  // The second argument carries the place of the tab: the third one, index 2, sends "m2".
  trackViewModel()->loadShowingDataWithShowId(showids[index], QString("m%1").arg(index));
}

CMSTrackComponentViewModel* CMSTrackComponentView::trackViewModel() const {
  return dynamic_cast<CMSTrackComponentViewModel*>(componentVM().get());
}
