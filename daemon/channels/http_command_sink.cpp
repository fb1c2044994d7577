#include "daemon/channels/http_command_sink.h"

#include <functional>

#include "common/osal/ascii_text.h"
#include "common/xo/util/encodings.h"

namespace mxget {
namespace {

constexpr int kBacklog = 128;
constexpr int kIdleSeconds = 30;
constexpr std::chrono::milliseconds kAcceptPause{200};

void respond(http_connection& connection, http_status_code_t status, const buffer_ptr& body = {}) {
  http_connection::buffer_queue packet;
  http_connection::assemble_http_response_pkt(packet, status, {}, /*keep_alive=*/false, body);
  connection.send_queue_append(packet);
}

std::string command_line(const std::string& target) {
  return xo::utils::urldecode(target.substr(target.starts_with('/') ? 1 : 0), true);
}

}  // namespace

bool http_command_sink::open(boost::asio::io_service& service, uint16_t port) {
  mLocal = {boost::asio::ip::address_v4::loopback(), port};
  tcp::acceptor acceptor(service);
  error_code error;
  if (acceptor.open(tcp::v4(), error)) return false;
  acceptor.set_option(tcp::acceptor::reuse_address(true));
  if (acceptor.bind(mLocal, error) || acceptor.listen(kBacklog, error)) return false;
  mService = &service;
  mAcceptor = std::move(acceptor);
  start_accept();
  return true;
}

void http_command_sink::start_accept() {
  if (!mAcceptor) return;
  const auto connection = std::make_shared<http_connection>(
      *mService, std::bind_front(&http_command_sink::request_handler, this),
      std::bind_front(&http_command_sink::response_drained, this),
      std::make_shared<http_request_parser>(), /*whole_body=*/true);
  connection->idle_timeout(kIdleSeconds);
  mAcceptor->async_accept(connection->socket(),
                          std::bind_front(&http_command_sink::handle_accept, this, connection));
}

void http_command_sink::handle_accept(const http_connection_ptr& connection,
                                      const error_code& error) {
  if (!mAcceptor) return;
  if (!error) {
    connection->start();
    return start_accept();
  }
  // Out of descriptors, the next try would fail at once.
  const auto pause = std::make_shared<boost::asio::steady_timer>(*mService, kAcceptPause);
  pause->async_wait([this, pause](const error_code&) { start_accept(); });
}

void http_command_sink::request_handler(const error_code& error,
                                        const http_connection_ptr& connection) {
  const http_request_parser* const request = connection->parser_->request_parser_cast();
  if (error || !request || request->method_text() != "GET") {
    connection->close(/*force=*/true, /*async=*/false);
    return;
  }
  if (comes_from_web_page(*request)) return respond(*connection, http_status_code_t::forbidden);
  const std::string line = command_line(request->uri_text());
  if (line == "favicon.ico") return respond(*connection, http_status_code_t::not_found);

  std::ostringstream out;
  run_command(line, out);
  respond(*connection, http_status_code_t::ok, std::make_shared<buffer>(out.view()));
}

// Any page open in a browser can make it ask this port, also under a name of the page's own.
bool http_command_sink::comes_from_web_page(const http_parser& request) const {
  const std::string port = ":" + std::to_string(mLocal.port());
  const std::string host = LowerCase(request.header("Host"));
  if (host != "127.0.0.1" + port && host != "localhost" + port) return true;
  // A WebSocket has no "Sec-Fetch-Site".
  if (!request.header("Origin").empty() || !request.header("Upgrade").empty()) return true;
  const std::string site = request.header("Sec-Fetch-Site");
  return !site.empty() && site != "none" && site != "same-origin";
}

}  // namespace mxget
