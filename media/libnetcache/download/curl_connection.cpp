/*
 * Takes one libcurl easy handle through the attempts of a transfer. configure() wipes the handle
 * and sets it up, beginAttempt() clears mAttempt, and while the handle is driven, libcurl's
 * callbacks record in mAttempt what they learn of the socket, the connection, the header and the
 * body. endAttempt() then weighs libcurl's code against those findings and reports the outcome.
 * The empty line that ends the header is held back until the answer has been judged. Between
 * attempts setNextHostIp() aims the same handle at another address.
 */
#include "media/libnetcache/download/curl_connection.h"

#include <netdb.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

#include "media/libnetcache/download/curl_multi.h"
#include "media/libnetcache/download/dl_global.h"
#include "media/libnetcache/download/dl_log.h"
#include "media/libnetcache/tools/mv_clock.h"

namespace {
constexpr long kReceiveBufferSize = 128 * 1024;

// Named statuses come first, then the hundreds decide: 429 gives DL_ERR_HTTP_4XX and 500 gives
// DL_ERR_HTTP_5XX. The rest, also 0 for no status, is DL_OK, so callers must look at the libcurl
// code before.
int32_t ResultOfStatus(int32_t status) {
  static constexpr std::pair<int32_t, DL_Result> kNamed[] = {
      {400, DL_ERR_HTTP_400}, {401, DL_ERR_HTTP_401}, {403, DL_ERR_HTTP_403},
      {404, DL_ERR_HTTP_404}, {408, DL_ERR_HTTP_408}, {416, DL_ERR_HTTP_416},
      {502, DL_ERR_HTTP_502}, {503, DL_ERR_HTTP_503}, {504, DL_ERR_HTTP_504},
  };
  for (const auto& [named, result] : kNamed) {
    if (named == status) return result;
  }
  if (status / 100 == 4) return DL_ERR_HTTP_4XX;
  return status / 100 == 5 ? DL_ERR_HTTP_5XX : DL_OK;
}

// Gives a refused answer a libcurl code, so that it travels through endAttempt() and
// dl_map_result() like libcurl's own failures.
CURLcode CodeOf(ResponseHeaders::Flaw flaw) {
  switch (flaw) {
    case ResponseHeaders::kNone:
      return CURLE_OK;
    case ResponseHeaders::kBadRange:
      return CURLE_RANGE_ERROR;
    case ResponseHeaders::kEncoded:
      return CURLE_BAD_CONTENT_ENCODING;
    case ResponseHeaders::kWebPage:
      break;
  }
  return CURLE_WEIRD_SERVER_REPLY;
}

// Only a proxy without a scheme needs our help; libcurl reads the other settings by itself.
const char* ProxyFromEnvironment() {
  const char* proxy = getenv("http_proxy");
  if (!proxy || getenv("no_proxy") || std::string_view(proxy).starts_with("http://"))
    return nullptr;
  return proxy;
}

// Whether libcurl may send a plain request for this server to a proxy.
bool MayUseProxy(const UrlServer& server) {
  const auto isSet = [](const char* name) {
    const char* value = getenv(name);
    return value && *value;
  };
  // An https request passes a proxy through a tunnel anyway, so only plain http is in question.
  // Upper-case HTTP_PROXY isn't listed because libcurl doesn't read it.
  return server.scheme == "http" &&
         std::ranges::any_of(std::array{"http_proxy", "all_proxy", "ALL_PROXY"}, isSet);
}

std::string Bracketed(const std::string& address) {
  // Entries are joined with colons, so an IPv6 address without brackets would run into the host
  // and port before it.
  const bool bareIpv6 = address.find(':') != address.npos && !address.starts_with('[');
  return bareIpv6 ? '[' + address + ']' : address;
}

void SleepUnlessStopped(int64_t us, const std::stop_token& stop) {
  std::mutex unshared;
  // Nothing else knows this lock or the condition, and the predicate stays false, so the wait ends
  // by the timeout or a stop request; a spurious wake-up goes back to sleep.
  std::unique_lock lock(unshared);
  std::condition_variable_any().wait_for(lock, stop, std::chrono::microseconds(us),
                                         [] { return false; });
}

CurlConnection& Self(void* data) { return *static_cast<CurlConnection*>(data); }

// People and playlists write blanks, which no request may hold.
std::string WithoutBlanks(std::string url) {
  // The replacement holds no blank, so each pass leaves one less and the loop ends.
  for (size_t at; (at = url.find(' ')) != url.npos;) url.replace(at, 1, "%20");
  return url;
}
}  // namespace

int32_t dl_map_result(CURLcode code, int32_t status, bool hasEnough) {
  switch (code) {
    case CURLE_OK:
      return ResultOfStatus(status);
    case CURLE_WRITE_ERROR:
      // An error page can be as long as the bytes that were wanted.
      if (const int32_t refusal = ResultOfStatus(status)) return refusal;
      return hasEnough ? DL_OK : DL_ERR_WRITE;
    case CURLE_URL_MALFORMAT:
      return DL_ERR_BAD_URL;
    case CURLE_COULDNT_CONNECT:
      return DL_ERR_CONNECT;
    case CURLE_OPERATION_TIMEDOUT:
      return DL_ERR_TIMEOUT;
    case CURLE_ABORTED_BY_CALLBACK:
      return DL_ERR_ABORTED;
    case CURLE_TOO_MANY_REDIRECTS:
      return DL_ERR_TOO_MANY_REDIRECTS;
    default:
      // Other codes go out unchanged. They lie far below 1000, and the one smaller error of our
      // own, DL_ERR_WRITE, has the same 23 as CURLE_WRITE_ERROR.
      return code;
  }
}

bool CurlConnection::renew() {
  CURL* fresh = curl_easy_init();
  // The old handle is freed only when the new one exists. The new one has no options yet, so
  // configure() has to run before a transfer.
  if (fresh) mEasy.reset(fresh);
  return fresh != nullptr;
}

void CurlConnection::configure(const DLRequest& request, Options options, const DLEvents& events,
                               Receiver receiver) {
  // mUrl stays what was asked for; last_url moves on to where the redirects of an attempt led.
  mUrl = last_url = WithoutBlanks(request.url);
  mOptions = std::move(options);
  mEvents = events;
  mReceiver = std::move(receiver);
  mAttempt = {};
  mReport.restart();
  setSpeedLimit(0);

  set(CURLOPT_COOKIEFILE, nullptr);  // libcurl's reset would leak its list
  // Wipes the options of the last transfer but keeps open connections. What is set below must
  // follow this call. It also drops the handle's pointers to the old lists before setList() frees
  // them.
  curl_easy_reset(easy());
  setTarget();
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_QUICK_EXIT, 1L);  // a stop doesn't wait for a name look-up
  // HTTP/2 would put the connections of an MDLCurl into one.
  set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  setList(CURLOPT_HTTP200ALIASES, mStatusList, {"ICY 200 OK"});  // of older radio stations
  set(CURLOPT_BUFFERSIZE, kReceiveBufferSize);
  set(CURLOPT_FOLLOWLOCATION, 1L);
  set(CURLOPT_AUTOREFERER, 1L);
  set(CURLOPT_MAXREDIRS, mOptions.maxRedirects);
  set(CURLOPT_FILETIME, 1L);
  set(CURLOPT_CONNECTTIMEOUT, mOptions.connectTimeoutSeconds);
  set(CURLOPT_IPRESOLVE, long{mOptions.ipv4Only ? CURL_IPRESOLVE_V4 : CURL_IPRESOLVE_WHATEVER});
  set(CURLOPT_HTTPAUTH, long{CURLAUTH_BASIC | CURLAUTH_DIGEST});
  setTrust();
  set(CURLOPT_ERRORBUFFER, mReason.data());
  set(CURLOPT_VERBOSE, long{mOptions.verbose});
  set(CURLOPT_SHARE, dl_cookie_jar());
  set(CURLOPT_COOKIEFILE, "");  // turns cookies on; reads no file
  setRange(request.start, request.length);
  setRequestHeaders(request.headers);
  setCallbacks();
  // Needs mOptions and last_url from above. The result may be ignored: without a listed address
  // the local DNS looks up the host.
  setNextHostIp();
}

void CurlConnection::setTarget() {
  if (!mOptions.connectOnly) {
    set(CURLOPT_URL, mUrl.c_str());
    set(CURLOPT_PROXY, ProxyFromEnvironment());
    return;
  }
  // A plain http URL keeps libcurl from starting TLS, so a bare connection to the real URL's host
  // and port is all that is opened.
  const UrlServer server(mUrl);
  set(CURLOPT_URL, ("http://" + server.host + ':' + server.port).c_str());
  set(CURLOPT_PROXY, "");
  set(CURLOPT_CONNECT_ONLY, 1L);
}

void CurlConnection::setTrust() {
  set(CURLOPT_SSL_VERIFYPEER, 1L);
  set(CURLOPT_SSL_VERIFYHOST, 2L);
  // OpenSSL's way to name the authorities, which the daemon follows too. libcurl doesn't ask.
  if (const char* file = getenv("SSL_CERT_FILE"); file && *file) set(CURLOPT_CAINFO, file);
}

// Both ends of a range are inclusive: start 100 with length 50 gives 100-149, and length 0 leaves
// the end open as 100-. The sum must not overflow. onHeader() later compares mRangeStart with the
// place where the body really begins.
std::string CurlConnection::setRange(int64_t start, int64_t length) {
  mRangeStart = start;
  std::string range = std::to_string(start) + '-';
  if (length != 0) range += std::to_string(start + length - 1);
  set(CURLOPT_RANGE, range.c_str());
  return range;
}

// Clearing the due time lets the next piece pass at once, so a wait built up under a slower limit
// doesn't hold back the new one.
void CurlConnection::setSpeedLimit(int64_t bytesPerSecond) {
  mSpeedLimit = bytesPerSecond;
  mNextPieceUs = 0;
}

// Holds a piece back until the limit allows it. libcurl's own limit looks only after a hundred
// reads: whole segments would pass at full speed, and long silences follow.
bool CurlConnection::pace(int64_t bytes) {
  constexpr int64_t kTickUs = CurlMulti::kTickMs * kUsPerMs;
  // Sleeps one tick at most before asking the receiver again, so a wish to abort is noticed soon
  // however long the piece has to wait.
  for (int64_t earlyUs; (earlyUs = mNextPieceUs - mv_steady_us()) > 0;) {
    SleepUnlessStopped(std::min(earlyUs, kTickUs), mOptions.stop);
    // onBody() can only answer false, which libcurl reports as a write error; this flag lets
    // endAttempt() make an abort of it.
    mAttempt.aborted = !mReceiver.onProgress();
    if (mAttempt.aborted) return false;
  }
  // Each piece decides when the next is due: at 100'000 bytes per second, 16'384 bytes cost
  // 163'840 µs. The limit is tested again after onBody() did so, because onProgress() may have run
  // in between and a limit of 0 would divide by zero.
  if (mSpeedLimit > 0) {
    // Lost time is made up for, one tick's worth at most.
    mNextPieceUs =
        std::max(mNextPieceUs, mv_steady_us() - kTickUs) + bytes * kUsPerSecond / mSpeedLimit;
  }
  return true;
}

void CurlConnection::setList(CURLoption option, StringList& list, const DL_Strings& texts) {
  curl_slist* first = nullptr;
  for (const std::string& text : texts) {
    // On failure curl_slist_append() returns null and leaves the list as it was, so that one text
    // is missing and the others stay.
    if (curl_slist* longer = curl_slist_append(first, text.c_str())) first = longer;
  }
  set(option, first);
  // Frees the previous list, so the option must already point to the new one.
  list.reset(first);
}

void CurlConnection::setRequestHeaders(const DL_Strings& headers) {
  constexpr std::string_view kPostPrefix = DL_POST_DATA_PREFIX;
  mDecodes = std::ranges::count(headers, DL_DECODE_HEADER) > 0;
  // Setting this option makes libcurl decode whatever encoding arrives, while the value still asks
  // the server for none. judgeAnswer() then accepts an encoded answer.
  if (mDecodes) set(CURLOPT_ACCEPT_ENCODING, "identity");
  DL_Strings lines;
  for (const std::string& header : headers) {
    // The size has to be set before the body: libcurl then copies that many bytes instead of
    // stopping at the first zero byte.
    if (!header.starts_with(kPostPrefix)) {
      lines.push_back(header);
      continue;
    }
    set(CURLOPT_POSTFIELDSIZE, static_cast<long>(header.size() - kPostPrefix.size()));
    set(CURLOPT_COPYPOSTFIELDS, header.c_str() + kPostPrefix.size());
  }
  setList(CURLOPT_HTTPHEADER, mHeaderList, lines);
}

void CurlConnection::setCallbacks() {
  // libcurl hands this pointer back to the callbacks, where Self() turns it into the object again,
  // so the object must outlive the transfer.
  for (const CURLoption data : {CURLOPT_OPENSOCKETDATA, CURLOPT_PREREQDATA, CURLOPT_HEADERDATA,
                                CURLOPT_WRITEDATA, CURLOPT_XFERINFODATA, CURLOPT_DEBUGDATA}) {
    set(data, this);
  }
  // Naming the type turns the lambda into the plain function pointer that the variadic
  // curl_easy_setopt() needs.
  set<curl_opensocket_callback>(
      CURLOPT_OPENSOCKETFUNCTION, [](void* self, curlsocktype, curl_sockaddr* to) {
        Self(self).onSocket(*to);
        // The daemon, a child of ours, must not keep connections open.
        return socket(to->family, to->socktype | SOCK_CLOEXEC, to->protocol);
      });
  set<curl_prereq_callback>(CURLOPT_PREREQFUNCTION, [](void* self, char* peer, char*, int, int) {
    Self(self).onConnected(peer);
    return CURL_PREREQFUNC_OK;
  });
  // libcurl passes 1 as the item size, so the count after it is the number of bytes. The line
  // isn't terminated.
  set<curl_write_callback>(CURLOPT_HEADERFUNCTION, [](char* line, size_t, size_t size, void* self) {
    Self(self).onHeader({line, size});
    return size;
  });
  set<curl_write_callback>(CURLOPT_WRITEFUNCTION, [](char* bytes, size_t, size_t size, void* self) {
    return Self(self).onBody({bytes, size}) ? size : size_t{CURL_WRITEFUNC_ERROR};
  });
  // Anything but 0 makes libcurl end the transfer with CURLE_ABORTED_BY_CALLBACK.
  set<curl_xferinfo_callback>(CURLOPT_XFERINFOFUNCTION, [](void* self, auto...) -> int {
    return !Self(self).mReceiver.onProgress();
  });
  set(CURLOPT_NOPROGRESS, long{mOptions.sharesMulti});
  set<curl_debug_callback>(CURLOPT_DEBUGFUNCTION,
                           [](CURL*, curl_infotype type, char* text, size_t size, void* self) {
                             if (type == CURLINFO_TEXT) Self(self).onVerboseText({text, size});
                             return 0;
                           });
}

bool CurlConnection::setNextHostIp() {
  const UrlServer server(last_url);
  // After a redirect this takes the next address of the host where the last attempt ended, not of
  // the one first asked for.
  mCurrentAddress = mOptions.addresses.takeNext(server.host);
  DL_LOG_AT(LOG_INFO, mHandle, "DLCurl:%p dlcurl->last_url = %s port = %s", mHandle,
            last_url.c_str(), server.port.c_str());
  if (server.host.empty() || server.port.empty()) return false;

  const std::string name = server.host + ':' + server.port;
  const std::string entry = name + ':' + Bracketed(mCurrentAddress);
  // Address lists may hold a word that stands for the local DNS; libcurl would refuse it.
  const bool pinned = IsNumericAddress(mCurrentAddress);
  // The extra colon leaves the target port empty, which keeps the port of the URL. Without a
  // pinned address the empty list clears the option.
  if (mOptions.sharesMulti && !MayUseProxy(server)) {
    // Resolve entries go into the multi handle's one cache, where they would replace each other.
    // But this option asks a proxy for a tunnel, which most of them grant to port 443 only.
    setList(CURLOPT_CONNECT_TO, mResolveList, pinned ? DL_Strings{entry + ':'} : DL_Strings{});
  } else {
    // The entry with the minus removes what an earlier attempt pinned; otherwise the old address
    // would stay in the cache and the local DNS would not be asked.
    setList(CURLOPT_RESOLVE, mResolveList,
            pinned ? DL_Strings{'-' + name, entry} : DL_Strings{'-' + name});
  }
  // A word for the local DNS still counts as an address here: it is recorded and the answer is
  // true, although nothing was pinned.
  if (mCurrentAddress.empty()) return false;
  setResolveEntry(entry);
  DL_LOG_AT(LOG_INFO, mHandle, "- DLCurl:%p HttpDns connect to %s", mHandle,
            mCurrentAddress.c_str());
  return true;
}

bool CurlConnection::fallBackToLocalDns() {
  return mOptions.addresses.fallBackToLocalDns(UrlServer(last_url).host);
}

std::string CurlConnection::resolveEntry() const {
  std::scoped_lock lock(mResolveEntryLock);
  return mResolveEntry;
}

void CurlConnection::setResolveEntry(std::string entry) {
  std::scoped_lock lock(mResolveEntryLock);
  mResolveEntry = std::move(entry);
}

void CurlConnection::beginAttempt() {
  // Replaces the whole record, so no skip, refusal or abort is left from the attempt before. It
  // must precede reportPhase(), which reads the URL from it.
  mAttempt = {ResponseHeaders(mUrl)};
  mReport.setEngineCode(CURLE_OK);
  reportPhase(TransferReport::kStart);
}

void CurlConnection::reportPhase(TransferReport::Kind kind) {
  mAttempt.reached = kind;
  mReport.dl_curl_zlog_debug_cb(kind, answer().url(), mAttempt.peer, mEvents);
}

void CurlConnection::onSocket(const curl_sockaddr& address) {
  // Stays empty if no text can be made of the address. NI_NUMERICHOST keeps this from asking the
  // DNS.
  char text[NI_MAXHOST] = "";
  getnameinfo(&address.addr, address.addrlen, text, sizeof(text), nullptr, 0, NI_NUMERICHOST);
  mAttempt.peer = text;
  // libcurl tries all addresses that the DNS gave for one connection.
  if (mAttempt.reached == TransferReport::kResolved) return;
  // After these two the phase rests at kResolved, so further addresses change the peer but report
  // nothing. A connection opened later for a redirect finds a later phase and is reported anew.
  reportPhase(TransferReport::kNewConnection);
  reportPhase(TransferReport::kResolved);
}

void CurlConnection::onConnected(const char* address) {
  // A reused connection gets here without onSocket(), so the peer has to be set here too.
  mAttempt.peer = address;
  reportPhase(TransferReport::kConnected);
  if (!mOptions.connectOnly) reportPhase(TransferReport::kRequestSent);
}

void CurlConnection::onHeader(std::string_view line) {
  // A chunked body ends with an empty line too.
  const bool wasComplete = answer().isComplete();
  const HeaderLine meaning = mAttempt.answer.read(line);
  if (wasComplete && meaning.kind == HeaderLine::kEnd) return;
  // Lines of an unfinished header and trailers behind a chunked body go straight on. The empty
  // line that completes the answer falls through to be judged first.
  if (wasComplete || !answer().isComplete()) return mReceiver.onHeader(line, meaning);

  // For a range from 1000, a body that starts at 0 gives 1000 bytes to skip; one that starts at
  // 1200 gives -200, which onBody() refuses.
  mAttempt.skip = answer().carriesContent() ? mRangeStart - answer().bodyStart() : 0;
  mAttempt.awaitsVerdict = true;
  if (!answer().mayBeWebPage()) judgeAnswer({});
  reportPhase(TransferReport::kHeadersComplete);
}

// Receivers act on the empty line, so they never get that of an answer with a flaw.
void CurlConnection::judgeAnswer(std::string_view firstBytes) {
  // The header, the first bytes of the body and the end of the attempt all lead here; the first
  // call after the header decides and the later ones do nothing.
  if (!std::exchange(mAttempt.awaitsVerdict, false)) return;
  const ResponseHeaders::Flaw flaw = answer().flaw(firstBytes);
  // With decoding on, libcurl unpacks the body, so compression is no reason to refuse it.
  if (flaw != ResponseHeaders::kEncoded || !mDecodes) mAttempt.refusal = CodeOf(flaw);
  if (!mAttempt.refusal) mReceiver.onHeader("\r\n", {HeaderLine::kEnd});
}

bool CurlConnection::onBody(std::string_view bytes) {
  // Bytes that come after a stop are swallowed; endAttempt() sees the stop request and makes an
  // abort of the result.
  if (mOptions.stop.stop_requested()) return true;
  judgeAnswer(bytes);
  if (mAttempt.refusal) return false;
  if (mAttempt.skip < 0 || (mSpeedLimit > 0 && !pace(std::ssize(bytes)))) return false;
  // With 1000 bytes to skip, a first piece of 600 is dropped whole and leaves 400; of a second 600
  // the last 200 reach the receiver.
  const int64_t skipped = std::min(mAttempt.skip, std::ssize(bytes));
  mAttempt.skip -= skipped;
  if (skipped > 0 && mReceiver.onSkipped) mReceiver.onSkipped(skipped);
  bytes.remove_prefix(skipped);
  return bytes.empty() || mReceiver.onBody(bytes);
}

void CurlConnection::onVerboseText(std::string_view text) const {
  if (mOptions.stop.stop_requested()) return;
  DLLog(LOG_VERBOSE, mHandle, "== Info: %.*s", static_cast<int>(text.size()), text.data());
}

CURLcode CurlConnection::endAttempt(CURLcode code) {
  const bool bodyEnded = code == CURLE_OK || code == CURLE_WRITE_ERROR;
  // An answer without a body never came through onBody(), so its verdict may still be open.
  if (code == CURLE_OK) judgeAnswer({});
  // A later check overrules an earlier one: a refusal replaces the range error, a cut header
  // replaces both, and an abort replaces them all. The skip isn't 0 if the body began too late or
  // ended before the range did begin.
  if (bodyEnded && mAttempt.skip != 0) code = CURLE_RANGE_ERROR;
  if (bodyEnded && mAttempt.refusal) code = mAttempt.refusal;
  // libcurl takes a connection that closes inside the header for an answer without a body.
  if (bodyEnded && answer().status() != 0 && !answer().isComplete()) code = CURLE_PARTIAL_FILE;
  // Bytes may have been dropped.
  if (bodyEnded && (mAttempt.aborted || mOptions.stop.stop_requested()))
    code = CURLE_ABORTED_BY_CALLBACK;

  if (code == CURLE_PEER_FAILED_VERIFICATION)
    DL_LOG_AT(LOG_ERROR, mHandle, "- DLCurl:%p %s", mHandle, mReason.data());
  last_url = answer().url();
  mReport.setEngineCode(code);
  mReport.copyStatistics(easy());
  reportPhase(outcome(code));
  return code;
}

TransferReport::Kind CurlConnection::outcome(CURLcode code) const {
  using enum TransferReport::Kind;
  // Only our own receivers cause write errors, when they want no more.
  if (code == CURLE_OK || code == CURLE_WRITE_ERROR) return kDone;
  if (code == CURLE_COULDNT_RESOLVE_HOST || code == CURLE_COULDNT_RESOLVE_PROXY)
    return kResolveFailed;
  if (code == CURLE_ABORTED_BY_CALLBACK) return kOtherFailure;
  if (code == CURLE_RECV_ERROR || code == CURLE_PARTIAL_FILE) return kReceiveFailed;
  // The remaining codes don't name a stage, so the last phase reached does: at kResolved a socket
  // was asked for but no connection became ready.
  if (mAttempt.reached == kResolved) return kConnectFailed;
  if (mAttempt.reached == kConnected || mAttempt.reached == kRequestSent) return kRequestFailed;
  return code == CURLE_OPERATION_TIMEDOUT ? kResolveFailed : kOtherFailure;
}

std::string CurlConnection::localAddress() const {
  char* address = nullptr;
  // The text belongs to the handle, so the caller gets a copy.
  curl_easy_getinfo(easy(), CURLINFO_LOCAL_IP, &address);
  return address ? address : "";
}
