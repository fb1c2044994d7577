#pragma once

#include <QMap>
#include <QString>
#include <QStringList>
#include <QVariant>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>

// The application's HTTP client. Any thread may call it once the QCoreApplication exists. Transfers
// run on one network thread; callbacks run later on the main loop, and are destroyed there.
// Certificates and host names are checked, nothing is cached, and "Accept-Language" is never added.
namespace http {

inline constexpr std::chrono::seconds kDefaultTimeout{60};

enum class Method { kGet, kPost };

// A piece of the body has arrived. Sizes are bytes.
struct Progress {
  int status = 0;
  int64_t step = 0;
  int64_t total = 0;
  int64_t expected = -1;  // when the server does not tell
};

struct Request {
  // Sent as given: it must be percent-encoded already.
  QString url = {};
  Method method = Method::kGet;
  QMap<QString, QString> headers = {};
  // Of a POST; form-encoded unless the headers name another "Content-Type".
  QByteArray body = {};
  // How long the server may stay silent.
  std::chrono::milliseconds timeout = kDefaultTimeout;
  // Whether cookies come from the shared jar and go into it.
  bool usesCookies = false;
  // Off where headers of our own must not reach another host.
  bool followsRedirects = true;
  // In lower case. None: any.
  QStringList acceptedContentTypes = {};
  bool decodesJson = false;
  // It changes what only the server keeps, so finishChanges() waits for it.
  bool isChange = false;
  // The body goes into this file, which appears or is replaced only when it is whole.
  QString savedPath = {};
  // Of a body that is kept in memory.
  qsizetype maxBodySize = 64 << 20;
  // Runs before the request's last callback, unless the operation is cancelled.
  std::function<void(const Progress&)> onProgress = {};
};

struct Response {
  int status = 0;
  QMap<QString, QString> headers = {};  // names in lower case
  QByteArray body = {};
  QVariant json = {};  // invalid unless asked for, and for an empty body
};

inline constexpr char kErrorDomain[] = "com.dazuvu.http";

// The services know these numbers from our reports.
enum ErrorCode {
  kUnknown = -1,
  kBadUrl = -1000,
  kTimedOut = -1001,
  kUnsupportedUrl = -1002,
  kCannotFindHost = -1003,
  kCannotConnectToHost = -1004,
  kConnectionLost = -1005,
  kTooManyRedirects = -1007,
  kBadStatus = -1011,
  kUnacceptableContentType = -1016,
  kBodyTooLarge = -1103,
  kSecureConnectionFailed = -1200,
  kCertificateUntrusted = -1202,
  kCannotWriteToFile = -3003,
  kNotJson = 3840,
};

// Never holds the URL or anything else of the request, so it may be logged.
struct Error {
  int code = kUnknown;
  QString text = {};
  QString domain = kErrorDomain;
  QVariantMap userInfo = {};

  QString description() const;
};

using Success = std::function<void(const Response&)>;
// The response holds what had arrived; its status is 0 when nothing had.
using Failure = std::function<void(const Error&, const Response&)>;

// A handle on a request. Dropping it cancels nothing.
class Operation {
 public:
  // When called on the main thread, no callback runs afterwards.
  void cancel() const { *mCancelled = true; }
  bool isCancelled() const { return *mCancelled; }

 private:
  std::shared_ptr<std::atomic<bool>> mCancelled = std::make_shared<std::atomic<bool>>(false);
};

// One of the callbacks runs, once, unless the operation is cancelled; either may be empty. A status
// outside 200 to 299 is a failure. Pass an operation to be able to cancel before the start.
Operation send(Request request, Success success, Failure failure, Operation operation = {});

// For the application's end, which drops what is still open: waits until all changes have been
// answered, but no longer than the limit. Callbacks don't run meanwhile.
void finishChanges(std::chrono::milliseconds limit);

// "a=1&b=x%20y" in the order of the keys. Lists become "a[]=", maps "a[key]=".
QString formEncoded(const QVariantMap& parameters);
// The URL with the parameters added to its query.
QString withQuery(const QString& url, const QVariantMap& parameters);

// The shared jar lives in memory only. A change holds for the requests sent after it.
struct Cookie {
  QString name;
  QString value;
  QString domain;  // with a leading dot for its subdomains too
  QString path = "/";
  bool secure = false;    // only over https, or to this machine
  bool httpOnly = false;  // hidden from the scripts of web pages
};
void storeCookie(const Cookie& cookie);
void removeAllCookies();
// `matches` runs on the network thread.
void removeCookies(std::function<bool(const Cookie&)> matches);
// Waits for the network thread. Main thread only.
QList<Cookie> allCookies();
// Whether the cookie's domain is the host or, with a leading dot, lies above it.
bool isCookieFor(const Cookie& cookie, const QString& host);

}  // namespace http
