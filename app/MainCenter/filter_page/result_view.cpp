/*
 * Shows a filter's results as a list of batches and decides when the view model fetches more.
 * reloadWith sends the first request, whose completion shows either the error view or the list;
 * after that, scrolling near the end asks for one batch at a time. mShouldReloadData holds back
 * further requests while one runs, and mShowsLoadingSign lets the finish notice go out only while
 * the sign is up. clean has to come before reloadWith, as it drops the old batches and silences a
 * request that still runs.
 */
#include "app/MainCenter/filter_page/result_view.h"

#include "app/ComponentCenter/controls/status_views.h"
#include "app/ComponentCenter/controls/views.h"
#include "app/MainCenter/cms_items/page_look.h"
#include "app/MainCenter/cms_modules/module_list.h"
#include "app/MainCenter/cms_modules/module_view.h"
#include "app/NUVNotification/commands.h"
#include "app/kit/pin_layout.h"

namespace {

constexpr int kListTop = 5;
constexpr int kEndRowHeight = 25;

}  // namespace

// In the row count mNoMoreResult adds 0 or 1: three batches with the end reached make four rows,
// the last of them the end text.
CMSFilterResultView::CMSFilterResultView(QWidget* parent)
    : QWidget(parent),
      viewModel(new CMSFilterResultViewModel(this)),
      list(new ModuleList({[this] { return batchCount() + mNoMoreResult; },
                           [this](int row) { return heightOfRow(row); },
                           [this](int row) { return viewForRow(row); }},
                          this)),
      noResultTextField(look::label(this, look::fonts().fontYaheiBold16(),
                                    look::colors().moduleSubtitleColor(), "无筛选结果")),
      netErrorView(new NUVNetworkErrorView(this)) {
  setupUI();
}

void CMSFilterResultView::setupUI() {
  auto* pins = new kit::PinLayout(this);
  pins->pin(list).fill().top(kListTop);
  pins->pin(noResultTextField).center();
  pins->pin(netErrorView).fill();
  noResultTextField->hide();
  netErrorView->hide();
  // A retry sends the parameters of the failed request again and raises no loading sign, since it
  // does not pass through reloadWith. It is ignored while a first request runs.
  netErrorView->tryQuietly = [this] {
    if (!mIsReloading) requestFirst(std::nullopt);
  };
  connect(list, &ModuleList::scrolled, this, &CMSFilterResultView::scrollBoundsChanged);
  connect(list, &ModuleList::resized, this, &CMSFilterResultView::viewBoundsChanged);
}

int CMSFilterResultView::heightOfRow(int row) const {
  const ModuleViewModel batch = viewModel->moduleViewModels().value(row);
  // The end row lies past the last batch, so value() gives null for it and the fixed height
  // applies.
  return batch ? int(batch->moduleViewHeight()) : kEndRowHeight;
}

QWidget* CMSFilterResultView::viewForRow(int row) {
  // The view model keeps the views of batches and hands out the same one again, while the end text
  // is made anew on each call and has no parent yet.
  if (row < batchCount()) return viewModel->moduleViewAtIndex(row);
  MVTextField* noMoreResultTextField =
      look::label(nullptr, look::fonts().fontPingfangRegular14(), look::kGrey, "没有更多结果了");
  noMoreResultTextField->setAlignment(Qt::AlignCenter);
  return noMoreResultTextField;
}

void CMSFilterResultView::reloadWith(const QVariantMap& params) {
  // Scrolling must not ask for more during the first request: a second request would silence the
  // first one's completion, and mIsReloading would stay true.
  mShouldReloadData = false;
  mShowsLoadingSign = true;
  NUVNotification::asyncPostNotify(commands::kCMSLoadBegin);
  requestFirst(params);
}

void CMSFilterResultView::requestFirst(const std::optional<QVariantMap>& params) {
  mIsReloading = true;
  viewModel->requestResults(
      params, [this](const ModuleViewModels& batches, int64_t total, bool reachedEnd) {
        mIsReloading = false;
        // No batches without a failure means that the filter matches nothing, which gets its own
        // text below. A failure after some items had come still shows those items, as the view
        // model makes a batch of them before it reports.
        if (batches.isEmpty() && viewModel->lastRequestFailed()) return showFailure();
        netErrorView->hide();
        if (delegate) delegate->cmsFilterResultViewDidUpdateTotalCount(this, total);
        noResultTextField->setVisible(batches.isEmpty());
        showBatches(reachedEnd);
        endLoadingSign();
      });
}

void CMSFilterResultView::showFailure() {
  netErrorView->show();
  mShowsLoadingSign = false;
  NUVNotification::asyncPostNotify(commands::kCMSLoadError);
}

// At once for a page that is closed: a moment later the sign is that of the next page.
void CMSFilterResultView::hideEvent(QHideEvent*) {
  // While a first request runs the sign stays up, and its completion takes it down.
  if (!mIsReloading) endLoadingSign();
}

void CMSFilterResultView::clean() {
  // mIsReloading has to be cleared here, because resetResults keeps the running request's
  // completion from ever doing so.
  mShouldReloadData = mNoMoreResult = mIsReloading = false;
  noResultTextField->hide();
  netErrorView->hide();
  viewModel->resetResults();
  list->tableView->reloadData();
  // Usually the next reload follows at once, and takes the sign over.
  QTimer::singleShot(0, this, [this] {
    if (!mIsReloading) endLoadingSign();
  });
}

void CMSFilterResultView::endLoadingSign() {
  // The flag falls before the notice goes out, so repeated calls, such as one on hiding and one on
  // destruction, post it once.
  if (std::exchange(mShowsLoadingSign, false))
    NUVNotification::asyncPostNotify(commands::kCMSLoadFinish);
}

void CMSFilterResultView::showBatches(bool reachedEnd) {
  mNoMoreResult = reachedEnd;
  list->tableView->reloadData();
  // loadMoreIfNearEnd below returns at once unless this is already true.
  mShouldReloadData = true;
  // A short list never scrolls. After a failure only the viewer's scrolling asks again.
  if (!reachedEnd && batchCount() > 0) loadMoreIfNearEnd();
}

void CMSFilterResultView::loadMoreIfNearEnd() {
  if (!mShouldReloadData || !list->isNearEnd()) return;
  // Cleared before the request, since the completion can run inside requestResults and set it
  // again.
  mShouldReloadData = false;
  viewModel->requestResults(
      std::nullopt, [this, before = batchCount()](auto&, int64_t, bool reachedEnd) {
        // True only if the end row was already shown and the request brought nothing new. Then the
        // list stays as it is and the next scroll may ask again. In the other cases showBatches
        // redraws the list and sets the flag itself.
        mShouldReloadData = reachedEnd == mNoMoreResult && reachedEnd && batchCount() == before;
        if (!mShouldReloadData) showBatches(reachedEnd);
      });
}

void CMSFilterResultView::scrollBoundsChanged() {
  loadMoreIfNearEnd();
  if (delegate) delegate->cmsFilterResultViewDidScrollToOffset(this, visibleOffsetY());
}

void CMSFilterResultView::viewBoundsChanged() {
  if (!isVisible()) return;
  // The batches take the new width first, because the list then asks for heights that depend on
  // it.
  viewModel->updateModuleViewsWithWidth(list->contentWidth());
  list->tableView->heightsChanged();
}

void CMSFilterResultView::forwardScrollWheel(QWheelEvent* event) {
  list->forwardScrollWheel(event);
}

int CMSFilterResultView::visibleOffsetY() const { return list->offset(); }
