#include "multiscreen/core/file_server.h"

#include <array>
#include <fstream>
#include <utility>

#include <boost/asio/redirect_error.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>

#include "common/http_server/http_answer.h"
#include "common/osal/download_header.h"
#include "common/osal/number_text.h"

namespace multiscreen {
namespace {

// Renderers open a second connection while their first one stands still.
constexpr int kThreads = 3;
constexpr size_t kRelayedPiece = 256 * 1024;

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

// Passes on what the server of this machine at that address answers. It closes afterwards.
boost::asio::awaitable<bool> relay(service::HttpListener::Socket& socket,
                                   const service::HttpRequest& request, std::string address) {
  namespace asio = boost::asio;
  using asio::use_awaitable;
  const std::string host = address.substr(
      kHttpScheme.size(), address.find('/', kHttpScheme.size()) - kHttpScheme.size());
  const size_t colon = host.find(':');
  const auto port =
      static_cast<uint16_t>(colon == host.npos ? 80 : LeadingInt32(host.substr(colon + 1)));
  service::HttpListener::Socket server(socket.get_executor());
  co_await server.async_connect({asio::ip::address_v4::loopback(), port}, use_awaitable);

  constexpr char kClose[] = "Connection: close\r\n";
  const std::string target = request.target.substr(request.target.find('/', kFilesFolder.size()));
  std::string head = request.method + " " + target + " HTTP/1.1\r\nHost: " + host + "\r\n" + kClose;
  if (const auto range = request.headers.find("range"); range != request.headers.end()) {
    head += "Range: " + range->second + "\r\n";
  }
  co_await asio::async_write(server, asio::buffer(head + "\r\n"), use_awaitable);

  std::string piece(kRelayedPiece, '\0');
  for (bool isFirst = true;; isFirst = false) {
    boost::system::error_code end;
    const size_t size = co_await server.async_read_some(asio::buffer(piece),
                                                        asio::redirect_error(use_awaitable, end));
    if (size == 0) co_return false;
    std::string_view rest(piece.data(), size);
    if (const size_t line = rest.find('\n'); isFirst && line != rest.npos) {
      const std::string status = std::string(rest.substr(0, line + 1)) + kClose;
      co_await asio::async_write(socket, asio::buffer(status), use_awaitable);
      rest.remove_prefix(line + 1);
    }
    co_await asio::async_write(socket, asio::buffer(rest), use_awaitable);
  }
}

// A request's path is only ever a key, never a part of a file's name.
struct MXWirelessHttpFileRequestHandler {
  boost::asio::awaitable<bool> operator()(service::HttpListener::Socket& socket,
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
    if (isHttpAddress(file)) co_return co_await relay(socket, request, file);
    // There is no file of the empty name, so what is not offered gets 404.
    const std::vector<std::filesystem::path> pieces(1, file);
    co_return co_await service::sendFile(socket, request, pieces, headers, startOfFilm(file));
  }

  MXWirelessHttpServerRunnable::PathMapping mapPath;
};

}  // namespace

MXWirelessHttpServerRunnable::MXWirelessHttpServerRunnable(PathMapping mapping)
    : mMapping(std::move(mapping)) {}

MXWirelessHttpServerRunnable::~MXWirelessHttpServerRunnable() = default;

int MXWirelessHttpServerRunnable::start(int port) {
  if (mListener) return 0;
  try {
    mListener = std::make_unique<service::HttpListener>("0.0.0.0", port, kThreads,
                                                        MXWirelessHttpFileRequestHandler{mMapping});
  } catch (const boost::system::system_error&) {
    return -1;
  }
  return 0;
}

}  // namespace multiscreen
