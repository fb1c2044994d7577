#include "app/MainCenter/cms_page/container.h"

#include <QOpenGLContext>
#include <QOpenGLWidget>

#include <ranges>

#include "app/ComponentCenter/web/web_view.h"
#include "app/ConfigCenter/prismo/network_state.h"
#include "app/DownloadCenter/download_page/download_page.h"
#include "app/MainCenter/cms_modules/module_list.h"
#include "app/MainCenter/cms_page/load_indicator.h"
#include "app/MainCenter/cms_page/page_view.h"
#include "app/MainCenter/cms_page/page_view_model.h"
#include "app/NUVNotification/commands.h"
#include "app/kit/pin_layout.h"
#include "sdk/kit/notifications.h"
#include "sdk/values/safe_value.h"

namespace {

constexpr int kChannelColumnWidth = 120;
constexpr int kNotReachable = 0;

}  // namespace

CMSContainerViewController::CMSContainerViewController(QWidget* parent)
    : QWidget(parent),
      channelVC(new CMSChannelViewController(this)),
      containerView(new QWidget(this)),
      secondChannelView(new CMSSecondChannelView(containerView)),
      cmsView(new QWidget(containerView)),
      cmsVC(new CMSViewController(cmsView)),
      mediaDownloadVC(new MediaDownloadViewController(containerView)),
      loadIndicator(new LoadIndicator(containerView)),
      mAreaPins(new kit::PinLayout(containerView)),
      mPagePins(new kit::PinLayout(cmsView)) {
  // As the page does, which drops its strip for this bar: the configuration may have come already.
  mUseOldSecondChannel = usesOldSecondChannel(false);
  channelVC->delegate = this;
  secondChannelView->delegate = this;
  mediaDownloadVC->hide();
  mediaDownloadVC->installEventFilter(this);
  // Qt rebuilds a window that gets its first web view while it is shown, unless it had such a
  // child.
  const QOpenGLContext* openGL = QOpenGLContext::globalShareContext();
  if (openGL && openGL->isValid()) (new QOpenGLWidget(this))->hide();
  // The channels open their first page when they appear, and it must know its width by then.
  channelVC->raise();

  auto* pins = new kit::PinLayout(this);
  pins->pin(channelVC).left().top().bottom().width(kChannelColumnWidth);
  pins->pin(containerView).fill().left(kChannelColumnWidth);
  mAreaPins->pin(secondChannelView).left().top().right().height(ButtonStrip::kHeight);
  mPagePins->pin(cmsVC).fill();
  updateLayout();
  setupNotification();
}

CMSContainerViewController::~CMSContainerViewController() { normalScreenPlay(); }

void CMSContainerViewController::setupNotification() {
  const auto on = [this](const char* name, std::function<void()> action) {
    kit::Notifications::observe(name, this, [action](auto&) { action(); });
  };
  const auto onText = [this](const char* name, const char* key,
                             std::function<void(const QString&)> action) {
    kit::Notifications::observe(
        name, this, [=](const QVariant& param) { action(MVHD_stringValueForKey(param, key)); });
  };
  onText(commands::kShowSearchPage, command_keys::kSearchKey,
         [this](auto& key) { searchPage(key); });
  onText(commands::kBuildinWebView, command_keys::kUrl,
         [this](auto& url) { buildinWebViewNotificationAction(url); });
  onText(commands::kGoFloat, command_keys::kUrl,
         [this](auto& url) { goFloatNotificationAction(url); });
  onText(commands::kJumpChannel, command_keys::kChannelId,
         [](auto& id) { qInfo("%s", qUtf8Printable(id)); });
  on(commands::kShowSubscribePage, [this] { subscribePage(); });
  on(commands::kShowDownloadPage, [this] { loadDownloadPage(); });
  on(commands::kRefreshCurrentPage, [this] { refreshCurrentPage(); });
  on(commands::kFullScreenPlay, [this] { fullScreenPlay(); });
  on(commands::kNormalScreenPlay, [this] { normalScreenPlay(); });
  onText(commands::kUserStatusRefresh, command_keys::kUserId,
         [this](auto& viewer) { loadCookieComplete(viewer); });
  on(commands::kLogout, [this] { cleanCookieAfterLogout(); });
  on(commands::kCMSLoadBegin, [this] { takeLoadNotice(true, &LoadIndicator::startLoading); });
  on(commands::kCMSLoadFinish, [this] { takeLoadNotice(false, &LoadIndicator::endLoading); });
  on(commands::kCMSLoadError, [this] { takeLoadNotice(false, &LoadIndicator::errorLoading); });
  on(commands::kPrismoRefresh,
     [this] { mUseOldSecondChannel = usesOldSecondChannel(mUseOldSecondChannel); });
  kit::Notifications::observe(networkChangeNotification, this, [this](const QVariant& statuses) {
    networkChanged(statuses.toList());
  });
}

void CMSContainerViewController::updateLayout() {
  const bool hasBar = mUseOldSecondChannel && mCmsItemModelArray.size() > 1;
  secondChannelView->setVisible(hasBar);
  mAreaPins->pin(cmsView).fill().top(hasBar ? ButtonStrip::kHeight : 0);
}

void CMSContainerViewController::loadSecondChannelView(const CMSChannelItems& items) {
  mCmsItemModelArray = items;
  secondChannelView->loadSecondChannels(items);
  updateLayout();
}

bool CMSContainerViewController::keepPageAmong(const CMSChannelItems& items) {
  if (!secondChannelView->replaceSecondChannels(items)) return false;
  mCmsItemModelArray = items;
  updateLayout();
  return true;
}

bool CMSContainerViewController::isPageCovered() const {
  return showsFloatingPage() || !mediaDownloadVC->isHidden();
}

void CMSContainerViewController::loadNativeChannel(const QString& channelId,
                                                   const QString& vvSource) {
  if (channelId.isNull()) return;
  mCurrentPageType = kNativePage;
  mCmsVvSource = vvSource;
  switchContainerViewPage(kNativePage);
  cmsVC->loadCmsChanel(channelId);
}

void CMSContainerViewController::loadH5Channel(const QString& url, const QString& vvSource) {
  if (url.isNull()) return;
  mCurrentPageType = kWebPage;
  mWebChannelHost = QUrl(url).host();
  mCmsVvSource = vvSource;
  switchContainerViewPage(kWebPage);
  loadIndicator->startLoading();
  loadWebPage(url);
}

bool CMSContainerViewController::showsNativeChannel(const QString& channelId) const {
  return pageInView() == cmsVC && !cmsVC->showsError() && cmsVC->currentChangeParam == channelId;
}

void CMSContainerViewController::switchContainerViewPage(PageType kind) {
  normalScreenPlay();
  mIsCmsLoading = false;  // Nothing tells the end of a load that another replaces.
  mediaDownloadVC->hide();
  if (showsFloatingPage()) {
    mWebFloatVC->hide();
    mWebFloatVC->loadBlank();
  }
  loadIndicator->remove();
  cmsVC->setVisible(kind == kNativePage);
  if (kind == kWebPage) {
    cmsWebView()->show();
  } else if (mCmsWebView && !mCmsWebView->isHidden()) {
    mCmsWebView->hide();
    mCmsWebView->loadURL(QUrl("about:blank"));
  }
  updateLayout();
}

void CMSContainerViewController::coverWith(QWidget* page) {
  normalScreenPlay();
  mAreaPins->pin(page).fill();
  page->raise();
  page->show();
  pageInViewChanged();
}

// The last in the stack, if it is one that can cover the others.
QWidget* CMSContainerViewController::pageInView() const {
  for (QObject* page : containerView->children() | std::views::reverse) {
    if (page == mediaDownloadVC && !mediaDownloadVC->isHidden()) return mediaDownloadVC;
    if (page == mWebFloatVC && showsFloatingPage()) return mWebFloatVC;
  }
  return cmsVC->isHidden() ? static_cast<QWidget*>(mCmsWebView) : cmsVC;
}

void CMSContainerViewController::pageInViewChanged() {
  const QWidget* page = pageInView();
  loadIndicator->remove();
  if (page == cmsVC && mIsCmsLoading) loadIndicator->startLoading();
  channelVC->setCovered(page == mediaDownloadVC || page == mWebFloatVC);
  if (searchedWordChanged) searchedWordChanged(page == mWebFloatVC ? mSearchedWord : "");
}

void CMSContainerViewController::takeLoadNotice(bool isLoading, void (LoadIndicator::*notice)()) {
  mIsCmsLoading = isLoading;
  showNotice(cmsVC, notice);
}

// A page that is covered, or that another channel's has replaced, says nothing.
void CMSContainerViewController::showNotice(const QWidget* page, void (LoadIndicator::*notice)()) {
  if (page == pageInView()) (loadIndicator->*notice)();
}

bool CMSContainerViewController::eventFilter(QObject* page, QEvent* event) {
  if (event->type() == QEvent::HideToParent) pageInViewChanged();
  if (page != mFullScreenView || event->type() != QEvent::Close) return false;
  // Closing the full screen's window brings the page back.
  event->ignore();
  QMetaObject::invokeMethod(this, &CMSContainerViewController::normalScreenPlay,
                            Qt::QueuedConnection);
  return true;
}

// Qt hands the focus of a page that goes to whatever comes next. That is the search field, which
// would open its list.
bool CMSContainerViewController::focusNextPrevChild(bool next) {
  if (!focusWidget() || focusWidget()->isVisible()) return QWidget::focusNextPrevChild(next);
  setFocus();
  return true;
}

void CMSContainerViewController::loadDownloadPage() { coverWith(mediaDownloadVC); }

void CMSContainerViewController::destructor() {
  normalScreenPlay();  // Nothing can be put back into a window that is being destroyed.
  mediaDownloadVC->destructor();
}

void CMSContainerViewController::refreshCurrentPage() {
  if (showsFloatingPage() || mCurrentPageType == kWebPage) return reloadWebPage();
  if (mCurrentPageType == kNativePage) cmsVC->reloadCmsChanelData();
}

// The blank page that a closed floating page loads is nothing to tell of.
void CMSContainerViewController::startLoading() {
  mFloatHasFailed = false;
  showNotice(mWebFloatVC, &LoadIndicator::startLoading);
}

void CMSContainerViewController::endLoading() {
  if (!mFloatHasFailed) showNotice(mWebFloatVC, &LoadIndicator::endLoading);
}

void CMSContainerViewController::networkChanged(const QVariantList& statuses) {
  if (statuses.value(0) != kNotReachable || statuses.value(1) == kNotReachable) return;
  // Who has scrolled on stays there, also below the downloads.
  const bool isScrolled = mCurrentPageType == kNativePage && !showsFloatingPage() &&
                          !cmsVC->showsError() && cmsVC->listInSight()->offset() > 0;
  if (!isScrolled) return refreshCurrentPage();
  emit cmsVC->listInSight()->scrolled();  // asks again for what may be missing at its end
}

// At the start the page is there before the automatic login ends.
void CMSContainerViewController::loadCookieComplete(const QString& viewer) {
  const bool isFirst = !std::exchange(mShouldRefreshAfterLogin, true);
  if (!isFirst || cmsVC->cmsViewModel->viewer() != viewer) refreshForViewer();
}

// A floating page is all that is reloaded, but the viewer's own shows stand on the one below it.
void CMSContainerViewController::refreshForViewer() {
  refreshCurrentPage();
  if (showsFloatingPage()) cmsVC->cmsViewModel->refreshOwnShows();
}
