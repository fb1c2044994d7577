// The container's web pages: the channel's own, the floating one, and their full screen.

#include <QApplication>
#include <QKeyEvent>
#include <QTimer>

#include "app/ComponentCenter/controls/screen_activity_tool.h"
#include "app/ComponentCenter/network/service_call.h"
#include "app/ComponentCenter/web/cookie_manager.h"
#include "app/ComponentCenter/web/web_view.h"
#include "app/MainCenter/cms_links/h5_protocol.h"
#include "app/MainCenter/cms_page/container.h"
#include "app/MainCenter/cms_page/load_indicator.h"
#include "app/UserCenter/session/user_manager.h"
#include "app/kit/pin_layout.h"
#include "sdk/kit/serial_queue.h"
#include "sdk/values/text_additions.h"
#include "sdk/values/url_encode.h"

namespace {

// Both ends of a full screen pass this name, so that normalScreenPlay stops the activity which
// fullScreenPlay started.
constexpr char kScreenActivity[] = "livePlayer";
// A stopped load counts as failed when the view reports nothing further within this time.
constexpr std::chrono::seconds kNextLoadDelay{1};

// The configured cookie domain wins over the page's own host. Where both are empty, as with an
// address that has no host, no cookie is stored.
void loadSkinCookie(const QUrl& page) {
  const QString setting = serviceKey(service_keys::kCookieDomain);
  const QString domain = setting.isEmpty() ? page.host() : setting;
  if (!domain.isEmpty()) http::storeCookie({"nuv_skin", "white", domain});
}

void logMessage(const char* name, const QStringList& body) {
  qInfo("message name: %s", name);
  qInfo("message body: %s", qUtf8Printable(body.join(", ")));
}

// A missing argument comes out of value() as a null string and ends the call, whereas an empty one
// is not null and goes on to the parser.
void execute(const QStringList& values) {
  logMessage("execute", values);
  if (values.value(0).isNull() || values.value(1).isNull()) return;
  // The lambda holds its own copy of the list, because the reference may be gone by the time it
  // runs.
  kit::postToMain([=] { CMSH5Protocol::parseH5Protocol(values[0], values[1]); });
}

void interfaceNavigate(const QStringList& values) {
  logMessage("interfaceNavigate", values);
  if (!values.value(0).isNull())
    kit::postToMain([=] { CMSH5Protocol::parseH5BrakkaProtocol(values[0]); });
}

// The check for an empty live host matters: without it, an unset address would match a page that
// has no host, since both would be empty.
bool isServicePage(const QUrl& page) {
  const QString liveHost = QUrl(serviceUrl(services::kLiveRoom)).host();
  return UserManager::isMirvoUrl(page.toString()) ||
         (!liveHost.isEmpty() && page.host() == liveHost);
}

}  // namespace

// Makes the view at the first call and returns the same one afterwards, so callers that need a
// view go through here rather than through mCmsWebView, which is null until then.
MVWebView* CMSContainerViewController::cmsWebView() {
  if (mCmsWebView) return mCmsWebView;
  mCmsWebView =
      new MVWebView({{"execute", execute}, {"interfaceNavigate", interfaceNavigate}}, cmsView);
  // Reads mWebChannelHost at the time of the question, so a change of channel needs no new view.
  // An empty host matches nothing.
  mCmsWebView->isTrustedPage = [this](const QUrl& page) {
    return isServicePage(page) || (!mWebChannelHost.isEmpty() && page.host() == mWebChannelHost);
  };
  mPagePins->pin(mCmsWebView).fill();
  connect(mCmsWebView, &MVWebView::newWindowRequested, this, [](const QUrl& url) {
    CMSH5Protocol::parseH5BlankUrlProtocol(url.toString(QUrl::FullyEncoded));
  });
  watchNavigation(mCmsWebView);
  return mCmsWebView;
}

// Ties a view's loads to the one loadIndicator that both web views share. Reports from a view that
// is not in sight are dropped, so a covered page cannot speak over the one that covers it.
void CMSContainerViewController::watchNavigation(MVWebView* view) {
  view->tryAgain = [this] { refreshCurrentPage(); };
  // Looks again whether the view is in sight, since the timer calls this up to a second after the
  // stop. The flag becomes true for the floating view and false for the channel's own.
  const auto fail = [this, view] {
    if (view != webViewInSight()) return;
    mFloatHasFailed = view != mCmsWebView;
    loadIndicator->errorLoading();
  };
  // A load is stopped for the next one, but also for good, when its answer is no page.
  auto* afterStop = new QTimer(view);
  // Another report of the view cancels the timer, so a stop that is followed by the next load
  // stays silent, while one with nothing after it, as for an answer of status 204, ends in fail.
  afterStop->setSingleShot(true);
  afterStop->callOnTimeout(this, fail);
  connect(view, &MVWebView::loadingChanged, this, [=, this](const WebLoad& load) {
    afterStop->stop();
    if (view != webViewInSight()) return;
    if (load.status == WebLoad::kStopped) afterStop->start(kNextLoadDelay);
    // Stands below the case of a stop, which therefore counts for blank documents as well. Their
    // success or failure must not end the loading shown for the real page.
    if (load.url.scheme() == "about") return;
    if (load.status == WebLoad::kSucceeded) loadIndicator->endLoading();
    if (load.status == WebLoad::kFailed) fail();
  });
}

// For the floating page, pageInView gives the controller and not the web view inside it, hence the
// second step.
MVWebView* CMSContainerViewController::webViewInSight() const {
  const QWidget* page = pageInView();
  if (page == mCmsWebView) return mCmsWebView;
  return page == mWebFloatVC ? mWebFloatVC->flaoatWebView() : nullptr;
}

// The order is skin cookie, then the cookies' way into the view, then the address, so that the
// first request carries them already.
void CMSContainerViewController::loadWebPage(const QString& address) {
  const QUrl url(address);
  loadSkinCookie(url);
  CookieManager::sharedInstance()->loadWKHTTPCookieStoreWithCompletionHandler(
      cmsWebView(), [this, url] {
        // By now another page may have taken the place of this one, and a hidden view is left
        // alone. When loadURL returns false, the failure is told from here.
        if (!mCmsWebView->isHidden() && !mCmsWebView->loadURL(url))
          showNotice(mCmsWebView, &LoadIndicator::errorLoading);
      });
}

void CMSContainerViewController::reloadWebPage() {
  if (showsFloatingPage()) {
    loadSkinCookie(mWebFloatVC->flaoatWebView()->url());
    return mWebFloatVC->refreshCurrentFloat();
  }
  showNotice(mCmsWebView, &LoadIndicator::startLoading);
  CookieManager::sharedInstance()->loadWKHTTPCookieStoreWithCompletionHandler(cmsWebView(), [this] {
    if (!mCmsWebView->refresh()) showNotice(mCmsWebView, &LoadIndicator::errorLoading);
  });
}

void CMSContainerViewController::buildinWebViewNotificationAction(const QString& url) {
  if (!isUrlAddress(url)) return;
  // The switch has to come first, because loadWebPage loads nothing into a view that is hidden.
  switchContainerViewPage(kWebPage);
  loadWebPage(url);
}

void CMSContainerViewController::goFloatNotificationAction(const QString& url) {
  if (isUrlAddress(url)) loadFloatingPage(url);
}

// The key goes into the address encoded and into the searched word as it was typed. An empty key
// leaves the page in view as it is.
void CMSContainerViewController::searchPage(const QString& key) {
  if (key.isEmpty()) return;
  loadFloatingPage(serviceUrl(services::kSearchPage, "/search/q_" + UrlEncode::encodeString(key)),
                   key);
  mFloatVvSource = "mac_search";
}

void CMSContainerViewController::subscribePage() {
  loadFloatingPage(serviceUrl(services::kSubscribePage, "/u/nuvSubscribeListv2"));
  mFloatVvSource = "mac_subscribe";
}

void CMSContainerViewController::loadFloatingPage(const QString& address,
                                                  const QString& searchedWord) {
  const QUrl url(address);
  loadSkinCookie(url);
  if (!mWebFloatVC) {
    mWebFloatVC = new WebFloatingViewController(
        {CMSH5Protocol::parseH5Protocol, CMSH5Protocol::parseH5BrakkaProtocol,
         CMSH5Protocol::parseH5BlankUrlProtocol, CMSH5Protocol::parseH5BuildinProtocol},
        containerView);
    mWebFloatVC->delegate = this;
    mWebFloatVC->installEventFilter(this);
    watchNavigation(mWebFloatVC->flaoatWebView());
  }
  // Set before coverWith brings the page into view, which is when searchedWordChanged hands the
  // word on.
  mSearchedWord = searchedWord;
  coverWith(mWebFloatVC);
  mWebFloatVC->loadURL(url);
}

void CMSContainerViewController::fullScreenPlay() {
  MVWebView* view = webViewInSight();
  if (mFullScreenView || !view) return;
  ScreenActivityTool::sharedInstance()->startScreenActivity(kScreenActivity);
  mFullScreenView = view;
  // Without a parent the view becomes a window of its own, and Qt hides it on the way, so
  // showFullScreen must follow.
  view->setParent(nullptr);
  view->installEventFilter(this);
  view->showFullScreen();
  // Escape counts only when it reaches the full screen's window. The answer is kept in a local,
  // because normalScreenPlay clears mFullScreenView and drops this monitor before the return.
  mFullScreenKeys.emplace(QList{QEvent::KeyPress}, [this](const QWindow* window, QEvent* event) {
    const bool leaves = window == mFullScreenView->windowHandle() &&
                        static_cast<QKeyEvent*>(event)->key() == Qt::Key_Escape;
    if (leaves) normalScreenPlay();
    return leaves;
  });
}

void CMSContainerViewController::normalScreenPlay() {
  // Emptied first, so that a second call, even one made while the view is on its way back, returns
  // at once.
  MVWebView* view = std::exchange(mFullScreenView, nullptr);
  if (!view) return;
  // Asked before the view goes back into the container, since isActiveWindow would then speak of
  // the container's window.
  const bool hadFocus = view->isActiveWindow();
  mFullScreenKeys.reset();
  ScreenActivityTool::sharedInstance()->stopScreenActivity(kScreenActivity);
  view->removeEventFilter(this);
  view->setWindowState(Qt::WindowNoState);
  if (view == mCmsWebView) {
    mPagePins->pin(view).fill();
    // Qt hides a widget that changes its parent, so it has to be shown again.
    view->show();
  } else {
    mWebFloatVC->putWebViewBack();
  }
  // The full screen's window has gone with the focus, which Qt then gives to this one unnoticed.
  if (hadFocus) QApplication::setActiveWindow(window());
}

void CMSContainerViewController::cleanCookieAfterLogout() {
  // The container may be destroyed before the cookies are deleted; the QPointer is null then, and
  // nothing is refreshed.
  CookieManager::sharedInstance()->deleteWKHTTPCookie([self = QPointer(this)] {
    if (self) self->refreshForViewer();
  });
}
