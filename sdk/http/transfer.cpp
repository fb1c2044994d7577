/*
 * Carries one HTTP request through a curl easy handle and turns the outcome into one Response or
 * Error. open() prepares the handle, curl then feeds takeHeader() and takeBody() while
 * reasonToStop() tells whether to go on, close() settles the result and report() hands it to a
 * callback. mError joins these steps: the first failure stored there outranks whatever curl
 * returns later. Where open() fails without setting it, the code given to close() has to name the
 * reason.
 */
#include "sdk/http/transfer.h"

#include <QJsonDocument>
#include <QSaveFile>

#include "sdk/kit/serial_queue.h"

namespace http {
namespace {

constexpr char kDefaultUserAgent[] = "Mirvo";

constexpr std::pair<CURLcode, ErrorCode> kErrorCodes[] = {
    {CURLE_URL_MALFORMAT, kBadUrl},
    {CURLE_OPERATION_TIMEDOUT, kTimedOut},
    {CURLE_UNSUPPORTED_PROTOCOL, kUnsupportedUrl},
    {CURLE_COULDNT_RESOLVE_HOST, kCannotFindHost},
    {CURLE_COULDNT_RESOLVE_PROXY, kCannotFindHost},
    {CURLE_COULDNT_CONNECT, kCannotConnectToHost},
    {CURLE_PARTIAL_FILE, kConnectionLost},
    {CURLE_GOT_NOTHING, kConnectionLost},
    {CURLE_SEND_ERROR, kConnectionLost},
    {CURLE_RECV_ERROR, kConnectionLost},
    {CURLE_TOO_MANY_REDIRECTS, kTooManyRedirects},
    {CURLE_SSL_CONNECT_ERROR, kSecureConnectionFailed},
    {CURLE_PEER_FAILED_VERIFICATION, kCertificateUntrusted},
};

// libcurl's detailed messages may quote the URL; its fixed ones cannot.
Error errorOf(CURLcode result) {
  // A code missing from the table becomes kUnknown but keeps curl's own message.
  // CURLE_ABORTED_BY_CALLBACK is such a code; reasonToStop() gives it for a cancelled operation,
  // about which report() stays silent.
  const auto* row = std::ranges::find(kErrorCodes, result, &std::pair<CURLcode, ErrorCode>::first);
  return {row == std::end(kErrorCodes) ? kUnknown : row->second, curl_easy_strerror(result)};
}

Error fileError(const QSaveFile& file) { return {kCannotWriteToFile, file.errorString()}; }

}  // namespace

Transfer::Transfer(Request request, Success success, Failure failure, Operation operation)
    : mRequest(std::move(request)),
      mSuccess(std::move(success)),
      mFailure(std::move(failure)),
      mOperation(std::move(operation)) {}

// Defined here because the header only declares QSaveFile, and deleting it through the unique_ptr
// needs the full type.
Transfer::~Transfer() = default;

bool Transfer::open(CURLSH* cookieJar) {
  mCurl = xo::utils::make_curl_handle();
  if (!mCurl || mOperation.isCancelled()) return false;
  // Without a scheme curl would guess one, and a zero character would cut the address short, since
  // curl takes it as a C string.
  if (!mRequest.url.contains("://") || mRequest.url.contains(QChar(0))) {
    mError = errorOf(CURLE_URL_MALFORMAT);
    return false;
  }
  if (!setHeaders()) return false;
  if (!mRequest.savedPath.isNull()) {
    // QSaveFile writes to a temporary file, so whatever stands at savedPath stays untouched until
    // judge() commits.
    mFile = std::make_unique<QSaveFile>(mRequest.savedPath);
    if (!mFile->open(QIODevice::WriteOnly)) {
      mError = fileError(*mFile);
      return false;
    }
  }

  // curl wants plain functions, so these lambdas capture nothing and get the transfer through the
  // last argument. The ignored size is 1 by curl's contract; the next one counts the bytes.
  const curl_write_callback onHeader = [](char* data, size_t, size_t size, void* self) {
    static_cast<Transfer*>(self)->takeHeader(QByteArray(data, static_cast<qsizetype>(size)));
    return size;
  };
  const curl_write_callback onBody = [](char* data, size_t, size_t size, void* self) {
    // Taking fewer bytes than offered makes curl end the transfer with a write error. takeBody()
    // has stored the real reason in mError by then.
    return static_cast<Transfer*>(self)->takeBody(data, static_cast<qsizetype>(size)) ? size : 0;
  };
  CURL* curl = handle();
  curl_easy_setopt(curl, CURLOPT_URL, mRequest.url.toUtf8().constData());
  curl_easy_setopt(curl, CURLOPT_PATH_AS_IS, 1L);
  curl_easy_setopt(curl, CURLOPT_USERAGENT, kDefaultUserAgent);
  // curl keeps only the pointer to this list, so mHeaders must live as long as the handle does.
  // The URL above is copied, which is why a temporary will do there.
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, mHeaders.get());
  curl_easy_setopt(curl, CURLOPT_ACCEPT_ENCODING, "");
  curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, long{mRequest.followsRedirects});
  curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, onHeader);
  curl_easy_setopt(curl, CURLOPT_HEADERDATA, this);
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, onBody);
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, this);
  // Otherwise ending a transfer waits for its name lookup, and all others with it.
  curl_easy_setopt(curl, CURLOPT_QUICK_EXIT, 1L);
  if (mRequest.url.startsWith("https:", Qt::CaseInsensitive)) {
    // A redirection from https to http then fails as an unsupported protocol, not quietly going on
    // unencrypted.
    curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "https");
  }
  if (mRequest.usesCookies) {
    curl_easy_setopt(curl, CURLOPT_SHARE, cookieJar);
    curl_easy_setopt(curl, CURLOPT_COOKIEFILE, "");  // turns cookies on; reads no file
  }
  if (mRequest.method == Method::kPost) {
    // The explicit size lets a body hold zero bytes. curl doesn't copy the body: it reads from
    // mRequest, which must outlive the handle.
    curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t{mRequest.body.size()});
    curl_easy_setopt(curl, CURLOPT_POSTFIELDS, mRequest.body.constData());
  }
  // Silence counts from here, so a server that never answers also runs into the timeout.
  mLastHeard = Clock::now();
  return true;
}

bool Transfer::setHeaders() {
  for (auto it = mRequest.headers.begin(); it != mRequest.headers.end(); ++it) {
    const QByteArray line = (it.key() + ": " + it.value()).toUtf8();
    // A line break inside a value would start another header of its own.
    if (line.contains('\r') || line.contains('\n')) {
      mError = Error{kBadUrl, "A header holds a line break"};
      return false;
    }
    curl_slist* list = curl_slist_append(mHeaders.get(), line.constData());
    if (!list) return false;
    // Appending to an existing list returns the same head, so only the first call brings a pointer
    // to take over. When an append fails, the list so far still belongs to mHeaders.
    if (!mHeaders) mHeaders.reset(list);
  }
  return true;
}

void Transfer::takeHeader(const QByteArray& line) {
  mLastHeard = Clock::now();
  // Each redirection starts a new answer.
  if (line.startsWith("HTTP/")) mResponse.headers.clear();
  const qsizetype colon = line.indexOf(':');
  // Skips the status line and the blank line that ends the headers; neither has a name before a
  // colon.
  if (colon <= 0) return;
  // Names are stored in lower case because judge() looks up "content-type" that way.
  mResponse.headers.insert(line.first(colon).toLower(), line.sliced(colon + 1).trimmed());
}

bool Transfer::takeBody(const char* data, qsizetype size) {
  mLastHeard = Clock::now();
  // maxBodySize limits only a body held in memory, not one that goes to a file. With a limit of 10
  // and 8 bytes held, 2 more fit and 3 give kBodyTooLarge, with nothing of that piece appended.
  if (mFile) {
    if (mFile->write(data, size) != size) mError = fileError(*mFile);
  } else if (size > mRequest.maxBodySize - mResponse.body.size()) {
    mError = Error{kBodyTooLarge, "The answer is too large"};
  } else {
    mResponse.body.append(data, size);
  }
  if (!mError && mRequest.onProgress) tellProgress(size);
  return !mError;
}

void Transfer::tellProgress(qsizetype step) {
  long status = 0;
  curl_off_t expected = -1;
  curl_easy_getinfo(handle(), CURLINFO_RESPONSE_CODE, &status);
  curl_easy_getinfo(handle(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &expected);
  // The total already includes this step. The expected length stays -1 while curl doesn't know it.
  const Progress progress{static_cast<int>(status), step, mReceived += step, expected};
  kit::postToMain([progress, operation = mOperation, callback = mRequest.onProgress] {
    // Checked on the main thread because the operation may be cancelled while the task waits. The
    // task holds copies and needs no Transfer.
    if (!operation.isCancelled()) callback(progress);
  });
}

CURLcode Transfer::reasonToStop() const {
  if (mOperation.isCancelled()) return CURLE_ABORTED_BY_CALLBACK;
  // The limit is on silence, not on the whole transfer: at 30 seconds, an answer that brings some
  // bytes every 20 may go on for hours. Zero or less means the default.
  const auto limit = mRequest.timeout.count() > 0 ? mRequest.timeout : kDefaultTimeout;
  return Clock::now() - mLastHeard > limit ? CURLE_OPERATION_TIMEDOUT : CURLE_OK;
}

void Transfer::close(CURLcode result) {
  long status = 0;
  // The status must be read before the handle goes. It stays 0 when there was no handle or no
  // answer.
  if (mCurl) curl_easy_getinfo(handle(), CURLINFO_RESPONSE_CODE, &status);
  mResponse.status = static_cast<int>(status);
  if (!mError) mError = judge(result);
  mCurl.reset();
  // Dropping a QSaveFile that judge() has not committed discards the temporary file and leaves the
  // old one in place.
  mFile.reset();
}

std::optional<Error> Transfer::judge(CURLcode result) {
  if (result != CURLE_OK) return errorOf(result);
  // 204 / 100 is 2 and passes; 304 and 404 don't. This comes before the file is committed, so an
  // error page never replaces a good file.
  if (mResponse.status / 100 != 2) {
    return Error{kBadStatus,
                 QString("Request failed with status %1").arg(mResponse.status),
                 kErrorDomain,
                 {{"status", mResponse.status}}};
  }
  // "Text/HTML; charset=utf-8" is compared as "text/html", so the accepted types must be in lower
  // case. An empty answer without a type passes, but a file without one is refused when types are
  // asked for.
  const QString type = mResponse.headers.value("content-type").section(';', 0, 0).trimmed();
  const bool hasContent = mFile || !type.isEmpty() || !mResponse.body.isEmpty();
  if (hasContent && !mRequest.acceptedContentTypes.isEmpty() &&
      !mRequest.acceptedContentTypes.contains(type.toLower())) {
    return Error{kUnacceptableContentType, "The answer has an unacceptable content type"};
  }
  // commit() would not notice that the rest of the buffer finds no room.
  if (mFile) {
    const bool isSaved = mFile->flush() && mFile->commit();
    return isSaved ? std::nullopt : std::optional(fileError(*mFile));
  }
  return mRequest.decodesJson ? decodeJson() : std::nullopt;
}

std::optional<Error> Transfer::decodeJson() {
  // An empty body is no error and leaves json invalid, while the literal null below gives a valid
  // value that holds a null pointer. That keeps the two apart.
  if (mResponse.body.isEmpty()) return std::nullopt;
  // Qt reads only objects and arrays.
  if (mResponse.body.trimmed() == "null") {
    mResponse.json = QVariant::fromValue(nullptr);
    return std::nullopt;
  }
  QJsonParseError error;
  mResponse.json = QJsonDocument::fromJson(mResponse.body, &error).toVariant();
  if (error.error == QJsonParseError::NoError) return std::nullopt;
  return Error{kNotJson, "The answer is not JSON: " + error.errorString()};
}

void Transfer::report() const {
  // A cancelled operation hears neither of success nor of failure, even when the answer was
  // complete.
  if (mOperation.isCancelled()) return;
  if (mError && mFailure) mFailure(*mError, mResponse);
  if (!mError && mSuccess) mSuccess(mResponse);
}

}  // namespace http
