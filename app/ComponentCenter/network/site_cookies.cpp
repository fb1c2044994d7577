#include "app/ComponentCenter/network/site_cookies.h"

#include <QUrl>

#include "app/ComponentCenter/network/service_call.h"
#include "sdk/support/reachability.h"

QString passportHost() { return QUrl(serviceUrl(services::kPassport)).host(); }

QString cookieDomain() {
  const QString domain = serviceKey(service_keys::kCookieDomain);
  return domain.isEmpty() ? passportHost() : domain;
}

http::Cookie siteCookie(const QString& name, const QString& value, bool isToken) {
  const QString domain = cookieDomain();
  return {name, value, domain, "/", isToken && !isThisMachine(domain)};
}
