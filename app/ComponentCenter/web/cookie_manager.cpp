/*
 * Keeps the shared cookie jar and the cookie store of the web pages in step. Once joined, changes
 * in the pages flow into the jar through the engine's callbacks, and the whole jar is copied to
 * the pages at joining, after login and on request. mJoined guards each later call to the engine,
 * because webEngine() would load the module.
 */
#include "app/ComponentCenter/web/cookie_manager.h"

#include <QNetworkCookie>
#include <QTimer>

#include "app/ComponentCenter/network/site_cookies.h"
#include "app/ComponentCenter/web/web_engine.h"
#include "app/ComponentCenter/web/web_view.h"
#include "app/NUVNotification/commands.h"

namespace {

http::Cookie jarCookie(const QNetworkCookie& cookie) {
  return {cookie.name(), cookie.value(),    cookie.domain(),
          cookie.path(), cookie.isSecure(), cookie.isHttpOnly()};
}

// The secure and HTTP-only flags are not compared, so a difference in them alone still removes the
// cookie.
void removeFromJar(const QNetworkCookie& cookie) {
  // The value counts too: the jar may hold the cookie's successor by now.
  http::removeCookies([gone = jarCookie(cookie)](const http::Cookie& kept) {
    return std::tie(kept.name, kept.value, kept.domain, kept.path) ==
           std::tie(gone.name, gone.value, gone.domain, gone.path);
  });
}

// A leading dot marks a cookie that subdomains get too: ".a.b" is set as the domain, with "a.b" as
// the origin's host. For plain "a.b" the domain stays unset, and the engine takes the host from
// the origin, which keeps the cookie to that one host.
void setInPages(const http::Cookie& from) {
  QNetworkCookie cookie(from.name.toUtf8(), from.value.toUtf8());
  cookie.setPath(from.path);
  cookie.setSecure(from.secure);
  cookie.setHttpOnly(from.httpOnly);
  const bool forSubdomains = from.domain.startsWith('.');
  if (forSubdomains) cookie.setDomain(from.domain);
  QUrl origin("https://");
  origin.setHost(from.domain.mid(forSubdomains ? 1 : 0));
  webEngine()->setCookie(cookie, origin);
}

}  // namespace

CookieManager* CookieManager::sharedInstance() {
  static auto* manager = new CookieManager;
  return manager;
}

QString CookieManager::wkwebMirvoCookie() const {
  const QString domain = cookieDomain();
  QStringList pairs;
  for (const http::Cookie& cookie : http::allCookies()) {
    if (http::isCookieFor(cookie, domain)) pairs.append(cookie.name + '=' + cookie.value);
  }
  return pairs.join(';');
}

void CookieManager::loadWKHTTPCookieStoreWithCompletionHandler(MVWebView* view,
                                                               std::function<void()> handler) {
  copyJarToPages();
  if (handler) QTimer::singleShot(0, view, std::move(handler));
}

void CookieManager::deleteWKHTTPCookie(std::function<void()> handler) {
  if (mJoined) webEngine()->deleteAllCookies();
  if (handler) QTimer::singleShot(0, this, std::move(handler));
}

// webEngine() is used unchecked here, so call this only when the engine has loaded, as
// MVWebView::makePage does. A second call returns at once; otherwise each cookie change and each
// notification would be handled twice.
void CookieManager::joinJarAndPages() {
  if (std::exchange(mJoined, true)) return;
  webEngine()->followCookies(
      [](const QNetworkCookie& cookie) { http::storeCookie(jarCookie(cookie)); }, removeFromJar);
  kit::Notifications::observe(commands::kLoadCookieAfterLogin, this,
                              [this](const QVariant&) { copyJarToPages(); });
  kit::Notifications::observe(commands::kCleanCookieAfterLogout, this,
                              [this](const QVariant&) { deleteWKHTTPCookie(nullptr); });
  copyJarToPages();
}

void CookieManager::copyJarToPages() {
  if (!mJoined) return;
  for (const http::Cookie& cookie : http::allCookies()) setInPages(cookie);
}
