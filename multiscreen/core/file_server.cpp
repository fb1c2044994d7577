#include "multiscreen/core/file_server.h"

#include "common/http_server/http_answer.h"

namespace multiscreen {
namespace {

// Renderers open a second connection while their first one stands still.
constexpr int kThreads = 3;

// A web site can make its own name lead to this machine, and its page could then read the file. A
// request that names no host comes from no browser.
bool namesThisMachine(const service::HttpRequest& request, const std::string& address) {
  const auto host = request.headers.find("host");
  return host == request.headers.end() || host->second.empty() ||
         host->second.substr(0, host->second.find(':')) == address;
}

// A request's path is only ever a key, never a part of a file's name.
struct MXWirelessHttpFileRequestHandler {
  boost::asio::awaitable<bool> operator()(service::HttpListener::Socket& socket,
                                          service::HttpRequest request) const {
    std::vector<std::string> headers;
    std::optional<std::string> file;
    if (namesThisMachine(request, socket.local_endpoint().address().to_string())) {
      file = mapPath(request.path(), socket.remote_endpoint().address().to_string());
    }
    if (!file) {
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
    // There is no file of the empty name, so what is not offered gets 404.
    co_return co_await service::sendFile(socket, request, *file, headers);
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
