#include "app/PlayCenter/cast_support/cast_source.h"

#include <QHostInfo>
#include <QNetworkInterface>
#include <QUrl>

#include "app/PlayCenter/cast_support/cast_network.h"
#include "sdk/kit/file_text.h"
#include "sdk/support/reachability.h"

namespace {

// Whether the host is this machine by a name or an address that others don't reach it by.
bool isOnlyKnownHere(const QString& host) {
  if (isThisMachine(host) || host == "0.0.0.0") return true;
  if (const QHostAddress address(host); !address.isNull())
    return host != cast_network::address() && QNetworkInterface::allAddresses().contains(address);
  const QString name = QHostInfo::localHostName().toLower();
  return host == name || host == name + ".local";
}

}  // namespace

CastSource CastSource::of(const QString& film) {
  const QString named = kit::filmAddress(film);
  if (!named.contains("://")) return {.address = named, .isOnlyHere = true};

  QUrl url(named);
  if (url.path().isEmpty()) url.setPath("/");
  // The renderer would show and keep the password, and few can use it.
  if (!url.userInfo().isEmpty()) return {.refusal = "亲～投屏不支持带登录信息的网址"};
  const bool isOnlyHere = isOnlyKnownHere(url.host());
  // The file server speaks to no others.
  if (isOnlyHere && url.scheme() != "http")
    return {.refusal = "亲～投屏不支持只有本机能打开的网址"};
  return {.address = url.toEncoded(QUrl::RemoveFragment), .isOnlyHere = isOnlyHere};
}
