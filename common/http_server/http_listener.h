#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <boost/asio/awaitable.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>

#include "common/http_server/http_request.h"

namespace service {

// Accepts HTTP/1.1 connections and reads their requests, on threads of its own. When there are very
// many, the oldest that waits for a request gives way, or else the oldest of all. The destructor
// drops all connections and waits for the threads.
class HttpListener {
 public:
  using Socket = boost::asio::ip::tcp::socket;
  // Writes the answer, on one of the threads. False or an exception closes the connection.
  using Responder = std::function<boost::asio::awaitable<bool>(Socket&, HttpRequest)>;
  // Asked about each connection as soon as it is there. False closes it, unread.
  using Doorkeeper = std::function<bool(const Socket&)>;

  // Port 0 takes a free one, and without a doorkeeper all may come in. Throws when the address
  // can't be had.
  HttpListener(const std::string& address, uint16_t port, int threads, Responder responder,
               Doorkeeper doorkeeper = {});
  ~HttpListener();

  uint16_t port() const { return mEndpoint.port(); }
  // Such as "http://127.0.0.1:8080".
  std::string baseAddress() const;

 private:
  struct Connection;

  boost::asio::awaitable<void> accept();
  boost::asio::awaitable<void> converse(std::shared_ptr<Connection> connection);

  const Responder mResponder;
  const Doorkeeper mDoorkeeper;
  boost::asio::io_context mIo;
  boost::asio::ip::tcp::acceptor mAcceptor;
  const boost::asio::ip::tcp::endpoint mEndpoint = mAcceptor.local_endpoint();
  std::vector<std::jthread> mThreads;
};

}  // namespace service
