/*
 * Joins a web view to a title bar, to the application's router and to a delegate that shows the
 * loading sign. Calls from the page's scripts and requests for new windows go to the router.
 * loadURL and refreshCurrentFloat raise the sign before they start, and it falls when the document
 * exists, the load ends or cannot start, or the view closes.
 */
#include "app/MainCenter/floating_page/floating_page.h"

#include <QBoxLayout>

#include "app/ComponentCenter/controls/page_title_bar.h"
#include "app/ComponentCenter/web/cookie_manager.h"
#include "app/ComponentCenter/web/web_view.h"
#include "app/UserCenter/session/user_manager.h"

// The web view is made in the initializer list, the title bar only in the body, because
// makeTitleView connects to mWebView.
WebFloatingViewController::WebFloatingViewController(PageLinkRouter router, QWidget* parent)
    : QWidget(parent), mRouter(std::move(router)), mWebView(makeWebView()) {
  setAutoFillBackground(true);
  auto* column = new QVBoxLayout(this);
  column->setContentsMargins({});
  column->setSpacing(0);
  column->addWidget(makeTitleView());
  putWebViewBack();
}

void WebFloatingViewController::putWebViewBack() {
  static_cast<QVBoxLayout*>(layout())->addWidget(mWebView, 1);
  // Qt hides a widget when its parent changes, so a web view that comes back from elsewhere has to
  // be shown again.
  mWebView->show();
}

MVWebView* WebFloatingViewController::makeWebView() {
  auto* view = new MVWebView(
      {{"execute",
        [this](const QStringList& values) {
          mRouter.parseH5Protocol(values.value(0), values.value(1));
        }},
       {"interfaceNavigate",
        [this](const QStringList& values) { mRouter.parseH5BrakkaProtocol(values.value(0)); }}},
      this);
  view->isTrustedPage = [view](const QUrl& page) {
    return view->isOnLoadedHost(page) || UserManager::isMirvoUrl(page.toString());
  };
  // The sign falls as soon as there is a document, without waiting for the whole page;
  // loadFinished covers loads that never get that far. One load can thus call endLoading twice,
  // which the delegate has to bear.
  connect(view, &MVWebView::documentCreated, this, &WebFloatingViewController::endLoading);
  connect(view, &MVWebView::loadFinished, this, &WebFloatingViewController::endLoading);
  connect(view, &MVWebView::newWindowRequested, this, [this](const QUrl& url, bool isBlankTarget) {
    const auto& route =
        isBlankTarget ? mRouter.parseH5BlankUrlProtocol : mRouter.parseH5BuildinProtocol;
    route(url.toString(QUrl::FullyEncoded));
  });
  return view;
}

PageTitleBar* WebFloatingViewController::makeTitleView() {
  auto* bar = new PageTitleBar([this] { closeFloatView(); }, this);
  connect(mWebView, &MVWebView::titleChanged, bar, [bar](const QString& text) {
    // The blank page's address is no title for the viewer, so the bar is left empty.
    bar->setTitle(text == MVWebView::kBlankPage ? QString() : text);
  });
  return bar;
}

void WebFloatingViewController::loadURL(const QUrl& url) {
  startLoading();
  // Done for each load and not once in the constructor, as the viewer may sign in or out between
  // two pages.
  CookieManager::sharedInstance()->loadWKHTTPCookieStoreWithCompletionHandler(mWebView, nullptr);
  if (!mWebView->loadURL(url)) endLoading();
}

void WebFloatingViewController::loadBlank() { loadURL(QUrl(MVWebView::kBlankPage)); }

void WebFloatingViewController::refreshCurrentFloat() {
  startLoading();
  CookieManager::sharedInstance()->loadWKHTTPCookieStoreWithCompletionHandler(mWebView, nullptr);
  if (!mWebView->refresh()) endLoading();
}

void WebFloatingViewController::closeFloatView() {
  endLoading();
  hide();
  // The blank page replaces the old one, whose scripts and sound could otherwise go on behind the
  // hidden view.
  loadBlank();
}

void WebFloatingViewController::startLoading() {
  if (delegate) delegate->startLoading();
}

void WebFloatingViewController::endLoading() {
  if (delegate) delegate->endLoading();
}
