// How a client finds its server: addresses, attempts, time-outs and redirections.

#include <algorithm>
#include <boost/asio/dispatch.hpp>
#include <boost/asio/post.hpp>
#include <random>

#include "common/xo/runtime/log_manager.h"
#include "common/xo/util/text.h"
#include "daemon/net/dns_resolver.h"
#include "daemon/net/http_connection.h"
#include "daemon/net/parse_url.h"

namespace mxget {
namespace {

using boost::asio::ip::tcp;
using xo::common::LM_INFO;
using xo::common::logger;

constexpr uint16_t kTlsPort = 443;

struct GetRequest {
  std::string host;
  uint16_t port;
  bool secure;
  http_connection::buffer_queue packet;
};

// Checks a URL and builds its request without touching any connection, so a redirection can try
// its target here before it gives up the answer it has. nullopt stands for a URL that does not
// parse, port 0, another scheme, or a path with a line end.
std::optional<GetRequest> MakeGet(std::string url, http_connection::header_map headers) {
  // "HTTPS:" must not end as plain text on port 80.
  xo::utils::to_lower(url.data(), std::min(url.find(':'), url.size()));
  boost::system::error_code error;
  const auto [scheme, user, host, port, rest] = parse_url(url, error);
  if (error || port == 0 || (scheme != "http" && scheme != "https")) return std::nullopt;
  GetRequest get{host, port, scheme == "https", {}};
  const int assembled = http_connection::assemble_http_request_pkt(
      get.packet, "GET", rest.empty() ? "/" : rest, host, port, headers, false, nullptr);
  return assembled == 0 ? std::optional(get) : std::nullopt;
}

// There are only two attempts, and a machine that has IPv4 often lacks a route for IPv6.
std::deque<tcp::endpoint> Candidates(const tcp::resolver::results_type& results) {
  std::deque<tcp::endpoint> endpoints(results.begin(), results.end());
  const auto isV6 = [](const tcp::endpoint& endpoint) { return endpoint.address().is_v6(); };
  if (!std::ranges::all_of(endpoints, isV6)) std::erase_if(endpoints, isV6);
  std::ranges::shuffle(endpoints, std::minstd_rand(std::random_device()()));
  return endpoints;
}

}  // namespace

// A URL that is refused leaves the connection as it was, since the members change only after
// MakeGet has succeeded.
int http_connection::request_url(const std::string& url, header_map headers) {
  const std::optional<GetRequest> get = MakeGet(url, std::move(headers));
  if (!get) return -1;
  mUrl = url;
  send_queue_append(get->packet);
  // Taken from the scheme, so https on port 8443 uses TLS and http on port 443 does not.
  secure(get->secure);
  return connect(get->host, get->port);
}

int http_connection::connect(const std::string& host, uint16_t port,
                             const boost::asio::ip::address& local_address) {
  if (port == 0 || host.empty()) return -1;
  host_ = trim(host, "[]");
  port_ = port;
  local_address_ = local_address;
  const auto self = shared_from_this();
  // Tried here so that a bad local address is reported at once; connect_i binds again, because it
  // starts on a new socket.
  if (const error_code error = bind_local_address()) {
    should_close_sock_ = true;
    boost::asio::post(io_service_, [self, error] { self->callback(error); });
    return -1;
  }

  endpoints_.clear();
  next_endpoint_ = 0;
  error_code isName;
  if (const auto address = boost::asio::ip::make_address(host_, isName); !isName) {
    endpoints_.emplace_back(address, port_);
    // Posted, because connect_i may fail at once and the owner must not be called from inside
    // connect.
    boost::asio::post(io_service_, [self] { self->initiate_connection(); });
    return 0;
  }
  // dispatch brings the answer to the io_service's thread, wherever the resolver calls from, and
  // self keeps the connection alive meanwhile.
  const auto resolved = [self](const error_code& error, tcp::resolver::results_type results) {
    boost::asio::dispatch(self->io_service_, [=] { self->handle_resolve(error, results); });
  };
  if (xo::common::Singleton<dns_resolver>::instance()->resolve(host_, port_, resolved) != 0) {
    boost::asio::post(io_service_, [self] { self->handle_resolve(could_not_resolve, {}); });
  }
  return 0;
}

void http_connection::handle_resolve(const error_code& error,
                                     const tcp::resolver::results_type& results) {
  if (closed_) return;
  if (error || results.empty()) return fail(could_not_resolve);
  endpoints_ = Candidates(results);
  next_endpoint_ = 0;
  std::string list;
  for (const tcp::endpoint& endpoint : endpoints_) {
    list += " " + endpoint.address().to_string() + ":" + std::to_string(endpoint.port());
  }
  logger().log(LM_INFO, "'%s' resolved as: %s\n", host_.c_str(), list.c_str());
  initiate_connection();
}

int http_connection::initiate_connection() {
  if (closed_ || endpoints_.empty()) return -1;
  const tcp::endpoint endpoint = endpoints_[next_endpoint_];
  // Wraps around, so a lone address is tried twice, while of three only the first two of the
  // shuffled list get a turn.
  next_endpoint_ = (next_endpoint_ + 1) % endpoints_.size();
  if (connect_i(endpoint) == 0) return 0;
  fail(could_not_connect);
  return -1;
}

int http_connection::connect_i(const tcp::endpoint& endpoint) {
  if (endpoint.port() == 0 || endpoint.address().is_unspecified()) return -1;
  // A new socket for each attempt: bind_local_address opens it, and its id lets handle_connect
  // tell a late result of the previous attempt.
  replace_socket();
  if (bind_local_address()) return -1;
  if (mSecure.value_or(port_ == kTlsPort)) socket_->use_tls(host_);
  socket_->connect(endpoint, [self = shared_from_this(), link = socket_](const error_code& error) {
    self->handle_connect(error, link->id());
  });

  connect_since_ = Clock::now();
  active_since_.reset();
  if (parser_) parser_->dumped = false;
  mAddress = endpoint.address().to_string();
  logger().log(LM_INFO, "[0x%08x]Connect to %s:%u nth %d\n", socket_->id(), mAddress.c_str(),
               endpoint.port(), attempts_);
  arm_timer(connect_timeout_.count() > 0 ? connect_timeout_ : idle_timeout_);
  ++attempts_;
  return 0;
}

void http_connection::replace_socket() {
  // The new link is in place before the old one closes, so what closing sets off already meets the
  // new id.
  std::exchange(socket_, std::make_shared<tcp_link>(io_service_))->close();
}

http_connection::error_code http_connection::bind_local_address() {
  error_code error;
  if (local_address_.is_unspecified()) return error;
  const tcp::endpoint local(local_address_, 0);
  socket().open(local.protocol(), error);
  if (!error) socket().bind(local, error);
  return error;
}

// Ends an attempt, whether it succeeded, failed or ran out of time; handle_timeout also leads here
// for a server that stays silent. With attempts_ at 1 an error starts the second attempt, at 2 it
// becomes could_not_connect.
void http_connection::handle_connect(const error_code& error, unsigned socket_id) {
  if (closed_ || socket_id != socket_->id()) return;
  logger().log(LM_INFO, "http_connection::handle_connect [0x%08x] ec %d %s\n", socket_id,
               error.value(), error.message().c_str());
  mWasRefused = error == boost::asio::error::connection_refused;
  if (error) {
    if (attempts_ >= max_attempts_) return fail(could_not_connect);
    initiate_connection();
    return;
  }

  connect_since_.reset();
  active_since_ = Clock::now();
  error_code refused;
  socket().set_option(tcp::no_delay(true), refused);
  // Closing then resets the connection, and the server stops sending at once.
  if (!refused) socket().set_option(tcp::socket::linger(true, 0), refused);
  if (const callback_t owner = on_connect_) owner(error, shared_from_this());
  if (should_close_sock_) close(/*force=*/true, /*async=*/false);
  if (!closed_ && !send_queue_.empty()) write_queue(&http_connection::handle_write);
}

void http_connection::arm_timer(std::chrono::milliseconds period) {
  if (period.count() <= 0) return;
  // Cancels a wait that is still pending; its handler gets an error and returns, so one chain of
  // waits remains.
  timer_.expires_after(period);
  timer_.async_wait([self = shared_from_this(), period](const error_code& error) {
    self->handle_timeout(error, period);
  });
}

// The timer wakes at a fixed period and compares the clock with the limits, so an end can come
// late: with 5 s to connect and 12 s idle, a silence from the start is noticed at 15 s.
void http_connection::handle_timeout(const error_code& error, std::chrono::milliseconds period) {
  if (error || is_over()) return;
  const auto passed = [](std::optional<Clock::time_point> since, std::chrono::seconds limit) {
    return since && limit.count() > 0 && Clock::now() >= *since + limit;
  };
  if (passed(connect_since_, connect_timeout_)) handle_connect(conn_timeout, socket_->id());
  if (passed(active_since_, idle_timeout_)) handle_connection_idle_timeout();
  if (!is_over()) arm_timer(period);
}

// The request is repeated only while nothing has come back, since the owner may already have had
// pieces of the body. Otherwise, or after the second attempt, the exchange ends with
// conn_idle_timeout.
void http_connection::handle_connection_idle_timeout() {
  if (server_side_ || !no_data_yet_ || attempts_ >= max_attempts_) {
    return break_off(conn_idle_timeout);
  }
  handle_connect(conn_idle_timeout, socket_->id());
}

bool http_connection::perform_url_redirection() {
  const http_response_parser* const answer = parser_->response_parser_cast();
  if (!follow_redirects_ || server_side_ || !answer || !answer->header_finished()) return false;
  if (answer->status() != 301 && answer->status() != 302) return false;
  const std::string target = location();
  // The count has to outlive reset: values 0 to 4 let five redirections through, and the sixth
  // answer goes to the owner as it is.
  if (!MakeGet(target, {}) || redirects_++ >= max_redirects_) return false;
  reset();
  request_url(target);
  return true;
}

std::string http_connection::location() const {
  const std::string given = parser_ ? parser_->header("Location") : "";
  return given.empty() ? "" : resolve_url(mUrl, given);
}

}  // namespace mxget
