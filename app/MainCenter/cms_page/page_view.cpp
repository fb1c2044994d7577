/*
 * Shows one channel as a scrolling list of modules, with an optional strip above it, a filter page
 * that takes the list's place and an error view over everything. Loads and page requests go to the
 * view model, whose signals come back here to rebuild the list, set up the strip, show the error
 * or ask for further pages. While filterVC is set the list stays hidden and the filter page
 * handles reloads and the wheel. Geometry depends on whether the strip is hidden, so placeViews()
 * must follow any change to that.
 */
#include "app/MainCenter/cms_page/page_view.h"

#include <QApplication>
#include <QWindow>

#include "app/ComponentCenter/controls/status_views.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/MainCenter/cms_modules/module_list.h"
#include "app/MainCenter/cms_page/page_view_model.h"
#include "app/MainCenter/filter_page/filter_page.h"
#include "app/NUVNotification/commands.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr int kTopMargin = 10;  // in place of the strip
constexpr int kListTop = 2;

}  // namespace

// The fallback counts only when the whole configuration is empty. If it has other keys but lacks
// this one, the lookup's own default decides.
bool usesOldSecondChannel(bool otherwise) {
  const QVariant settings = OnlineConfigSource::sharedInstance()->configWithKey("mvmac_interface");
  return settings.toMap().isEmpty() ? otherwise
                                    : MVHD_boolValueForKey(settings, "useOldSecondChannel");
}

CMSView::CMSView(QWidget* parent)
    : MVView(parent),
      cmsViewModel(new CMSViewModel(this)),
      list(new ModuleList({[this] { return cmsViewModel->numberOfModuleViews(); },
                           [this](int row) { return heightOfRow(row); },
                           [this](int row) { return cmsViewModel->moduleViewAtIndex(row); }},
                          this)),
      secondChannelVC(new CMSSecondChannelViewController(this)) {
  setBackgroundColor(look::colors().cmsBackgroundColor());
  secondChannelVC->delegate = this;
  secondChannelVC->hide();
  setupBinding();
  refreshPrismoConfigSetting();
}

void CMSView::setupBinding() {
  connect(cmsViewModel, &CMSViewModel::refreshUI, this, &CMSView::reloadCMSView);
  connect(cmsViewModel, &CMSViewModel::nextPageArrived, this, &CMSView::fillShortPage);
  connect(cmsViewModel, &CMSViewModel::secondChannelData, this, &CMSView::showSecondChannels);
  connect(cmsViewModel, &CMSViewModel::cmsLoadError, this, &CMSView::showError);
  connect(list, &ModuleList::resized, this, &CMSView::recalculateModuleHeight);
  // Later, as a reload scrolls too.
  connect(list, &ModuleList::scrolled, this, &CMSView::loadNextPageData, Qt::QueuedConnection);
  kit::Notifications::observe(commands::kPrismoRefresh, this,
                              [this](auto&) { refreshPrismoConfigSetting(); });
  kit::Notifications::observe(commands::kHistoryChanged, this, [this](auto&) {
    // The flag outlives a refused attempt, so a change made while the page is hidden is picked up
    // at a later focus change.
    mHistoryHasChanged = true;
    followHistory();
  });
  connect(qApp, &QGuiApplication::focusWindowChanged, this, &CMSView::followHistory);
}

// While a film plays its place changes each minute. When its window closes, the desktop may give
// the keyboard to another program.
void CMSView::followHistory() {
  const auto isBesideOthers = [this] {
    return std::ranges::any_of(QApplication::topLevelWidgets(), [this](const QWidget* each) {
      return each != window() && each->isVisible();
    });
  };
  // An inactive window still refreshes when it is the program's only visible one, since focus may
  // not return to it by itself.
  if (!mHistoryHasChanged || !isVisible() || (!isActiveWindow() && isBesideOthers())) return;
  mHistoryHasChanged = false;
  cmsViewModel->refreshOwnShows();
}

void CMSView::placeViews() {
  // isHidden() tells whether the strip itself was hidden, even before this page is on screen.
  // Without the strip the list starts at 10 + 2 = 12.
  const int top = secondChannelVC->isHidden() ? kTopMargin : ButtonStrip::kHeight;
  const int stripWidth = std::min(width(), ModuleList::kTableViewMaxWidth);
  const QRect below = rect().adjusted(0, top, 0, 0);
  secondChannelVC->setGeometry((width() - stripWidth) / 2, 0, stripWidth, ButtonStrip::kHeight);
  list->setGeometry(below.adjusted(0, kListTop, 0, 0));
  if (filterVC) filterVC->setGeometry(below);
  if (mNetErrorView) mNetErrorView->setGeometry(rect());
}

void CMSView::loadCmsChanel(const QString& channel, bool closeCache) {
  if (mNetErrorView) mNetErrorView->hide();
  // With a filter open on the same channel only the filter page reloads, and closeCache plays no
  // part.
  if (filterVC && channel == cmsViewModel->currentChannel) return filterVC->reloadCurrentPage();
  cmsViewModel->loadData(channel, 1, closeCache);
}

void CMSView::showSecondChannels(const ModuleViewModel& drawer) {
  const bool hasStrip = drawer && !mUseOldSecondChannel;
  // The viewer may have gone on to another tab before the answer came.
  if (hasStrip && filterVC && secondChannelVC->currentChannel == cmsViewModel->currentChannel)
    return;
  removeFilterView();
  if (hasStrip) secondChannelVC->reloadWith(*drawer, cmsViewModel->currentChannel);
  // A drawer without filter items leaves the strip hidden too. This must precede placeViews(),
  // which reads the strip's state.
  secondChannelVC->setVisible(hasStrip && !secondChannelVC->filterItems.isEmpty());
  placeViews();
}

void CMSView::showError() {
  if (!mNetErrorView) {
    mNetErrorView = new NUVNetworkErrorView(this);
    // A retry leaves the error on screen until reloadCMSView() or a new channel load hides it.
    mNetErrorView->tryQuietly = [this] { cmsViewModel->tryAgain(); };
  }
  placeViews();
  mNetErrorView->raise();
  mNetErrorView->show();
  list->hide();
  NUVNotification::asyncPostNotify(commands::kCMSLoadError);
}

bool CMSView::showsError() const { return mNetErrorView && !mNetErrorView->isHidden(); }

void CMSView::reloadCMSView(bool isNewPage) {
  if (mNetErrorView) mNetErrorView->hide();
  // Data may arrive while a filter is open, and the list must not appear over it.
  list->setHidden(filterVC);
  if (isNewPage) {
    MVPageExposureReporter::sharedInstance()->reset();
    MVPageExposureReporter::sharedInstance()->setScrollExposureDelegate(this);
    list->scrollToTop();
  }
  // The width goes in before the reload, so that rows are measured for the current width.
  cmsViewModel->changeViewWidth(list->contentWidth());
  list->tableView->reloadData();
  reportVisibleItems();
  fillShortPage();
}

void CMSView::recalculateModuleHeight() {
  if (!list->isVisible() || cmsViewModel->showDataSource().isEmpty()) return;
  cmsViewModel->changeViewWidth(list->contentWidth());
  cmsViewModel->updateModuleViewsFrame();
  list->tableView->heightsChanged();
  fillShortPage();
}

// An empty-page module fills the list's height less one spacing. A row without a module gets
// height 1.
int CMSView::heightOfRow(int row) const {
  const ModuleViewModel module = cmsViewModel->showDataSource().value(row);
  if (module && module->isEmptyPage())
    return list->height() - ModuleList::kCMSModuleVerticalSpacing;
  return module ? int(module->moduleViewHeight()) : 1;
}

void CMSView::loadNextPageData() {
  if (!list->isVisible() || !list->isNearEnd() || cmsViewModel->showDataSource().isEmpty()) return;
  // Read before the call, which may change the answer. If false, the call still goes out, and
  // nextPageArrived leads back here through fillShortPage().
  const bool haveNextPage = cmsViewModel->haveNextPage();
  cmsViewModel->loadNextPage(haveNextPage);
  if (!haveNextPage) return;
  list->tableView->reloadData();
  fillShortPage();
}

// A page whose end is in sight gives no scroll event. After a failure only the viewer asks again.
void CMSView::fillShortPage() {
  // Waits for the event loop so the table can settle before its end is measured. The cycle with
  // loadNextPageData() stops once the end is no longer near.
  QTimer::singleShot(0, this, [this] {
    if (cmsViewModel->haveNextPage() || !cmsViewModel->lastRequestFailed()) loadNextPageData();
  });
}

ModuleList* CMSView::listInSight() const {
  return filterVC ? filterVC->filterResultView->list : list;
}

void CMSView::wheelEvent(QWheelEvent* event) { listInSight()->forwardScrollWheel(event); }

MVScrollView* CMSView::mv_relatedScrollView() { return list->scrollView; }

void CMSView::reportVisibleItems() {
  QTimer::singleShot(0, this, [this] {
    for (int row = 0; row < cmsViewModel->numberOfModuleViews(); ++row) {
      // The cast gives null for a row that has no view or one of another type, and such rows are
      // skipped.
      if (auto* module = dynamic_cast<CMSModuleView*>(list->tableView->rowView(row)))
        module->reportVisibleItems();
    }
  });
}

void CMSView::secondChannelViewControllerDidChangeFilterItem(CMSSecondChannelViewController*,
                                                             const CMSFilterItem& item,
                                                             const QString& channelName,
                                                             int index) {
  // Index 0 stands for the channel's own list, so choosing it closes the filter page. Other items
  // share one filter page.
  if (index == 0) return removeFilterView();
  if (!filterVC) filterVC = new CMSFilterViewController(this);
  placeViews();
  list->hide();
  filterVC->show();
  filterVC->reloadWith(item, channelName);
}

void CMSView::removeFilterView() {
  // The member is cleared first, so code reached from clean() already sees no filter.
  // deleteLater() lets calls still running in the page finish.
  if (CMSFilterViewController* page = std::exchange(filterVC, nullptr)) {
    page->clean();
    page->hide();
    page->deleteLater();
  }
  list->show();
}

void CMSViewController::loadCmsChanel(const QString& channel) {
  currentChangeParam = channel;
  CMSView::loadCmsChanel(channel, false);
}

void CMSViewController::reloadCmsChanelData() {
  // Null means no channel has been asked for yet. An empty but non-null name would still reload.
  if (!currentChangeParam.isNull()) CMSView::loadCmsChanel(currentChangeParam, true);
}
