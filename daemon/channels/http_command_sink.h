#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <optional>

#include "daemon/channels/loopback_channel.h"
#include "daemon/net/http_connection.h"

namespace mxget {

/// Takes the target of a GET for a percent-encoded command line, and answers in plain text.
class http_command_sink : public loopback_channel {
 public:
  http_command_sink() : loopback_channel("http_cmd_sink") {}

 private:
  using tcp = boost::asio::ip::tcp;
  using error_code = boost::system::error_code;

  bool open(boost::asio::io_service& service, uint16_t port) override;
  void close() override { mAcceptor.reset(); }

  void start_accept();
  void handle_accept(const http_connection_ptr& connection, const error_code& error);
  void request_handler(const error_code& error, const http_connection_ptr& connection);
  void response_drained(const error_code&, size_t /*bytes*/, const http_connection_ptr&) {}
  bool comes_from_web_page(const http_parser& request) const;

  boost::asio::io_service* mService = nullptr;
  std::optional<tcp::acceptor> mAcceptor;
  tcp::endpoint mLocal;
};

}  // namespace mxget
