#include "common/http_server/http_listener.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <deque>

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/redirect_error.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>

#include "common/http_server/http_text.h"
#include "common/osal/ascii_text.h"

namespace service {
namespace {

namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::use_awaitable;
using asio::ip::tcp;

constexpr std::chrono::milliseconds kAcceptAgainAfter(100);
constexpr std::chrono::seconds kRequestTimeLimit(60);
// Each takes two descriptors, and a program often has no more than 1024. Some renderers open a new
// connection for every seek, and leave the old one standing.
constexpr size_t kMostConnections = 100;

HttpRequest readable(const http::request<http::string_body>& request) {
  HttpRequest result{
      std::string(request.method_string()), std::string(request.target()), {}, request.body()};
  for (const auto& field : request) {
    result.headers[LowerCase(std::string(field.name_string()))] = std::string(field.value());
  }
  return result;
}

// Throws when the request is not whole in time. Answers have no such limit: a paused renderer
// reads nothing for hours.
asio::awaitable<http::request<http::string_body>> readRequest(tcp::socket& socket,
                                                              boost::beast::flat_buffer& buffer) {
  const auto reading = std::make_shared<tcp::socket*>(&socket);
  asio::steady_timer limit(socket.get_executor(), kRequestTimeLimit);
  limit.async_wait([still = std::weak_ptr(reading)](boost::system::error_code error) {
    if (const auto late = still.lock()) (*late)->close(error);
  });
  http::request<http::string_body> request;
  co_await http::async_read(socket, buffer, request, use_awaitable);
  co_return request;
}

// An answer that is under way may be what a television shows.
template <class Connection>
void makeRoom(std::deque<std::weak_ptr<Connection>>& oldestFirst) {
  std::erase_if(oldestFirst, [](const auto& connection) { return connection.expired(); });
  if (oldestFirst.size() < kMostConnections) return;
  auto leaving = std::ranges::find_if(oldestFirst, [](const auto& entry) {
    const auto connection = entry.lock();
    return !connection || connection->waitsForRequest;
  });
  if (leaving == oldestFirst.end()) leaving = oldestFirst.begin();
  if (const auto connection = leaving->lock()) {
    asio::post(connection->socket.get_executor(), [connection] {
      boost::system::error_code ignored;
      connection->socket.close(ignored);
    });
  }
  oldestFirst.erase(leaving);
}

void serve(asio::io_context& io) {
  // sendfile has no flag against the signal that a vanished peer raises.
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  io.run();
}

}  // namespace

struct HttpListener::Connection {
  Socket socket;
  std::atomic<bool> waitsForRequest = true;
};

HttpListener::HttpListener(const std::string& address, uint16_t port, int threads,
                           Responder responder, Doorkeeper doorkeeper)
    : mResponder(std::move(responder)),
      mDoorkeeper(std::move(doorkeeper)),
      mAcceptor(mIo, tcp::endpoint(asio::ip::make_address(address), port)) {
  asio::co_spawn(mIo, accept(), asio::detached);
  for (int i = 0; i < threads; ++i) mThreads.emplace_back(serve, std::ref(mIo));
}

HttpListener::~HttpListener() { mIo.stop(); }

std::string HttpListener::baseAddress() const {
  return "http://" + mEndpoint.address().to_string() + ":" + std::to_string(port());
}

asio::awaitable<void> HttpListener::accept() {
  std::deque<std::weak_ptr<Connection>> connections;
  for (;;) {
    boost::system::error_code error;
    // A strand for each connection, as its timer touches the socket too.
    const auto strand = asio::make_strand(mIo);
    const auto connection = std::make_shared<Connection>(Socket(strand));
    co_await mAcceptor.async_accept(connection->socket, asio::redirect_error(use_awaitable, error));
    if (!error) {
      if (mDoorkeeper && !mDoorkeeper(connection->socket)) continue;
      makeRoom(connections);
      connections.push_back(connection);
      asio::co_spawn(strand, converse(connection), asio::detached);
      continue;
    }
    // Out of descriptors, most likely: some come back when connections end.
    asio::steady_timer timer(mIo, kAcceptAgainAfter);
    co_await timer.async_wait(use_awaitable);
  }
}

asio::awaitable<void> HttpListener::converse(std::shared_ptr<Connection> connection) {
  Socket& socket = connection->socket;
  socket.set_option(tcp::no_delay(true));
  boost::beast::flat_buffer buffer;
  for (bool open = true; open;) {
    connection->waitsForRequest = true;
    const auto request = co_await readRequest(socket, buffer);
    connection->waitsForRequest = false;
    const bool complete = co_await mResponder(socket, readable(request));
    open = complete && request.keep_alive();
  }
}

}  // namespace service
