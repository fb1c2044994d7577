#include "multiscreen/core/file_server.h"

#include <algorithm>
#include <array>
#include <fstream>
#include <limits>
#include <sstream>
#include <utility>

#include <boost/asio/connect.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>

#include "common/http_server/http_answer.h"
#include "common/osal/ascii_text.h"
#include "common/osal/download_header.h"
#include "common/osal/hex_text.h"
#include "multiscreen/upnp/http_client.h"

namespace multiscreen {
namespace {

// GCC 12 inlines only one of the two operators that a coroutine's frame comes and goes by.
#pragma GCC diagnostic ignored "-Wmismatched-new-delete"

namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::use_awaitable;
using asio::ip::tcp;

// Renderers open a second connection while their first one stands still.
constexpr int kThreads = 3;
constexpr size_t kRelayedPiece = 256 * 1024;
constexpr int kMostRedirects = 3;

// A web site can make its own name lead to this machine, and its page could then read the file. A
// request that names no host comes from no browser.
bool namesThisMachine(const service::HttpRequest& request, const std::string& address) {
  const auto host = request.headers.find("host");
  return host == request.headers.end() || host->second.empty() ||
         host->second.substr(0, host->second.find(':')) == address;
}

// A downloaded film begins behind a header that only our player knows.
size_t startOfFilm(const std::string& file) {
  std::array<uint8_t, kDownloadFieldsSize> head{};
  std::ifstream(file, std::ios::binary).read(reinterpret_cast<char*>(head.data()), head.size());
  return DownloadHeaderLength(head).value_or(0);
}

// Of a server of this machine.
struct Answer {
  tcp::socket source;
  http::response<http::empty_body> head = {};
  boost::beast::flat_buffer begun = {};  // what has come of the body
};

// Such as "http://[::1]:8080".
std::string serverOf(const std::string& address) {
  return address.substr(0, address.find('/', kHttpScheme.size()));
}

// Sends the question, and gives the connection for its answer.
asio::awaitable<tcp::socket> send(http::request<http::empty_body> question,
                                  const std::string& address, asio::any_io_executor executor) {
  const std::string server = serverOf(address);
  const std::string authority = server.substr(kHttpScheme.size());
  const size_t colon = authority.find(':', authority.find(']') + 1);
  std::string host = authority.substr(0, colon);
  if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
  const std::string port = colon == authority.npos ? "80" : authority.substr(colon + 1);

  tcp::resolver resolver(executor);
  const auto places = co_await resolver.async_resolve(host, port, use_awaitable);
  tcp::socket socket(executor);
  co_await asio::async_connect(socket, places, use_awaitable);

  question.target(address.size() == server.size() ? "/" : address.substr(server.size()));
  question.set(http::field::host, authority);
  question.keep_alive(false);
  co_await http::async_write(socket, question, use_awaitable);
  co_return socket;
}

asio::awaitable<Answer> ask(const std::string& address, const service::HttpRequest& request,
                            asio::any_io_executor executor) {
  http::request<http::empty_body> question(http::string_to_verb(request.method), "", 11);
  if (const std::string range = request.header("range"); !range.empty())
    question.set(http::field::range, range);
  tcp::socket source = co_await send(question, address, executor);
  Answer answer{std::move(source)};
  do {
    http::response_parser<http::empty_body> parser;
    parser.body_limit(std::numeric_limits<uint64_t>::max());
    co_await http::async_read_header(answer.source, answer.begun, parser, use_awaitable);
    answer.head = parser.release();
    // A busy server may say first that it is at work.
  } while (answer.head.result_int() < 200);
  co_return answer;
}

// The address of what the server names there; empty unless it has that itself. The renderer finds
// its way to any other by itself.
std::string onSameServer(const std::string& address, std::string_view named) {
  constexpr std::string_view kKept = "-._~:/?#[]@!$&'()*+,;=%";
  const auto url = upnp::UpnpResolveURL(address, PercentEncoded(named, kKept));
  return url && url->starts_with(serverOf(address) + "/") ? *url : std::string();
}

bool isPlaylist(const Answer& answer, const std::string& address) {
  const std::string type = LowerCase(std::string(answer.head[http::field::content_type]));
  return answer.head.result_int() / 100 == 2 &&
         (type.find("mpegurl") != type.npos ||
          address.substr(0, address.find('?')).ends_with(".m3u8"));
}

// The playlist with our paths for all that its server has, so that the renderer gets that, and
// nothing else there.
std::string withOurPaths(const std::string& playlist, const std::string& address,
                         const MXWirelessHttpServerRunnable::PartOffer& offer) {
  constexpr std::string_view kNamed = "URI=\"";
  std::string result;
  std::istringstream lines{std::string(WithoutByteOrderMark(playlist))};
  for (std::string line; std::getline(lines, line); result += line + '\n') {
    const bool isTag = line.starts_with('#');
    const size_t found = isTag ? line.find(kNamed) : 0;
    if (found == line.npos) continue;
    const size_t start = isTag ? found + kNamed.size() : 0;
    const size_t size = std::min(line.find(isTag ? '"' : '\r', start), line.size()) - start;
    const std::string part = onSameServer(address, Trimmed(line.substr(start, size)));
    if (!part.empty()) line.replace(start, size, offer(part));
  }
  return result;
}

// Asks for all of it, as a renderer may want only a part, or the head.
asio::awaitable<bool> relayPlaylist(tcp::socket& socket, const service::HttpRequest& request,
                                    const std::string& address,
                                    const MXWirelessHttpServerRunnable::PartOffer& offer) {
  const http::request<http::empty_body> question(http::verb::get, "", 11);
  tcp::socket source = co_await send(question, address, socket.get_executor());
  boost::beast::flat_buffer buffer;
  http::response<http::string_body> answer;
  co_await http::async_read(source, buffer, answer, use_awaitable);
  const std::vector<std::string> headers(1, "Content-Type: application/vnd.apple.mpegurl");
  co_return co_await service::sendText(socket, request, answer.result_int(), headers,
                                       withOurPaths(answer.body(), address, offer));
}

// Passes on what the server of this machine at that address answers. It closes afterwards, but for
// a playlist.
asio::awaitable<bool> relay(tcp::socket& socket, const service::HttpRequest& request,
                            std::string address,
                            const MXWirelessHttpServerRunnable::PartOffer& offer) {
  Answer answer = co_await ask(address, request, socket.get_executor());
  for (int redirects = 0; redirects < kMostRedirects; ++redirects) {
    if (answer.head.result_int() / 100 != 3) break;
    const std::string next = onSameServer(address, std::string(answer.head[http::field::location]));
    if (next.empty()) break;
    address = next;
    answer = co_await ask(address, request, socket.get_executor());
  }
  if (isPlaylist(answer, address))
    co_return co_await relayPlaylist(socket, request, address, offer);

  answer.head.keep_alive(false);
  http::response_serializer<http::empty_body> head(answer.head);
  co_await http::async_write_header(socket, head, use_awaitable);
  auto& piece = answer.begun;
  for (boost::system::error_code end; !end;) {
    co_await asio::async_write(socket, piece.data(), use_awaitable);
    piece.clear();
    piece.commit(co_await answer.source.async_read_some(piece.prepare(kRelayedPiece),
                                                        asio::redirect_error(use_awaitable, end)));
  }
  co_return false;
}

// A request's path is only ever a key, never a part of a file's name.
struct MXWirelessHttpFileRequestHandler {
  asio::awaitable<bool> operator()(service::HttpListener::Socket& socket,
                                   service::HttpRequest request) const {
    std::vector<std::string> headers;
    if (!namesThisMachine(request, socket.local_endpoint().address().to_string())) {
      co_return co_await service::sendText(socket, request, 403, headers, "");
    }
    if (request.method != "GET" && request.method != "HEAD") {
      headers.push_back("Allow: GET, HEAD");
      co_return co_await service::sendText(socket, request, 405, headers, "");
    }
    if (request.path() == "/") {
      headers.push_back("Content-Type: text/html");
      co_return co_await service::sendText(socket, request, 200, headers, "<p>Mirvo</p>");
    }
    const std::string file = mapPath(request.path());
    if (isHttpAddress(file)) co_return co_await relay(socket, request, file, offerPart);
    // There is no file of the empty name, so what is not offered gets 404.
    const std::vector<std::filesystem::path> pieces(1, file);
    co_return co_await service::sendFile(socket, request, pieces, headers, startOfFilm(file));
  }

  MXWirelessHttpServerRunnable::PathMapping mapPath;
  MXWirelessHttpServerRunnable::PartOffer offerPart;
};

}  // namespace

MXWirelessHttpServerRunnable::MXWirelessHttpServerRunnable(PathMapping mapping, PartOffer offer)
    : mMapping(std::move(mapping)), mOfferPart(std::move(offer)) {}

MXWirelessHttpServerRunnable::~MXWirelessHttpServerRunnable() = default;

int MXWirelessHttpServerRunnable::start(int port) {
  if (mListener) return 0;
  try {
    mListener = std::make_unique<service::HttpListener>(
        "0.0.0.0", port, kThreads, MXWirelessHttpFileRequestHandler{mMapping, mOfferPart});
  } catch (const boost::system::system_error&) {
    return -1;
  }
  return 0;
}

}  // namespace multiscreen
