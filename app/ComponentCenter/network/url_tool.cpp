#include "app/ComponentCenter/network/url_tool.h"

#include <QRegularExpression>
#include <QUrl>

#include <algorithm>

#include "common/osal/service_settings.h"
#include "sdk/values/safe_value.h"
#include "sdk/values/url_encode.h"

namespace {

constexpr char kVideoPath[] = "/v_page/id_";
constexpr char kShowPath[] = "/v_following/id_";
constexpr const char* kLivePaths[] = {"/live/ilproom?", "/live/newplay?", "/live/newshare?"};
constexpr QLatin1String kPageSuffix(".html");

// What follows the service's host and the path; the null text for any other URL.
QString textAfter(const QString& url, const Service& service, const char* path) {
  const QUrl base(QString::fromStdString(AddressOf(service).base));
  if (base.host().isEmpty() || QUrl(url).host() != base.host()) return {};
  const QString lead = base.authority() + path;
  const qsizetype at = url.indexOf(lead);
  return at < 0 ? QString() : presentText(url.sliced(at + lead.size()));
}

QVariantMap queryItems(const QString& url) {
  QVariantMap items;
  for (const QString& item : url.section('#', 0, 0).section('?', 1).split('&')) {
    const qsizetype equals = item.indexOf('=');
    if (equals < 0) continue;
    const QString value = UrlEncode::decodeString(presentText(item.sliced(equals + 1)));
    MVHD_setObject(items, value, item.first(equals));
  }
  return items;
}

}  // namespace

bool MirvoUrlTool::isMirvoVideoURL(const QString& url) { return mirvoVideoId(url).has_value(); }

bool MirvoUrlTool::isMirvoLiveURL(const QString& url) {
  return std::ranges::any_of(kLivePaths, [&](const char* path) {
    return !textAfter(url, services::kLiveRoom, path).isNull();
  });
}

std::optional<QVariantMap> MirvoUrlTool::mirvoVideoId(const QString& url) {
  QVariantMap result;
  QString id = textAfter(url, services::kVideoPage, kVideoPath);
  if (id.isNull()) {
    id = textAfter(url, services::kVideoPage, kShowPath);
    result.insert("type", "showid");
  }
  if (id.isNull()) return std::nullopt;

  id = id.section(QRegularExpression("[?#]"), 0, 0);
  if (id.contains(kPageSuffix)) id.chop(kPageSuffix.size());
  result.insert("vid", presentText(id));
  result.insert(queryItems(url));
  return result;
}

QString MirvoUrlTool::mirvoLiveId(const QString& url) {
  return isMirvoLiveURL(url) ? MVHD_stringValueForKey(queryItems(url), "id") : QString();
}
