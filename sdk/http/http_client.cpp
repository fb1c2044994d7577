#include "sdk/http/http_client.h"

#include <QUrl>

#include "sdk/http/network_thread.h"
#include "sdk/http/transfer.h"

namespace http {
namespace {

void appendPairs(QStringList& pairs, const QString& key, const QVariant& value) {
  const int kind = value.typeId();
  if (kind == QMetaType::QVariantMap) {
    const QVariantMap members = value.toMap();
    for (auto it = members.begin(); it != members.end(); ++it) {
      appendPairs(pairs, key + '[' + it.key() + ']', it.value());
    }
  } else if (kind == QMetaType::QVariantList || kind == QMetaType::QStringList) {
    for (const QVariant& item : value.toList()) appendPairs(pairs, key + "[]", item);
  } else {
    const QString text = (kind == QMetaType::Bool ? QVariant(value.toInt()) : value).toString();
    pairs.append(QUrl::toPercentEncoding(key) + '=' + QUrl::toPercentEncoding(text));
  }
}

}  // namespace

QString Error::description() const {
  return QString("%1 %2: %3").arg(domain, QString::number(code), text);
}

Operation send(Request request, Success success, Failure failure, Operation operation) {
  NetworkThread::instance().start(std::make_unique<Transfer>(std::move(request), std::move(success),
                                                             std::move(failure), operation));
  return operation;
}

QString formEncoded(const QVariantMap& parameters) {
  QStringList pairs;
  for (auto it = parameters.begin(); it != parameters.end(); ++it) {
    appendPairs(pairs, it.key(), it.value());
  }
  return pairs.join('&');
}

QString withQuery(const QString& url, const QVariantMap& parameters) {
  if (parameters.isEmpty()) return url;
  return url + (url.contains('?') ? '&' : '?') + formEncoded(parameters);
}

void storeCookie(const Cookie& cookie) {
  const auto flag = [](bool on) { return on ? "TRUE" : "FALSE"; };
  const QStringList fields = {cookie.domain, flag(cookie.domain.startsWith('.')),
                              cookie.path,   flag(cookie.secure),
                              "0",           cookie.name,
                              cookie.value};
  NetworkThread::instance().changeCookies(fields.join('\t').toStdString());
}

void removeAllCookies() { NetworkThread::instance().changeCookies("ALL"); }

}  // namespace http
