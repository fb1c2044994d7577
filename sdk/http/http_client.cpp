/*
 * Turns the public calls into orders for the network thread and does the text work around them:
 * form encoding, and translation between Cookie and libcurl's cookie lines. send() wraps a request
 * in a Transfer; the cookie functions pass tasks that run on the network thread with a handle on
 * the shared jar. Because that one thread also runs the transfers, no request sees a jar that is
 * half changed.
 */
#include "sdk/http/http_client.h"

#include <QUrl>

#include <future>
#include <utility>

#include "sdk/http/network_thread.h"
#include "sdk/http/transfer.h"

namespace http {
namespace {

void appendPairs(QStringList& pairs, const QString& key, const QVariant& value) {
  // Nested values extend the key until a plain value is reached: {"a": {"b": [1, 2]}} gives
  // a[b][]=1 and a[b][]=2, with the brackets percent-encoded. An empty map or list adds no pair at
  // all.
  const int kind = value.typeId();
  if (kind == QMetaType::QVariantMap) {
    const QVariantMap members = value.toMap();
    for (auto it = members.begin(); it != members.end(); ++it) {
      appendPairs(pairs, key + '[' + it.key() + ']', it.value());
    }
  } else if (kind == QMetaType::QVariantList || kind == QMetaType::QStringList) {
    for (const QVariant& item : value.toList()) appendPairs(pairs, key + "[]", item);
  } else {
    // A bool goes out as 1 or 0; its own text would be "true" or "false".
    const QString text = (kind == QMetaType::Bool ? QVariant(value.toInt()) : value).toString();
    pairs.append(QUrl::toPercentEncoding(key) + '=' + QUrl::toPercentEncoding(text));
  }
}

// The jar keeps a cookie as one line with these fields between tabs.
enum CookieField { kDomain, kSubdomains, kPath, kSecure, kExpiry, kName, kValue };
constexpr QLatin1String kHttpOnlyMark("#HttpOnly_");

void addTo(CURL* jar, const Cookie& cookie) {
  const auto flag = [](bool on) { return on ? "TRUE" : "FALSE"; };
  // The order must follow CookieField. The expiry "0" makes it a session cookie, without an end
  // date.
  const QStringList fields = {cookie.httpOnly ? kHttpOnlyMark + cookie.domain : cookie.domain,
                              flag(cookie.domain.startsWith('.')),
                              cookie.path,
                              flag(cookie.secure),
                              "0",
                              cookie.name,
                              cookie.value};
  curl_easy_setopt(jar, CURLOPT_COOKIELIST, qUtf8Printable(fields.join('\t')));
}

Cookie cookieOf(const QString& line) {
  const bool httpOnly = line.startsWith(kHttpOnlyMark);
  // The mark has to go first, or it would become part of the domain. value() gives an empty text
  // for a field that the line lacks.
  const QStringList fields = line.mid(httpOnly ? kHttpOnlyMark.size() : 0).split('\t');
  return {fields.value(kName),
          fields.value(kValue),
          fields.value(kDomain),
          fields.value(kPath),
          fields.value(kSecure) == "TRUE",
          httpOnly};
}

// libcurl allocates the list and leaves it to the caller, so the texts are copied before it is
// freed. An empty jar leaves the pointer null, which gives an empty list.
QStringList linesOf(CURL* jar) {
  curl_slist* first = nullptr;
  curl_easy_getinfo(jar, CURLINFO_COOKIELIST, &first);
  QStringList lines;
  for (const curl_slist* item = first; item; item = item->next) lines.append(item->data);
  curl_slist_free_all(first);
  return lines;
}

}  // namespace

QString Error::description() const {
  return QString("%1 %2: %3").arg(domain, QString::number(code), text);
}

Operation send(Request request, Success success, Failure failure, Operation operation) {
  // The transfer gets a copy of the operation; copies share one flag, so cancelling the returned
  // one reaches it.
  NetworkThread::instance().start(std::make_unique<Transfer>(std::move(request), std::move(success),
                                                             std::move(failure), operation));
  return operation;
}

void finishChanges(std::chrono::milliseconds limit) {
  NetworkThread::instance().finishChanges(limit);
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
  NetworkThread::instance().useJar([cookie](CURL* jar) { addTo(jar, cookie); });
}

void removeAllCookies() {
  removeCookies([](const Cookie&) { return true; });
}

void removeCookies(std::function<bool(const Cookie&)> matches) {
  NetworkThread::instance().useJar([matches = std::move(matches)](CURL* jar) {
    // The lines are read before "ALL" empties the jar. Those to keep go back as they were read,
    // not by way of Cookie, which would lose their expiry.
    const QStringList lines = linesOf(jar);
    curl_easy_setopt(jar, CURLOPT_COOKIELIST, "ALL");
    for (const QString& line : lines) {
      if (!matches(cookieOf(line))) curl_easy_setopt(jar, CURLOPT_COOKIELIST, qUtf8Printable(line));
    }
  });
}

QList<Cookie> allCookies() {
  std::promise<QStringList> lines;
  std::future<QStringList> listed = lines.get_future();
  // The promise is moved out of the caller's frame before it is fulfilled: the caller may wake and
  // return while set_value() is still finishing on the network thread.
  const auto list = [&lines](CURL* jar) { std::exchange(lines, {}).set_value(linesOf(jar)); };
  // After the end the task never runs, and get() would wait forever.
  if (!NetworkThread::instance().useJar(list)) return {};
  QList<Cookie> cookies;
  for (const QString& line : listed.get()) cookies.append(cookieOf(line));
  return cookies;
}

bool isCookieFor(const Cookie& cookie, const QString& host) {
  if (!cookie.domain.startsWith('.')) return host.compare(cookie.domain, Qt::CaseInsensitive) == 0;
  // The added dot makes ".example.org" match "example.org" and "a.example.org", but not
  // "badexample.org".
  return ('.' + host).endsWith(cookie.domain, Qt::CaseInsensitive);
}

}  // namespace http
